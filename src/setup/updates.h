// Finds a newer version, fetches and checks it, and hands over to it. See docs/updates.md.
#pragma once

#include <stop_token>

#include "core/commands.h"
#include "records/app.h"

namespace pexlo {

class Updates {
public:
    explicit Updates(Core& core);

    // Waits until it is done; does nothing while another check runs. The outcome is in `core.app->update`.
    void check();
    // Ends the program, which starts the new version as its last step.
    Result<> install();

    Guarded<std::vector<std::string>> arguments; // of this run, for the one after the update

private:
    struct Offer {
        std::string version, url, signature;
        RECORD(Offer, version, url, signature)
    };

    Result<std::optional<Offer>> newer_offer();
    Result<> fetch(const Offer& offer);
    Result<> download(const Offer& offer);
    Result<> check_signature(const Offer& offer) const;
    Result<> verify(const Offer& offer) const;
    Path file_of(const Offer& offer) const;
    Path last_signature() const
    {
        return folder_ / "installed.minisig";
    } // of the last update that was installed
    void discard_all_but(const Path& file);
    void discard();
    void show(UpdateState state);
    void hand_over();

    Core& core_;
    const Path folder_;
    std::mutex checking_;
    std::stop_source stop_;
    Guarded<std::optional<Offer>> ready_;
    Guarded<std::optional<Path>> installer_; // once the person has said yes
};

void make_updates(Core& core);
void begin_updates(Core& core);
void add_update_commands(Commands& commands);

}
