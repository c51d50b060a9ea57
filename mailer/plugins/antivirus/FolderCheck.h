#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "plugins/antivirus/AntiVirus.h"
#include "store/folders/FolderHandle.h"

namespace mailer::plugins {

// A check of all messages in some folders.
struct FolderCheck {
    // In the order of the dialog's list.
    enum class Action { RemoveParts, Cure, Delete, Quarantine };
    static Action DefaultAction(TAVSettings::Action setting);

    std::vector<Ref<FolderHandle>> folders;
    Action action = Action::Quarantine;
    bool compacts = true; // those folders in which a message was replaced or removed

    // These are called on the checking thread, with the numbers of folders.
    std::function<void(std::uint32_t folder, std::size_t messages)> folderBegun = [](auto, auto) {};
    std::function<void()> messageChecked = [] {};
    // A message is infected, or else it could not be checked.
    std::function<void(std::uint32_t folder, bool isInfected, std::string text)> found = [](auto, auto,
                                                                                            auto) {};
    std::function<void()> compacting = [] {};

    // Not for the main thread. An infected message that cannot be made clean goes into quarantine.
    void Run(const AntiVirus& antiVirus, std::stop_token stop) const;
};

}
