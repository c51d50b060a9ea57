#pragma once

#include <QDialog>
#include <QKeySequence>
#include <functional>
#include <string>
#include <vector>

class QLabel;
class QListWidget;
class QPushButton;

namespace mailer {

class TXShortcutEditor;

// Edits the shortcuts of one menu item; the first is the one shown beside it. exec() returns Accepted if the
// user applied them.
class ShortcutEditor final : public QDialog {
    Q_OBJECT
public:
    // `ownerOf` returns the caption of another command that has a key, so that the user can be warned.
    ShortcutEditor(QWidget* parent, const std::vector<std::string>& shortcuts, const QKeySequence& proposed,
                   std::function<QString(const QKeySequence&)> ownerOf);

    // Includes a key that was pressed but not added yet.
    std::vector<std::string> Shortcuts() const;

    // Asks whether to apply the changes, if there are any.
    void reject() override;

private:
    void Add(const QKeySequence& key);
    void Move(int distance);
    bool RunCommandKey(QKeyCombination key);
    void UpdateButtons();

    const std::function<QString(const QKeySequence&)> ownerOf_;
    std::vector<std::string> original_;
    TXShortcutEditor* keys_;
    QLabel* taken_;
    QListWidget* list_;
    QPushButton *add_, *remove_, *up_, *down_;
};

}
