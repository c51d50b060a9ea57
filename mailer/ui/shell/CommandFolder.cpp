#include "ui/shell/CommandFolder.h"

#include "store/folders/MailStore.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer {

TMailFolder* CommandFolder(const Services& services) {
    const auto* other = services.interfaces.Find<ForFolder>();
    return other ? services.store.FindFolderByNumber(other->Number()) : services.selection.Folder();
}

Ref<TUser> CommandAccount(const Services& services) {
    const TMailFolder* folder = CommandFolder(services);
    return folder && !folder->Account().IsRoot() ? Ref<TUser>(&folder->Account()) : nullptr;
}

// The commands may be enabled for one of the folders only.
ForFolder::ForFolder(Services& services, const TMailFolder& folder)
    : services_(services), number_(folder.Number()), offer_(services.interfaces.Provide(*this)) {
    services.selection.stateChanged.Notify();
}

ForFolder::~ForFolder() {
    offer_.reset();
    services_.selection.stateChanged.Notify();
}

}
