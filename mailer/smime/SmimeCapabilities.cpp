/*
 * Stores the list as nested fields, each with a tag, a length and a value. An entry is a field
 * with tag 1 whose value consists of fields again, and tag 0 ends an entry as well as the list.
 * Writer and reader must agree on the tags. Reading stops at the first flaw and keeps the entries
 * before it.
 */
#include "smime/SmimeCapabilities.h"

#include <optional>

namespace mailer {

namespace {

// Groups of 7 bits, the highest first; every byte but the last has its highest bit set.
void AppendPacked(std::string& bytes, std::uint32_t number) {
    // Leading groups without a set bit are left out: 300 splits into 2 and 44 and becomes 82 2C,
    // while 0 is the single byte 00.
    for (int shift = 28; shift > 0; shift -= 7)
        if (number >> shift != 0) bytes += static_cast<char>((number >> shift & 0x7F) | 0x80);
    bytes += static_cast<char>(number & 0x7F);
}

std::optional<std::uint32_t> TakePacked(std::string_view& bytes) {
    std::uint64_t number = 0;
    // Five groups hold 35 bits, hence the wider type and the test against UINT32_MAX. A number
    // that does not end within five bytes or within the input is refused.
    for (std::size_t i = 0; i < 5 && i < bytes.size(); ++i) {
        const auto byte = static_cast<unsigned char>(bytes[i]);
        number = number << 7 | (byte & 0x7F);
        if (byte & 0x80) continue;
        bytes.remove_prefix(i + 1);
        if (number > UINT32_MAX) return std::nullopt;
        return static_cast<std::uint32_t>(number);
    }
    return std::nullopt;
}

struct Field {
    std::uint32_t tag;
    std::string_view value;
};

// The value is a view into the caller's bytes, and its size is compared with what is left before
// it is cut off.
std::optional<Field> TakeField(std::string_view& bytes) {
    const auto tag = TakePacked(bytes);
    const auto size = tag ? TakePacked(bytes) : std::nullopt;
    if (!size || *size > bytes.size()) return std::nullopt;
    const Field field{*tag, bytes.substr(0, *size)};
    bytes.remove_prefix(*size);
    return field;
}

void AppendField(std::string& bytes, std::uint32_t tag, std::string_view value) {
    AppendPacked(bytes, tag);
    AppendPacked(bytes, static_cast<std::uint32_t>(value.size()));
    bytes += value;
}

}

std::string PackSmimeCapabilities(const std::vector<TSCEmailCrAPI>& list) {
    std::string bytes;
    for (const TSCEmailCrAPI& entry : list) {
        std::string record;
        AppendField(record, 1, entry.address);
        AppendField(record, 2, std::string(1, static_cast<char>(entry.mark)));
        AppendField(record, 3, entry.first);
        AppendField(record, 4, entry.second);
        AppendField(record, 0, {});
        AppendField(bytes, 1, record);
    }
    AppendField(bytes, 0, {});
    return bytes;
}

std::vector<TSCEmailCrAPI> UnpackSmimeCapabilities(std::string_view bytes) {
    std::vector<TSCEmailCrAPI> list;
    while (auto record = TakeField(bytes)) {
        if (record->tag != 1) break;
        TSCEmailCrAPI entry;
        auto field = TakeField(record->value);
        // Unknown tags are skipped, and of a repeated tag the last value counts.
        for (; field && field->tag != 0; field = TakeField(record->value)) {
            if (field->tag == 1) entry.address = field->value;
            if (field->tag == 2 && field->value.size() == 1)
                entry.mark = static_cast<std::uint8_t>(field->value[0]);
            if (field->tag == 3) entry.first = field->value;
            if (field->tag == 4) entry.second = field->value;
        }
        // An entry is kept only if its end field was reached and nothing follows it, so half an
        // entry is never added.
        if (!field || !record->value.empty()) break;
        list.push_back(std::move(entry));
    }
    return list;
}

}
