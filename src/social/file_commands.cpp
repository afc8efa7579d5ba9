// Files that are sent and received: sealed in chats, as they are in channels.
#include "base/argument.h"
#include "base/text.h"
#include "e2e/e2e.h"
#include "files/downloads.h"
#include "files/outgoing.h"
#include "files/picked_files.h"
#include "files/pictures.h"
#include "modules/modules.h"
#include "pixels/pixels.h"
#include "platform/opener.h"
#include "social/channel_file.h"
#include "social/commands.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// Moves files between this PC and chats or channels. An upload starts from the token of a picked
// file or from pasted base64 data; picked and pasted turn these into the same OutgoingFile, which
// goes to the sealing upload for chats or to the community endpoint for channels. On the way back,
// received opens a chat file within a size limit, and the result becomes a data URL, text or a
// saved file. Saving from chats and channels ends in save, which writes to the downloads folder
// and shows the file there.
constexpr std::size_t mebibyte = 1024 * 1024;
// In bytes these are 12,582,912 for a picture, 41,943,040 for a video and 524,288 for text. They
// bound what is shown or pasted; saving a chat file goes by largest_file_download instead.
constexpr std::size_t largest_picture = 12 * mebibyte, largest_video = 40 * mebibyte,
                      largest_text = mebibyte / 2;

// The page hands over a token and not a path, so only a file that picked_files knows can be read.
// An unknown token gives 404.
Result<OutgoingFile> picked(Core& core, std::string_view token)
{
    auto path = core.picked_files->path(token);
    if (!path)
        return rejected(404);
    return read_outgoing(*path, SentAs::Attachment);
}

Result<OutgoingFile> pasted(std::string_view data)
{
    auto bytes = base64_decode(data);
    if (!bytes)
        return rejected(400);
    // The size is measured after decoding, since base64 takes four characters for every three
    // bytes. The type is judged from the bytes themselves, as pasted data comes with no name.
    if (bytes->size() > largest_picture || !sniff_image_mime(*bytes))
        return said("Only pictures can be pasted, up to 12 MB.");
    // The name is derived from the bytes, so it has to be made before the next line moves them
    // away.
    auto name = pasted_image_name(*bytes);
    return OutgoingFile{std::move(name), *std::move(bytes)};
}

// Gives the name that it got.
Result<std::string> save(Core& core, std::string_view name, std::string_view content)
{
    auto path = save_to_downloads(*core.system.folders, name, content, core.api->origin());
    // A refused kind of file gets its own message; other failures carry the error's text along.
    if (!path)
        return said(path.error() == word("unsafe").error() ? "That kind of file is not saved."
                                                           : "Could not save it. " + path.error().message());
    (void)core.system.opener->show_in_folder(*path);
    // By now the file is written, so a failure to show its folder is ignored. Only the file name
    // goes back, without the folder.
    return path->filename().string();
}

// ---- Chats ----

Result<std::vector<PickedFile>> chat_pick_files(Core& core, const WindowPtr& window)
{
    // Chat windows may pick files as well as the main one, unlike community_pick_files, which
    // accepts the main window alone.
    if (window->label() != "main" && !window->label().starts_with("chat-"))
        return rejected(400);
    return pick_files(core);
}

Result<ChatFile> chat_upload(Core& core, std::string token)
{
    auto file = TRY(picked(core, token));
    return upload_sealed_chat_file(core, std::move(file.name), std::move(file.content));
}

Result<ChatFile> chat_upload_bytes(Core& core, std::string data)
{
    auto file = TRY(pasted(data));
    return upload_sealed_chat_file(core, std::move(file.name), std::move(file.content));
}

// Each caller sets the limit that suits its use, so a file too large to preview can still be
// saved.
Result<Bytes> received(Core& core, std::string_view id, std::size_t limit)
{
    if (!is_file_id(id))
        return rejected(400);
    return open_chat_file(core, id, limit);
}

// Its type is what its first bytes say, never what the sender did. One without a type stays a file that can
// be saved.
Result<std::string> as_data_url(std::optional<std::string_view> type, std::string_view bytes)
{
    if (!type)
        return rejected(415);
    return to_data_url(*type, bytes);
}

Result<std::string> chat_file_preview(Core& core, std::string id)
{
    auto bytes = TRY(received(core, id, largest_picture));
    return as_data_url(shown_image_mime(bytes), bytes);
}

Result<std::string> chat_file_media(Core& core, std::string id)
{
    auto bytes = TRY(received(core, id, largest_video));
    return as_data_url(sniff_video_mime(bytes), bytes);
}

Result<std::string> chat_file_text(Core& core, std::string id)
{
    auto bytes = TRY(received(core, id, largest_text));
    // A zero byte marks the content as something other than text. Other bytes that are not valid
    // UTF-8 are let through and dealt with by the lossy conversion.
    if (bytes.contains('\0'))
        return rejected(415);
    return utf8_lossy(bytes);
}

Result<std::string> chat_file_save(Core& core, std::string id, std::string name)
{
    return save(core, name, TRY(received(core, id, largest_file_download)));
}

// ---- Channels ----

Result<std::vector<PickedFile>> community_pick_files(Core& core, const WindowPtr& window)
{
    TRY(core.modules->require("community"));
    TRY(require_main_window(window));
    return pick_files(core);
}

Result<ChatFile> upload_community_file(Core& core, OutgoingFile file, std::optional<std::string> channel)
{
    // The check has to come first: building the request moves both the name and the content out of
    // file.
    TRY(check_attachment(file.name, file.content));
    // Static storage keeps the codes valid for as long as the request refers to them.
    static constexpr int explained[] = {400, 409, 413, 429};
    Request request{.unauthorized = Unauthorized::SignsOut,
                    .method = "POST",
                    .path = "/app/community/files",
                    .query = {{"name", std::move(file.name)}},
                    .body = RequestBody::bytes(std::move(file.content)),
                    .time_out = Minutes(30),
                    .explained = explained};
    // A channel that is not UUID text is left out of the query, and the upload goes on without it.
    if (channel && is_uuid_text(*channel))
        request.query.emplace_back("channel", *std::move(channel));
    auto stored = core.api->fetch<ChatFile>(std::move(request));
    // Only 413 is put into words here; any other failure is returned as it came.
    if (!stored && stored.error() == rejected(413).error())
        return said("Exceeded limit: files can be up to 100 MB.");
    return stored;
}

Result<ChatFile> community_upload(Core& core, std::string token, std::optional<std::string> channel)
{
    // The module is required before the token is resolved, so nothing is read from disk without
    // it.
    TRY(core.modules->require("community"));
    return upload_community_file(core, TRY(picked(core, token)), channel);
}

Result<ChatFile> community_upload_bytes(Core& core, std::string data, std::optional<std::string> channel)
{
    TRY(core.modules->require("community"));
    return upload_community_file(core, TRY(pasted(data)), channel);
}

Result<std::string> community_file_save(Core& core, std::string id, std::string name)
{
    TRY(core.modules->require("community"));
    if (!is_file_id(id))
        return rejected(400);
    // No range is given, so the whole file is asked for, and only a 200 answer is accepted as
    // that.
    auto file = TRY(fetch_channel_file(*core.api, id, std::nullopt, Unauthorized::SignsOut));
    if (file.status != 200) // a part of the file, or none of it
        return rejected(502);
    // Opening comes before saving, so content that cannot be opened leaves nothing in the
    // downloads folder.
    return save(core, name, TRY(open_downloaded_file(core, id, std::move(file.bytes))));
}

}

void add_file_commands(Commands& commands)
{
    // A command is called by this string, so renaming one breaks its callers even though the code
    // still compiles.
    commands.add("chat_pick_files", chat_pick_files);
    commands.add("chat_upload", chat_upload);
    commands.add("chat_upload_bytes", chat_upload_bytes);
    commands.add("chat_file_preview", chat_file_preview);
    commands.add("chat_file_media", chat_file_media);
    commands.add("chat_file_text", chat_file_text);
    commands.add("chat_file_save", chat_file_save);
    commands.add("community_pick_files", community_pick_files);
    commands.add("community_upload", community_upload);
    commands.add("community_upload_bytes", community_upload_bytes);
    commands.add("community_file_save", community_file_save);
}

}
