/*
 * Opens dispatcher windows for POP3 accounts and handles the messages that are fetched from them.
 * Dispatch asks the account's checker for a round; when the round is ready, the transfer context
 * posts it to the main queue, and StartDispatch gives it a window. The window hands a fetched
 * message to UseMessage, which files it in a temporary folder of the account and then opens or
 * answers it. OpenServerLink needs no window and goes straight to the checker of the account that
 * the link names.
 */
#include "net/ui/dispatcher/DispatcherFeature.h"

#include <QApplication>

#include "core/Ascii.h"
#include "message/text/Url.h"
#include "net/ui/MailService.h"
#include "net/ui/TextNames.h"
#include "net/ui/dispatcher/FetchMgr.h"
#include "store/folders/TemporaryFolder.h"
#include "ui/base/Lng.h"
#include "ui/controls/TypingGuard.h"
#include "ui/controls/WindowInput.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"

namespace mailer {

// Both commands share a handler, which tells them apart by their id.
const Command<DispatcherFeature> DispatcherFeature::kCommands[] = {
    {"AccountDispatchSrvAll"_id, &DispatcherFeature::Dispatch, &DispatcherFeature::HasPop3Account},
    {"AccountDispatchSrvNewOnly"_id, &DispatcherFeature::Dispatch, &DispatcherFeature::HasPop3Account},
};

DispatcherFeature::DispatcherFeature(Services& services)
    : services_(services),
      runner_(new CommandRunner<DispatcherFeature>(*this, services.window.Commands(), kCommands)),
      stateWatcher_(services.selection.stateChanged.Watch([this] { UpdateCommands(); })),
      removalWatcher_(
          services.accountRemoving.Watch([this](TUser& account) { viewed_.erase(account.Number()); })),
      offer_(services.interfaces.Provide<ServerLinks>(*this)) {
    UpdateCommands();
    TransferContext& context = services.interfaces.Get<MailService>().Context();
    // The callbacks only post to the main queue, where windows may be made. The round is captured
    // by value, so it stays alive until its turn comes.
    context.dispatch = [this](std::shared_ptr<DispatchRound> round) {
        services_.mainQueue.Post([this, round] { StartDispatch(round); });
    };
    context.open = [this](std::uint32_t folder, MessageNumber number) {
        services_.mainQueue.Post([this, message = MessageId{folder, number}] {
            if (auto* navigator = services_.interfaces.Find<MessageNavigator>())
                navigator->OpenMessage(message);
        });
    };
}

DispatcherFeature::~DispatcherFeature() {
    // The windows have no parent that would delete them. Those that are already gone have left a
    // null QPointer, and deleting null does nothing.
    for (const auto& window : windows_) delete window;
}

bool DispatcherFeature::HasPop3Account(NameId) const {
    const Ref<TUser> account = CommandAccount(services_);
    return account && account->GetProtocol() == MailProtocol::Pop3;
}

void DispatcherFeature::UpdateCommands() {
    // For an account of another protocol, or without an account, the commands are hidden and not
    // merely disabled.
    services_.window.Commands().SetVisible({"AccountDispatchSrvAll"_id, "AccountDispatchSrvNewOnly"_id},
                                           HasPop3Account({}));
    runner_->UpdateEnabled();
}

void DispatcherFeature::Dispatch(TProperty& command) {
    const Ref<TUser> account = CommandAccount(services_);
    QWidget* const owner = &services_.window.Widget();
    if (!account || !UnlockAccount(*account, owner)) return;
    if (!account->IsUnlocked()) return ShowMessage(owner, Lng(NamedText::AccountBusy, account->GetName()));
    const bool isForAll = command.Id() == "AccountDispatchSrvAll"_id;
    // A window that is already open for the account comes to the front instead of a second one.
    // That is enough unless all messages are wanted and the window lists only some; then a new
    // round starts as well. Windows that are closed but not yet deleted are passed over.
    for (const QPointer<TFetchMgr>& open : windows_) {
        if (!open || !open->isVisible() || &open->Account() != account.get()) continue;
        // Only the minimized bit is cleared, so a maximized window comes back maximized.
        open->setWindowState(open->windowState() & ~Qt::WindowMinimized);
        open->raise();
        open->activateWindow();
        PassKeysTo(*open);
        if (!isForAll || open->ListsAllMessages()) return;
    }
    if (!services_.interfaces.Get<MailService>().Checkers().Dispatch(*account, isForAll)) return;
    if (auto* monitor = services_.interfaces.Find<ConnectionMonitor>()) monitor->ShowForUser();
}

// Returns whether an account fits the link, not whether the message was fetched. If the user
// declines to unlock the account, the result is still true, as the link has been dealt with.
bool DispatcherFeature::OpenServerLink(std::string_view url, QWidget* owner) {
    const auto parsed = ParseURL(url);
    // The cast of a null pointer gives null, so a text that cannot be parsed and a link of another
    // kind end in the same way.
    const auto* link = dynamic_cast<const TURLPOPProtocol*>(parsed.get());
    if (!link) return false;
    for (const Ref<TUser>& account : services_.store.Accounts().All()) {
        // The host is compared without regard to case, the user name exactly.
        if (!account->IsAvailable() || account->GetProtocol() != MailProtocol::Pop3 ||
            !EqualNoCase(account->Get(AccountProperty::MailServer), link->host) ||
            account->GetUserName() != link->user)
            continue;
        if (!UnlockAccount(*account, owner)) return true;
        if (!account->IsUnlocked())
            ShowMessage(owner, Lng(NamedText::AccountBusy, account->GetName()));
        else
            services_.interfaces.Get<MailService>().Checkers().GetMailChecker(*account)->FetchByUrl(url);
        return true;
    }
    return false;
}

void DispatcherFeature::StartDispatch(const std::shared_ptr<DispatchRound>& round) {
    // The list may arrive long after the user has asked for it.
    const bool isUserElsewhere = !QApplication::activeWindow() || TypingGuard::IsTypingElsewhere(nullptr);
    // The round may end while the password is being asked for, so HasEnded comes after
    // UnlockAccount. The place of the user was noted before, since that dialog would change the
    // active window.
    if (!UnlockAccount(*round->account, ActiveOwner()) || round->HasEnded()) return round->Cancel();
    // Deleted windows leave null pointers behind, which are dropped here so that the list does not
    // grow with each round.
    std::erase(windows_, nullptr);
    auto* window = new TFetchMgr(services_, round, std::bind_front(&DispatcherFeature::UseMessage, this));
    windows_.emplace_back(window);
    // The keys stay with the window in which the user is working.
    if (isUserElsewhere) return ShowBehind(*window);
    window->show();
    // Some window managers, such as Metacity, may open it without the focus.
    if (round->isAskedFor) window->activateWindow();
}

void DispatcherFeature::UseMessage(TUser& account, std::shared_ptr<ByteFile> raw, NameId action) {
    // The removal of the account may have begun while the message was on its way. A folder made
    // now would come back into viewed_ after removalWatcher_ had erased it.
    if (account.GetRemovalToken().stop_requested()) return;
    // The first message of an account adds an empty entry, which is filled below. If that fails,
    // the entry stays empty and the next message tries again.
    std::shared_ptr<TTmpMailFolder>& folder = viewed_[account.Number()];
    if (!folder) {
        const auto made = TTmpMailFolder::Create(services_.store, account, account.GetName(),
                                                 services_.store.Folders(account).Inbox());
        if (!made) return ShowError(ActiveOwner(), made.error());
        folder = *made;
    }
    NewMessage fetched;
    fetched.raw = std::move(raw);
    fetched.received = services_.clock.NowSeconds();
    const auto number = folder->Handle()->OpenBase()->AddMessage(fetched);
    if (!number) return ShowError(ActiveOwner(), number.error());

    const MessageId message{folder->Number(), *number};
    using enum MessageEditors::Response;
    if (action == "open"_id) {
        if (auto* navigator = services_.interfaces.Find<MessageNavigator>()) navigator->OpenMessage(message);
    } else if (auto* editors = services_.interfaces.Find<MessageEditors>()) {
        // Whatever is neither "reply" nor "reply_all" counts as forwarding.
        editors->Respond(action == "reply"_id       ? Reply
                         : action == "reply_all"_id ? ReplyToAll
                                                    : Forward,
                         {message}, {});
    }
}

}
