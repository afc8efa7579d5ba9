#include "shell/qt/schemes.h"

#include <algorithm>

#include <QBuffer>
#include <QPointer>
#include <QThreadPool>
#include <QUrl>
#include <QWebEngineUrlRequestInfo>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>

#include "base/text.h"
#include "shell/qt/window_thread.h"

namespace pexlo {

namespace {

// Lets the engine read and seek in a content that is not held in memory.
class ContentDevice final : public QIODevice {
public:
    explicit ContentDevice(SchemeContent content) : content_(std::move(content))
    {
        open(QIODevice::ReadOnly);
    }

    bool isSequential() const override { return false; }
    qint64 size() const override
    {
        return static_cast<qint64>(content_.read ? content_.length : content_.bytes.size());
    }

protected:
    qint64 readData(char* data, qint64 most) override
    {
        auto left = size() - pos(); // below zero where the page asks beyond the end
        if (left <= 0)
            return 0;
        auto from = static_cast<std::uint64_t>(pos()),
             size = static_cast<std::uint64_t>(std::min(most, left));
        if (!content_.read) {
            content_.bytes.copy(data, size, from);
            return static_cast<qint64>(size);
        }
        auto part = content_.read(from, size);
        if (part.empty())
            return -1;
        std::ranges::copy(part, data);
        return static_cast<qint64>(part.size());
    }
    qint64 writeData(const char*, qint64) override { return -1; }

private:
    SchemeContent content_;
};

}

void register_schemes(const Application& application)
{
    auto add = [](const QByteArray& name) {
        QWebEngineUrlScheme scheme(name);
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
    request.answer = [guard = QPointer(job)](std::optional<SchemeContent> content) {
        post_to_window_thread([guard, content = std::move(content)]() mutable {
            if (!guard)
                return; // the page no longer wants it
            if (!content)
                return guard->fail(QWebEngineUrlRequestJob::UrlNotFound);
            auto type = QByteArray::fromStdString(content->type);
            auto* device = new ContentDevice(std::move(*content));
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
            content->bytes.insert(head == content->bytes.npos ? 0 : head + 6,
                                  "<meta http-equiv=\"Content-Security-Policy\" content=\"" + policy + "\">");
        }
        request.answer(std::move(content));
    };
    return [answer = std::move(answer)](SchemeRequest request) {
        QThreadPool::globalInstance()->start([answer, request = std::move(request)] { answer(request); });
    };
}

void LocalhostInterceptor::interceptRequest(QWebEngineUrlRequestInfo& request)
{
    auto url = request.requestUrl();
    if (url.scheme() != "http" || !url.host().endsWith(".localhost"))
        return;
    auto name = url.host().chopped(10).toStdString();
    if (std::ranges::find(schemes_, name) == schemes_.end())
        return;
    url.setScheme(QString::fromStdString(name));
    url.setHost("localhost");
    url.setPort(-1);
    request.redirect(url);
}

}
