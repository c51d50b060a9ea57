/*
 * Translates a view mode's numbered properties into levels of columns and sort keys and back, and
 * packs modes into a fixed-size record. Reading goes through GetLevel, which drops unknown
 * columns, limits ranges and falls back on defaults, so the functions that use its levels need no
 * such checks. SetLevel writes what it gets, up to the limits on counts. AssignViewMode sends each
 * level through both, and the record functions, the comparison and saving build on the same pair.
 */
#include "msglist/model/ViewModes.h"

#include <algorithm>

#include "core/ByteReader.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "store/config/ConfigItems.h"

namespace mailer::msglist {
namespace {

constexpr Property<bool> kRecordFlag{2, "RecordFlag"};
constexpr std::int32_t kSavedSilently = 4; // a value of TViewMode::kListKind
// With 80 columns the last style is at base + 479, below the sort keys' numbers from base + 499
// on. More than 83 columns would overlap them.
constexpr int kMaxColumns = 80, kMaxSortKeys = 32, kMaxWidth = 10'000;

// The property numbers of one level.
struct LevelIds {
    // For threading 1 the base is 2000: sort key 2001, column count 2002, then columns from 2003
    // on in steps of 6, so column 1 has kind 2009, width 2010 and style 2011. Modes are stored
    // under these numbers, so other arithmetic would not find their levels.
    explicit LevelIds(Threading threading) : base(1000 + 1000 * static_cast<std::uint32_t>(threading)) {}
    std::uint32_t SortKey() const { return base + 1; }
    std::uint32_t ColumnCount() const { return base + 2; }
    std::uint32_t Kind(int column) const { return base + 3 + 6 * column; }
    std::uint32_t Width(int column) const { return Kind(column) + 1; }
    std::uint32_t Style(int column) const { return Kind(column) + 2; }
    std::uint32_t KeyCount() const { return base + 499; }
    std::uint32_t Key(int index) const { return base + 500 + index; }
    std::uint32_t base;
};

// The record: the threading, five levels and a flag. A level: the sort key, 16 column slots and their count.
// A slot: width, kind, a zero byte and the style.
constexpr int kRecordLevels = 5, kRecordSlots = 16, kSlotSize = 7, kLevelSize = 120;
constexpr int kMinRecordColumns = 2, kMaxRecordColumns = 15;

using namespace ColumnKind;
// Lowest byte first on any platform: 300 becomes the bytes 2C 01 00 00 in hexadecimal.
void AppendInteger(std::string& record, int value) {
    for (int shift = 0; shift < 32; shift += 8) record += static_cast<char>(value >> shift);
}

// A higher importance number means less important, so the maximum goes first. The result of
// FindColumnInfo is used unchecked; the kinds must be known ones, as they are in levels from
// GetLevel.
void FitIntoRecord(std::vector<ViewColumn>& columns) {
    while (std::ssize(columns) > kMaxRecordColumns)
        columns.erase(std::ranges::max_element(
            columns, {}, [](const ViewColumn& each) { return FindColumnInfo(each.kind)->importance; }));
}

// Checks the size, the threading and the column counts. Kinds, widths and sort keys are taken as
// they come, because ViewModeFromRecord passes the result on to AssignViewMode.
std::optional<TDataContainer> ReadRecord(std::string_view record) {
    if (record.size() != kViewRecordSize) return std::nullopt;
    ByteReader in(record);
    TDataContainer mode;
    const int threading = in.U8();
    if (threading >= kThreadingCount) return std::nullopt;
    mode.Set(TViewMode::kThreading, threading);
    for (int index = 0; index < kRecordLevels; ++index) {
        ViewLevel level{.columns = std::vector<ViewColumn>(kRecordSlots), .sortKeys = {int(in.U32())}};
        for (ViewColumn& column : level.columns) {
            column.width = static_cast<int>(in.U32());
            column.kind = in.U8();
            in.U8();
            column.style = in.U8();
        }
        // The count follows the slots, so all 16 are read before the unused ones are cut off.
        // Stopping early would put the reader out of step for the next level.
        const std::uint32_t count = in.U32();
        if (count < kMinRecordColumns || count > kMaxRecordColumns) return std::nullopt;
        level.columns.resize(count);
        SetLevel(mode, Threading(index), level);
    }
    mode.Set(kRecordFlag, in.U8() != 0);
    return mode;
}

}

int DefaultLayoutWidth(int kind) {
    const ColumnInfo* info = FindColumnInfo(kind);
    return info ? info->width : 0;
}

ViewLevel DefaultLevel(Threading threading) {
    const auto make = [](int sortKey, std::initializer_list<int> kinds) {
        constexpr int kNumberStyle = 3;
        ViewLevel level{.columns = {}, .sortKeys = {sortKey}};
        for (const int kind : kinds)
            level.columns.push_back(
                {kind, DefaultLayoutWidth(kind), IsDateColumn(kind) || kind == Size ? kNumberStyle : 0});
        return level;
    };
    switch (threading) {
        case Threading::References:
        case Threading::ReferencesAndSubject:
            return make(Subject, {Subject, Status, Parked, Attachments, Flag, From, Received, Total, Unread,
                                  Created, Size});
        case Threading::Subject:
            return make(Subject,
                        {Subject, Parked, Attachments, Flag, Status, From, To, Received, Created, Size});
        case Threading::Sender:
            return make(From,
                        {From, Status, Parked, Attachments, Flag, To, Subject, Received, Created, Size});
        case Threading::Recipient:
            return make(To, {To, Status, Parked, Attachments, Flag, From, Subject, Received, Created, Size});
        default:
            return make(Received,
                        {Status, Parked, Attachments, Flag, From, To, Subject, Received, Created, Size});
    }
}

Threading GetThreading(const TDataContainer& mode) {
    const int kind = mode.Get(TViewMode::kThreading);
    return kind >= 0 && kind < kThreadingCount ? Threading(kind) : Threading::Flat;
}

// Unknown kinds and repeats of an earlier one are skipped, so there can be fewer columns than the
// stored count says. A count of zero or less leads to the default columns.
ViewLevel GetLevel(const TDataContainer& mode, Threading threading) {
    const LevelIds ids(threading);
    ViewLevel level;
    for (int i = 0; i < std::min(mode.GetInteger(ids.ColumnCount()), kMaxColumns); ++i) {
        const int kind = mode.GetInteger(ids.Kind(i));
        if (IsColumn(kind) && std::ranges::count(level.columns, kind, &ViewColumn::kind) == 0)
            level.columns.push_back({kind, std::clamp(mode.GetInteger(ids.Width(i)), 0, kMaxWidth),
                                     mode.GetInteger(ids.Style(i))});
    }
    if (level.columns.empty()) level.columns = DefaultLevel(threading).columns;
    // Zeros in the list are dropped. If no key is left, the single sort key counts, where a stored
    // 0 means no sorting; the default order is for levels without that property.
    for (int i = 0; i < std::min(mode.GetInteger(ids.KeyCount()), kMaxSortKeys); ++i)
        if (const int key = mode.GetInteger(ids.Key(i))) level.sortKeys.push_back(key);
    if (level.sortKeys.empty())
        level.sortKeys = mode.HasProperty(ids.SortKey()) ? std::vector{mode.GetInteger(ids.SortKey())}
                                                         : DefaultLevel(threading).sortKeys;
    // Comes last to cover keys from each source. A key out of range becomes 0 rather than being
    // removed, so the list cannot become empty.
    for (int& key : level.sortKeys)
        if (key < -Tags || key > Tags) key = 0;
    return level;
}

// The first key always goes into SortKey, the list is used for several keys only: {5, -3} gives
// SortKey 5, a count of 2 and both keys, while {5} gives SortKey 5 and a count of 0. A lone 0 thus
// survives GetLevel, which would drop it from a list.
void SetLevel(TDataContainer& mode, Threading threading, const ViewLevel& level) {
    const LevelIds ids(threading);
    const int columns = std::min(static_cast<int>(level.columns.size()), kMaxColumns);
    mode.SetValue(ids.ColumnCount(), columns);
    for (int i = 0; i < columns; ++i) {
        mode.SetValue(ids.Kind(i), level.columns[i].kind);
        mode.SetValue(ids.Width(i), level.columns[i].width);
        mode.SetValue(ids.Style(i), level.columns[i].style);
    }
    const int keys = std::min(static_cast<int>(level.sortKeys.size()), kMaxSortKeys);
    mode.SetValue(ids.SortKey(), keys > 0 ? level.sortKeys.front() : 0);
    mode.SetValue(ids.KeyCount(), keys > 1 ? keys : 0);
    for (int i = 0; keys > 1 && i < keys; ++i) mode.SetValue(ids.Key(i), level.sortKeys[i]);
}

bool IsComplete(const TDataContainer& mode) {
    for (int kind = 0; kind < kThreadingCount; ++kind)
        if (mode.GetInteger(LevelIds(Threading(kind)).ColumnCount()) <= 0) return false;
    return mode.Get(TViewMode::kThreading) == static_cast<int>(GetThreading(mode));
}

void AssignViewMode(TDataContainer& target, const TDataContainer& other) {
    const TDataContainer before = target;
    target.AssignProperties(other);
    for (const std::uint32_t id :
         {TViewMode::kName.number, TViewMode::kIdent.number, TViewMode::kListKind.number,
          TViewMode::kCaptionText.number, TViewMode::kOfListKind.number}) {
        // Removed first so that a property the target lacked before is absent again, even if the
        // other mode has it.
        target.Remove(id);
        if (const auto* value = before.Find(id)) target.SetValue(id, *value);
    }
    // Rewriting the threading and the levels in place makes the defaults explicit, so that
    // IsComplete holds afterwards.
    target.Set(TViewMode::kThreading, static_cast<int>(GetThreading(target)));
    for (int kind = 0; kind < kThreadingCount; ++kind)
        SetLevel(target, Threading(kind), GetLevel(target, Threading(kind)));
}

bool NeedsSaveConfirmation(const TDataContainer& mode) {
    const bool hasCaption = mode.Get(TViewMode::kIdent) == TViewMode::kDefaultIdent ||
                            !mode.Get(TViewMode::kCaptionText).empty() || !mode.Get(TViewMode::kName).empty();
    return hasCaption && mode.Get(TViewMode::kListKind) != kSavedSilently;
}

bool CompareForList(const TViewMode& a, const TViewMode& b) {
    const auto isGeneric = [](const TViewMode& mode) {
        return mode.Get(TViewMode::kIdent) == TViewMode::kDefaultIdent;
    };
    return isGeneric(a) != isGeneric(b) ? isGeneric(a) : CompareText(a.GetCaption(), b.GetCaption()) < 0;
}

ViewDifference CompareWithViewMode(const ViewState& state, const TDataContainer& mode) {
    ViewDifference difference;
    const auto compare = [&](TextId line, int stored, int shown) {
        if (stored != shown) difference.lines += FormatText(line, stored, shown) + "\r\n";
    };
    // This is the level of the mode's own threading, which need not be the one on screen.
    const ViewLevel level = GetLevel(mode, GetThreading(mode));
    compare(Text::OldThreadingNewThreading, int(GetThreading(mode)), int(state.threading));
    compare(Text::OldDATEThreadingNewDate, mode.Get(TViewMode::kGroupByDate), state.groupByDate);
    compare(Text::OldColumnCountNewCount, int(level.columns.size()), int(state.level.columns.size()));
    const auto look = [](const ViewColumn& column) { return std::pair(column.kind, column.width); };
    // A changed width or column order sets this without adding a line, so empty lines do not mean
    // an equal layout.
    difference.inLayout =
        !difference.lines.empty() || !std::ranges::equal(level.columns, state.level.columns, {}, look, look);
    difference.inOrder = level.sortKeys != state.level.sortKeys;
    return difference;
}

// Replaces the level of the state's threading and leaves the others alone. Columns the mode
// already has in that level keep their stored style; new ones bring the state's.
void SaveViewMode(const ViewState& state, TDataContainer& mode) {
    const std::vector<ViewColumn> stored = GetLevel(mode, state.threading).columns;
    ViewLevel level = state.level;
    for (ViewColumn& column : level.columns)
        if (const auto same = std::ranges::find(stored, column.kind, &ViewColumn::kind); same != stored.end())
            column.style = same->style;
    mode.Set(TViewMode::kThreading, static_cast<int>(state.threading));
    mode.Set(TViewMode::kGroupByDate, state.groupByDate);
    SetLevel(mode, state.threading, level);
}

// Keeps less than the mode holds: of several sort keys just the first, and kind and style as one
// byte each.
std::string ViewModeToRecord(const TDataContainer& mode) {
    std::string record(1, static_cast<char>(GetThreading(mode)));
    for (int index = 0; index < kRecordLevels; ++index) {
        ViewLevel level = GetLevel(mode, Threading(index));
        FitIntoRecord(level.columns);
        // Taken before the resize, which pads with zeroed columns so that each level fills its 120
        // bytes.
        const int count = static_cast<int>(level.columns.size());
        level.columns.resize(kRecordSlots);
        AppendInteger(record, level.sortKeys.front());
        for (const ViewColumn& column : level.columns) {
            AppendInteger(record, column.width);
            record += {static_cast<char>(column.kind), '\0', static_cast<char>(column.style)};
        }
        AppendInteger(record, count);
    }
    return record + static_cast<char>(mode.Get(kRecordFlag));
}

// A refused record becomes an empty bag, which AssignViewMode fills with the default levels.
TDataContainer ViewModeFromRecord(std::string_view record) {
    TDataContainer mode;
    AssignViewMode(mode, ReadRecord(record).value_or(TDataContainer()));
    return mode;
}

// Leaves out each slot's last byte, the style, and the flag at the end. A level shrinks from 120
// to 4 + 16 * 6 + 4 = 104 bytes, the whole from 602 to 1 + 5 * 104 = 521.
std::string ViewRecordToLegacy(std::string_view record) {
    if (record.size() != kViewRecordSize) return {};
    std::string legacy(record.substr(0, 1));
    for (int index = 0; index < kRecordLevels; ++index) {
        const std::string_view level = record.substr(1 + index * kLevelSize, kLevelSize);
        legacy += level.substr(0, 4);
        for (int slot = 0; slot < kRecordSlots; ++slot)
            legacy += level.substr(4 + slot * kSlotSize, kSlotSize - 1);
        legacy += level.substr(kLevelSize - 4);
    }
    return legacy;
}

}
