#pragma once

#include <QDialog>
#include <QKeySequence>
#include <functional>
#include <string>
#include <vector>

class QKeySequenceEdit;
class QLabel;
class QListWidget;
class QPushButton;

namespace mailer {

// The shortcuts of one menu item. The first one is shown beside it.
class ShortcutEditor final : public QDialog {
    Q_OBJECT
public:
    // `ownerOf` names the other command that has a key, if any; the user is told.
    ShortcutEditor(QWidget* parent, const std::vector<std::string>& shortcuts, const QKeySequence& proposed,
                   std::function<QString(const QKeySequence&)> ownerOf);
    std::vector<std::string> Shortcuts() const;

private:
    void Add(const QKeySequence& key);
    void Move(int distance);
    void UpdateButtons();

    const std::function<QString(const QKeySequence&)> ownerOf_;
    QKeySequenceEdit* keys_;
    QLabel* taken_;
    QListWidget* list_;
    QPushButton *add_, *remove_, *up_, *down_;
};

}
