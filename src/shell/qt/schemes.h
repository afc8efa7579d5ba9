#pragma once

#include <functional>
#include <optional>

#include <QWebEngineUrlRequestInterceptor>
#include <QWebEngineUrlSchemeHandler>

#include "shell/shell.h"

namespace pexlo {

// Where the program's own pages live: pexlo-app://pexlo/index.html
inline constexpr auto page_scheme = "pexlo-app";
inline constexpr auto page_origin = "pexlo-app://pexlo";

// Before the application object exists.
void register_schemes(const Application& application);

// Answers one scheme from the application's handler, from any thread.
class SchemeHandler final : public QWebEngineUrlSchemeHandler {
    Q_OBJECT
public:
    using Run = decltype(Application::run_beside);
    SchemeHandler(std::function<void(SchemeRequest)> handle, Run run)
        : handle_(std::move(handle)), run_(std::move(run))
    {}
    void requestStarted(QWebEngineUrlRequestJob* job) override;

private:
    std::function<void(SchemeRequest)> handle_;
    Run run_;
};

// Serves the program's pages, with the content policy as the first thing in each.
std::function<void(SchemeRequest)> page_handler(const Application& application);

// Leads http://NAME.localhost/… to the scheme NAME.
class LocalhostInterceptor final : public QWebEngineUrlRequestInterceptor {
    Q_OBJECT
public:
    explicit LocalhostInterceptor(std::vector<std::string> schemes) : schemes_(std::move(schemes)) {}
    void interceptRequest(QWebEngineUrlRequestInfo& request) override;

private:
    std::vector<std::string> schemes_;
};

}
