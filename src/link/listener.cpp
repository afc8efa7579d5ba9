#include "link/listener.h"

#include <map>
#include <thread>

#include <fmt/format.h>
#include <libsoup/soup.h>
#include <sys/socket.h>

#include "base/guarded.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "link/metered_stream.h"

namespace pexlo {

namespace {

constexpr std::size_t most_waiting = 8, most_waiting_at_one_address = 2;
constexpr std::size_t longest_head = 8192, longest_knock = 4096, longest_message = 65536,
                      most_unsent = 1 << 20;
constexpr int send_buffer = 65536; // left to itself, the system holds megabytes for one who does not read
constexpr guint knock_millis = 5000, between_knocks_millis = 250, ping_seconds = 5, silence_millis = 15'000;

struct LetGo {
    void operator()(gpointer object) const { g_object_unref(object); }
    void operator()(GSource* source) const
    {
        g_source_destroy(source);
        g_source_unref(source);
    }
};
template <class T>
using Owned = std::unique_ptr<T, LetGo>;
using Watch = Owned<GSource>;

std::string text_of(GSocketAddress* address)
{
    g_autofree char* text =
        g_inet_address_to_string(g_inet_socket_address_get_address(G_INET_SOCKET_ADDRESS(address)));
    return text;
}

// The answer to a request for a websocket; none to any other.
std::optional<std::string> handshake_for(const std::string& head)
{
    auto* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_REQUEST);
    auto header = [&](const char* name) -> std::string {
        const char* value = soup_message_headers_get_one(headers, name);
        return value ? value : "";
    };
    bool wanted = head.starts_with("GET /") && !head.contains('\0') &&
                  soup_headers_parse_request(head.data(), static_cast<int>(head.size()), headers, nullptr,
                                             nullptr, nullptr) == SOUP_STATUS_OK &&
                  equal_ignoring_ascii_case(header("Upgrade"), "websocket") &&
                  header("Sec-WebSocket-Version") == "13";
    auto key = header("Sec-WebSocket-Key");
    soup_message_headers_unref(headers);
    if (!wanted || key.size() != 24)
        return std::nullopt;
    key += "258EAFA5-E914-47DA-95CA-C5AB0DC85B11"; // RFC 6455
    g_autofree char* digest = g_compute_checksum_for_string(G_CHECKSUM_SHA1, key.c_str(), -1);
    return fmt::format("HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                       "Sec-WebSocket-Accept: {}\r\n\r\n",
                       base64_encode(*hex_decode(digest)));
}

class SoupListener final : public Listener {
public:
    SoupListener(Owned<GSocket> socket, ListenerEvents events)
        : socket_(std::move(socket)), events_(std::move(events))
    {
        Owned<GSocketAddress> bound(g_socket_get_local_address(socket_.get(), nullptr));
        auto* place = G_INET_SOCKET_ADDRESS(bound.get());
        port_ = g_inet_socket_address_get_port(place);
        if (!g_inet_address_get_is_any(g_inet_socket_address_get_address(place)))
            only_address_ = text_of(bound.get());
        thread_ = std::thread([this] { run(); });
    }
    ~SoupListener() override
    {
        close();
        g_main_context_unref(context_);
    }

    std::uint16_t port() const override { return port_; }
    std::optional<std::string> only_address() const override { return only_address_; }

    void admit(CallerId id) override
    {
        post([this, id] {
            auto* caller = find(id);
            if (!caller)
                return events_.left(id);
            caller->stage = Stage::Admitted;
            soup_websocket_connection_set_max_incoming_payload_size(caller->websocket.get(),
                                                                    longest_message + 1);
            soup_websocket_connection_set_keepalive_interval(caller->websocket.get(), ping_seconds);
            heard(*caller);
        });
    }
    void send(CallerId id, std::string text) override
    {
        post([this, id, text = std::move(text)] {
            auto* caller = find(id);
            if (!caller ||
                soup_websocket_connection_get_state(caller->websocket.get()) != SOUP_WEBSOCKET_STATE_OPEN)
                return;
            if (caller->meter.unsent > most_unsent)
                return drop(id);
            caller->meter.unsent += text.size();
            soup_websocket_connection_send_text(caller->websocket.get(), text.c_str());
        });
    }
    void hang_up(CallerId id) override
    {
        post([this, id] { drop(id); });
    }
    void close() override
    {
        if (!thread_.joinable())
            return;
        post([this] { closing_ = true; });
        thread_.join();
    }

private:
    enum class Stage { Silent, Knocked, InCheck, Admitted, Refused };
    struct Caller {
        SoupListener& listener;
        CallerId id;
        std::string address;
        Owned<GSocket> socket;
        Stage stage = Stage::Silent;
        std::string head, knock;
        Meter meter{.ration = longest_knock + 64};
        Owned<SoupWebsocketConnection> websocket;
        Watch head_watch, deadline;
    };

    Watch watch(GSource* source, GSourceFunc callback, gpointer data)
    {
        g_source_set_callback(source, callback, data, nullptr);
        g_source_attach(source, context_);
        return Watch(source);
    }
    void post(std::function<void()> job)
    {
        jobs_.lock()->push_back(std::move(job));
        g_main_context_wakeup(context_);
    }
    Watch when_readable(GSocket* socket, GSocketSourceFunc callback, gpointer data)
    {
        return watch(g_socket_create_source(socket, G_IO_IN, nullptr), G_SOURCE_FUNC(callback), data);
    }
    Caller* find(CallerId id)
    {
        auto found = callers_.find(id);
        return found == callers_.end() ? nullptr : &found->second;
    }

    void run()
    {
        name_thread("pexlo-link");
        g_main_context_push_thread_default(context_);
        auto accepting = when_readable(
            socket_.get(),
            [](GSocket*, GIOCondition, gpointer self) -> gboolean {
                return static_cast<SoupListener*>(self)->accept(), G_SOURCE_CONTINUE;
            },
            this);
        while (!closing_) {
            g_main_context_iteration(context_, true);
            for (auto& job : jobs_.exchange({}))
                job();
        }
        accepting.reset();
        pause_.reset();
        g_socket_close(socket_.get(), nullptr);
        while (!callers_.empty())
            drop(callers_.begin()->first);
        g_main_context_pop_thread_default(context_);
    }

    void accept()
    {
        Owned<GSocket> socket(g_socket_accept(socket_.get(), nullptr, nullptr));
        Owned<GSocketAddress> remote(socket ? g_socket_get_remote_address(socket.get(), nullptr) : nullptr);
        if (!remote)
            return;
        auto address = text_of(remote.get());
        if (!make_room_for(address))
            return;

        g_socket_set_blocking(socket.get(), false);
        g_socket_set_option(socket.get(), SOL_SOCKET, SO_SNDBUF, send_buffer, nullptr);
        auto id = ++last_id_;
        auto& caller = callers_
                           .emplace(id, Caller{.listener = *this,
                                               .id = id,
                                               .address = std::move(address),
                                               .socket = std::move(socket)})
                           .first->second;
        give_time(caller, knock_millis);
        caller.head_watch = when_readable(
            caller.socket.get(),
            [](GSocket*, GIOCondition, gpointer data) -> gboolean {
                auto& caller = *static_cast<Caller*>(data);
                if (!caller.listener.read_head(caller))
                    caller.listener.drop(caller.id);
                return G_SOURCE_CONTINUE;
            },
            &caller);
    }

    // Whoever has not said anything gives way, the oldest first; whoever has does not. So a stranger who
    // connects again and again only pushes out themselves.
    bool make_room_for(const std::string& address)
    {
        std::vector<const Caller*> waiting, neighbours;
        for (const auto& [id, caller] : callers_)
            if (caller.stage != Stage::Admitted && caller.stage != Stage::Refused) {
                waiting.push_back(&caller);
                if (caller.address == address)
                    neighbours.push_back(&caller);
            }
        bool crowded = neighbours.size() >= most_waiting_at_one_address;
        if (!crowded && waiting.size() < most_waiting)
            return true;
        const auto& candidates = crowded ? neighbours : waiting;
        auto silent = std::ranges::find(candidates, Stage::Silent, &Caller::stage);
        if (silent == candidates.end())
            return false;
        drop((*silent)->id);
        return true;
    }

    void give_time(Caller& caller, guint millis)
    {
        auto late = [](gpointer data) -> gboolean {
            auto& caller = *static_cast<Caller*>(data);
            return caller.listener.drop(caller.id), G_SOURCE_REMOVE;
        };
        caller.deadline = watch(g_timeout_source_new(millis), late, &caller);
    }

    // The library's own server would take a request of any length.
    bool read_head(Caller& caller)
    {
        char bytes[longest_head];
        auto count =
            g_socket_receive(caller.socket.get(), bytes, longest_head - caller.head.size(), nullptr, nullptr);
        if (count <= 0)
            return false;
        caller.head.append(bytes, static_cast<std::size_t>(count));
        if (!caller.head.ends_with("\r\n\r\n"))
            return caller.head.size() < longest_head;
        auto answer = handshake_for(std::exchange(caller.head, {}));
        if (!answer || g_socket_send(caller.socket.get(), answer->data(), answer->size(), nullptr, nullptr) !=
                           std::ssize(*answer))
            return false;
        caller.head_watch.reset();
        begin_websocket(caller);
        return true;
    }

    void begin_websocket(Caller& caller)
    {
        Owned<GSocketConnection> connection(
            g_socket_connection_factory_create_connection(caller.socket.get()));
        Owned<GIOStream> stream(new_metered_stream(connection.get(), caller.meter));
        g_autoptr(GUri) uri = g_uri_parse("ws://pexlo/", G_URI_FLAGS_NONE, nullptr);
        caller.websocket.reset(soup_websocket_connection_new(
            stream.get(), uri, SOUP_WEBSOCKET_CONNECTION_SERVER, nullptr, nullptr, nullptr));
        auto on = [&](const char* signal, auto callback) {
            g_signal_connect_swapped(caller.websocket.get(), signal, reinterpret_cast<GCallback>(+callback),
                                     &caller);
        };
        on("message", [](Caller* caller, gint type, GBytes* bytes) {
            gsize size = 0;
            const auto* text = static_cast<const char*>(g_bytes_get_data(bytes, &size));
            if (type != SOUP_WEBSOCKET_DATA_TEXT || size == 0)
                return caller->listener.refuse(*caller);
            caller->listener.take(*caller, std::string(text, size));
        });
        on("pong", [](Caller* caller) { caller->listener.heard(*caller); });
        for (const char* signal : {"error", "closing", "closed"})
            on(signal, [](Caller* caller) { caller->listener.refuse(*caller); });
    }

    void take(Caller& caller, std::string text)
    {
        if (caller.stage == Stage::Silent && text.size() <= longest_knock) {
            caller.stage = Stage::Knocked;
            caller.deadline.reset();
            caller.knock = std::move(text);
            if (!pause_)
                hand_on_knock();
        } else if (caller.stage == Stage::Admitted && text.size() <= longest_message) {
            heard(caller);
            events_.spoke(caller.id, std::move(text));
        } else {
            refuse(caller);
        }
    }
    // A few in a second, in their order: each costs a request that this PC makes in its account's name.
    void hand_on_knock()
    {
        pause_.reset();
        auto next =
            std::ranges::find(callers_, Stage::Knocked, [](auto& entry) { return entry.second.stage; });
        if (next == callers_.end())
            return;
        auto& [id, caller] = *next;
        caller.stage = Stage::InCheck;
        auto again = [](gpointer self) -> gboolean {
            return static_cast<SoupListener*>(self)->hand_on_knock(), G_SOURCE_REMOVE;
        };
        pause_ = watch(g_timeout_source_new(between_knocks_millis), again, this);
        events_.knocked(id, std::move(caller.knock));
    }
    void heard(Caller& caller)
    {
        if (caller.stage != Stage::Admitted)
            return;
        // The library answers every ping, and would pile the answers up for one who takes none.
        if (g_socket_condition_check(caller.socket.get(), G_IO_OUT) & G_IO_OUT)
            caller.meter.ration = 4 * longest_message;
        give_time(caller, silence_millis);
    }
    // From inside the library, which still needs the connection.
    void refuse(Caller& caller)
    {
        if (std::exchange(caller.stage, Stage::Refused) != Stage::Refused)
            hang_up(caller.id);
    }

    void drop(CallerId id)
    {
        auto* caller = find(id);
        if (!caller)
            return;
        if (caller->websocket)
            g_signal_handlers_disconnect_by_data(caller->websocket.get(), caller);
        g_socket_shutdown(caller->socket.get(), true, true, nullptr);
        callers_.erase(id);
        events_.left(id);
    }

    GMainContext* const context_ = g_main_context_new();
    const Owned<GSocket> socket_;
    const ListenerEvents events_;
    std::uint16_t port_ = 0;
    std::optional<std::string> only_address_;
    Guarded<std::vector<std::function<void()>>> jobs_; // for the thread
    std::thread thread_;

    // The thread's own.
    std::map<CallerId, Caller> callers_; // the oldest first
    Watch pause_;                        // before the next knock is handed on
    bool closing_ = false;
    inline static std::atomic<CallerId> last_id_ = 0;
};

}

Result<std::shared_ptr<Listener>> open_listener(const std::string& address, ListenerEvents events)
{
    auto colon = address.rfind(':');
    auto port = colon == address.npos ? 0 : std::strtoul(address.c_str() + colon + 1, nullptr, 10);
    Owned<GSocketAddress> place(
        g_inet_socket_address_new_from_string(address.substr(0, colon).c_str(), static_cast<guint16>(port)));
    if (!place || port > 65535)
        return said(fmt::format("Pexlo Link cannot listen at \"{}\".", address));
    g_autoptr(GError) error = nullptr;
    Owned<GSocket> socket(g_socket_new(g_socket_address_get_family(place.get()), G_SOCKET_TYPE_STREAM,
                                       G_SOCKET_PROTOCOL_TCP, &error));
    if (socket) {
        g_socket_set_listen_backlog(socket.get(), 128);
        g_socket_set_blocking(socket.get(), false);
    }
    if (socket && g_socket_bind(socket.get(), place.get(), true, &error) &&
        g_socket_listen(socket.get(), &error))
        return std::make_shared<SoupListener>(std::move(socket), std::move(events));
    if (g_error_matches(error, G_IO_ERROR, G_IO_ERROR_ADDRESS_IN_USE))
        return said(fmt::format("Another program uses port {}, which Pexlo Link needs.", port));
    return said(fmt::format("The system does not let Pexlo Link open port {}.", port));
}

}
