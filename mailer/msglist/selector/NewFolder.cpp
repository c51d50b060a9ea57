#include "msglist/selector/NewFolder.h"

#include <QInputDialog>
#include <algorithm>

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

Status CheckFolderName(std::string_view name) {
    const bool isValid = !name.ends_with('.') && std::ranges::none_of(name, [](char c) {
        return static_cast<unsigned char>(c) < ' ' ||
               std::string_view("\"*?/\\:").find(c) != std::string_view::npos;
    });
    return isValid ? Status() : Error(ErrorKind::Invalid, GetLng(NamedText::FldNameInvalid));
}

TMailFolder* AskForNewFolder(QWidget* owner, TMailFolder& parent, ServerFolderCommands::Created done) {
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
            server->Create(*place, name.toStdString(), std::move(done));
            return nullptr;
        }
        Status checked = CheckFolderName(name.toStdString());
        if (checked) {
            const auto made = place->Tree().Add(*place, name.toStdString());
            if (made) return *made;
            checked = made.error();
        }
        ShowError(owner, checked.error());
    }
}

}
