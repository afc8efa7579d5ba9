// The one central state of the running program. Each feature keeps its own state behind one pointer here,
// which the feature fills when the program starts; only the feature itself includes what it points to.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/event.h"
#include "base/files.h"
#include "base/guarded.h"
#include "base/jobs.h"
#include "base/signal.h"
#include "platform/platform.h"

namespace pexlo {

class Shell;

class ApiClient;   // api/
class Store;       // store/: the database
class Library;     // library/: games, tracker, scans
class Connection;  // connection/: pairing, presence, uploads, long-polls
class AppState;    // core/app_state.h: settings, account, the game being played
class Windows;     // windows/windows.h
class Toasts;      // windows/toasts.h
class Modules;     // modules/
class PickedFiles; // files/picked_files.h
class E2e;         // e2e/
class Social;      // social/
class Calls;       // calls/
class Overlay;     // overlay/
class Vault;       // vault/
class Autofill;    // autofill/
class Clips;       // clips/
class Share;       // share/
class LinkHost;    // link/
class Shop;        // shop/
class GameSdk;     // sdk/
class Updates;     // setup/

// Who has ended an account's time on this PC.
enum class SignOut {
    ByPerson,  // nothing of the account stays
    ByService, // the same person mostly comes back, and must find whom they trust as it was
};

class Core {
public:
    Core(Shell& shell, Platform system, std::shared_ptr<Clock> clock, std::string version, Path data_folder);
    ~Core(); // tells of the end, ends the waits and waits for the running jobs
    Core(const Core&) = delete;

    Shell& shell;
    const Platform system;
    const std::shared_ptr<Clock> clock;
    const std::string version;
    const Path data_folder;
    // Below "module-data": where a feature keeps its files.
    Path module_data_folder(std::string_view name) const;

    std::shared_ptr<ApiClient> api;
    std::shared_ptr<Store> store;
    std::shared_ptr<Library> library;
    std::shared_ptr<Connection> connection;
    std::shared_ptr<AppState> app;
    std::shared_ptr<Windows> windows;
    std::shared_ptr<Toasts> toasts;
    std::shared_ptr<Modules> modules;
    std::shared_ptr<PickedFiles> picked_files;
    std::shared_ptr<E2e> e2e;
    std::shared_ptr<Social> social;
    std::shared_ptr<Calls> calls;
    std::shared_ptr<Overlay> overlay;
    std::shared_ptr<Vault> vault;
    std::shared_ptr<Autofill> autofill;
    std::shared_ptr<Clips> clips;
    std::shared_ptr<Share> share;
    std::shared_ptr<LinkHost> link;
    std::shared_ptr<Shop> shop;
    std::shared_ptr<GameSdk> sdk;
    std::shared_ptr<Updates> updates;

    // To the pages of all windows.
    template <class Payload, class... Given>
    void emit(const Event<Payload>& event, const Given&... payload)
    {
        pages_.emit(event, payload...);
    }

    // Forgets the account: its token, its data, and whatever runs for it.
    void sign_out(SignOut who);
    Signal<SignOut> signed_out; // each feature forgets what it holds of the account
    Signal<> signed_in;         // from now on the service answers for an account

    // The program ends, and the clock still runs: the last moment for a request.
    Signal<> ending;

    // Blocking work and endless loops, beside the window thread. Loops end when the clock stops.
    void run(std::function<void()> job) { jobs_.run(std::move(job)); }

private:
    EventTarget& pages_; // the shell, which is only known by name here
    JobPool jobs_;
};

}
