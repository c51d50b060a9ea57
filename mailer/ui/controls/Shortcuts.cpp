/*
 * Translates shortcut texts to key sequences and back, and decides which command a pressed key
 * runs. Qt only detects the key: each QShortcut made by ShortcutMap::Add() leads to Dispatch(),
 * which makes its own choice by walking from the focus outwards. PressKey() takes the same path
 * for another window by setting passedTo, which Dispatch() uses once in place of the focus. The
 * keypad flag is kept in the entry and read from the keyboard state, as the QShortcuts are made
 * without it.
 */
#include "ui/controls/Shortcuts.h"

#include <QApplication>
#include <QShortcut>
#include <QToolBar>
#include <QWidget>
#include <algorithm>
#include <utility>

#include "ui/controls/PressKey.h"

namespace mailer {
namespace {

// Key names that differ from Qt's.
constexpr std::pair<const char*, Qt::Key> kKeys[] = {
    {"BkSp", Qt::Key_Backspace}, {"Enter", Qt::Key_Return}, {"Esc", Qt::Key_Escape},
    {"Ins", Qt::Key_Insert},     {"Del", Qt::Key_Delete},   {"PgUp", Qt::Key_PageUp},
    {"PgDn", Qt::Key_PageDown},  {"Space", Qt::Key_Space},
};

QWidget* passedTo = nullptr; // the window that another one is passing a key to

// Qt ignores that modifier when it looks for a shortcut, and finds none that has it.
QKeySequence WithoutKeypad(const QKeySequence& key) {
    return QKeyCombination(key[0].keyboardModifiers() & ~Qt::KeypadModifier, key[0].key());
}

}

// Strips prefixes in any order and letter case until a pass finds none. "Ctrl+Num +" loses "Ctrl+"
// and "Num " in the first pass, which leaves "+" for Qt to parse. A text that leaves no known key
// gives an empty sequence.
QKeySequence KeyOf(std::string_view shortcut) {
    QString text = QString::fromUtf8(shortcut.data(), static_cast<qsizetype>(shortcut.size()));
    Qt::KeyboardModifiers modifiers;
    for (bool found = true; found;) {
        found = false;
        for (const auto& [name, modifier] : {std::pair{"Ctrl+", Qt::ControlModifier},
                                             {"Shift+", Qt::ShiftModifier},
                                             {"Alt+", Qt::AltModifier},
                                             {"Num ", Qt::KeypadModifier}}) {
            const QString prefix = QString::fromLatin1(name);
            if (!text.startsWith(prefix, Qt::CaseInsensitive)) continue;
            text.remove(0, prefix.size());
            modifiers |= modifier;
            found = true;
        }
    }
    for (const auto& [name, key] : kKeys)
        if (text.compare(QLatin1String(name), Qt::CaseInsensitive) == 0)
            return QKeySequence(QKeyCombination(modifiers, key));
    const QKeySequence key = QKeySequence::fromString(text, QKeySequence::PortableText);
    if (key.isEmpty() || key[0].key() == Qt::Key_unknown) return {};
    return QKeySequence(QKeyCombination(modifiers, key[0].key()));
}

// Writes the modifiers in a fixed order, so equal keys give equal texts: "Ctrl+Shift+R" read by
// KeyOf() comes back as "Shift+Ctrl+R". Only the first key of a sequence is written.
std::string ShortcutOf(const QKeySequence& key) {
    if (key.isEmpty()) return {};
    const auto modifiers = key[0].keyboardModifiers();
    std::string text;
    if (modifiers & Qt::ShiftModifier) text += "Shift+";
    if (modifiers & Qt::ControlModifier) text += "Ctrl+";
    if (modifiers & Qt::AltModifier) text += "Alt+";
    if (modifiers & Qt::KeypadModifier) text += "Num ";
    for (const auto& [name, known] : kKeys)
        if (known == key[0].key()) return text + name;
    return text + QKeySequence(key[0].key()).toString(QKeySequence::PortableText).toStdString();
}

void ShortcutMap::Add(QWidget* scope, const QKeySequence& key, const void* owner, Run run) {
    if (key.isEmpty()) return;
    // The widget owns the shortcut; when it dies, both QPointers of the entry become null.
    auto* shortcut = new QShortcut(WithoutKeypad(key), scope);
    shortcut->setContext(scope->isWindow() ? Qt::WindowShortcut : Qt::WidgetWithChildrenShortcut);
    connect(shortcut, &QShortcut::activated, this, [this, shortcut] { Dispatch(shortcut); });
    // Qt emits this instead when several active shortcuts share the key, which is normal here,
    // since Dispatch() settles it.
    connect(shortcut, &QShortcut::activatedAmbiguously, this, [this, shortcut] { Dispatch(shortcut); });
    const bool isOnKeypad = key[0].keyboardModifiers().testFlag(Qt::KeypadModifier);
    entries_.push_back({scope, shortcut, owner, std::move(run), isOnKeypad});
}

void ShortcutMap::Remove(const void* owner) {
    for (const Entry& entry : entries_)
        if (entry.owner == owner) delete entry.shortcut;
    // Entries whose widget took the shortcut with it go as well, whoever owned them.
    std::erase_if(entries_, [&](const Entry& entry) { return entry.owner == owner || !entry.shortcut; });
}

// Begins at the focus, whichever window it is in: the shortcuts of a window are also activated in its tool
// windows, which may have commands of their own for the same keys.
void ShortcutMap::Dispatch(const QShortcut* pressed) {
    const QKeySequence key = pressed->key();
    const bool isOnKeypad = QGuiApplication::keyboardModifiers().testFlag(Qt::KeypadModifier);
    QWidget* inner = std::exchange(passedTo, nullptr);
    if (!inner) inner = QApplication::focusWidget();
    if (!inner) inner = qobject_cast<QWidget*>(pressed->parent());
    // A nearer widget beats a better match: with "+" on a pane and "Num +" on its window, the
    // keypad's plus pressed in the pane tries the pane's command first.
    while (inner) {
        // Any shortcut answers to the keypad, but those for the keypad come first.
        for (const bool onlyKeypad : {true, false}) {
            if (onlyKeypad && !isOnKeypad) continue;
            // An index stays usable if a command that returns false has changed the entries.
            for (std::size_t i = 0; i < entries_.size(); ++i) {
                const Entry& entry = entries_[i];
                if (entry.isOnKeypad != onlyKeypad || entry.scope != inner || !entry.shortcut ||
                    entry.shortcut->key() != key)
                    continue;
                if (const Run run = entry.run; run()) return; // a copy: the command may rebuild everything
            }
        }
        // A floating toolbar is a part of its window.
        const bool isOutermost = inner->isWindow() && !qobject_cast<QToolBar*>(inner);
        inner = isOutermost ? nullptr : inner->parentWidget();
    }
}

bool PressKey(QWidget& window, const QKeySequence& key) {
    const auto shortcuts = window.findChildren<QShortcut*>(QString(), Qt::FindDirectChildrenOnly);
    // Any shortcut with this key will do, because Dispatch() picks the command by key. True means
    // only that one was found, not that a command ran.
    const auto meant = std::ranges::find(shortcuts, WithoutKeypad(key), &QShortcut::key);
    if (meant == shortcuts.end()) return false;
    passedTo = &window;
    emit(*meant)->activated();
    passedTo = nullptr;
    return true;
}

}
