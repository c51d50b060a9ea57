#include "viewer/FindBar.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLineEdit>
#include <QToolButton>
#include <utility>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/widgets/HistoryCombo.h"
#include "viewer/TextNames.h"

namespace mailer::viewer {
namespace {

constexpr std::chrono::milliseconds kTypingPause(300);

}

FindBar::FindBar() : text_(new HistoryCombo) {
    setObjectName("pnFindText");
    setAutoFillBackground(true);
    setBackgroundRole(QPalette::Window);
    auto* line = new QHBoxLayout(this);
    line->setContentsMargins(6, 2, 6, 2);
    line->setSpacing(2);
    const auto addButton = [&](const char* name, const char* glyph, TextId hint, std::function<void()> run) {
        auto* button = new QToolButton;
        button->setObjectName(name);
        button->setAutoRaise(true);
        button->setIcon(Glyph(glyph));
        button->setText(Lng(hint));
        button->setToolTip(Lng(hint));
        connect(button, &QToolButton::clicked, this, std::move(run));
        line->addWidget(button);
    };
    addButton("bSearchFirst", "tSrcFirst", NamedText::ViewerFindFirst, [this] { Step(FindStep::First); });
    addButton("bSearchPrev", "tSrcPrev", NamedText::ViewerFindPrevious, [this] { Step(FindStep::Previous); });
    line->addWidget(text_, 1);
    addButton("bSearchNext", "tSrcNext", NamedText::ViewerFindNext, [this] { Step(FindStep::Next); });
    addButton("bSearchLast", "tSrcLast", NamedText::ViewerFindLast, [this] { Step(FindStep::Last); });

    auto* options = new QGridLayout;
    options->setContentsMargins(8, 0, 8, 0);
    const auto addOption = [&](const char* name, TextId caption) {
        auto* box = new QCheckBox(Lng(caption));
        box->setObjectName(name);
        connect(box, &QCheckBox::toggled, this, [this] { IncrementalFind(false); });
        options->addWidget(box, options->count() % 2, options->count() / 2);
        return box;
    };
    showAll_ = addOption("cbSearchShowAll", NamedText::ViewerShowAll);
    matchCase_ = addOption("cbSearchCase", NamedText::ViewerMatchCase);
    wholeWords_ = addOption("cbWholeWords", NamedText::ViewerWholeWords);
    regex_ = addOption("cbSearchRegEx", NamedText::ViewerRegex);
    line->addLayout(options);
    addButton("bSearchClose", "Close", NamedText::ViewerFindClose, [this] { SetWanted(false); });

    text_->setObjectName("eFindText"); // Toolbars capture the control named "eSearch", the quick search.
    text_->setAccessibleName(Lng(NamedText::ViewerFindText));
    text_->setCompleter(nullptr);
    text_->installEventFilter(this);
    typingTimer_.setSingleShot(true);
    typingTimer_.setInterval(kTypingPause);
    connect(text_, &QComboBox::editTextChanged, this, [this] { typingTimer_.start(); });
    connect(&typingTimer_, &QTimer::timeout, this, [this] { IncrementalFind(false); });
    hide();
}

void FindBar::SetViewer(TMsgPartViewer* viewer) {
    viewer_ = viewer && viewer->CanFind() ? viewer : nullptr;
    wasFound_ = false;
    setVisible(isWanted_ && viewer_);
    if (!isHidden()) typingTimer_.start();
}

void FindBar::SetHistory(std::shared_ptr<TInputHistory> history) {
    if (std::exchange(history_, history) != history) text_->FillCombo(std::move(history), "SearchText");
}

void FindBar::SetWanted(bool isWanted) {
    if (!viewer_) return;
    isWanted_ = isWanted;
    ShowResult(false);
    if (isWanted) {
        show();
        text_->setFocus();
        text_->lineEdit()->selectAll();
        return;
    }
    if (std::exchange(wasFound_, false)) text_->AddFromCombo();
    typingTimer_.stop();
    viewer_->EndFind();
    viewer_->GetView().setFocus();
    hide();
}

void FindBar::SetText(const QString& text) { text_->setEditText(text); }

void FindBar::Step(FindStep step) {
    if (!viewer_) return;
    if (text_->currentText().isEmpty()) return SetWanted(true);
    if (typingTimer_.isActive() || !viewer_->FindAgain(step)) IncrementalFind(true);
}

void FindBar::IncrementalFind(bool recordsText) {
    typingTimer_.stop();
    if (!viewer_) return;
    const FindQuery query{.text = text_->currentText(),
                          .showAll = showAll_->isChecked(),
                          .wholeWords = wholeWords_->isChecked(),
                          .matchCase = matchCase_->isChecked(),
                          .isRegex = regex_->isChecked()};
    if (query.text.isEmpty()) {
        wasFound_ = false;
        viewer_->EndFind();
        return ShowResult(false);
    }
    viewer_->Find(query, [this, recordsText](bool found) {
        wasFound_ = found;
        ShowResult(!found);
        const QSignalBlocker quiet(text_);
        if (found && recordsText) text_->AddFromCombo();
    });
}

void FindBar::ShowResult(bool isMissing) {
    QPalette colors;
    if (isMissing) {
        colors.setColor(QPalette::Base, QColor(0xC0, 0x2A, 0x2A));
        colors.setColor(QPalette::Text, Qt::white);
    }
    text_->setPalette(colors);
}

bool FindBar::eventFilter(QObject*, QEvent* event) {
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride) return false;
    const QKeyCombination pressed = static_cast<QKeyEvent*>(event)->keyCombination();
    const QKeyCombination key(pressed.keyboardModifiers() & ~Qt::KeypadModifier, pressed.key());
    const bool isNext = key == QKeyCombination(Qt::Key_Return) || key == QKeyCombination(Qt::Key_Enter) ||
                        key == (Qt::ALT | Qt::Key_Right);
    const bool isPrevious = key == (Qt::SHIFT | Qt::Key_Return) || key == (Qt::SHIFT | Qt::Key_Enter) ||
                            key == (Qt::SHIFT | Qt::Key_F3) || key == (Qt::ALT | Qt::Key_Left);
    const bool closes = key == QKeyCombination(Qt::Key_Escape) || key == (Qt::CTRL | Qt::Key_F);
    if (!isNext && !isPrevious && !closes) return false;
    event->accept();
    if (event->type() == QEvent::KeyPress)
        closes ? SetWanted(false) : Step(isNext ? FindStep::Next : FindStep::Previous);
    return true;
}

}
