#include "msglist/selector/NewFolder.h"

#include <QInputDialog>

#include "msglist/selector/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

ServerFolderCommands* serverCommands = nullptr;

}

void SetServerFolderCommands(ServerFolderCommands* commands) { serverCommands = commands; }

ServerFolderCommands* ServerCommandsFor(const TMailFolder& folder) {
    const TUser& account = folder.Account();
    const bool onServer =
        folder.IsRoot() ? !account.IsRoot() && account.GetProtocol() == MailProtocol::Imap : folder.IsImap();
    return onServer ? serverCommands : nullptr;
}

TMailFolder* AskForNewFolder(QWidget* owner, TMailFolder& parent) {
    MailStore& store = parent.Store();
    const std::uint32_t number = parent.Number();
    for (QString name;;) {
        bool accepted = false;
        name = QInputDialog::getText(owner, Lng(NamedText::NewFolderCaption), Lng(NamedText::NewFolderName),
                                     QLineEdit::Normal, name, &accepted)
                   .trimmed();
        TMailFolder* place = store.FindFolderByNumber(number);
        if (!accepted || !place || name.isEmpty()) return nullptr;
        if (ServerFolderCommands* server = ServerCommandsFor(*place)) {
            server->Create(*place, name.toStdString());
            return nullptr;
        }
        const auto made = place->Tree().Add(*place, name.toStdString());
        if (made) return *made;
        ShowError(owner, made.error());
    }
}

}
