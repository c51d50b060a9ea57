/*
 * Lets the user pick one quick template from a searchable list. The constructor fills the list
 * and, in step with it, entries_, which keeps account numbers and storage ids instead of pointers.
 * Find moves the current row for the start text, for typing and for keys alike, so the current row
 * alone holds the choice. GetChoice turns that row back into a template by looking it up in the
 * store again.
 */
#include "templates/ui/QuickTemplateSelector.h"

#include <QDialogButtonBox>
#include <QFormLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <QTreeWidget>

#include "core/SearchFolding.h"
#include "store/folders/MailStore.h"
#include "templates/ui/SearchField.h"
#include "templates/ui/TextNames.h"
#include "ui/base/Lng.h"

namespace mailer::templates {

TQTSelector::TQTSelector(const MailStore& store, const TUser& account, QString startText, QWidget* owner)
    : QDialog(owner), store_(store), search_(new QLineEdit), list_(new QTreeWidget) {
    setObjectName("QTSelector");
    setWindowTitle(Lng(NamedText::QtSelectTitle));
    setMinimumSize(300, 180);
    resize(540, 380);
    search_->setObjectName("eSearch");
    list_->setObjectName("lvTemplates");
    list_->setAccessibleName(Lng(NamedText::QtAvailable).remove(u'&'));
    list_->setRootIsDecorated(false);
    list_->setHeaderLabels(
        {Lng(Text::NameCaption), Lng(NamedText::QtDescriptionColumn), Lng(NamedText::QtAccountColumn)});
    list_->setColumnWidth(0, 120);
    list_->setColumnWidth(1, 230);

    // Adds a row and its entry together. GetChoice uses the row number as the index into entries_,
    // so the list must stay unsorted.
    const auto addTemplatesOf = [&](const TUser& user, bool onlyShared) {
        const QString owner =
            user.IsRoot() ? Lng(NamedText::QtCommonTemplates) : QString::fromStdString(user.GetName());
        for (const TQTemplate* each : store.QuickTemplates(user).Templates()) {
            if (onlyShared && !each->Get(TQTemplate::kShared)) continue;
            entries_.push_back({user.Number(), each->StorageId()});
            auto* row =
                new QTreeWidgetItem(list_, {QString::fromStdString(each->Get(TQTemplate::kHandle)),
                                            QString::fromStdString(each->Get(TQTemplate::kName)), owner});
            row->setSizeHint(0, {0, fontMetrics().height() + 8});
        }
    };
    // Own templates come first and the search starts at the top, so a start text that fits several
    // templates selects one of the account's own before a common or shared one.
    if (!account.IsRoot()) addTemplatesOf(account, false);
    addTemplatesOf(store.Root(), false);
    for (const Ref<TUser>& other : store.Accounts().All())
        if (other.get() != &account && other->IsAvailable()) addTemplatesOf(*other, true);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setEnabled(!entries_.empty());
    auto* label = new QLabel(Lng(NamedText::QtAvailable));
    label->setBuddy(list_);
    auto* layout = new QFormLayout(this);
    layout->addRow(Lng(NamedText::QtQuickSearch), search_);
    layout->addRow(label);
    layout->addRow(list_);
    layout->addRow(buttons);

    list_->setCurrentItem(list_->topLevelItem(0));
    // Shortens the text from the end until Find selects a row. If only "ab" occurs in the list,
    // "abxy" goes to "abx" and then to "ab". A character stored as a surrogate pair takes two
    // QChars, which must go together. An empty text ends the loop.
    while (!startText.isEmpty() && !Find(startText, 0))
        startText.chop(startText.back().isLowSurrogate() ? 2 : 1);
    search_->setText(startText);
    (startText.isEmpty() ? static_cast<QWidget*>(list_) : search_)->setFocus();
    // Showing the dialog selects the text.
    QTimer::singleShot(0, this, [this] { search_->end(false); });

    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(list_, &QTreeWidget::itemDoubleClicked, this, &QDialog::accept);
    // Connected after the start text is set, because Find has already selected its row. Direction
    // 0 keeps the current row while it still matches the longer text.
    connect(search_, &QLineEdit::textChanged, this,
            [this](const QString& text) { ShowSearchResult(*search_, text.isEmpty() || Find(text, 0)); });
}

const TQTemplate* TQTSelector::GetChoice() const {
    const int row = list_->currentIndex().row();
    if (row < 0) return nullptr;
    const auto [number, storageId] = entries_[static_cast<std::size_t>(row)];
    const Ref<TUser> account =
        number == store_.Root().Number() ? Ref(&store_.Root()) : store_.Accounts().FindByNumber(number);
    return account ? static_cast<const TQTemplate*>(store_.QuickTemplates(*account).FindById(storageId))
                   : nullptr;
}

bool TQTSelector::Find(const QString& text, int direction) {
    const std::string wanted = FoldForSearch(text.toStdString());
    const int count = list_->topLevelItemCount(),
              start = std::max(list_->currentIndex().row(), 0) + direction;
    for (int i = 0; i < count; ++i) {
        // Adding count keeps the index from going negative, so the search wraps at both ends. With
        // 5 rows, row 0 and direction -1, start is -1 and the first row tried is (-1 + 5) % 5 = 4;
        // the last one tried is row 0 itself.
        QTreeWidgetItem* row = list_->topLevelItem((start + (direction < 0 ? -i : i) + count) % count);
        if (!HasText(row->text(0).toStdString(), wanted) && !HasText(row->text(1).toStdString(), wanted))
            continue;
        list_->setCurrentItem(row);
        return true;
    }
    return false;
}

void TQTSelector::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // Enter without Ctrl is left to QDialog, which presses the default button.
    if (isEnter && event->modifiers().testFlag(Qt::ControlModifier))
        Find(search_->text(), event->modifiers().testFlag(Qt::ShiftModifier) ? -1 : 1);
    else if (search_->hasFocus() && (event->key() == Qt::Key_Up || event->key() == Qt::Key_Down))
        Find({}, event->key() == Qt::Key_Up ? -1 : 1);
    else
        QDialog::keyPressEvent(event);
}

}
