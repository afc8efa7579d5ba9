#include "sdk/presence_line.h"

#include "connection/presence.h"
#include "core/app_state.h"
#include "library/library.h"

namespace pexlo {

PresenceLine::PresenceLine(Core& core) : core_(core)
{
    // A game usually sets its first line before it is noticed as being played.
    core.app->playing_changed.listen([this] { core_.run([this] { compare_with_played_game(); }); });
}

void PresenceLine::set(const LocalConnection& game, SdkPresence presence)
{
    std::scoped_lock lock(changing_);
    owner_ = &game;
    presence_ = std::move(presence);
    presence_.same_game = is_being_played(game.peer());
    // Before it counts as being played, too: the person may keep it to themselves.
    auto listed = core_.library->game_of(game.peer());
    presence_.library_game = listed ? listed->key() : "";
    // The service may know a removed game by another name.
    bool removed = !listed && core_.library->is_removed(game.peer());
    core_.connection->presence->set_sdk(removed ? std::nullopt : std::optional(presence_));
}

void PresenceLine::clear(const LocalConnection& game)
{
    std::scoped_lock lock(changing_);
    if (owner_ != &game)
        return;
    owner_ = nullptr;
    core_.connection->presence->set_sdk(std::nullopt);
}

bool PresenceLine::is_being_played(ProcessId process) const
{
    auto playing = core_.app->playing.copy();
    auto game = playing ? core_.library->game_of(process) : nullptr;
    return game && game->key() == playing->key;
}

void PresenceLine::compare_with_played_game()
{
    std::scoped_lock lock(changing_);
    if (!owner_)
        return;
    bool same = is_being_played(owner_->peer());
    if (std::exchange(presence_.same_game, same) != same)
        core_.connection->presence->set_sdk(presence_);
}

}
