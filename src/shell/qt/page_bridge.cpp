/*
 * Joins a page's script to the program over a web channel. A call from the page goes to on_call_
 * with an id, and answer sends the result back under that id, directly or as a path to fetch it
 * from. Events pass only while their name is in listening_; channel messages are confirmed one by
 * one through took. Each new page calls began before it sends its first call, which clears away
 * the channels and answers of the page before.
 */
#include "shell/qt/page_bridge.h"

#include <QFile>
#include <QUuid>
#include <QWebEngineScript>

#include "base/json.h"
#include "base/text.h"
#include "shell/channel.h"

namespace pexlo {

namespace {

// Calls made before the web channel is up wait in early and are sent after began; sent sooner, a
// channel they open would be closed by it. Calls and channels share the counter last. It starts at
// 1073741823 at most, which leaves as many ids again before a signed 32-bit int is full. An answer
// whose id is unknown is dropped unparsed. Bytes travel as base64, built in pieces of 32768
// because a function call takes only so many arguments.
constexpr auto bridge_script = R"js(
const calls = new Map(), listeners = new Map(), channels = new Map(), early = [], asked = new Map();
// A late answer to the page that was here before must not fit a call of this one.
let native = null, last = crypto.getRandomValues(new Uint32Array(1))[0] >>> 2;

new QWebChannel(qt.webChannelTransport, ({ objects }) => {
    native = objects.native;
    native.answered.connect(settle);
    native.answerWaits.connect((id, path) => {
        // Waited for, so that no later answer or event overtakes it.
        const request = new XMLHttpRequest();
        request.open("GET", path, false);
        try {
            request.send();
        } catch {
            return settle(id, false, '"rejected:500"');
        }
        settle(id, true, request.responseText);
    });
    native.happened.connect((event, payload) => {
        const handlers = listeners.get(event);
        if (!handlers) return;
        const value = JSON.parse(payload);
        for (const handler of [...handlers]) handler(value);
    });
    native.message.connect((channel, text, bytes) => {
        native.took(channel, channels.has(channel));
        channels.get(channel)?.(bytes ? bytesOf(text).buffer : text);
    });
    native.began();
    for (const send of early.splice(0)) send();
});

function settle(id, succeeded, json) {
    const call = calls.get(id);
    calls.delete(id);
    call?.[succeeded ? 0 : 1](JSON.parse(json));
}

function bytesOf(base64) {
    const text = atob(base64), bytes = new Uint8Array(text.length);
    for (let i = 0; i < text.length; i++) bytes[i] = text.charCodeAt(i);
    return bytes;
}
function base64Of(bytes) {
    let text = "";
    for (let i = 0; i < bytes.length; i += 32768) text += String.fromCharCode(...bytes.subarray(i, i + 32768));
    return btoa(text);
}

function ask(command, args) {
    return new Promise((resolve, reject) => {
        const id = ++last;
        calls.set(id, [resolve, reject]);
        const bytes = args instanceof Uint8Array, text = bytes ? base64Of(args) : JSON.stringify(args ?? {});
        const send = () => bytes ? native.callWithBytes(id, command, text) : native.call(id, command, text);
        if (native) send();
        else early.push(send);
    });
}
function invoke(command, args) {
    const answer = asked.get(command);
    asked.delete(command);
    return answer?.catch(() => ask(command)) ?? ask(command, args);
}
function listen(event, handler) {
    const handlers = listeners.get(event) ?? new Set();
    // A function of its own, so that the same handler may listen twice.
    const own = (payload) => handler(payload);
    handlers.add(own);
    if (handlers.size === 1) {
        listeners.set(event, handlers);
        // A window that may not listen simply hears nothing.
        invoke("plugin:event|listen", { event }).catch(() => {});
    }
    return () => {
        if (!handlers.delete(own) || handlers.size > 0 || listeners.get(event) !== handlers) return;
        listeners.delete(event);
        invoke("plugin:event|unlisten", { event }).catch(() => {});
    };
}
function channel(onMessage) {
    const id = ++last;
    channels.set(id, onMessage);
    return "__CHANNEL__:" + id;
}
// For a first script, while the page's own still load: { command: event }. The answer is the page's when it asks, unless
// the event has told of another one.
function askAhead(questions) {
    for (const [command, event] of Object.entries(questions)) {
        listen(event, () => asked.delete(command));
        asked.set(command, ask(command));
    }
}
Object.defineProperty(window, "pexloNative", { value: Object.freeze({ ...facts, label, invoke, listen, channel, askAhead }) });
Object.freeze(Object.prototype);
)js";

// Passes the length along, so the text needs no closing zero.
QString qt_text(std::string_view text)
{
    return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

}

void PageBridge::answer(int id, bool succeeded, std::string json)
{
    // The channel converts, escapes and copies a text many times over; a request costs more only for small
    // ones.
    constexpr std::size_t most_by_channel = 256 * 1024;
    // A failure goes this way at any size, because the script settles whatever it fetches from a
    // path as a success. For successes the limit is inclusive: 262144 bytes still go by the
    // channel, 262145 wait at a path.
    if (!succeeded || json.size() <= most_by_channel) {
        Q_EMIT answered(id, succeeded, qt_text(json));
        return;
    }
    auto path = "/answer/" + QUuid::createUuid().toString(QUuid::Id128);
    // Stored before the signal, since the page requests the path as soon as it hears of it.
    waiting_answers_[path.toStdString()] = std::move(json);
    Q_EMIT answerWaits(id, path);
}

std::optional<std::string> PageBridge::take_answer(std::string_view path)
{
    auto found = waiting_answers_.find(path);
    if (found == waiting_answers_.end())
        return std::nullopt;
    // Taking the entry out of the map is what makes a second request for the same path find
    // nothing.
    return std::move(waiting_answers_.extract(found).mapped());
}

// What is left belongs to the page that was here before.
void PageBridge::began()
{
    // Whoever still sends to one of these channels can then see from closed() that its page has
    // gone.
    close_channels();
    waiting_answers_.clear();
}

void PageBridge::emit_event(std::string_view event, std::string_view payload)
{
    // Checked first, so an event nobody listens for costs no conversion.
    if (listening_.contains(event))
        Q_EMIT happened(qt_text(event), qt_text(payload));
}

void PageBridge::set_listening(std::string event, bool on)
{
    // A set, not a count: one call with off ends the listening, however often it was turned on.
    // This fits the script, which reports only the first handler of an event and the removal of
    // the last.
    if (on)
        listening_.insert(std::move(event));
    else
        listening_.erase(event);
}

void PageBridge::open_channel(int id, std::weak_ptr<Channel> channel)
{
    // The map does not own its channels. Dropping the expired ones at each opening keeps a
    // long-lived page from piling up dead entries.
    std::erase_if(channels_, [](const auto& entry) { return entry.second.expired(); });
    channels_[id] = std::move(channel);
}

void PageBridge::close_channels()
{
    // The map is emptied before the first close, so nothing that closing sets off can change the
    // entries being walked.
    for (const auto& [id, entry] : std::exchange(channels_, {}))
        if (auto channel = entry.lock())
            channel->close();
}

// A channel that the page does not know was named by the page before it.
void PageBridge::took(int id, bool known)
{
    auto entry = channels_.find(id);
    // Null both for an id that was never opened here and for a channel its owner has let go;
    // either way there is nothing to tell.
    auto channel = entry == channels_.end() ? nullptr : entry->second.lock();
    if (channel)
        known ? channel->page_took_one() : channel->close();
}

QWebEngineScript PageBridge::script(const std::string& label, const std::string& facts,
                                    const std::string& first_script)
{
    // The engine's own client of the channel; wrapped so that the page does not see its names.
    QFile client(":/qtwebchannel/qwebchannel.js");
    (void)client.open(QIODevice::ReadOnly);
    // Builds one function that holds the label, the facts, the engine's client and the bridge, so
    // their names stay out of the page's globals. The first script follows outside it and reaches
    // the bridge through pexloNative, like the page.
    QWebEngineScript script;
    script.setName("pexlo");
    std::string quoted_label;
    // The label becomes a quoted literal, such as "main". The facts are pasted as they are, so
    // they must already be a valid JavaScript object.
    append_json_string(quoted_label, label);
    script.setSourceCode("(() => {\nconst label = " + qt_text(quoted_label) + ", facts = " + qt_text(facts) +
                         ";\n" + QString::fromUtf8(client.readAll()) + QString::fromUtf8(bridge_script) +
                         "})();\n" + qt_text(first_script));
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    // The page's own scripts run in this world; in another one they would not see pexloNative.
    script.setWorldId(QWebEngineScript::MainWorld);
    // Frames inside the page get no bridge.
    script.setRunsOnSubFrames(false);
    return script;
}

void PageBridge::call(int id, const QString& command, const QString& arguments)
{
    on_call_(id, command.toStdString(), arguments.toStdString(), false);
}

void PageBridge::callWithBytes(int id, const QString& command, const QString& base64)
{
    // Where decoding gives no result the call still goes on, with empty bytes, so that its id can
    // be answered and the page's promise does not hang.
    on_call_(id, command.toStdString(), base64_decode(base64.toStdString()).value_or(""), true);
}

}
