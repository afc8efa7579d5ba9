#include "shell/qt/page.h"

#include <vector>

#include <QSslCertificate>
#include <QWebEngineCertificateError>
#include <QWebEngineNewWindowRequest>

#include "crypto/certificates.h"
#include "shell/qt/qt_text.h"
#include "shell/qt/schemes.h"

namespace pexlo {

namespace {

// The service may stand behind an authority of its own. Its certificate must then be right in every other
// way. Qt would first read all of the system's authorities, for a tenth of a second in which no window moves.
bool is_trusted(const QWebEngineCertificateError& error, const WindowContext& context)
{
    if (context.trusted_host.empty() || error.url().host() != qt_text(context.trusted_host) ||
        error.type() != QWebEngineCertificateError::CertificateAuthorityInvalid)
        return false;
    std::vector<std::string> chain;
    for (const auto& certificate : error.certificateChain())
        chain.push_back(certificate.toDer().toStdString());
    return crypto::vouches_for(context.trusted_authority, chain, context.trusted_host);
}

}

bool is_own_page(const QUrl& url)
{
    return url.scheme() == page_scheme && url.host() == "pexlo" && url.port() == -1;
}

Page::Page(const WindowContext& context, std::function<bool(std::string_view)> may_navigate,
           QWebEngineProfile* profile, QObject* parent)
    : QWebEnginePage(profile, parent), context_(context), may_navigate_(std::move(may_navigate))
{
    connect(this, &QWebEnginePage::featurePermissionRequested, this,
            [this](const QUrl& origin, Feature feature) {
                bool captures = feature == MediaAudioCapture || feature == MediaVideoCapture ||
                                feature == MediaAudioVideoCapture;
                setFeaturePermission(origin, feature,
                                     captures && is_own_page(origin) ? PermissionGrantedByUser
                                                                     : PermissionDeniedByUser);
            });
    // Ahead of any asking: until then the engine names no microphone, speaker or camera to choose from.
    connect(this, &QWebEnginePage::urlChanged, this, [this](const QUrl& url) {
        if (is_own_page(url))
            setFeaturePermission(url, MediaAudioVideoCapture, PermissionGrantedByUser);
    });
    // Any frame of somebody else's page may ask for a window, at any time.
    connect(this, &QWebEnginePage::newWindowRequested, this, [this](QWebEngineNewWindowRequest& request) {
        if (request.isUserInitiated() || is_own_page(url()))
            open_outside(request.requestedUrl());
    });
    connect(this, &QWebEnginePage::certificateError, this, [this](QWebEngineCertificateError error) {
        if (is_trusted(error, context_))
            error.acceptCertificate();
        else
            error.rejectCertificate();
    });
}

bool Page::acceptNavigationRequest(const QUrl& url, NavigationType, bool main_frame)
{
    if (may_navigate_)
        return may_navigate_(url.toEncoded().toStdString());
    if (!main_frame || is_own_page(url))
        return true;
    open_outside(url);
    return false;
}

// What other people's pages say may hold addresses with sign-in codes: it does not reach the system's log.
void Page::javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message, int line,
                                    const QString& source)
{
    if (is_own_page(url()))
        QWebEnginePage::javaScriptConsoleMessage(level, message, line, source);
}

void Page::open_outside(const QUrl& url)
{
    if (context_.open_outside)
        context_.open_outside(url.toEncoded().toStdString());
}

}
