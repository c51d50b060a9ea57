#include "app/MainStatusBar.h"

#include <QLabel>
#include <QLayout>
#include <QListWidget>
#include <QMenu>
#include <QProgressBar>
#include <QToolButton>
#include <QWidgetAction>
#include <chrono>

#include "app/TextNames.h"
#include "resources/definitions/TextNames.h"
#include "store/config/AccountLog.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"

namespace mailer {
namespace {

QToolButton* MakeButton(const char* name, const QString& hint) {
    auto* button = new QToolButton;
    button->setObjectName(QString::fromLatin1(name));
    button->setAutoRaise(true);
    button->setIconSize({16, 16});
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button->setToolTip(hint);
    button->hide(); // while it is empty
    return button;
}

constexpr int kLogListRows = 14;
constexpr std::chrono::seconds kResultTime(6), kNewsTime(15);

const char* GlyphOf(const LogLine& line) {
    if (line.mark == LogMark::Error) return "logError";
    if (line.mark == LogMark::Sent) return "logUp";
    if (line.mark == LogMark::Received) return "logDown";
    return "logInfo";
}

}

MainStatusBar::MainStatusBar()
    : account_(MakeButton("sbAccount", Lng(NamedText::ShowAccountMenu))),
      log_(MakeButton("sbLog", {})),
      filter_(MakeButton("sbFilter", Lng(NamedText::FilterStatusHint))),
      counters_(new QLabel),
      progress_(new QProgressBar) {
    setObjectName(QStringLiteral("StatusBar"));
    filter_->setIcon(Glyph("BlueRuleClosed"));
    counters_->setObjectName(QStringLiteral("sbCounters"));
    progress_->setObjectName(QStringLiteral("sbProgress"));
    progress_->setAccessibleName(Lng(NamedText::MailProgress));
    progress_->setTextVisible(false);
    progress_->setFixedWidth(120);
    progress_->setMaximumHeight(fontMetrics().height());
    progress_->hide();

    auto* protection = MakeButton("sbProtection", Lng(NamedText::ProtectionHint));
    protection->setIcon(Glyph("OTFE"));
    protection->setText(Lng(Text::OnTheFly));

    addWidget(account_);
    addWidget(log_, 1);
    addPermanentWidget(progress_);
    addPermanentWidget(filter_);
    addPermanentWidget(counters_);
    addPermanentWidget(protection);
    protection->show(); // Before it has its parent, this would open a window.
    connect(account_, &QToolButton::clicked, this, &MainStatusBar::AccountClicked);
    connect(log_, &QToolButton::clicked, this, &MainStatusBar::LogClicked);
    connect(filter_, &QToolButton::clicked, this, &MainStatusBar::FilterClicked);
    connect(protection, &QToolButton::clicked, this, &MainStatusBar::ProtectionClicked);
    resultTimer_.setSingleShot(true);
    resultTimer_.callOnTimeout(this, &MainStatusBar::ShowText);
    newsTimer_.setSingleShot(true);
    newsTimer_.callOnTimeout(this, [this] {
        result_.clear();
        if (isEvent_) activity_.clear();
        ShowText();
    });
    // A menu's hint takes the place of the elements on the left, so they follow changes when it is gone.
    connect(this, &QStatusBar::messageChanged, this, [this](const QString& hint) {
        if (!hint.isEmpty()) return;
        account_->setVisible(!account_->text().isEmpty());
        ShowText();
    });
}

void MainStatusBar::SetAccount(const QString& name) {
    account_->setText(LiteralCaption(name));
    if (currentMessage().isEmpty()) account_->setVisible(!name.isEmpty());
}

void MainStatusBar::ShowResult(const QString& text) {
    if (progress_->isHidden()) activity_.clear();
    result_ = text;
    resultTimer_.start(kResultTime);
    newsTimer_.start(kNewsTime);
    ShowText();
}

void MainStatusBar::ShowActivity(const QIcon& icon, const QString& text) {
    if (!resultTimer_.isActive()) result_.clear();
    isEvent_ = false;
    icon_ = icon;
    activity_ = text.trimmed();
    ShowText();
}

void MainStatusBar::EndActivity(const QString& text) {
    if (activity_ == text.trimmed()) ShowActivity({}, {});
}

void MainStatusBar::SetProblem(const QString& text) {
    problem_ = text;
    ShowText();
}

void MainStatusBar::ShowText() {
    const bool isProblem = !resultTimer_.isActive() && !problem_.isEmpty() && progress_->isHidden();
    const bool isResult = resultTimer_.isActive() || (!isProblem && activity_.isEmpty());
    const QString& text = isProblem ? problem_ : isResult ? result_ : activity_;
    log_->setIcon(isProblem ? Glyph("logError") : isResult ? Glyph("logInfo") : icon_);
    log_->setAccessibleDescription(text);
    const bool offersLog = text.isEmpty() && hasLog_;
    // It can contain text from servers, so it is shown as plain text.
    log_->setToolTip(
        offersLog ? Lng(NamedText::RecentEventsHint)
        : text.isEmpty()
            ? text
            : QStringLiteral("<p style='white-space:pre-wrap'>%1</p>").arg(text.toHtmlEscaped()));
    if (currentMessage().isEmpty()) log_->setVisible(!text.isEmpty() || offersLog);
    shown_ = text.simplified();
    FitText();
}

// The bar stays empty while the amount is unknown. Qt's moving bar would repaint 60 times a second for as
// long as a server is silent.
void MainStatusBar::ShowProgress(std::uint64_t done, std::uint64_t total) {
    constexpr int kSteps = 1000;
    progress_->setRange(0, kSteps);
    progress_->setValue(
        total > 0 ? static_cast<int>(kSteps * static_cast<double>(std::min(done, total)) / total) : 0);
    progress_->show();
}

void MainStatusBar::EndProgress() {
    progress_->hide();
    ShowText();
}

void MainStatusBar::ShowLogLine(const LogLine& line) {
    ShowActivity(Glyph(GlyphOf(line)), QString::fromStdString(line.text));
    hasLog_ = isEvent_ = true;
    newsTimer_.start(kNewsTime);
}

void MainStatusBar::OfferLog(bool hasLines) {
    hasLog_ = hasLines;
    if (isEvent_) activity_.clear();
    ShowText();
}

void MainStatusBar::PopUpLog(const std::vector<LogLine>& lines) {
    if (lines.empty()) return emit WholeLogWanted();
    auto* popup = new QMenu(this);
    popup->setAttribute(Qt::WA_DeleteOnClose);
    auto* list = new QListWidget;
    list->setObjectName(QStringLiteral("LogLines"));
    list->setFrameShape(QFrame::NoFrame);
    list->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    for (const LogLine& line : lines) {
        const QString text = QString::fromStdString(line.text).simplified();
        (new QListWidgetItem(Glyph(GlyphOf(line)), text, list))->setToolTip(LiteralToolTip(text));
    }
    list->setFixedSize(width() * 2 / 3, list->sizeHintForRow(0) * std::min(list->count(), kLogListRows));
    auto* holder = new QWidgetAction(popup);
    holder->setDefaultWidget(list);
    popup->addAction(holder);
    popup->addSeparator();
    popup->addAction(Glyph("viewlog"), Lng(NamedText::MAccountLog), this, &MainStatusBar::WholeLogWanted)
        ->setObjectName(QStringLiteral("AccountViewLog"));
    connect(list, &QListWidget::itemActivated, this, [this, popup] {
        popup->close();
        emit WholeLogWanted();
    });
    popup->popup(log_->mapToGlobal(QPoint(0, -popup->sizeHint().height())));
    list->setCurrentRow(list->count() - 1);
    list->setFocus();
}

void MainStatusBar::SetCounters(int selected, int total, int shown) {
    counters_->setText(QStringLiteral("%1 / %2").arg(CountText(selected), CountText(total)));
    counters_->setToolTip(Lng(NamedText::CountersStatusHint));
    filter_->setText(CountText(shown));
    filter_->setVisible(shown != total);
}

void MainStatusBar::resizeEvent(QResizeEvent* event) {
    QStatusBar::resizeEvent(event);
    FitText();
}

// A long text takes all the space that the other fields leave, but must not make the window wide.
void MainStatusBar::FitText() {
    constexpr int kShortest = 120, kFrame = 40; // with the icon
    int space = width() - kFrame;
    for (const QWidget* field : findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
        if (field != log_ && field->isVisibleTo(this))
            space -= field->sizeHint().width() + layout()->spacing();
    log_->setText(
        LiteralCaption(log_->fontMetrics().elidedText(shown_, Qt::ElideRight, std::max(kShortest, space))));
}

}
