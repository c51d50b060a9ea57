#include "organizer/ui/events/EventReminder.h"

#include <QApplication>
#include <QBoxLayout>
#include <QCloseEvent>
#include <QComboBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <algorithm>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/LocalTime.h"
#include "net/ui/MailService.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/events/EventEdit.h"
#include "organizer/ui/events/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/controls/TypingGuard.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::organizer {

using namespace std::chrono;
namespace E = EventProperty;

namespace {

std::string DescribeTime(EventTime time, EventTime now) {
    const sys_seconds universal = ToUniversalTime(time);
    const std::string clock = FormatLocalTime(universal, DateStyle::None, DateStyle::Medium);
    if (DayOf(time) == DayOf(now)) return clock;
    if (DayOf(time) == DayOf(now) + days(1)) return FormatText(Text::Tomorrow, clock);
    return clock + ", " + FormatLocalTime(universal, DateStyle::Full, DateStyle::None);
}

}

TEventReminder::TEventReminder(OrganizerContext& context, DueReminder reminder)
    : context_(context), reminder_(std::move(reminder)), info_(MakeLiteralLabel({})), delay_(new QComboBox) {
    setObjectName("EventReminder");
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_ShowWithoutActivating, !reminder_.event->Get(E::Activate));
    auto* memo = new TextMemo(QString::fromStdString(reminder_.event->Get(E::Description)));
    memo->setObjectName("eMemo");
    memo->setReadOnly(true);
    info_->setObjectName("lbInfo");
    info_->setWordWrap(true);
    delay_->setObjectName("cbTime");
    delay_->setEditable(true);
    delay_->setInsertPolicy(QComboBox::NoInsert);
    delay_->setMinimumContentsLength(10); // "14 Minutes"
    delay_->addItems(Lng(NamedText::SchDelays).split(u'|'));
    delay_->setAccessibleName(Lng(NamedText::SchRemindLater).remove(u'&'));
    delay_->installEventFilter(this);

    auto* grid = new QGridLayout(this);
    auto* side = new QVBoxLayout;
    grid->addWidget(memo, 0, 0);
    grid->addLayout(side, 0, 1);
    grid->addWidget(info_, 1, 0, 1, 2);
    const auto addButton = [&](const char* name, TextId caption, auto action) {
        auto* button = new QPushButton(Lng(caption));
        button->setObjectName(name);
        connect(button, &QPushButton::clicked, this, action);
        side->addWidget(button);
        return button;
    };
    ok_ = addButton("bOK", Text::OkButton, &TEventReminder::Confirm);
    addButton("bOpen", NamedText::SchOpen, [this] {
        OpenEventEditor(context_, *CurrentEvent());
    })->setEnabled(context.user.MayEdit(*reminder_.event));
    side->addStretch();
    side->addWidget(delay_);
    later_ = addButton("bLater", NamedText::SchRemindLater, &TEventReminder::RemindLater);
    ok_->setDefault(true);
    ok_->setFocus();

    refresh_.setSingleShot(true);
    refresh_.setTimerType(Qt::PreciseTimer);
    connect(&refresh_, &QTimer::timeout, this, &TEventReminder::Refresh);
    connect(&signal_, &QTimer::timeout, this, &TEventReminder::Signal);
    deletion_ = context.eventDeleted.Watch([this](const EventPtr& event) {
        if (event->StorageId() == reminder_.event->StorageId()) reject();
    });
    resize(520, 240);
    Refresh();
}

void TEventReminder::Present() {
    const TTimeTemplate& event = *reminder_.event;
    KeepInFront(*this);
    show();
    const seconds period = event.Get(E::SignalPeriod) * LengthOf(TimeUnit(event.Get(E::SignalPeriodUnit)));
    if (event.Get(E::RepeatSignal) && period > 0s) signal_.start(std::min<seconds>(period, weeks(3)));
    Signal();
}

EventPtr TEventReminder::CurrentEvent() const {
    const EventPtr event = context_.events.FindEvent(reminder_.event->StorageId());
    return event ? event : reminder_.event;
}

void TEventReminder::Refresh() {
    const EventTime now = context_.Now(), start = reminder_.occurrence,
                    end = reminder_.event->GetEndOf(start);
    const auto [title, text] = now < start ? std::pair(Text::Reminder, Text::ThisEventIsGoingTo)
                               : now < end ? std::pair(Text::EventStarted, Text::ThisEventStartedAtIt)
                                           : std::pair(Text::EventPassed, Text::TimeOfThisEventHas);
    setWindowTitle(Lng(title, reminder_.event->GetTitle()));
    info_->setText(Lng(text, DescribeTime(start, now), DescribeTime(end, now)).replace(u'\r', u'\n'));
    // "Today" and "tomorrow" change at midnight.
    const EventTime next = std::min<EventTime>(now < start ? start
                                               : now < end ? end
                                                           : kNever,
                                               DayOf(now) + days(1));
    refresh_.start(next - now);
}

void TEventReminder::Signal() {
    const TTimeTemplate& event = *reminder_.event;
    auto* mail = context_.services.interfaces.Find<MailService>();
    if (mail && event.Get(E::PlaySound) && !event.Get(E::SoundFile).empty()) {
        const std::filesystem::path file =
            PathMacros(context_.services.dataFolder).Expand(event.Get(E::SoundFile));
        // The default name stands for the desktop's sound until the user provides such a file.
        if (std::error_code ignored; std::filesystem::exists(file, ignored))
            mail->Sounds().PlayFile(file);
        else
            mail->Sounds().Play(SystemSound::Alarm);
    }
    if (event.Get(E::UseSpeaker)) QApplication::beep();
    // The user may be typing in another program, and some desktops give the focus to each new window.
    if (!isActiveWindow()) TypingGuard::KeepKeysFrom(*windowHandle());
    if (!event.Get(E::Activate)) return;
    isBehindDialog_ = QGuiApplication::modalWindow() != nullptr;
    raise();
    activateWindow();
}

// Without this, the dialog's owner would return to the front and hide a reminder that the user has not seen.
bool TEventReminder::event(QEvent* event) {
    if (event->type() == QEvent::WindowUnblocked && std::exchange(isBehindDialog_, false))
        QTimer::singleShot(0, this, [this] {
            raise();
            TakeFocusBack(*this);
        });
    return QDialog::event(event);
}

void TEventReminder::Confirm() {
    ActionList actions = CurrentEvent()->GetActionsCopy(ActionTime::Start, context_.classes);
    context_.watcher.RunActions(TakeWaitingActions(actions), reminder_.hold);
    accept();
}

void TEventReminder::RemindLater() {
    const std::optional<seconds> delay = ParseIntervalText(delay_->currentText().toStdString());
    if (!delay) {
        delay_->setFocus();
        return ShowMessage(this, Lng(Text::PleaseSpecifyTheTimeCorrectly), PromptIcon::Error);
    }
    if (const seconds left = reminder_.occurrence - context_.Now(); left > 0s && *delay > left) {
        const QPointer alive(this); // It closes if its event is deleted.
        const Answer answer = ShowConfirmation(this, {.text = GetLng(Text::TheNotificationWillBeDisplayed),
                                                      .buttons = Buttons::YesNo,
                                                      .icon = PromptIcon::Warning,
                                                      .preset = Answer::No});
        if (!alive) return;
        if (answer == Answer::Yes) delay_->setCurrentText(QString::fromStdString(FormatIntervalText(left)));
        if (answer != Answer::No) return delay_->setFocus();
    }
    const sys_seconds due = context_.services.clock.NowSeconds() + *delay;
    if (Succeeded(this,
                  context_.watcher.AddReminder(reminder_.event->StorageId(), reminder_.occurrence, due)))
        reject();
}

void TEventReminder::done(int result) {
    Succeeded(this, context_.watcher.EndReminder(reminder_.event->StorageId(), reminder_.occurrence));
    const bool wasActive = isActiveWindow();
    QDialog::done(result);
    if (!wasActive) return;
    // Otherwise the main window gets the focus, and may cover the other reminders with its next dialog.
    for (const QPointer<QWidget>& window : context_.windows)
        if (auto* other = dynamic_cast<TEventReminder*>(window.data()); other && other->isVisible()) {
            other->raise();
            return other->activateWindow();
        }
}

// At the end of a desktop session all windows are closed. That is no answer, so the reminder comes back.
void TEventReminder::closeEvent(QCloseEvent* event) {
    event->spontaneous() ? QDialog::closeEvent(event) : event->accept();
}

bool TEventReminder::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::FocusIn) later_->setDefault(true);
    if (event->type() == QEvent::FocusOut) ok_->setDefault(true);
    return false;
}

void TEventReminder::keyPressEvent(QKeyEvent* event) {
    event->matches(QKeySequence::Cancel) ? RemindLater() : QDialog::keyPressEvent(event);
}

}
