#pragma once

#include <array>
#include <optional>
#include <span>

#include "core/base/TextId.h"
#include "filters/conditions/Condition.h"
#include "filters/conditions/TextMatcher.h"

namespace mailer::filters {

// How a field of a condition is stored.
enum class FieldForm {
    Text,        // with the field escape
    Trimmed,     // the same, without surrounding white space
    Name,        // with the line escape
    Number,      // decimal
    Choice,      // decimal, below ConditionField::choices
    NegateOn1,   // "1" negates; any other text is "0"
    NegateOnAny, // any text but "0" negates
    Clock,       // "HHMM"
    Day,         // "YYYYMMDD"; the number is the day since 1970
};

struct ConditionField {
    std::string_view name;
    FieldForm form = FieldForm::Text;
    int choices = 0;
    int defaultNumber = 0;
};

// The fields of one condition, normalized and prepared for testing.
struct ConditionValues {
    std::vector<std::string> texts;
    std::array<std::int64_t, 3> numbers{};
    std::optional<TextMatcher> matcher; // of the text kinds
    std::vector<std::string> list;      // folded tag names or folder paths
};

// The editors that offer a kind of condition.
namespace ConditionEditor {
inline constexpr unsigned Rules = 1u << 0;
inline constexpr unsigned Search = 1u << 1; // view modes, message finder, folder properties, display filter
inline constexpr unsigned SelectiveDownload = 1u << 6;
}

// Everything that distinguishes one kind of condition.
struct ConditionKind {
    ConditionType type;
    TextId caption;
    std::span<const ConditionField> fields;
    std::string_view layout;    // the controls of the condition editor
    unsigned editors = 0;       // ConditionEditor bits
    unsigned flags = 0;         // ConditionFlag bits that do not depend on the fields
    bool startsSection = false; // menus show a separator before it
    bool (*match)(const ConditionValues&, TMsgSource&);
    // Null when the kind has no IMAP search form.
    SearchTerm (*search)(const ConditionValues&, std::chrono::sys_seconds now) = nullptr;
    // Fills `list`. May be null.
    void (*prepare)(ConditionValues&) = nullptr;
};

// All kinds, in the order of the condition menu.
std::span<const ConditionKind> ConditionKinds();
// Null for an unknown type.
const ConditionKind* FindConditionClass(int typeId);

// The form in which folder paths are compared: case-folded, without spaces around the names.
std::string NormalizeFolderPath(std::string_view path);

// The paths of a folder list are joined with ";". A ";" inside a path is doubled.
std::vector<std::string> SplitFolderList(std::string_view text);
std::string JoinFolderList(std::span<const std::string> paths);

// Tests a time of day, in minutes since midnight. Both bounds are excluded unless they are in the same hour.
// A range that ends in an earlier hour than it starts runs past midnight.
bool TimeInRange(int start, int end, int time);

}
