#include "ui/widgets/HistoryCombo.h"

#include <QAbstractItemView>
#include <QKeyEvent>
#include <QWheelEvent>
#include <algorithm>

namespace mailer {

HistoryCombo::HistoryCombo(QWidget* parent) : QComboBox(parent) {
    setEditable(true);
    setInsertPolicy(NoInsert);
    setCompleter(nullptr); // Completion would change the case of a search text.
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    setMinimumContentsLength(20);
    view()->installEventFilter(this);
}

void HistoryCombo::FillCombo(std::shared_ptr<TInputHistory> history, std::string name) {
    history_ = std::move(history);
    name_ = std::move(name);
    ShowEntries();
}

void HistoryCombo::AddFromCombo() {
    if (!history_) return;
    history_->AddEntry(name_, currentText().toStdString());
    ShowEntries();
}

void HistoryCombo::ShowEntries() {
    const QSignalBlocker quiet(this);
    const QString typed = currentText();
    clear();
    if (history_)
        for (const std::string& entry : history_->GetHistory(name_)) addItem(QString::fromStdString(entry));
    setCurrentIndex(-1);
    setEditText(typed);
}

// Scrolling past the field must not replace its text.
void HistoryCombo::wheelEvent(QWheelEvent* event) { event->ignore(); }

bool HistoryCombo::eventFilter(QObject* watched, QEvent* event) {
    if (watched != view() || event->type() != QEvent::KeyPress || !history_) return false;
    const auto& key = static_cast<const QKeyEvent&>(*event);
    if (key.key() != Qt::Key_Delete || key.modifiers() & ~Qt::KeypadModifier) return false;
    const int row = view()->currentIndex().row();
    if (row < 0) return true;
    history_->RemoveEntry(name_, itemText(row).toStdString());
    removeItem(row);
    view()->setCurrentIndex(model()->index(std::min(row, count() - 1), 0));
    return true;
}

}
