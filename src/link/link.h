// Pexlo Link: this PC's screen or one window on a linked TV or phone, whose controller plays here.
// docs/link.md says what the two speak.
#pragma once

#include "clips/encoder/encoder.h"
#include "core/commands.h"
#include "link/listener.h"
#include "link/registration.h"
#include "records/link.h"
#include "share/sources.h"

namespace pexlo {

class SessionLine;
struct LinkWish;

inline constexpr ThumbnailOptions link_thumbnails{{256, 144}, 48, false};

// What a session tells of itself.
struct LinkSessionState {
    std::optional<LinkViewer> viewer;
    bool streaming = false;
    std::optional<bool> pointer_now, virtual_controller;
};

class LinkHost {
public:
    LinkHost(Core& core, const Path& folder);

    LinkHostStatus status() const;
    void emit_state();

    LinkPrefs prefs() const { return prefs_.copy(); }
    void change_prefs(const std::function<void(LinkPrefs&)>& change);
    void set_source(Source source);
    Source source_by_now() const; // with the number that the chosen monitor has among today's
    // Grows with each choice, also of the same source again.
    std::uint64_t source_choices() const { return source_choices_; }

    bool set_enabled(bool on); // for this run; gives what it was
    // Switches on for this run, and returns once a device that is asked to come would find this PC.
    Result<> make_reachable();
    void disconnect();
    void forget_account();
    void grant(LinkWish& wish);
    std::optional<EncoderKind> encoder_kind(); // may try them out first
    void report(const LinkSessionState& report);

    // Two endless loops, so that a slow service never keeps the port open.
    void keep_listening();
    void keep_registered();

    Registration registration;

private:
    struct State {
        bool enabled = false;
        std::shared_ptr<Listener> listener;
        std::optional<std::string> error;
        std::shared_ptr<SessionLine> line;
        LinkSessionState session;
        std::uint64_t sign_outs = 0;
    };

    void open_port();
    void close_port();
    Result<std::shared_ptr<Listener>> await_port();
    void check_ticket(CallerId caller, std::string_view message);
    void serve(const std::shared_ptr<SessionLine>& line, const LinkAsking& viewer);
    std::shared_ptr<SessionLine> line_of(CallerId caller);

    Core& core_;
    const Path prefs_file_;
    Guarded<LinkPrefs> prefs_;
    Guarded<State> state_;
    std::atomic<std::uint64_t> source_choices_ = 0;
    std::atomic<int> tickets_in_check_ = 0;
    std::mutex saving_, serving_; // each is done by one at a time
    Bell switched_, opened_;
};

void make_link(Core& core);
void begin_link(Core& core);
void add_link_commands(Commands& commands);

}
