// Files are sealed in chunks, so that any stretch of a large one opens without the rest.
#pragma once

#include <span>

#include "e2e/formats/identity.h"

namespace pexlo {

constexpr std::size_t file_chunk_size = 65536;
constexpr std::size_t sealed_chunk_size = file_chunk_size + crypto::tag_size;

struct StreamKey {
    Secret key;   // 32 bytes
    Bytes prefix; // 7 bytes, of every chunk's nonce
};

Result<StreamKey> new_stream_key();
std::size_t sealed_file_size(std::size_t plain_size);
Result<Bytes> seal_file_stream(const StreamKey& key, std::string_view data);
// All of it or nothing.
Result<Bytes> open_file_stream(const StreamKey& key, std::string_view sealed);
Result<Bytes> open_sealed_file_chunk(const StreamKey& key, std::uint32_t index, bool last,
                                     std::string_view chunk);

// Anybody who writes to the user can name a file's id with a key of their own, so a record holds several
// candidates, and the one that opened the file is marked.
std::vector<FileCandidate> box_record(FileEntry record);
std::optional<StreamKey> decode_file_key(const FileCandidate& candidate);

struct OpenedFile {
    Bytes content;
    const FileCandidate& candidate;
};
std::optional<OpenedFile> open_sealed_file(std::span<const FileCandidate> candidates,
                                           std::string_view sealed);

// Each gives the record as it shall be stored, or none when it stays as it is.
std::optional<FileEntry> add_sealed_file_entry(std::optional<FileEntry> stored, FileCandidate candidate,
                                               std::int64_t at);
std::optional<FileEntry> mark_sealed_file_entry_verified(FileEntry stored, const FileCandidate& candidate);

// The media type of a file that may be sent, or a sentence that says why it may not.
Result<std::string_view> check_attachment(std::string_view file_name, std::string_view content);
bool is_picture_mime(std::string_view mime);

}
