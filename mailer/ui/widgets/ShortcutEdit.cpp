#include "ui/widgets/ShortcutEdit.h"

#include <QKeyEvent>
#include <QPainter>

#include "ui/base/Colors.h"
#include "ui/base/LatinKey.h"
#include "ui/base/Lng.h"
#include "ui/widgets/TextNames.h"

namespace mailer {
namespace {

constexpr struct {
    std::int32_t bit;
    Qt::KeyboardModifier modifier;
} kModifiers[] = {{0x2000, Qt::ShiftModifier}, {0x4000, Qt::ControlModifier}, {0x8000, Qt::AltModifier}};

// Runs of consecutive codes that stand for consecutive keys.
constexpr struct {
    std::int32_t code;
    Qt::Key key;
    int count = 1;
    bool keypad = false;
} kKeyCodes[] = {
    {8, Qt::Key_Backspace},
    {9, Qt::Key_Tab},
    {13, Qt::Key_Return},
    {19, Qt::Key_Pause},
    {27, Qt::Key_Escape},
    {32, Qt::Key_Space},
    {33, Qt::Key_PageUp, 2},
    {35, Qt::Key_End},
    {36, Qt::Key_Home},
    {37, Qt::Key_Left, 4},
    {44, Qt::Key_Print},
    {45, Qt::Key_Insert, 2},
    {48, Qt::Key_0, 10},
    {65, Qt::Key_A, 26},
    {93, Qt::Key_Menu},
    {96, Qt::Key_0, 10, true},
    {106, Qt::Key_Asterisk, 6, true},
    {112, Qt::Key_F1, 24},
    {173, Qt::Key_VolumeMute},
    {174, Qt::Key_VolumeDown},
    {175, Qt::Key_VolumeUp},
    {176, Qt::Key_MediaNext},
    {177, Qt::Key_MediaPrevious},
    {178, Qt::Key_MediaStop},
    {179, Qt::Key_MediaPlay},
    {180, Qt::Key_LaunchMail},
    {186, Qt::Key_Semicolon},
    {187, Qt::Key_Equal},
    {188, Qt::Key_Comma, 4},
    {192, Qt::Key_QuoteLeft},
    {219, Qt::Key_BracketLeft, 3},
    {222, Qt::Key_Apostrophe},
};

bool IsModifier(int key) {
    return key == Qt::Key_Shift || key == Qt::Key_Control || key == Qt::Key_Alt || key == Qt::Key_AltGr ||
           key == Qt::Key_Meta || key == Qt::Key_unknown || key == 0;
}

}

QKeySequence KeyOfCode(std::int32_t code) {
    Qt::KeyboardModifiers modifiers;
    for (const auto& [bit, modifier] : kModifiers) modifiers.setFlag(modifier, code & bit);
    for (const auto& run : kKeyCodes) {
        const int offset = (code & 0xFF) - run.code;
        if (offset < 0 || offset >= run.count) continue;
        return QKeyCombination(modifiers.setFlag(Qt::KeypadModifier, run.keypad), Qt::Key(run.key + offset));
    }
    return {};
}

std::int32_t CodeOfKey(const QKeySequence& key) {
    if (key.isEmpty()) return 0;
    const Qt::KeyboardModifiers modifiers = key[0].keyboardModifiers();
    std::int32_t bits = 0;
    for (const auto& [bit, modifier] : kModifiers) bits |= modifiers & modifier ? bit : 0;
    for (const auto& run : kKeyCodes) {
        const int offset = key[0].key() - run.key;
        if (offset >= 0 && offset < run.count && run.keypad == bool(modifiers & Qt::KeypadModifier))
            return bits | (run.code + offset);
    }
    return 0;
}

TXShortcutEditor::TXShortcutEditor(QWidget* parent) : QLineEdit(parent) {
    setPlaceholderText(Lng(NamedText::ShortcutNone));
    setToolTip(Lng(NamedText::ShortcutEditHint));
    setAttribute(Qt::WA_InputMethodEnabled, false);
    setContextMenuPolicy(Qt::NoContextMenu);
    setAcceptDrops(false);
    setClearButtonEnabled(true);
    connect(this, &QLineEdit::textEdited, this, [this](const QString& text) {
        SetShortCut(text.isEmpty() ? QKeySequence() : shortcut_); // cleared, or pasted into with the mouse
    });
}

void TXShortcutEditor::SetShortCut(const QKeySequence& key) {
    setText(key.toString(QKeySequence::NativeText));
    if (std::exchange(shortcut_, key) != shortcut_) emit Changed();
}

void TXShortcutEditor::SetCommandMode(bool on) {
    commandMode_ = on;
    update();
}

bool TXShortcutEditor::event(QEvent* event) {
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut) SetCommandMode(false);
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride)
        return QLineEdit::event(event);
    event->accept();
    if (event->type() == QEvent::KeyPress) HandleKey(static_cast<QKeyEvent&>(*event));
    return true;
}

void TXShortcutEditor::HandleKey(const QKeyEvent& event) {
    if (IsModifier(event.key())) return;
    Qt::Key key = DigitKeyOf(event);
    if (key == Qt::Key_Backtab) key = Qt::Key_Tab;
    if (key == Qt::Key_Enter) key = Qt::Key_Return;
    Qt::KeyboardModifiers modifiers =
        event.modifiers() & (Qt::ShiftModifier | Qt::ControlModifier | Qt::AltModifier | Qt::KeypadModifier);
    // Only digits and operators are different keys on the keypad.
    if (key >= Qt::Key_Escape) modifiers &= ~Qt::KeypadModifier;
    const QKeyCombination pressed(modifiers, key);

    if (!commandMode_)
        return pressed == QKeyCombination(Qt::Key_Escape) ? SetCommandMode(true) : SetShortCut(pressed);
    SetCommandMode(false);
    if (onCommandKey && onCommandKey(pressed)) return;
    if (key == Qt::Key_Tab && !(modifiers & ~Qt::ShiftModifier))
        focusNextPrevChild(!modifiers);
    else
        SetShortCut(pressed == QKeyCombination(Qt::Key_Backspace) ? QKeySequence() : QKeySequence(pressed));
}

void TXShortcutEditor::paintEvent(QPaintEvent* event) {
    QLineEdit::paintEvent(event);
    if (!commandMode_) return;
    QPainter painter(this);
    painter.setPen(QPen(ErrorColor(palette()), 2));
    painter.drawRect(rect().adjusted(1, 1, -1, -1));
}

}
