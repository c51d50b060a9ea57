#pragma once

#include <QFrame>
#include <QTimer>
#include <functional>

#include "html/hints/HintLink.h"
#include "html/hints/HintPages.h"
#include "html/view/ViewerCss.h"

namespace mailer::html {

// The pop-up of one hint page. It never takes the focus. Its handlers may delete it with deleteLater.
class TFrmHtmlHint final : public QFrame {
public:
    // The window has the size of its content, within the limits of the settings.
    TFrmHtmlHint(HintPages& pages, HintContent content, const Settings& settings, bool hasSetupButton,
                 QWidget& owner);

    const templates::HintOptions& Options() const { return content_.options; }
    TViewerCss& View() const { return *view_; }
    // Moves the window there, or as near as the screen allows.
    void PlaceAt(QPoint topLeft);

    std::function<void(const HintLink&)> onLink;
    std::function<void()> onSetup;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void FitToContent();
    void SetZoom(int percent);
    void PointerMoved(QPoint point);
    void OpenLinkUnderPointer();
    void Follow(std::string_view link) const;

    const HintContent content_;
    const Settings& settings_;
    TViewerCss* const view_;
    QWidget* setupButton_ = nullptr;
    QPoint pointer_; // in the view
    QTimer dwellTimer_;
};

}
