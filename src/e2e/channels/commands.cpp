/*
 * Answers requests to open, seal, sign and check what is written and signalled in communities'
 * channels. Each command passes admit, which wants the module, the main window and sound
 * arguments, before it waits for keys or the service. Sealing takes the account's confirmed keys
 * and the channel's current key and gives the result back; nothing here sends it. Opening is
 * handed on to open_channel_items and open_channel_documents, while signals are signed and checked
 * with the two people's own keys, without the channel's.
 */
#include "e2e/channels/commands.h"

#include <algorithm>
#include <cctype>

#include "base/argument.h"
#include "base/text.h"
#include "e2e/attachments.h"
#include "e2e/channels/channel_items.h"
#include "e2e/channels/channel_keys.h"
#include "modules/modules.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr std::size_t most_items = 200, most_files = 10, most_characters = 4000, longest_slug = 200;
// longest_document is for the base64 text: 1,400,000 characters decode to at most 1,050,000 bytes.
constexpr std::size_t longest_item = 1'500'000, longest_sealed_document = 2'000'000,
                      longest_document = 1'400'000;
// The signed form may be 512 bytes longer, as room for what signing adds to a signal.
constexpr std::size_t longest_signal = 24'000, longest_signed_signal = 24'512;

// How each of these commands begins.
Result<> admit(Core& core, const WindowPtr& window, std::string_view channel, bool arguments_are_sound)
{
    // Callers work out arguments_are_sound before this runs, so it may rest on nothing but the
    // arguments. A missing module or a wrong window is still reported ahead of a 400.
    TRY(core.modules->require("community"));
    TRY(require_main_window(window));
    if (!is_uuid_text(channel) || !arguments_are_sound)
        return rejected(400);
    return {};
}

bool is_sound_item(const ToOpen& item)
{
    // An empty author is let through; any other has to be a valid user name.
    return item.body.size() <= longest_item && item.files.size() <= most_files &&
           (item.author.empty() || validate_username(item.author));
}

Result<std::vector<OpenedMessage>> e2e_group_open(Core& core, const WindowPtr& window, std::string channel,
                                                  std::string kind, std::vector<ToOpen> items)
{
    // The count comes before all_of, so an overlong list is refused without a look at its items.
    TRY(admit(core, window, channel,
              is_group_kind(kind) && items.size() <= most_items &&
                  std::ranges::all_of(items, is_sound_item)));
    return open_channel_items(core, channel, kind, items);
}

Result<std::vector<OpenedMessage>> e2e_group_open_doc(Core& core, const WindowPtr& window,
                                                      std::string channel, std::vector<ToOpen> items)
{
    auto fits = [](const ToOpen& item) { return item.body.size() <= longest_sealed_document; };
    TRY(admit(core, window, channel, items.size() <= most_items && std::ranges::all_of(items, fits)));
    return open_channel_documents(core, channel, items);
}

// Gets the account's keys, the channel's key and the files' entries in turn; the first that fails
// ends it with its error, before anything is sealed.
Result<std::string> seal_item(Core& core, const std::string& channel, std::string_view kind,
                              MessagePayload payload, const std::vector<std::string>& files = {})
{
    auto identity = TRY(confirmed_e2e_keys(core));
    auto place = TRY(current_channel_key(core, channel));
    payload.f = TRY(attached_files(core, files));
    // The Secret is a temporary that lives until the end of this statement, so it outlasts the
    // call that reads it.
    return seal_group_text(*identity, place, kind, Secret(to_json(payload)).reveal());
}

Result<std::string> e2e_group_seal_message(Core& core, const WindowPtr& window, std::string channel,
                                           std::string text, std::string reference,
                                           std::optional<std::vector<std::string>> files,
                                           std::optional<std::string> game)
{
    auto ids = files.value_or(std::vector<std::string>());
    // The length is counted before trimming: 4000 letters and a space at the end make 4001 and are
    // refused.
    TRY(admit(core, window, channel,
              is_reference_text(reference) && ids.size() <= most_files &&
                  std::ranges::all_of(ids, is_file_id) && game.value_or("").size() <= longest_slug &&
                  count_chars(text) <= most_characters));
    return seal_item(core, channel, "msg", {.t = std::string(trim(text)), .g = game, .r = reference}, ids);
}

Result<std::string> e2e_group_seal_text(Core& core, const WindowPtr& window, std::string channel,
                                        std::string kind, std::string text)
{
    TRY(admit(core, window, channel, is_group_kind(kind) && count_chars(text) <= most_characters));
    // Unlike a message, this text is sealed untrimmed and carries no files, game or reference.
    return seal_item(core, channel, kind, {.t = std::move(text)});
}

Result<std::string> e2e_group_seal_doc(Core& core, const WindowPtr& window, std::string channel,
                                       std::string data)
{
    // Too long and not base64 both end as nullopt, which admit turns into a 400. The length is
    // checked first, so nothing oversized is decoded.
    auto document = data.size() <= longest_document ? base64_decode(data) : std::nullopt;
    TRY(admit(core, window, channel, document.has_value()));
    auto identity = TRY(confirmed_e2e_keys(core));
    auto place = TRY(current_channel_key(core, channel));
    return seal_group_doc(*identity, place, *document);
}

Result<GroupSync> e2e_group_sync(Core& core, const WindowPtr& window, std::string channel)
{
    TRY(admit(core, window, channel, true));
    return sync_channel_keys(core, channel);
}

// Without keys on either side the signal goes as it is.
Result<std::string> e2e_group_sign(Core& core, const WindowPtr& window, std::string channel, std::string to,
                                   std::string kind, std::string payload)
{
    TRY(admit(core, window, channel,
              validate_username(to) && is_sealed_signal_kind(kind) && payload.size() <= longest_signal));
    // Not TRY: failing to get the keys leads to the unsigned payload, not to an error. The peer is
    // looked up only when there is an identity, so **identity is reached only with both.
    auto identity = confirmed_e2e_keys(core);
    auto peer = identity ? fetch_peer_keys(core, to) : std::nullopt;
    return peer ? sign_voice_signal(**identity, *peer, channel, kind, payload) : payload;
}

Result<std::optional<std::string>> e2e_group_verify(Core& core, const WindowPtr& window, std::string channel,
                                                    std::string from, std::string kind, std::string wrapped)
{
    TRY(admit(core, window, channel,
              validate_username(from) && is_sealed_signal_kind(kind) &&
                  wrapped.size() <= longest_signed_signal));
    auto identity = ensure_e2e_keys(core).value_or(nullptr);
    Signers signers(core, {from});
    // The first try uses the keys at hand; another follows only if the sender turns out to have
    // different ones by now. None means that nothing opened, while errors come from admit alone.
    do
        if (auto signal = open_voice_signal(identity.get(), signers.of(from), channel, kind, wrapped))
            return signal;
    while (signers.renewed(from));
    return std::nullopt;
}

}

void add_channel_key_commands(Commands& commands)
{
    commands.add("e2e_group_open", e2e_group_open);
    commands.add("e2e_group_open_doc", e2e_group_open_doc);
    commands.add("e2e_group_seal_message", e2e_group_seal_message);
    commands.add("e2e_group_seal_text", e2e_group_seal_text);
    commands.add("e2e_group_seal_doc", e2e_group_seal_doc);
    commands.add("e2e_group_sync", e2e_group_sync);
    commands.add("e2e_group_sign", e2e_group_sign);
    commands.add("e2e_group_verify", e2e_group_verify);
}

}
