#include "editor/draft/DraftSession.h"

#include "core/Log.h"
#include "core/Texts.h"
#include "core/tasks/RunInBackground.h"
#include "editor/draft/Delay.h"
#include "editor/draft/TextNames.h"
#include "net/transfer/OutgoingMessage.h"
#include "net/transfer/SendNotes.h"
#include "net/transfer/ServerOutbox.h"
#include "store/actions/MailActions.h"
#include "store/actions/StandardActions.h"
#include "store/folders/FolderTree.h"
#include "store/folders/MailStore.h"
#include "store/outbox/SecondDelivery.h"

namespace mailer::editor {

namespace {

struct StoreOutcome {
    MessageNumber number;
    std::string messageId;
};

Ref<TMailMessage> FindCopy(const DraftSession::Copy& copy) {
    return copy.folder ? copy.folder->OpenBase()->GetMessage(copy.number).ValueOr({}) : Ref<TMailMessage>();
}

// Many programs only mark what they have sent or replaced on a server as deleted, and so does this one on the
// user's other computer.
bool IsGone(const DraftSession::Copy& copy) {
    const Ref<TMailMessage> message = FindCopy(copy);
    return message && copy.folder->IsServerFolder() && !message->record.Live();
}

// Returns where the old version is after a new one was stored. If the server had lost the Outbox, or another
// program had replaced it, the mail that it held has just moved to a local folder.
DraftSession::Copy FollowToLocalFolder(const DraftServices& services, const DraftSession::Copy& old) {
    const auto place = services.actions.Tracker()->Follow({old.folder->FolderNumber(), old.number});
    const Ref<FolderHandle> folder = place ? services.store.FindHandle(place->folder) : nullptr;
    return folder && !folder->IsServerFolder() ? DraftSession::Copy{folder, place->number} : old;
}

// Returns the line "Tags" of a message's header.
std::string TagsLineOf(const Result<TRFCMessage>& message) {
    return message ? message->Headers().Text("X-Message-Tags") : std::string();
}

// Returns the tags that the stored copy has got in the list. They count until the user changes the line
// "Tags".
std::string TagsToKeep(const DraftSession::Copy& previous, const TMailMessage& old,
                       const std::shared_ptr<ByteFile>& newVersion) {
    std::string tags(old.Get(MessageField::Tags));
    if (tags.empty()) return tags;
    const auto body = previous.folder->OpenBase()->FindBody(previous.number, TUnixMsgBase::Need::Unverified);
    const std::string before =
        body ? TagsLineOf(ParseRFCMessage(body->file, body->offset, body->size)) : std::string();
    return before == TagsLineOf(ParseRFCMessage(newVersion)) ? tags : std::string();
}

// The user has been asked about a stored copy that was gone before. Another device may have removed it since.
Status CheckThatCopyIsThere(const DraftSession::Copy& copy, const FolderHandle& target,
                            std::stop_token stop) {
    if (!copy.folder || !copy.folder->IsServerFolder() || IsGone(copy)) return {};
    const Status listed = ListServerOutbox(*copy.folder, stop);
    if (IsGone(copy)) return Error(ErrorKind::NotFound, GetLng(NamedText::EdSentElsewhere));
    // Another account can send the message although this server is away.
    return copy.folder.get() == &target ? listed : Status();
}

Error AccountDeleted(const TUser& account) {
    return {ErrorKind::NotFound, FormatText(NamedText::EdAccountDeleted, account.GetName())};
}

// Signs and encrypts until either side asks for a stop.
class StoppableProtector final : public MessageProtector {
public:
    StoppableProtector(MessageProtector& engine, std::stop_token stop)
        : engine_(engine), stop_(std::move(stop)) {}
    Status Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser& account, bool sign,
                   bool encrypt, OutputStream& output, std::stop_token stop) override {
        std::stop_source either;
        const auto request = [&] { either.request_stop(); };
        const std::stop_callback own(stop_, request), given(stop, request);
        return engine_.Protect(std::move(plainMessage), account, sign, encrypt, output, either.get_token());
    }

private:
    MessageProtector& engine_;
    const std::stop_token stop_;
};

Result<StoreOutcome> AssembleAndStore(const DraftServices& services, const AssemblyRequest& request,
                                      StoreAction& action, const DraftSession::Copy& previous,
                                      const std::function<void()>& onQuestionsOver, std::stop_token stop) {
    const PassphraseWatch watch(onQuestionsOver);
    const Result<AssembledMessage> assembled = AssembleMessage(request, services.maker, stop);
    if (!assembled) return assembled.error();
    if (!request.isDraft && services.hooks.checkForViruses)
        if (Status clean = services.hooks.checkForViruses(assembled->file, *request.draft.account); !clean)
            return clean.error();
    onQuestionsOver();
    const Ref<TMailMessage> before = FindCopy(previous);
    const bool mayMove = before && previous.folder->IsServerFolder() && before->record.Live();
    if (!request.isDraft) {
        if (Status there = CheckThatCopyIsThere(previous, *action.Folder(), stop); !there)
            return there.error();
    } else if (previous.folder && action.Folder()->IsServerFolder()) {
        std::ignore = ListServerOutbox(*previous.folder, stop); // Without an answer, saving is tried anyway.
    }

    NewMessage& message = action.messages.front();
    message.raw = assembled->file;
    const Ref<TMailMessage> old = FindCopy(previous);
    // A message that was sent stays until it is in the Sent folder. The new version is another message.
    const bool wasSent = old && AwaitsFiling(old->record);
    if (old) {
        // In a local Outbox, the server id lists the recipients who already have the message.
        if (!wasSent && !previous.folder->IsServerFolder())
            message.serverId = old->Get(MessageField::ServerId);
        message.flags |= old->record.flags & MessageFlag::Flagged;
        message.colour = old->record.colour;
        message.tags = TagsToKeep(previous, *old, assembled->file);
        // Why it was held back may no longer hold for what the user has changed. Who has received it does.
        const bool wasReceived =
            MayHaveArrived(old->record) || !GetServedRecipients(message.serverId).empty();
        message.memo =
            request.isDraft && !wasSent && wasReceived ? old->Memo() : WithoutSendNotes(old->Memo());
        if (request.isDraft)
            message.extendedFlags |= old->record.extendedFlags & ExtendedFlag::MayHaveArrived;
        // Another device may have sent it. The new version must not hide that from the user.
        if (request.isDraft && IsGone(previous)) message.extendedFlags |= ExtendedFlag::MayHaveArrived;
    }

    // In a local folder, the new version takes the place of the old one in one step that survives a crash.
    const bool replaces = !wasSent && previous.folder && previous.folder == action.Folder() &&
                          !previous.folder->IsServerFolder();
    if (replaces) action.replaces = {previous.folder, previous.number};
    const ActionResult& result = action.ExecuteAndWait(stop);
    if (result.copies.empty()) return result.whole.value_or(Error(result.FirstProblem()));

    // A draft that now belongs to another account is on this disk before the earlier server is asked. Another
    // listing may have found out meanwhile that the old version is gone.
    if (request.isDraft && previous.folder && previous.folder->IsServerFolder() &&
        !action.Folder()->IsServerFolder()) {
        // The old version may be queued, and would leave if the program crashed before the server answers.
        if (const auto park = services.actions.SetValues(previous.folder, {&previous.number, 1},
                                                         {.setFlags = MessageFlag::Parked}))
            park->ExecuteAndWait(stop);
        std::ignore = CheckThatCopyIsThere(previous, *action.Folder(), stop);
        const auto mark = services.actions.SetValues(action.Folder(), {&result.copies.front(), 1},
                                                     {.setExtendedFlags = ExtendedFlag::MayHaveArrived});
        if (mark && IsGone(previous)) mark->ExecuteAndWait(stop);
    }

    // Waiting for this deletion keeps the old version from being sent too, or from surviving an exit.
    if (previous.folder && !wasSent && (!replaces || action.replaces)) {
        const DraftSession::Copy last = mayMove ? FollowToLocalFolder(services, previous) : previous;
        if (const auto removal = services.actions.SetValues(
                last.folder, {&last.number, 1},
                {.setFlags = MessageFlag::Deleted, .clearFlags = MessageFlag::Parked}))
            removal->ExecuteAndWait(stop);
    }
    return StoreOutcome{result.copies.front(), assembled->messageId};
}

}

void DraftSession::SetEditMessage(Copy copy, OutgoingClaim claim) {
    copy_ = std::move(copy);
    claim_ = std::move(claim);
}

Status DraftSession::StoreMessage(Draft draft, TEditContent content, Goal goal, bool recipientsConfirmed) {
    if (!Hold()) return Error(ErrorKind::Busy, GetLng(NamedText::EdBeingSent));
    const Ref<TUser> account = draft.account;
    const std::string delay = draft.options.delay;
    AssemblyRequest request{std::move(draft), std::move(content), goal == Goal::Draft};

    if (!request.isDraft) {
        const Result<Protection> protection =
            ChooseProtection(request.draft, request.content, services_.maker, services_.hooks);
        if (!protection) return protection.error();
        request.protection = *protection;
        if (!delay.empty()) {
            if (!ParseDelay(delay))
                return Error(ErrorKind::Invalid, FormatText(NamedText::EdBadDelay, delay));
            if (!services_.hooks.events) return Error(ErrorKind::Refused, GetLng(NamedText::EdNoScheduler));
            request.event = services_.hooks.events->Reserve();
            goal = Goal::Queue;
        }
    }

    const Error noOutbox(ErrorKind::NotFound,
                         FormatText(request.isDraft ? NamedText::EdNoOutbox : NamedText::EdNoOutboxToSend,
                                    account->GetName()));
    if (!services_.store.Accounts().FindByNumber(account->Number())) return noOutbox;
    const Result<TMailFolder*> outbox = services_.store.Folders(*account).Ensure(StandardFolder::Outbox);
    if (!outbox) return Error(noOutbox.kind, noOutbox.text, outbox.error().text);
    const Ref<FolderHandle> folder = (*outbox)->Handle();
    const std::shared_ptr<StoreAction> action = services_.actions.CreateStoreAction(folder);
    if (!action) return noOutbox;
    if (request.isDraft && folder->IsServerFolder()) {
        const Result<Protection> protection = ChooseDraftProtection(request.draft, services_.maker);
        if (!protection) return protection.error();
        request.protection = *protection;
    }

    NewMessage& message = action->messages.emplace_back();
    message.isOurs = message.withoutLocalFiles = true;
    message.received = services_.maker.clock.NowSeconds();
    message.extra = EncodeExtra(request.draft);
    message.flags = MessageFlag::Read;
    // The delay of a draft counts from the moment at which it is sent.
    if (request.isDraft) message.flags |= MessageFlag::Parked;
    if (request.isDraft && (request.draft.options.sign || request.draft.options.encrypt ||
                            request.protection.encrypt || request.draft.hasReadableFiles))
        message.extendedFlags = ExtendedFlag::AwaitsProtection;
    if (request.isDraft && request.draft.options.encrypt && !request.protection.encrypt)
        message.extendedFlags |= ExtendedFlag::PlainSecret;
    if (!request.isDraft && !delay.empty()) message.flags |= MessageFlag::Parked | MessageFlag::Delayed;
    action->mayQueue = !request.isDraft;
    if (request.draft.options.split) message.flags |= MessageFlag::SplitWanted;
    if (recipientsConfirmed || request.protection.encrypt) message.flags |= MessageFlag::SendingConfirmed;
    if (!request.isDraft) action->origin = services_.actions.FindOrigin(request.draft.referredLink);

    const std::vector<std::string> furtherLinks =
        request.isDraft ? std::vector<std::string>() : request.draft.furtherLinks;
    const std::int32_t event = request.event;
    const TextId failed = request.isDraft ? NamedText::EdNotStored : NamedText::EdNotQueued;
    const std::string caption = FormatText(Text::PostponedSendingOfMessage, request.draft.Get("Subject"));
    state_ = State::Storing;
    protecting_ = std::stop_source();
    storing_ = action;
    std::shared_ptr<MessageProtector> protector;
    if (!request.isDraft && request.protection.protector) {
        protector =
            std::make_shared<StoppableProtector>(*request.protection.protector, protecting_.get_token());
        request.protection.protector = protector.get();
    }
    RunInBackground(
        services_.actions.Executor(),
        [&services = services_, request = std::move(request), protector, action, previous = copy_,
         self = weak_from_this()](std::stop_token stop) {
            const auto onQuestionsOver = [&] {
                services.store.Context().mainQueue.Post([self] {
                    const auto session = self.lock();
                    if (session && session->onQuestionsOver) session->onQuestionsOver();
                });
            };
            return AssembleAndStore(services, request, *action, previous, onQuestionsOver, stop);
        },
        [=, self = shared_from_this()](Result<StoreOutcome> outcome) {
            if (!outcome)
                return self->Fail(Error(
                    outcome.error().kind == ErrorKind::Cancelled ? ErrorKind::Cancelled : ErrorKind::Other,
                    FormatText(failed, outcome.error().text), outcome.error().detail));
            if (!self->services_.store.Accounts().FindByNumber(account->Number())) {
                self->ForgetStoredCopy();
                return self->Fail(AccountDeleted(*account));
            }
            const MailActions& actions = self->services_.actions;
            for (const std::string& link : furtherLinks)
                if (const auto origin = actions.FindOrigin(link))
                    actions.ChangeTracked(origin->message, {.setFlags = origin->flags}, {}, true);
            PostponedEvents* events = self->services_.hooks.events;
            if (events && self->copy_.event) events->Remove(self->copy_.event);
            if (event)
                if (Status created = events->Create(event, *account, outcome->messageId, delay, caption);
                    !created) {
                    self->copy_ = {folder, outcome->number};
                    self->ChangeFlags(MessageFlag::Parked, 0); // Without its event, it is a draft.
                    return self->Fail(created.error());
                }
            self->Stored({folder, outcome->number, event}, goal);
        });
    return {};
}

void DraftSession::StopStoring() {
    if (const auto action = storing_.lock()) action->Cancel();
}

void DraftSession::Stored(Copy copy, Goal goal) {
    copy_ = std::move(copy);
    claim_.Release();
    if (goal == Goal::Draft) Hold();
    Enter(State::Stored);
    if (goal != Goal::Send) return;
    state_ = State::Sending;
    services_.send(copy_.folder->Account(), copy_.number, [self = shared_from_this()](SendFailure failure) {
        self->SendingEnded(std::move(failure));
    });
}

void DraftSession::SendingEnded(SendFailure failure) {
    if (copy_.folder && !services_.store.Accounts().FindByNumber(copy_.folder->Account().Number()))
        return Fail(AccountDeleted(copy_.folder->Account()));
    const Ref<TMailMessage> message = FindCopy(copy_);
    // One that was sent, but not filed, has its own notice.
    if (!message || !message->record.Live() || AwaitsFiling(message->record)) {
        copy_ = {};
        return Enter(State::Sent);
    }
    // The memo contains why the message was parked, and who has received it.
    const std::string notes = GetSendNotes(message->Memo());
    failure.mayHaveArrived |= MayHaveArrived(message->record);
    if (failure.reason.find(notes) == std::string::npos)
        failure.reason += (failure.reason.empty() ? "" : "\n") + notes;
    sendFailure_ = std::move(failure);
    Fail(Error(sendFailure_.reason));
}

void DraftSession::CheckWhetherSent() {
    if (state_ != State::Failed || claim_) return;
    // A message without this flag was deleted, here or elsewhere, and this window may have the only text.
    const Ref<TMailMessage> message = FindCopy(copy_);
    if (message && !message->record.Live() && (message->record.extendedFlags & ExtendedFlag::WasSent) != 0)
        SendingEnded({});
}

bool DraftSession::IsWaiting() const {
    const Ref<TMailMessage> message = copy_.folder && copy_.folder->IsOutbox() ? FindCopy(copy_) : nullptr;
    const OutgoingState state = message ? GetOutgoingState(message->record) : OutgoingState::Gone;
    return state == OutgoingState::Queued || state == OutgoingState::Postponed;
}

bool DraftSession::IsCopyGone() const { return IsGone(copy_); }

bool DraftSession::MayCopyHaveArrived() const {
    const Ref<TMailMessage> message = FindCopy(copy_);
    return message && MayHaveArrived(message->record);
}

bool DraftSession::IsCopyDeleted() const {
    if (copy_.number == 0) return false; // Nothing is stored, or its server has not listed it yet.
    if (OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Sending, *copy_.folder, copy_.number)) return false;
    const Ref<TMailMessage> message = FindCopy(copy_);
    return !message || !message->record.Live();
}

void DraftSession::DeleteStoredCopy() {
    ChangeFlags(MessageFlag::Deleted, MessageFlag::Parked);
    if (copy_.event && services_.hooks.events) services_.hooks.events->Remove(copy_.event);
    copy_ = {};
}

void DraftSession::ForgetStoredCopy() {
    claim_.Release();
    copy_ = {};
}

bool DraftSession::Hold() {
    if (IsBusy() || claim_ || !copy_.folder) return true;
    claim_ = OutgoingClaim::Take(*copy_.folder, copy_.number, OutgoingClaim::Holder::Editor);
    if (claim_ || !OutgoingClaim::IsHeldBy(OutgoingClaim::Holder::Sending, *copy_.folder, copy_.number))
        return true;
    state_ = State::Sending;
    OutgoingClaim::WhenFree(*copy_.folder, copy_.number,
                            [self = shared_from_this(), &queue = services_.store.Context().mainQueue] {
                                queue.Post([self] { self->SendingEnded({}); });
                            });
    return false;
}

void DraftSession::Release() {
    // A store that is under way is about to replace the message.
    if (!IsBusy()) claim_.Release();
}

void DraftSession::ChangeFlags(std::uint32_t set, std::uint32_t clear) {
    const auto action = copy_.folder ? services_.actions.SetValues(copy_.folder, {&copy_.number, 1},
                                                                   {.setFlags = set, .clearFlags = clear})
                                     : nullptr;
    if (!action) return;
    // The claim lasts until the change is stored, so that the message is not sent before.
    services_.actions.Run(
        action, [claim = std::make_shared<OutgoingClaim>(std::move(claim_))](const ActionResult& result) {
            if (!result.AllDone()) TellUser(result.FirstProblem());
        });
}

void DraftSession::Enter(State state) {
    state_ = state;
    if (const auto notify = onChange) notify();
}

void DraftSession::Fail(Error error) {
    error_ = std::move(error);
    Enter(State::Failed);
}

}
