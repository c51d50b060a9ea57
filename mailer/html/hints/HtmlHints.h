#pragma once

#include <QObject>
#include <QPointer>
#include <QTimer>
#include <functional>
#include <map>

#include "html/hints/HintWindow.h"

namespace mailer::html {

// Supplies the hint pages of one control. Points are in the control's coordinates.
struct THelpControler {
    using Receiver = std::function<void(std::optional<HintContent>)>;

    // Returns a number for the thing at the point, or 0 if it has no hint. It must be quick.
    std::function<std::uint64_t(QPoint)> getHintId;
    // Gives the page to the receiver, at once or later on the main thread.
    std::function<void(QPoint, Receiver)> getHintContent;
    // Returns false to pass the link on to the general commands. May be unset.
    std::function<bool(const HintLink&)> executeLink = {};
};

// Decides when hint pages are shown and hidden, following the settings of the section "Hints". It acts only
// on events, and its timers run only while a hint is due or visible. Find it through Services::interfaces.
// Main thread only.
class HtmlHints final : public QObject {
public:
    // The values of the setting "Display Type".
    enum class Mode { Disabled, NearPointer, InCorner, OnRequest, Small };

    HtmlHints(HintPages& pages, const Settings& settings);
    ~HtmlHints() override;

    HintPages& Pages() const { return pages_; }

    // The controller serves until the control or this object is destroyed.
    void Attach(QWidget& control, THelpControler controller);

    // Carries the link out from the event loop, after hiding the hint. `control` owns any dialog.
    void ExecuteLink(const HintLink& link, QWidget& control);
    // Returns null while no hint is shown.
    TFrmHtmlHint* Window() const { return window_; }
    void HideHint();

    // The commands that every page may use, the page that an "HTMLLINK" names, and the setup button.
    std::function<void(const HintLink&, QWidget* owner)> runCommand;
    std::function<void(const HintLink&, THelpControler::Receiver)> getLinkedPage;
    std::function<void(QWidget* owner)> openPreferences;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    // Sees the input of all windows while a hint is due or visible.
    struct InputWatcher final : QObject {
        explicit InputWatcher(HtmlHints& itsHints) : hints(itsHints) {}
        bool eventFilter(QObject* watched, QEvent* event) override {
            return hints.WatchInput(*watched, *event);
        }
        HtmlHints& hints;
    };

    Mode GetMode() const;
    bool FollowsPointer() const;
    void Hover(QWidget& control, QPoint point);
    void RequestContent();
    THelpControler::Receiver MakeReceiver(QWidget& control, std::optional<QPoint> place);
    void Show(HintContent content, QWidget& control, std::optional<QPoint> place);
    QPoint PlaceFor(const TFrmHtmlHint& window, const QWidget& control) const;
    void CloseWindow();
    bool WatchInput(QObject& watched, QEvent& event);
    void PointerMoved(QPoint global);
    void Pin();
    void Dismiss();
    void StartHideTimer();

    HintPages& pages_;
    const Settings& settings_;
    std::map<const QObject*, THelpControler> controllers_;
    InputWatcher watcher_{*this};
    QTimer showTimer_, hideTimer_;

    // What the pointer is on. After Esc or a click, it gets no hint until the pointer has left it.
    QPointer<QWidget> control_;
    std::uint64_t id_ = 0;
    bool isDismissed_ = false;
    QPoint pointer_, restPoint_, gestureStart_; // on the screen
    int requests_ = 0;                          // counted, so that a late answer is dropped

    QPointer<TFrmHtmlHint> window_;
    bool isPinned_ = false, isCtrlAlone_ = false;
};

}
