#include <cstdlib>

#include "core/Unicode.h"
#include "store/accounts/OldSettings.h"

// Whatever the file holds, the settings are texts and numbers that can be stored and read again.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    using namespace mailer;
    const TDataContainer settings = ReadOldSettings({reinterpret_cast<const char*>(data), size});
    for (const auto& entry : settings.Entries())
        if (const auto* text = std::get_if<std::string>(&entry.value); text && !IsValidUtf8(*text))
            std::abort();
    TDataContainer again;
    if (!again.FromBytes(settings.ToBytes()) || !again.SameProperties(settings)) std::abort();
    return 0;
}
