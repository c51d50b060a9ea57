/*
 * Carries the settings of the automatic backup between the configuration, the action of a
 * scheduled event and the request for one run. Load and Store translate between the configuration
 * and the options of an action, and Store also brings the event into line with them. MakeRequest
 * turns such options into accounts, books, folders, a password and a target file. After an account
 * is renamed, FollowPath loads the settings, changes the list of names and stores them again.
 */
#include "backup/ui/AutoBackup.h"

#include <algorithm>

#include "backup/ui/CentrePages.h"
#include "backup/ui/FolderChooser.h"
#include "backup/ui/TextNames.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "crypto/MasterKey.h"
#include "organizer/EventList.h"
#include "organizer/ui/Scheduler.h"
#include "store/config/ConfigDB.h"
#include "ui/shell/Services.h"

namespace mailer::backup {
namespace {

using namespace ActionProperty;
using Block = TMiscOptions;

constexpr auto kTable =
    PropertyTable(Accounts, Folders, Books, OldBookNames, BookIds, GlobalOptions, Attachments,
                  AttachmentBodies, IsStandard, File, BaseFile, Comment, TimeInComment, AccountNames,
                  WithPassword, Password, FolderIds, Subfolders, FolderSetName, KeepToFolderSet, SomeFolders);

// Calls `copy` with each property of the configuration and its counterpart in an action.
template <class Copy>
void ForEachPair(Copy copy) {
    // Load and Store both go through this list, so a pair added here is copied in both directions.
    // IsStandard is absent because the configuration holds its opposite, kUpdateBackup, which both
    // convert by hand.
    copy(Block::kBackupAccounts, Accounts);
    copy(Block::kBackupFolders, Folders);
    copy(Block::kBackupAddressBooks, Books);
    copy(Block::kBackupPreferences, GlobalOptions);
    copy(Block::kBackupAttachments, Attachments);
    copy(Block::kBackupAttachmentBodies, AttachmentBodies);
    copy(Block::kBackupFile, File);
    copy(Block::kPreviousBackup, BaseFile);
    copy(Block::kBackupAccountNames, AccountNames);
    copy(Block::kBackupBookNames, BookIds);
    copy(Block::kBackupComment, Comment);
    copy(Block::kBackupCommentTime, TimeInComment);
    copy(Block::kBackupProtected, WithPassword);
    copy(Block::kBackupPassword, Password);
    copy(Block::kBackupSomeFolders, SomeFolders);
    copy(Block::kBackupFolderIds, FolderIds);
    copy(Block::kBackupSubfolders, Subfolders);
    copy(Block::kBackupFolderSet, FolderSetName);
    copy(Block::kBackupKeepToFolderSet, KeepToFolderSet);
}

// An item must equal a whole line: "Work" is not found in a list that has only "Workshop".
bool Lists(const std::string& list, std::string_view item) {
    return list == kAllItems || std::ranges::count(SplitLines(list), item) > 0;
}

bool IsBackup(const organizer::StoredAction& action) { return action.kind == organizer::ActionKind::Backup; }

// Returns the id of the event.
Result<std::int32_t> StoreEvent(organizer::TEventList& events, std::int32_t id,
                                const AutoBackupSettings& settings, organizer::EventTime now) {
    using namespace organizer;
    // Looks for the event by its id first and then by its title, so that a lost id does not lead
    // to a second event.
    EventPtr present = events.FindEvent(id);
    // After a restore the id may be that of another event.
    const auto isIt = [](const EventPtr& event) {
        return std::ranges::any_of(event->GetActions(ActionTime::Start), IsBackup);
    };
    if (present && !isIt(present)) present = nullptr;
    for (const EventPtr& event : events.Events())
        if (!present && isIt(event) && event->GetTitle() == GetLng(NamedText::AutoBackupEvent))
            present = event;
    // A backup that is switched off needs no new event. An event that exists is kept and disabled
    // below.
    if (!present && !settings.enabled) return 0;

    TTimeTemplate event = present ? *present : TTimeTemplate();
    // Set for a new event only, so later changes to these properties in the scheduler survive.
    if (!present) {
        event.Set(EventProperty::Description, GetLng(NamedText::AutoBackupEvent));
        // The program is often not running at the chosen time.
        event.Set(EventProperty::ReportMissed, true);
        event.Set(EventProperty::RunMissed, true);
    }
    event.Set(EventProperty::Disabled, !settings.enabled);
    event.Set(EventProperty::Recurring, true);
    event.Set(EventProperty::Frequency, std::int32_t(TimeUnit::Days));
    event.Set(EventProperty::Interval, settings.days);
    // Only the time of day is replaced. An event that starts on a Monday at 08:00 and gets 22:30
    // still starts on that Monday, and a new one starts today.
    event.SetStart(DayOf(present ? event.GetStart() : now) + settings.timeOfDay);

    TBackupAction action;
    action.AssignProperties(settings.options);
    // Replaces the first backup action or appends one. Other actions of the event are kept.
    std::vector<StoredAction> actions = event.GetActions(ActionTime::Start);
    const auto place = std::ranges::find_if(actions, IsBackup);
    (place == actions.end() ? actions.emplace_back() : *place) = action.ToStored();
    event.SetActions(ActionTime::Start, actions);
    if (auto stored = events.StoreEvent(event); !stored) return stored.error();
    return std::int32_t(event.StorageId());
}

}

TBackupAction::TBackupAction(Runner runner) : runner_(std::move(runner)) {
    Set(Comment, GetLng(NamedText::AutoBackup));
}

TextId TBackupAction::GetCaption() const { return Text::Backup; }

std::span<const PropertyInfo> TBackupAction::GetPropertyTable() const { return kTable; }

// The same choice between the two files as in MakeRequest.
std::string TBackupAction::GetDisplayText() const { return Get(Get(IsStandard) ? File : BaseFile); }

// Works on each name in turn; |= evaluates its right side even after a change was found, so no
// later name is passed over.
bool TBackupAction::FollowPath(std::string_view oldPath, std::string_view newPath) {
    const std::string list = Get(AccountNames);
    std::vector<std::string> names;
    bool isChanged = false;
    for (const std::string_view line : SplitLines(list))
        isChanged |= organizer::FollowAccountName(names.emplace_back(line), oldPath, newPath);
    // kAllItems is no account name and must not be rewritten.
    if (list == kAllItems || !isChanged) return false;
    Set(AccountNames, Join(names, "\r\n"));
    return true;
}

bool IncludesAccount(const TDataContainer& options, const TUser& account) {
    // The root account appears in the list as an empty line.
    return Lists(options.Get(AccountNames), account.IsRoot() ? "" : account.GetName());
}

bool IncludesBook(const TDataContainer& options, const addrbook::TAddressBook& book) {
    // The names count only while there are no ids. Load clears them, so settings from the
    // configuration go by ids alone.
    return options.Get(BookIds).empty() ? Lists(options.Get(OldBookNames), book.Name())
                                        : Lists(options.Get(BookIds), book.Id());
}

// With KeepToFolderSet the present content of the named set is used. If there is no such set, or
// the option is off, the folders stored with the options apply.
FolderSet GetFolderSet(Services& services, const TDataContainer& options) {
    const std::string name = options.Get(FolderSetName);
    if (options.Get(KeepToFolderSet))
        for (const FolderSet& set : LoadFolderSets(services.config))
            if (set.name == name) return set;
    return {name, options.Get(FolderIds), options.Get(Subfolders)};
}

Result<std::string> OpenPassword(const TDataContainer& options, const crypto::SecretBox& box) {
    const std::string stored = options.Get(Password);
    return crypto::SecretBox::IsSealed(stored) ? box.Open(stored) : stored;
}

// Reads the options afresh for each run, so renamed accounts, changed folder sets and the files
// already written are taken into account. An error means that no backup can be made.
Result<BackupRequest> MakeRequest(Services& services, const TDataContainer& options) {
    BackupRequest request{.target = {}, .options = 0, .comment = options.Get(Comment)};
    for (const auto& [property, option] : {std::pair<Property<bool>, unsigned>(Accounts, Option::Accounts),
                                           {Folders, Option::Folders},
                                           {Books, Option::Books},
                                           {GlobalOptions, Option::GlobalOptions}})
        if (options.Get(property)) request.options |= option;
    if (options.Get(TimeInComment))
        request.comment +=
            " " + FormatLocalTime(services.clock.NowSeconds(), DateStyle::Short, DateStyle::Medium);
    if (options.Get(WithPassword)) {
        // A password that cannot be opened becomes empty and stops the run. Further on, an empty
        // password stands for an archive without protection.
        request.password = OpenPassword(options, services.secrets).ValueOr({});
        if (request.password.empty())
            return Error(ErrorKind::WrongKey, GetLng(NamedText::AutoBackupPasswordLost));
    }

    std::vector<Ref<TUser>> accounts = services.store.Accounts().All();
    // The root goes first. Its entry in the list of names is empty, so the search for missing
    // accounts passes over empty names.
    accounts.emplace(accounts.begin(), &services.store.Root());
    std::ranges::copy_if(accounts, std::back_inserter(request.accounts),
                         [&](const auto& each) { return IncludesAccount(options, *each); });
    // Otherwise an account would drop out of the archives unnoticed once it is renamed.
    if (const std::string names = options.Get(AccountNames);
        names != kAllItems && (request.options & (Option::Accounts | Option::Folders)))
        for (const std::string_view name : SplitLines(names))
            if (!name.empty() && std::ranges::count(request.accounts, name,
                                                    [](const auto& each) { return each->GetName(); }) == 0)
                request.missingAccounts.push_back(FormatText(NamedText::AutoBackupAccountMissing, name));
    std::ranges::copy_if(OfferedBooks(services), std::back_inserter(request.books),
                         [&](const auto& each) { return IncludesBook(options, *each); });
    if (options.Get(SomeFolders)) {
        // If the set is gone, this holds the stored folders. The user is told, and the run goes on
        // with them.
        const FolderSet chosen = GetFolderSet(services, options);
        request.folders.emplace(services.store, chosen.folders).includeSubfolders = chosen.subfolders;
        // What was added to the set since it was chosen is left out. This is no problem of the archive: each
        // run would keep the previous one.
        if (options.Get(KeepToFolderSet) && (request.options & Option::Folders) && !chosen.name.empty() &&
            std::ranges::count(LoadFolderSets(services.config), chosen.name, &FolderSet::name) == 0)
            TellUser(FormatText(NamedText::AutoBackupSetMissing, chosen.name));
    }

    const std::string file = options.Get(options.Get(IsStandard) ? File : BaseFile);
    if (file.empty()) return Error(ErrorKind::Invalid, GetLng(NamedText::EnterBackupFileName));
    request.target = PathMacros(services.dataFolder).Expand(file);
    // The first run of an update writes the archive that the later ones build on.
    if (std::error_code ignored;
        !options.Get(IsStandard) && std::filesystem::exists(request.target, ignored)) {
        // The archive is opened before the run starts, so a wrong password or a damaged file is
        // reported at once.
        const auto base = request.password.empty() ? Archive::Open(request.target, ArchiveKind::Backup)
                                                   : Archive::Open(request.target, ArchiveKind::Backup,
                                                                   [&] { return request.password; });
        if (!base) return base.error();
        request.base = *base;
        // The existing archive becomes the base, and the update goes to the next numbered name
        // beside it. In the first run there is no base, and the chosen name itself is the target.
        request.target = NextNumberedFileName(request.target);
    }
    return request;
}

AutoBackupSettings AutoBackupSettings::Load(Services& services) {
    const Block defaults; // Single() would write the file.
    const auto blocks = services.config.All<Block>();
    const Block& block = blocks.empty() ? defaults : *blocks.front();
    // The stored time is a time of day, whatever zone it claims.
    std::string time = block.Get(Block::kBackupTime);
    // Without the Z a stored time that ends in T223000Z is read as 22:30 local time.
    if (time.ends_with('Z')) time.pop_back();
    // An interval of 0 or less becomes 1 day.
    AutoBackupSettings settings{block.Get(Block::kAutoBackup),
                                std::max(1, block.Get(Block::kBackupInterval)),
                                organizer::TimeOfDay(organizer::IsoBasicToFileTime(time, {})),
                                {}};
    ForEachPair(
        [&](const auto& stored, const auto& option) { settings.options.Set(option, block.Get(stored)); });
    settings.options.Set(IsStandard, !block.Get(Block::kUpdateBackup));
    settings.options.Set(OldBookNames, "");
    // Store writes 0 as the id if there is no event.
    settings.hasEvent = block.Get(Block::kBackupEvent) != 0;
    return settings;
}

Status AutoBackupSettings::Store(Services& services) const {
    const organizer::EventTime now = organizer::ToEventTime(services.clock.NowSeconds());
    Block& block = services.config.Single<Block>();
    block.Set(Block::kAutoBackup, enabled);
    block.Set(Block::kBackupInterval, days);
    // The date is of no importance, as Load takes only the time of day. Load also removes the Z
    // that is added here.
    block.Set(Block::kBackupTime,
              organizer::FileTimeToIsoBasicLocal(organizer::DayOf(now) + timeOfDay) + "Z");
    ForEachPair([&](const auto& stored, const auto& option) { block.Set(stored, options.Get(option)); });
    block.Set(Block::kUpdateBackup, !options.Get(IsStandard));

    auto* scheduler = services.interfaces.Find<organizer::Scheduler>();
    const std::int32_t present = block.Get(Block::kBackupEvent);
    // Without a scheduler the stored id is kept and counts as a success.
    const auto event = scheduler ? StoreEvent(scheduler->Events(), present, *this, now) : present;
    if (event) block.Set(Block::kBackupEvent, *event);
    // The settings are written even if the event could not be stored. The error of the event is
    // then the one returned.
    const Status written = services.config.Write(block);
    return event ? written : event.error();
}

Status AutoBackupSettings::FollowPath(Services& services, std::string_view oldPath,
                                      std::string_view newPath) {
    AutoBackupSettings settings = Load(services);
    TBackupAction action;
    action.AssignProperties(settings.options);
    // If no name in the list is affected, neither the configuration nor the event is touched.
    if (!action.FollowPath(oldPath, newPath)) return {};
    settings.options.Set(AccountNames, action.Get(AccountNames));
    return settings.Store(services);
}

// True if a scheduled run would be refused by MakeRequest for want of a password. Settings that
// are disabled or have no event do not count.
bool AutoBackupSettings::LacksPassword(const crypto::SecretBox& box) const {
    return enabled && hasEvent && options.Get(WithPassword) && OpenPassword(options, box).ValueOr({}).empty();
}

}
