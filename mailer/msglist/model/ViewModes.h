#pragma once

#include <optional>
#include <string>
#include <vector>

#include "core/DataContainer.h"
#include "msglist/model/ListColumns.h"

namespace mailer {
class TViewMode;
}

// The columns and sort keys in a view mode's properties, and the fixed-size record of older data. A mode is
// a TViewMode of the configuration database, or a plain bag with the same properties.
namespace mailer::msglist {

struct ViewColumn {
    int kind = 0;
    int width = 0;
    int style = 0; // only carried along

    bool operator==(const ViewColumn&) const = default;
};

// A mode has one level for each kind of threading.
struct ViewLevel {
    std::vector<ViewColumn> columns;
    std::vector<int> sortKeys; // never empty; 0 sorts by nothing

    bool operator==(const ViewLevel&) const = default;
};

ViewLevel DefaultLevel(Threading threading);
// Returns the width of a column in the default levels, or 0.
int DefaultLayoutWidth(int kind);
Threading GetThreading(const TDataContainer& mode);
// A level without columns has the default ones.
ViewLevel GetLevel(const TDataContainer& mode, Threading threading);
void SetLevel(TDataContainer& mode, Threading threading, const ViewLevel& level);
// Returns whether the threading is valid and every level has columns of its own.
bool IsComplete(const TDataContainer& mode);
// Copies the other mode, with all levels filled in. The target keeps its name and identity.
void AssignViewMode(TDataContainer& target, const TDataContainer& other);
// Returns false for a mode whose changes are saved without a question.
bool NeedsSaveConfirmation(const TDataContainer& mode);

// The order of modes in menus: the generic one first, then by caption.
bool CompareForList(const TViewMode& a, const TViewMode& b);

// What the user can change in a list on screen.
struct ViewState {
    Threading threading = Threading::Flat;
    bool groupByDate = false;
    ViewLevel level;
};
struct ViewDifference {
    bool inLayout = false; // threading, date groups or columns
    bool inOrder = false;
    std::string lines; // for the user, each ending in CR LF
};
ViewDifference CompareWithViewMode(const ViewState& state, const TDataContainer& mode);
void SaveViewMode(const ViewState& state, TDataContainer& mode);

inline constexpr std::size_t kViewRecordSize = 602;

// A record holds 15 columns in a level; the least important ones are left out.
std::string ViewModeToRecord(const TDataContainer& mode);
// Returns the default mode for anything but a valid record.
TDataContainer ViewModeFromRecord(std::string_view record);
std::string ViewRecordToLegacy(std::string_view record);

}
