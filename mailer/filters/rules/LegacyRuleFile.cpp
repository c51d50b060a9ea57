#include <map>
#include <set>

#include "core/ByteReader.h"
#include "core/TaggedInteger.h"
#include "core/Unicode.h"
#include "filters/rules/LegacyRule.h"

namespace mailer::filters {

namespace {

using R = TMsgFilter;

constexpr std::int32_t kEndTag = 0, kConditionTag = 3, kActiveTag = 4, kOptionsTag = 5, kAddFieldsTag = 21,
                       kDeleteFieldsTag = 22, kHotkeyTag = 23, kSoundRangeTag = 36, kConditionRangeTag = 37,
                       kFirstListTag = 30'000, kLastListTag = 50'000;

struct TextTag {
    std::int32_t tag;
    std::string R::* member;
    std::int32_t utf8Tag = 0; // its value wins when both are present
};
constexpr TextTag kTextTags[] = {
    {1, &R::name},
    {2, &R::sourceFolder},
    {6, &R::replyTemplate, 40},
    {7, &R::forwardAddress},
    {8, &R::redirectAddress},
    {9, &R::newMessageAddress},
    {10, &R::newMessageTemplate, 41},
    {11, &R::commandLine},
    {12, &R::copyFolder},
    {13, &R::addGroups},
    {14, &R::deleteGroups},
    {15, &R::forwardTemplate, 42},
    {16, &R::confirmationTemplate, 43},
    {17, &R::exportFile},
    {18, &R::destinationFolder},
    {19, &R::extractDirectory},
    {31, &R::knownGroup},
    {32, &R::unknownGroup},
    {34, &R::soundFile},
    {38, &R::listFile},
    {39, &R::exportTemplate, 44},
};
constexpr std::pair<std::int32_t, std::int32_t R::*> kNumberTags[] = {
    {20, &R::actionColour},   {24, &R::conditionColour}, {25, &R::minSize},        {26, &R::maxSize},
    {27, &R::minAge},         {28, &R::maxAge},          {29, &R::knownAddresses}, {30, &R::unknownAddresses},
    {33, &R::comparisonMode}, {35, &R::soundType},
};

void ReadFixedField(R& rule, std::int32_t tag, std::string_view payload) {
    std::string padded(payload.substr(0, 11));
    padded.resize(11);
    ByteReader value(padded);
    for (const auto& [own, member] : kNumberTags)
        if (tag == own) rule.*member = value.I32();
    if (tag == kActiveTag) rule.isActive = value.U8() != 0;
    if (tag == kAddFieldsTag) rule.addFields = value.U8();
    if (tag == kDeleteFieldsTag) rule.deleteFields = value.U8();
    if (tag == kHotkeyTag) rule.hotkey = value.U16();
    if (tag == kSoundRangeTag || tag == kConditionRangeTag)
        (tag == kSoundRangeTag ? rule.soundRange : rule.conditionRange) =
            TimeRange{value.U16(), value.U16(), value.U16(), value.U16()};
    for (std::size_t bit = 0; tag == kOptionsTag && bit < rule.options.size(); ++bit)
        rule.options[bit] = padded[bit / 8] >> bit % 8 & 1;
}

R ReadRule(ByteReader& reader, bool isOutgoing, bool endHasLength) {
    R rule;
    rule.addFields = rule.deleteFields = isOutgoing ? 7 : 8;
    std::map<std::int32_t, std::vector<std::string>> lists; // by tag
    std::set<std::int32_t> seen;
    for (std::int32_t tag; (tag = ReadTaggedInteger(reader)) != kEndTag; seen.insert(tag)) {
        const std::string_view payload = reader.Bytes(static_cast<std::uint32_t>(ReadTaggedInteger(reader)));
        for (const TextTag& text : kTextTags)
            if (tag == text.utf8Tag || (tag == text.tag && !seen.contains(text.utf8Tag)))
                rule.*text.member = TextOfBytes(payload);
        if (tag == kConditionTag) lists[tag].push_back(TextOfBytes(payload));
        if (tag >= kFirstListTag && tag <= kLastListTag)
            for (const std::string_view line : SplitLines(payload)) lists[tag].push_back(TextOfBytes(line));
        ReadFixedField(rule, tag, payload);
    }
    if (endHasLength && ReadTaggedInteger(reader) != 0) reader.Fail();
    lists[kConditionTag]; // The first list keeps its place even when it is empty.
    for (auto& [tag, lines] : lists) rule.conditions.push_back(std::move(lines));
    return rule;
}

void MakeNamesUnique(std::vector<R>& rules) {
    std::set<std::string> taken;
    std::map<std::string, int> lastNumber;
    for (R& rule : rules) {
        const std::string name = rule.name;
        while (!taken.insert(FoldCase(rule.name)).second)
            rule.name = name + " #" + std::to_string(++lastNumber[FoldCase(name)]);
    }
}

LegacyRuleFile ReadFile(std::string_view bytes, bool endHasLength) {
    LegacyRuleFile file;
    ByteReader reader(bytes);
    const std::int32_t listCount = ReadTaggedInteger(reader);
    for (std::int32_t list = 0; list < listCount && reader.Ok(); ++list)
        for (std::int32_t count = ReadTaggedInteger(reader); count > 0 && reader.Ok(); --count) {
            R rule = ReadRule(reader, list == 1, endHasLength);
            if (reader.Ok() && list < std::ssize(file.lists)) file.lists[list].push_back(std::move(rule));
        }
    for (std::vector<R>& rules : file.lists) MakeNamesUnique(rules);
    file.isComplete = reader.Ok() && reader.Remaining() == 0;
    return file;
}

}

// The end tag of a rule is accepted both alone and with a length of zero.
LegacyRuleFile ReadLegacyRules(std::string_view bytes) {
    LegacyRuleFile file = ReadFile(bytes, false);
    if (file.isComplete) return file;
    LegacyRuleFile other = ReadFile(bytes, true);
    return other.isComplete ? other : file;
}

}
