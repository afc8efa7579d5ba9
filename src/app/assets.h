// The page that the program carries inside itself.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace pexlo {

class AssetTable {
public:
    // The packed folder that was linked into the program. It must outlive the table.
    explicit AssetTable(std::string_view packed);

    // The content of exactly this path ("/index.html"); nothing when it is not there or does not decompress.
    std::optional<std::string> get(std::string_view path) const;

    // What a content policy calls the scripts: "'sha256-…' 'sha256-…'".
    std::string script_digests() const { return get("").value_or(""); }

    struct Served {
        std::string path, content;
        std::string_view type;
    };
    // What a request for this path is answered with. Paths that name no file are views of the one page.
    std::optional<Served> serve(std::string_view request) const;

private:
    std::map<std::string_view, std::string_view> files_; // path to compressed content
};

std::string_view content_type(std::string_view path);

}
