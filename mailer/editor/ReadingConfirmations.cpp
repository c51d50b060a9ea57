#include "editor/ReadingConfirmations.h"

#include <QGuiApplication>
#include <QScopeGuard>
#include <QWindow>

#include "core/DataFiles.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "editor/MsgEditor.h"
#include "editor/TextNames.h"
#include "message/maker/AutomaticMail.h"
#include "store/actions/MailActions.h"
#include "ui/controls/TypingGuard.h"
#include "ui/dialogs/Confirm.h"

namespace mailer::editor {

namespace {

using templates::StoreMode;

constexpr DataFile kUnfinishedFile{"CONFIRM.WTM", "CONFIRM.ETM"};

}

ReadingConfirmations::ReadingConfirmations(const EditorContext& context, OriginalLookup& lookup)
    : services_(context.services),
      help_(context.templates),
      lookup_(lookup),
      stored_(services_.files, services_.dataFolder / kUnfinishedFile.Name(services_.files.Enciphered())) {}

void ReadingConfirmations::Confirm(MessageId message, QWidget* owner) {
    constexpr StoreMode kModes[] = {StoreMode::Queue, StoreMode::SendNow,
                                    StoreMode::Edit}; // Any other ignores it.
    const TMailFolder* folder = services_.store.FindFolderByNumber(message.folder);
    const auto action = static_cast<std::size_t>(folder ? folder->GetConfirmationAction() : -1);
    if (action >= std::size(kModes)) return;
    const auto entry = IndexEntryOf({folder->Handle(), message.number});
    if (entry && (entry->record.extendedFlags & ExtendedFlag::ReadingConfirmed) != 0) return;
    const MessageTracker& tracker = *services_.actions.Tracker();
    const MessageRef place{message.folder, message.number};
    for (const Storing& each : storing_)
        if (tracker.Follow(each.message) == place && each.maker->outcome != Maker::Outcome::Failed) return;
    unfinished_.push_back(message);
    const ReadMessage read{.id = message,
                           .tracked = tracker.Track(place),
                           .storeMode = kModes[action],
                           .asks = folder->GetAskBeforeConfirmation(),
                           .owner = owner};
    const auto confirm = [this, read](const Ref<TMsgContent>& content) {
        const auto finish = qScopeGuard([&] { std::erase(unfinished_, read.id); });
        if (const std::shared_ptr<Maker> maker = Prepare(read, *content))
            Store(maker, read.tracked, content->folder);
    };
    // The sender's request alone must not bring up the question for a passphrase.
    lookup_.Load(message, confirm, false);
}

std::shared_ptr<templates::TMsgAutoMaker> ReadingConfirmations::Prepare(const ReadMessage& message,
                                                                        const TMsgContent& content) const {
    const std::optional<ReadingRequest> request = FindReadingRequest(content.message);
    if (!request || content.isOurs) return nullptr;
    const bool isAsked = message.asks || request->needsConsent;
    const std::string question =
        FormatText(NamedText::MlMessageConfirmation, WholeOnOneLine(request->recipients.ToText()),
                   OnOneLine(content.GetHeaderText("Subject")));
    if (isAsked) {
        // The key that led to the next message brings up the question. Those after it are meant for the list.
        const auto keepKeys = [] {
            if (QWindow* box = QGuiApplication::modalWindow()) TypingGuard::KeepKeysFrom(*box);
        };
        QMetaObject::invokeMethod(qApp, keepKeys, Qt::QueuedConnection);
        if (!AskToConfirm(message.owner, question, Buttons::OkCancel, Answer::Cancel)) return nullptr;
    }
    const GuessedAccount guessed = lookup_.AccountOf(message.id);
    OriginalLookup::ChosenAccounts chosen;
    const Ref<TUser> account = isAsked           ? lookup_.ResolveAccount(guessed, message.id, chosen)
                               : guessed.isClear ? guessed.account
                                                 : nullptr;
    if (!account && isAsked) return nullptr;
    const TMailFolder* settings = account ? FindSenderFolder(services_.store, *account, message.id.folder)
                                          : services_.store.FindFolderByNumber(message.id.folder);
    if (!settings) return nullptr;
    const auto maker = std::make_shared<templates::TAutoRCRMaker>(
        help_, SourceOf(help_, {content.folder, message.id.number}));
    maker->account = account; // Without one, the maker sends nothing and logs that.
    if (account) maker->templateText = FindTemplate(*account, settings, TemplateUse::Confirmation);
    maker->storeMode = message.storeMode;
    maker->confirmation.sentAutomatically = !isAsked;
    return maker;
}

void ReadingConfirmations::Store(const std::shared_ptr<Maker>& maker, const TrackedMessage& message,
                                 const Ref<FolderHandle>& folder) {
    storing_.push_back({message.place, maker});
    const auto forget = [this, alive = QPointer(this), maker] {
        if (alive) std::erase_if(storing_, [&](const Storing& each) { return each.maker == maker; });
    };
    const auto noteConfirmed = [maker, message, forget, folder, &actions = services_.actions] {
        if (maker->outcome != Maker::Outcome::Stored) return forget();
        const MessageValues confirmed{.setExtendedFlags = ExtendedFlag::ReadingConfirmed};
        const auto follow = [=, &actions](const ActionResult&) {
            actions.ChangeTracked(message, confirmed, [forget](const Status&) { forget(); });
        };
        // The tracker ignores a message that is marked as deleted, but the user may undelete it. A failure
        // does no harm.
        const auto note = actions.SetValues(folder, {&message.place.number, 1}, confirmed);
        note ? void(actions.Run(note, follow)) : follow({});
    };
    services_.executor.Execute({maker}, {}, noteConfirmed);
}

void ReadingConfirmations::StoreUnfinished() {
    for (const MessageId message : unfinished_)
        if (const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder))
            stored_.Add(*folder, {&message.number, 1}, 0);
    stored_.Save();
}

void ReadingConfirmations::ResumeUnfinished() {
    for (const WaitingMessages::Entry& entry : stored_.Take())
        if (const Ref<FolderHandle> folder = services_.actions.FindByBase(entry.baseFile);
            IndexEntryOf({folder, entry.number}))
            Confirm({folder->FolderNumber(), entry.number}, nullptr);
}

}
