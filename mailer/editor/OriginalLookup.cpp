#include "editor/OriginalLookup.h"

#include <QPointer>
#include <QTimer>

#include "core/OneLine.h"
#include "core/tasks/RunInBackground.h"
#include "editor/MsgEditor.h"
#include "editor/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/Confirm.h"
#include "ui/shell/AccountSelector.h"
#include "ui/shell/MainWindow.h"
#include "viewer/ViewerEnvironment.h"

namespace mailer::editor {

namespace {

constexpr std::chrono::milliseconds kSlowOriginal(3000);

}

Ref<TMailMessage> IndexEntryOf(const OriginalRef& original) {
    return original.folder ? original.folder->OpenBase()->GetMessage(original.number).ValueOr({})
                           : Ref<TMailMessage>();
}

OriginalLookup::OriginalLookup(const EditorContext& context)
    : services_(context.services), help_(context.templates) {}

OriginalRef OriginalLookup::Locate(MessageId message) const {
    return {services_.store.FindHandle(message.folder), message.number};
}

GuessedAccount OriginalLookup::AccountOf(MessageId message) const {
    const OriginalRef original = Locate(message);
    if (original.folder && !original.folder->Account().IsRoot())
        return {Ref(&original.folder->Account()), true};
    const AccountList& accounts = services_.store.Accounts();
    const Ref<TMailMessage> entry = IndexEntryOf(original);
    // Reading a message that is gone fails later, and needs no question before.
    return entry ? GuessAccount(accounts, *original.folder, *entry)
                 : GuessedAccount{ChooseAccount(accounts, nullptr), true};
}

Ref<TUser> OriginalLookup::ResolveAccount(const GuessedAccount& guessed, MessageId message,
                                          ChosenAccounts& chosen, bool isOneOfSeveral) const {
    if (!guessed.account || (guessed.isClear && guessed.account->IsAccessible())) return guessed.account;
    const auto [answer, isNew] = chosen.try_emplace({guessed.account, guessed.isClear});
    if (!isNew) return answer->second;
    QString reason;
    if (const Ref<TMailMessage> entry = guessed.isClear ? nullptr : IndexEntryOf(Locate(message)))
        reason = Lng(isOneOfSeveral ? NamedText::EdReceiversUnclear : NamedText::EdReceiverUnclear,
                     OnOneLine(entry->Subject()), OnOneLine(entry->SenderName()));
    answer->second = SelectUser(ActiveOwner(), services_.store, guessed.account.get(), false, reason);
    return answer->second;
}

void OriginalLookup::Load(MessageId message, std::function<void(Ref<TMsgContent>)> loaded, bool decrypts,
                          std::function<void()> finished, std::chrono::steady_clock::time_point asked,
                          void (*adapt)(TMsgContent&), int keys) {
    const auto* viewers = services_.interfaces.Find<viewer::ViewerEnvironment>();
    ContentHelp loading = viewers ? viewers->HelpFor(nullptr) : ContentHelp();
    if (!decrypts) loading.security = nullptr;
    // The text may have to come from a server that does not answer.
    const QPointer<QTimer> slow = new QTimer(this);
    slow->setSingleShot(true);
    connect(slow, &QTimer::timeout, this,
            [this] { services_.window.ShowStatus(Lng(NamedText::EdFetchingOriginal)); });
    const OriginalRef original = Locate(message);
    if (const Ref<TMailMessage> entry = IndexEntryOf(original); entry && !entry->record.Complete())
        slow->start(kSlowOriginal);
    RunInBackground(
        services_.executor,
        [&help = help_, loading, original, adapt](std::stop_token) {
            Result<Ref<TMsgContent>> content = LoadOriginal(help, loading, original);
            if (adapt && content) adapt(**content);
            return content;
        },
        [this, slow, asked, keys, loaded = std::move(loaded),
         finished = std::move(finished)](Result<Ref<TMsgContent>> content) {
            if (slow) wasSlow_ = std::chrono::steady_clock::now() - asked > kSlowOriginal;
            delete slow;
            if (content) {
                loaded(*content);
            } else {
                Error error = content.error();
                if (HasFinishedText(keys)) {
                    // A disconnection cancels the download, and ShowError() is silent about that.
                    const std::string reason = error.text.empty() ? "" : error.text + "\n\n";
                    error = Error(ErrorKind::Other, reason + GetLng(NamedText::EdAnswerLost), error.detail);
                }
                ShowError(ActiveOwner(), error);
            }
            if (finished) finished();
        });
}

}
