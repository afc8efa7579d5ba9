/*
 * Converts bytes and texts between hexadecimal, percent, base64, UTF-8 and UTF-16 forms, and
 * applies Unicode's rules for letters, case and white space. Functions that walk through
 * characters share next_char, which decodes at a position and moves it on; case conversion goes
 * through ICU's UTF-16 strings. The decoders of hexadecimal and base64 return nothing at the first
 * wrong digit or length instead of a partial result. The views that trim, first_chars, split and
 * words return point into the caller's text, which must outlive them.
 */
#include "base/text.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

namespace pexlo {

namespace {

// '~' is not among them, so url_encode writes it as %7E.
bool is_url_safe(unsigned char byte)
{
    return (byte >= '0' && byte <= '9') || (byte >= 'a' && byte <= 'z') || (byte >= 'A' && byte <= 'Z') ||
           byte == '-' || byte == '.' || byte == '_';
}

int hex_value(char digit)
{
    if (digit >= '0' && digit <= '9')
        return digit - '0';
    if (digit >= 'a' && digit <= 'f')
        return digit - 'a' + 10;
    if (digit >= 'A' && digit <= 'F')
        return digit - 'A' + 10;
    return -1;
}

constexpr std::string_view base64_digits = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view base64url_digits =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// Takes three bytes at a time as one 24-bit group and writes four digits for it. The byte 'f'
// (0x66) alone makes the group 0x660000, whose digits are Z, g, A and A; the last two stand for no
// input and become "==" or are cut off.
std::string encode_base64(std::string_view bytes, std::string_view digits, bool padded)
{
    // Reads zero behind the end, so that the last group is always full.
    auto byte = [&](std::size_t i) { return i < bytes.size() ? static_cast<unsigned char>(bytes[i]) : 0u; };
    std::string text((bytes.size() + 2) / 3 * 4, '\0');
    auto* out = text.data();
    for (std::size_t i = 0; i < bytes.size(); i += 3) {
        auto group = byte(i) << 16 | byte(i + 1) << 8 | byte(i + 2);
        *out++ = digits[group >> 18];
        *out++ = digits[group >> 12 & 63];
        *out++ = digits[group >> 6 & 63];
        *out++ = digits[group & 63];
    }
    // One byte in the last group leaves 2 digits to replace, two bytes leave 1, and a full group
    // or an empty input leaves 0.
    auto missing = (3 - bytes.size() % 3) % 3;
    text.replace(text.size() - missing, missing, padded ? missing : 0, '=');
    return text;
}

// The value of each character; none is -1.
using DigitValues = std::array<std::int8_t, 256>;

// Turns the digits round into a table that is computed at compile time, so decoding costs one
// lookup a character.
constexpr DigitValues values_of(std::string_view digits)
{
    DigitValues values;
    values.fill(-1);
    for (std::size_t i = 0; i < digits.size(); ++i)
        values[static_cast<unsigned char>(digits[i])] = static_cast<std::int8_t>(i);
    return values;
}

constexpr DigitValues base64_values = values_of(base64_digits),
                      base64url_values = values_of(base64url_digits);

// Expects text without padding: '=' has no value in either table and is refused like any other
// foreign character.
std::optional<std::string> decode_base64(std::string_view text, const DigitValues& values)
{
    // A single digit left over holds 6 bits, too few for a byte, so no encoder produces this
    // length.
    if (text.size() % 4 == 1)
        return std::nullopt;
    std::string bytes;
    bytes.reserve(text.size() * 3 / 4);
    std::uint32_t group = 0;
    int bits = 0;
    for (char digit : text) {
        auto value = values[static_cast<unsigned char>(digit)];
        if (value < 0)
            return std::nullopt;
        // Older bits fall off the top, which does no harm: only the lowest `bits` bits are still
        // unread, and there are never more than 12.
        group = group << 6 | static_cast<std::uint32_t>(value);
        bits += 6;
        if (bits >= 8) {
            bits -= 8;
            bytes += static_cast<char>(group >> bits & 0xff);
        }
    }
    // Bits that belong to no byte must be zero, so that each value has one spelling.
    if ((group & ((1u << bits) - 1)) != 0)
        return std::nullopt;
    return bytes;
}

std::string utf8_of(const icu::UnicodeString& text)
{
    std::string result;
    text.toUTF8String(result);
    return result;
}

icu::UnicodeString icu_text(std::string_view text)
{
    return icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<int32_t>(text.size())));
}

}

std::string hex_lower(std::string_view bytes)
{
    constexpr std::string_view digits = "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    // The unsigned type matters: a negative char would give an index outside the digits.
    for (unsigned char byte : bytes) {
        text += digits[byte >> 4];
        text += digits[byte & 15];
    }
    return text;
}

std::optional<std::string> hex_decode(std::string_view text)
{
    if (text.size() % 2 != 0)
        return std::nullopt;
    std::string bytes;
    bytes.reserve(text.size() / 2);
    for (std::size_t i = 0; i < text.size(); i += 2) {
        // The even length checked above keeps i + 1 inside the text.
        int high = hex_value(text[i]), low = hex_value(text[i + 1]);
        if (high < 0 || low < 0)
            return std::nullopt;
        bytes += static_cast<char>(high * 16 + low);
    }
    return bytes;
}

std::string url_encode(std::string_view bytes)
{
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string text;
    text.reserve(bytes.size());
    for (unsigned char byte : bytes) {
        if (is_url_safe(byte))
            text += static_cast<char>(byte);
        else
            text.append({'%', digits[byte >> 4], digits[byte & 15]});
    }
    return text;
}

// The limit applies before encoding, so the result can be much longer: a character of four bytes
// becomes twelve letters.
std::string url_encode_chars(std::string_view text, std::size_t limit)
{
    return url_encode(first_chars(text, limit));
}

std::string base64_encode(std::string_view bytes)
{
    return encode_base64(bytes, base64_digits, true);
}

std::string base64url_encode(std::string_view bytes)
{
    return encode_base64(bytes, base64url_digits, false);
}

std::optional<std::string> base64_decode(std::string_view text)
{
    if (text.size() % 4 != 0)
        return std::nullopt;
    // No more than two signs go. In "Z===" the third one stays and makes decode_base64 refuse the
    // text.
    for (int padding = 0; padding < 2 && text.ends_with('='); ++padding)
        text.remove_suffix(1);
    return decode_base64(text, base64_values);
}

std::optional<std::string> base64url_decode(std::string_view text)
{
    return decode_base64(text, base64url_values);
}

// Copies the original bytes of what it keeps. The numbers include letter-like and other ones, such
// as Ⅷ and ½. A broken sequence is read as U+FFFD, which is a symbol, and is therefore dropped.
std::string keep_alphanumeric(std::string_view text)
{
    std::string kept;
    for (std::size_t i = 0; i < text.size();) {
        auto start = i;
        auto character = static_cast<UChar32>(next_char(text, i));
        bool keep = u_hasBinaryProperty(character, UCHAR_ALPHABETIC) ||
                    (U_GET_GC_MASK(character) & (U_GC_ND_MASK | U_GC_NL_MASK | U_GC_NO_MASK)) != 0;
        if (keep)
            kept += text.substr(start, i - start);
    }
    return kept;
}

std::string to_lower(std::string_view text)
{
    // Pure ASCII needs no trip through UTF-16; the root locale would give the same result.
    if (std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; }))
        return ascii_lower(text);
    return utf8_of(icu_text(text).toLower(icu::Locale::getRoot()));
}

// The result may have another length than the text: "ß" becomes "SS".
std::string to_upper(std::string_view text)
{
    return utf8_of(icu_text(text).toUpper(icu::Locale::getRoot()));
}

std::string ascii_lower(std::string_view text)
{
    std::string result(text);
    for (char& byte : result)
        if (byte >= 'A' && byte <= 'Z')
            byte = static_cast<char>(byte + ('a' - 'A'));
    return result;
}

// Bytes outside A to Z are compared as they are, so "É" and "é" differ.
bool equal_ignoring_ascii_case(std::string_view a, std::string_view b)
{
    auto lower = [](char byte) { return byte >= 'A' && byte <= 'Z' ? static_cast<char>(byte + 32) : byte; };
    return std::ranges::equal(a, b, {}, lower, lower);
}

// Notes where the first character that is not white space begins and where the last one ends. For
// " a b " these are 1 and 4, which gives "a b": the inner space stays, because `end` moves past it
// with the 'b'.
std::string_view trim(std::string_view text)
{
    std::size_t begin = 0, end = 0;
    bool inside = false;
    for (std::size_t i = 0; i < text.size();) {
        auto start = i;
        if (u_isUWhiteSpace(static_cast<UChar32>(next_char(text, i))))
            continue;
        if (!inside)
            begin = start;
        inside = true;
        end = i;
    }
    return inside ? text.substr(begin, end - begin) : text.substr(0, 0);
}

// Counts the bytes that begin a character, skipping those of the form 10xxxxxx. This is right only
// for valid UTF-8, since nothing is decoded.
std::size_t count_chars(std::string_view text)
{
    return static_cast<std::size_t>(
        std::ranges::count_if(text, [](unsigned char byte) { return (byte & 0xc0) != 0x80; }));
}

// Cuts between characters only; a limit beyond the end gives the whole text.
std::string_view first_chars(std::string_view text, std::size_t limit)
{
    std::size_t position = 0;
    for (; limit > 0 && position < text.size(); --limit)
        next_char(text, position);
    return text.substr(0, position);
}

// Gives one part more than there are separators, empty ones included: "a..b" has three parts at
// '.', and an empty text has one empty part.
std::vector<std::string_view> split(std::string_view text, char separator)
{
    std::vector<std::string_view> parts;
    for (;;) {
        auto end = text.find(separator);
        parts.push_back(text.substr(0, end));
        if (end == text.npos)
            return parts;
        text.remove_prefix(end + 1);
    }
}

// `begin` always lies behind the last white space, so several in a row find start equal to begin
// and add no empty word.
std::vector<std::string_view> words(std::string_view text)
{
    std::vector<std::string_view> found;
    std::size_t begin = 0;
    for (std::size_t i = 0; i < text.size();) {
        auto start = i;
        if (!u_isUWhiteSpace(static_cast<UChar32>(next_char(text, i))))
            continue;
        if (start > begin)
            found.push_back(text.substr(begin, start - begin));
        begin = i;
    }
    // The last word has no white space behind it to end it in the loop.
    if (begin < text.size())
        found.push_back(text.substr(begin));
    return found;
}

bool is_utf8(std::string_view bytes)
{
    for (std::size_t i = 0; i < bytes.size();) {
        if (static_cast<unsigned char>(bytes[i]) < 0x80) {
            ++i;
            continue;
        }
        UChar32 character;
        // The result is negative for cut sequences, overlong forms and surrogates.
        U8_NEXT(bytes.data(), i, bytes.size(), character);
        if (character < 0)
            return false;
    }
    return true;
}

std::string utf8_lossy(std::string_view bytes)
{
    if (is_utf8(bytes))
        return std::string(bytes);
    std::string text;
    text.reserve(bytes.size());
    // The text may outgrow what was reserved: one broken byte becomes the three of U+FFFD.
    for (std::size_t i = 0; i < bytes.size();)
        append_char(text, next_char(bytes, i));
    return text;
}

// The position must be inside the text, because the macro reads the byte there without a check. It
// moves on by at least one byte even for a broken sequence, so the callers' loops end.
char32_t next_char(std::string_view text, std::size_t& position)
{
    UChar32 character;
    U8_NEXT_OR_FFFD(text.data(), position, text.size(), character);
    return static_cast<char32_t>(character);
}

// Surrogates and values above 0x10FFFF have no UTF-8 form; U+FFFD is appended in their place.
void append_char(std::string& text, char32_t character)
{
    std::array<char, U8_MAX_LENGTH> bytes;
    int32_t length = 0;
    UBool failed = false;
    U8_APPEND(bytes.data(), length, U8_MAX_LENGTH, static_cast<UChar32>(character), failed);
    if (failed)
        text += "\xEF\xBF\xBD";
    else
        text.append(bytes.data(), static_cast<std::size_t>(length));
}

std::string utf8_from_utf16(std::u16string_view text)
{
    return utf8_of(icu::UnicodeString(text.data(), static_cast<int32_t>(text.size())));
}

}
