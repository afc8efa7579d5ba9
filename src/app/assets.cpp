#include "app/assets.h"

#include <array>
#include <cstring>

#include <brotli/decode.h>

#include "base/log.h"

namespace pexlo {

namespace {

std::string_view take(std::string_view& packed)
{
    std::uint32_t length = 0;
    if (packed.size() < sizeof length)
        return packed = {};
    std::memcpy(&length, packed.data(), sizeof length);
    packed.remove_prefix(sizeof length);
    auto part = packed.substr(0, length);
    packed.remove_prefix(part.size());
    return part;
}

std::optional<std::string> decompress(std::string_view compressed)
{
    auto* decoder = BrotliDecoderCreateInstance(nullptr, nullptr, nullptr);
    std::string content;
    content.reserve(compressed.size() * 4);
    auto* next = reinterpret_cast<const std::uint8_t*>(compressed.data());
    std::size_t left = compressed.size(), room = 0;
    BrotliDecoderResult result;
    do {
        result = BrotliDecoderDecompressStream(decoder, &left, &next, &room, nullptr, nullptr);
        std::size_t size = 0;
        const auto* output = BrotliDecoderTakeOutput(decoder, &size);
        content.append(reinterpret_cast<const char*>(output), size);
    } while (result == BROTLI_DECODER_RESULT_NEEDS_MORE_OUTPUT);
    BrotliDecoderDestroyInstance(decoder);
    if (result != BROTLI_DECODER_RESULT_SUCCESS)
        return std::nullopt;
    return content;
}

}

AssetTable::AssetTable(std::string_view packed)
{
    while (!packed.empty()) {
        auto path = take(packed);
        files_[path] = take(packed);
    }
}

std::optional<std::string> AssetTable::get(std::string_view path) const
{
    auto found = files_.find(path);
    return found == files_.end() ? std::nullopt : decompress(found->second);
}

std::optional<AssetTable::Served> AssetTable::serve(std::string_view request) const
{
    if (request.ends_with('/'))
        request.remove_suffix(1);
    std::string path(request.empty() ? "/index.html" : request);
    for (const auto& candidate : {path, path + ".html", path + "/index.html", std::string("/index.html")})
        if (auto content = get(candidate))
            return Served{candidate, std::move(*content), content_type(candidate)};
    log_warning("asset not found: {}", request);
    return std::nullopt;
}

std::string_view content_type(std::string_view path)
{
    static constexpr std::pair<std::string_view, std::string_view> types[] = {
        {".html", "text/html"},   {".js", "text/javascript"},    {".mjs", "text/javascript"},
        {".css", "text/css"},     {".json", "application/json"}, {".svg", "image/svg+xml"},
        {".png", "image/png"},    {".jpg", "image/jpeg"},        {".webp", "image/webp"},
        {".woff2", "font/woff2"}, {".wasm", "application/wasm"}, {".mp3", "audio/mpeg"},
        {".ogg", "audio/ogg"},    {".wav", "audio/wav"},
    };
    for (auto [ending, type] : types)
        if (path.ends_with(ending))
            return type;
    return "application/octet-stream";
}

}
