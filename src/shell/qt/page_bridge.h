#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include <QObject>
#include <QString>

class QWebEngineScript;

namespace pexlo {

class Channel;

// The native end of one page's calls, events and channels.
class PageBridge final : public QObject {
    Q_OBJECT
public:
    // (id, command, arguments or bytes, whether they are bytes)
    using OnCall = std::function<void(int, std::string, std::string, bool)>;
    explicit PageBridge(OnCall on_call) : on_call_(std::move(on_call)) {}
    ~PageBridge() override { close_channels(); }

    void answer(int id, bool succeeded, std::string json);
    // A large answer waits at a path that only this page is told, and is given out once.
    std::optional<std::string> take_answer(std::string_view path);
    void emit_event(std::string_view event, std::string_view payload); // dropped unless the page listens
    void set_listening(std::string event, bool on);
    void open_channel(int id, std::weak_ptr<Channel> channel);
    void close_channels();

    // Puts `pexloNative` into the page before its own scripts run.
    static QWebEngineScript script(const std::string& label, const std::string& facts,
                                   const std::string& first_script);

    Q_INVOKABLE void call(int id, const QString& command, const QString& arguments);
    Q_INVOKABLE void callWithBytes(int id, const QString& command, const QString& base64);
    Q_INVOKABLE void began();
    Q_INVOKABLE void took(int channel, bool known);

Q_SIGNALS:
    void answered(int id, bool succeeded, const QString& json);
    void answerWaits(int id, const QString& path);
    void happened(const QString& event, const QString& payload);
    void message(int channel, const QString& text, bool bytes);

private:
    OnCall on_call_;
    std::set<std::string, std::less<>> listening_;
    std::map<int, std::weak_ptr<Channel>> channels_;
    std::map<std::string, std::string, std::less<>> waiting_answers_; // by path
};

}
