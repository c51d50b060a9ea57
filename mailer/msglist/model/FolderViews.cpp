#include "msglist/model/FolderViews.h"

#include "msglist/model/ViewModes.h"
#include "store/config/ConfigDB.h"
#include "store/folders/MailFolder.h"

namespace mailer::msglist {
namespace {

// A mode's properties are stored in its owner's bag, shifted into a range of their own.
constexpr std::uint32_t kRangeSize = 10'000, kFolderRanges = 10'000, kAccountRanges = 100'000;
// The older record of a slot, and the distance to its still older form.
constexpr std::uint32_t kRecordIds[] = {266, 264}, kLegacyDistance = 26;

std::uint32_t RangeOf(std::uint32_t first, ViewSlot slot) { return first + kRangeSize * std::uint32_t(slot); }

std::optional<TDataContainer> Unfold(const TDataContainer& owner, std::uint32_t range) {
    if (!owner.HasProperty(range + TViewMode::kThreading.number)) return std::nullopt;
    TDataContainer mode;
    mode.CopyRangeFrom(owner, range, range + kRangeSize - 1, -std::int64_t{range});
    return mode;
}

TDataContainer Unnamed(const TDataContainer& mode) {
    TDataContainer copy;
    AssignViewMode(copy, mode);
    return copy;
}

void Fold(TDataContainer& owner, std::uint32_t range, const TDataContainer& mode) {
    const TDataContainer previous = Unfold(owner, range).value_or(TDataContainer());
    for (const auto& entry : previous.Entries()) owner.Remove(range + entry.id);
    owner.CopyRangeFrom(Unnamed(mode), 0, kRangeSize - 1, range);
}

ViewSource SourceOf(const TMailFolder& folder, ViewSlot slot) {
    const auto source = ViewSource(folder.Get(FolderProperty::ViewSource));
    const bool followsAccount =
        source == ViewSource::Own && folder.Get(FolderProperty::AccountColumns) &&
        !folder.HasProperty(RangeOf(kFolderRanges, slot) + TViewMode::kThreading.number);
    return followsAccount ? ViewSource::Account : source;
}

TViewMode& SharedModeOf(const TMailFolder& folder, TConfigDB& config) {
    TViewMode* named = ViewSource(folder.Get(FolderProperty::ViewSource)) == ViewSource::Named
                           ? config.FindViewModeByIdent(folder.Get(FolderProperty::ViewModeName))
                           : nullptr;
    return named ? *named : config.DefaultViewMode();
}

void StoreOwnMode(TMailFolder& folder, ViewSlot slot, const TDataContainer& mode) {
    const std::uint32_t id = kRecordIds[std::size_t(slot)];
    const std::string record = ViewModeToRecord(mode);
    Fold(folder, RangeOf(kFolderRanges, slot), mode);
    folder.SetValue(id, Binary{record});
    folder.SetValue(id - kLegacyDistance, Binary{ViewRecordToLegacy(record)});
}

void StoreAccountMode(TUser& account, ViewSlot slot, const TDataContainer& mode) {
    TDataContainer folded;
    Fold(folded, RangeOf(kAccountRanges, slot), mode);
    // These are written even if the mode lacks them, so that no earlier value remains.
    for (const auto& flag : {TViewMode::kExpandAll, TViewMode::kFilterOn, TViewMode::kNewestOrdersThread,
                             TViewMode::kGroupByDate})
        folded.SetValue(RangeOf(kAccountRanges, slot) + flag.number, mode.Get(flag));
    for (const auto& entry : folded.Entries()) account.SetValue(entry.id, entry.value);
}

}

std::optional<TDataContainer> GetViewMode(const TMailFolder& folder, ViewSlot slot, TConfigDB& config) {
    switch (SourceOf(folder, slot)) {
        case ViewSource::Own: {
            if (auto own = Unfold(folder, RangeOf(kFolderRanges, slot)))
                return IsComplete(*own) ? *own : Unnamed(config.DefaultViewMode());
            const std::uint32_t id = kRecordIds[std::size_t(slot)];
            std::string record = folder.GetBinary(id);
            if (record.empty()) record = folder.GetBinary(id - kLegacyDistance);
            // Servers and rules also make folders. They follow the account until the user changes them.
            if (record.empty() && folder.GetStandardFolder() == StandardFolder::None)
                if (auto common = Unfold(folder.Account().GetSettings(), RangeOf(kAccountRanges, slot)))
                    return common;
            return ViewModeFromRecord(record.substr(0, kViewRecordSize));
        }
        case ViewSource::Parent:
            return folder.Parent() ? GetViewMode(*folder.Parent(), slot, config) : std::nullopt;
        case ViewSource::Account:
            return Unfold(folder.Account().GetSettings(), RangeOf(kAccountRanges, slot))
                .value_or(Unnamed(config.DefaultViewMode()));
        default:
            return static_cast<const TDataContainer&>(SharedModeOf(folder, config));
    }
}

Status SetViewMode(TMailFolder& folder, ViewSlot slot, const TDataContainer& mode, TConfigDB& config) {
    switch (SourceOf(folder, slot)) {
        case ViewSource::Own:
            StoreOwnMode(folder, slot, mode);
            return {}; // The store writes changed folders by itself; switching folders must not wait for
                       // that.
        case ViewSource::Parent:
            return folder.Parent() ? SetViewMode(*folder.Parent(), slot, mode, config) : Status();
        case ViewSource::Account:
            StoreAccountMode(folder.Account(), slot, mode);
            return folder.Account().SaveSettings();
        default: {
            TViewMode& shared = SharedModeOf(folder, config);
            AssignViewMode(shared, mode);
            return config.Write(shared);
        }
    }
}

Status SetNamedViewMode(TMailFolder& folder, const TViewMode* mode) {
    folder.Set(FolderProperty::ViewSource, std::int32_t(mode ? ViewSource::Named : ViewSource::Own));
    folder.Set(FolderProperty::ViewModeName, mode ? mode->Get(TViewMode::kIdent) : std::string());
    return folder.Save();
}

Status SetAccountViewMode(TUser& account, const TDataContainer& mode) {
    for (const ViewSlot slot : {ViewSlot::MainWindow, ViewSlot::OwnWindow})
        StoreAccountMode(account, slot, mode);
    return account.SaveSettings();
}

Status CopyViewSettingsTo(const TMailFolder& folder, TMailFolder& target, TConfigDB& config) {
    const auto source = ViewSource(folder.Get(FolderProperty::ViewSource));
    if (source == ViewSource::Named) return SetNamedViewMode(target, &SharedModeOf(folder, config));
    // The target's parent or account may have other columns, so it gets modes of its own.
    for (const ViewSlot slot : {ViewSlot::MainWindow, ViewSlot::OwnWindow})
        StoreOwnMode(target, slot, GetViewMode(folder, slot, config).value_or(TDataContainer()));
    return SetNamedViewMode(target, nullptr);
}

}
