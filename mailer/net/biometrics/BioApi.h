#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/base/Result.h"

// The binding of the biometric library. Any thread may call these functions.
namespace mailer::net {

// Returns whether the library and all of its entry points exist. Only the first call tries to load it. The
// default is "DKBioAPI.so" in the system's library path.
bool LoadBioApi(const std::filesystem::path& file = "DKBioAPI.so");
// Makes the next LoadBioApi try again. No capture may be running.
void UnloadBioApi();

std::vector<std::string> GetBioReaders();

// Waits until the reader has delivered a biometric record. Fails if another capture is running.
Result<std::string> CaptureBioRecord(const std::string& reader);

}
