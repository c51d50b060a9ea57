/*
 * Runs the calculator on arbitrary bytes and ignores the result, errors included.
 */
#include <cstdint>

#include "editctl/calculator/Calculator.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    mailer::editctl::Calculate({reinterpret_cast<const char*>(data), size});
    return 0;
}
