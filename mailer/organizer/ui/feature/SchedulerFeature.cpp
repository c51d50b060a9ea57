#include "organizer/ui/feature/SchedulerFeature.h"

#include <QWidget>
#include <algorithm>

#include "core/Ascii.h"
#include "core/CountText.h"
#include "core/DataFiles.h"
#include "core/Texts.h"
#include "core/tasks/RunInBackground.h"
#include "msglist/list/TextNames.h"
#include "net/dialup/Dialler.h"
#include "net/ui/MailService.h"
#include "organizer/actions/HandledFiles.h"
#include "organizer/actions/MailboxActions.h"
#include "organizer/ui/actions/ActionDialogs.h"
#include "organizer/ui/events/EventEdit.h"
#include "organizer/ui/events/EventReminder.h"
#include "organizer/ui/feature/TextNames.h"
#include "settings/network/UserGroups.h"
#include "store/actions/MailActions.h"
#include "store/config/BackupSources.h"
#include "store/config/Settings.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/OneByOne.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/UserRights.h"

namespace mailer::organizer {

namespace {

BackupSource MakeBackupSource(TEventList& events, const StoreContext& context, const EventPaths& paths) {
    StoredFiles& files = context.files;
    const auto save = [&events, &context]() -> Result<std::vector<BackupEntry>> {
        if (const Status opened = events.Open(); !opened) return opened.error();
        Result<std::string> bytes = context.files.Read(events.Path());
        if (!bytes) return bytes.error();
        std::vector<BackupEntry> entries;
        // It comes first, because a restored event may run at once.
        if (auto handled =
                context.files.Read(context.dataFolder / HandledFiles::kFile.Name(context.files.Enciphered())))
            entries.push_back({std::string(HandledFiles::kFile.plain), std::move(*handled)});
        entries.push_back({std::string(DataFiles::Events.plain), std::move(*bytes)});
        return entries;
    };
    const auto restore = [&events, &context, &files, &paths](const BackupEntry& entry) {
        if (EqualNoCase(entry.name, HandledFiles::kFile.plain))
            return HandledFiles::Merge(context, entry.bytes);
        const std::filesystem::path file = events.Path().string() + ".restored";
        const Status written = files.Replace(file, entry.bytes, platform::Previous::Drop);
        const auto follow = [&](TTimeTemplate& event) {
            for (const auto& [before, now] : entry.renamed) paths.FollowIn(event, before, now);
        };
        return written ? events.ImportEventsFile(files, file, follow) : written;
    };
    return {.save = save,
            .accepts =
                [](std::string_view name) {
                    return EqualNoCase(name, DataFiles::Events.plain) ||
                           EqualNoCase(name, HandledFiles::kFile.plain);
                },
            .restore = restore};
}

}

SchedulerFeature::SchedulerFeature(Services& services)
    : services_(services),
      events_(services.files, services.dataFolder / DataFiles::Events.Name(services.files.Enciphered()),
              services.clock),
      actions_{services.store, services.interfaces.Get<templates::TemplateHelp>(), events_, *this},
      watcher_(events_, classes_, services.clock,
               {.remind =
                    [this](DueReminder reminder) {
                        services_.mainQueue.Post(
                            [this, reminder = std::move(reminder)] { ShowReminder(reminder); });
                    },
                .ended = [this] { PostChange(); },
                .zoneChanged =
                    [this] { services_.mainQueue.Post([this] { services_.settingsChanged.Notify(); }); }}),
      context_{services, events_, watcher_, classes_, eventDeleted, ReadWeek()},
      paths_(events_, classes_, services.store),
      postponed_(events_, services.store, services.clock),
      reminders_(context_) {
    events_.SetChangeCallback([this](TEventList::Id id) {
        watcher_.ScheduleEvent(id);
        PostChange();
    });
    context_.listUsers = [this] { return ListUsers(); };
    RegisterActionClasses(classes_, actions_);
    RegisterActionDialogs(context_);

    Interfaces& interfaces = services.interfaces;
    interfaces.Get<templates::TemplateHelp>().maker.schedule = &postponed_;
    if (auto* hooks = interfaces.Find<editor::EditorHooks>()) hooks->events = &postponed_;
    interfaces.Get<MailService>().Context().notSent =
        std::bind_front(&PostponedSending::NoteUnsent, &postponed_);
    interfaces.Get<MailService>().Rounds().sendWaiting = [this] {
        for (const EventPtr& event : events_.Events())
            if (TEventList::IsResendEvent(*event) && !event->Get(EventProperty::Links).empty())
                watcher_.RunActions(event->GetActionsCopy(ActionTime::Start, classes_));
    };
    if (auto* rules = interfaces.Find<filters::RuleServices>()) rules->scheduler = &reminders_;
    offers_ = {
        interfaces.Provide<Scheduler>(*this), interfaces.Provide(context_),
        interfaces.Provide<filters::SchedulerActionWindows>(reminders_),
        reminders_.Attach(services.window.ListCommands(), services.selection, services.window.Widget())};
    if (auto* sources = interfaces.Find<BackupSources>())
        offers_.push_back(sources->Add(MakeBackupSource(events_, services.store.Context(), paths_)));
}

SchedulerFeature::~SchedulerFeature() {
    StopThreads();
    if (auto* hooks = services_.interfaces.Find<editor::EditorHooks>()) hooks->events = nullptr;
}

void SchedulerFeature::Begin() {
    ReadUser();
    watcher_.Configure(context_.week, context_.user);
    watcher_.Start();
    RunInBackground(
        services_.executor,
        [this, outboxes = Outboxes(), start = services_.clock.NowSeconds()](std::stop_token) -> Status {
            postponed_.ParkForgotten(outboxes, services_.actions, start);
            return {};
        },
        [](const Status&) {});
    watchers_.push_back(eventDeleted.Watch([this](const EventPtr& event) {
        RunInBackground(
            services_.executor,
            [this, event, outboxes = Outboxes()](std::stop_token) -> Status {
                postponed_.ParkMessagesOf(*event, outboxes, services_.actions);
                return {};
            },
            [](const Status&) {});
    }));
    watchers_.push_back(services_.settingsChanged.Watch([this] {
        const WeekSettings week = ReadWeek();
        if (std::exchange(context_.week, week) == week) return;
        watcher_.Configure(week, context_.user);
        PostChange();
    }));
    if (auto* lists = services_.interfaces.Find<ListWindows>())
        watchers_.push_back(lists->opening.Watch([this](ListWindow& window) {
            window.attached.push_back(
                reminders_.Attach(window.listCommands, window.selection, window.widget));
        }));
}

std::vector<Ref<FolderHandle>> SchedulerFeature::Outboxes() const {
    std::vector<Ref<FolderHandle>> outboxes;
    for (const Ref<TUser>& account : services_.store.Accounts().All())
        if (TMailFolder* outbox =
                account->IsAccessible() ? services_.store.Folders(*account).Outbox() : nullptr)
            outboxes.push_back(outbox->Handle());
    return outboxes;
}

bool SchedulerFeature::PrepareExit(bool mayAsk) {
    // Others may close while one of them asks.
    return std::ranges::all_of(std::vector(context_.windows), [mayAsk](const QPointer<QWidget>& window) {
        auto* editor = dynamic_cast<TEventEdit*>(window.data());
        return !editor || !editor->isVisible() || editor->PrepareExit(mayAsk) || !mayAsk;
    });
}

void SchedulerFeature::StopThreads() {
    watcher_.Stop();
    actions_.programs.Stop();
    for (const QPointer<QWidget>& window : std::exchange(context_.windows, {})) delete window;
}

void SchedulerFeature::RegisterActionClass(ActionClasses::Factory factory, ActionSetup setup) {
    if (setup) context_.setups[factory()->GetKind()] = std::move(setup);
    classes_.Register(std::move(factory));
}

WeekSettings SchedulerFeature::ReadWeek() const {
    return WeekSettings::FromSettings(services_.settings.Get<"First day of week">(),
                                      services_.settings.Get<"Week work days">());
}

void SchedulerFeature::ReadUser() {
    const UserRights* rights = services_.interfaces.Find<UserRights>();
    if (!rights) return;
    EventUser& user = context_.user;
    user.isControlled = true;
    user.isAdministrator = !rights->Has(Restriction::User);
    // A group has logged on if no account has. Its members are the accounts that are left available.
    const AccountList& accounts = services_.store.Accounts();
    const Ref<TUser> account = rights->account ? accounts.FindByNumber(rights->account) : accounts.Default();
    if (!account) return;
    user.account = account->GetName();
    for (const TUserGroup& group : LoadUserGroups(accounts).ValueOr({}))
        if (std::ranges::count(group.members, account)) user.groups.push_back(group.name);
}

std::vector<AccessEntry> SchedulerFeature::ListUsers() const {
    const AccountList& accounts = services_.store.Accounts();
    std::vector<AccessEntry> users;
    for (const Ref<TUser>& account : accounts.All())
        if (account->IsAvailable())
            users.push_back(
                {.name = account->GetName(), .mayEdit = !account->Get(AccountProperty::UserRights)});
    for (const TUserGroup& group : LoadUserGroups(accounts).ValueOr({}))
        if (context_.user.isAdministrator || std::ranges::count(context_.user.groups, group.name))
            users.push_back({.name = group.name, .isGroup = true});
    std::ranges::sort(users, {}, &AccessEntry::name);
    return users;
}

// Many changes share one notice. Safe from any thread.
void SchedulerFeature::PostChange() {
    if (isChangePosted_.exchange(true)) return;
    services_.mainQueue.Post([this] {
        isChangePosted_ = false;
        context_.eventsChanged.Notify();
    });
}

void SchedulerFeature::ShowReminder(DueReminder reminder) {
    if (!events_.FindEvent(reminder.event->StorageId())) return;
    auto* window = new TEventReminder(context_, std::move(reminder));
    context_.Adopt(window);
    window->Present();
}

void SchedulerFeature::CheckMail(TUser& account, const TDataContainer& settings) {
    MailRounds& rounds = services_.interfaces.Get<MailService>().Rounds();
    auto& dialler = services_.interfaces.Get<dialup::Dialler>();
    const auto transfer = [&rounds, &dialler, account = Ref(&account), settings] {
        if (settings.Get(TCheckMailAction::kCheck)) rounds.Check(*account);
        if (settings.Get(TCheckMailAction::kSend)) rounds.SendQueued(*account);
        if (settings.Get(TCheckMailAction::kAutoDisconnect)) dialler.DisconnectWhenFinished();
    };
    settings.Get(TCheckMailAction::kAutoConnect) ? transfer() : dialler.IfOnline(account, transfer);
}

void SchedulerFeature::Maintain(const TDataContainer& settings) {
    context_.Adopt(tools::StartMaintenance(services_, ReadMaintenancePlan(settings)));
}

void SchedulerFeature::Refilter(const std::vector<TMailFolder*>& folders, const TDataContainer& settings) {
    using A = TRefilterAction;
    const std::int32_t set = settings.Get(A::kFilterSet);
    const std::string chosen = set >= A::Incoming && set <= A::Replied ? "" : settings.Get(A::kFilters);
    std::vector<std::string> rules;
    for (const std::string_view id : Split(chosen, ';'))
        if (!id.empty()) rules.emplace_back(id);
    const std::int32_t logType = settings.Get(A::kLogType);
    using enum tools::RefilterWindow;
    context_.Adopt(tools::StartRefilter(services_, folders,
                                        {.incoming = set == A::Incoming,
                                         .outgoing = set == A::Outgoing,
                                         .read = set == A::Read,
                                         .replied = set == A::Replied},
                                        std::move(rules),
                                        logType == A::Details       ? WithLog
                                        : logType == A::ProgressBar ? ProgressBar
                                                                    : Hidden));
}

void SchedulerFeature::Send(TUser& account, std::vector<MessageNumber> numbers) {
    services_.interfaces.Get<MailService>().Transfer().Send(account, std::move(numbers));
}

void SchedulerFeature::OpenLink(const std::string& link) { mailer::OpenLink(services_, link, ActiveOwner()); }

// A reminder can be about thousands of messages.
void SchedulerFeature::OpenMessages(const std::vector<MessageRef>& messages) {
    if (messages.size() > kMaxOpenedUnasked &&
        !AskToConfirm(ActiveOwner(), FormatText(NamedText::ListOpenManyWindows, FormatCount(messages.size())),
                      Buttons::OkCancel, Answer::Cancel))
        return;
    for (const MessageRef& message : messages)
        services_.mainQueue.Post([this, message] {
            auto* navigator = services_.interfaces.Find<MessageNavigator>();
            const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
            if (navigator && folder && UnlockAccount(folder->Account(), ActiveOwner()))
                navigator->OpenMessage({message.folder, message.number});
        });
}

}
