#include "app/MainStatusBar.h"

#include <QLabel>
#include <QToolButton>

#include "core/AccountEvents.h"
#include "ui/controls/Glyphs.h"
#include "ui/controls/Lng.h"

namespace mailer {
namespace {

QToolButton* MakeButton(const char* name, const QString& hint) {
    auto* button = new QToolButton;
    button->setObjectName(QString::fromLatin1(name));
    button->setAutoRaise(true);
    button->setIconSize({16, 16});
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button->setToolTip(hint);
    button->hide(); // while it has nothing to say
    return button;
}

const char* GlyphOf(const TLogEvent& event) {
    if (event.level == LogLevel::Error) return "logError";
    if (event.mark == LogMark::Sent) return "logUp";
    if (event.mark == LogMark::Received) return "logDown";
    return "logInfo";
}

}

MainStatusBar::MainStatusBar()
    : account_(MakeButton("sbAccount", Lng(NamedText::ShowAccountMenu))),
      log_(MakeButton("sbLog", {})),
      filter_(MakeButton("sbFilter", Lng(NamedText::FilterStatusHint))),
      counters_(new QLabel) {
    setObjectName(QStringLiteral("StatusBar"));
    filter_->setIcon(Glyph("BlueRuleClosed"));
    counters_->setObjectName(QStringLiteral("sbCounters"));
    counters_->setToolTip(Lng(NamedText::CountersStatusHint));

    auto* protection = MakeButton("sbProtection", Lng(NamedText::ProtectionHint));
    protection->setIcon(Glyph("OTFE"));
    protection->setText(Lng(Text::OnTheFly));
    protection->show();

    addWidget(account_);
    addWidget(log_, 1);
    addPermanentWidget(filter_);
    addPermanentWidget(counters_);
    addPermanentWidget(protection);
    SetCounters(0, 0, 0);
    connect(account_, &QToolButton::clicked, this, &MainStatusBar::AccountClicked);
    connect(log_, &QToolButton::clicked, this, &MainStatusBar::LogClicked);
    connect(filter_, &QToolButton::clicked, this, &MainStatusBar::FilterClicked);
    connect(protection, &QToolButton::clicked, this, &MainStatusBar::ProtectionClicked);
}

void MainStatusBar::SetAccount(const QString& name) {
    account_->setText(name);
    account_->setVisible(!name.isEmpty());
}

void MainStatusBar::ShowActivity(const QIcon& icon, const QString& text) {
    log_->setIcon(icon);
    log_->setToolTip(text);
    log_->setVisible(!text.isEmpty());
    activity_ = text.simplified();
    FitActivity();
}

void MainStatusBar::ShowEvent(const TLogEvent& event) {
    const std::string text = event.accountName.empty() ? event.text : event.accountName + ": " + event.text;
    ShowActivity(Glyph(GlyphOf(event)), QString::fromStdString(text));
}

void MainStatusBar::SetCounters(int shown, int total, int filteredOut) {
    counters_->setText(QStringLiteral("%1 / %2").arg(shown).arg(total));
    filter_->setText(QString::number(filteredOut));
    filter_->setVisible(shown != total);
}

void MainStatusBar::resizeEvent(QResizeEvent* event) {
    QStatusBar::resizeEvent(event);
    FitActivity();
}

// A long text must not make the window wide.
void MainStatusBar::FitActivity() {
    log_->setText(log_->fontMetrics().elidedText(activity_, Qt::ElideRight, std::max(120, width() / 2)));
}

}
