/*
 * Gives files tokens and keeps the way back from token to path. Files come from the system's
 * dialog through pick_files, or from window events through offer_dropped; both go through
 * PickedFiles::add, whose result holds token, name and size but no path. Whoever gets a token back
 * asks PickedFiles::path. make_picked_files has to run before either way is used, and needs
 * core.windows to be there.
 */
#include "files/picked_files.h"

#include "base/random.h"
#include "base/text.h"
#include "modules/modules.h"
#include "platform/dialogs.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

void offer_dropped(Core& core, const WindowEvent& event, const Event<bool>& drag,
                   const Event<std::vector<PickedFile>>& dropped)
{
    using Kind = WindowEvent::Kind;
    // The window is looked up for each event, and nothing is sent when it is not found.
    auto tell = [&](const auto& happened, const auto& payload) {
        if (auto window = core.shell.find(event.label))
            window->emit(happened, payload);
    };
    if (event.kind == Kind::FilesDragged)
        return tell(drag, true);
    if (event.kind != Kind::DragLeft && event.kind != Kind::FilesDropped)
        return;
    // A drop ends the drag as well, so the page hears "false" first. When the drag only left,
    // `paths` should bring nothing and no second event follows.
    tell(drag, false);
    if (auto files = core.picked_files->add({event.paths.begin(), event.paths.end()}); !files.empty())
        tell(dropped, files);
}

}

// Files are looked at before the lock is taken. One that fails, or gets no token, is skipped
// without failing the rest, so the result may be shorter than `paths`.
std::vector<PickedFile> PickedFiles::add(const std::vector<Path>& paths)
{
    constexpr std::size_t most = 200;
    std::vector<PickedFile> added;
    std::map<std::string, Path, std::less<>> added_paths;
    for (const auto& path : paths) {
        std::error_code error;
        auto is_file = std::filesystem::exists(path, error) && !std::filesystem::is_directory(path, error);
        auto size = is_file ? std::filesystem::file_size(path, error) : 0;
        auto token = random_uuid();
        if (!is_file || error || !token)
            continue;
        auto name = utf8_lossy(path.filename().string());
        added.push_back({*token, name.empty() ? "file" : name, size});
        added_paths.emplace(*token, path);
    }
    auto known = paths_.lock();
    // Cleared before the new ones go in, so what is returned here is known even when older tokens
    // are dropped. The map may pass 200: 200 known and one more make 201, and the next call clears
    // them.
    if (known->size() > most)
        known->clear();
    known->merge(added_paths);
    return added;
}

// Tells only where the file lay when it was added; it may be gone by now.
std::optional<Path> PickedFiles::path(std::string_view token) const
{
    auto known = paths_.copy();
    auto found = known.find(token);
    return found == known.end() ? std::nullopt : std::optional(found->second);
}

void make_picked_files(Core& core)
{
    core.picked_files = std::make_shared<PickedFiles>();
    // The listener holds `core` by reference, so `core` must outlive it. Whether "community" is
    // installed is asked at each event.
    core.windows->happened.listen([&core](const WindowEvent& event) {
        if (event.label.starts_with("chat-"))
            offer_dropped(core, event, events::chat_drag, events::chat_dropped);
        else if (event.label == "main" && core.modules->is_installed("community"))
            offer_dropped(core, event, events::community_drag, events::community_dropped);
    });
}

std::vector<PickedFile> pick_files(Core& core)
{
    return core.picked_files->add(core.system.dialogs->pick_files("Choose files", {}, true));
}

}
