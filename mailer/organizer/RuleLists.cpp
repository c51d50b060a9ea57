#include "organizer/RuleLists.h"

#include <algorithm>
#include <cstdint>
#include <string>

#include "core/Ascii.h"

namespace mailer::organizer {

namespace {

std::string WithoutSpaces(std::string_view text) {
    std::string compact = ToUpperAscii(text);
    std::erase_if(compact, IsSpace);
    return compact;
}

// Removes a leading sign and returns true if it was a minus.
bool TakeSign(std::string_view& item) {
    const bool isNegative = item.starts_with('-');
    if (isNegative || item.starts_with('+')) item.remove_prefix(1);
    return isNegative;
}

}

std::bitset<64> ReadMask(std::string_view text, int size) {
    const std::string compact = WithoutSpaces(text);
    std::bitset<64> mask;
    bool hasItem = false;
    for (std::string_view item : Split(compact, ',')) {
        TakeSign(item);
        const bool hasStep = item.find('/') != item.npos;
        std::string_view range = CutToken(item, '/');
        const auto step = hasStep ? ParseInteger<std::uint16_t>(item) : 1;
        const bool isAll = range == "*", isRange = isAll || range.find('-') != range.npos;
        const auto first = isAll ? 0 : ParseInteger<std::uint16_t>(CutToken(range, '-'));
        const auto last = isAll ? std::uint16_t(size) : isRange ? ParseInteger<std::uint16_t>(range) : first;
        if (!first || !last || !step || (hasStep && !isRange)) continue;
        hasItem = true;
        if (!isRange && *first >= size) continue;
        const int end = *last < *first ? *last + size : *last;
        for (int value = *first, count = 0; value <= end && count < size; ++count) {
            mask.set(std::size_t(value % size));
            value += std::max<int>(*step, 1);
        }
    }
    return hasItem ? mask : std::bitset<64>((std::uint64_t{1} << size) - 1);
}

std::vector<ListItem> ReadList(std::string_view text) {
    constexpr std::string_view kWeekDays[] = {"MO", "TU", "WE", "TH", "FR", "SA", "SU"};
    const std::string compact = WithoutSpaces(text);
    std::vector<ListItem> items;
    for (std::string_view word : Split(compact, ',')) {
        ListItem item{.isFromEnd = TakeSign(word)};
        for (int day = 1; day <= 7; ++day)
            if (word.ends_with(kWeekDays[day - 1])) item.weekDay = day;
        if (item.weekDay) word.remove_suffix(2);
        const auto value = item.weekDay && word.empty() ? 0 : ParseInteger<std::uint16_t>(word);
        if (!value) continue;
        item.value = *value;
        items.push_back(item);
    }
    return items;
}

}
