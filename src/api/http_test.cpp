/*
 * Runs the HTTP client against a TLS server in the same process. A test hands Peer a function,
 * Peer's own thread runs it for each connection whose handshake succeeds, and the test checks what
 * send() gave and sometimes what the peer had read. Where that function waits on a promise, the
 * test must fulfil it before the Peer goes out of scope, because the destructor joins the thread.
 * The system's name lookup is replaced for the whole program, so that one name can be made to
 * hang.
 */
#include "api/http.h"

#include <arpa/inet.h>
#include <csignal>
#include <dlfcn.h>
#include <fstream>
#include <future>
#include <netdb.h>
#include <semaphore>
#include <unistd.h>

#include <gmock/gmock.h>
#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include "base/files.h"

namespace {

// Starts at zero, so the hanging lookup waits until a test releases it, ten seconds at most.
std::binary_semaphore lookup_may_end(0);
std::atomic<bool> lookup_ended = false;

}

// In place of the system's lookup of names, which may hang for half a minute when the network is gone.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** result)
{
    // The null check comes first, since a string_view must not be made from null.
    if (name && std::string_view(name) == "hanging.test") {
        (void)lookup_may_end.try_acquire_for(std::chrono::seconds(10));
        lookup_ended = true;
        return EAI_AGAIN;
    }
    // RTLD_NEXT finds the definition behind this one, the system's; a call by name would end up
    // here again without end.
    static const auto real = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    return real(name, service, hints, result);
}

namespace pexlo {

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Another machine, here on this one: does with each connection what the test wants.
class Peer {
public:
    // Makes a self-signed certificate for `name` and listens on a free port. The name goes into
    // the certificate only: address() says localhost all the same, so another name gives a peer
    // whose certificate does not fit its address.
    explicit Peer(const char* name = "localhost")
    {
        // Writing to a connection that the client has closed would otherwise kill the whole test
        // program; now SSL_write fails instead.
        signal(SIGPIPE, SIG_IGN);
        auto* key = EVP_EC_gen("P-256");
        auto* certificate = X509_new();
        // Counted from zero: 2 means version 3, which extensions need.
        X509_set_version(certificate, 2);
        ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
        X509_gmtime_adj(X509_getm_notBefore(certificate), -60);
        X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
        X509_set_pubkey(certificate, key);
        auto* subject = X509_get_subject_name(certificate);
        X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>(name),
                                   -1, -1, 0);
        // Issuer and subject are the same, so the written file can itself serve as the trusted
        // certificate.
        X509_set_issuer_name(certificate, subject);
        auto* names =
            X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, ("DNS:" + std::string(name)).c_str());
        X509_add_ext(certificate, names, -1);
        X509_EXTENSION_free(names);
        // Signed last, as the signature covers the fields set above.
        X509_sign(certificate, key, EVP_sha256());
        auto* file = fopen(certificate_file().c_str(), "w");
        PEM_write_X509(file, certificate);
        fclose(file);
        // The context takes its own references, so both can be freed below.
        SSL_CTX_use_certificate(context_, certificate);
        SSL_CTX_use_PrivateKey(context_, key);
        X509_free(certificate);
        EVP_PKEY_free(key);

        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        // Port 0 in the address lets the system pick a free one, which getsockname then tells.
        bind(socket_, reinterpret_cast<sockaddr*>(&address), size);
        // From here on a client can connect, even before serve() has begun to accept.
        listen(socket_, 8);
        getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
    }
    ~Peer()
    {
        // Wakes the thread from accept(), which then fails and ends the loop. The socket is closed
        // only after the join, so that its number cannot go to something else while the thread
        // still uses it.
        shutdown(socket_, SHUT_RDWR);
        if (thread_.joinable())
            thread_.join();
        close(socket_);
        SSL_CTX_free(context_);
    }

    // Reads the request, then does this; afterwards the connection ends.
    void serve(std::function<void(SSL*)> answer)
    {
        // Connections are served one after another. To be called once per Peer: assigning to a
        // thread that is still joinable ends the program.
        thread_ = std::thread([this, answer = std::move(answer)] {
            for (int connection; (connection = accept(socket_, nullptr, nullptr)) >= 0; close(connection)) {
                auto* ssl = SSL_new(context_);
                SSL_set_fd(ssl, connection);
                // After a failed handshake nothing is read, so `request` keeps its old value.
                if (SSL_accept(ssl) == 1) {
                    read_request(ssl);
                    answer(ssl);
                    SSL_shutdown(ssl);
                }
                SSL_free(ssl);
            }
        });
    }

    std::string address() const { return "https://localhost:" + std::to_string(port_); }
    std::string certificate_file() const { return folder_ / "peer.pem"; }
    std::string request; // the last one

private:
    void read_request(SSL* ssl)
    {
        request.clear();
        std::string piece(16384, '\0');
        // Unknown until the head has come; npos keeps the loop going until then.
        std::size_t whole = std::string::npos;
        while (request.size() < whole) {
            int size = SSL_read(ssl, piece.data(), static_cast<int>(piece.size()));
            if (size <= 0)
                return;
            request.append(piece, 0, static_cast<std::size_t>(size));
            auto head = request.find("\r\n\r\n");
            if (whole == std::string::npos && head != std::string::npos) {
                // With the blank line at 50 and a length of 5, the whole is 50 + 4 + 5 = 59 bytes.
                // A length found behind the head belongs to the body and does not count, and npos
                // fails the same comparison.
                auto length = request.find("Content-Length: ");
                whole = head + 4 + (length < head ? std::stoul(request.substr(length + 16)) : 0);
            }
        }
    }

    TemporaryFolder folder_;
    SSL_CTX* context_ = SSL_CTX_new(TLS_server_method());
    int socket_ = socket(AF_INET, SOCK_STREAM, 0);
    int port_ = 0;
    std::thread thread_;
};

void say(SSL* ssl, std::string_view text)
{
    SSL_write(ssl, text.data(), static_cast<int>(text.size()));
}

std::string described(const std::optional<HttpAnswer>& answer)
{
    if (!answer)
        return "no answer";
    // In the order of HttpAnswer::Body, whose value is the index, so both must change together.
    const char* came[] = {"whole", "cut", "too long"};
    return std::to_string(answer->status) + " " + came[static_cast<int>(answer->came)] + " " + answer->body;
}

TEST(Http, TakesWhateverAPeerDoes)
{
    const struct {
        std::string what;
        std::function<void(SSL*)> answer; // null: none within the time
        std::string result;
    } cases[] = {
        {"an answer", [](SSL* ssl) { say(ssl, "HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello"); },
         "200 whole hello"},
        {"a redirect is an answer",
         [](SSL* ssl) {
             say(ssl, "HTTP/1.1 302 Found\r\nLocation: https://localhost/\r\nContent-Length: 0\r\n\r\n");
         },
         "302 whole "},
        {"a body cut short", [](SSL* ssl) { say(ssl, "HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\nhello"); },
         "200 cut hello"},
        {"a body longer than allowed, announced",
         [](SSL* ssl) { say(ssl, "HTTP/1.1 200 OK\r\nContent-Length: 101\r\n\r\n"); }, "200 too long "},
        {"a body longer than allowed, unannounced and without an end",
         [](SSL* ssl) {
             say(ssl, "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n");
             // Goes on until the client hangs up and the write fails.
             while (SSL_write(ssl, std::string(500, 'x').data(), 500) > 0)
                 ;
         },
         "200 too long "},
        {"no HTTP", [](SSL* ssl) { say(ssl, "SSH-2.0-Peer\r\n"); }, "no answer"},
        {"nothing at all", nullptr, "no answer"},
    };
    // One client for all cases, so a bad answer must not spoil the requests after it.
    auto http = make_http(std::make_shared<SystemClock>(), "Pexlo/1");
    for (const auto& each : cases) {
        // Declared before the peer, so that it outlives the peer's thread, which waits on it.
        std::promise<void> over;
        Peer peer;
        peer.serve(each.answer ? each.answer : [&](SSL*) { over.get_future().wait(); });
        // With a limit of 100, the announced 101 bytes are one too many. The endless body passes
        // it with its first 500, and none of them are kept.
        auto answer = http->send({.url = peer.address() + "/",
                                  .time_out = each.answer ? Milliseconds(Seconds(20)) : Milliseconds(300),
                                  .most_bytes = 100,
                                  .trusted_certificates = peer.certificate_file()});
        over.set_value();
        EXPECT_EQ(described(answer), each.result) << each.what;
    }
}

TEST(Http, HandsALongBodyOnInOrderAndHoldsTheLineBackMeanwhile)
{
    // The running numbers make the stretches differ, so that lost or swapped pieces show.
    std::string body;
    for (int i = 0; body.size() < 40'000'000; ++i)
        body += std::to_string(i) + std::string(1000, '.');
    Peer peer;
    peer.serve([&](SSL* ssl) {
        say(ssl, "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    });
    Peer other;
    other.serve([](SSL* ssl) {
        say(ssl, "HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + std::string(9'000'000, 'x'));
    });

    auto http = make_http(std::make_shared<SystemClock>(), "Pexlo/1");
    std::string taken;
    std::size_t largest = 0;
    auto take = [&](std::string_view piece) {
        // As slow as a bad disk, and other requests go on.
        if (taken.empty()) {
            // Asked from inside the callback of the first request, so it succeeds only if a
            // callback that takes its time does not block the client's other requests.
            EXPECT_TRUE(
                http->send({.url = other.address(), .trusted_certificates = other.certificate_file()}));
        }
        taken += piece;
        largest = std::max(largest, piece.size());
        return true;
    };
    auto answer = http->send({.url = peer.address(),
                              .time_out = Minutes(5),
                              .on_body = take,
                              .trusted_certificates = peer.certificate_file()});
    EXPECT_EQ(described(answer), "200 whole ");
    EXPECT_TRUE(taken == body);
    // Had the client gone on collecting while the first callback waited, a piece could have grown
    // far beyond this.
    EXPECT_LT(largest, 5'000'000);
}

TEST(Http, StopsAlthoughNothingComes)
{
    std::stop_source stop;
    std::promise<void> over;
    Peer peer;
    peer.serve([&](SSL*) {
        // Called on the peer's thread once the request has been read, so the client is already
        // waiting. With a time-out of an hour, only the stop can end the request soon.
        stop.request_stop();
        over.get_future().wait();
    });
    auto http = make_http(std::make_shared<SystemClock>(), "Pexlo/1");
    EXPECT_EQ(http->send({.url = peer.address(),
                          .time_out = Hours(1),
                          .stop = stop.get_token(),
                          .trusted_certificates = peer.certificate_file()}),
              std::nullopt);
    over.set_value();
}

TEST(Http, SendsNothingThatIsUnsafe)
{
    Peer peer, stranger("elsewhere.test");
    // Both would answer 200 to whatever they can read, so a missing answer is the client's own
    // refusal.
    for (auto* each : {&peer, &stranger})
        each->serve([](SSL* ssl) { say(ssl, "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n"); });
    auto http = make_http(std::make_shared<SystemClock>(), "Pexlo/1");
    const HttpRequest requests[] = {
        {.url = stranger.address(), .trusted_certificates = stranger.certificate_file()}, // for another host
        {.url = stranger.address(), .trusted_certificates = peer.certificate_file()},
        {.url = peer.address()}, // signed by nobody whom the system trusts
        {.url = "http" + peer.address().substr(5), .trusted_certificates = peer.certificate_file()},
        {.url = peer.address(),
         .headers = {{"Range", "1\r\nX: 2"}},
         .trusted_certificates = peer.certificate_file()},
        {.method = "GET /x", .url = peer.address(), .trusted_certificates = peer.certificate_file()},
    };
    for (const auto& request : requests)
        EXPECT_EQ(http->send(request), std::nullopt) << request.url;
    // Filled only after a successful handshake, so empty means that neither peer read a request.
    EXPECT_EQ(peer.request + stranger.request, "");
}

TEST(Http, UploadsAtOnceAndTellsHowMuchCame)
{
    Peer peer;
    const std::string large(1'000'000, 'x');
    peer.serve([&](SSL* ssl) {
        // The interim 100 must be passed over; the answer is the 201 behind it.
        say(ssl, "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 201 Created\r\nX-Kind: a b\r\nContent-Length: "
                 "1000000\r\n\r\n");
        say(ssl, large);
    });
    auto http = make_http(std::make_shared<SystemClock>(), "Pexlo/1");
    std::size_t told = 0;
    auto answer = http->send({.method = "POST",
                              .url = peer.address() + "/files?name=" + form_encode({{"a b", "ü&*"}}),
                              .headers = {{"Content-Type", "image/png"}},
                              .body = large,
                              .on_progress =
                                  [&](std::size_t received, std::size_t announced) {
                                      EXPECT_GE(received, told);
                                      // Before the first byte the length may be unknown, so
                                      // `announced` is then compared with itself, which holds for
                                      // whatever it is.
                                      EXPECT_EQ(announced, received ? large.size() : announced);
                                      told = received;
                                      return true;
                                  },
                              .trusted_certificates = peer.certificate_file()});
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->status, 201);
    EXPECT_EQ(answer->header("x-kind"), "a b");
    EXPECT_EQ(answer->body, large);
    EXPECT_EQ(told, large.size());
    // The space becomes +, the ü its two UTF-8 bytes %C3%BC and the & %26, while * stays. Without
    // an Expect header the upload does not wait for the peer's consent.
    EXPECT_THAT(peer.request,
                AllOf(testing::StartsWith("POST /files?name=a+b=%C3%BC%26* HTTP/1.1\r\n"),
                      HasSubstr("\r\nUser-Agent: Pexlo/1\r\n"), HasSubstr("\r\nContent-Type: image/png\r\n"),
                      Not(HasSubstr("Expect")), testing::EndsWith(large)));
}

TEST(Http, IsNotHeldUpByALookupThatHangs)
{
    Peer peer;
    peer.serve([](SSL* ssl) { say(ssl, "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n"); });
    auto http = make_http(std::make_shared<SystemClock>(), "Pexlo/1");
    // Gives up after 50 ms while the lookup still waits, and the next request must get through all
    // the same.
    EXPECT_EQ(http->send({.url = "https://hanging.test", .time_out = Milliseconds(50)}), std::nullopt);
    EXPECT_TRUE(http->send({.url = peer.address(), .trusted_certificates = peer.certificate_file()}));
    http.reset();
    // Still false, so neither the requests nor the end of the client waited for the lookup.
    // Releasing it earlier would make this check worthless.
    EXPECT_FALSE(lookup_ended);
    lookup_may_end.release();
}

TEST(Http, RepeatsNothingButQuestions)
{
    Peer peer;
    std::string swallowed; // on a connection that had served before, and then died
    peer.serve([&](SSL* ssl) {
        // Answers the first request on a connection, reads a second one and hangs up without
        // answering that.
        say(ssl, "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
        std::string piece(1000, '\0');
        if (int size = SSL_read(ssl, piece.data(), 1000); size > 0)
            swallowed += piece.substr(0, piece.find(' ')) + ".";
    });
    auto http = make_http(std::make_shared<SystemClock>(), "Pexlo/1");
    auto answered = [&](std::string method) {
        return http
            ->send({.method = method, .url = peer.address(), .trusted_certificates = peer.certificate_file()})
            .has_value();
    };
    // The first GET leaves its connection open. The POST goes out on it, is swallowed and not
    // repeated. The second GET opens a new connection; the third is swallowed there, but is sent
    // again on another and answered.
    EXPECT_TRUE(answered("GET"));
    EXPECT_FALSE(answered("POST"));
    EXPECT_TRUE(answered("GET"));
    EXPECT_TRUE(answered("GET"));
    http.reset(); // closes the last connection
    EXPECT_EQ(swallowed, "POST.GET.");
}

TEST(Http, EndsItsRequestsWhenTheProgramStops)
{
    std::promise<void> asked, over;
    Peer peer;
    peer.serve([&](SSL*) {
        // Tells the test that the request has arrived, so that the clock stops while the answer is
        // still awaited.
        asked.set_value();
        over.get_future().wait();
    });
    auto clock = std::make_shared<SystemClock>();
    auto http = make_http(clock, "Pexlo/1");
    // On a thread of its own, since send() blocks until the clock is stopped below.
    auto answer = std::async(std::launch::async, [&] {
        return http->send(
            {.url = peer.address(), .time_out = Hours(1), .trusted_certificates = peer.certificate_file()});
    });
    asked.get_future().wait();
    clock->stop();
    EXPECT_EQ(answer.get(), std::nullopt);
    over.set_value();
}

}

}
