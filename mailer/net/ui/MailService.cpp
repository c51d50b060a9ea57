/*
 * Ties the parts that transfer mail to the rest of the program: the settings, the questions to the
 * user, the sounds, the address book and the command line. The constructor connects the callbacks,
 * and Begin then settles what an earlier run left, starts the first checks and watches for
 * changes. One timer, due_, waits for the next periodic check, and SetTimer sets it again whenever
 * that moment may have moved. Reports of new mail and finished checks pass through the main queue
 * before they touch the state here.
 */
#include "net/ui/MailService.h"

#include <QCoreApplication>
#include <limits>

#include "addrbook/AddressBooks.h"
#include "addrbook/history/Collector.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "core/SwitchParameters.h"
#include "core/Texts.h"
#include "core/startup/StartOptions.h"
#include "net/Resolver.h"
#include "net/biometrics/BioApi.h"
#include "net/ui/AcceptedCertificatesSection.h"
#include "net/ui/LockedDispatch.h"
#include "net/ui/ServerQuestions.h"
#include "net/ui/TextNames.h"
#include "net/ui/TransferCommands.h"
#include "store/actions/MailActions.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {
namespace {

// The user's own sounds replace those that are installed with the program.
std::filesystem::path SoundsFolder(const std::filesystem::path& dataFolder) {
    std::error_code ignored;
    // With the error code, a folder that is missing or cannot be examined counts as absent instead
    // of throwing.
    if (auto own = dataFolder / "sounds"; std::filesystem::is_directory(own, ignored)) return own;
    return std::filesystem::path(QCoreApplication::applicationDirPath().toStdString()) / "sounds";
}

}

MailService::MailService(Services& services)
    : store_(services.store),
      questions_(std::make_shared<ServerQuestions>(services.mainQueue, services.files, services.dataFolder)),
      context_(new TransferContext{
          .clock = services.clock,
          .files = services.files,
          .dataFolder = services.dataFolder,
          .network = {.settings = &services.settings,
                      .secrets = &services.secrets,
                      .files = &services.files,
                      .dataFolder = services.dataFolder,
                      .trust = questions_},
          .pop3ForceTop = services.options.pop3ForceTop,
          .askLogin = [questions = questions_](
                          const LoginQuestion& question) { return questions->AskLogin(question); },
          .received =
              [this](const std::map<Ref<FolderHandle>, int>& newMail) {
                  // The work is posted and not done within the callback. The map is captured by
                  // value, because the caller's may be gone when the task runs.
                  store_.Context().mainQueue.Post([this, newMail] { NewMail(newMail); });
              },
          .playSound =
              [this](std::string_view event) { sounds_.Play(event, EventSounds::Importance::MustPlay); },
          .actions = services.actions}),
      checkers_(services.prompts),
      transfer_(*context_, services.store, services.connections, checkers_),
      rounds_(services.store, checkers_, transfer_, services.prompts, services.clock),
      sounds_(SoundsFolder(services.dataFolder)),
      due_([this] {
          // Checks what is due, then waits for the next moment. Without the second step the
          // periodic checks would depend on some other event to set the timer.
          rounds_.CheckDue();
          SetTimer();
      }) {
    // The address book is optional. Without one, expandList stays unset; the same goes for the
    // collector and `delivered` below.
    if (auto* books = services.interfaces.Find<addrbook::AddressBooks>())
        context_->expandList = [books](const TUser& account, std::string_view name) {
            return books->ExpandAddressBookList(name, &account);
        };
    if (auto* collector = services.interfaces.Find<addrbook::HistoryCollector>())
        context_->delivered = std::bind_front(&addrbook::HistoryCollector::MessageSent, collector);
    transfer_.chooseLockedDispatch = [](TUser& account) {
        // The owner is looked up when the question arises, since the window in front may differ
        // each time.
        return ChooseLockedDispatch(account, ActiveOwner());
    };
    SetMessageBoxSounds([this](PromptIcon icon) {
        // Indexed by the value of PromptIcon, so the order here must follow that enumeration: 0
        // plays Information and 3 plays Error.
        constexpr SystemSound kSounds[] = {SystemSound::Information, SystemSound::Question,
                                           SystemSound::Warning, SystemSound::Error};
        sounds_.Play(kSounds[static_cast<int>(icon)]);
    });
    commands_ = std::make_unique<TransferCommands>(services, rounds_);
    context_->checked = [this](std::uint32_t account, CheckEnd end) {
        // Only the account's number is carried to the main queue, not a reference to the account.
        // The timer is set after the result is noted, because that may change when the next check
        // is due.
        store_.Context().mainQueue.Post([this, account, end] {
            rounds_.NoteChecked(account, end);
            SetTimer();
        });
    };
    offer_ = services.interfaces.Provide(*this);
    soundsOffer_ = services.interfaces.Provide(sounds_);
    networkOffer_ = services.interfaces.Provide(context_->network);
    if (auto* sources = services.interfaces.Find<BackupSources>())
        backup_ = sources->Add(questions_->MakeBackupSource());
    if (auto* preferences = services.interfaces.Find<Preferences>())
        section_ = preferences->AddSection(PreferencePage::Confirmations, [this, &services] {
            return MakeAcceptedCertificatesSection(services, *questions_);
        });
    net::SetResolverSwitches({.onlyIPv4 = services.options.onlyIPv4, .log = services.options.logResolver});
    removalWatcher_ = services.accountRemoving.Watch([this](TUser& account) { checkers_.Forget(account); });
}

MailService::~MailService() {
    // The handler set in the constructor uses this object, so it has to go before the object does.
    SetMessageBoxSounds({});
    net::UnloadBioApi(); // All jobs have ended.
}

void MailService::Begin() {
    sounds_.Play("VeloraStartup");
    // Comes before the first checks, so that these find the earlier run settled. Accounts that are
    // still locked are left out.
    for (const Ref<TUser>& account : store_.Accounts().All())
        if (account->IsUnlocked()) transfer_.SettleEarlierRun(*account);
    rounds_.CheckAtStart();
    SetTimer();
    // Accounts came or went, or have other settings.
    watcher_ = store_.Changes().Watch([this](const FolderChange& change) {
        // Folder 0 stands for the list of accounts itself. Other changes matter to the timer only
        // if they concern settings.
        if (change.folder == 0 || change.settings) SetTimer();
        // The user may have entered the password that was missing.
        const TMailFolder* folder = change.settings ? store_.FindFolderByNumber(change.folder) : nullptr;
        // Only the settings of an account's root folder can hold its login, so other folders end
        // here.
        if (!folder || !folder->IsRoot()) return;
        // Takes back the note that the user cancelled the login, for receiving and sending alike.
        for (const LogCategory jobs : {LogCategory::Fetch, LogCategory::Send})
            context_->cachedLogins->NoteCancelled(folder->Account(), jobs, false);
    });
}

// Acts only if the state really changes. The calls are not counted, so a single `false` resumes
// the checks after several `true`.
void MailService::SuspendPeriodicChecks(bool suspended) {
    if (std::exchange(isSuspended_, suspended) != suspended) SetTimer();
}

void MailService::SetTimer() {
    const auto next = rounds_.NextDue();
    // The timer is stopped too, so that an earlier setting cannot fire after the checks were
    // suspended or the last one was switched off.
    if (!next || isSuspended_) return due_.Stop();
    // NextDue gives a moment on the steady clock, and the timer wants a delay: a check due at 100
    // s, seen at 40 s, waits 60 s. The difference is not positive for a check that is already due.
    due_.Start(*next - store_.Context().clock.Steady());
}

void MailService::NewMail(const std::map<Ref<FolderHandle>, int>& newMail) {
    for (const auto& [handle, count] : newMail) {
        // Counts the messages even if their folder has been deleted since the report was posted.
        // Only the sound needs the folder.
        received_ += count;
        const TMailFolder* folder = store_.FindFolderByNumber(handle->FolderNumber());
        if (!folder) continue;
        if (auto sound = NewMailSound(*folder, store_.Context().clock.NowSeconds()))
            sounds_.PlayFile(std::move(*sound), EventSounds::Importance::Once);
    }
}

bool MailService::RunSwitch(std::string_view line) {
    // Only the beginning of the line is compared, so the longer names must come first. If "/CHECK"
    // were tried before "/CHECKALL", the latter would be taken for a check of an account named
    // "ALL".
    constexpr struct {
        std::string_view name;
        bool sends, all;
    } kSwitches[] = {{"/CHECKALL", false, true},
                     {"/SENDALL", true, true},
                     {"/CHECK", false, false},
                     {"/SEND", true, false}};
    for (const auto& each : kSwitches) {
        if (!StartsWithNoCase(line, each.name)) continue;
        const std::string_view names = each.all ? "*" : line.substr(each.name.size());
        // The accounts come from the whole list at once. The loop below only reports names that
        // match nothing, and does not keep the other accounts from being checked.
        const auto accounts = FindAccounts(store_.Accounts(), names);
        for (const std::string& item : SplitSwitchList(names)) {
            const std::string_view name = Trim(item);
            // Skips gaps in a list, as in "Ann;;Bob". If the whole list is blank, an empty item is
            // not skipped.
            if (each.all || (name.empty() && !Trim(names).empty())) continue;
            // The quote must not occur in the name itself: Ann becomes "Ann", but a name that
            // contains a double quote is put in single ones.
            const std::string quote(1, name.find('"') == name.npos ? '"' : '\''); // It may contain a ";".
            if (FindAccounts(store_.Accounts(), quote + item + quote).empty())
                TellUser(FormatText(NamedText::SwitchMatchesNoAccount, name));
        }
        for (const Ref<TUser>& account : accounts)
            each.sends ? rounds_.Send(*account) : rounds_.Check(*account);
        // The switch was recognised, which is what the result tells, even if no account matched.
        return true;
    }
    return false;
}

}
