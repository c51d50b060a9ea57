/*
 * Joins the editor page, the text commands and the command collection in one row of widgets. It is
 * a client of the collection until its destructor runs, and a change of any property there
 * refreshes the whole bar.
 */
#pragma once

#include <QStatusBar>
#include <vector>

#include "organizer/ui/notepad/PadCommands.h"

class QLabel;
class QToolButton;

namespace mailer::organizer {

// Shows the state of the current pad. All arguments must outlive it.
class PadStatusBar final : public QStatusBar, private IPropertyClient {
public:
    PadStatusBar(Services& services, PadPage& page, PadCommands& text, TPropertyCollection& commands);
    ~PadStatusBar() override { commands_.RemoveClient(this); }

private:
    QToolButton* AddButton(const char* name, const QString& hint);
    QToolButton* AddMenuButton(const char* name, const QString& hint, NameId popup);
    void PropertyChanged(TProperty&, NameId) override { Update(); }
    void Update();

    Services& services_;
    PadPage& page_;
    PadCommands& text_;
    TPropertyCollection& commands_;
    QLabel *const modified_, *const caret_;
    // Set in the constructor's body, so Update() must not run before that.
    QToolButton *block_, *languages_, *charset_;
    std::vector<std::pair<TProperty*, QToolButton*>> switches_;
    // Declared last and so destroyed first, before anything its callback uses.
    EventWatcher watcher_;
};

}
