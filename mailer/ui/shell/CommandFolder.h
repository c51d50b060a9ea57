#pragma once

#include "core/Ref.h"
#include "ui/shell/Interfaces.h"

namespace mailer {

class TMailFolder;
class TUser;
struct Services;

// Return what a command of the main window about a folder or an account applies to. That is the selected
// folder, unless another window runs the command for a folder of its own. Main thread only.
TMailFolder* CommandFolder(const Services& services);
Ref<TUser> CommandAccount(const Services& services);

// While this exists, the main window's commands apply to another folder, which does not become selected
// there.
class ForFolder {
public:
    ForFolder(Services& services, const TMailFolder& folder);
    ForFolder(const ForFolder&) = delete;
    ~ForFolder();

    std::uint32_t Number() const { return number_; }

private:
    Services& services_;
    const std::uint32_t number_;
    Interfaces::Offer offer_;
};

}
