/*
 * Feeds arbitrary bytes to ReadRequest, so that libFuzzer can exercise the parser.
 */
#include <cstddef>
#include <cstdint>

#include "plugins/mapi/Wire.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    mailer::plugins::mapi::ReadRequest({reinterpret_cast<const char*>(data), size});
    return 0;
}
