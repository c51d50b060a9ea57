/*
 * Shows the messages that pass a filter as a row of boxes that can scroll like a ticker tape.
 * Changes in the holder are gathered for a moment, then Refilter rebuilds shown_, sets the
 * visibility and starts or stops the scrolling. first_ and offset_ say which box is at the left
 * edge and how far it has moved out; painting, scrolling and hit testing all walk on from there
 * with After and WidthOf. Settings come in through FollowSettings, which ends in Refilter when the
 * mode, filter or look has changed.
 */
#include "msglist/ticker/MessageTicker.h"

#include <QActionGroup>
#include <QDockWidget>
#include <QMainWindow>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "msglist/list/MessageListFrame.h"
#include "msglist/list/MessageLists.h"
#include "msglist/ticker/TextNames.h"
#include "msglist/ticker/TickerDialogs.h"
#include "store/config/Settings.h"
#include "ui/base/Colors.h"
#include "ui/base/Counts.h"
#include "ui/base/Desktop.h"
#include "ui/base/InterfaceLanguage.h"
#include "ui/base/Lng.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Preferences.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/FontDialog.h"

namespace mailer::msglist {
namespace {

using namespace std::chrono_literals;
namespace O = TickerOption;

constexpr int kMinOpacity = 48, kOpaque = 255;
constexpr auto kChangeDelay = 200ms;
constexpr auto kScrollingTime = 1min;
// The value of "PerformAction" that shows a message in the main window.
constexpr int kShowInMainWindow = 1;

// The base is the default font at 90 percent, so 10 points become 9, and the stored choice is
// applied to that.
QFont TickerFont(const Settings& settings) {
    QFont small;
    small.setPointSizeF(small.pointSizeF() * 0.9);
    return FontChoice{QString::fromStdString(settings.Get<"Ticker/Font">()),
                      settings.Get<"Ticker/Font size">(),
                      static_cast<std::uint8_t>(settings.Get<"Ticker/Font style">())}
        .AppliedTo(small);
}

}

TMessageTicker::TMessageTicker(MessageLists& lists)
    : QWidget(nullptr, WindowsMayChoosePlace()
                           ? Qt::Tool | Qt::FramelessWindowHint | Qt::WindowDoesNotAcceptFocus
                           : Qt::WindowFlags()),
      lists_(lists),
      services_(lists.GetServices()),
      holder_(lists.Holders().AcquireHolder(HolderKind::Ticker, {})) {
    setObjectName("MessageTicker");
    setWindowTitle(Lng(NamedText::TickerCaption));
    setAttribute(Qt::WA_ShowWithoutActivating);
    setAttribute(Qt::WA_OpaquePaintEvent);
    // This must precede FollowSettings, which uses placement_ to tell whether the ticker is a
    // window of its own or sits in the strip.
    if (WindowsMayChoosePlace())
        placement_ = std::make_unique<TickerPlacement>(*this, services_.settings, services_.window.Widget());
    else
        PutIntoMainWindow();
    // The tape moves one pixel per tick, so the inaccuracy a coarse timer may have would show as
    // uneven motion.
    scrollTimer_.setTimerType(Qt::PreciseTimer);
    scrollTimer_.callOnTimeout(this, &TMessageTicker::ScrollStep);
    restTimer_.setSingleShot(true);
    restTimer_.callOnTimeout(this, &TMessageTicker::UpdateScrolling);
    for (QTimer* timer : {&changeTimer_, &ageTimer_}) {
        timer->setSingleShot(true);
        timer->callOnTimeout(this, &TMessageTicker::Refilter);
    }
    FollowSettings();
    settingsWatcher_ = services_.settingsChanged.Watch([this] { FollowSettings(); });
}

TMessageTicker::~TMessageTicker() {
    holder_->RemoveListener(*this);
    // The strip owns this widget as its content, so it has to be detached first; otherwise
    // deleting the strip would delete the ticker a second time.
    setParent(nullptr);
    delete strip_;
}

void TMessageTicker::PutIntoMainWindow() {
    auto* main = qobject_cast<QMainWindow*>(&services_.window.Widget());
    if (!main) return;
    strip_ = new QDockWidget(main);
    strip_->setObjectName("TickerStrip");
    strip_->setFeatures(QDockWidget::NoDockWidgetFeatures);
    // An empty widget in place of the title bar keeps the strip from showing one.
    strip_->setTitleBarWidget(new QWidget);
    strip_->setWidget(this);
    // Refilter decides when the strip appears.
    strip_->hide();
    main->addDockWidget(Qt::BottomDockWidgetArea, strip_);
    setCursor(Qt::PointingHandCursor);
}

void TMessageTicker::FollowSettings() {
    const Settings& settings = services_.settings;
    const int stored = settings.Get<"Ticker/ShowMode">();
    // Any stored value other than 0 and 1 counts as Automatic.
    const auto mode = stored == 0   ? TickerMode::Never
                      : stored == 1 ? TickerMode::Always
                                    : TickerMode::Automatic;
    const TickerFilter filter = TickerFilter::FromSettings(settings);
    const QColor colour = ColorOfStored(settings.Get<"Ticker/Color">());
    const TickerLook look{TickerFont(settings),
                          colour.isValid() ? colour : ColorOfStored(kSetting<"Ticker/Color">.defaultValue),
                          (filter.options & O::Thin) != 0};
    const int opacity = settings.Get<"Ticker/Opacity">();
    // Values below 48 or from 255 up give an opaque window, so a bad setting cannot make the
    // ticker vanish. A value of 128 gives about 0.5.
    setWindowOpacity(opacity >= kMinOpacity && opacity < kOpaque ? static_cast<qreal>(opacity) / kOpaque : 1);
    // Dates look as in the message lists.
    TDataContainer dateSettings = settings.Copy();
    dateSettings.Set(kSetting<"DTDontShowTime">, true);
    // The date format is not part of the comparison below, so it is renewed on every call, and the
    // cached boxes go because their dates may be out of date.
    days_.emplace(dateSettings, InterfaceLanguage());
    boxes_.clear();
    if (mode == mode_ && filter == filter_ && look == look_) return update();

    // The listener is added only on leaving Never, so switching between Always and Automatic does
    // not register it twice.
    if (mode_ == TickerMode::Never && mode != TickerMode::Never) holder_->AddListener(*this);
    if (mode == TickerMode::Never) holder_->RemoveListener(*this);
    mode_ = mode;
    filter_ = filter;
    look_ = look;
    boxSize_ = look.BoxSize();
    // With one pixel per tick, 25 ms gives 40 pixels a second, 50 ms gives 20 and 75 ms about 13.
    // Faster wins if both bits are set.
    scrollTimer_.setInterval(filter.options & O::Faster ? 25ms : filter.options & O::Slower ? 75ms : 50ms);
    if (placement_) {
        // Changing a window flag hides the window; the Refilter at the end shows it again where
        // needed.
        setWindowFlag(Qt::WindowStaysOnTopHint, filter.options & O::OnTop);
        placement_->SetBoxSize(boxSize_);
    } else {
        setFixedHeight(boxSize_.height());
    }
    Refilter();
}

void TMessageTicker::MessagesChanged(TMsgListHolder&, const ListChange& change) {
    for (const MessageKey key : change.changed) boxes_.erase(key);
    arrived_.insert(arrived_.end(), change.added.begin(), change.added.end());
    // A running timer is not restarted, so a steady stream of changes cannot put off the refresh
    // beyond 200 ms.
    if (!changeTimer_.isActive()) changeTimer_.start(kChangeDelay);
}

void TMessageTicker::ListReloaded(TMsgListHolder& holder) {
    boxes_.clear();
    // The empty change adds no arrivals and only starts the delayed Refilter.
    MessagesChanged(holder, {});
}

void TMessageTicker::SetPreview(bool on) {
    const bool changes = std::exchange(isPreview_, on) != on;
    if (placement_) placement_->SetPreview(on);
    if (changes) Refilter();
}

// Rebuilds shown_ from the holder and brings everything that depends on it up to date. The keys
// are taken in the order of GetEntries and not sorted here, while the binary searches in this
// method and in After need them ascending.
void TMessageTicker::Refilter() {
    const TickerFilter::Time now = services_.clock.NowSeconds();
    std::optional<TickerFilter::Time> nextChange;
    shown_.clear();
    if (mode_ != TickerMode::Never) {
        for (const auto& message : holder_->GetEntries()) {
            if (filter_.Passes(*message, now)) shown_.push_back(message->Key());
            if (const auto change = filter_.NextChange(*message, now))
                nextChange = std::min(*change, nextChange.value_or(*change));
        }
    }
    // The timer is set for the earliest moment at which a message starts or stops passing. A
    // change three days off is approached in steps of at most 24 hours, each of which works it out
    // anew.
    nextChange ? ageTimer_.start(std::min<std::chrono::seconds>(*nextChange - now, 24h)) : ageTimer_.stop();
    // If the box at the left edge is gone, the next higher key takes its place: with 7 gone from
    // 3, 7, 9 the tape goes on at 9. With no higher key it goes on at the header.
    if (shown_.empty() || (first_ != kHeader && !std::ranges::binary_search(shown_, first_))) {
        first_ = After(first_);
        offset_ = 0;
    }
    // paintEvent also draws this text as the header.
    setAccessibleDescription(shown_.size() == 1 ? Lng(NamedText::TickerOneMessage)
                                                : Lng(Text::NewMessages, CountText(std::ssize(shown_))));
    (strip_ ? *strip_ : static_cast<QWidget&>(*this))
        .setVisible(mode_ == TickerMode::Always || !shown_.empty() ||
                    (isPreview_ && mode_ != TickerMode::Never));
    // arrived_ is emptied even if none of its messages pass, so only new mail that is shown right
    // now sets off the scrolling. This has to follow setVisible, as UpdateScrolling checks
    // isVisible.
    const bool hasNew = std::ranges::any_of(std::exchange(arrived_, {}), [this](MessageKey key) {
        return std::ranges::binary_search(shown_, key);
    });
    hasNew ? ScrollForAWhile() : UpdateScrolling();
    update();
}

void TMessageTicker::ScrollForAWhile() {
    restTimer_.start(kScrollingTime);
    UpdateScrolling();
}

// Scrolling needs a visible ticker, messages and a running restTimer_. Otherwise the tape stops
// and goes back to the first message, past the header. Under the pointer it stays where it stopped
// until leaveEvent calls this again.
void TMessageTicker::UpdateScrolling() {
    if (isVisible() && !shown_.empty() && restTimer_.isActive()) {
        if (!scrollTimer_.isActive()) scrollTimer_.start();
        return;
    }
    scrollTimer_.stop();
    if (underMouse()) return; // The user may be reading.
    first_ = After(kHeader);
    offset_ = 0;
    update();
}

// The order is a ring: with 3 and 7 shown, it runs from the header to 3, to 7 and back to the
// header. The key itself need not be in shown_.
MessageKey TMessageTicker::After(MessageKey key) const {
    const auto next = std::ranges::upper_bound(shown_, key);
    return next == shown_.end() ? kHeader : *next;
}

// Each box is followed by a gap of one pixel.
int TMessageTicker::WidthOf(MessageKey key) const {
    return (key == kHeader ? width() : boxSize_.width()) + 1;
}

void TMessageTicker::ScrollStep() {
    // With a box 200 pixels wide, offset_ runs from 0 to 200, the last pixel being the gap, before
    // the next box takes the edge.
    if (++offset_ >= WidthOf(first_)) {
        first_ = After(first_);
        offset_ = 0;
    }
    update();
}

QPixmap TMessageTicker::DrawBox(MessageKey key) {
    const Ref<TMailMessage> message = lists_.MainFrame().ReadMessage(IdOf(key));
    if (!message) return {}; // Its disk may be back the next time.
    return look_.DrawBox(TTickMsg::From(*message, services_.clock.NowSeconds(), *days_), devicePixelRatioF());
}

// Walks the ring from the left edge until the window is full. As the header is as wide as the
// window, no message comes into view twice in one pass. boxes_ is then replaced by what was in
// view, which bounds the cache; a box that comes back later is drawn anew.
void TMessageTicker::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), Qt::black);
    std::map<MessageKey, QPixmap> inView;
    MessageKey key = first_;
    for (int x = -offset_; x < width(); x += WidthOf(key), key = After(key)) {
        if (key == kHeader) {
            look_.DrawHeader(painter, rect().translated(x, 0), accessibleDescription());
            continue;
        }
        const auto drawn = boxes_.find(key);
        QPixmap& box = inView[key];
        if (drawn != boxes_.end()) box = drawn->second;
        // A box that could not be drawn is kept as a null pixmap and tried again at each paint,
        // with an empty box in its place meanwhile.
        if (box.isNull()) box = DrawBox(key);
        painter.drawPixmap(x, 0, box.isNull() ? look_.DrawBox({}, devicePixelRatioF()) : box);
    }
    boxes_ = std::move(inView);
}

void TMessageTicker::ActivateAt(int x) {
    // Without messages After would return the header forever, and the loop below would not end.
    if (shown_.empty()) return;
    MessageKey key = first_;
    // right is the right end of the box under key. With boxes of 200 pixels, offset_ 50 and x 160,
    // it starts at 151, which is passed, and the next box ends at 352 and is the hit. A header is
    // skipped in favour of the message after it.
    for (int right = WidthOf(key) - offset_; right <= x || key == kHeader; right += WidthOf(key))
        key = After(key);
    if (services_.settings.Get<"Ticker/PerformAction">() == kShowInMainWindow)
        return lists_.ShowMessage(IdOf(key));
    lists_.OpenListWindowForHolder(
        lists_.Holders().AcquireHolder(HolderKind::TickerList, {.messages = shown_}), IdOf(key));
}

void TMessageTicker::mouseDoubleClickEvent(QMouseEvent* event) {
    if (event->button() == Qt::LeftButton) ActivateAt(event->position().toPoint().x());
}

// popup() returns at once, so the handlers run after this method has ended. They therefore hold
// copies or references to objects that outlive it, and the menu deletes itself on closing.
void TMessageTicker::contextMenuEvent(QContextMenuEvent* event) {
    Settings& settings = services_.settings;
    auto* menu = new QMenu(this);
    menu->setObjectName("PopupMenu1");
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto add = [this](QMenu* into, const char* name, TextId caption, std::function<void()> run) {
        QAction* item = into->addAction(Lng(caption));
        item->setObjectName(name);
        connect(item, &QAction::triggered, this, std::move(run));
        return item;
    };
    // An option that belongs to a group replaces the others of it.
    const auto addOption = [&](QMenu* into, const char* name, TextId caption, std::int32_t bit,
                               std::int32_t group = 0) {
        QAction* item = add(into, name, caption, [&settings, bit, group] {
            // The options are read again when the item is triggered. Without a group the bit is
            // toggled; with one, the group's bits are cleared first, so picking the active choice
            // again leaves it set.
            settings.Set<"Ticker/TickerOptions">((settings.Get<"Ticker/TickerOptions">() & ~group) ^ bit);
        });
        item->setCheckable(true);
        item->setChecked(filter_.options & bit);
        return item;
    };
    QWidget* const owner = &services_.window.Widget();

    menu->setDefaultAction(add(menu, "mHide", NamedText::TickerHide, [&settings] {
        settings.Set<"Ticker/ShowMode">(static_cast<int>(TickerMode::Never));
    }));
    if (placement_) {
        addOption(menu, "mOnTop", NamedText::TickerOnTop, O::OnTop);
        addOption(menu, "mZoom", NamedText::TickerZoom, O::AutoZoom);
    }
    addOption(menu, "mShort", NamedText::TickerThin, O::Thin);
    menu->addSeparator();
    add(menu, "mFolders", NamedText::TickerFolders, [this, owner] { ChooseTickerFolders(services_, owner); });
    QMenu* messages = menu->addMenu(Lng(NamedText::TickerMessages));
    addOption(messages, "mNormal", NamedText::TickerNormalPriority, O::NormalPriority);
    addOption(messages, "mHigh", NamedText::TickerHighPriority, O::HighPriority);
    addOption(messages, "mLow", NamedText::TickerLowPriority, O::LowPriority);
    add(messages, "mAgeLimits", NamedText::TickerAgeLimits,
        [this, owner] { EditTickerAgeLimits(services_, owner); });
    menu->addSeparator();
    auto* speeds = new QActionGroup(menu);
    speeds->addAction(addOption(menu, "msFaster", NamedText::TickerFaster, O::Faster, O::AnySpeed));
    speeds->addAction(addOption(menu, "msNormal", NamedText::TickerNormalSpeed, O::NormalSpeed, O::AnySpeed));
    speeds->addAction(addOption(menu, "msSlower", NamedText::TickerSlower, O::Slower, O::AnySpeed));
    menu->addSeparator();
    add(menu, "mFont", NamedText::TickerFontItem, [this] { ChooseFont(); });
    auto* preferences = services_.interfaces.Find<Preferences>();
    add(menu, "mProperties", NamedText::TickerProperties, [preferences, owner] {
        preferences->ExecuteGlobalPrefs(PreferencePage::Ticker, owner);
    })->setEnabled(preferences);
    menu->popup(event->globalPos());
}

void TMessageTicker::ChooseFont() {
    QFont font = look_.font;
    // The qualified name is needed because the member function hides the free one. Cancelling
    // leaves the settings alone.
    if (!mailer::ChooseFont(&services_.window.Widget(), font)) return;
    const FontChoice choice = FontChoice::Of(font);
    Settings& settings = services_.settings;
    settings.Set<"Ticker/Font">(choice.name.toStdString());
    settings.Set<"Ticker/Font size">(choice.size);
    settings.Set<"Ticker/Font style">(choice.style);
}

}
