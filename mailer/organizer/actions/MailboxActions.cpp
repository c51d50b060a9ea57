#include "organizer/actions/MailboxActions.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/OneLine.h"
#include "filters/rules/MessageFilter.h"
#include "message/text/Url.h"
#include "organizer/actions/TextNames.h"
#include "store/actions/MailActions.h"
#include "store/folders/FolderIdList.h"
#include "store/outbox/Outgoing.h"

namespace mailer::organizer {

namespace {

void CollectFolders(const TMailFolder& parent, const std::string& chosen, std::vector<TMailFolder*>& found) {
    for (TMailFolder* folder : parent.Subfolders()) {
        if (chosen.find(";" + folder->GetRelativePath() + ";") != chosen.npos) found.push_back(folder);
        CollectFolders(*folder, chosen, found);
    }
}

}

TCheckMailAction::TCheckMailAction(ActionServices& services) : ServedAction(services) {
    for (const Property<bool>& option : {kCheck, kAutoConnect, kAutoDisconnect}) Set(option, true);
    Set(kSend, false);
}

std::span<const PropertyInfo> TCheckMailAction::GetPropertyTable() const {
    static constexpr auto kTable = PropertyTable(kCheck, kSend, kUsers, kAutoConnect, kAutoDisconnect);
    return kTable;
}

std::vector<std::string> TCheckMailAction::GetAccountNames() const {
    const std::string text = Get(kUsers);
    std::vector<std::string> names(1);
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '|')
            names.emplace_back();
        else
            names.back() += text[at += text[at] == '\\' && at + 1 < text.size()];
    }
    for (std::string& name : names) name = std::string(Trim(name));
    std::erase(names, "");
    return names;
}

void TCheckMailAction::SetAccountNames(const std::vector<std::string>& names) {
    std::vector<std::string> escaped;
    for (const std::string& name : names)
        escaped.push_back(ReplaceAll(ReplaceAll(name, "\\", "\\\\"), "|", "\\|"));
    Set(kUsers, Join(escaped, "|"));
}

std::string TCheckMailAction::GetDisplayText() const { return Join(GetAccountNames(), ", "); }

bool TCheckMailAction::FollowPath(std::string_view oldPath, std::string_view newPath) {
    std::vector<std::string> names = GetAccountNames();
    bool isChanged = false;
    for (std::string& name : names) isChanged |= FollowAccountName(name, oldPath, newPath);
    if (isChanged) SetAccountNames(names);
    return isChanged;
}

Status TCheckMailAction::Execute(ActionRun&) {
    services_.MainQueue().Post(
        [&services = services_, names = GetAccountNames(), settings = TDataContainer(*this)] {
            for (const std::string& name : names)
                if (const Ref<TUser> account = services.store.Accounts().FindUser(name);
                    account && account->IsUnlocked())
                    services.host.CheckMail(*account, settings);
        });
    for (const std::string& name : GetAccountNames())
        if (Status found = CheckAccount(name); !found) return found;
    return {};
}

std::span<const PropertyInfo> TTimeMntAction::GetPropertyTable() const {
    static constexpr auto kTable =
        PropertyTable(kCheck, kPurge, kCompress, kDelDupes, kFolders,
                      Property<std::string>{kFolders.number, "FinishDelay"}, kNoModal);
    return kTable;
}

std::string TTimeMntAction::GetDisplayText() const {
    std::vector<std::string> names;
    for (const TMailFolder* folder :
         TFolderIDList(services_.store, Get(kFolders)).GetFolders(services_.store))
        names.push_back(folder->GetDisplayPath());
    return Join(names, ", ");
}

Status TTimeMntAction::Execute(ActionRun&) {
    services_.MainQueue().Post(
        [&host = services_.host, settings = TDataContainer(*this)] { host.Maintain(settings); });
    return {};
}

TRefilterAction::TRefilterAction(ActionServices& services) : ServedAction(services) {
    Set(kFilterSet, Incoming);
    Set(kLogType, ProgressBar);
}

std::span<const PropertyInfo> TRefilterAction::GetPropertyTable() const {
    static constexpr auto kTable = PropertyTable(kUser, kFilterSet, kFolders, kFilters, kLogType);
    return kTable;
}

std::vector<TMailFolder*> TRefilterAction::FindFolders(const MailStore& store,
                                                       const TDataContainer& settings) {
    std::vector<TMailFolder*> folders;
    if (const Ref<TUser> account = store.Accounts().FindUser(settings.Get(kUser));
        account && account->IsAccessible())
        CollectFolders(store.Folders(*account).Root(), settings.Get(kFolders), folders);
    return folders;
}

bool TRefilterAction::FollowPath(std::string_view oldPath, std::string_view newPath) {
    std::string user = Get(kUser);
    if (FollowAccountName(user, oldPath, newPath)) {
        Set(kUser, user);
        return true;
    }
    const std::string account = "\\\\" + user + "\\", chosen = Get(kFolders);
    std::string followed;
    for (const std::string_view path : Split(chosen, ';')) {
        if (path.empty()) continue;
        const auto moved = filters::ReplaceFolderPath(account + std::string(path), oldPath, newPath);
        const bool isInAccount = moved && StartsWithNoCase(*moved, account);
        followed.append(followed.empty() ? ";" : "")
            .append(isInAccount ? moved->substr(account.size()) : std::string(path))
            .append(";");
    }
    if (followed == chosen) return false;
    Set(kFolders, followed);
    return true;
}

Status TRefilterAction::Execute(ActionRun&) {
    services_.MainQueue().Post([&services = services_, settings = TDataContainer(*this)] {
        const std::vector<TMailFolder*> folders = FindFolders(services.store, settings);
        if (std::ranges::any_of(folders,
                                [](const TMailFolder* folder) { return folder->GetCounts().total > 0; }))
            services.host.Refilter(folders, settings);
    });
    return CheckAccount(Get(kUser));
}

std::span<const PropertyInfo> TOpenLinkAction::GetPropertyTable() const {
    static constexpr auto kTable =
        PropertyTable(kConfirmNotify, kSearchFolders, kOtherFolders, kFilter, kReplied, kForwarded, kFlagged,
                      kRead, kColour, kColourGroups);
    return kTable;
}

std::string TOpenLinkAction::GetDisplayText() const {
    using namespace NamedText;
    static constexpr struct {
        Property<std::int32_t> condition;
        TextId required, excluded;
    } kConditions[] = {{kReplied, SchOnlyReplied, SchOnlyNotReplied},
                       {kForwarded, SchOnlyForwarded, SchOnlyNotForwarded},
                       {kFlagged, SchOnlyFlagged, SchOnlyNotFlagged},
                       {kRead, SchOnlyRead, SchOnlyUnread},
                       {kColour, SchOnlyColours, SchNoneOfColours}};
    std::vector<std::string> states;
    if (Get(kFilter))
        for (const auto& [condition, required, excluded] : kConditions)
            if (const std::int32_t wanted = Get(condition); wanted != Any)
                states.push_back(GetLng(wanted == Required ? required : excluded));
    return states.empty() ? GetLng(SchOpensAll) : FormatText(SchOpensOnly, Join(states, ", "));
}

bool TOpenLinkAction::ListsColour(std::uint32_t key) const {
    return std::ranges::any_of(GetLines(kColourGroups), [key](const std::string& line) {
        const std::optional<std::int64_t> id = ParseInteger<std::int64_t>(line);
        return id && std::uint32_t(*id) == key;
    });
}

bool TOpenLinkAction::Accepts(const MessageRecord& record) const {
    const auto holds = [this](const Property<std::int32_t>& condition, bool state) {
        return Get(condition) != (state ? Excluded : Required);
    };
    return !Get(kFilter) ||
           (holds(kReplied, record.Is(MessageFlag::Replied)) &&
            holds(kForwarded, record.Is(MessageFlag::Forwarded)) &&
            holds(kFlagged, record.Is(MessageFlag::Flagged)) && holds(kRead, record.Is(MessageFlag::Read)) &&
            holds(kColour, ListsColour(std::uint32_t(record.colour))));
}

bool TOpenLinkAction::FollowPath(std::string_view oldPath, std::string_view newPath) {
    std::vector<std::string> paths = GetLines(kOtherFolders);
    bool isChanged = false;
    for (std::string& path : paths)
        if (auto moved = filters::ReplaceFolderPath(path, oldPath, newPath); moved && !moved->empty()) {
            path = std::move(*moved);
            isChanged = true;
        }
    if (isChanged) Set(kOtherFolders, Join(paths, "\r\n"));
    return isChanged;
}

// The chosen folders are searched first, because the message may have copies elsewhere.
Status TOpenLinkAction::Find(const TURLMsgID& link, const ActionRun& run,
                             std::vector<MessageRef>& found) const {
    std::vector<std::string> paths =
        Get(kSearchFolders) ? GetLines(kOtherFolders) : std::vector<std::string>();
    paths.insert(paths.begin(), link.folder);
    MessageTracker::Found place;
    for (const std::string& path : paths)
        if (!place.message && (place.folder = FindFolder(path, run)))
            place.message = FindMessage(*place.folder, link).ValueOr(nullptr);
    if (!place.message) {
        auto tracked = services_.help.actions->Tracker()->Find(TrackedMessage::FromLink(link), run.stop);
        if (!tracked) return tracked.error();
        place = std::move(*tracked);
    }
    if (Accepts(place.message->record)) found.push_back(place.Place());
    return {};
}

Status TOpenLinkAction::Execute(ActionRun& run) {
    Status outcome;
    std::vector<MessageRef> messages;
    for (const std::string& line : GetLines(kLinkedDocuments)) {
        if (run.stop.stop_requested()) return outcome;
        const auto url = ParseURL(line);
        if (const auto* message = dynamic_cast<const TURLMsgID*>(url.get())) {
            if (Status found = Find(*message, run, messages); !found) outcome = found;
        } else if (line.find(':') != line.npos && !StartsWithNoCase(line, "mid:")) {
            services_.MainQueue().Post([&host = services_.host, line] { host.OpenLink(line); });
        }
    }
    if (!messages.empty())
        services_.MainQueue().Post(
            [&host = services_.host, messages = std::move(messages)] { host.OpenMessages(messages); });
    return outcome;
}

// Returns true if the link is no longer needed.
bool TSendMsgsAction::Send(const TURLMsgID& link, const ActionRun& run) {
    const auto wait = [&] {
        if (!run.stop.stop_requested() && services_.reportedLinks.insert(link.messageId).second)
            TellUser(FormatText(NamedText::SchMessageWaits, OnOneLine(link.subject), OnOneLine(link.folder)));
        return false;
    };
    const Ref<FolderHandle> folder = FindFolder(link.folder, run);
    if (!folder || !folder->Account().IsAccessible()) return wait();
    const Result<Ref<TMailMessage>> message = FindMessage(*folder, link);
    if (!message) return wait();
    if (!*message || !folder->IsOutbox()) return true;

    const MessageRecord& record = (*message)->record;
    const OutgoingState state = GetOutgoingState(record);
    // It was parked after its release, by the user or lest it arrive twice, or has become a draft.
    if (state == OutgoingState::Draft) return true;
    if (OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Editor, *folder, record.number)) {
        SendWhenClosed(folder, record.number);
        return false;
    }
    if (state == OutgoingState::Postponed) {
        const auto release = services_.help.actions->Release(folder, {&record.number, 1});
        if (!release || !release->ExecuteAndWait(run.stop).AllDone()) return wait();
    }
    due_[folder].push_back(record.number);
    return false;
}

// The user is correcting the message. Unless a newer version replaces it, it leaves once its editor is
// closed.
void TSendMsgsAction::SendWhenClosed(const Ref<FolderHandle>& folder, MessageNumber number) const {
    using Open = ActionServices::OpenWhenDue;
    const std::pair key(folder->FolderNumber(), number);
    {
        const std::lock_guard lock(services_.openWhenDue->mutex);
        if (!services_.openWhenDue->messages.insert(key).second) return;
    }
    const auto send = [&services = services_, folder, number] {
        const auto record = folder->OpenBase()->GetRecord(number);
        if (!record || GetOutgoingState(*record) != OutgoingState::Postponed || folder->IsRemoved()) return;
        const auto release = services.help.actions->Release(folder, {&number, 1});
        if (!release) return;
        services.help.actions->Run(release, [&services, folder, number](const ActionResult& result) {
            if (result.AllDone() && folder->Account().IsUnlocked())
                services.host.Send(folder->Account(), {number});
        });
    };
    // At the program's end, an editor may outlive the scheduler. The next start then sends the message.
    OutgoingClaim::WhenFree(
        *folder, number,
        [&queue = services_.MainQueue(), key, send, weak = std::weak_ptr<Open>(services_.openWhenDue)] {
            queue.Post([key, send, weak] {
                const std::shared_ptr<Open> open = weak.lock();
                if (!open) return;
                {
                    const std::lock_guard lock(open->mutex);
                    open->messages.erase(key);
                }
                send();
            });
        });
}

Status TSendMsgsAction::Execute(ActionRun& run) {
    if (Get(kLinkedDocuments).empty()) return {};
    const std::lock_guard lock(services_.resending);
    const Result<std::vector<std::string>> links = services_.events.AddResendLinks(Get(kLinkedDocuments));
    if (!links) return links.error();
    std::set<std::string> finished;
    for (const std::string& line : *links) {
        const auto url = ParseURL(line);
        const auto* link = dynamic_cast<const TURLMsgID*>(url.get());
        if (!link || Send(*link, run)) finished.insert(line);
    }
    for (auto& [outbox, numbers] : std::exchange(due_, {}))
        services_.MainQueue().Post([&host = services_.host, outbox = outbox, numbers = numbers] {
            if (!outbox->IsRemoved() && outbox->Account().IsUnlocked()) host.Send(outbox->Account(), numbers);
        });
    const auto kept = services_.events.ChangeResendLinks([&](std::vector<std::string>& all) {
        std::erase_if(all, [&](const std::string& line) { return finished.contains(line); });
    });
    return kept ? Status() : kept.error();
}

}
