// Commands for the account itself: its pages show what the service answers.
#include <fmt/format.h>

#include "api/client.h"
#include "base/argument.h"
#include "base/text.h"
#include "connection/account.h"
#include "connection/connection.h"
#include "files/pictures.h"
#include "social/commands.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// Sent whole by account_about, so the page has to pass all three, also those that did not change.
struct About {
    std::string bio;
    std::optional<std::string> location, pronouns;
    RECORD(About, bio, location, pronouns)
};

// The members are spelled as the request's fields are, like displayName in account_rename.
struct PasswordChange {
    Secret currentPassword, newPassword;
    RECORD(PasswordChange, currentPassword, newPassword)
};

// The current password goes along with the new address; the code comes later, through
// account_email_confirm.
struct EmailChange {
    std::string newEmail;
    Secret currentPassword;
    RECORD(EmailChange, newEmail, currentPassword)
};

// `below` follows "/app/account": empty, "/devices", "/sessions/…". No content is null.
Result<json> request_account(Core& core, std::string method, const std::string& below, RequestBody body = {})
{
    // Revoking a device or a session may hit this PC's own.
    bool may_end_session = method != "GET";
    // The flag is worked out above because the method is moved away here. It is set for PATCH,
    // POST and DELETE alike, not only for the calls that revoke something.
    return core.api->fetch<json>({.unauthorized = Unauthorized::SignsOut,
                                  .method = std::move(method),
                                  .path = "/app/account" + below,
                                  .body = std::move(body),
                                  .time_out = Seconds(30),
                                  .ends_session = may_end_session,
                                  .explained = refusals});
}

// The empty path asks for "/app/account" itself.
Result<json> account_read(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return request_account(core, "GET", "");
}

// The whole program shows the account's name and picture, not only the page that changed them.
void show_everywhere(Core& core)
{
    // The event goes out only once the profile has been read again, or the pages would draw the
    // old name. If the read fails, they keep what they show. The task holds `core` by reference,
    // so it must not outlive it.
    core.run([&core] {
        if (core.connection->account->read_profile())
            core.emit(events::app_changed);
    });
}

// The name is not checked here; a refusal comes from the service. TRY then returns before
// show_everywhere, so the other pages hear only of a change that was made.
Result<json> account_rename(Core& core, const WindowPtr& window, std::string name)
{
    TRY(require_main_window(window));
    auto account = TRY(request_account(core, "PATCH", "/profile", {{"displayName", name}}));
    show_everywhere(core);
    return account;
}

Result<json> account_about(Core& core, const WindowPtr& window, std::string bio,
                           std::optional<std::string> location, std::optional<std::string> pronouns)
{
    TRY(require_main_window(window));
    // A bio of 280 characters passes and one of 281 is rejected before anything is sent. A missing
    // location or missing pronouns count as empty, which fits.
    if (count_chars(bio) > 280 || count_chars(location.value_or("")) > 80 ||
        count_chars(pronouns.value_or("")) > 30)
        return rejected(400);
    return request_account(core, "PATCH", "/about",
                           About{std::move(bio), std::move(location), std::move(pronouns)});
}

// Nothing is sent yet. The page comes back with a token to account_set_avatar, which reads the
// picture under the same small_picture.
Result<std::optional<PickedImage>> account_pick_avatar(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return pick_picture(core, small_picture);
}

// A form with one file, as a web page would send it.
RequestBody picture_form(const Core& core, const Picture& picture)
{
    // The boundary must not occur in the picture's bytes. The factor only makes the number longer:
    // one millisecond is f4240 in hexadecimal digits. The four dashes are part of the boundary
    // itself, and each use in the body puts two more before it.
    auto boundary = fmt::format("----pexlo-{:x}", core.clock->unix_millis() * 1'000'000);
    // "image/png" gives "png". Without a slash, find() returns npos, npos + 1 wraps to 0 and the
    // whole type is kept.
    auto kind = picture.type.substr(picture.type.find('/') + 1);
    // The empty line at the end separates the part's headers from the picture. Only the file's
    // name says "jpg"; the Content-Type stays "image/jpeg".
    auto head = fmt::format("--{}\r\n"
                            "Content-Disposition: form-data; name=\"file\"; filename=\"avatar.{}\"\r\n"
                            "Content-Type: {}\r\n\r\n",
                            boundary, kind == "jpeg" ? "jpg" : kind, picture.type);
    // The line break before the last boundary belongs to the boundary and not to the picture. The
    // two dashes after it end the form. The header names the boundary without the two dashes that
    // the body puts in front.
    return RequestBody::bytes(head + picture.bytes + "\r\n--" + boundary + "--\r\n",
                              "multipart/form-data; boundary=" + boundary);
}

Result<json> account_set_avatar(Core& core, const WindowPtr& window, std::string token)
{
    TRY(require_main_window(window));
    // A token that leads to no usable picture ends the command here, before any request.
    auto picture = TRY(read_picked_picture(core, token, small_picture));
    // Not through request_account: an upload gets 120 seconds instead of 30, and it is not marked
    // as one that may end the session.
    auto account = TRY(core.api->fetch<json>({.unauthorized = Unauthorized::SignsOut,
                                              .method = "POST",
                                              .path = "/app/account/avatar",
                                              .body = picture_form(core, picture),
                                              .time_out = Seconds(120),
                                              .explained = refusals}));
    show_everywhere(core);
    return account;
}

Result<json> account_password(Core& core, const WindowPtr& window, Secret current, Secret wanted)
{
    TRY(require_main_window(window));
    // The new password is not judged here. Being a POST, the request is marked as one that may end
    // the session.
    return request_account(core, "POST", "/password", PasswordChange{std::move(current), std::move(wanted)});
}

// First of two steps: the address and the password go out here, and account_email_confirm follows
// with the code.
Result<json> account_email_request(Core& core, const WindowPtr& window, std::string email, Secret password)
{
    TRY(require_main_window(window));
    return request_account(core, "POST", "/email-change", EmailChange{std::move(email), std::move(password)});
}

// The code travels in the body and not in the path, so it needs no check of its form here.
Result<json> account_email_confirm(Core& core, const WindowPtr& window, std::string code)
{
    TRY(require_main_window(window));
    return request_account(core, "POST", "/email-change/confirm", {{"code", code}});
}

Result<json> account_devices(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return request_account(core, "GET", "/devices");
}

Result<json> account_device_revoke(Core& core, const WindowPtr& window, std::string id)
{
    TRY(require_main_window(window));
    // The id becomes part of the path. Without this check, "../password" would lead to another of
    // the account's addresses.
    if (!is_uuid_text(id))
        return rejected(400);
    return request_account(core, "DELETE", "/devices/" + id);
}

Result<json> account_sessions(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return request_account(core, "GET", "/sessions");
}

Result<json> account_session_revoke(Core& core, const WindowPtr& window, std::string id)
{
    TRY(require_main_window(window));
    // "revoke-all", for one, is no id but another path below "/sessions".
    if (!is_uuid_text(id))
        return rejected(400);
    return request_account(core, "DELETE", "/sessions/" + id);
}

Result<json> account_sessions_revoke_all(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return request_account(core, "POST", "/sessions/revoke-all");
}

// Takes no window, so it is not bound to the main one as the commands above are. Its address lies
// beside "/app/account" and not below it, and the time limit is left at the request's default.
Result<json> account_libraries(Core& core)
{
    return core.api->fetch<json>({.unauthorized = Unauthorized::SignsOut, .path = "/app/accounts"});
}

Result<json> premium_overview(Core& core)
{
    return core.api->fetch<json>({.unauthorized = Unauthorized::SignsOut, .path = "/app/premium"});
}

}

// A page calls a command by the string given here, so a string can change only together with the
// pages that use it.
void add_account_commands(Commands& commands)
{
    commands.add("account_read", account_read);
    commands.add("account_rename", account_rename);
    commands.add("account_about", account_about);
    commands.add("account_pick_avatar", account_pick_avatar);
    commands.add("account_set_avatar", account_set_avatar);
    commands.add("account_password", account_password);
    commands.add("account_email_request", account_email_request);
    commands.add("account_email_confirm", account_email_confirm);
    commands.add("account_devices", account_devices);
    commands.add("account_device_revoke", account_device_revoke);
    commands.add("account_sessions", account_sessions);
    commands.add("account_session_revoke", account_session_revoke);
    commands.add("account_sessions_revoke_all", account_sessions_revoke_all);
    commands.add("account_libraries", account_libraries);
    commands.add("premium_overview", premium_overview);
}

}
