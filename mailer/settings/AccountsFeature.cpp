/*
 * Offers commands that create, delete and select mail accounts, and supplies the window's dynamic
 * account list. The constructor ties the command table to the window, registers the list and
 * watches the store and the selection; UpdateCommands then copies the selected account into the
 * SetActiveAccount property and updates the commands. Delete is the long path: it checks for a
 * refusal, gathers warnings from the Describe functions into one question, passes on keys, checks
 * again, aborts the account's jobs, announces the removal and only then removes the account from
 * the store.
 */
#include "settings/AccountsFeature.h"

#include <set>

#include "backup/mapi/Mapi.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/OneLine.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/options/NetworkAccess.h"
#include "net/ui/MailService.h"
#include "settings/AccountWizard.h"
#include "settings/ServerInfo.h"
#include "settings/TextNames.h"
#include "store/accounts/AccountFiles.h"
#include "store/actions/RunningMoves.h"
#include "store/sounds/Sounds.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/ChoiceQuestion.h"
#include "ui/shell/AccountKeys.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Selection.h"
#include "ui/shell/UserRights.h"

namespace mailer {

namespace {

namespace fs = std::filesystem;

constexpr NameId kAccountList = "UserAccountNames"_id;

// Returns a paragraph with the number of messages that no server keeps, or nothing.
QString DescribeMail(const MailStore& store, const TUser& account) {
    // Sums local folders only. With local folders of 12 and 3 messages and an IMAP folder of 500,
    // the total is 15.
    std::int64_t total = 0;
    bool hasServerFolders = false;
    for (const TMailFolder* folder : store.Folders(account).All()) {
        // This is noted before the filter below, so even an IMAP folder without a message base
        // selects the wording about local folders.
        hasServerFolders |= folder->IsImap();
        if (folder->HasMessageBase() && !folder->IsVirtual() && !folder->IsImap())
            total += folder->GetCounts().total;
    }
    if (total == 0) return {};
    return "\n\n" + Lng(hasServerFolders ? NamedText::AccountLocalFoldersHold : NamedText::AccountHolds,
                        MessageCountText(total));
}

// Returns a paragraph about messages in the account's directory that no folder shows, or nothing.
QString DescribeHiddenMail(const MailStore& store, const TUser& account) {
    // Holds directories, not files: one folder with a base in a directory is enough to leave that
    // whole directory out of the sum.
    std::set<fs::path> shown;
    for (const TMailFolder* folder : store.Folders(account).All())
        if (folder->Handle()->HasBase()) shown.insert(folder->Handle()->BaseFile().parent_path());
    std::uintmax_t size = 0;
    const fs::path home = account.GetHomeDir();
    for (const fs::path& directory : FindBaseDirectories(home, PlaceOf(store.Context().dataFolder, home)))
        for (const fs::directory_entry& file : ListDirectory(directory))
            if (std::error_code failure;
                !shown.contains(directory) && IsBaseFile(file.path().filename().string()))
                if (const std::uintmax_t bytes = file.file_size(failure); !failure) size += bytes;
    // A file whose size can't be read adds nothing, so zero can also mean that no size was
    // readable.
    if (size == 0) return {};
    return "\n\n" + Lng(NamedText::AccountHasHiddenMail, FormatByteSize(size));
}

// Returns a paragraph about what is lost with the Outbox, or nothing.
QString DescribeUnsentMail(const MailStore& store, const TUser& account) {
    const TMailFolder* outbox = store.Folders(account).Outbox();
    if (!outbox) return {};
    // Drafts and postponed messages are marked "Keep".
    const std::int32_t total = outbox->GetCounts().total,
                       kept = std::min(outbox->Handle()->GetParkedCount(), total);
    // The count is capped by the total, so the difference below can't be negative: 5 messages with
    // 2 parked give 3 and 2, while 3 messages with 5 reported as parked give 0 and 3.
    if (total == 0) return {};
    return "\n\n" + Lng(NamedText::AccountHasUnsentMail, MessageCountText(total), CountText(total - kept),
                        CountText(kept));
}

// Returns the text of the first reason that applies, or nullopt if the account may be deleted. It
// changes nothing, so Delete can call it again after its questions.
std::optional<QString> WhyNotDeletable(const MailStore& store, const TUser& account,
                                       const UserRights* rights) {
    const auto accounts = store.Accounts().All();
    if (accounts.size() == 1) return Lng(NamedText::AccountLast);
    // An account counts as an administrator when its UserRights property is not set.
    const auto isAdministrator = [](const Ref<TUser>& each) {
        return !each->Get(AccountProperty::UserRights);
    };
    // A count of 1 can only mean this account, because it has just passed the same test. Of three
    // accounts with one administrator, that one is refused here and the other two go on to the
    // next checks.
    if (!account.Get(AccountProperty::UserRights) && std::ranges::count_if(accounts, isAdministrator) == 1)
        return Lng(NamedText::AccountOnlyAdministrator);
    // An account whose directory is missing or unreadable can be deleted; nothing else would remove it.
    if (account.GetAvailability() == TUser::Availability::Hidden)
        return Lng(NamedText::AccountLockedForDeletion, account.GetName());
    // Without a UserRights interface nobody is logged on in this sense, and the check is skipped.
    if (rights && rights->account == account.Number()) return Lng(NamedText::AccountLoggedOn);
    // What is on its way to or from another account would be lost.
    std::set<std::uint32_t> folders;
    for (const TMailFolder* folder : store.Folders(account).All()) folders.insert(folder->Number());
    if (HasRunningMoves(folders)) return Lng(NamedText::AccountMovesMail, account.GetName());
    return std::nullopt;
}

}

// Each row gives a name, the handler and, optionally, the test that enables the command.
// SetActiveAccount has no test; GoTo itself ignores numbers it can't use.
const Command<AccountsFeature> AccountsFeature::kCommands[] = {
    {"AccountDelete"_id, &AccountsFeature::Delete, &AccountsFeature::CanDelete},
    {"AccountNew"_id, &AccountsFeature::New, &AccountsFeature::IsAdministrator},
    {"SetActiveAccount"_id, &AccountsFeature::GoTo},
};

AccountsFeature::AccountsFeature(Services& services)
    : services_(services),
      runner_(new CommandRunner<AccountsFeature>(*this, services.window.Commands(), kCommands)) {
    services.window.Commands().AddDynamicProvider(kAccountList, this);
    // The mail service is optional. It receives the function that tells whether a provider files
    // sent mail by itself.
    if (auto* mail = services.interfaces.Find<MailService>()) mail->Context().filesSentMail = FilesSentMail;
    // Only a change with folder number 0 refreshes the list; changes that name a folder leave it
    // alone.
    storeWatcher_ = services.store.Changes().Watch([this](const FolderChange& change) {
        if (change.folder == 0) services_.window.Commands().RefreshDynamic(kAccountList);
    });
    stateWatcher_ = services.selection.stateChanged.Watch([this] { UpdateCommands(); });
    // The watcher reports later changes only, so the initial state is set here. This needs
    // runner_, which the initializer list has already created.
    UpdateCommands();
}

void AccountsFeature::UpdateCommands() {
    TPropertyCollection& commands = services_.window.Commands();
    const Ref<TUser> account = services_.selection.Account();
    // Zero stands for no selected account. The property is written only when it differs: if it
    // already holds 7 and account 7 is selected, nothing is set.
    if (const PropertyValue number = account ? account->Number() : 0;
        commands.GetInt("SetActiveAccount"_id) != number)
        commands.SetInt("SetActiveAccount"_id, number, runner_.get());
    // Restricted users don't see these two commands at all, whereas a missing selection merely
    // disables deletion through CanDelete.
    commands.SetVisible({"AccountNew"_id, "AccountDelete"_id},
                        !IsRestricted(services_.interfaces, Restriction::User));
    runner_->UpdateEnabled();
}

// The window holds a plain pointer to this object as provider, so it must be withdrawn before the
// object is gone.
AccountsFeature::~AccountsFeature() { services_.window.Commands().RemoveDynamicProvider(kAccountList); }

// Each item's value is the account number, the same kind of number that GoTo looks up. Accounts
// that aren't available are left out. The query is ignored, since the object is registered for one
// list only.
std::vector<DynamicItem> AccountsFeature::Items(NameId) {
    std::vector<DynamicItem> items;
    for (const Ref<TUser>& account : services_.store.Accounts().All())
        if (account->IsAvailable())
            items.push_back({.value = account->Number(), .caption = account->GetName()});
    return items;
}

// Asks about the rights of the current user, not about the selected account as the lambda in
// WhyNotDeletable does.
bool AccountsFeature::IsAdministrator(NameId) const {
    return !IsRestricted(services_.interfaces, Restriction::User);
}

bool AccountsFeature::HasAccount(NameId) const { return bool(services_.selection.Account()); }

void AccountsFeature::New(TProperty&) {
    MailStore& store = services_.store;
    AccountWizardOptions options{.editor = services_.interfaces.Find<AccountEditor>(),
                                 .network = services_.interfaces.Find<NetworkAccess>()};
    // Exchange is offered only when a MAPI interface is present.
    if (services_.interfaces.Find<mapi::TMapiInterface>())
        options.protocols.push_back(MailProtocol::Exchange);
    if (!ExecuteAccountWizard(store, &services_.window.Widget(), options)) return;
    // The list is read after the wizard has finished, and its last entry is taken as the new
    // account. This relies on new accounts being added at the end.
    const auto accounts = store.Accounts().All();
    if (accounts.empty()) return;
    services_.selection.SelectFolder(&store.Folders(*accounts.back()).Root());
    services_.window.Commands().SetInt("GetMailForAccount"_id, accounts.back()->Number());
}

void AccountsFeature::Delete(TProperty&) {
    QWidget* const owner = &services_.window.Widget();
    // The account is fixed here, so a selection that changes while the questions are open can't
    // redirect the deletion to another account.
    const Ref<TUser> account = services_.selection.Account();
    if (!account) return;
    const auto isRefused = [&] {
        const auto refusal =
            WhyNotDeletable(services_.store, *account, services_.interfaces.Find<UserRights>());
        if (refusal) ShowMessage(owner, *refusal, PromptIcon::Warning);
        return refusal.has_value();
    };
    if (isRefused()) return;
    const auto play = [sounds = services_.interfaces.Find<EventSounds>()](std::string_view sound) {
        if (sounds) sounds->Play(sound);
    };
    play("ConfirmAccountDelete");
    // Each Describe function returns either nothing or a paragraph that starts with its own blank
    // line, so the parts can be joined without leaving gaps.
    const std::optional<int> choice = AskWithChoices(
        owner,
        {.name = "DelAccCfmForm",
         .caption = Lng(NamedText::DeleteAccountCaption),
         .text = Lng(NamedText::AskDeleteAccount, OnOneLine(account->GetName())) +
                 DescribeMail(services_.store, *account) + DescribeUnsentMail(services_.store, *account) +
                 DescribeHiddenMail(services_.store, *account),
         .icon = PromptIcon::Warning,
         .choices = {Lng(NamedText::LeaveAccountFiles), Lng(NamedText::DeleteAccountFiles)}});
    if (!choice) return;
    // The answer is an index into the choices above: 0 leaves the files, 1 deletes them. No answer
    // has already ended the method.
    const bool deleteFiles = *choice == 1;
    if (auto* keys = services_.interfaces.Find<AccountKeys>()) {
        // Keys are passed on while the account still exists. Questions are allowed only if the
        // files are to be deleted, and only then does a failure stop the deletion.
        const Status passed =
            keys->PassOn(*account, deleteFiles ? AccountKeys::MayAsk::Yes : AccountKeys::MayAsk::No);
        if (!passed && deleteFiles)
            return ShowError(
                owner, Error(std::string(Trim(FormatText(NamedText::AccountKeepsKeys, account->GetName(),
                                                         passed.error().text)))));
    }
    if (isRefused()) return; // Much may have happened during the questions.
    play(deleteFiles ? "ActionAccountDeleteFiles" : "ActionAccountLeaveFiles");
    // The loop runs over a copy of the job list, because disconnecting may change the list itself.
    // Jobs of other accounts continue.
    for (const auto& job : std::vector(services_.connections.Jobs()))
        if (job->Account() == account->Number())
            services_.connections.Disconnect(*job, DisconnectKind::Abort);
    // Listeners are told before the removal, while the account is still in the store and can be
    // examined.
    services_.accountRemoving.Notify(*account);
    const auto files = deleteFiles ? AccountList::Files::Delete : AccountList::Files::Keep;
    if (const Status removed = services_.store.RemoveAccount(*account, files); !removed)
        ShowError(owner, removed.error());
}

void AccountsFeature::GoTo(TProperty& account) {
    const auto chosen = services_.store.Accounts().FindByNumber(static_cast<std::uint32_t>(account.GetInt()));
    // Choosing the account that is already selected does nothing, so the current folder isn't
    // replaced by the account's root.
    if (chosen && chosen != services_.selection.Account())
        services_.selection.SelectFolder(&services_.store.Folders(*chosen).Root());
}

}
