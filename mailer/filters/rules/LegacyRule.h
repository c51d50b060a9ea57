#pragma once

#include <array>
#include <bitset>
#include <string>
#include <vector>

#include "filters/rules/MessageFilter.h"

// The rule file of older versions, ACCOUNT.SRX. It is only read, and converted once.
namespace mailer::filters {

// One rule of the older file.
struct TMsgFilter {
    static constexpr std::size_t kKnownSendersBit = 76;

    std::string name;
    bool isActive = true;
    std::uint16_t hotkey = 0;
    // Paths as the file has them. The caller resolves them before the conversion.
    std::string sourceFolder, destinationFolder, copyFolder;
    // The lines of one list are joined by AND, the lists by OR. A line is a digit for the field, a digit
    // that is "0" for "contains", and the pattern.
    std::vector<std::vector<std::string>> conditions;
    std::bitset<88> options;

    std::string addGroups, deleteGroups;
    std::int32_t addFields = 0, deleteFields = 0; // bits for To, Cc, Bcc, From and Reply-To
    std::string forwardTemplate, confirmationTemplate, replyTemplate, newMessageTemplate, exportTemplate;
    std::string forwardAddress, redirectAddress, newMessageAddress;
    std::string commandLine, exportFile, extractDirectory, listFile, soundFile;
    std::int32_t actionColour = 0, conditionColour = 0;
    std::int32_t minSize = 0, maxSize = 0, minAge = 0, maxAge = 0;
    std::int32_t knownAddresses = 0, unknownAddresses = 0; // AddressChoice
    std::string knownGroup, unknownGroup;
    std::int32_t comparisonMode = 0, soundType = 0;
    TimeRange soundRange, conditionRange;
};

struct LegacyRuleFile {
    // Incoming, outgoing, read, replied and selective download. Names are unique within a list.
    std::array<std::vector<TMsgFilter>, 5> lists;
    // False when the file is damaged. The lists then hold the complete rules before the damage.
    bool isComplete = false;
};

LegacyRuleFile ReadLegacyRules(std::string_view bytes);

// `list` is the index of the record's list. `sourceFolderIds` is the source folder in the text form of
// TFolderIDList; rules for read and replied messages are restricted to it.
TMessageFilter ConvertLegacyRule(const TMsgFilter& old, std::size_t list, std::string sourceFolderIds);

}
