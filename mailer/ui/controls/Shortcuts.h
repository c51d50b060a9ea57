#pragma once

#include <QKeySequence>
#include <QObject>
#include <QPointer>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

class QShortcut;
class QWidget;

namespace mailer {

// Shortcuts as definitions write them: "Ctrl+Shift+R", "Del", "BkSp", "Ctrl+Num +". Empty when it is none.
QKeySequence KeyOf(std::string_view shortcut);
std::string ShortcutOf(const QKeySequence& key);

// All shortcuts of the program. Several parts of a window may want the same key; the innermost one around the
// focus gets it, so that Del in the attachments pane deletes an attachment and elsewhere the message.
class ShortcutMap final : public QObject {
public:
    // False: not now, so that an outer part may have the key.
    using Run = std::function<bool()>;

    // The key works in the whole window when `scope` is one, otherwise while the focus is inside. It goes
    // with Remove(owner) or with the widget.
    void Add(QWidget* scope, const QKeySequence& key, const void* owner, Run run);
    void Remove(const void* owner);

private:
    struct Entry {
        QPointer<QWidget> scope;
        QPointer<QShortcut> shortcut;
        const void* owner;
        Run run;
        bool isOnKeypad;
    };
    void Dispatch(const QShortcut* pressed);

    std::vector<Entry> entries_;
};

}
