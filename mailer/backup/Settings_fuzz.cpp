#include <cstdint>

#include "backup/SettingStreams.h"
#include "store/config/Settings.h"
#include "store/folders/OldFolders.h"

using namespace mailer;

// The input is tried as each of the small files that a restore parses itself.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    Settings settings;
    (void)backup::ReadHotKeys(bytes, settings);
    (void)backup::ReadEditorSettings(bytes, settings);
    (void)ReadOldFolders(bytes);
    return 0;
}
