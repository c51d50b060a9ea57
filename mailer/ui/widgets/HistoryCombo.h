#pragma once

#include <QComboBox>
#include <memory>
#include <string>

#include "store/config/InputHistory.h"

namespace mailer {

// A text field whose drop-down list offers one list of an input history. Delete in the open list removes the
// highlighted entry from the history.
//
//     combo->FillCombo(store.History(account), "SearchText");
//     if (dialog.exec() == QDialog::Accepted) combo->AddFromCombo();
class HistoryCombo final : public QComboBox {
    Q_OBJECT
public:
    explicit HistoryCombo(QWidget* parent = nullptr);

    // Offers the entries of the named list and keeps the field's text. The history may be null.
    void FillCombo(std::shared_ptr<TInputHistory> history, std::string name);
    // Records the field's text as the most recent entry.
    void AddFromCombo();

protected:
    void wheelEvent(QWheelEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void ShowEntries();

    std::shared_ptr<TInputHistory> history_;
    std::string name_;
};

}
