// Pictures, clips and sound of channels, for the page's own elements. A file is fetched where it is read, a
// stretch at a time: seeking in a long video costs one stretch.
#include <algorithm>
#include <charconv>

#include <fmt/format.h>

#include "base/argument.h"
#include "base/text.h"
#include "e2e/e2e.h"
#include "files/pictures.h"
#include "modules/modules.h"
#include "social/channel_file.h"
#include "social/social.h"

namespace pexlo {

namespace {

// Both are whole chunks of a sealed file.
constexpr std::uint64_t shortest_stretch = 1 << 20, longest_stretch = 8 << 20;

// Whatever its sender calls it, nothing is served as a page or a script.
std::string harmless_type(std::string_view claimed)
{
    constexpr std::string_view shown[] = {"image/png", "image/jpeg", "image/gif",  "image/webp",
                                          "video/mp4", "video/webm", "audio/mpeg", "video/quicktime",
                                          "audio/ogg", "audio/wav"};
    auto type = ascii_lower(trim(claimed.substr(0, claimed.find(';'))));
    return std::ranges::count(shown, type) ? type : "application/octet-stream";
}

bool may_be_shown(std::string_view type, std::string_view beginning)
{
    return !is_picture_mime(type) || shown_image_mime(beginning);
}

// A stretch of a file as the service holds it.
struct Stored {
    std::string bytes, type;
    std::uint64_t length = 0; // of the whole file
};

std::optional<Stored> fetch_stored(Core& core, const std::string& id, std::uint64_t from, std::uint64_t size)
{
    auto range = fmt::format("bytes={}-{}", from, from + size - 1);
    auto answer = fetch_channel_file(*core.api, id, range, Unauthorized::IsRejected);
    if (!answer)
        return std::nullopt;
    Stored stored{std::move(answer->bytes), answer->content_type};
    if (answer->status == 200) { // a service that knows no ranges: all that follows is worth keeping
        stored.length = stored.bytes.size();
        stored.bytes.erase(0, from);
        return stored;
    }
    auto told = answer->content_range.value_or("");
    auto total = std::string_view(told).substr(told.rfind('/') + 1);
    if (answer->status != 206 || !told.starts_with(fmt::format("bytes {}-", from)) ||
        std::from_chars(total.data(), total.data() + total.size(), stored.length).ec != std::errc())
        return std::nullopt;
    return stored;
}

// The file's content from a chunk's beginning on; empty when it cannot be had.
using Source = std::function<std::string(std::uint64_t from, std::uint64_t size)>;

struct Opened {
    bool came = false;   // from the service
    std::string content; // empty when this key does not open what came
};

Opened fetch_sealed(Core& core, const std::string& id, const StreamKey& key, std::uint64_t length,
                    std::uint64_t from, std::uint64_t size)
{
    auto first = from / file_chunk_size, final = (length - 1) / file_chunk_size;
    auto stored =
        fetch_stored(core, id, first * sealed_chunk_size, sealed_file_size(std::min(size, length - from)));
    if (!stored)
        return {};
    Opened opened{.came = true};
    opened.content.reserve(stored->bytes.size());
    std::string_view rest = stored->bytes;
    for (auto index = first; index <= final && !rest.empty(); ++index) {
        auto sealed = rest.substr(0, sealed_chunk_size);
        auto chunk = open_sealed_file_chunk(key, static_cast<std::uint32_t>(index), index == final, sealed);
        if (!chunk)
            return {.came = true};
        opened.content += *chunk;
        rest.remove_prefix(sealed.size());
    }
    return opened;
}

// The longer a file is read on, the further it is fetched ahead. One request reads one part after the other.
class ReadAhead {
public:
    ReadAhead(Source source, std::string beginning) : source_(std::move(source)), held_(std::move(beginning))
    {}

    std::string operator()(std::uint64_t position, std::size_t size)
    {
        if (position < from_ || position >= from_ + held_.size()) {
            bool reads_on = !held_.empty() && position == from_ + held_.size();
            stretch_ = reads_on ? std::min(stretch_ * 2, longest_stretch) : shortest_stretch;
            from_ = position - position % file_chunk_size;
            held_ = source_(from_, stretch_);
        }
        return position - from_ < held_.size() ? held_.substr(position - from_, size) : "";
    }

private:
    Source source_;
    std::string held_;
    std::uint64_t from_ = 0, stretch_ = shortest_stretch;
};

std::optional<SchemeContent> serve_plain(Core& core, const std::string& id)
{
    auto beginning = fetch_stored(core, id, 0, shortest_stretch);
    if (!beginning || beginning->length > largest_file_download)
        return std::nullopt;
    auto type = harmless_type(beginning->type);
    if (!may_be_shown(type, beginning->bytes))
        return std::nullopt;
    Source source = [&core, id](std::uint64_t from, std::uint64_t size) {
        return fetch_stored(core, id, from, size).value_or(Stored()).bytes;
    };
    return SchemeContent{.type = std::move(type),
                         .length = beginning->length,
                         .read = ReadAhead(std::move(source), std::move(beginning->bytes))};
}

std::optional<SchemeContent> serve_sealed(Core& core, const std::string& id, FileEntry record)
{
    for (const auto& candidate : box_record(std::move(record))) {
        auto decoded = decode_file_key(candidate);
        // The size is the sender's word.
        if (!decoded || candidate.size <= 0 || std::cmp_greater(candidate.size, largest_file_download))
            continue;
        auto key = std::make_shared<const StreamKey>(*std::move(decoded));
        auto length = static_cast<std::uint64_t>(candidate.size);
        auto type = harmless_type(candidate.mime);
        // Each seek is a request of its own: a key that has opened the file is not tried on its beginning
        // again. A picture is read from there anyway.
        std::string beginning;
        if (!candidate.verified || is_picture_mime(type)) {
            auto opened = fetch_sealed(core, id, *key, length, 0, shortest_stretch);
            if (!opened.came)
                return std::nullopt;
            if (opened.content.size() < std::min(length, shortest_stretch))
                continue;
            update_sealed_file_record(core, id, candidate);
            beginning = std::move(opened.content);
        }
        if (!may_be_shown(type, beginning))
            return std::nullopt;
        Source source = [&core, id, key, length](std::uint64_t from, std::uint64_t size) {
            return fetch_sealed(core, id, *key, length, from, size).content;
        };
        return SchemeContent{.type = std::move(type),
                             .length = length,
                             .read = ReadAhead(std::move(source), std::move(beginning))};
    }
    return std::nullopt;
}

}

std::optional<SchemeContent> serve_community_file(Core& core, const SchemeRequest& request)
{
    auto id = request.path.substr(std::min(request.path.find_first_not_of('/'), request.path.size()));
    if (!core.modules->is_installed("community") || !is_file_id(id))
        return std::nullopt;
    auto record = load_sealed_file_record(core, id);
    return record ? serve_sealed(core, id, *std::move(record)) : serve_plain(core, id);
}

}
