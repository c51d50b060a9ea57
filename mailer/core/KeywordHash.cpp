#include "core/KeywordHash.h"

#include <zlib.h>

namespace mailer {

std::uint32_t BufCrc32(std::string_view bytes, std::uint32_t start) {
    if (bytes.empty()) return start; // zlib resets the checksum when given a null pointer
    return ~static_cast<std::uint32_t>(
        ::crc32_z(~start, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()));
}

}
