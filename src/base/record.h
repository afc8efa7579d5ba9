// Records cross a border as JSON: the page, the service, a file. One is declared once, and both directions
// come out of that declaration:
//
//     struct GameCard {
//         std::string slug, title;
//         std::optional<std::string> coverUrl;    // absent and null both read as none
//         bool demo = false;
//         RECORD(GameCard, slug, title, coverUrl, DEFAULTED(demo))
//     };
//
// A plain field must be there, unless its type is optional. DEFAULTED(field) keeps the member's own initial
// value when the key is absent. LEFT_OUT(field) also does, and is not written while it is empty. KEYED(field,
// "key") is for a key that is no C++ name.
#pragma once

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/secret.h"

namespace pexlo {

// Writes JSON in one of the two layouts that the program uses.
class JsonWriter {
public:
    enum class Layout { Compact, Indented };
    explicit JsonWriter(Layout layout = Layout::Compact) : indented_(layout == Layout::Indented) {}

    void begin(char bracket); // '{' or '['
    void end(char bracket);
    void key(std::string_view name);
    void element() { separate(); }

    void raw(std::string_view text) { out_ += text; }
    void text(std::string_view text) { append_json_string(out_, text); }
    void number(double value); // shortest text that reads back alike; null when it is not finite
    void integer(std::int64_t value);
    void integer(std::uint64_t value);

    std::string take() { return std::move(out_); }

private:
    void separate();
    void new_line();

    std::string out_;
    int depth_ = 0;
    bool indented_, first_ = true;
};

// Reads a value that came as JSON. Readers return whether they succeeded; the first failure ends the reading.
class Reading {
public:
    bool wrong_kind(const ParsedJson& found, std::string_view expected);
    bool out_of_range(std::string_view expected);
    bool fail(std::string reason);
    // Each level notes on the way out where it stood. Gives false.
    bool inside(std::size_t element);

    const std::string& reason() const { return reason_; }
    const JsonPath& path() const { return path_; }

private:
    std::string reason_;
    JsonPath path_;
};

// How one C++ type stands in JSON, with the type itself erased so that every record shares one reader and
// writer.
struct ValueType {
    bool (*read)(Reading&, const ParsedJson&, void* value);
    void (*write)(JsonWriter&, const void* value);
    bool (*is_empty)(const void* value);
    bool optional;
};

enum class FieldRule { Plain, Defaulted, LeftOut };

struct RecordField {
    std::string_view key;
    FieldRule rule;
    const ValueType* type;
    std::size_t offset;
};

inline constexpr std::size_t most_record_fields = 64;

struct RecordType {
    std::string_view name;
    std::string_view cited_as; // by errors
    std::span<const RecordField> fields;
};

bool read_record(Reading&, const ParsedJson&, void* record, const RecordType&);
// Only the keys that are there and not null; the other members keep their values.
bool read_over(Reading&, const ParsedJson&, void* record, const RecordType&);
void write_record(JsonWriter&, const void* record, const RecordType&);
void write_members(JsonWriter&, const void* record, const RecordType&); // without the brackets

template <class T>
concept Record = requires
{
    {
        T::record_type()
        } -> std::same_as<const RecordType&>;
};

template <class T>
concept Spelled = std::is_enum_v<T> && requires(T value)
{
    spellings(value);
};

template <Spelled T>
constexpr std::string_view spelling(T value)
{
    return spellings(value)[static_cast<std::size_t>(value)];
}

template <Spelled T>
constexpr std::optional<T> from_spelling(std::string_view text)
{
    auto all = spellings(T{});
    for (std::size_t i = 0; i < all.size(); ++i)
        if (all[i] == text)
            return static_cast<T>(i);
    return std::nullopt;
}

// Specialised for each kind of value; a type with rules of its own adds a specialisation beside itself.
template <class T>
struct Value;

template <class T>
bool read_value(Reading& reading, const ParsedJson& from, T& to)
{
    return Value<T>::read(reading, from, to);
}

template <class T>
void write_value(JsonWriter& writer, const T& value)
{
    Value<T>::write(writer, value);
}

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;

template <class T>
inline constexpr ValueType value_type = {
    [](Reading& reading, const ParsedJson& from, void* to) {
        return read_value(reading, from, *static_cast<T*>(to));
    },
    [](JsonWriter& writer, const void* value) { write_value(writer, *static_cast<const T*>(value)); },
    [](const void* value) {
        if constexpr (is_optional<T>)
            return !static_cast<const T*>(value)->has_value();
        else if constexpr (requires(const T& t) { t.empty(); })
            return static_cast<const T*>(value)->empty();
        else
            return *static_cast<const T*>(value) == T{};
    },
    is_optional<T>,
};

// The whole of a JSON text, or a value that was parsed before.
template <class T>
std::expected<T, JsonError> from_json(std::string_view text);
template <class T, std::same_as<ParsedJson> Json> // exactly: a text would turn into a JSON value by itself
std::expected<T, JsonError> from_json(const Json& value);
template <class T, std::same_as<json> Json>
std::expected<T, JsonError> from_json(const Json& value);

template <class T>
std::string to_json(const T& value, JsonWriter::Layout layout = JsonWriter::Layout::Compact);

// ---------------------------------------------------------------------------------------------------------------

template <>
struct Value<bool> {
    static bool read(Reading&, const ParsedJson&, bool&);
    static void write(JsonWriter&, bool);
};

template <>
struct Value<double> {
    static bool read(Reading&, const ParsedJson&, double&);
    static void write(JsonWriter& writer, double value) { writer.number(value); }
};

template <>
struct Value<std::string> {
    static bool read(Reading&, const ParsedJson&, std::string&);
    static void write(JsonWriter& writer, const std::string& value) { writer.text(value); }
};

template <>
struct Value<Secret> {
    static bool read(Reading&, const ParsedJson&, Secret&);
    static void write(JsonWriter& writer, const Secret& value) { writer.text(value.reveal()); }
};

// For a request's body that is put together as a free value.
void to_json(json& to, const Secret& secret);

template <>
struct Value<json> {
    static bool read(Reading&, const ParsedJson&, json&);
    static void write(JsonWriter& writer, const json& value) { writer.raw(write_json(value)); }
};

// Reads a whole number and checks it against a type's range.
bool read_integer(Reading&, const ParsedJson&, std::int64_t lowest, std::uint64_t highest,
                  std::string_view name, std::uint64_t& bits);

template <std::integral T>
struct Value<T> {
    static constexpr std::string_view name()
    {
        constexpr std::string_view names[] = {"u8", "u16", "u32", "u64", "i8", "i16", "i32", "i64"};
        constexpr std::size_t size = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 1 : sizeof(T) == 4 ? 2 : 3;
        return names[size + (std::is_signed_v<T> ? 4 : 0)];
    }
    static bool read(Reading& reading, const ParsedJson& from, T& to)
    {
        using Limits = std::numeric_limits<T>;
        std::uint64_t bits = 0;
        if (!read_integer(reading, from, static_cast<std::int64_t>(Limits::min()),
                          static_cast<std::uint64_t>(Limits::max()), name(), bits))
            return false;
        to = static_cast<T>(bits);
        return true;
    }
    static void write(JsonWriter& writer, T value)
    {
        if constexpr (std::is_signed_v<T>)
            writer.integer(static_cast<std::int64_t>(value));
        else
            writer.integer(static_cast<std::uint64_t>(value));
    }
};

template <class T>
struct Value<std::optional<T>> {
    static bool read(Reading& reading, const ParsedJson& from, std::optional<T>& to)
    {
        if (from.is_null()) {
            to.reset();
            return true;
        }
        return read_value(reading, from, to.emplace());
    }
    static void write(JsonWriter& writer, const std::optional<T>& value)
    {
        if (value)
            write_value(writer, *value);
        else
            writer.raw("null");
    }
};

template <class T>
struct Value<std::vector<T>> {
    static bool read(Reading& reading, const ParsedJson& from, std::vector<T>& to)
    {
        if (!from.is_array())
            return reading.wrong_kind(from, "a sequence");
        to.clear();
        to.reserve(from.size());
        for (const auto& element : from) {
            T value{};
            if (!read_value(reading, element, value))
                return reading.inside(to.size());
            to.push_back(std::move(value));
        }
        return true;
    }
    static void write(JsonWriter& writer, const std::vector<T>& values)
    {
        writer.begin('[');
        for (const T& value : values) {
            writer.element();
            write_value(writer, value);
        }
        writer.end(']');
    }
};

template <class T, std::size_t N>
struct Value<std::array<T, N>> {
    static bool read(Reading& reading, const ParsedJson& from, std::array<T, N>& to)
    {
        if (!from.is_array())
            return reading.wrong_kind(from, "an array of length " + std::to_string(N));
        if (from.size() != N)
            return reading.fail("invalid length " + std::to_string(from.size()) +
                                ", expected an array of length " + std::to_string(N));
        for (std::size_t i = 0; i < N; ++i)
            if (!read_value(reading, from[i], to[i]))
                return reading.inside(i);
        return true;
    }
    static void write(JsonWriter& writer, const std::array<T, N>& values)
    {
        writer.begin('[');
        for (const T& value : values) {
            writer.element();
            write_value(writer, value);
        }
        writer.end(']');
    }
};

// Is only written.
template <class First, class Second>
struct Value<std::pair<First, Second>> {
    static void write(JsonWriter& writer, const std::pair<First, Second>& values)
    {
        writer.begin('[');
        writer.element();
        write_value(writer, values.first);
        writer.element();
        write_value(writer, values.second);
        writer.end(']');
    }
};

// Of a repeated key the last occurrence counts.
template <class T>
struct Value<std::map<std::string, T>> {
    static bool read(Reading& reading, const ParsedJson& from, std::map<std::string, T>& to)
    {
        if (!from.is_object())
            return reading.wrong_kind(from, "a map");
        to.clear();
        std::size_t position = 0;
        for (const auto& [key, member] : from.get_ref<const ParsedJson::object_t&>()) {
            T value{};
            if (!read_value(reading, member, value))
                return reading.inside(position);
            to.insert_or_assign(key, std::move(value));
            ++position;
        }
        return true;
    }
    static void write(JsonWriter& writer, const std::map<std::string, T>& values)
    {
        writer.begin('{');
        for (const auto& [key, value] : values) {
            writer.key(key);
            write_value(writer, value);
        }
        writer.end('}');
    }
};

// The text of a choice, which may stand alone or as the one key of an object: {"save": null}. Null after a
// failure.
const std::string* read_choice(Reading&, const ParsedJson&);

// The position of the spelling that a value holds.
bool read_spelling(Reading&, const ParsedJson&, std::span<const std::string_view> spellings,
                   std::size_t& position);

template <Spelled T>
struct Value<T> {
    static bool read(Reading& reading, const ParsedJson& from, T& to)
    {
        std::size_t position = 0;
        if (!read_spelling(reading, from, spellings(T{}), position))
            return false;
        to = static_cast<T>(position);
        return true;
    }
    static void write(JsonWriter& writer, T value) { writer.text(spelling(value)); }
};

template <Record T>
struct Value<T> {
    static bool read(Reading& reading, const ParsedJson& from, T& to)
    {
        return read_record(reading, from, &to, T::record_type());
    }
    static void write(JsonWriter& writer, const T& value) { write_record(writer, &value, T::record_type()); }
};

template <class T, std::same_as<ParsedJson> Json>
std::expected<T, JsonError> from_json(const Json& value)
{
    Reading reading;
    T result{};
    if (!read_value(reading, value, result))
        return std::unexpected(JsonError{reading.reason()});
    return result;
}

template <class T>
std::expected<T, JsonError> from_json(std::string_view text)
{
    auto parsed = parse_json(text);
    if (!parsed)
        return std::unexpected(std::move(parsed).error());
    Reading reading;
    T result{};
    if (!read_value(reading, *parsed, result))
        return std::unexpected(error_at(reading.reason(), text, reading.path()));
    return result;
}

template <class T, std::same_as<json> Json>
std::expected<T, JsonError> from_json(const Json& value)
{
    return from_json<T>(ParsedJson(value));
}

template <class T>
std::string to_json(const T& value, JsonWriter::Layout layout)
{
    JsonWriter writer(layout);
    write_value(writer, value);
    return writer.take();
}

}

// Spells the values of an enumeration, in their order: SPELLINGS(Phase, "idle", "checking")
#define SPELLINGS(Enumeration, ...)                                                                          \
    inline constexpr std::string_view Enumeration##_spellings[] = {__VA_ARGS__};                             \
    constexpr std::span<const std::string_view> spellings(Enumeration)                                       \
    {                                                                                                        \
        return Enumeration##_spellings;                                                                      \
    }                                                                                                        \
    [[maybe_unused]] constexpr std::string_view name_of_type(Enumeration)                                    \
    {                                                                                                        \
        return #Enumeration;                                                                                 \
    }

#define RECORD(Type, ...) RECORD_CITED(Type, #Type, __VA_ARGS__)

// For a record whose reading errors cite another name than its own.
// clang-format off
#define RECORD_CITED(Type, cited, ...)                                                                       \
    [[maybe_unused]] friend bool operator==(const Type&, const Type&) = default;                                              \
    static const ::pexlo::RecordType& record_type()                                                          \
    {                                                                                                        \
        using Self = Type;                                                                                   \
        _Pragma("GCC diagnostic push") _Pragma("GCC diagnostic ignored \"-Winvalid-offsetof\"")              \
        static constexpr ::pexlo::RecordField fields[] = {RECORD_EACH(__VA_ARGS__)};                         \
        _Pragma("GCC diagnostic pop")                                                                        \
        static_assert(std::size(fields) <= ::pexlo::most_record_fields);                                     \
        static constexpr ::pexlo::RecordType type{#Type, cited, fields};                                            \
        return type;                                                                                         \
    }
// clang-format on

#define DEFAULTED(member) (Defaulted, member, #member)
#define LEFT_OUT(member) (LeftOut, member, #member)
#define KEYED(member, key) (Plain, member, key)
#define DEFAULTED_KEYED(member, key) (Defaulted, member, key)

// Each argument of RECORD is a member's name or one of the bracketed forms above.
#define RECORD_FIELD(argument) RECORD_JOIN(RECORD_FIELD_, RECORD_IS_BRACKETED(argument))(argument)
#define RECORD_FIELD_0(member) RECORD_FIELD_OF(Plain, member, #member)
#define RECORD_FIELD_1(bracketed) RECORD_FIELD_OF bracketed
#define RECORD_FIELD_OF(rule, member, key)                                                                   \
    ::pexlo::RecordField{key, ::pexlo::FieldRule::rule, &::pexlo::value_type<decltype(Self::member)>,        \
                         offsetof(Self, member)},

#define RECORD_IS_BRACKETED(argument) RECORD_SECOND(RECORD_PROBE argument, 0, )
#define RECORD_PROBE(...) ~, 1
#define RECORD_SECOND(...) RECORD_SECOND_(__VA_ARGS__)
#define RECORD_SECOND_(first, second, ...) second
#define RECORD_JOIN(a, b) RECORD_JOIN_(a, b)
#define RECORD_JOIN_(a, b) a##b

#define RECORD_EACH(...) __VA_OPT__(RECORD_SCAN(RECORD_NEXT(__VA_ARGS__)))
#define RECORD_NEXT(argument, ...)                                                                           \
    RECORD_FIELD(argument) __VA_OPT__(RECORD_AGAIN RECORD_NOTHING()(__VA_ARGS__))
#define RECORD_AGAIN() RECORD_NEXT
#define RECORD_NOTHING() ()
#define RECORD_SCAN(...) RECORD_SCAN_3(RECORD_SCAN_3(RECORD_SCAN_3(RECORD_SCAN_3(__VA_ARGS__))))
#define RECORD_SCAN_3(...) RECORD_SCAN_2(RECORD_SCAN_2(RECORD_SCAN_2(RECORD_SCAN_2(__VA_ARGS__))))
#define RECORD_SCAN_2(...) RECORD_SCAN_1(RECORD_SCAN_1(RECORD_SCAN_1(RECORD_SCAN_1(__VA_ARGS__))))
#define RECORD_SCAN_1(...) __VA_ARGS__
