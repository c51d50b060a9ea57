#include "html/view/DtdScreen.h"

#include <QElapsedTimer>
#include <QLabel>
#include <QPaintEvent>
#include <QPainter>
#include <QScopedValueRollback>
#include <QScrollBar>

#include "core/Texts.h"
#include "core/platform/DestroyInBackground.h"
#include "html/layout/CssDriver.h"
#include "html/layout/HitTest.h"
#include "html/view/DocumentPainter.h"
#include "html/view/FontManager.h"
#include "html/view/FormControls.h"
#include "html/view/ImageManager.h"
#include "html/view/QtValues.h"
#include "html/view/TextNames.h"
#include "ui/base/OutsideText.h"
#include "ui/base/QuietScrollBar.h"

namespace mailer::html {
namespace {

using namespace std::chrono_literals;

// If a layout takes longer, the next one waits for the end of a resize.
constexpr int kSlowLayoutMilliseconds = 30;
constexpr auto kResizeDelay = 250ms;
constexpr auto kPicturesDelay = 200ms;
constexpr int kLineStep = 20;
constexpr int kPageOverlap = 15;

}

TDtdScreen::TDtdScreen(bool isForPrint, QWidget* parent)
    : QAbstractScrollArea(parent),
      isForPrint_(isForPrint),
      fonts_(std::make_unique<TDtdFontManager>()),
      images_(std::make_unique<TDtdImageManager>(isForPrint)),
      controls_(std::make_unique<FormControls>(*viewport(), formEvents)),
      driver_(std::make_unique<TCssDriver>(Host())),
      notice_(MakeLiteralLabel({}, this)) {
    setFrameShape(QFrame::NoFrame);
    setVerticalScrollBar(new QuietScrollBar(Qt::Vertical));
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    viewport()->setMouseTracking(true);
    for (QScrollBar* bar : {horizontalScrollBar(), verticalScrollBar()}) bar->setSingleStep(kLineStep);

    notice_->setObjectName(QStringLiteral("notice"));
    notice_->setWordWrap(true);
    notice_->setMargin(6);
    notice_->setAutoFillBackground(true);
    notice_->setBackgroundRole(QPalette::ToolTipBase);
    notice_->setForegroundRole(QPalette::ToolTipText);
    notice_->hide();

    layoutTimer_.setSingleShot(true);
    picturesTimer_.setSingleShot(true);
    connect(&layoutTimer_, &QTimer::timeout, this, &TDtdScreen::Relayout);
    connect(&picturesTimer_, &QTimer::timeout, this, [this] {
        if (isBusy_) return PicturesArrived();
        images_->ForgetMissing();
        driver_->InvalidateSizes();
        Relayout();
    });
    connect(&images_->Decoder(), &TImageDecoder::PictureReady, this, [this](const TImageAbstract* picture) {
        viewport()->update();
        // A broken picture loses the space that its header asked for.
        if (!picture->IsBroken()) return;
        driver_->InvalidateSizes();
        layoutTimer_.start(0);
    });
}

TDtdScreen::~TDtdScreen() = default;

void TDtdScreen::PicturesArrived() {
    if (!picturesTimer_.isActive()) picturesTimer_.start(kPicturesDelay);
}

void TDtdScreen::SetZoom(int percent) {
    if (percent == zoom_ || percent < kMinZoom || percent > kMaxZoom) return;
    zoom_ = percent;
    Relayout();
}

int TDtdScreen::GetTextUpPos() const { return pendingTop_.value_or(verticalScrollBar()->value()); }

void TDtdScreen::SetTextUpPos(int y) {
    if (isLoading_) pendingTop_ = y;
    verticalScrollBar()->setValue(y);
}

QSize TDtdScreen::DocumentSize() const {
    const auto scaled = [&](int length) {
        return static_cast<int>(std::min<double>(std::ceil(length * Scale()), INT_MAX));
    };
    return {scaled(Document().size.width), scaled(Document().size.height)};
}

int TDtdScreen::PreferredWidth() {
    if (isBusy_) return viewport()->width();
    isBusy_ = true;
    const int width = driver_->PreferredWidth();
    isBusy_ = false;
    Relayout();
    return static_cast<int>(std::ceil(width * Scale()));
}

const FormatDocument& TDtdScreen::Document() const { return driver_->Document(); }

std::string TDtdScreen::Notice() const {
    std::vector<std::string> sentences;
    if (loss_ == Loss::ShownAsText) {
        sentences.push_back(GetLng(NamedText::HtmlShownAsText));
    } else if (Document().isSimplified) {
        sentences.push_back(GetLng(NamedText::HtmlSimplified));
    }
    if (loss_ == Loss::TextMissing) sentences.push_back(GetLng(NamedText::HtmlTextMissing));
    if (images_->HasOversizedPicture()) sentences.push_back(GetLng(NamedText::HtmlPictureTooLarge));
    return Join(sentences, " ");
}

void TDtdScreen::ClearScreen(const QString& defaultFamily, const QColor& pageColor) {
    platform::DestroyInBackground(std::exchange(driver_, std::make_unique<TCssDriver>(Host())));
    // Removing the controls moves the focus, so nothing may refer to them any more.
    DocumentCleared();
    controls_->Clear();
    images_->ResetSources();
    fonts_->StartDocument(defaultFamily);
    picturesTimer_.stop();
    pageColor_ = pageColor;
    loss_ = Loss::None;
    isLayoutSlow_ = false;
    UpdateScrollBars();
    viewport()->update();
}

void TDtdScreen::SetDriver(std::unique_ptr<TCssDriver> driver) { driver_ = std::move(driver); }

void TDtdScreen::SetLoading(bool isLoading) {
    isLoading_ = isLoading;
    if (const auto top = std::exchange(pendingTop_, std::nullopt); top && !isLoading) SetTextUpPos(*top);
}

void TDtdScreen::LayOut(Size window) {
    const QScopedValueRollback busy(isBusy_, true);
    QElapsedTimer clock;
    clock.start();
    driver_->Layout(window);
    laidOutFor_ = window;
    isLayoutSlow_ = clock.elapsed() > kSlowLayoutMilliseconds;
}

void TDtdScreen::Relayout() {
    if (isForPrint_) return;
    if (isBusy_) return layoutTimer_.start(kResizeDelay);
    const int top = verticalScrollBar()->value();
    const TFormatLine* topLine = top > 0 ? LineNear(Document(), {0, top}) : nullptr;
    const int topPosition = topLine ? topLine->range.start : 0;
    const int topOffset = topLine ? top - topLine->Bounds().y : 0;

    const Rect visible = VisibleRect();
    layoutTimer_.stop();
    LayOut({visible.width, visible.height});
    {
        // The bars and the notice can resize the viewport, which must not start another layout in here.
        const QScopedValueRollback busy(isBusy_, true);
        UpdateNotice();
        UpdateScrollBars();
    }
    if (topLine) verticalScrollBar()->setValue(CaretRect(Document(), topPosition).y + topOffset);
    RepositionControls();
    LayoutChanged();
    viewport()->update();
}

PaintJob TDtdScreen::MakePaintJob() const {
    return {.document = Document(), .images = *images_, .pageColor = pageColor_};
}

Rect TDtdScreen::VisibleRect() const {
    // Qt resizes the viewport of a hidden widget only when it is shown.
    const QSize size = isVisible() ? viewport()->size() : maximumViewportSize();
    return {horizontalScrollBar()->value(), verticalScrollBar()->value(),
            std::max(0, size.width()) * 100 / zoom_, std::max(0, size.height()) * 100 / zoom_};
}

Point TDtdScreen::ToDocument(QPoint inViewport) const {
    return {horizontalScrollBar()->value() + static_cast<int>(std::floor(inViewport.x() / Scale())),
            verticalScrollBar()->value() + static_cast<int>(std::floor(inViewport.y() / Scale()))};
}

QRect TDtdScreen::ToViewport(const Rect& rect) const {
    const auto scaled = [&](int value) {
        return qRound(std::clamp<double>(value * Scale(), -kMaxWidth, kMaxWidth));
    };
    return {scaled(rect.x - horizontalScrollBar()->value()), scaled(rect.y - verticalScrollBar()->value()),
            scaled(rect.width), scaled(rect.height)};
}

void TDtdScreen::ScrollIntoView(const Rect& rect, int margin) {
    const auto reveal = [margin](QScrollBar& bar, int first, int end, int visible) {
        if (first < bar.value()) {
            bar.setValue(first - margin);
        } else if (end > bar.value() + visible) {
            bar.setValue(std::min(first, end + margin - visible));
        }
    };
    const Rect visible = VisibleRect();
    reveal(*horizontalScrollBar(), rect.x, rect.Right(), visible.width);
    reveal(*verticalScrollBar(), rect.y, rect.Bottom(), visible.height);
}

void TDtdScreen::UpdateScrollBars() {
    const auto update = [](QScrollBar& bar, int content, int visible) {
        bar.setRange(0, std::max(0, content - visible));
        bar.setPageStep(std::max(1, visible - kPageOverlap));
    };
    const Rect visible = VisibleRect();
    // While a layout for a new width is still to come, the old width must not bring up a scroll bar.
    const bool overflows = Document().size.width > laidOutFor_.width;
    update(*horizontalScrollBar(), overflows ? Document().size.width : 0, visible.width);
    update(*verticalScrollBar(), Document().size.height, visible.height);
}

void TDtdScreen::UpdateNotice() {
    notice_->setText(ToQString(Notice()));
    const QRect inside = contentsRect();
    const int width = isVisible() ? viewport()->width() : inside.width();
    const int height = notice_->text().isEmpty() ? 0 : notice_->heightForWidth(width);
    notice_->setGeometry(isVisible() ? viewport()->x() : inside.x(), inside.y(), width, height);
    notice_->setVisible(height > 0);
    if (height != viewportMargins().top()) setViewportMargins(0, height, 0, 0);
}

void TDtdScreen::RepositionControls() {
    if (isBusy_) return;
    for (const TFormatInline* item : Document().controls) {
        for (const Rect& rect : RunRects(Document(), item->range))
            controls_->Place(item->control, ToViewport(rect), Scale());
    }
}

void TDtdScreen::paintEvent(QPaintEvent* event) {
    QPainter painter(viewport());
    if (isBusy_) return painter.fillRect(event->rect(), pageColor_);
    PaintJob job = MakePaintJob();
    const Point first = ToDocument(event->rect().topLeft()), last = ToDocument(event->rect().bottomRight());
    job.origin = ToDocument({});
    job.area = {first.x - 1, first.y - 1, last.x - first.x + 8, last.y - first.y + 8};
    Decorate(job);
    painter.scale(Scale(), Scale());
    PaintDocument(painter, job);
}

void TDtdScreen::resizeEvent(QResizeEvent*) {
    if (isBusy_) return layoutTimer_.start(isLayoutSlow_ ? kResizeDelay : 0ms);
    const Rect visible = VisibleRect();
    if (laidOutFor_ == Size{visible.width, visible.height}) return UpdateScrollBars();
    if (!isLayoutSlow_) return Relayout();
    UpdateScrollBars();
    layoutTimer_.start(kResizeDelay);
}

void TDtdScreen::wheelEvent(QWheelEvent* event) {
    if (event->modifiers() != Qt::ControlModifier) return QAbstractScrollArea::wheelEvent(event);
    wheelRest_ += event->angleDelta().y();
    if (std::abs(wheelRest_) >= QWheelEvent::DefaultDeltasPerStep) ZoomStep(std::exchange(wheelRest_, 0) > 0);
}

void TDtdScreen::scrollContentsBy(int, int) {
    RepositionControls();
    viewport()->update();
}

const TDtdFont& TDtdScreen::GetFont(const TTextStyleInfo& style) { return fonts_->GetFont(style); }

std::optional<Size> TDtdScreen::PictureSize(std::string_view source) {
    const TImageAbstract* picture = images_->GetPicture(source, imageHandler_);
    if (!picture) return std::nullopt;
    return Size{picture->Size().width(), picture->Size().height()};
}

std::optional<LayoutHost::Control> TDtdScreen::CreateControl(const TCssTag& element, const TCssTag* form) {
    return controls_->Create(element, form);
}

}
