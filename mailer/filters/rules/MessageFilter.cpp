#include "filters/rules/MessageFilter.h"

#include <algorithm>
#include <cstdio>
#include <random>

#include "core/NameList.h"
#include "core/Unicode.h"
#include "filters/conditions/ConditionKinds.h"

namespace mailer::filters {

namespace {

using PathChange = std::function<std::string(const std::string&)>;

bool RenameInActions(std::vector<TFilterAction>& actions, const PathChange& change) {
    bool changed = false;
    const auto rename = [&](std::string& path) {
        if (path.empty()) return;
        std::string renamed = change(path);
        changed |= renamed != path;
        path = std::move(renamed);
    };
    for (TFilterAction& action : actions) {
        if (auto* store = std::get_if<StoreSettings>(&action.settings)) rename(store->folder);
        if (auto* program = std::get_if<ProgramSettings>(&action.settings)) rename(program->folder);
        if (auto* decrypt = std::get_if<DecryptSettings>(&action.settings)) {
            rename(decrypt->folder);
            rename(decrypt->undecryptedFolder);
        }
        if (auto* nested = std::get_if<NestedActions>(&action.settings)) {
            auto copy = std::make_shared<TFilterActionList>(**nested);
            changed |= RenameInActions(copy->actions, change);
            *nested = std::move(copy);
        }
    }
    return changed;
}

// Renames one of the names in a list.
std::string RenameInList(const std::string& list, bool isGroup, std::string_view before,
                         std::string_view after, bool keepsOld) {
    std::vector<std::string> given, names;
    // A comma in a book's name is not escaped.
    if (isGroup)
        given = SplitNameList(list, '+');
    else
        for (const std::string_view name : Split(list, ',')) given.emplace_back(name);
    bool changed = false;
    for (const std::string& name : given) {
        const bool isMeant = FoldCase(Trim(name)) == FoldCase(Trim(before));
        if (!isMeant || keepsOld) names.push_back(name);
        if (isMeant) names.emplace_back(after);
        changed |= isMeant;
    }
    if (!changed) return list;
    return isGroup ? JoinNameList(names, '+') : Join(names, ",");
}

bool RenameGroupInActions(std::vector<TFilterAction>& actions,
                          const std::function<std::string(const std::string&)>& rename) {
    bool changed = false;
    for (TFilterAction& action : actions) {
        if (auto* book = std::get_if<BookSettings>(&action.settings)) {
            std::string renamed = rename(book->groups);
            changed |= renamed != book->groups;
            book->groups = std::move(renamed);
        }
        if (auto* nested = std::get_if<NestedActions>(&action.settings)) {
            auto copy = std::make_shared<TFilterActionList>(**nested);
            changed |= RenameGroupInActions(copy->actions, rename);
            *nested = std::move(copy);
        }
    }
    return changed;
}

}

std::string TFilterActionList::NewUID() {
    using Ticks = std::chrono::duration<std::uint64_t, std::ratio<1, 10'000'000>>;
    constexpr std::uint64_t kTicksFrom1601To1970 = 116'444'736'000'000'000;
    const std::uint64_t time =
        std::chrono::duration_cast<Ticks>(std::chrono::system_clock::now().time_since_epoch()).count() +
        kTicksFrom1601To1970;
    thread_local std::mt19937 generator{std::random_device()()};
    std::uniform_int_distribution<unsigned> random(0, 0x7FFFFFFE);
    char text[40];
    std::snprintf(text, sizeof text, "[%08X.%08X.%08X.%08X]", static_cast<unsigned>(time),
                  static_cast<unsigned>(time >> 32), random(generator), random(generator));
    return text;
}

void TMessageFilter::SetFilterText(std::string text) {
    condition_ = TMsgComplexFilter::Parse(text);
    filterText_ = std::move(text);
}

bool TMessageFilter::RenameFolderRefs(const PathChange& change) {
    bool isConditionChanged = false;
    const TMsgComplexFilter renamed = condition_.Transform([&](const TBasicMsgFilter& condition) {
        if (condition.Kind().type != ConditionType::SourceFolder) return condition;
        std::vector<std::string> paths = SplitFolderList(condition.Fields()[1]);
        for (std::string& path : paths) path = change(path);
        const std::string text = JoinFolderList(paths);
        isConditionChanged |= text != condition.Fields()[1];
        return TBasicMsgFilter(ConditionType::SourceFolder, {condition.Fields()[0], text});
    });
    if (isConditionChanged) SetFilterText(renamed.GetText());
    return RenameInActions(actions, change) || isConditionChanged;
}

bool TMessageFilter::RenameBookRefs(bool isGroup, std::string_view before, std::string_view after,
                                    bool keepsOld) {
    const ConditionType type = isGroup ? ConditionType::AddressGroup : ConditionType::AddressBookEx;
    const std::size_t field = isGroup ? 0 : 2;
    const auto rename = [&](const std::string& list) {
        return RenameInList(list, isGroup, before, after, keepsOld);
    };
    bool isConditionChanged = false;
    const TMsgComplexFilter renamed = condition_.Transform([&](const TBasicMsgFilter& condition) {
        if (condition.Kind().type != type) return condition;
        std::vector<std::string> fields = condition.Fields();
        fields[field] = rename(fields[field]);
        isConditionChanged |= fields != condition.Fields();
        return TBasicMsgFilter(type, std::move(fields));
    });
    if (isConditionChanged) SetFilterText(renamed.GetText());
    return (isGroup && RenameGroupInActions(actions, rename)) || isConditionChanged;
}

std::optional<std::string> ReplaceFolderPath(std::string_view path, std::string_view oldPath,
                                             std::string_view newPath) {
    // Case folding can change the length, so the path is cut by its number of names.
    std::string_view rest = path;
    for (auto names = std::ranges::count(oldPath, '\\') + 1; names > 0; --names) CutToken(rest, '\\');
    if (NormalizeFolderPath(path.substr(0, path.size() - rest.size())) != NormalizeFolderPath(oldPath))
        return std::nullopt;
    if (newPath.empty() || rest.empty()) return std::string(newPath);
    return std::string(newPath) + "\\" + std::string(rest);
}

}
