/*
 * Builds, inverts and serialises byte maps that start from the identity, so a byte without an
 * entry stands for itself.
 */
#include "settings/preferences/pages/TranslationTable.h"

#include <numeric>

namespace mailer::preferences {

UserCharset::Map IdentityTable() {
    UserCharset::Map table;
    std::iota(table.begin(), table.end(), 0);
    return table;
}

UserCharset::Map InvertTable(const UserCharset::Map& table) {
    UserCharset::Map inverse = IdentityTable();
    // With 'a' mapped to 'x' alone, the inverse sends 'x' to 'a' and leaves 'a' as it is.
    for (int source = kFirstMappedByte; source < std::ssize(table); ++source)
        if (table[source] != source && table[source] >= kFirstMappedByte) inverse[table[source]] = source;
    return inverse;
}

UserCharset::Map TableOfFile(std::string_view bytes) {
    UserCharset::Map table = IdentityTable();
    for (; bytes.size() >= 2; bytes.remove_prefix(2)) {
        // Unsigned, so that bytes from 128 up pass the range test and index the table from its
        // front.
        const unsigned char source = bytes[0], target = bytes[1];
        if (source >= kFirstMappedByte && target >= kFirstMappedByte) table[source] = target;
    }
    return table;
}

std::string FileOfTable(const UserCharset::Map& table) {
    std::string bytes;
    for (int source = kFirstMappedByte; source < std::ssize(table); ++source)
        if (table[source] != source && table[source] >= kFirstMappedByte)
            bytes += {char(source), char(table[source])};
    return bytes;
}

}
