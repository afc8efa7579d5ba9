// What people have on their disks and in their keyrings must read for ever: a field that is added to one of
// these records is DEFAULTED, and none is renamed. Each text is as some version wrote it. Rows are added,
// never changed.
#include <gmock/gmock.h>

#include "records/clips.h"
#include "records/e2e.h"
#include "records/games.h"
#include "records/link.h"
#include "records/modules.h"
#include "records/overlay.h"
#include "records/share.h"
#include "records/shop.h"
#include "records/vault.h"
#include "shop/swap.h"
#include "windows/toasts.h"

namespace pexlo {

namespace {

// What the record writes again after it was read; otherwise why it does not read.
template <class T>
Result<json> reread(std::string_view text)
{
    auto record = from_json<T>(text);
    if (!record)
        return word(record.error().text());
    return read_json(to_json(*record));
}

// Where `now` no longer says what `then` said; empty when it does. It may say more.
std::string lost(const json& then, const json& now)
{
    if (then.is_structured() && now.type() == then.type()) {
        for (const auto& [key, value] : then.items()) {
            bool there = then.is_object() ? now.contains(key) : std::stoul(key) < now.size();
            auto below = there ? lost(value, then.is_object() ? now[key] : now[std::stoul(key)]) : " is gone";
            if (!below.empty())
                return "/" + key + below;
        }
        return "";
    }
    return then == now ? "" : " was " + then.dump() + " and is " + now.dump();
}

}

TEST(KeptRecords, ReadWhatEarlierVersionsWrote)
{
    const struct {
        std::string_view where;
        Result<json> (*reread)(std::string_view);
        std::string_view text;
    } cases[] = {
        {"keyring: device-token", reread<KeptToken>, R"({"origin":"https://pexlo.example","token":"abc"})"},
        {"keyring: device-token", reread<KeptToken>,
         R"({"origin":"https://pexlo.example","token":"abc","history":"0b5e"})"},
        {"vault.pxvt", reread<VaultData>, R"({"entries":[{"id":"1","title":"Shop","username":"mira",
            "password":"p","url":"https://shop.example","notes":"n","folder":"Games","favorite":true,"totp":"JBSW",
            "createdAt":"2026-01-01T00:00:00Z","updatedAt":"2026-01-02T00:00:00Z",
            "passwordChangedAt":"2026-01-03T00:00:00Z",
            "sharedWith":[{"id":"7","to":"kora","toName":"Kora","at":"2026-01-04T00:00:00Z"}],
            "sharedFrom":{"from":"tom","fromName":"Tom","at":"2026-01-05T00:00:00Z"}}],
            "autoLockMinutes":15,"phoneCopy":true})"},
        {"vault.pxvt: sharedWith", reread<SentTo>,
         R"({"id":"7","to":"kora","toName":"Kora","at":"2026-01-04T00:00:00Z","by":"mira"})"},
        {"kv: settings", reread<Settings>,
         R"({"launchAtStartup":false,"closeToTray":false,"friendToasts":false,
            "messageToasts":false,"ratePrompts":false,"sharePresence":false,"detectOtherGames":false,"onboarded":true,
            "phoneRemote":true,"discordPresence":true,"vaultFill":false})"},
        {"kv: profile", reread<Profile>, R"({"username":"mira","displayName":"Mira Holm",
            "avatarUrl":"https://pexlo.example/a.png","rated":3,"library":40,"followers":5})"},
        {"kv: epic_import", reread<EpicState>, R"({"importedAt":"2026-01-01T00:00:00Z","games":12})"},
        {"kv: overlay", reread<OverlaySettings>,
         R"({"enabled":true,"voice":false,"side":"right","place":"bottom",
            "size":"large","names":false,"onlySpeaking":true,"opacity":50,"panel":false,"panelKey":"Alt+O",
            "voiceAt":[0.25,0.5],"notesAt":[0.75,1.0]})"},
        {"kv: keybinds", reread<std::vector<KeyBinding>>, R"([{"action":"mute","key":"F9"}])"},
        {"kv: browser_accel", reread<std::vector<BrowserMarker>>,
         R"([{"browser":"Chromium","state":"/home/mira/.config/chromium/Local State","was":true}])"},
        {"kv: a friend's pin", reread<PeerPin>, R"({"enc":"ZQ==","sign":"cw==","generation":2,"verified":true,
            "previous":[{"enc":"ZA==","sign":"cg==","generation":1}]})"},
        {"kv: a sealed file", reread<FileEntry>,
         R"({"key":"aw==","prefix":"cA==","name":"a.png","mime":"image/png",
            "size":12,"at":1767225600,"verified":true,"more":[{"key":"bA==","prefix":"cQ==","name":"b.png",
            "mime":"image/png","size":13,"verified":true}]})"},
        {"a game's card", reread<GameCard>, R"({"slug":"drumlin","title":"Drumlin",
            "coverUrl":"https://pexlo.example/d.png","releaseYear":2024,"index":81.5,"yourRating":9,
            "status":"PLAYING","demo":true,"minutes":759})"},
        {"notifications.json", reread<NotificationStyle>, R"({"seconds":10,"left":true,"over_games":false})"},
        {"the recorder's settings", reread<RecorderSettings>,
         R"({"enabled":true,"when":"game","seconds":60,"fps":30,
            "height":720,"quality":"high","monitor":1,"clipKey":"F5","shotKey":"F6","gameAudio":false,
            "discordAudio":false,"mic":true,"encoder":"software","popup":false,"sound":false,"medal":true,
            "folder":"Z:\\clips"})"},
        {"the recorder's settings, with a monitor by its name", reread<RecorderSettings>,
         R"({"enabled":true,"when":"always","seconds":60,"monitor":1,"monitorName":"HDMI-1"})"},
        {"clips.json", reread<ClipChoices>,
         R"({"custom":["Z:\\clips"],"disabled":["steam"],"favorites":["a.mp4"]})"},
        {"played_with.json", reread<std::vector<PlayedTogether>>,
         R"([{"from":1767225600,"to":1767229200,"people":
            [{"username":"kora","displayName":"Kora","avatarUrl":"https://pexlo.example/k.png"}]}])"},
        {"beside a clip", reread<MomentSidecar>,
         R"({"game":"Drumlin","markers":[{"at":4.5,"title":"Won"}],"moment":"win","title":"Won"})"},
        {"the link's preferences", reread<LinkPrefs>,
         R"({"enabled":false,"source":{"kind":"window","app":"game.exe",
            "title":"Drumlin"},"quality":"low","pointer":true,"sound":false})"},
        {"the link's preferences, with a monitor by its name", reread<LinkPrefs>,
         R"({"source":{"kind":"screen","n":1},"monitorName":"HDMI-1"})"},
        {"modules/installed.json", reread<std::map<std::string, InstalledModule>>,
         R"({"vault":{"version":"1.2.0",
            "name":"Vault","icon":"lock","needs":["vault"],"installedAt":"2026-01-01T00:00:00Z","staff":true}})"},
        {"an add-on's package", reread<ModulePackage>,
         R"({"format":1,"id":"vault","version":"1.2.0","name":"Vault",
            "icon":"lock","minApp":"0.30.0","needs":["vault"],"files":{"main.js":"YQ=="}})"},
        {"the shop's state.json", reread<ShopState>, R"({"folder":"Z:\\games","floors":{"drumlin":4},
            "revoked":{"drumlin":["ab12"]},"installed":{"drumlin":{"build":"b1","version":"1.0","manifest_sha256":"cd",
            "path":"Z:\\games\\Drumlin","exe":"game","args":["-x"],"workdir":"bin","title":"Drumlin",
            "slug":"drumlin","cover_url":"https://pexlo.example/d.png","size":99}}})"},
        {"a shop game's manifest", reread<BuildManifest>, R"({"format":1,"app":"drumlin","platform":"linux",
            "version":"1.0","launch":{"exe":"game","args":["-x"],"workdir":"bin"},
            "files":[{"path":"game","size":5,"sha256":"ef","chunks":[{"id":"c1","size":5,"stored":30}]}]})"},
        {"the note of a swap", reread<SwapNote>,
         R"({"folder":"/games/Drumlin","build":{"build":"b1","version":"1.0",
            "manifest_sha256":"cd","path":"Z:\\games\\Drumlin","exe":"game","args":[],"workdir":"","title":"Drumlin",
            "slug":"drumlin","cover_url":null,"size":99},"manifest":"{}","previous_files":["game"]})"},
    };
    for (const auto& [where, reread, text] : cases) {
        auto now = reread(text);
        if (!now)
            ADD_FAILURE() << where << " no longer reads: " << now.error().message();
        else
            EXPECT_EQ(lost(read_json(text), *now), "") << where;
    }
}

}
