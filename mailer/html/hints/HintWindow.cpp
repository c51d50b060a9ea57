/*
 * Shows an expanded hint page in a small tool tip window that does not take the focus. The
 * constructor wires up the view, loads the page and fits the window to it; placing the window is a
 * separate step. Clicks on links or empty space go through Follow, while a resting pointer starts
 * a timer that ends in OpenLinkUnderPointer. Both parse the link and pass only a valid one to
 * onLink. The wheel and, on pages with a width option, the pointer's position change the zoom and
 * the window size together.
 */
#include "html/hints/HintWindow.h"

#include <QMouseEvent>
#include <QScreen>
#include <QToolButton>
#include <QVBoxLayout>

#include "html/hints/TextNames.h"
#include "store/config/Settings.h"
#include "ui/base/Colors.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"

namespace mailer::html {
namespace {

using Tenths = std::chrono::duration<int, std::deci>;

constexpr int kMinStartZoom = 21, kMaxStartZoom = 999, kFullZoom = 100;
constexpr int kLinkEndWidth = 20, kMinSide = 40, kSetupButtonSide = 22;

// The values of the setting "OpenPart".
enum class OpenPart { Any, Left, Right };

}

TFrmHtmlHint::TFrmHtmlHint(HintPages& pages, HintContent content, const Settings& settings,
                           bool hasSetupButton, QWidget& owner)
    : QFrame(&owner, Qt::ToolTip), content_(std::move(content)), settings_(settings), view_(new TViewerCss) {
    setObjectName("FrmHtmlHint");
    setAttribute(Qt::WA_ShowWithoutActivating);
    QPalette border = palette();
    border.setColor(QPalette::Window, GetThemeColour(ThemeColour::TintedReference, owner.palette()));
    setPalette(border);
    auto* lines = new QVBoxLayout(this);
    // The margin of one pixel lets the window colour set above show as a border.
    lines->setContentsMargins(1, 1, 1, 1);
    lines->setSizeConstraint(QLayout::SetNoConstraint);
    lines->addWidget(view_);

    view_->setFocusPolicy(Qt::NoFocus);
    view_->setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    view_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Lets FitToContent shrink the view to a height of 1 while it measures.
    view_->setMinimumSize(1, 1);
    view_->SetNoSelect(true);
    // Mouse and wheel events of a scroll area arrive at its viewport, so the filter has to sit
    // there.
    view_->viewport()->installEventFilter(this);
    view_->onHotSpotClick = [this](const HotSpot& spot) {
        if (spot.kind == HotSpot::Kind::Link) Follow(spot.href);
        return true;
    };
    view_->onEmptyClick = [this](Qt::MouseButton button) {
        Follow(button == Qt::LeftButton ? Options().leftClick : Options().rightClick);
    };
    dwellTimer_.setSingleShot(true);
    dwellTimer_.callOnTimeout(this, &TFrmHtmlHint::OpenLinkUnderPointer);

    if (hasSetupButton && Options().width <= 0) {
        auto* button = new QToolButton(this);
        button->setObjectName("bprefs");
        button->setAccessibleName(Lng(NamedText::HintSetupButton));
        button->setIcon(Glyph("bprefs", GlyphTone::Grey));
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::NoFocus);
        button->resize(kSetupButtonSide, kSetupButtonSide);
        // The callback is looked up at the click, so it can be set after construction.
        connect(button, &QToolButton::clicked, this, [this] { onSetup(); });
        setupButton_ = button;
    }
    // Here the width option is a zoom in percent: 50 starts the page at half size. It is set
    // before loading, so that FitToContent measures at this zoom.
    if (Options().width >= kMinStartZoom && Options().width <= kMaxStartZoom) view_->SetZoom(Options().width);
    pages.Load(*view_, content_, owner.palette());
    FitToContent();
}

void TFrmHtmlHint::FitToContent() {
    const QSize frame(2, 2), room = screen()->availableSize();
    const auto limit = [](int setting, int most) {
        // A setting of zero or less means no limit but the screen. Others are kept between 40
        // pixels and the screen's size.
        return setting > 0 ? std::clamp(setting, kMinSide, most) : most;
    };
    view_->CompleteLayout();
    // A preferred width of 300 becomes 322 with the setup button, and a maximum of 250 would cut
    // it to 250.
    const int width = std::min(view_->PreferredWidth() + (setupButton_ ? kSetupButtonSide : 1),
                               limit(settings_.Get<"Hints/MaxWidth">(), room.width()));
    view_->resize(width, 1);
    // The height depends on how the text wraps, so the page is laid out again at its final width
    // before it is measured.
    view_->CompleteLayout();
    const int height =
        std::min(view_->DocumentSize().height(), limit(settings_.Get<"Hints/MaxHeight">(), room.height()));
    resize(QSize(width, height) + frame);
}

void TFrmHtmlHint::resizeEvent(QResizeEvent*) {
    if (setupButton_) setupButton_->move(width() - setupButton_->width() - 2, 2);
}

void TFrmHtmlHint::PlaceAt(QPoint topLeft) {
    const QRect area = parentWidget()->screen()->availableGeometry();
    // On an area from 0 to 1920, a window 300 wide asked for at 1800 moves to 1620. The outer max
    // comes last, so a window larger than the area keeps its top left corner visible.
    move(std::max(std::min(topLeft.x(), area.x() + area.width() - width()), area.x()),
         std::max(std::min(topLeft.y(), area.y() + area.height() - height()), area.y()));
}

void TFrmHtmlHint::SetZoom(int percent) {
    if (percent < TViewerCss::kMinZoom || percent > kMaxStartZoom || percent == view_->GetZoom()) return;
    // Needs the old zoom, so it must run before SetZoom: 400 pixels at 50 percent become 800 at
    // 100.
    resize(size() * percent / view_->GetZoom());
    view_->SetZoom(percent);
}

bool TFrmHtmlHint::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::MouseMove)
        PointerMoved(static_cast<QMouseEvent*>(event)->position().toPoint());
    if (event->type() == QEvent::Leave) dwellTimer_.stop();
    // At full zoom the wheel event is left to the view.
    if (event->type() != QEvent::Wheel || view_->GetZoom() == kFullZoom) return false;
    const bool enlarges = static_cast<QWheelEvent*>(event)->angleDelta().y() < 0;
    // Turning the wheel towards the user enlarges: 50 becomes 71, and turning back gives 49, since
    // the division drops the fraction.
    SetZoom(enlarges ? view_->GetZoom() * 10 / 7 : view_->GetZoom() * 7 / 10);
    return true;
}

void TFrmHtmlHint::PointerMoved(QPoint point) {
    pointer_ = point;
    // The zoom follows the pointer's x position between the width option and 100. With a width of
    // 50, x = 30 gives 50, x = 80 gives 80 and x = 200 gives 100.
    if (Options().width > 0) SetZoom(std::min(kFullZoom, std::max(Options().width, point.x())));
    // Each move restarts the timer, so it fires only once the pointer rests. The setting is in
    // tenths of a second, so 5 waits half a second and the longest wait is 10 seconds.
    if (settings_.Get<"Hints/AutoOpenUrl">())
        dwellTimer_.start(Tenths(std::clamp(settings_.Get<"Hints/OpenWaitTime">(), 0, 100)));
}

// A resting pointer opens other pages, and never runs a command.
void TFrmHtmlHint::OpenLinkUnderPointer() {
    const std::optional<HotSpot> spot = view_->HotSpotAt(pointer_);
    const std::optional<HintLink> link = spot ? ParseHintLink(spot->href) : std::nullopt;
    // The timer can still fire after the window was hidden, hence the check for visibility.
    if (!link || !link->Is("HTMLLINK") || !isVisible()) return;
    const auto part = static_cast<OpenPart>(settings_.Get<"Hints/OpenPart">());
    // Only the first 20 pixels of the link count: with its left edge at 100, a pointer at 119
    // opens it and one at 120 does not.
    if (part == OpenPart::Left && pointer_.x() - spot->bounds.left() >= kLinkEndWidth) return;
    if (part == OpenPart::Right && spot->bounds.right() - pointer_.x() >= kLinkEndWidth) return;
    onLink(*link);
}

// A link without marked separators, or an empty command, is ignored.
void TFrmHtmlHint::Follow(std::string_view link) const {
    if (const std::optional<HintLink> parsed = ParseHintLink(link)) onLink(*parsed);
}

}
