// Windows with pages, in plain C++: qt/ is the real shell, fake/ lets features be tested without a window.
//
// Every function here may be called from any thread. What changes a window is posted to the window thread and
// not waited for; what asks waits for the answer. A window that is gone ignores what it is told.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/event.h"
#include "base/result.h"

namespace pexlo {

class Channel;
class Dialogs;

struct Point {
    double x = 0, y = 0;
    bool operator==(const Point&) const = default;
};
struct Size {
    double width = 0, height = 0;
    bool operator==(const Size&) const = default;
};
struct Rect {
    double x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Rect&) const = default;
};

struct Monitor {
    Rect area, work_area; // logical pixels
    double scale = 1;
    bool primary = false;
};

// How a window is built. Sizes and positions are logical pixels.
struct WindowOptions {
    std::string label;           // unique among the open windows
    std::string page;            // "index.html?window=toast": a page of the program
    std::string outside_address; // in its place an https address; such a page has no access to anything
    std::string title = "Pexlo";
    Size size{800, 600};
    std::optional<Size> smallest_size;
    std::optional<Point> position; // centred without one
    bool resizable = true, frame = true, shadow = true, visible = true, focused = true, focusable = true;
    bool on_top = false, in_taskbar = true, transparent = false, maximized = false;
    std::string background;     // "#070908"
    bool shows_loading = false; // its page has something to show before its scripts run
    std::string first_script;   // runs before the page's own
    // Of an outside address only: what it learns of us, and where it keeps its cookies; without a folder they
    // are gone with the window.
    std::string user_agent, data_folder;
    std::function<void()> on_loaded;
    // Without it, to pages of the program only: an outside address needs one.
    std::function<bool(std::string_view url)> may_navigate;
};

enum class ResizeEdge { North, NorthEast, East, SouthEast, South, SouthWest, West, NorthWest };
SPELLINGS(ResizeEdge, "North", "NorthEast", "East", "SouthEast", "South", "SouthWest", "West", "NorthWest")

class Window : public EventTarget {
public:
    virtual std::string label() const = 0;

    virtual void close() = 0; // asks: the handler of window events may prevent it
    virtual void destroy() = 0;
    virtual void show() = 0;
    virtual void hide() = 0;
    virtual void minimize() = 0;
    virtual void restore() = 0;
    virtual void set_maximized(bool on) = 0;
    virtual void set_full_screen(bool on) = 0;
    virtual void focus() = 0;
    virtual void move(Point position) = 0;
    virtual void resize(Size size) = 0;
    virtual void set_click_through(bool on) = 0; // clicks reach what lies below
    virtual void ask_for_attention() = 0;
    virtual void start_dragging() = 0;
    virtual void start_resizing(ResizeEdge edge) = 0;

    // Above everything, full-screen games included, without taking the keyboard from them.
    virtual void show_without_focus(std::optional<Rect> place) = 0;
    virtual void keep_on_top() = 0;

    virtual bool visible() const = 0;
    virtual bool minimized() const = 0;
    virtual bool maximized() const = 0;
    virtual bool full_screen() const = 0;
    virtual bool focused() const = 0;
    virtual Rect place() const = 0;

    virtual void set_zoom(double factor) = 0;
    // A page that is not active stops drawing and gives back what memory it can; all else goes on at its
    // pace. Showing a window makes its page active; hiding it alone changes nothing.
    virtual void set_page_active(bool on) = 0;
    // Which events the page wants; others are not sent to it.
    virtual void set_listening(std::string event, bool on) = 0;
};

using WindowPtr = std::shared_ptr<Window>;

struct WindowEvent {
    enum class Kind {
        Resized,
        CloseRequested, // answer with prevent_close
        Destroyed,
        Focused,
        Unfocused,
        FilesDragged,
        FilesDropped,
        DragLeft,
    };
    Kind kind;
    std::string label;
    std::vector<std::string> paths; // of dragged files
    Point position;                 // of the drag, inside the window
    bool prevent_close = false;     // set by the handler
};

// A call of a page. Exactly one answer: the first counts.
struct PageCall {
    std::string command;
    std::string arguments; // JSON text, or raw bytes
    bool bytes = false;
    WindowPtr window;
    bool own_page = false; // the page comes from the program itself
    std::function<void(std::string json)> resolve;
    std::function<void(std::string json)> reject;
};

// What a scheme answers with: the whole content, or a source that is read where the page asks.
struct SchemeContent {
    std::string type; // "video/mp4"
    std::string bytes;
    // In place of bytes: reads up to `size` bytes from `position`; called on a thread of the pool.
    std::uint64_t length = 0;
    std::function<std::string(std::uint64_t position, std::size_t size)> read;
};

struct SchemeRequest {
    std::string url;
    std::string path; // decoded, with its leading slash
    // Once, from any thread. Nothing means that there is no such thing.
    std::function<void(std::optional<SchemeContent>)> answer;
};

struct TrayItem {
    std::string id, text; // no text: a separator
    bool enabled = true;
};

struct Tray {
    std::string tooltip;
    std::vector<TrayItem> menu;
    std::function<void(std::string_view id)> on_item;
    std::function<void()> on_click; // the left button was released
};

struct ExitRequest {
    std::optional<int> code; // none: the last window closed
    bool prevent = false;
};

class Shell;

// Everything that the application decides.
struct Application {
    std::string identifier; // "net.pexlo.desktop"
    std::string name;
    std::string icon_png;
    std::string data_folder; // the pages' lasting profile lies below it

    std::string content_policy;
    std::string page_facts = "{}"; // a JSON object: what every page of the program knows from its start
    // The program's pages: a path with its leading slash to a file's content and type.
    std::function<std::optional<SchemeContent>(std::string_view path)> asset;
    // "pexlo-clip" and the like, each also reachable as http://NAME.localhost. Asked on the window thread:
    // whatever takes time is answered from another one.
    std::vector<std::pair<std::string, std::function<void(SchemeRequest)>>> schemes;
    std::function<void(std::function<void()>)>
        run_beside; // on a thread that may wait: their contents' `read`

    std::function<void(PageCall)> on_call;                  // on the window thread
    std::function<void(WindowEvent&)> on_window_event;      // on the window thread
    std::function<void(std::string_view url)> open_outside; // links that leave the program

    // Pages also trust this host when this authority (PEM) has signed its certificate.
    std::string trusted_host, trusted_authority;

    std::function<Result<>(Shell&)> setup; // a failure ends the start
    std::function<void(ExitRequest&)> on_exit_requested;
    // The program ends. Runs beside the window thread, which still answers; what takes longer than a few
    // seconds is left behind.
    std::function<void()> on_exit;
};

// An event goes to the pages of all windows.
class Shell : public EventTarget {
public:
    virtual Result<WindowPtr> open(WindowOptions options) = 0;
    virtual WindowPtr find(std::string_view label) const = 0; // null when there is none
    virtual std::vector<WindowPtr> windows() const = 0;
    virtual std::vector<Monitor> monitors() const = 0;

    // The channel that a page named in an argument ("__CHANNEL__:7"); null when the text is none.
    virtual std::shared_ptr<Channel> channel(const WindowPtr& window, std::string_view text) = 0;

    virtual void set_tray(Tray tray) = 0; // again: changes it; a desktop without a tray ignores it

    virtual void post(std::function<void()> work) = 0; // on the window thread, later
    virtual bool on_window_thread() const = 0;

    virtual void exit(int code) = 0;
};

// Runs the application until it ends, and ends the process.
[[noreturn]] void run(Application application, char* program);

// The system's dialogs, in front of the window that the person is in.
std::shared_ptr<Dialogs> window_dialogs();

}
