#include "editctl/search/SearchDialogs.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

#include "editctl/search/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::editctl {

namespace {

constexpr int kSearchHelpContext = 11022;
constexpr int kReplaceHelpContext = 11023;

QLabel* MakeHeading(TextId text) {
    auto* heading = new QLabel(Lng(text));
    QFont font = heading->font();
    font.setBold(true);
    heading->setFont(font);
    return heading;
}

}

TSearchDlg::TSearchDlg(QWidget* parent, std::shared_ptr<TInputHistory> history, Form form, bool replaces)
    : SearchForm(parent, replaces ? "ReplaceDlg" : "SearchDlg",
                 replaces ? NamedText::ReplaceDlgCaption : NamedText::SearchDlgCaption) {
    text_ = AddField("eText", NamedText::SearchDlgText);
    text_->FillCombo(history, "SearchText");
    text_->installEventFilter(this);
    Options().addWidget(MakeHeading(NamedText::SearchDlgOptions));
    caseSensitive_ = AddOption("cbCase", NamedText::FinderCaseSensitive);
    wholeWords_ = AddOption("cbWords", NamedText::FinderWholeWords);
    regExp_ = AddOption("cbRegExp", NamedText::SearchDlgRegExp);
    QPushButton* ok = AddButton("bOK", NamedText::SearchDlgOk);
    ok->setDefault(true);
    connect(ok, &QPushButton::clicked, this, &QDialog::accept);
    if (replaces) {
        replacement_ = AddField("eReplace", NamedText::ReplaceDlgWith);
        replacement_->FillCombo(history, "ReplaceText");
        prompt_ = AddOption("cbPrompt", NamedText::ReplaceDlgPrompt);
        prompt_->setChecked(true);
        connect(AddButton("bReplaceAll", NamedText::ReplaceDlgAll), &QPushButton::clicked, this,
                [this] { done(TReplaceDlg::kReplaceAll); });
    }
    connect(AddButton("bCancel", NamedText::FinderCancel), &QPushButton::clicked, this, &QDialog::reject);
    help_ = AddButton("bHelp", NamedText::SearchDlgHelp);
    help_->hide();

    auto* choices = new QHBoxLayout;
    Options().addLayout(choices);
    inSelection_ = AddChoice(*choices, "rScope", NamedText::SearchDlgScope, NamedText::SearchDlgGlobal,
                             NamedText::SearchDlgSelected);
    entireText_ = AddChoice(*choices, "rOrigin", NamedText::SearchDlgOrigin, NamedText::SearchDlgFromCursor,
                            NamedText::SearchDlgEntireText);
    backward_ = AddChoice(*choices, "rgDirection", NamedText::SearchDlgDirection, NamedText::SearchDlgForward,
                          NamedText::SearchDlgBackward);
    entireText_->setChecked(true);
    connect(regExp_, &QCheckBox::toggled, this, [this](bool on) {
        backward_->parentWidget()->setEnabled(!on);
        wholeWords_->setEnabled(!on);
    });
    if (form == Form::Compact) {
        for (QRadioButton* choice : {inSelection_, entireText_, backward_}) choice->parentWidget()->hide();
        regExp_->hide();
        wholeWords_->setEnabled(false);
    }
}

QRadioButton* TSearchDlg::AddChoice(QLayout& row, const char* name, TextId heading, TextId first,
                                    TextId second) {
    auto* group = new QWidget;
    group->setObjectName(name);
    group->setAccessibleName(Lng(heading));
    auto* column = new QVBoxLayout(group);
    column->setContentsMargins(0, fontMetrics().height() / 2, 0, 0);
    auto *one = new QRadioButton(Lng(first)), *other = new QRadioButton(Lng(second));
    column->addWidget(MakeHeading(heading));
    column->addWidget(one);
    column->addWidget(other);
    one->setChecked(true);
    row.addWidget(group);
    return other;
}

void TSearchDlg::SetText(const QString& text) { text_->setEditText(text); }

void TSearchDlg::EnableWholeWords() { wholeWords_->setEnabled(true); }

void TSearchDlg::SetHelpHandler(std::function<void(int context)> handler) {
    const int context = replacement_ ? kReplaceHelpContext : kSearchHelpContext;
    connect(help_, &QPushButton::clicked, this,
            [handler = std::move(handler), context] { handler(context); });
    help_->show();
}

SearchQuery TSearchDlg::Query() const {
    return {.text = text_->currentText().toStdU16String(),
            .caseSensitive = caseSensitive_->isChecked(),
            .regularExpression = regExp_->isChecked(),
            .wholeWords = wholeWords_->isEnabled() && wholeWords_->isChecked(),
            .selectionOnly = inSelection_->isChecked()};
}

bool TSearchDlg::IsFromCursor() const { return !entireText_->isChecked(); }
bool TSearchDlg::IsBackward() const { return backward_->isEnabled() && backward_->isChecked(); }

void TSearchDlg::done(int result) {
    if (result != Rejected) text_->AddFromCombo();
    if (result != Rejected && replacement_) replacement_->AddFromCombo();
    QDialog::done(result);
}

bool TSearchDlg::eventFilter(QObject* watched, QEvent* event) {
    if (watched != text_ || event->type() != QEvent::KeyPress) return QDialog::eventFilter(watched, event);
    const auto& key = static_cast<const QKeyEvent&>(*event);
    QLineEdit& field = *text_->lineEdit();
    if (!nextCharacter || key.key() != Qt::Key_Right || (key.modifiers() & ~Qt::KeypadModifier) ||
        field.hasSelectedText() || field.cursorPosition() < field.text().size())
        return false;
    if (const QChar next = nextCharacter(appended_); !next.isNull()) {
        field.setText(field.text() + next);
        ++appended_;
    }
    return true;
}

QString TReplaceDlg::Replacement() const { return replacement_->currentText(); }
bool TReplaceDlg::PromptsOnReplace() const { return prompt_->isChecked(); }

}
