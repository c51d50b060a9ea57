#pragma once

#include <string>

#include "ui/shell/Notifier.h"

class QWidget;

namespace mailer {

class TQTemplate;
class TUser;

// The windows for quick templates. Get it from Services::interfaces. Main thread only.
class QuickTemplateWindows {
public:
    // Opens the quick templates editor with the account selected. With an owner it runs as a modal dialog.
    virtual void EditQuickTemplates(const TUser& account, QWidget* owner = nullptr) = 0;
    // Opens it with a new template that has this text.
    virtual void NewTemplate(const TUser& account, const std::string& text) = 0;
    // Lets the user choose among the templates that the account can use, starting with those that match
    // `startText`. Returns null if the user cancels. Use the result before returning to the event loop.
    virtual const TQTemplate* SelectQuickTemplate(QWidget* owner, const TUser& account,
                                                  const std::string& startText) = 0;
    // Call this after changing quick templates by other means. It refreshes the menus and fires `changed`.
    virtual void QuickTemplatesChanged() = 0;

    // Pointers to quick templates are no longer valid.
    Notifier<> changed;

protected:
    ~QuickTemplateWindows() = default;
};

}
