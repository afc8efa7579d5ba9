// Which window may call what. A page that shows a stranger's text must not reach the vault; a note must not
// reach anything but its own content.
#include <map>
#include <set>

#include <gmock/gmock.h>

#include "base/text.h"
#include "core/command_table.h"
#include "core/dispatch.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

namespace {

// Each label is paired with the full list of commands it may call on its own page. The list must
// match the dispatcher's answers in both directions: a command granted there but absent here fails
// the test, and so does one listed here but refused there. An empty list still counts, since the
// loop then expects a refusal for every command.
const std::map<std::string, std::string_view> small_windows = {
    {"chat-sam", "call_is_active call_open chat_file_media chat_file_preview chat_file_save "
                 "chat_file_text chat_open_game chat_open_link chat_open_person chat_pick_files "
                 "chat_upload chat_upload_bytes community_open e2e_open_kept e2e_peer e2e_peer_trust "
                 "e2e_seal_kept e2e_status "
                 "friends_activity gif_search link_preview message_read message_send message_typing "
                 "messages_with module_api open_on_pexlo rate_game search_games set_status "
                 "window_control "},
    {"call-sam", "app_state call_answer call_drain call_ice call_person call_record call_set_active "
                 "call_signal call_tone desktop_lacks e2e_peer e2e_peer_trust overlay_voice share_browser "
                 "share_encoder share_sources share_start share_stop window_control "},
    {"overlay", "call_is_active call_open chat_file_media chat_file_preview chat_file_save "
                "chat_file_text chat_open chat_open_game chat_open_link chat_open_person "
                "chat_pick_files chat_upload chat_upload_bytes e2e_open_kept e2e_peer e2e_peer_trust "
                "e2e_seal_kept e2e_status "
                "friends_activity gif_search link_preview message_inbox message_read message_send "
                "message_typing messages_with module_api open_on_pexlo overlay_close overlay_layout "
                "overlay_panel overlay_voice_do rate_game search_games set_status "},
    {"overlay-voice", "overlay_voice_state "},
    {"toast", "toast_payload "},
    {"message-toast", "chat_open community_open message_toast_payload message_toast_size window_control "},
    {"call-toast", "call_answer call_toast_payload "},
    {"clip-toast", "clip_toast_payload "},
    {"vault-fill", "vault_fill_card vault_fill_close vault_fill_run vault_unlock window_control "},
    {"sdk-consent", "sdk_consent_answer sdk_consent_ask window_control "},
    {"rate", "rate_game rate_prompt rate_prompt_dismiss set_status window_control "},
    {"setup", "setup_finish setup_info setup_install setup_pick_folder uninstall_run window_control "},
    {"link-toast", ""},
    {"tray-toast", ""},
    {"epic-login", ""},
};

// The main window may call everything else.
constexpr std::string_view not_for_main =
    "call_answer call_drain call_ice call_person call_record call_set_active call_signal "
    "call_toast_payload call_tone chat_open_person clip_toast_payload message_toast_payload "
    "message_toast_size overlay_close overlay_layout overlay_panel overlay_voice_do "
    "overlay_voice_state rate_prompt rate_prompt_dismiss sdk_consent_answer sdk_consent_ask "
    "setup_finish setup_info setup_install setup_pick_folder uninstall_run "
    "toast_payload vault_fill_card vault_fill_close vault_fill_run ";

// The set drops repeats and sorts the names, and the sorting is what lets the result go into
// set_difference below.
std::set<std::string> set_of(std::string_view names)
{
    auto all = words(names);
    return {all.begin(), all.end()};
}

}

TEST(Permissions, EveryCommandFromEveryWindow)
{
    // Only names in the command table are tried. A name that stands in a list above but not in the
    // table is never called, so it goes unnoticed here.
    std::set<std::string> every;
    for (const auto& [name, entry] : command_table())
        every.emplace(name);

    auto may = std::map<std::string, std::set<std::string>>();
    for (const auto& [window, names] : small_windows)
        may[window] = set_of(names);
    // Both inputs are sets ordered by the same string comparison, as set_difference requires. A
    // new command in the table therefore counts as allowed for the main window until it is also
    // named in not_for_main.
    std::ranges::set_difference(every, set_of(not_for_main), std::inserter(may["main"], may["main"].end()));

    FakeShell shell;
    // With no commands registered, nothing can run, so trying every name from every window has no
    // effects beyond the answer.
    const Commands none;
    const Dispatch dispatch(none, [] { return nullptr; });
    for (const auto& [label, allowed] : may) {
        auto window = *shell.open({.label = label});
        // On a page that is not the program's own, even the main window must be refused
        // everything.
        for (bool own_page : {true, false})
            for (const auto& command : every) {
                // A fresh string for each call: if no answer comes before handle returns, it stays
                // empty and the comparison below fails instead of seeing the previous answer.
                std::string refusal;
                dispatch.handle(
                    {command, "{}", false, window, own_page, {}, [&](std::string text) { refusal = text; }});
                // No command has a body here: one that gets past the check is not found.
                auto why = own_page && allowed.contains(command) ? "not found" : "not allowed by ACL";
                // The quotation marks belong to the answer. For "toast" on its own page,
                // toast_payload must give "Command toast_payload not found", while for "rate" the
                // same command must give "Command toast_payload not allowed by ACL".
                auto expected = "\"Command " + command + " " + why + "\"";
                EXPECT_EQ(refusal, expected)
                    << "from " << label << (own_page ? "" : ", on a page from elsewhere");
            }
    }
}

}
