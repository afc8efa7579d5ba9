/*
 * Offers the link host to callers as named commands, most of them short calls into `core.link`.
 * Arguments that do not fit are refused before anything is changed or sent, and a failure on the
 * way ends the command with that failure as its result. Showing this PC on a TV or phone makes it
 * reachable first, so that a listener is open before the service is asked to pass anything on.
 */
#include "api/client.h"
#include "base/argument.h"
#include "base/text.h"
#include "clips/clips.h"
#include "e2e/e2e.h"
#include "link/link.h"
#include "link/source.h"
#include "platform/gamepads.h"
#include "platform/system_facts.h"

namespace pexlo {

namespace {

using MaybeText = std::optional<std::string>;

// Counted in characters of base64, where four carry three bytes: 20,000 hold a sealed message of
// 15,000 bytes.
constexpr std::size_t longest_offer = 20'000;

void link_set_enabled(Core& core, bool on)
{
    // This switches the running host, the next line what is remembered. Other callers of
    // set_enabled() leave the preference alone, so that forget_account() can return to it.
    core.link->set_enabled(on);
    core.link->change_prefs([&](LinkPrefs& prefs) { prefs.enabled = on; });
}

Result<> link_set_prefs(Core& core, std::optional<bool> automatic, MaybeText quality_name,
                        std::optional<bool> pointer, std::optional<bool> sound)
{
    // Reading the name as JSON leaves it to the enum's reader which names count. The outer
    // optional is empty for a name that does not read, the inner one when none was given.
    auto quality = from_json<std::optional<LinkQuality>>(std::string_view(to_json(quality_name)));
    if (!quality)
        return rejected(400);
    core.link->change_prefs([&](LinkPrefs& prefs) {
        // Changes what is remembered, not whether the host is on now.
        prefs.enabled = automatic.value_or(prefs.enabled);
        prefs.quality = quality->value_or(prefs.quality);
        prefs.pointer = pointer.value_or(prefs.pointer);
        prefs.sound = sound.value_or(prefs.sound);
    });
    return {};
}

Result<> link_set_source(Core& core, std::string kind, MaybeText app, MaybeText title,
                         std::optional<std::uint32_t> n)
{
    WindowSource window{app.value_or(""), title.value_or("")};
    if (kind == "screen")
        core.link->set_source(ScreenSource{n.value_or(0)});
    else if (kind == "window" && !(window.app.empty() && window.title.empty()))
        core.link->set_source(std::move(window));
    else
        return rejected(400);
    return {};
}

Result<> link_unlink(Core& core, std::string id)
{
    TRY(check_arg_length(id));
    // The service goes first: if it refuses, the device stays linked and a session with it goes
    // on.
    TRY(core.api->send({.unauthorized = Unauthorized::SignsOut,
                        .method = "DELETE",
                        .path = "/app/link/devices/" + url_encode(id),
                        .explained = refusals}));
    if (auto viewer = core.link->status().viewer; viewer && viewer->id == id)
        core.link->disconnect();
    return {};
}

Result<> link_show_tv(Core& core, std::string id)
{
    TRY(check_arg_length(id));
    TRY(core.link->make_reachable());
    return core.api->send({.unauthorized = Unauthorized::SignsOut,
                           .method = "POST",
                           .path = "/app/link/show",
                           .body = {{"id", id}},
                           .explained = refusals});
}

// In base64; empty when there is none.
std::string link_source_thumbnail(Core& core, const Source& chosen)
{
    auto all = enumerate_share_targets(core);
    const auto* source = find_source(all, chosen);
    auto target = find_share_target(core, source ? source->id : "");
    auto url = target ? share_thumbnail(core, target->source, link_thumbnails) : std::nullopt;
    // Keeps what follows the comma of a data URL: "data:x;base64,AAAA" gives "AAAA". Without a
    // comma, npos + 1 wraps to 0 and the whole text stays.
    return url ? url->substr(url->find(',') + 1) : "";
}

Result<std::string> seal_offer(const OwnIdentity& own, const ShowPayload& payload)
{
    return base64_encode(TRY(seal_direct_message(own, own.user_id, own.keys.published.enc,
                                                 "pexlo-link-show-v1" + to_json(payload))));
}

Result<> link_show_phone(Core& core)
{
    // Asked before the port is opened, so that a PC without confirmed keys is not switched on in
    // vain.
    auto identity = TRY(confirmed_e2e_keys(core));
    TRY(core.link->make_reachable());
    auto source = core.link->source_by_now();
    const auto* window = std::get_if<WindowSource>(&source);
    auto name = core.system.facts->computer_name();
    ShowPayload payload{
        .name = name.empty() ? "PC" : name,
        .what = window ? std::string(first_chars(window->title.empty() ? window->app : window->title, 200))
                       : "your screen",
        .at = static_cast<std::uint64_t>(std::max<std::int64_t>(core.clock->unix_millis(), 0)),
        .thumb = link_source_thumbnail(core, source),
    };
    auto offer = seal_offer(*identity, payload);
    // The thumbnail is the part that can be spared, so a second try goes without it; if that fails
    // too, its error is the answer.
    if (!offer || offer->size() > longest_offer) {
        payload.thumb.clear();
        offer = TRY(seal_offer(*identity, payload));
    }
    return core.api->send({.unauthorized = Unauthorized::SignsOut,
                           .method = "POST",
                           .path = "/app/link/offer",
                           .body = {{"offer", *offer}},
                           .explained = refusals});
}

Result<> link_install_controller(Core& core)
{
    if (!core.system.gamepads->allowed())
        return said("This PC does not let Pexlo add a controller.");
    return {};
}

Result<> link_install_encoder(Core& core)
{
    TRY(core.clips->encoder.install());
    // Called for its effect: status() reports just the encoders already known to be usable, so
    // they are tried before the state goes out.
    core.link->encoder_kind();
    core.link->emit_state();
    return {};
}

}

void add_link_commands(Commands& commands)
{
    commands.add("link_status", [](Core& core) { return core.link->status(); });
    commands.add("link_devices", [](Core& core) { return core.link->registration.read_devices(); });
    commands.add("link_sources", [](Core& core) { return collect_share_sources(core); });
    // Ends the present session; the port and the preference stay as they are.
    commands.add("link_disconnect", [](Core& core) { core.link->disconnect(); });
    commands.add("link_set_enabled", link_set_enabled);
    commands.add("link_set_prefs", link_set_prefs);
    commands.add("link_set_source", link_set_source);
    commands.add("link_unlink", link_unlink);
    commands.add("link_show_tv", link_show_tv);
    commands.add("link_show_phone", link_show_phone);
    commands.add("link_install_controller", link_install_controller);
    commands.add("link_install_encoder", link_install_encoder);
}

}
