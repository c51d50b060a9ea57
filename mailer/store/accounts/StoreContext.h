#pragma once

#include <filesystem>

#include "core/StoredFiles.h"
#include "core/platform/Clock.h"
#include "core/platform/RequestQueue.h"
#include "crypto/MasterKey.h"

namespace mailer {

// The dependencies of one mail store. The application or test creates it, and it must outlive the store.
// Several stores can exist at once.
struct StoreContext {
    std::filesystem::path dataFolder;
    StoredFiles& files;
    const crypto::SecretBox& secrets;
    const platform::Clock& clock;
    platform::RequestQueue& mainQueue;
};

}
