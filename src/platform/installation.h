// The program's place among this user's programs: its file, and the entries by which the desktop knows it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

namespace pexlo {

// All of it may wait. Failures are sentences.
class Installation {
public:
    virtual ~Installation() = default;

    virtual Path running_program() const = 0; // as it lay at the start; empty when the system does not say
    virtual Path program_in(const Path& folder) const = 0;
    virtual Path default_folder() const = 0;
    virtual std::optional<Path> existing_folder() const = 0; // that the menu's entry leads to
    virtual std::vector<Path> entry_folders() const = 0;     // where the entries below are written
    virtual bool may_write(const Path& folder) const = 0;    // or make it, when it is missing
    // Keeps other installers out of a folder for as long as the result lives. None while another one is in
    // it.
    virtual std::shared_ptr<void> enter(const Path& folder) = 0;

    // The running program, written beside and renamed: the old file or the new one is there, whole.
    virtual Result<> copy_program(const Path& to) = 0;
    // Lets a file be run, and fails unless this PC has all that it needs. Only for a file that is trusted.
    virtual Result<> make_runnable(const Path& file) = 0;
    // It goes on when this program ends.
    virtual Result<> start(const Path& program, const std::vector<std::string>& arguments) = 0;
    // Asks what runs from that file to quit, and ends it when it has not after ten seconds.
    virtual void close_running(const Path& program) = 0;

    // In the menu, with a way to remove it, and for pexlo:// links.
    virtual Result<> add_to_menu(const Path& program, std::string_view icon_png) = 0;
    virtual Result<> set_desktop_shortcut(const Path& program, bool on) = 0;
    virtual Result<> set_autostart(const Path& program, bool on) = 0;
    virtual Result<> remove_entries() = 0; // all of these three
};

}
