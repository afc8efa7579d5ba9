/*
 * Seals files in numbered chunks, opens them whole or one chunk at a time, and keeps the list of
 * keys that may fit a stored file. Sealing and opening agree through chunk_nonce, which needs the
 * same index and last mark on both sides. A FileEntry holds the first candidate in its own fields
 * and the others in more; box_record flattens it into a list, and write_file_entry orders, cuts
 * and packs it again. check_attachment judges by name and content what may be sent.
 */
#include "e2e/formats/sealed_file.h"

#include <algorithm>

#include "e2e/formats/fields.h"
#include "files/pictures.h"

namespace pexlo {

namespace {

// With four bytes of index and one for the last mark, this makes a nonce of 12 bytes.
constexpr std::size_t prefix_size = 7;
constexpr std::size_t most_candidates = 4;

constexpr std::pair<std::string_view, std::string_view> attachment_types[] = {
    {"png", "image/png"},
    {"jpg", "image/jpeg"},
    {"jpeg", "image/jpeg"},
    {"gif", "image/gif"},
    {"webp", "image/webp"},
    {"mp4", "video/mp4"},
    {"mov", "video/quicktime"},
    {"webm", "video/webm"},
    {"mp3", "audio/mpeg"},
    {"ogg", "audio/ogg"},
    {"wav", "audio/wav"},
    {"pdf", "application/pdf"},
    {"txt", "text/plain"},
    {"log", "text/plain"},
    {"md", "text/plain"},
    {"csv", "text/csv"},
    {"json", "application/json"},
    {"zip", "application/zip"},
    {"7z", "application/x-7z-compressed"},
    {"rar", "application/vnd.rar"},
};

// Its place and whether it is the last are part of a chunk: none can be moved, and no file cut short.
Bytes chunk_nonce(const StreamKey& key, std::uint32_t index, bool last)
{
    return joined(key.prefix, big_endian(index), Bytes(1, last));
}

// Key and prefix alone make two candidates the same; name, type, size and verified do not count.
auto find_same(std::vector<FileCandidate>& candidates, const FileCandidate& wanted)
{
    return std::ranges::find_if(candidates, [&](const FileCandidate& one) {
        return one.key == wanted.key && one.prefix == wanted.prefix;
    });
}

// `candidates` holds at least one.
FileEntry write_file_entry(std::vector<FileCandidate> candidates, std::int64_t at)
{
    // Verified ones move to the front before the cut to four, so unverified ones are lost first.
    // Within both groups the order stays.
    std::ranges::stable_partition(candidates, &FileCandidate::verified);
    candidates.resize(std::min(candidates.size(), most_candidates));
    auto first = std::move(candidates.front());
    candidates.erase(candidates.begin());
    return {std::move(first.key), first.prefix, first.name,     first.mime,
            first.size,           at,           first.verified, std::move(candidates)};
}

bool starts_like_a_program(std::string_view content)
{
    constexpr std::string_view marks[] = {"MZ", "#!", "\x7f\x45\x4c\x46", "\xca\xfe\xba\xbe"};
    return std::ranges::any_of(marks, [&](auto mark) { return content.starts_with(mark); });
}

}

// Every file needs a new one: the index starts at 0 each time, so a second file under the same key
// and prefix would repeat nonces.
Result<StreamKey> new_stream_key()
{
    auto key = TRY(draw(crypto::key_size));
    auto prefix = TRY(draw(prefix_size));
    return StreamKey{std::move(key), Bytes(prefix.reveal())};
}

std::size_t sealed_file_size(std::size_t plain_size)
{
    // An empty file still has one chunk, and one byte more than a full chunk makes two. The sum
    // stops at SIZE_MAX instead of wrapping round.
    auto chunks = plain_size == 0 ? 1 : (plain_size - 1) / file_chunk_size + 1;
    return plain_size + std::min(chunks * crypto::tag_size, SIZE_MAX - plain_size);
}

Result<Bytes> seal_file_stream(const StreamKey& key, std::string_view data)
{
    Bytes sealed;
    sealed.reserve(sealed_file_size(data.size()));
    for (std::uint32_t index = 0; index == 0 || !data.empty(); ++index) {
        auto chunk = data.substr(0, file_chunk_size);
        // Cutting the chunk off before the nonce is made lets data.empty() tell whether it was the
        // last. Data of exactly two chunks gets indexes 0 and 1, the second marked last, with no
        // empty chunk after it.
        data.remove_prefix(chunk.size());
        TRY(crypto::encrypt_onto(sealed, key.key, chunk_nonce(key, index, data.empty()), {}, chunk));
    }
    return sealed;
}

Result<Bytes> open_file_stream(const StreamKey& key, std::string_view sealed)
{
    // An empty input would otherwise pass the loop untouched and count as an empty file, though
    // sealing an empty file leaves a tag.
    if (sealed.size() < crypto::tag_size)
        return seal_error(SealError::Unknown);
    Bytes data;
    data.reserve(sealed.size());
    for (std::uint32_t index = 0; !sealed.empty(); ++index) {
        auto chunk = sealed.substr(0, sealed_chunk_size);
        sealed.remove_prefix(chunk.size());
        if (!crypto::decrypt_onto(data, key.key, chunk_nonce(key, index, sealed.empty()), {}, chunk))
            return seal_error(SealError::Content);
    }
    return data;
}

// The caller must know the chunk's index and whether it ends the file: a wrong one changes the
// nonce and fails as Content, just as damage does.
Result<Bytes> open_sealed_file_chunk(const StreamKey& key, std::uint32_t index, bool last,
                                     std::string_view chunk)
{
    if (chunk.size() < crypto::tag_size || chunk.size() > sealed_chunk_size)
        return seal_error(SealError::Unknown);
    auto data = crypto::decrypt(key.key, chunk_nonce(key, index, last), {}, chunk);
    if (!data)
        return seal_error(SealError::Content);
    return *std::move(data);
}

std::vector<FileCandidate> box_record(FileEntry record)
{
    auto candidates = std::move(record.more);
    // The entry's at is not carried over, so callers that want to keep it must read it first.
    candidates.insert(candidates.begin(), FileCandidate{std::move(record.key), record.prefix, record.name,
                                                        record.mime, record.size, record.verified});
    return candidates;
}

std::optional<StreamKey> decode_file_key(const FileCandidate& candidate)
{
    auto key = decode_key32(candidate.key.reveal()), prefix = decode_exactly(candidate.prefix, prefix_size);
    if (!key || !prefix)
        return std::nullopt;
    return StreamKey{Secret(std::move(*key)), *std::move(prefix)};
}

std::optional<OpenedFile> open_sealed_file(std::span<const FileCandidate> candidates, std::string_view sealed)
{
    // The first key that opens the whole file wins; candidates that do not decode are passed over.
    // The one that fitted is returned with the content.
    for (const auto& candidate : candidates)
        if (auto key = decode_file_key(candidate))
            if (auto content = open_file_stream(*key, sealed))
                return OpenedFile{*std::move(content), candidate};
    return std::nullopt;
}

std::optional<FileEntry> add_sealed_file_entry(std::optional<FileEntry> stored, FileCandidate candidate,
                                               std::int64_t at)
{
    auto candidates = stored ? box_record(*std::move(stored)) : std::vector<FileCandidate>();
    auto same = find_same(candidates, candidate);
    if (candidate.verified) {
        if (same != candidates.end())
            candidates.erase(same);
        // A verified candidate goes ahead of all others, and its name, type and size replace those
        // of its unverified double. With four others stored, the last falls off in
        // write_file_entry.
        candidates.insert(candidates.begin(), std::move(candidate));
        return write_file_entry(std::move(candidates), at);
    }
    if (same != candidates.end())
        return std::nullopt;
    if (candidates.size() >= most_candidates) {
        // Unverified candidates are added at the end, so the first one found is the oldest. When
        // all are verified none gives way, and the empty result means that there is nothing to
        // write.
        auto oldest_unproved = std::ranges::find(candidates, false, &FileCandidate::verified);
        if (oldest_unproved == candidates.end())
            return std::nullopt;
        candidates.erase(oldest_unproved);
    }
    candidates.push_back(std::move(candidate));
    return write_file_entry(std::move(candidates), at);
}

std::optional<FileEntry> mark_sealed_file_entry_verified(FileEntry stored, const FileCandidate& candidate)
{
    auto at = stored.at;
    auto candidates = box_record(std::move(stored));
    auto same = find_same(candidates, candidate);
    if (same == candidates.end() || same->verified)
        return std::nullopt;
    // write_file_entry then moves it behind those already verified, ahead of the unverified.
    same->verified = true;
    return write_file_entry(std::move(candidates), at);
}

Result<std::string_view> check_attachment(std::string_view file_name, std::string_view content)
{
    // Separators are searched for along with the dot, so a dot in a folder's name does not count:
    // v1.2/notes has no extension and is refused, while photo.PNG gives png.
    auto dot = file_name.find_last_of("./\\");
    auto extension =
        dot != file_name.npos && file_name[dot] == '.' ? ascii_lower(file_name.substr(dot + 1)) : "";
    auto type =
        std::ranges::find_if(attachment_types, [&](const auto& row) { return row.first == extension; });
    if (type == std::end(attachment_types) || starts_like_a_program(content))
        return said(
            "That kind of file cannot be sent. Pictures, clips, sound, documents, text and archives can.");
    if (content.empty())
        return said("That file is empty.");
    if (is_picture_mime(type->second) && !sniff_image_mime(content))
        return said("That does not look like a picture.");
    // The view points into the constant table, so it outlives both arguments.
    return type->second;
}

bool is_picture_mime(std::string_view mime)
{
    // Keep this in step with the image rows of attachment_types: a picture type absent here would
    // skip the content check in check_attachment.
    return mime == "image/png" || mime == "image/jpeg" || mime == "image/gif" || mime == "image/webp";
}

}
