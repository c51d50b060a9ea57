/*
 * Maps the bits of one hexadecimal header value to this program's own message flags through a
 * table.
 */
#include "backup/import/MozillaStatus.h"

#include <charconv>

#include "core/Ascii.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer::backup {

std::uint32_t FlagsOfMozillaStatus(std::string_view status, std::uint32_t otherwise) {
    std::uint32_t bits = 0;
    const std::string_view digits = Trim(status);
    const auto parsed = std::from_chars(digits.data(), digits.data() + digits.size(), bits, 16);
    // The whole text has to be a number: "0x1" stops at the x and gives `otherwise`. "0011" is
    // 0x11 and gives Read; its bit 0x10 has no row in the table and is ignored.
    if (digits.empty() || parsed.ec != std::errc() || parsed.ptr != digits.data() + digits.size())
        return otherwise;
    constexpr struct {
        std::uint32_t theirs, ours;
    } kFlags[] = {{0x0001, MessageFlag::Read},
                  {0x0002, MessageFlag::Replied},
                  {0x0004, MessageFlag::Flagged},
                  {0x0008, MessageFlag::Deleted},
                  {0x1000, MessageFlag::Forwarded}};
    std::uint32_t flags = 0;
    for (const auto& [theirs, ours] : kFlags)
        if (bits & theirs) flags |= ours;
    return flags;
}

}
