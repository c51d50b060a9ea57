// The user's file may have been changed by anybody who can write it.

#include <cstddef>
#include <cstdint>

#include "ui/definitions/UserDefinitions.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    mailer::TPropertyManager manager;
    if (manager.CompileUser({reinterpret_cast<const char*>(data), size}) &&
        !manager.CompileUser(mailer::WriteUserChanges(manager)))
        __builtin_trap(); // what was read must be written so that it can be read again
    return 0;
}
