#include "editor/dialogs/DelayDialog.h"

#include <QCheckBox>
#include <QDateTimeEdit>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRegularExpression>
#include <QSpinBox>

#include "editor/dialogs/TextNames.h"
#include "editor/draft/Delay.h"
#include "store/config/ConfigDB.h"
#include "ui/base/DateFields.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

namespace {

using namespace std::chrono;

constexpr int kLargestCount = 9999;

template <class Widget>
Widget* Named(Widget* widget, const char* name) {
    widget->setObjectName(QLatin1String(name));
    return widget;
}

QLabel* Heading(const char* name) {
    auto* label = Named(new QLabel, name);
    QFont font = label->font();
    font.setBold(true);
    label->setFont(font);
    return label;
}

year_month_day DateOf(QDate date) { return year(date.year()) / date.month() / date.day(); }
QDate ToQDate(year_month_day date) {
    return {int(date.year()), int(unsigned(date.month())), int(unsigned(date.day()))};
}
QTime ToQTime(milliseconds time) { return QTime::fromMSecsSinceStartOfDay(static_cast<int>(time.count())); }
// Delays have no seconds, although the short format of some locales does.
QString TimeFormat() { return QLocale().timeFormat(QLocale::ShortFormat).remove(QRegularExpression(".s+")); }
minutes TimeOf(QTime time) { return hours(time.hour()) + minutes(time.minute()); }
local_seconds ToLocalSeconds(const QDateTime& time) {
    return local_days(DateOf(time.date())) + TimeOf(time.time());
}
QDateTime ToQDateTime(local_seconds time) {
    const local_days day = floor<days>(time);
    return {ToQDate(year_month_day(day)), ToQTime(time - day)};
}

}

TFmMessageDelay::TFmMessageDelay(QWidget* owner, const platform::Clock& clock)
    : QDialog(owner),
      clock_(clock),
      additions_(Heading("gbHoldOver")),
      moment_(Heading("gbSpecificDateTime")),
      fullInfo_(Named(MakeLiteralLabel({}), "lFullInfo")),
      testInfo_(Named(MakeLiteralLabel({}), "lParticularTime")),
      hasDate_(Named(new QCheckBox(Lng(NamedText::EdDate)), "cb_SpecificDate")),
      hasTime_(Named(new QCheckBox(Lng(NamedText::EdTime)), "cb_SpecificTime")),
      date_(Named(new QDateEdit(Now().date()), "dt_SpecificDate")),
      time_(Named(new QTimeEdit(Now().time()), "dt_SpecificTime")),
      testDate_(Named(new QDateEdit(Now().date()), "dtTestDate")),
      testTime_(Named(new QTimeEdit(Now().time()), "dtTestTime")),
      macro_(Named(new QLineEdit, "eTemplateMacro")) {
    setObjectName(QStringLiteral("FmMessageDelay"));
    setWindowTitle(Lng(Text::PostponedSending));
    auto* form = new QFormLayout(this);
    form->setSizeConstraint(QLayout::SetFixedSize);
    const auto addRow = [&](QCheckBox* box, QWidget* field) {
        form->addRow(box, field);
        field->setAccessibleName(box->text().remove(u'&'));
        field->setEnabled(false);
        connect(box, &QCheckBox::toggled, field, &QWidget::setEnabled);
        connect(box, &QCheckBox::toggled, this, &TFmMessageDelay::Refresh);
    };
    const auto addCount = [&](TextId caption, const char* boxName, const char* fieldName) {
        const Count count{Named(new QCheckBox(Lng(caption)), boxName), Named(new QSpinBox, fieldName)};
        count.amount->setRange(1, kLargestCount);
        addRow(count.isOn, count.amount);
        connect(count.amount, &QSpinBox::valueChanged, this, &TFmMessageDelay::Refresh);
        return count;
    };
    form->addRow(additions_);
    days_ = addCount(NamedText::EdDays, "cbHoldOverDays", "eAddDays");
    hours_ = addCount(NamedText::EdHours, "cbHoldOverHours", "eAddHours");
    minutes_ = addCount(NamedText::EdMinutes, "cbHoldOverMinutes", "eAddMins");
    form->addRow(moment_);
    addRow(hasDate_, date_);
    addRow(hasTime_, time_);
    form->addRow(fullInfo_);
    for (const auto& [one, other] :
         {std::pair(hasDate_, days_.isOn), {hasTime_, hours_.isOn}, {hasTime_, minutes_.isOn}})
        for (const auto& [from, to] : {std::pair(one, other), {other, one}})
            connect(from, &QCheckBox::toggled, to,
                    [to = to](bool isOn) { to->setChecked(to->isChecked() && !isOn); });

    auto* details = new QFormLayout(new QWidget(this));
    details->setContentsMargins({});
    auto* apply = Named(new QPushButton(Lng(NamedText::EdFromMacro)), "bFromStr");
    const auto addPair = [&](TextId caption, QWidget* first, QWidget* second) {
        auto* row = new QHBoxLayout;
        row->addWidget(first);
        row->addWidget(second);
        auto* label = new QLabel(Lng(caption));
        label->setBuddy(first);
        details->addRow(label, row);
    };
    addPair(NamedText::EdTemplateMacro, macro_, apply);
    addPair(NamedText::EdTestMoment, testDate_, testTime_);
    testTime_->setAccessibleName(Lng(NamedText::EdTestMoment).remove(u'&'));
    details->addRow(testInfo_);
    form->addRow(details->parentWidget());
    details_ = details->parentWidget();
    details_->hide();
    for (QLabel* info : {fullInfo_, testInfo_}) {
        info->setWordWrap(true);
        info->setMinimumWidth(55 * fontMetrics().averageCharWidth());
    }
    for (QDateTimeEdit* field : {time_, testTime_}) field->setDisplayFormat(TimeFormat());
    for (QDateTimeEdit* field : {date_, testDate_}) field->setDisplayFormat(WholeYearDateFormat());
    for (QDateTimeEdit* field : {date_, time_, testDate_, testTime_}) {
        field->setCalendarPopup(true);
        connect(field, &QDateTimeEdit::dateTimeChanged, this, &TFmMessageDelay::Refresh);
    }

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QPushButton* ok = Named(buttons->button(QDialogButtonBox::Ok), "bOK");
    more_ = Named(buttons->addButton(Lng(Text::More), QDialogButtonBox::ResetRole), "bMore");
    form->addRow(buttons);
    ok->setDefault(true); // Without effect before the button is in the dialog.
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(more_, &QPushButton::clicked, this, [this] { ShowDetails(!ShowsDetails()); });
    connect(apply, &QPushButton::clicked, this, &TFmMessageDelay::TakeMacro);
    connect(macro_, &QLineEdit::textEdited, this, &TFmMessageDelay::TakeMacro);
    Refresh();
}

QLineEdit& TFmMessageDelay::AddDescription(const QString& caption) {
    auto* field = Named(new QLineEdit, "eDescription");
    static_cast<QFormLayout*>(layout())->insertRow(0, caption, field);
    setTabOrder(more_, field);
    field->setFocus();
    isKept_ = true;
    return *field;
}

// The message would leave at once, although only the year may be mistyped.
void TFmMessageDelay::accept() {
    const local_seconds now = ToLocalSeconds(Now()), due = DelayToDateTime(GetValue(), now);
    if (isKept_ || due >= now) return QDialog::accept();
    const QDateTime shown = ToQDateTime(due);
    ShowMessage(this,
                Lng(NamedText::EdTimePassed, locale().toString(shown.date(), QLocale::LongFormat),
                    locale().toString(shown.time(), TimeFormat())),
                PromptIcon::Warning);
}

bool TFmMessageDelay::ShowsDetails() const { return !details_->isHidden(); }

void TFmMessageDelay::ShowDetails(bool areShown) {
    details_->setVisible(areShown);
    more_->setText(Lng(areShown ? Text::Less : Text::More));
}

QDateTime TFmMessageDelay::Now() const {
    return QDateTime::fromSecsSinceEpoch(clock_.NowSeconds().time_since_epoch().count());
}

void TFmMessageDelay::SetValue(std::string_view value) {
    const std::optional<Delay> delay = ParseDelay(value);
    if (!delay) return;
    date_->setDate(delay->date ? ToQDate(*delay->date) : Now().date());
    time_->setTime(delay->time ? ToQTime(*delay->time) : Now().time());
    hasDate_->setChecked(delay->date.has_value());
    hasTime_->setChecked(delay->time.has_value());
    for (const auto& [count, amount] :
         {std::pair(days_, delay->days), {hours_, delay->hours}, {minutes_, delay->minutes}}) {
        count.amount->setValue(amount);
        count.isOn->setChecked(amount > 0);
    }
}

std::string TFmMessageDelay::GetValue() const {
    const auto amountOf = [](const Count& count) {
        return count.isOn->isChecked() ? count.amount->value() : 0;
    };
    Delay delay{amountOf(days_), amountOf(hours_), amountOf(minutes_)};
    if (hasDate_->isChecked()) delay.date = DateOf(date_->date());
    if (hasTime_->isChecked()) delay.time = TimeOf(time_->time());
    return FormatDelay(delay);
}

void TFmMessageDelay::TakeMacro() { SetValue(macro_->text().section(u'"', 1, 1).toStdString()); }

QString TFmMessageDelay::Describe(QString pattern, const QDateTime& finished) const {
    const QDateTime due =
        std::max(ToQDateTime(DelayToDateTime(GetValue(), ToLocalSeconds(finished))), finished);
    for (const auto& [number, time] : {std::pair(u'1', finished), {u'2', due}}) {
        pattern.replace(QStringLiteral("%d") + number, locale().toString(time.date(), QLocale::LongFormat));
        pattern.replace(QStringLiteral("%t") + number, locale().toString(time.time(), TimeFormat()));
    }
    return pattern;
}

void TFmMessageDelay::Refresh() {
    constexpr TextId kAdditions[] = {Text::AddToCurrentDateTime, Text::AddToCurrentDate,
                                     Text::AddToCurrentTime, Text::AddToCurrentDateAnd};
    constexpr TextId kMoments[] = {Text::SendOnSpecificDateTime, Text::SendOnSpecificDate,
                                   Text::SendOnSpecificTime, Text::SendOnSpecificDateAnd};
    additions_->setText(Lng(
        kAdditions[days_.isOn->isChecked() + 2 * (hours_.isOn->isChecked() || minutes_.isOn->isChecked())]));
    moment_->setText(Lng(kMoments[hasDate_->isChecked() + 2 * hasTime_->isChecked()]));
    if (const std::string value = GetValue(); !value.empty() && !macro_->hasFocus())
        macro_->setText(QString::fromStdString("%POSTPONE=\"" + value + "\""));
    fullInfo_->setText(Describe(Lng(Text::IfAMessageIsFinished), Now()));
    testInfo_->setText(Describe(Lng(Text::IfFinishedOn1At),
                                std::max(QDateTime(testDate_->date(), testTime_->time()), Now())));
}

std::optional<std::string> ShowDelayDialog(QWidget* owner, Services& services, std::string_view value) {
    TFmMessageDelay dialog(owner, services.clock);
    dialog.SetValue(value);
    dialog.ShowDetails(services.config.Single<TMiscOptions>().Get(TMiscOptions::kDelaySendChoice));
    const bool isAccepted = dialog.exec() == QDialog::Accepted;
    TMiscOptions& options = services.config.Single<TMiscOptions>();
    if (options.Get(TMiscOptions::kDelaySendChoice) != dialog.ShowsDetails()) {
        options.Set(TMiscOptions::kDelaySendChoice, dialog.ShowsDetails());
        if (const Status stored = services.config.Write(options); !stored) ShowError(owner, stored.error());
    }
    return isAccepted ? std::optional(dialog.GetValue()) : std::nullopt;
}

}
