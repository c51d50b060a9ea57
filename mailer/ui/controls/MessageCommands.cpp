#include "ui/controls/MessageCommands.h"

#include <algorithm>

namespace mailer {

namespace {

// These concern no message of the list.
constexpr NameId kIndependent[] = {
    "ActionEditSbmForms"_id, "AddrBook"_id,   "CreateMessage"_id, "GetFavourite"_id,
    "HideQSearch"_id,        "MsgSearch"_id,  "NewMessageQT"_id,  "PrintSetup"_id,
    "QSearchCopy"_id,        "QSearchCut"_id, "QSearchPaste"_id,  "QSearchSelectAll"_id,
    "QuickSearch"_id,        "SubmitForm"_id, "ViewAddrAuto"_id,  "ViewMemoAuto"_id};

}

MessageCommands::MessageCommands(TPropertyCollection& commands) : commands_(commands) {
    commands.AddClient(this);
}

MessageCommands::~MessageCommands() { commands_.RemoveClient(this); }

void MessageCommands::SetInUse(bool isInUse) {
    isInUse_ = isInUse;
    for (const auto& property : commands_.Properties()) PropertyStateChanged(*property, StateChange::Enabled);
    if (isInUse)
        for (const NameId command : std::exchange(waiting_, {})) commands_.SetEnabled({command}, true);
}

void MessageCommands::PropertyStateChanged(TProperty& property, StateChange change) {
    if (isInUse_ || change != StateChange::Enabled || !property.IsEnabled() ||
        std::ranges::count(kIndependent, property.Id()) > 0)
        return;
    waiting_.insert(property.Id());
    property.SetEnabled(false);
}

}
