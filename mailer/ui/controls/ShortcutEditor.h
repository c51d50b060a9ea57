#pragma once

#include <QDialog>
#include <QKeySequence>
#include <string>
#include <vector>

class QKeySequenceEdit;
class QListWidget;
class QPushButton;

namespace mailer {

// The shortcuts of one menu item. The first one is shown beside it.
class ShortcutEditor final : public QDialog {
    Q_OBJECT
public:
    ShortcutEditor(QWidget* parent, const std::vector<std::string>& shortcuts, const QKeySequence& proposed);
    std::vector<std::string> Shortcuts() const;

private:
    void Add(const QKeySequence& key);
    void Move(int distance);
    void UpdateButtons();

    QKeySequenceEdit* keys_;
    QListWidget* list_;
    QPushButton *add_, *remove_, *up_, *down_;
};

}
