#include "api/http.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <csignal>
#include <mutex>
#include <new>
#include <thread>

#include <curl/curl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

#include "base/guarded.h"
#include "base/log.h"
#include "base/secret.h"
#include "base/text.h"
#include "base/thread_name.h"

namespace pexlo {

namespace {

constexpr Milliseconds longest_idle = Seconds(30);    // of an open connection
constexpr Milliseconds longest_unheard = Seconds(10); // of the other side, while something waits for it
constexpr std::size_t progress_step = 64 * 1024;
constexpr std::size_t most_unread =
    4 * 1024 * 1024; // of a body that is handed on: a slow disk slows the line

bool has_control_character(std::string_view text)
{
    return std::ranges::any_of(text, [](unsigned char c) { return (c < 0x20 && c != '\t') || c == 0x7f; });
}

// What can be a method or a header's name.
bool is_http_token(std::string_view text)
{
    return !text.empty() && std::ranges::all_of(text, [](unsigned char c) {
        return (c < 128 && std::isalnum(c)) ||
               std::string_view("!#$%&'*+-.^_`|~").find(c) != std::string_view::npos;
    });
}

// A request on its way. Shared by the asking thread and the connections' thread: either may leave first.
class Transfer {
public:
    Transfer(HttpRequest the_request, const std::string& user_agent) : request(std::move(the_request))
    {
        if (!handle)
            throw std::bad_alloc();
        for (const auto& [name, value] : request.headers)
            // A header without content has to end in a semicolon here.
            add_header(value.empty() ? name + ";" : name + ": " + value);
        add_header("Expect:"); // Or an upload waits for a leave that the service never gives.

        set(CURLOPT_URL, request.url.c_str());
        set(CURLOPT_PROTOCOLS_STR, "https");
        set(CURLOPT_USERAGENT, user_agent.c_str());
        set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request.connect_time_out.count()));
        set(CURLOPT_TIMEOUT_MS, static_cast<long>(request.time_out.count()));
        set(CURLOPT_MAXAGE_CONN, static_cast<long>(longest_idle / Seconds(1)));
        // After a change of networks nothing answers any more. All requests may share that connection, so it
        // has to end, and not only the request whose time is up.
        set(CURLOPT_SOCKOPTFUNCTION, end_when_unanswered);
        set(CURLOPT_TCP_KEEPALIVE, 1L);
        set(CURLOPT_TCP_KEEPIDLE, static_cast<long>(longest_unheard / Seconds(1)));
        set(CURLOPT_TCP_KEEPINTVL, static_cast<long>(longest_unheard / Seconds(2)));
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_QUICK_EXIT, 1L); // Or a name lookup that hangs would hold up every other request.
        set(CURLOPT_BUFFERSIZE, 128 * 1024L);
        if (request.longest_silence > Seconds(0)) {
            set(CURLOPT_LOW_SPEED_LIMIT, 1L);
            set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(request.longest_silence.count()));
        }
        if (!request.trusted_certificates.empty())
            set(CURLOPT_CAINFO, request.trusted_certificates.c_str());
        set_method();
        set(CURLOPT_HTTPHEADER, headers_);
        set(CURLOPT_HEADERFUNCTION, hand_on_header);
        set(CURLOPT_HEADERDATA, this);
        set(CURLOPT_WRITEFUNCTION, hand_on_body);
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_PRIVATE, this);
        set(CURLOPT_PREREQFUNCTION, may_send);
        set(CURLOPT_PREREQDATA, this);
        set(CURLOPT_ERRORBUFFER, fault.data());
    }

    ~Transfer()
    {
        curl_easy_cleanup(handle);
        // Headers carry tokens, bodies may carry passwords.
        for (auto* header = headers_; header; header = header->next)
            wipe(header->data, std::char_traits<char>::length(header->data));
        curl_slist_free_all(headers_);
        for (auto& [name, value] : request.headers)
            wipe(value);
        wipe(request.body);
    }

    Transfer(const Transfer&) = delete;

    void end(CURLcode code)
    {
        if (code != CURLE_OK)
            answer.came = too_long_ ? HttpAnswer::Body::TooLong : HttpAnswer::Body::Cut;
        done = true;
    }
    std::optional<HttpAnswer> take_answer()
    {
        return answered_ ? std::optional(std::move(answer)) : std::nullopt;
    }

    // What has come of a body that is handed on, and has not been yet.
    struct Unread {
        std::string bytes;
        bool paused = false; // nothing more comes until the transfer is resumed
    };
    Guarded<Unread> unread;

    CURL* const handle = curl_easy_init();
    HttpRequest request;
    HttpAnswer answer; // the connections' thread's until `done`
    Bell news;         // rung when it is done, and on progress when somebody wants to hear of it
    std::function<void()> on_step;
    std::atomic<std::size_t> received = 0, announced = 0;
    std::atomic<bool> done = false;
    std::array<char, CURL_ERROR_SIZE> fault{}; // in libcurl's words

private:
    template <class Value>
    void set(CURLoption option, Value value)
    {
        curl_easy_setopt(handle, option, value);
    }

    void add_header(const std::string& line)
    {
        auto* longer = curl_slist_append(headers_, line.c_str());
        if (!longer)
            throw std::bad_alloc();
        headers_ = longer;
    }

    void set_method()
    {
        const auto& method = request.method;
        if (method == "HEAD")
            set(CURLOPT_NOBODY, 1L);
        else if (!request.body.empty() || method == "POST" || method == "PUT" || method == "PATCH") {
            set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
            set(CURLOPT_POSTFIELDS, request.body.c_str());
            bool typed = std::ranges::any_of(request.headers, [](auto& header) {
                return equal_ignoring_ascii_case(header.first, "Content-Type");
            });
            if (!typed)
                add_header("Content-Type:"); // Or it would be a form.
        }
        set(CURLOPT_CUSTOMREQUEST, method.c_str());
    }

    static int end_when_unanswered(void*, curl_socket_t socket, curlsocktype)
    {
        auto time = static_cast<unsigned>(longest_unheard.count());
        setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &time, sizeof time);
        return CURL_SOCKOPT_OK;
    }

    // Asked a second time when a kept connection died under the request. The other side may have carried it
    // out by then, so only a question is repeated.
    static int may_send(Transfer* self, char*, char*, int, int)
    {
        bool again = std::exchange(self->sent_, true);
        bool question = self->request.method == "GET" || self->request.method == "HEAD";
        return again && !question ? CURL_PREREQFUNC_ABORT : CURL_PREREQFUNC_OK;
    }

    static std::size_t hand_on_header(char* data, std::size_t size, std::size_t count, Transfer* self)
    {
        return self->take_header({data, size * count}) ? size * count : 0; // 0 ends the transfer
    }

    static std::size_t hand_on_body(char* data, std::size_t size, std::size_t count, Transfer* self)
    {
        if (self->must_pause())
            return CURL_WRITEFUNC_PAUSE;
        return self->take_body({data, size * count}) ? size * count : 0;
    }

    bool hands_body_on() const { return request.on_body && answer.status / 100 == 2; }

    bool must_pause()
    {
        auto waiting = unread.lock();
        return waiting->paused = waiting->bytes.size() >= most_unread;
    }

    bool take_header(std::string_view line)
    {
        if (line.starts_with("HTTP/")) { // Also of an answer that only announces the real one.
            answer.headers.clear();
            return true;
        }
        line = trim(line);
        if (line.empty())
            return take_end_of_headers();
        auto colon = line.find(':');
        if (colon != line.npos)
            answer.headers.emplace_back(line.substr(0, colon), trim(line.substr(colon + 1)));
        return true;
    }

    bool take_end_of_headers()
    {
        long status = 0;
        curl_easy_getinfo(handle, CURLINFO_RESPONSE_CODE, &status);
        if (status < 200 || answered_)
            return true;
        answer.status = static_cast<int>(status);
        answered_ = true;
        curl_off_t length = -1;
        curl_easy_getinfo(handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
        if (length <= 0 || request.method == "HEAD")
            return true;
        announced = static_cast<std::size_t>(length);
        too_long_ = announced > request.most_bytes;
        if (!too_long_ && !hands_body_on()) // The announcement may lie: the rest is taken as it comes.
            answer.body.reserve(std::min<std::size_t>(announced, 16 * 1024 * 1024));
        return !too_long_;
    }

    bool take_body(std::string_view piece)
    {
        too_long_ = piece.size() > request.most_bytes - received;
        if (too_long_)
            return false;
        if (hands_body_on())
            unread.lock()->bytes += piece;
        else
            answer.body += piece;
        received += piece.size();
        if (on_step && received - told_ >= progress_step) {
            told_ = received;
            on_step();
        }
        return true;
    }

    curl_slist* headers_ = nullptr;
    bool sent_ = false, answered_ = false, too_long_ = false;
    std::size_t told_ = 0;
};

using TransferPtr = std::shared_ptr<Transfer>;

// All connections live on one thread, so that every request can use any of them.
class Connections final : public Http {
public:
    Connections(std::shared_ptr<Clock> clock, std::string user_agent)
        : clock_(std::move(clock)), user_agent_(std::move(user_agent))
    {
        static const bool once = curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK;
        open();
        if (!once || !multi_)
            throw std::bad_alloc();
        thread_ = std::thread([this] { work(); });
    }

    ~Connections() override
    {
        {
            std::scoped_lock lock(mutex_);
            ending_ = true;
            curl_multi_wakeup(multi_);
        }
        thread_.join();
    }

    std::optional<HttpAnswer> send(HttpRequest request) override
    {
        bool sound = is_http_token(request.method) && !has_control_character(request.url) &&
                     std::ranges::all_of(request.headers, [](const auto& header) {
                         return is_http_token(header.first) && !has_control_character(header.second);
                     });
        if (!sound || clock_->stopping() || request.stop.stop_requested())
            return std::nullopt;

        auto transfer = std::make_shared<Transfer>(std::move(request), user_agent_);
        const auto& asked = transfer->request;
        auto wake = [this, &transfer = *transfer] { clock_->ring(transfer.news); };
        if (asked.on_progress || asked.on_body)
            transfer->on_step = wake;
        std::stop_callback on_stop(asked.stop, wake);
        tell({transfer, Order::Start});
        while (!transfer->done) {
            bool goes_on = clock_->wait(Hours(1), transfer->news) != Clock::Woke::Stopping &&
                           !asked.stop.stop_requested() && hand_body_on(transfer) &&
                           (transfer->done || tell_progress(*transfer));
            // A body that was not taken whole is no answer, even when all of it has come.
            if (!goes_on && (!transfer->done || asked.on_body)) {
                tell({transfer, Order::GiveUp});
                return std::nullopt;
            }
        }
        if (!hand_body_on(transfer))
            return std::nullopt;
        tell_progress(*transfer);
        return transfer->take_answer();
    }

private:
    struct Order {
        TransferPtr transfer;
        enum { Start, Resume, GiveUp } what;
    };

    static bool tell_progress(const Transfer& transfer)
    {
        const auto& on_progress = transfer.request.on_progress;
        return !on_progress || on_progress(transfer.received, transfer.announced);
    }

    bool hand_body_on(const TransferPtr& transfer)
    {
        auto [bytes, paused] = transfer->unread.exchange({});
        if (paused)
            tell({transfer, Order::Resume});
        return bytes.empty() || transfer->request.on_body(bytes);
    }

    void tell(Order order)
    {
        std::scoped_lock lock(mutex_);
        orders_.push_back(std::move(order));
        curl_multi_wakeup(multi_);
    }

    void open() { multi_ = curl_multi_init(); }

    void work()
    {
        name_thread("pexlo-http");
        // Writing to a connection that the other side has closed would end the program.
        sigset_t broken_pipe;
        sigemptyset(&broken_pipe);
        sigaddset(&broken_pipe, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &broken_pipe, nullptr);

        bool rested = false;
        for (;;) {
            {
                std::unique_lock lock(mutex_);
                if (ending_)
                    break;
                if (orders_.empty() && running_.empty() && rested) {
                    // Nobody asked for a while: close what is still open.
                    curl_multi_cleanup(multi_);
                    open();
                }
                auto orders = std::exchange(orders_, {});
                lock.unlock();
                for (auto& order : orders) {
                    if (order.what == Order::Start)
                        start(std::move(order.transfer));
                    else if (order.what == Order::Resume)
                        resume(order.transfer);
                    else
                        stop(order.transfer.get());
                }
            }
            int still_running = 0;
            curl_multi_perform(multi_, &still_running);
            int left = 0;
            while (auto* message = curl_multi_info_read(multi_, &left))
                if (message->msg == CURLMSG_DONE)
                    finish(message->easy_handle, message->data.result);

            auto before = clock_->uptime();
            auto longest = running_.empty() && !rested ? longest_idle : Milliseconds(Hours(1));
            curl_multi_poll(multi_, nullptr, 0, static_cast<int>(longest.count()), nullptr);
            rested = running_.empty() && clock_->uptime() - before >= longest_idle;
        }
        while (!running_.empty())
            finish(running_.back()->handle, CURLE_ABORTED_BY_CALLBACK);
        curl_multi_cleanup(multi_);
    }

    void start(TransferPtr transfer)
    {
        curl_multi_add_handle(multi_, transfer->handle);
        running_.push_back(std::move(transfer));
        limit_idle();
    }

    void resume(const TransferPtr& transfer)
    {
        if (std::ranges::find(running_, transfer) == running_.end())
            return;
        if (auto code = curl_easy_pause(transfer->handle, CURLPAUSE_CONT); code != CURLE_OK)
            finish(transfer->handle, code);
    }

    void finish(CURL* handle, CURLcode code)
    {
        Transfer* transfer = nullptr;
        curl_easy_getinfo(handle, CURLINFO_PRIVATE, &transfer);
        auto kept = stop(transfer);
        if (!kept)
            return;
        // For the person it is as if nobody answered, though it may be this PC's clock.
        bool is_refused = code == CURLE_PEER_FAILED_VERIFICATION || code == CURLE_SSL_CACERT_BADFILE;
        if (is_refused && certificate_fault_ != kept->fault.data())
            log_warning("{}", certificate_fault_ = kept->fault.data());
        kept->end(code);
        clock_->ring(kept->news);
    }

    TransferPtr stop(Transfer* transfer)
    {
        auto place = std::ranges::find(running_, transfer, &TransferPtr::get);
        if (place == running_.end())
            return nullptr;
        auto kept = std::move(*place);
        running_.erase(place);
        curl_multi_remove_handle(multi_, kept->handle);
        limit_idle();
        return kept;
    }

    // Four unused ones stay open, after a burst of requests some more for a while. The limit counts those in
    // use, and the one that becomes free.
    void limit_idle()
    {
        curl_multi_setopt(multi_, CURLMOPT_MAXCONNECTS, static_cast<long>(running_.size() + 3));
    }

    const std::shared_ptr<Clock> clock_;
    const std::string user_agent_;
    std::mutex mutex_;
    std::vector<Order> orders_;
    bool ending_ = false;
    CURLM* multi_ = nullptr;           // the thread's; replaced and woken under the lock
    std::vector<TransferPtr> running_; // the thread's
    std::string certificate_fault_;    // the thread's; the last that was told
    std::thread thread_;
};

}

std::optional<std::string> HttpAnswer::header(std::string_view name) const
{
    for (const auto& [key, value] : headers)
        if (equal_ignoring_ascii_case(key, name)) {
            bool visible =
                std::ranges::all_of(value, [](char c) { return (c >= 0x20 && c < 0x7f) || c == '\t'; });
            return visible ? std::optional(value) : std::nullopt;
        }
    return std::nullopt;
}

std::int64_t HttpAnswer::given_at() const
{
    auto date = header("Date");
    return date ? std::max<std::int64_t>(curl_getdate(date->c_str(), nullptr), 0) : 0;
}

std::shared_ptr<Http> make_http(std::shared_ptr<Clock> clock, std::string user_agent)
{
    return std::make_shared<Connections>(std::move(clock), std::move(user_agent));
}

std::string form_encode(const NamedTexts& pairs)
{
    std::string out;
    auto encode = [&out](std::string_view text) {
        for (unsigned char c : text) {
            if (c == ' ')
                out += '+';
            else if (c == '*' || (c < 128 && std::isalnum(c)) || c == '-' || c == '.' || c == '_')
                out += static_cast<char>(c);
            else
                out += url_encode(std::string_view(reinterpret_cast<const char*>(&c), 1));
        }
    };
    for (const auto& [name, value] : pairs) {
        if (!out.empty())
            out += '&';
        encode(name);
        out += '=';
        encode(value);
    }
    return out;
}

}
