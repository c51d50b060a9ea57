#include "WinHtml/engine/WebBrowser.h"

#include <QChildEvent>
#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QRegularExpression>
#include <QStyleHints>
#include <QTimer>
#include <QWebEngineContextMenuRequest>
#include <QWebEngineFindTextResult>
#include <QWebEngineLoadingInfo>
#include <QWebEngineNavigationRequest>
#include <QWebEngineNewWindowRequest>
#include <QWebEnginePage>
#include <QWebEngineScript>
#include <QWebEngineUrlRequestInterceptor>
#include <QWebEngineView>
#include <algorithm>
#include <cmath>
#include <csignal>
#include <ctime>
#include <utility>

namespace mailer::winhtml {

namespace {

// Processor time, so that a busy machine does not make a harmless document fail.
constexpr std::time_t kMaxLoadSeconds = 5;

constexpr char kPolicy[] =
    "<meta http-equiv=\"Content-Security-Policy\" content=\"default-src 'none'; img-src cid: data: lsp: "
    "http: "
    "https:; style-src 'unsafe-inline'; form-action 'none'; base-uri 'none'\">";

constexpr char kTextScript[] = "document.documentElement.innerText";

constexpr char kSelectionScript[] =
    "(() => { const s = getSelection(), d = document.createElement('div');"
    " for (let i = 0; i < s.rangeCount; ++i) d.append(s.getRangeAt(i).cloneContents());"
    " return d.innerHTML; })()";

// Counts the characters of the visible text nodes, from which the text was made.
constexpr char kSelectTextScript[] = R"((() => {
    let before = %1, length = %2, start = null;
    const nodes = document.createTreeWalker(document.documentElement, NodeFilter.SHOW_TEXT);
    while (nodes.nextNode()) {
        const node = nodes.currentNode, range = document.createRange();
        range.selectNodeContents(node);
        if (!range.getClientRects().length || getComputedStyle(node.parentElement).visibility != 'visible')
            continue;
        for (let i = 0; i < node.data.length; ++i) {
            const code = node.data.charCodeAt(i);
            if (code <= 32 || code == 160) continue;
            if (before-- == 0) start = [node, i];
            if (!start || --length > 0) continue;
            const selection = getSelection();
            selection.setBaseAndExtent(start[0], start[1], node, i + 1);
            start[0].parentElement.scrollIntoView({block: 'nearest', inline: 'nearest', behavior: 'instant'});
            const box = selection.getRangeAt(0).getBoundingClientRect();
            const isSeen = box.top >= 0 && box.bottom <= innerHeight && box.left >= 0 && box.right <= innerWidth;
            if (!isSeen)
                scrollBy({left: box.left < 0 || box.right > innerWidth ? box.left - innerWidth / 3 : 0,
                          top: box.top - innerHeight / 3, behavior: 'instant'});
            return;
        }
    }
})())";

// Phones send photos at full size. Newsletters make their columns as wide as the pictures in them.
QByteArray PhotoStyle(const QByteArray& html) {
    // A percentage would make a symbol vanish in a column beside a long text, and shrink a picture of which a
    // box shows only a part. All mail from Macs has "overflow-wrap", which crops nothing.
    const bool hasBoxes = html.contains("flex") || html.contains("grid") || html.contains("table-cell") ||
                          html.contains("overflow:");
    return "<style>:where(img:not([width], [height], [style*=width i], [style*=height i], table img))"
           " {max-width: " +
           QByteArray(hasBoxes ? "calc(100vw - 32px)" : "100%") + "}</style>";
}

// The policy follows the doctype, which would lose its effect otherwise. Nothing else may precede the policy:
// a comment could swallow it.
QByteArray WithPolicy(const std::string& utf8) {
    static const QRegularExpression doctype(R"(\A[ \t\r\n]*(<\?xml[^>]*>[ \t\r\n]*)?<!doctype[^>]*>)",
                                            QRegularExpression::CaseInsensitiveOption);
    QByteArray html = QByteArray::fromStdString(utf8);
    if (html.startsWith("\xEF\xBB\xBF")) html.remove(0, 3);
    return html.insert(doctype.match(QString::fromLatin1(html.left(1024))).capturedLength(),
                       kPolicy + PhotoStyle(html));
}

// Returns an address as the document wrote it, as far as that is known.
QUrl AsWritten(const QUrl& url) {
    if (url.scheme() != "lsp") return url;
    if (!url.host().endsWith(DocumentServer::kDomain))
        return QUrl("https:" + url.toString(QUrl::RemoveScheme | QUrl::FullyEncoded));
    return QUrl(url.toString(QUrl::RemoveScheme | QUrl::RemoveAuthority | QUrl::FullyEncoded).mid(1));
}

// Returns 0 if there is no such process.
std::time_t ProcessorSeconds(qint64 process) {
    clockid_t clock{};
    timespec used{};
    if (process > 0 && ::clock_getcpuclockid(static_cast<pid_t>(process), &clock) == 0)
        ::clock_gettime(clock, &used);
    return used.tv_sec;
}

// Admits the current document, and turns each of its pictures into a request to the document server.
class RequestFilter final : public QWebEngineUrlRequestInterceptor {
public:
    DocumentServer::Key key;

    void interceptRequest(QWebEngineUrlRequestInfo& request) override {
        const QUrl url = request.requestUrl();
        const QString prefix = DocumentServer::PicturePrefixOf(key);
        if (request.resourceType() != QWebEngineUrlRequestInfo::ResourceTypeImage)
            request.block(request.resourceType() != QWebEngineUrlRequestInfo::ResourceTypeMainFrame ||
                          url != DocumentServer::AddressOf(key));
        // A redirected request comes here again, and the next document may have replaced the key by then.
        // Redirecting it a second time crashes the engine.
        else if (DocumentServer::IsPicture(url))
            request.block(!url.toString().startsWith(prefix));
        // The previous document may still be asking. Its pictures would count as those of the next message.
        else if (request.initiator().host() != DocumentServer::AddressOf(key).host())
            request.block(true);
        else if (url.scheme() != "data")
            request.redirect(QUrl(prefix + AsWritten(url).toEncoded().toHex()));
    }
};

class Page final : public QWebEnginePage {
    using QWebEnginePage::QWebEnginePage;
    // The messages quote the mail, which does not belong in a log.
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel, const QString&, int,
                                  const QString&) override {}
    QStringList chooseFiles(FileSelectionMode, const QStringList&, const QStringList&) override { return {}; }
};

class WebView final : public QWebEngineView {
public:
    explicit WebView(BrowserEvents& events) : events_(events) {}

    bool isOverLink = false;
    bool hasPageMoved = false; // since the user has last moved the pointer

    // The engine looks for a link under the pointer when that moves, but often not when the page moves.
    void FindHoveredLink() {
        hasPageMoved = true;
        QWidget* const page = focusProxy();
        if (page && page->underMouse() && QGuiApplication::mouseButtons() == Qt::NoButton)
            MovePointer(*page, page->mapFromGlobal(QCursor::pos()));
    }

private:
    // Over a link, the tooltip shows the target. The sender's title could name another site.
    bool event(QEvent* event) override {
        return (event->type() == QEvent::ToolTip && isOverLink) || QWebEngineView::event(event);
    }

    // The engine's own widget gets the input.
    void childEvent(QChildEvent* event) override {
        if (event->added()) event->child()->installEventFilter(this);
        QWebEngineView::childEvent(event);
    }

    static void MovePointer(QWidget& page, QPointF point) {
        QMouseEvent move(QEvent::MouseMove, point, page.mapToGlobal(point), Qt::NoButton, Qt::NoButton,
                         Qt::NoModifier);
        QCoreApplication::sendEvent(&page, &move);
    }

    // A received message has nothing to paste into. The engine would still ask for each format that the
    // clipboard could have, and wait for its owner every time.
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::KeyPress) {
            const auto* key = static_cast<const QKeyEvent*>(event);
            // The engine would keep this key, which closes an open find bar. Only a list in a form needs it.
            if (key->key() == Qt::Key_Escape && watched == focusProxy()) {
                event->ignore();
                return true;
            }
            if (key->matches(QKeySequence::Paste) ||
                key->keyCombination() == (Qt::CTRL | Qt::SHIFT | Qt::Key_V))
                return true;
        }
        if (event->type() == QEvent::Wheel) hasPageMoved = true;
        if (event->type() == QEvent::MouseMove && event->spontaneous()) hasPageMoved = false;
        // A finger is over a link only while it touches it.
        if (event->type() == QEvent::TouchBegin)
            MovePointer(static_cast<QWidget&>(*watched),
                        static_cast<const QTouchEvent*>(event)->points().front().position());
        if (event->type() == QEvent::TouchEnd) MovePointer(static_cast<QWidget&>(*watched), {-1, -1});
        // The selection is pasted when the button is released.
        const bool isButton = event->type() == QEvent::MouseButtonPress ||
                              event->type() == QEvent::MouseButtonDblClick ||
                              event->type() == QEvent::MouseButtonRelease;
        const auto button = isButton ? static_cast<const QMouseEvent*>(event)->button() : Qt::NoButton;
        if (button == Qt::MiddleButton && !isOverLink) return true;
        // Each further click of a double or triple click would open the link again.
        if (button == Qt::LeftButton && event->type() != QEvent::MouseButtonRelease)
            isRepeatedClick_ = IsRepeated(static_cast<const QMouseEvent&>(*event));
        if (button == Qt::LeftButton && isRepeatedClick_) return true;
        return QWebEngineView::eventFilter(watched, event);
    }

    // Returns whether this click follows another one on the same link. Qt reports the third click of a triple
    // click as a single one.
    bool IsRepeated(const QMouseEvent& press) {
        const QStyleHints& hints = *QGuiApplication::styleHints();
        const Click last = std::exchange(lastClick_, {press.timestamp(), press.position(), isOverLink});
        const QPointF moved = press.position() - last.place;
        return isOverLink && last.isOnLink &&
               press.timestamp() - last.time < static_cast<quint64>(hints.mouseDoubleClickInterval()) &&
               std::max(std::abs(moved.x()), std::abs(moved.y())) <= hints.mouseDoubleClickDistance();
    }

    void contextMenuEvent(QContextMenuEvent* event) override {
        const QWebEngineContextMenuRequest* request = lastContextMenuRequest();
        events_.MenuRequested(event->globalPos(), request ? AsWritten(request->linkUrl()) : QUrl());
    }

    struct Click {
        quint64 time = 0;
        QPointF place;
        bool isOnLink = false;
    };

    BrowserEvents& events_;
    Click lastClick_;
    bool isRepeatedClick_ = false;
};

class TWinWebBrowser final : public Browser {
public:
    TWinWebBrowser(std::shared_ptr<BrowserSession> session, BrowserEvents& events);
    ~TWinWebBrowser() override;

    QWidget& View() override { return view_; }
    void Load(std::string utf8) override;
    void Reload() override;
    bool ScrollBy(double right, double down) override;
    int GetTop() const override {
        return isLoaded_ ? qRound(page_.scrollPosition().y() / view_.zoomFactor()) : wantedTop_;
    }
    void SetTop(int top) override;
    void ZoomBy(double factor) override {
        view_.setZoomFactor(zoom_ = std::clamp(view_.zoomFactor() * factor, 0.25, 5.0));
    }
    QString GetText() const override { return text_; }
    void ReadText(std::function<void(const QString&)> done) override;
    void SelectText(int start, int length) override {
        if (isLoaded_) Run(QString::fromLatin1(kSelectTextScript).arg(start).arg(length));
    }
    QString GetSelectedText() const override { return isLoaded_ ? page_.selectedText() : QString(); }
    QString GetSelectedHtml() const override {
        return GetSelectedText().isEmpty() ? QString() : selectedHtml_;
    }
    void SelectAll() override { page_.triggerAction(QWebEnginePage::SelectAll); }
    void Copy() override { page_.triggerAction(QWebEnginePage::Copy); }
    void Find(const QString& text, bool matchCase, bool backwards, std::function<void(bool)> done) override;

private:
    void Navigate();
    void LoadAgainUnlessLoaded();
    void EndBusyRenderer();
    void OnLoaded();
    void OnNavigation(QWebEngineNavigationRequest& request);
    void Follow(const QUrl& url);
    // `done` is not called once another document has been requested.
    void Run(const QString& script, std::function<void(const QVariant&)> done = {});

    const std::shared_ptr<BrowserSession> session_;
    BrowserEvents& events_;
    QByteArray html_;
    bool isLoaded_ = false, isNavigating_ = false, isStuck_ = false;
    int wantedTop_ = 0;
    double zoom_ = 1;
    QUrl hovered_;
    QString text_, selectedHtml_;
    std::function<void()> waitingFind_;
    std::chrono::seconds patience_{1}; // see LoadAgainUnlessLoaded
    QTimer loadWatch_;
    std::time_t secondsBeforeLoad_ = 0;
    // These are destroyed in reverse order, as the engine requires.
    RequestFilter filter_;
    Page page_;
    WebView view_;
};

TWinWebBrowser::TWinWebBrowser(std::shared_ptr<BrowserSession> session, BrowserEvents& events)
    : session_(std::move(session)), events_(events), page_(&session_->profile), view_(events) {
    page_.setUrlRequestInterceptor(&filter_);
    view_.setPage(&page_);
    view_.setAcceptDrops(false);
    using P = QWebEnginePage;
    QObject::connect(&page_, &P::navigationRequested, &view_,
                     [this](auto& request) { OnNavigation(request); });
    QObject::connect(&page_, &P::newWindowRequested, &view_, [this](QWebEngineNewWindowRequest& request) {
        if (request.isUserInitiated()) Follow(request.requestedUrl());
    });
    QObject::connect(&page_, &P::linkHovered, &view_, [this](const QString& link) {
        if (!link.isEmpty()) hovered_ = QUrl(link);
        view_.isOverLink = !link.isEmpty();
        events_.LinkHovered(AsWritten(QUrl(link)), view_.hasPageMoved);
    });
    // A refused click also reports a failed load, which is no error. The previous document may report late.
    QObject::connect(&page_, &P::loadingChanged, &view_, [this](const QWebEngineLoadingInfo& load) {
        if (load.status() != QWebEngineLoadingInfo::LoadSucceededStatus || isLoaded_) return;
        if (!isNavigating_ &&
            load.url().adjusted(QUrl::RemoveFragment) == DocumentServer::AddressOf(filter_.key))
            OnLoaded();
        else
            LoadAgainUnlessLoaded();
    });
    QObject::connect(&page_, &P::scrollPositionChanged, &view_, [this] {
        isStuck_ = false;
        view_.FindHoveredLink();
    });
    QObject::connect(&page_, &P::selectionChanged, &view_, [this] {
        Run(kSelectionScript, [this](const QVariant& html) { selectedHtml_ = html.toString(); });
        events_.SelectionChanged();
    });
    QObject::connect(&loadWatch_, &QTimer::timeout, &view_, [this] { EndBusyRenderer(); });
    // The receiver may delete this browser, so the engine must have returned first.
    QObject::connect(
        &page_, &P::renderProcessTerminated, &view_,
        [this](P::RenderProcessTerminationStatus status) {
            loadWatch_.stop();
            if (status != P::NormalTerminationStatus) events_.Crashed();
        },
        Qt::QueuedConnection);
}

// The page calls pending callbacks while it is destroyed. Without a key, they do nothing.
TWinWebBrowser::~TWinWebBrowser() {
    page_.disconnect(&view_);
    session_->server.Remove(std::exchange(filter_.key, {}));
}

void TWinWebBrowser::Load(std::string utf8) {
    html_ = WithPolicy(utf8);
    wantedTop_ = 0;
    waitingFind_ = {};
    patience_ = std::chrono::seconds(1);
    filter_.key.message = 0;
    Navigate();
}

void TWinWebBrowser::Reload() {
    wantedTop_ = GetTop();
    Navigate();
}

void TWinWebBrowser::Navigate() {
    if (isLoaded_) zoom_ = view_.zoomFactor();
    isLoaded_ = isStuck_ = false;
    isNavigating_ = true;
    text_.clear();
    session_->server.Remove(filter_.key);
    filter_.key = session_->server.Add({html_, &events_}, filter_.key.message);
    if (!loadWatch_.isActive()) {
        secondsBeforeLoad_ = ProcessorSeconds(page_.renderProcessPid());
        loadWatch_.start(std::chrono::seconds(1));
    }
    page_.load(DocumentServer::AddressOf(filter_.key));
}

// If documents follow each other quickly, the engine sometimes reports only an earlier one, and the last is
// never shown. The waits get longer, so that a slow computer finishes in one of them.
void TWinWebBrowser::LoadAgainUnlessLoaded() {
    QTimer::singleShot(patience_, &view_, [this, key = filter_.key] {
        if (key != filter_.key || isLoaded_) return;
        patience_ *= 2;
        Navigate();
    });
}

// A document can keep the renderer busy for hours, and no later one would be shown meanwhile.
void TWinWebBrowser::EndBusyRenderer() {
    const qint64 renderer = page_.renderProcessPid();
    if (ProcessorSeconds(renderer) - secondsBeforeLoad_ >= kMaxLoadSeconds)
        ::kill(static_cast<pid_t>(renderer), SIGKILL);
}

void TWinWebBrowser::OnNavigation(QWebEngineNavigationRequest& request) {
    const QUrl own = DocumentServer::AddressOf(filter_.key);
    const bool isClick = request.navigationType() == QWebEngineNavigationRequest::LinkClickedNavigation;
    if (request.isMainFrame() && request.url() == own && std::exchange(isNavigating_, false))
        return request.accept();
    request.reject();
    if (!isClick || !request.isMainFrame()) return;
    // A click cancels the load in progress before it can be refused, even a click on the previous document.
    if (!isLoaded_)
        QTimer::singleShot(0, &view_, [this, key = filter_.key] {
            if (key == filter_.key && !isLoaded_) Navigate();
        });
    Follow(request.url());
}

// Only the link that the user was shown can be opened. The page does not report a link again when the pointer
// stays on it across a load, so `hovered_` outlives its document.
void TWinWebBrowser::Follow(const QUrl& url) {
    if (isLoaded_ && url == hovered_ &&
        url.adjusted(QUrl::RemoveFragment) != DocumentServer::AddressOf(filter_.key))
        events_.LinkClicked(AsWritten(url));
}

void TWinWebBrowser::OnLoaded() {
    isLoaded_ = true;
    loadWatch_.stop();
    view_.setZoomFactor(zoom_);
    if (wantedTop_ > 0) SetTop(wantedTop_);
    Run(kTextScript, [this](const QVariant& text) { text_ = text.toString(); });
    if (waitingFind_) std::exchange(waitingFind_, {})();
    view_.FindHoveredLink();
}

void TWinWebBrowser::Run(const QString& script, std::function<void(const QVariant&)> done) {
    page_.runJavaScript(script, QWebEngineScript::ApplicationWorld,
                        [this, key = filter_.key, done = std::move(done)](const QVariant& result) {
                            if (done && key == filter_.key) done(result);
                        });
}

void TWinWebBrowser::SetTop(int top) {
    wantedTop_ = top;
    if (isLoaded_) Run(QStringLiteral("scrollTo({top: %1, behavior: 'instant'})").arg(top));
}

bool TWinWebBrowser::ScrollBy(double right, double down) {
    if (!isLoaded_) return true; // The user has not seen the end yet.
    constexpr int kTolerance = 2;
    const QPointF at = page_.scrollPosition();
    const QSizeF size = page_.contentsSize();
    const bool canMove = down > 0    ? at.y() + view_.height() + kTolerance < size.height() && !isStuck_
                         : right > 0 ? at.x() + view_.width() + kTolerance < size.width()
                                     : (down < 0 ? at.y() : at.x()) > 0;
    if (canMove)
        Run(QStringLiteral("(() => { const y = scrollY;"
                           " scrollBy({left: %1 * innerWidth, top: %2 * innerHeight, behavior: 'instant'});"
                           " return y == scrollY; })()")
                .arg(right)
                .arg(down),
            [this, down](const QVariant& stayed) { isStuck_ = down > 0 && stayed.toBool(); });
    return canMove;
}

void TWinWebBrowser::ReadText(std::function<void(const QString&)> done) {
    if (isLoaded_) return Run(kTextScript, [done](const QVariant& text) { done(text.toString()); });
    waitingFind_ = [=, this] { ReadText(done); };
}

void TWinWebBrowser::Find(const QString& text, bool matchCase, bool backwards,
                          std::function<void(bool)> done) {
    if (!isLoaded_) {
        waitingFind_ = [=, this] { Find(text, matchCase, backwards, done); };
        return;
    }
    QWebEnginePage::FindFlags flags;
    flags.setFlag(QWebEnginePage::FindCaseSensitively, matchCase)
        .setFlag(QWebEnginePage::FindBackward, backwards);
    page_.findText(text, flags, [this, key = filter_.key, done](const QWebEngineFindTextResult& result) {
        if (done && key == filter_.key) done(result.numberOfMatches() > 0);
    });
}

}

std::unique_ptr<Browser> CreateWebBrowser(std::shared_ptr<BrowserSession> session, BrowserEvents& events) {
    return std::make_unique<TWinWebBrowser>(std::move(session), events);
}

}
