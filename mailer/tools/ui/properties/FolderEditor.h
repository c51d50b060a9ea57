#pragma once

#include <cstdint>
#include <string>
#include <vector>

class QWidget;

namespace mailer {
struct Services;
class TMailFolder;
}

// The folder properties dialog. Nothing changes until the user chooses OK and all checks have passed. Main
// thread only.
namespace mailer::tools {

// Returns false if the user cancels.
bool EditFolder(Services& services, QWidget* owner, TMailFolder& folder);

struct NewFolderRequest {
    bool isVirtual = false;
    std::string name = {}; // The kind's usual name if empty.
    // For a virtual folder.
    std::string condition = {};
    std::int32_t fastSearch = 0;
    std::vector<TMailFolder*> sources = {};
};
// Returns the new folder, or null if the user cancels.
TMailFolder* EditNewFolder(Services& services, QWidget* owner, TMailFolder& parent,
                           const NewFolderRequest& request);

}
