#include "editor/EditorStoring.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QScopedValueRollback>
#include <algorithm>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Log.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/tasks/RunInBackground.h"
#include "editor/AttachmentPane.h"
#include "editor/EditorTemplates.h"
#include "editor/MsgEditor.h"
#include "editor/TextNames.h"
#include "editor/dialogs/Questions.h"
#include "editor/draft/Delay.h"
#include "editor/draft/Originals.h"
#include "editor/draft/TextNames.h"
#include "message/content/Attachment.h"
#include "message/rfc822/AddressList.h"
#include "store/config/Confirmations.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Printing.h"
#include "viewer/attachments/AttachmentActions.h"

namespace mailer::editor {

namespace {

using State = DraftSession::State;

constexpr std::chrono::seconds kLongestServerWait{5}; // At the exit, if the message is safe.
constexpr std::chrono::seconds kUsualStore{1};        // Storing takes longer only if something holds it up.
// At the exit. A token that signs the message may never answer, but a draft needs no signature.
constexpr std::chrono::seconds kLongestProtecting{20};
constexpr int kLongestSavePeriod = 24 * 60 * 60;
constexpr std::chrono::seconds kTypingPause{3};
// Typing puts off the local copy only for so long, so at most kTypingPause longer passes without one.
constexpr std::chrono::seconds kLongestPutOff{7};

Answer Ask(QWidget* owner, const std::string& text, Buttons buttons, Answer preset) {
    Prompt question;
    question.text = text;
    question.buttons = buttons;
    question.icon = PromptIcon::Question;
    question.preset = preset;
    return ShowConfirmation(owner, question);
}

// Unlike an event loop, this is not ended by a signal that ends the program.
void ServeEventsUntil(const std::function<bool()>& isDone, std::chrono::seconds limit) {
    const QDeadlineTimer end(limit);
    QTimer wakeUp;
    wakeUp.setTimerType(Qt::PreciseTimer); // Others may fire too early, which would double the wait.
    wakeUp.start(limit);
    while (!isDone() && !end.hasExpired())
        QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
}

// Shows the first incomplete address if the user does not want to send to it.
bool CheckAddresses(TMsgEditor& editor, const Draft& draft) {
    std::vector<std::string> incomplete;
    const char* firstField = "";
    for (const char* field : {"To", "CC", "BCC"})
        for (const std::string& address : FindIncompleteAddresses(draft.Get(field))) {
            if (incomplete.empty()) firstField = field;
            incomplete.push_back(address);
        }
    if (incomplete.empty()) return true;
    editor.Activate();
    if (ConfirmIncompleteAddresses(&editor, incomplete)) return true;
    editor.Header().ShowRefused(QLatin1String(firstField), QString::fromStdString(incomplete.front()));
    return false;
}

const TMailFolder* OutboxOf(const TMsgEditor& editor) {
    const MailStore& store = editor.GetServices().store;
    const bool isThere = store.Accounts().FindByNumber(editor.Account().Number()) != nullptr;
    return isThere ? store.Folders(editor.Account()).Outbox() : nullptr;
}

std::string DescribeRefusal(const DraftSession& session) {
    return FormatText(
        session.GetSendFailure().mayHaveArrived ? NamedText::EdNotSent : NamedText::EdSentToNobody,
        session.GetError().text);
}

// Pictures in the text count, too.
bool HasLargeAttachments(const TMsgEditor& editor) {
    constexpr std::uint64_t kLarge = 1 << 20;
    const Draft draft = editor.GetDraft();
    std::uint64_t size = editor.Body().GetPictureBytes();
    for (const DraftAttachment& each : draft.attachments) size += each.part->GetSize().bytes;
    return size > kLarge;
}

// The printed copy of a draft is stored in the Outbox, whose print settings therefore apply.
void RunPrintSetup(TMsgEditor& editor) {
    Services& services = editor.GetServices();
    const TMailFolder* outbox = OutboxOf(editor);
    if (auto* printer = services.interfaces.Find<DocumentPrinter>())
        printer->RunPrintSetup(outbox ? outbox->Number() : 0, &editor);
}

}

const Command<EditorStoring> EditorStoring::kCommands[] = {
    {"Cancel"_id, &EditorStoring::Run},      {"Draft"_id, &EditorStoring::Run},
    {"Print"_id, &EditorStoring::Run},       {"SaveAs"_id, &EditorStoring::SaveToFile},
    {"SaveMessage"_id, &EditorStoring::Run}, {"Send"_id, &EditorStoring::Run},
    {"Store"_id, &EditorStoring::Run},       {"Store2"_id, &EditorStoring::Run},
    {"PrintSetup"_id, &EditorStoring::Run},
};

EditorStoring::EditorStoring(TMsgEditor& editor)
    : editor_(editor),
      session_(std::make_shared<DraftSession>(editor.Context().drafts)),
      runner_(*this, editor.Commands(), kCommands) {
    session_->onChange = [this] { SessionChanged(); };
    // Signing may take half a second, and the Outbox may be busy for longer, for example while the last
    // answer moves from there to a server. The user goes on to the next message meanwhile. If this one can't
    // be stored, its window comes back.
    session_->onQuestionsOver = [this] {
        if (purpose_ >= Purpose::SaveAndClose && storing_ && !Differs(*storing_)) editor_.hide();
    };
    editor.Commands().SetVisible({"Print"_id},
                                 editor.GetServices().interfaces.Find<MessagePrinter>() != nullptr);
    saveTimer_.setSingleShot(true);
    connect(&saveTimer_, &QTimer::timeout, this, &EditorStoring::AutoSave);
    pauseTimer_.setSingleShot(true);
    connect(&pauseTimer_, &QTimer::timeout, this, &EditorStoring::TypingPaused);
    connect(&editor, &TMsgEditor::Edited, this, &EditorStoring::Edited);
    outboxWatcher_ = editor.GetServices().store.Changes().Watch([this](const FolderChange& change) {
        const Ref<FolderHandle>& folder = session_->StoredCopy().folder;
        if (folder && folder->FolderNumber() == change.folder) session_->CheckWhetherSent();
    });
    TakeSavedState();
}

void EditorStoring::ForgetDeletedCopy() {
    const Ref<FolderHandle>& folder = session_->StoredCopy().folder;
    if (!folder || session_->IsBusy() ||
        editor_.GetServices().store.Accounts().FindByNumber(folder->Account().Number()))
        return;
    session_->ForgetStoredCopy();
    saved_ = {};
    Edited();
}

void EditorStoring::NoticeDeletedCopy() {
    if (session_->IsBusy() || !session_->IsCopyDeleted()) return;
    saved_ = {};
    isCopyOnlyAutomatic_ = isDraftUnnoticed_ = false;
    Edited();
}

void EditorStoring::Detach() {
    session_->onChange = session_->onQuestionsOver = {};
    outboxWatcher_ = {};
    saveTimer_.stop();
    pauseTimer_.stop();
    session_->Release();
}

void EditorStoring::TakeSavedState() {
    saved_ = {editor_.GetDraft(), editor_.GetRevision()};
    saveTimer_.stop();
    emit StateChanged();
}

bool EditorStoring::Differs(const Version& version) const {
    return editor_.GetRevision() != version.revision || !editor_.GetDraft().IsSameAs(version.draft);
}

bool EditorStoring::IsModified() const { return Differs(saved_); }

std::string EditorStoring::WhyNotSent() const {
    const bool isRefused = session_->GetState() == State::Failed && session_->StoredCopy().folder &&
                           !session_->GetSendFailure().wasStopped;
    return isRefused && !IsModified() ? DescribeRefusal(*session_) : std::string();
}

bool EditorStoring::KeepsMessage() const {
    return session_->StoredCopy().folder || session_->GetState() == State::Sent;
}

// The timer runs only while there is something to save.
void EditorStoring::Edited() {
    if (IsModified() && !editor_.IsFinished()) {
        if (!session_->Hold()) editor_.setEnabled(false);
        const int period =
            std::min(editor_.GetServices().settings.Get<"Editor/Autosave">(), kLongestSavePeriod);
        if (period > 0 && !saveTimer_.isActive()) saveTimer_.start(std::chrono::seconds(period));
        if (!pauseTimer_.isActive()) putOffLimit_ = QDeadlineTimer(kLongestPutOff);
        if (period > 0 && !putOffLimit_.hasExpired()) pauseTimer_.start(kTypingPause);
    }
    emit StateChanged();
}

void EditorStoring::AutoSave() {
    if (!IsModified()) return;
    // In a local Outbox, each version of a large message would take its space again until the folder is
    // compacted.
    if (MayWaitForServer() || HasLargeAttachments(editor_))
        return StartLocalCopy(UnsavedPlace::Account, [](bool) {});
    // The end of a store restarts the timer.
    if (session_->IsBusy()) return;
    if (isAsking_) return saveTimer_.start();
    Request(Purpose::AutoSave);
}

void EditorStoring::TypingPaused() {
    if (!IsModified() || editor_.IsFinished()) return;
    // The end of a store restarts the timer, but a server may be out of reach for hours, and a local Outbox
    // waits while sent mail moves from there to a server. Until the message is stored, this window has the
    // only text. What is being sent must not be opened by the next start.
    const bool isStoring = session_->GetState() == State::Storing && !isWaiting_;
    if (session_->IsBusy() && !isStoring) return;
    // The user cannot change a message that is to leave, so one copy is enough, and may be large.
    if ((isStoring && purpose_ >= Purpose::Queue) || !HasLargeAttachments(editor_))
        StartLocalCopy(UnsavedPlace::Account, [](bool) {});
}

void EditorStoring::Run(TProperty& command) {
    switch (command.Id()) {
        case "Cancel"_id:
            return RequestClose();
        case "Draft"_id:
            return Request(Purpose::SaveAndClose);
        case "Print"_id:
            return Request(Purpose::Print);
        case "PrintSetup"_id:
            return RunPrintSetup(editor_);
        case "SaveMessage"_id:
            return Request(Purpose::Save);
        case "Send"_id:
            return Request(Purpose::Send);
        default:
            return Request(Purpose::Queue);
    }
}

void EditorStoring::Send() { Request(Purpose::Send); }

void EditorStoring::Request(Purpose purpose) {
    if (isAsking_ || editor_.IsFinished()) return;
    if (session_->IsBusy()) {
        if (purpose_ >= Purpose::SaveAndClose) return;
        waiting_ = purpose;
        // Otherwise the message would leave in the middle of a word as soon as a slow server has saved it.
        if (purpose >= Purpose::Queue) DisableEditor();
        return;
    }
    // Ending the edit may expand a nickname, which must not happen while the user is typing it.
    if (purpose != Purpose::AutoSave) editor_.Header().EndEdit();
    if (purpose >= Purpose::Queue) return Dispatch(purpose);
    // Saving makes a draft of a waiting message, which the user has not changed.
    if (purpose == Purpose::Print && !IsModified() && session_->IsWaiting()) return PrintCopy();
    const Status started = StoreMessage(purpose);
    if (started) return;
    purpose == Purpose::AutoSave ? ShowFailure(started.error()) : Report(started.error());
}

Status EditorStoring::StoreMessage(Purpose purpose, bool recipientsConfirmed) {
    using Goal = DraftSession::Goal;
    purpose_ = purpose;
    if (purpose != Purpose::AutoSave) editor_.ShowNotice({});
    Version version{editor_.GetDraft(), editor_.GetRevision()};
    version.draft.hasReadableFiles = hasReadableFiles && hasReadableFiles();
    const bool hadCopy = bool(session_->StoredCopy().folder);
    const Goal goal = purpose == Purpose::Send    ? Goal::Send
                      : purpose == Purpose::Queue ? Goal::Queue
                                                  : Goal::Draft;
    const bool makesDraft = goal == Goal::Draft && session_->IsWaiting();
    if (Status started =
            session_->StoreMessage(version.draft, editor_.Body().GetContent(), goal, recipientsConfirmed);
        !started)
        return started;
    storing_ = std::move(version);
    isUnsavedFileNewer_ = false;
    isDraftUnnoticed_ = (isDraftUnnoticed_ || makesDraft) && purpose < Purpose::SaveAndClose;
    isCopyOnlyAutomatic_ =
        (purpose == Purpose::AutoSave || purpose == Purpose::Print) && (isCopyOnlyAutomatic_ || !hadCopy);
    // Whatever was typed from now on would not be part of the message.
    if (purpose >= Purpose::Queue) DisableEditor();
    // The window is about to hide, and has the only text if something holds up the Outbox.
    if (purpose >= Purpose::SaveAndClose && editor_.GetServices().settings.Get<"Editor/Autosave">() > 0)
        pauseTimer_.start(kUsualStore);
    emit StateChanged();
    return {};
}

void EditorStoring::DisableEditor() {
    if (!editor_.isEnabled()) return;
    focused_ = editor_.focusWidget();
    editor_.setEnabled(false);
}

void EditorStoring::EnableEditor() {
    editor_.setEnabled(true);
    if (focused_) focused_->setFocus();
    focused_.clear();
}

// ---- Sending

void EditorStoring::Dispatch(Purpose purpose) {
    const QScopedValueRollback asking(isAsking_, true);
    purpose_ = purpose;
    if (!CheckHeader(editor_.GetDraft())) return;
    if (session_->IsCopyGone()) {
        saved_ = {}; // This window may have the only copy until it is stored again.
        Edited();
        if (Ask(&editor_, GetLng(NamedText::EdDraftGone), Buttons::YesNo, Answer::No) != Answer::Yes) return;
    } else if (session_->MayCopyHaveArrived() &&
               Ask(&editor_, GetLng(NamedText::EdSendOnceMore), Buttons::YesNo, Answer::No) != Answer::Yes) {
        return;
    }
    for (const auto& check : checksBeforeSending)
        if (!check()) return;
    if (editor_.Templates().HasEarlierSignature() &&
        !AskToConfirm(&editor_, FormatText(NamedText::EdAskEarlierSignature, editor_.Account().GetName()),
                      Buttons::YesNo, Answer::No))
        return;
    std::string missing;
    for (const QString& picture : editor_.Body().GetMissingPictures())
        missing += "\n" + OnOneLine(picture.toStdString(), kMostPathBytes);
    if (!missing.empty() && !AskToConfirm(&editor_, GetLng(NamedText::EdAskWithoutPictures), Buttons::YesNo,
                                          Answer::No, GetLng(NamedText::EdPicturesMissing) + missing))
        return;
    // The text may have been wrapped since.
    const QString problem = QString::fromStdString(editor_.Templates().GetProblem()).simplified();
    if (!problem.isEmpty() && editor_.Body().GetText().simplified().contains(problem) &&
        !AskToConfirm(&editor_, GetLng(NamedText::EdAskWithProblem), Buttons::YesNo, Answer::No,
                      GetLng(NamedText::EdProblemInText) + "\n" + problem.toStdString()))
        return;

    const Draft draft = editor_.GetDraft();
    const DraftServices& services = editor_.Context().drafts;
    const Result<Protection> protection =
        ChooseProtection(draft, editor_.Body().GetContent(), services.maker, services.hooks);
    if (!protection) return Report(protection.error());
    if (draft.quotesSecret && !protection->encrypt &&
        Ask(&editor_, GetLng(NamedText::EdQuotesSecret), Buttons::YesNo, Answer::No) != Answer::Yes)
        return;
    if (!ConfirmSending(draft, purpose)) return;
    const bool needsTyping = !protection->encrypt && draft.account->Get(AccountProperty::ConfirmUnencrypted);
    if (needsTyping && !ConfirmUnencryptedSend(&editor_, draft.Recipients())) return;
    // The program may have been told to end during a question.
    if (session_->IsBusy() || editor_.IsFinished()) return;
    if (!draft.options.delay.empty()) purpose = Purpose::Queue;
    if (const Status started = StoreMessage(purpose, needsTyping); !started) Report(started.error());
}

bool EditorStoring::CheckHeader(const Draft& draft) {
    const auto refuse = [&](TextId text, const char* field) {
        editor_.Activate();
        ShowMessage(&editor_, Lng(text), PromptIcon::Warning);
        editor_.Focus(QLatin1String(field));
        return false;
    };
    if (Trim(draft.Get("From")).empty()) return refuse(Text::YouCannotLeaveFROMField, "From");
    if (draft.Recipients().empty()) return refuse(Text::YouCannotLeaveTOField, "To");
    if (!CheckAddresses(editor_, draft)) return false;
    if (editor_.Attachments().IsLoading()) return refuse(NamedText::EdStillAttaching, "");
    if (!Trim(draft.Get("Subject")).empty()) return true;

    Services& services = editor_.GetServices();
    Confirmations confirmations(services.config, services.prompts);
    if (!confirmations.IsAsked(Confirmation::EmptySubject)) return true;
    bool keepsAsking = true;
    const Answer answer = services.prompts.Ask({.caption = GetLng(Text::MessageEditor),
                                                .text = GetLng(NamedText::EdSendWithoutSubject),
                                                .buttons = Buttons::YesNo,
                                                .icon = PromptIcon::Question,
                                                .preset = Answer::No,
                                                .checkText = GetLng(Text::AlwaysPromptWhenSubjectIs)},
                                               keepsAsking);
    if (answer == Answer::No) editor_.Focus(QStringLiteral("Subject"));
    if (answer != Answer::Yes) return false;
    if (const Status stored = confirmations.SetAsked(Confirmation::EmptySubject, keepsAsking); !stored)
        LogError("Config", stored.error().text);
    return true;
}

bool EditorStoring::ConfirmSending(const Draft& draft, Purpose purpose) {
    if (purpose != Purpose::Send) return true;
    Services& services = editor_.GetServices();
    if (!draft.options.delay.empty()) {
        if (!editor_.Context().drafts.hooks.events) return true; // Storing refuses it with the reason.
        const std::chrono::sys_seconds present = services.clock.NowSeconds();
        const LocalTime now = ToLocal(present);
        const auto local =
            DelayToDateTime(draft.options.delay, std::chrono::local_days(now.date) + now.sinceMidnight);
        const auto day = std::chrono::floor<std::chrono::days>(local);
        // A time that has passed sends at once.
        const auto due = std::max(FromLocal(std::chrono::year_month_day(day), local - day), present);
        return Confirmations(services.config, services.prompts)
            .Confirm(Confirmation::PostponedSending, Buttons::OkCancel,
                     {FormatLocalTime(due, DateStyle::Short, DateStyle::None),
                      FormatLocalTime(due, DateStyle::None, DateStyle::Medium)});
    }
    if (!draft.account->Get(AccountProperty::ConfirmImmediateSend)) return true;
    const Prompt question{GetLng(Text::SendAMessage),
                          GetLng(Text::SendTheMessage),
                          Buttons::YesNo,
                          PromptIcon::Question,
                          Answer::Yes,
                          GetLng(Text::AlwaysConfirmImmediateSending),
                          {}};
    bool keepsAsking = true;
    const Answer answer = ShowConfirmation(&editor_, question, &keepsAsking);
    if (!keepsAsking) draft.account->Set(AccountProperty::ConfirmImmediateSend, false);
    return answer == Answer::Yes;
}

// ---- Outcomes

void EditorStoring::SessionChanged() {
    const State state = session_->GetState();
    if (state == State::Stored) Stored();
    if (state == State::Failed) Failed();
    if (state == State::Sent && !storing_ && !editor_.isHidden() && IsModified()) {
        // Another job was already sending the message when the user began to change it.
        const QScopedValueRollback asking(isAsking_, true);
        ShowMessage(&editor_, Lng(NamedText::EdSentUnchanged), PromptIcon::Warning);
        RemoveUnsavedFile();
        editor_.Finish();
    } else if (state == State::Sent && (!IsModified() || (!storing_ && editor_.isHidden()))) {
        RemoveUnsavedFile();
        editor_.Finish(); // Nobody can change what is hidden.
    }
    emit StateChanged();
}

void EditorStoring::Stored() {
    saved_ = *std::exchange(storing_, {});
    // After a failure to send, automatic saving leaves the reason on display.
    if (!reportedFailure_.empty()) editor_.ShowNotice({});
    reportedFailure_.clear();
    if (!std::exchange(isUnsavedFileNewer_, false)) RemoveUnsavedFile();
    if (purpose_ == Purpose::Send) return editor_.hide();
    if (purpose_ == Purpose::Queue) return editor_.Finish();
    Edited();
    if (isWaiting_) return;
    if (purpose_ == Purpose::Print) PrintCopy();
    if (const std::optional<Purpose> next = std::exchange(waiting_, {})) {
        if (*next >= Purpose::Queue) EnableEditor();
        return Request(*next);
    }
    if (std::exchange(closeWanted_, false) || purpose_ == Purpose::SaveAndClose) RequestClose();
}

void EditorStoring::PrintCopy() {
    const QScopedValueRollback asking(isAsking_, true);
    const DraftSession::Copy& copy = session_->StoredCopy();
    if (auto* printer = editor_.GetServices().interfaces.Find<MessagePrinter>())
        printer->Print({{copy.folder->FolderNumber(), copy.number}}, &editor_);
}

void EditorStoring::Failed() {
    ForgetDeletedCopy();
    const bool wasStored = !std::exchange(storing_, {}) && session_->StoredCopy().folder;
    const Error error = session_->GetError();
    if (waiting_ || closeWanted_) reportedFailure_.clear();
    waiting_.reset();
    closeWanted_ = false;
    EnableEditor();
    if (!wasStored) {
        if (session_->IsCopyGone()) saved_ = {}; // This window may have the only copy.
        Edited();
        if (!isWaiting_) ShowFailure(error);
        return;
    }
    const Draft draft = editor_.GetDraft();
    const SendFailure& failure = session_->GetSendFailure();
    const auto isRefused = [&](const TRFCAddressItem& item) {
        return std::ranges::any_of(failure.refused, [&](const std::string& address) {
            return IsSameAddress(address, item.GetAddress());
        });
    };
    for (const char* field : {"BCC", "CC", "To"})
        for (const TRFCAddressItem& item : TRFCAddressList(draft.Get(field)))
            if (isRefused(item))
                editor_.Header().ShowRefused(QLatin1String(field), QString::fromStdString(item.GetAddress()));
    if (isWaiting_) return editor_.ComeBack();
    ShowFailure(Error(DescribeRefusal(*session_)));
    reportedFailure_.clear(); // The message is saved.
}

void EditorStoring::Report(const Error& error) {
    reportedFailure_ = error.text;
    Edited();
    if (editor_.isHidden()) editor_.Activate();
    const QScopedValueRollback asking(isAsking_, true);
    ShowError(&editor_, error);
}

// The user may be writing by now, in this window or in another one, and would answer a box by accident.
void EditorStoring::ShowFailure(const Error& error) {
    const bool isRepeated = purpose_ == Purpose::AutoSave && error.text == reportedFailure_;
    reportedFailure_ = error.text;
    Edited();
    if (error.kind == ErrorKind::Cancelled && editor_.isHidden()) return editor_.ComeBack();
    if (isRepeated || error.kind == ErrorKind::Cancelled) return;
    const std::string text = error.detail.empty() ? error.text : error.text + "\n" + error.detail;
    editor_.ShowNotice(QString::fromStdString(text).replace(QStringLiteral("\r\r"), QStringLiteral("\n")));
    if (editor_.isHidden() || purpose_ >= Purpose::SaveAndClose) editor_.ComeBack();
}

// ---- Closing

void EditorStoring::RequestClose() {
    if (isAsking_) return;
    if (session_->IsBusy()) {
        closeWanted_ = true;
        if (!storing_ || !Differs(*storing_)) editor_.hide();
        return;
    }
    switch (AskAboutClosing()) {
        case CloseAction::Refuse:
            return;
        case CloseAction::Save:
            return Request(Purpose::SaveAndClose);
        case CloseAction::DeleteCopy:
            session_->DeleteStoredCopy();
            [[fallthrough]];
        case CloseAction::Close:
            RemoveUnsavedFile();
            return editor_.Finish();
    }
}

EditorStoring::CloseAction EditorStoring::AskAboutClosing() {
    const QScopedValueRollback asking(isAsking_, true);
    editor_.Header().EndEdit();
    NoticeDeletedCopy();
    const auto ask = [&](const std::string& text) {
        editor_.Activate();
        return Ask(&editor_, text, Buttons::YesNoCancel, Answer::Yes);
    };
    const std::string gone =
        session_->IsCopyGone() ? GetLng(NamedText::EdSentElsewhere) + "\r\r" : std::string();
    if (IsModified())
        if (const Answer answer =
                ask(gone + GetLng(Text::SaveTheMessage) + "\r\r" +
                    GetLng(session_->IsWaiting() ? NamedText::EdBecomesDraft : NamedText::EdSavedAsDraft));
            answer != Answer::No)
            return answer == Answer::Yes ? CloseAction::Save : CloseAction::Refuse;
    if (std::exchange(isDraftUnnoticed_, false) && !session_->IsWaiting()) {
        editor_.Activate();
        ShowMessage(&editor_, Lng(NamedText::EdIsDraftNow));
    }
    if (!isCopyOnlyAutomatic_ || !session_->StoredCopy().folder) return CloseAction::Close;
    const Answer answer = ask(GetLng(Text::ThisMessageWasAutomaticallySaved));
    return answer == Answer::Yes  ? CloseAction::Close
           : answer == Answer::No ? CloseAction::DeleteCopy
                                  : CloseAction::Refuse;
}

Status EditorStoring::WaitForStore(std::chrono::seconds limit) {
    if (session_->GetState() != State::Storing) return {};
    const QScopedValueRollback waiting(isWaiting_, true);
    if (std::exchange(waiting_, {}) >= Purpose::Queue) EnableEditor();
    closeWanted_ = false;
    const auto wait = [&](std::chrono::seconds time) {
        ServeEventsUntil([&] { return session_->GetState() != State::Storing; }, time);
    };
    wait(std::min(limit, kUsualStore));
    // The desktop may end the session before the Outbox is free.
    if (session_->GetState() == State::Storing && limit > kLongestServerWait)
        KeepInLocalFile(UnsavedPlace::Account);
    wait(std::min(limit, kLongestProtecting));
    if (session_->GetState() == State::Storing && limit > kLongestProtecting) {
        session_->StopProtecting();
        wait(limit - kLongestProtecting);
    }
    if (session_->GetState() == State::Storing) return Error(GetLng(NamedText::EdSaveTooSlow));
    return session_->GetState() == State::Failed ? Status(session_->GetError()) : Status();
}

void EditorStoring::FinishStoring() {
    const std::optional<Purpose> next = waiting_;
    if (!WaitForStore() || next < Purpose::Queue) return;
    saved_ = {}; // If it cannot be sent, the user is asked before the window closes.
    Request(*next);
    std::ignore = WaitForStore();
}

bool EditorStoring::IsSavingAllOnServer() const {
    return waiting_ < Purpose::Queue && storing_ && !Differs(*storing_) && IsModified() &&
           !isDraftUnnoticed_ && HasServerOutbox() &&
           (purpose_ == Purpose::Save || purpose_ == Purpose::SaveAndClose);
}

Status EditorStoring::SaveEditorForRestart(bool mayAsk) {
    NoticeDeletedCopy();
    const bool isKept = MayWaitForServer() && KeepInLocalFile(UnsavedPlace::Account);
    const std::chrono::seconds limit = isKept ? kLongestServerWait : kLongestWait;
    Status saved = WaitForStore(limit);
    if (!session_->IsBusy()) {
        NoticeDeletedCopy();
        if (editor_.IsFinished() || !IsModified()) return {};
        saved = StoreMessage(Purpose::Restart);
        if (saved) saved = WaitForStore(limit);
    }
    if (saved || (isKept && HasServerOutbox())) return {};
    if (!isKept && (mayAsk || !KeepInLocalFile(UnsavedPlace::AnyDisk))) return saved;
    // The next start opens the file. What is still stored after this would leave a second time. If it is too
    // late to stop that, the file is removed.
    session_->StopStoring();
    std::ignore = WaitForStore(kLongestServerWait);
    return {};
}

bool EditorStoring::HasServerOutbox() const {
    const TMailFolder* outbox = OutboxOf(editor_);
    return outbox && outbox->Handle()->IsServerFolder();
}

// A server may be slow or out of reach. After a change of the account, a save under way may still wait for
// the earlier one.
bool EditorStoring::MayWaitForServer() const { return HasServerOutbox() || (storing_ && Differs(*storing_)); }

// Returns whether the message is safe in the file.
bool EditorStoring::KeepInLocalFile(UnsavedPlace place) {
    if (editor_.IsFinished() || !IsModified()) return false;
    const auto isSafe = std::make_shared<std::optional<bool>>();
    StartLocalCopy(place, [isSafe](bool safe) { *isSafe = safe; });
    const QScopedValueRollback waiting(isWaiting_, true);
    ServeEventsUntil([&] { return isSafe->has_value(); }, kLongestWait);
    return isSafe->value_or(false);
}

void EditorStoring::StartLocalCopy(UnsavedPlace place, std::function<void(bool)> done) {
    Services& services = editor_.GetServices();
    isUnsavedFileNewer_ = storing_ && Differs(*storing_);
    const DraftSession::Copy& copy = session_->StoredCopy();
    if (isCopyObsolete_) *isCopyObsolete_ = true;
    const auto isObsolete = isCopyObsolete_ = std::make_shared<std::atomic<bool>>(false);
    RunInBackground(
        services.executor,
        [isObsolete, &services, &help = editor_.Context().drafts.maker,
         request = AssemblyRequest{editor_.GetDraft(), editor_.Body().GetContent()},
         version = LinkTo(services.store, {copy.folder, copy.number}), event = copy.event,
         place](std::stop_token stop) {
            auto file = KeepUnsaved(services.files, request, help, version, event, place, stop);
            // The next start would open a message that has been sent. Another copy may take the name at once.
            std::error_code ignored;
            if (file && *isObsolete) std::filesystem::remove(std::exchange(*file, {}), ignored);
            return file;
        },
        [self = QPointer(this), isObsolete,
         done = std::move(done)](const Result<std::filesystem::path>& file) {
            std::error_code ignored;
            if (!file) LogError("MEdit", file.error().text);
            const bool isSafe = file && !file->empty() && self && !*isObsolete;
            const std::filesystem::path superfluous = isSafe ? std::exchange(self->unsavedFile_, *file)
                                                      : file ? *file
                                                             : std::filesystem::path();
            if (!superfluous.empty()) std::filesystem::remove(superfluous, ignored);
            done(isSafe);
        });
}

void EditorStoring::RemoveUnsavedFile() {
    pauseTimer_.stop();
    if (isCopyObsolete_) *isCopyObsolete_ = true;
    std::error_code ignored;
    if (const auto file = std::exchange(unsavedFile_, {}); !file.empty())
        std::filesystem::remove(file, ignored);
}

// The message list knows how to write messages, so the message goes through a temporary folder.
void EditorStoring::SaveToFile(TProperty&) {
    Services& services = editor_.GetServices();
    auto* attachments = services.interfaces.Find<viewer::AttachmentActions>();
    auto* saver = services.interfaces.Find<MessageSaver>();
    if (!attachments || !saver) return;
    editor_.Header().EndEdit();
    const MakerHelp& help = editor_.Context().drafts.maker;
    AssemblyRequest request{editor_.GetDraft(), editor_.Body().GetContent(), false};
    const Result<Protection> protection =
        ChooseProtection(request.draft, request.content, help, editor_.Context().drafts.hooks);
    if (!protection) return ShowError(&editor_, protection.error());
    request.protection = *protection;
    const TMailFolder* outbox = OutboxOf(editor_);
    RunInBackground(
        services.executor,
        [&help, request](std::stop_token stop) { return AssembleMessage(request, help, stop); },
        [attachments, saver, folder = outbox ? outbox->Number() : 0,
         editor = QPointer(&editor_)](const Result<AssembledMessage>& message) {
            if (!editor) return;
            if (!message) return ShowError(editor, message.error());
            const viewer::AttachmentRequest file{
                .message = {},
                .parts = {MakeRef<TAttach>(BodyOfFile(message->file), Origin::OwnText)},
                .folder = folder,
                .owner = editor.data()};
            attachments->StoreAsMessages(file, [saver, editor](const std::vector<MessageId>& stored) {
                if (editor) saver->SaveAsFile(stored, editor);
            });
        });
}

}
