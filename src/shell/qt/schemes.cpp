#include "shell/qt/schemes.h"

#include <algorithm>

#include <QIODevice>
#include <QPointer>
#include <QThreadPool>
#include <QUrl>
#include <QWebEngineUrlRequestInfo>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>

#include "base/guarded.h"
#include "base/text.h"
#include "shell/qt/window_thread.h"

namespace pexlo {

namespace {

// Lets the engine read and seek in a content. The engine reads on the thread that also carries every page's
// calls, so nothing waits here: what is not at hand is fetched beside it, and announced when it has come.
class ContentDevice final : public QIODevice {
public:
    // length_ is declared before source_, so it is worked out while content.read is still in
    // place; the move into source_ empties that.
    ContentDevice(SchemeContent content, SchemeHandler::Run run)
        : length_(static_cast<qint64>(content.read ? content.length : content.bytes.size()))
        , source_(std::make_shared<Source>(std::move(content.read), std::move(run), this))
    {
        // Bytes that came with the content are the first part, at position 0. Without a read
        // function they cover all of length_, so nothing is ever fetched.
        source_->part.lock()->bytes = std::move(content.bytes);
        open(QIODevice::ReadOnly | QIODevice::Unbuffered);
    }

    bool isSequential() const override { return false; }
    // Turns to 0 once seek() has closed the device, though length_ stays.
    qint64 size() const override { return isOpen() ? length_ : 0; }

    // The engine takes a range that begins at or behind the end for granted, and crashes; a device that is
    // closed and empty makes it fail that request.
    bool seek(qint64 position) override
    {
        if (position < length_)
            return QIODevice::seek(position);
        close();
        return false;
    }

protected:
    qint64 readData(char* data, qint64 most) override
    {
        if (pos() >= length_)
            return 0;
        auto position = static_cast<std::uint64_t>(pos());
        auto left = static_cast<std::size_t>(length_ - pos());
        {
            auto part = source_->part.lock();
            // A part of 1048576 bytes at position 0 serves position 1048575 with one byte;
            // position 1048576 misses it and needs a fetch.
            if (position >= part->position && position - part->position < part->bytes.size())
                return static_cast<qint64>(part->bytes.copy(
                    data, std::min(static_cast<std::size_t>(most), left), position - part->position));
            // A failed fetch leaves no bytes behind, so every later read ends here too and none
            // starts another fetch.
            if (part->failed)
                return -1;
            // One fetch at a time. If a seek came in between, the part that arrives may not fit;
            // the next read then misses it and fetches at the new position.
            if (std::exchange(part->coming, true))
                return 0;
        }
        // The part is unlocked by now, because the job replaces it. Of 2621440 bytes in all, a
        // fetch at 2097152 asks for the last 524288.
        fetch(position, std::min(left, part_size));
        return 0;
    }
    qint64 writeData(const char*, qint64) override { return -1; }

private:
    static constexpr std::size_t part_size = 1 << 20;

    struct Part {
        std::uint64_t position = 0;
        std::string bytes;
        bool coming = false, failed = false;
    };
    // Outlives a device that goes while a part is being fetched.
    struct Source {
        decltype(SchemeContent::read) read;
        SchemeHandler::Run run;
        QPointer<QIODevice> device; // of the window thread
        Guarded<Part> part;
    };

    // Calls run on the window thread, reads wherever run puts the job, and signals on the window
    // thread again, where the device is deleted: the check of the pointer and the signal cannot be
    // split by that.
    void fetch(std::uint64_t position, std::size_t size)
    {
        auto job = [source = source_, position, size] {
            auto bytes = source->read(position, size);
            // The position lies before the end, so an empty result can only mean failure.
            bool failed = bytes.empty();
            source->part.set({position, std::move(bytes), false, failed});
            post_to_window_thread([source] {
                if (source->device)
                    Q_EMIT source->device->readyRead();
            });
        };
        post_to_window_thread([source = source_, job] { source->run(job); });
    }

    const qint64 length_;
    const std::shared_ptr<Source> source_;
};

}

void register_schemes(const Application& application)
{
    auto add = [](const QByteArray& name) {
        QWebEngineUrlScheme scheme(name);
        // This syntax has a host but no port, as in page_origin.
        scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
        scheme.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
        QWebEngineUrlScheme::registerScheme(scheme);
    };
    add(page_scheme);
    for (const auto& [name, handler] : application.schemes)
        add(QByteArray::fromStdString(name));
}

void SchemeHandler::requestStarted(QWebEngineUrlRequestJob* job)
{
    auto url = job->requestUrl();
    SchemeRequest request;
    request.url = url.toEncoded().toStdString();
    request.path = url.path(QUrl::FullyDecoded).toStdString();
    request.answer = [guard = QPointer(job), run = run_](std::optional<SchemeContent> content) {
        post_to_window_thread([guard, run, content = std::move(content)]() mutable {
            if (!guard)
                return; // the page no longer wants it
            if (!content)
                return guard->fail(QWebEngineUrlRequestJob::UrlNotFound);
            // Taken before the content is moved into the device.
            auto type = QByteArray::fromStdString(content->type);
            auto* device = new ContentDevice(std::move(*content), run);
            // The job does not own the device that it reads from, so the device is tied to the
            // job's end here.
            QObject::connect(guard, &QObject::destroyed, device, &QObject::deleteLater);
            guard->reply(type, device);
        });
    };
    handle_(std::move(request));
}

std::function<void(SchemeRequest)> page_handler(const Application& application)
{
    auto answer = [asset = application.asset,
                   policy = application.content_policy](const SchemeRequest& request) {
        auto content = asset(request.path);
        if (content && content->type == "text/html") {
            // This engine cannot set headers on a scheme's answer.
            auto head = content->bytes.find("<head>");
            // In "<!doctype html><head>" the tag is found at 15 and the policy goes in at 21,
            // right behind it. The policy stands in double quotes and must not contain one.
            content->bytes.insert(head == content->bytes.npos ? 0 : head + 6,
                                  "<meta http-equiv=\"Content-Security-Policy\" content=\"" + policy + "\">");
        }
        request.answer(std::move(content));
    };
    // The asset is looked up on the pool, so the window thread goes on at once; request.answer
    // posts the result back there itself.
    return [answer = std::move(answer)](SchemeRequest request) {
        QThreadPool::globalInstance()->start([answer, request = std::move(request)] { answer(request); });
    };
}

void LocalhostInterceptor::interceptRequest(QWebEngineUrlRequestInfo& request)
{
    auto url = request.requestUrl();
    if (url.scheme() != "http" || !url.host().endsWith(".localhost"))
        return;
    // ".localhost" has 10 characters: "pexlo-clip.localhost" leaves "pexlo-clip". Path and query
    // stay as they are.
    auto name = url.host().chopped(10).toStdString();
    if (std::ranges::find(schemes_, name) == schemes_.end())
        return;
    url.setScheme(QString::fromStdString(name));
    url.setHost("localhost");
    url.setPort(-1);
    request.redirect(url);
}

}
