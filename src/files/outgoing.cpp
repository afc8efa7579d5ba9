/*
 * Reads a file whole for sending, after its size has ruled out what is missing, empty or too
 * large.
 */
#include "files/outgoing.h"

#include "base/text.h"

namespace pexlo {

Result<OutgoingFile> read_outgoing(const Path& path, SentAs sent_as)
{
    constexpr std::uintmax_t most = 100 * 1024 * 1024;
    bool is_clip = sent_as == SentAs::Clip;
    std::error_code error;
    auto size = std::filesystem::file_size(path, error);
    if (error)
        return rejected(404);
    // An empty clip passes; only attachments are refused for it.
    if (size == 0 && !is_clip)
        return said("That file is empty.");
    // Exactly 104857600 bytes still pass. The size is checked before reading, so a huge file is
    // never loaded just to be refused.
    if (size > most)
        return said(
            is_clip
                ? "Exceeded limit: a chat carries files up to your plan's limit (30 MB, 70 with Pexlo+, 100 "
                  "with Pexlo MAX). Trim the clip, or send a link."
                : "Exceeded limit: the most Pexlo takes is 100 MB (Pexlo MAX).");
    // It may have grown since.
    auto content = read_file(path, most);
    if (!content)
        return said("That file could not be read.");
    auto name = utf8_lossy(path.filename().string());
    return OutgoingFile{name.empty() ? (is_clip ? "clip" : "file") : name, std::move(*content)};
}

}
