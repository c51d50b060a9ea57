#include <QAccessible>
#include <QBuffer>
#include <QFont>
#include <QGuiApplication>
#include <QLoggingCategory>
#include <QQuickWindow>
#include <QWebEngineSettings>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>
#include <mutex>

#include "WinHtml/engine/WebBrowser.h"

namespace mailer::winhtml {

namespace {

constexpr char kFlagsVariable[] = "QTWEBENGINE_CHROMIUM_FLAGS";
constexpr char kReaderVariable[] = "QTWEBENGINE_ENABLE_LINUX_ACCESSIBILITY";

// The order matters, and all of it must precede the first profile.
void PrepareProcess() {
    QLoggingCategory::setFilterRules("qt.webenginecontext=false"); // Its log line crashes after late loading.
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);  // Otherwise the main window is recreated.
    // A document can switch name prefetching back on; only the resolver rule stops every look-up.
    qputenv(kFlagsVariable, "--disable-gpu --no-proxy-server --host-resolver-rules=\"MAP * ~NOTFOUND\"");
    // Without this, a screen reader finds an empty document.
    if (QAccessible::isActive()) qputenv(kReaderVariable, "1");
    for (const auto& [name, syntax] :
         {std::pair("lsp", QWebEngineUrlScheme::Syntax::Host), {"cid", QWebEngineUrlScheme::Syntax::Path}}) {
        QWebEngineUrlScheme scheme(name);
        scheme.setSyntax(syntax);
        QWebEngineUrlScheme::registerScheme(scheme);
    }
}

class WebEngine final : public BrowserEngine {
public:
    // The session's profile has read the flags. A browser that a link opens must not inherit them.
    WebEngine() { qunsetenv(kFlagsVariable); }

private:
    std::unique_ptr<Browser> CreateBrowser(BrowserEvents& events) override {
        auto browser = CreateWebBrowser(session_, events);
        qunsetenv(kReaderVariable);
        return browser;
    }

    const std::shared_ptr<BrowserSession> session_ = std::make_shared<BrowserSession>();
};

void Reply(QWebEngineUrlRequestJob& job, const char* type, const QByteArray& bytes) {
    auto* buffer = new QBuffer(&job);
    buffer->setData(bytes);
    job.reply(type, buffer);
}

}

DocumentServer::Key DocumentServer::Add(Document document, int message) {
    documents_.emplace(++lastLoad_, std::move(document));
    return {message ? message : lastLoad_, lastLoad_};
}

QUrl DocumentServer::AddressOf(const Key& key) {
    return QUrl(QStringLiteral("lsp://%1%2/%3").arg(key.message).arg(kDomain).arg(key.load));
}

bool DocumentServer::IsPicture(const QUrl& url) {
    return url.host().endsWith(kDomain) && url.path().startsWith("/r/");
}

QString DocumentServer::PicturePrefixOf(const Key& key) {
    return QStringLiteral("lsp://%1%2/r/%3/").arg(key.message).arg(kDomain).arg(key.load);
}

void DocumentServer::requestStarted(QWebEngineUrlRequestJob* job) {
    const QString path = job->requestUrl().path();
    const bool isPicture = path.startsWith("/r/");
    const int keyField = isPicture ? 2 : 1;
    const auto found = documents_.find(path.section(u'/', keyField, keyField).toInt());
    if (found == documents_.end() || job->requestUrl().scheme() != "lsp")
        return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    if (!isPicture) return Reply(*job, "text/html;charset=utf-8", found->second.html);
    const auto picture =
        found->second.events->GetPicture(QByteArray::fromHex(path.section(u'/', 3).toLatin1()).toStdString());
    if (!picture) return job->fail(QWebEngineUrlRequestJob::UrlNotFound);
    // The engine recognises the bitmap formats by their content.
    const QByteArray bytes = QByteArray::fromStdString(*picture);
    Reply(*job, bytes.left(1024).contains("<svg") ? "image/svg+xml" : "image/png", bytes);
}

BrowserSession::BrowserSession() {
    profile.setHttpCacheType(QWebEngineProfile::NoCache);
    for (const char* scheme : {"lsp", "cid"}) profile.installUrlSchemeHandler(scheme, &server);
    using S = QWebEngineSettings;
    for (const auto attribute :
         {S::JavascriptEnabled, S::JavascriptCanOpenWindows, S::PluginsEnabled, S::PdfViewerEnabled,
          S::LocalStorageEnabled, S::LocalContentCanAccessFileUrls, S::LocalContentCanAccessRemoteUrls,
          S::HyperlinkAuditingEnabled, S::DnsPrefetchEnabled, S::WebGLEnabled, S::Accelerated2dCanvasEnabled,
          S::AutoLoadIconsForPage, S::ErrorPageEnabled, S::FocusOnNavigationEnabled,
          S::NavigateOnDropEnabled})
        profile.settings()->setAttribute(attribute, false);
    // Text without a font of its own looks as in the other views.
    profile.settings()->setFontFamily(S::StandardFont, QGuiApplication::font().family());
}

extern "C" [[gnu::visibility("default")]] BrowserEngine* CreateBrowserEngine() {
    static std::once_flag prepared;
    std::call_once(prepared, PrepareProcess);
    return new WebEngine;
}

}
