#include "msglist/selector/NewFolder.h"

#include <algorithm>

#include "core/Texts.h"
#include "msglist/selector/TextNames.h"
#include "store/folders/MailStore.h"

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

}
