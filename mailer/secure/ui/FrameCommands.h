#pragma once

#include <QObject>

#include "secure/mail/SecureMail.h"
#include "smime/ui/CertificateWindows.h"
#include "ui/controls/CommandTable.h"

class QMenu;

namespace mailer::viewer {
class TMsgViewFrame;
}

namespace mailer::secure {

// The secure-mail commands of the window around one viewer frame, which owns this object.
class FrameCommands final : public QObject {
public:
    FrameCommands(viewer::TMsgViewFrame& frame, SecureMail& mail, smime::CertificateWindows& certificates);

    // Adds the entries of one object to the menu of the security button.
    void FillMenu(const Ref<SecurityObject>& object, QMenu& menu);

private:
    using Objects = std::vector<Ref<SecurityObject>>;

    static const Command<FrameCommands> kCommands[];
    void Verify(TProperty&);
    void Decrypt(TProperty&);
    void Import(TProperty&);
    void DecryptToFolder(TProperty&) { SaveDecryptedCopy(); }
    void RunTool(TProperty& command);
    bool HasMessage(NameId) const;
    bool HasAccount(NameId) const;

    Ref<TUser> Account() const;
    // Calls `use` with the objects of the selected message, after loading it if it is not shown.
    void WithObjects(void (FrameCommands::*use)(const Objects&));
    void ShowDetails(const Objects& objects);
    void ImportFrom(const Objects& objects);
    void SaveDecryptedCopy();
    // Checks the signatures again, after keys or trust have changed.
    void Reload();

    viewer::TMsgViewFrame& frame_;
    Services& services_;
    SecureMail& mail_;
    smime::CertificateWindows& certificates_;
    CommandRunner<FrameCommands> runner_;
    EventWatcher partWatcher_, selectionWatcher_;
};

}
