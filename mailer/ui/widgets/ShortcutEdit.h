#pragma once

#include <QKeySequence>
#include <QLineEdit>
#include <cstdint>
#include <functional>

namespace mailer {

// Settings store a shortcut as a key code in the low byte plus 0x2000 for Shift, 0x4000 for Ctrl and 0x8000
// for Alt. 0 stands for none, and for a key that has no code.
QKeySequence KeyOfCode(std::int32_t code);
std::int32_t CodeOfKey(const QKeySequence& key);

// A field that captures one key combination, including Tab, Enter and the arrow keys.
//
// Esc switches to command mode, which a red frame shows. The next key is then offered to onCommandKey. If
// that declines it, Tab moves the focus on, Backspace clears the field, and any other key is captured.
class TXShortcutEditor final : public QLineEdit {
    Q_OBJECT
public:
    explicit TXShortcutEditor(QWidget* parent = nullptr);

    QKeySequence ShortCut() const { return shortcut_; }
    void SetShortCut(const QKeySequence& key);

    // Returns true if it has handled the key.
    std::function<bool(QKeyCombination)> onCommandKey;

signals:
    void Changed();

protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void HandleKey(const QKeyEvent& event);
    void SetCommandMode(bool on);

    QKeySequence shortcut_;
    bool commandMode_ = false;
};

}
