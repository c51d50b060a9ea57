#pragma once

#include <cstdint>

#include "core/ByteReader.h"

namespace mailer {

// Reads an integer of an older version's rule or folder file: a type byte and one, two or four bytes.
inline std::int32_t ReadTaggedInteger(ByteReader& reader) {
    enum Type { Int8 = 2, Int16 = 3, Int32 = 4 };
    switch (reader.U8()) {
        case Int8:
            return static_cast<std::int8_t>(reader.U8());
        case Int16:
            return static_cast<std::int16_t>(reader.U16());
        case Int32:
            return reader.I32();
        default:
            reader.Fail();
            return 0;
    }
}

}
