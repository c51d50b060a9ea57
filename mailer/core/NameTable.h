#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "core/Ascii.h"

namespace mailer {

// A constant map from keywords to values. Lookup compares the spelling and ignores ASCII case.
//
//     constexpr auto kTransferEncodings = MakeNameTable<TransferEncoding>({
//         {"base64", TransferEncoding::Base64},
//         {"quoted-printable", TransferEncoding::QuotedPrintable},
//     });
template <class Value, std::size_t N>
class NameTable {
public:
    struct Entry {
        std::string_view name;
        Value value;
    };

    constexpr explicit NameTable(const std::array<Entry, N>& entries) : entries_(entries) {
        for (std::size_t i = 1; i < N; ++i) // insertion sort: the tables are small and made by the compiler
            for (std::size_t j = i; j > 0 && CompareNoCase(entries_[j].name, entries_[j - 1].name) < 0; --j) {
                const Entry other = entries_[j];
                entries_[j] = entries_[j - 1];
                entries_[j - 1] = other;
            }
    }

    constexpr std::optional<Value> Find(std::string_view name) const {
        std::size_t low = 0, high = N;
        while (low < high) {
            const std::size_t middle = (low + high) / 2;
            const int order = CompareNoCase(entries_[middle].name, name);
            if (order == 0) return entries_[middle].value;
            (order < 0 ? low : high) = order < 0 ? middle + 1 : middle;
        }
        return std::nullopt;
    }
    constexpr Value FindOr(std::string_view name, Value other) const { return Find(name).value_or(other); }

    // Returns the alphabetically first name of a value, or an empty string.
    constexpr std::string_view NameOf(const Value& value) const {
        for (const Entry& entry : entries_)
            if (entry.value == value) return entry.name;
        return {};
    }

    constexpr auto begin() const { return entries_.begin(); }
    constexpr auto end() const { return entries_.end(); }

private:
    std::array<Entry, N> entries_;
};

template <class Value, std::size_t N>
constexpr NameTable<Value, N> MakeNameTable(const typename NameTable<Value, N>::Entry (&entries)[N]) {
    return NameTable<Value, N>(std::to_array(entries));
}

}
