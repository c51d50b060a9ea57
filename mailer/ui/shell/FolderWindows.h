#pragma once

#include <vector>

#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {

class TMailFolder;

// The dialogs of the folder tools. Get it from Services::interfaces. Main thread only.
class FolderWindows {
public:
    enum class FolderKind { Ordinary, Virtual };
    // Shows the properties of a new folder, and creates it. Returns null if the user cancels.
    virtual TMailFolder* CreateFolder(QWidget* owner, TMailFolder& parent, FolderKind kind) = 0;

    struct RuleSets {
        bool incoming = false, outgoing = false, read = false, replied = false, manualOnly = false;
    };
    // Runs the modal dialog "Re-filter Messages" for all messages of the folders, with these choices preset.
    virtual void Refilter(QWidget* owner, const std::vector<TMailFolder*>& folders, const RuleSets& sets) = 0;

    // Opens the window that saves the attachments of these messages. Without `showOptions` it starts at once
    // and asks for the name of each file.
    virtual void ExtractAttachments(QWidget* owner, std::vector<MessageId> messages, bool showOptions) = 0;

protected:
    ~FolderWindows() = default;
};

}
