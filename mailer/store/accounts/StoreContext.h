#pragma once

#include <filesystem>

#include "core/StoredFiles.h"
#include "core/platform/Clock.h"
#include "core/platform/RequestQueue.h"
#include "crypto/MasterKey.h"

namespace mailer {

// What one mail store works with. Whoever starts the program, or a test, makes it and keeps it alive longer
// than the store; two stores can live side by side.
struct StoreContext {
    std::filesystem::path dataFolder;
    StoredFiles& files;
    const crypto::SecretBox& secrets;
    const platform::Clock& clock;
    platform::RequestQueue& mainQueue;
};

}
