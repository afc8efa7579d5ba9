/*
 * A handle to a window that may outlive the window itself. Callers hold it by shared_ptr, while
 * the frame behind it belongs to the window thread and can vanish at any time; commands then do
 * nothing and questions get a fallback.
 */
#pragma once

#include <memory>

#include <QPointer>

#include "shell/qt/window_frame.h"
#include "shell/shell.h"

class QScreen;

namespace pexlo {

// Has to be owned by a shared_ptr before a command is called: with_frame takes a further share of
// it through shared_from_this().
class QtWindow final : public Window, public std::enable_shared_from_this<QtWindow> {
public:
    explicit QtWindow(std::string label) : label_(std::move(label)) {}

    std::string label() const override { return label_; }
    void close() override;
    void destroy() override;
    void show() override;
    void hide() override;
    void minimize() override;
    void restore() override;
    void set_maximized(bool on) override;
    void set_full_screen(bool on) override;
    void focus() override;
    void move(Point position) override;
    void resize(Size size) override;
    void set_click_through(bool on) override;
    void ask_for_attention() override;
    void start_dragging() override;
    void start_resizing(ResizeEdge edge) override;
    void show_without_focus(std::optional<Rect> place) override;
    void keep_on_top() override;
    bool visible() const override;
    bool minimized() const override;
    bool maximized() const override;
    bool full_screen() const override;
    bool focused() const override;
    Rect place() const override;
    void set_zoom(double factor) override;
    void set_page_active(bool on) override;
    void set_listening(std::string event, bool on) override;
    void emit_json(std::string_view event, std::string_view payload) override;

    // Weak, because a channel may itself hold this window.
    void open_channel(int id, std::weak_ptr<Channel> channel);
    void send(int channel, QString message, bool bytes); // bytes as Base64

    QPointer<WindowFrame> frame; // null once the window is gone; touched on the window thread only

private:
    // Runs `change` on the window thread, if the window is still there by then.
    template <class Change>
    void with_frame(Change change) const;
    // Waits for the window thread and asks the frame there; `otherwise` is the answer when it is
    // gone.
    template <class Question, class Otherwise>
    auto ask_frame(Question question, Otherwise otherwise) const;

    // Not changed after construction, so label() reads it without going to the window thread.
    std::string label_;
};

Monitor monitor_of(const QScreen* screen);

}
