#include "editor/Responder.h"

#include <QGuiApplication>
#include <QPointer>
#include <algorithm>
#include <map>

#include "core/Ascii.h"
#include "core/CountText.h"
#include "core/Log.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/Unicode.h"
#include "core/tasks/RunInBackground.h"
#include "editor/AttachmentPane.h"
#include "editor/CopyMessages.h"
#include "editor/EditorStoring.h"
#include "editor/EditorTemplates.h"
#include "editor/TextNames.h"
#include "editor/dialogs/MultiForwarder.h"
#include "editor/dialogs/Questions.h"
#include "editor/dialogs/Redirector.h"
#include "editor/draft/Preparation.h"
#include "editor/draft/TextNames.h"
#include "editor/draft/UnsavedMessage.h"
#include "editor/quickreply/QuickReplyPanes.h"
#include "html/text/HtmlToText.h"
#include "message/content/ContentServices.h"
#include "message/content/Secrecy.h"
#include "message/content/TextPieces.h"
#include "net/transfer/SendFailures.h"
#include "net/transfer/SendNotes.h"
#include "store/accounts/AccountFiles.h"
#include "store/actions/MailActions.h"
#include "store/config/ConfigDB.h"
#include "store/msgbase/TextNames.h"
#include "store/outbox/SecondDelivery.h"
#include "templates/EditorTemplate.h"
#include "templates/HeaderValues.h"
#include "templates/makers/AutoMaker.h"
#include "templates/makers/TemplateMakers.h"
#include "ui/base/Lng.h"
#include "ui/controls/TypingGuard.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/OneByOne.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/AccountSelector.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/UserTasks.h"
#include "viewer/ViewerEnvironment.h"

namespace mailer::editor {

namespace {

using Response = MessageEditors::Response;
using addrbook::TemplateKind;
using templates::StoreMode;

bool IsReply(Response response) { return response <= Response::ReplyToAllWithoutQuotes; }
bool IsForward(Response response) {
    return response >= Response::Forward && response <= Response::ForwardAsAttachment;
}

ReplyTo RecipientsOf(Response response) {
    if (response == Response::ReplyToAll || response == Response::ReplyToAllWithoutQuotes)
        return ReplyTo::All;
    return response == Response::ReplyToSender ? ReplyTo::Sender : ReplyTo::Usual;
}

// The HTML version of a message's text.
struct HtmlBody {
    std::string text;
    EditorKind kind; // the one that writes the same versions
};

// Returns whether the user has written the message, perhaps with another program.
bool IsByUser(const TMsgContent& content, const TMailFolder* folder) {
    const SpecialUse use = folder ? folder->GetSpecialUse() : SpecialUse::None;
    return content.isOurs || content.folder->IsOutbox() || use == SpecialUse::Sent ||
           use == SpecialUse::Drafts;
}

// Returns nothing if the message has no such version. In the HTML of others, a stolen text that was decrypted
// with it could be hidden, so the viewer shows it as plain text.
Result<std::optional<HtmlBody>> ReadHtmlBody(const TMsgContent& content, bool isByUser) {
    const TAttach* html = nullptr;
    bool hasPlainText = false;
    for (const Ref<TAttach>& part : content.Parts()) {
        if (!part->isBodyText) continue;
        if (part->IsHtml() && !html && (isByUser || IntegrityOf(*part) == Integrity::Checked))
            html = part.get();
        hasPlainText |= !part->IsHtml();
    }
    if (!html) return std::optional<HtmlBody>();
    Result<std::string> text = ReadWholeHtml(content, *html);
    if (!text) return text.error();
    return std::optional(
        HtmlBody{std::move(*text), hasPlainText ? EditorKind::HtmlAndPlain : EditorKind::HtmlOnly});
}

// Returns whether the viewer would show the HTML version first.
bool WouldShowHtml(const TMsgContent& content, const Settings& settings) {
    bool hasHtml = false, hasPlainText = false;
    for (const Ref<TAttach>& part : content.Parts())
        if (part->isBodyText) (part->IsHtml() ? hasHtml : hasPlainText) = true;
    const ContentOptions options = ContentOptions::ForViewer(settings);
    const BodyView view = hasPlainText ? options.both : options.onlyHtml;
    return hasHtml && (view == BodyView::Html || view == BodyView::HtmlAndText);
}

// Returns the only account with the address that a common folder has as its own sender. Null if the folder is
// not such a one, or if there are several accounts.
Ref<TUser> FindAccountOfSender(const AccountList& accounts, const TMailFolder& folder) {
    const std::string sender(Trim(folder.Get(FolderProperty::FromAddress)));
    std::vector<Ref<TUser>> found = accounts.All();
    std::erase_if(found, [&](const Ref<TUser>& account) {
        return sender.empty() || !IsSameAddress(Trim(account->Get(AccountProperty::FromAddress)), sender);
    });
    return found.size() == 1 ? found.front() : nullptr;
}

// Whether the part is a text that could not be decrypted. A file that was encrypted before it was attached
// stays as it is.
bool IsSealedText(const Ref<TAttach>& part) {
    return (part->isBodyText || part->part.IsMultipart()) &&
           std::ranges::any_of(part->security, [](const auto& object) {
               return object->IsEncrypted() && !object->IsDecrypted();
           });
}

// Fills the editor with the text of the message, in the kind that suits it.
void LoadBody(TMsgEditor& editor, const TMsgContent& content, const std::string& text,
              const std::optional<HtmlBody>& html) {
    if (html || editor.Body().IsHtml()) editor.ChangeEditorType(html ? html->kind : EditorKind::PlainText);
    if (!editor.Body().IsHtml()) return editor.Body().SetText(QString::fromStdString(text));
    editor.Body().LoadHtml(html->text, content);
    editor.DetachInlinePictures();
}

// Shows a warning in an editor that has just been opened. It may come before the editor has the focus, which
// would then return to the window below.
void WarnInNewEditor(TMsgEditor& editor, const std::function<void()>& warn) {
    const QPointer<QWidget> opened = &editor;
    warn();
    if (opened && opened->isVisible()) TakeFocusBack(*opened);
}

}

Responder::Responder(EditorFeature& feature)
    : feature_(feature),
      services_(feature.Context().services),
      help_(feature.Context().templates),
      lookup_(feature.Context()),
      confirmations_(feature.Context(), lookup_) {}

Responder::~Responder() { CloseRedirectors(); }

void Responder::CloseRedirectors() {
    for (QWidget* window : redirectors_) delete window;
}

Ref<TUser> Responder::UsableAccount(Ref<TUser> wanted) const {
    const AccountList& accounts = services_.store.Accounts();
    Ref<TUser> account = ChooseAccount(accounts, wanted && !wanted->IsRoot() ? wanted : nullptr);
    return !account || account->IsAccessible()
               ? account
               : SelectUser(ActiveOwner(), services_.store, account.get(), true);
}

void Responder::Present(TMsgEditor& editor, bool maySend) {
    editor.Storing().TakeSavedState();
    // A draft may have a notice, such as that it may have arrived already.
    if (WriteFinishedText(editor, editor.Body().GetControl(), maySend)) {
        if (editor.Storing().Session().IsBusy() || editor.IsFinished()) return;
        editor.ShowNotice(Lng(NamedText::EdOpensLate));
        return editor.ComeBack();
    }
    const bool isWriting = std::ranges::any_of(
        feature_.OpenEditorList(), [](const auto& other) { return other.window->isActiveWindow(); });
    const auto* panes = services_.interfaces.Find<QuickReplyPanes>();
    if (!lookup_.WasSlow() || (!isWriting && !(panes && panes->HasUnsent()))) return feature_.Present(editor);
    // The notice takes the focus, so that the rest of a quick reply does not go into this message.
    if (!isWriting) editor.ShowNotice(Lng(NamedText::EdOpensLate));
    editor.ComeBack();
}

// ---- New messages

void Responder::Compose(const ComposeRequest& request) {
    MailStore& store = services_.store;
    Ref<TUser> account = request.account ? store.Accounts().FindByNumber(request.account) : nullptr;
    if (const TMailFolder* folder = store.FindFolderByNumber(request.folder); folder && !account)
        account = folder->Account().IsRoot() && !request.message
                      ? FindAccountOfSender(store.Accounts(), *folder)
                      : Ref(&folder->Account());
    if (request.message && (!account || account->IsRoot())) {
        const MessageId message{request.folder, request.message};
        GuessedAccount guessed = lookup_.AccountOf(message);
        // If the message or its folder is gone, nothing shows who received it.
        if (!IndexEntryOf(lookup_.Locate(message))) guessed.isClear = store.Accounts().All().size() == 1;
        ChosenAccounts chosen;
        account = lookup_.ResolveAccount(guessed, message, chosen);
        if (!account) return;
    }
    if (!account && request.isForProgram && !store.Accounts().All().empty()) {
        account = FindDefaultAccount(store.Accounts());
        if (!account) account = SelectUser(ActiveOwner(), store, services_.selection.Account().get(), true);
        if (!account) return;
    }
    account = UsableAccount(account);
    if (!account) return;

    const TMailFolder* folder = FindSenderFolder(store, *account, request.folder);
    Draft draft = PrepareMessage(*account, folder);
    for (const auto& [name, value] : request.fields) {
        const bool isAddresses = services_.config.IsAddressHeaderField(Trim(name));
        std::string text = templates::FoldLineBreaks(value);
        if (isAddresses && !request.recipientsChosenByUser) text = templates::CleanAddressList(text);
        if (!Trim(name).empty() && !Trim(text).empty()) draft.Set(Trim(name), std::move(text), isAddresses);
    }
    if (const Charset* charset = FindCharset(request.charset)) draft.options.charset = charset;
    if (request.isSecret) draft.quotesSecret = draft.options.encrypt = true;

    TMsgEditor& editor = *feature_.OpenMessageEditor(std::move(draft), EditorOpenKind::NewMessage).window;
    if (!request.files.empty()) editor.Attachments().AttachFiles(request.files);
    editor.Templates().ApplyTemplate(
        {.text = request.templateText, .body = request.body, .folder = folder ? folder->Handle() : nullptr});
    feature_.Present(editor);
}

// ---- Replies

bool Responder::Respond(Response response, const std::vector<MessageId>& messages,
                        const std::string& quotedText, MessageId focused) {
    if (messages.empty()) return true;
    if (IsForward(response)) return Forward(response, messages, focused, {});
    if (response == Response::Redirect) {
        Redirect(messages);
        return true;
    }
    return OpenEditors(messages,
                       {.response = response, .quotedText = messages.size() == 1 ? quotedText : ""});
}

void Responder::ReplyTo(MessageId message, const std::string& addresses) {
    OpenEditors({message}, {.recipient = addresses});
}

bool Responder::QuickReplyTo(MessageId message, const std::string& text, const std::string& recipient,
                             bool send, TMsgContent* original) {
    const Wish wish{.recipient = recipient, .quickReply = text, .sends = send};
    const auto place = services_.actions.Tracker()->Follow({message.folder, message.number});
    if (place) message = {place->folder, place->number};
    const Ref<TMsgContent> kept(place ? nullptr : original);
    ChosenAccounts chosen;
    const Ref<TUser> account = lookup_.ResolveAccount(
        kept ? templates::FindAccountOf(services_.store.Accounts(), *kept) : lookup_.AccountOf(message),
        message, chosen);
    if (!account) return false;
    kept ? OpenLoaded(*account, message, kept, wish) : void(OpenEditors({message}, wish, std::move(chosen)));
    return true;
}

bool Responder::OpenEditors(const std::vector<MessageId>& messages, const Wish& wish, ChosenAccounts chosen) {
    if (messages.size() > kMaxOpenedUnasked &&
        !AskToConfirm(ActiveOwner(), FormatText(NamedText::EdManyEditors, FormatCount(messages.size())),
                      Buttons::OkCancel, Answer::Cancel))
        return false;
    const auto isCancelled = std::make_shared<bool>();
    const auto open = [=, alive = QPointer(this),
                       answers = std::make_shared<ChosenAccounts>(std::move(chosen)),
                       this](std::size_t index, std::function<void(bool)> next) {
        const MessageId message = messages[index];
        const Ref<TUser> account =
            alive ? lookup_.ResolveAccount(message, *answers, messages.size() > 1) : nullptr;
        // Without an editor, the text of a quick reply goes back to where it was written.
        const auto isLoaded = std::make_shared<bool>();
        const auto finish = [=, this](bool goesOn) {
            auto* panes = alive && wish.quickReply && !*isLoaded
                              ? services_.interfaces.Find<QuickReplyPanes>()
                              : nullptr;
            if (panes)
                panes->Keep({message, QString::fromStdString(*wish.quickReply),
                             QString::fromStdString(wish.recipient)});
            next(goesOn);
        };
        if (!account) {
            *isCancelled = true;
            return finish(false);
        }
        Wish seen = wish;
        if (!seen.look) seen.look = LookOf(message);
        int keys = 0;
        if (index == 0 && !wish.quickReply) keys = wish.asked ? wish.keys : KeepKeys();
        lookup_.Load(
            message,
            [=, this](const Ref<TMsgContent>& original) {
                *isLoaded = true;
                OfferKeptKeys(keys);
                OpenLoaded(*account, message, original, seen);
            },
            true,
            [finish, keys] {
                DropKeptKeys(keys);
                finish(true);
            },
            index == 0 && wish.asked ? *wish.asked : std::chrono::steady_clock::now(),
            IsReply(wish.response)     ? TakePartsOfWrapped
            : IsForward(wish.response) ? CompleteText
                                       : nullptr,
            keys);
    };
    if (messages.size() == 1)
        open(0, [](bool) {});
    else
        OpenOneByOne(&services_.window.Widget(), Lng(NamedText::EdOpeningEditors), messages.size(), open);
    return !*isCancelled;
}

void Responder::OpenLoaded(TUser& account, MessageId message, const Ref<TMsgContent>& original,
                           const Wish& wish) {
    if (FindExistingEditor(message, wish) || !services_.store.Accounts().FindByNumber(account.Number()))
        return;
    // The text lacks what could not be decrypted.
    if (IsForward(wish.response) && std::ranges::any_of(original->Parts(), IsSealedText))
        return void(ForwardAsAttachments(account, {message}, message, wish.templateText));
    // Only a draft or a queued message is replaced by what the editor stores.
    const bool isUnsent =
        original->folder->IsOutbox() || (original->isOurs && original->record.Is(MessageFlag::Parked));
    if (wish.response == Response::Edit && isUnsent)
        EditExisting(account, *original);
    else
        FillEditor(account, message, original, wish);
}

MessageViewers::Look Responder::LookOf(MessageId message) const {
    const auto* viewers = services_.interfaces.Find<MessageViewers>();
    return (viewers ? viewers->FindLook(message) : std::nullopt)
        .value_or(MessageViewers::Look{services_.window.ListCommands().GetBool("ViewKludges"_id)});
}

bool Responder::FindExistingEditor(MessageId message, const Wish& wish) const {
    const auto isStill = [&](MessageId earlier) {
        return earlier && services_.actions.Tracker()->Follow({earlier.folder, earlier.number}) ==
                              MessageRef{message.folder, message.number};
    };
    for (const auto& [window, repliesTo] : feature_.OpenEditorList()) {
        if (window->IsFinished()) continue;
        const DraftSession& session = window->Storing().Session();
        const DraftSession::Copy& copy = session.StoredCopy();
        if (wish.response == Response::Edit && copy.folder &&
            MessageId{copy.folder->FolderNumber(), copy.number} == message) {
            if (session.GetState() == DraftSession::State::Sending)
                ShowError(ActiveOwner(), Error(GetLng(NamedText::EdBeingSent)));
            else
                window->Activate();
            return true;
        }
        // The text of a quick reply exists nowhere else, so it always gets its editor.
        if (!IsReply(wish.response) || wish.quickReply || window->isHidden() || !isStill(repliesTo)) continue;
        const Ref<TMailMessage> entry = IndexEntryOf(lookup_.Locate(message));
        const QPointer<TMsgEditor> existing = window.get();
        // The user may begin to write at once, and the first letter must not choose "Yes" or "No".
        const auto keepText = [] {
            if (QWindow* box = QGuiApplication::modalWindow()) TypingGuard::KeepTextFrom(*box);
        };
        QMetaObject::invokeMethod(qApp, keepText, Qt::QueuedConnection);
        if (!entry || AskToConfirm(ActiveOwner(),
                                   FormatText(Text::TheMessageFromWithSubject, OnOneLine(entry->SenderName()),
                                              OnOneLine(entry->Subject())),
                                   Buttons::YesNo, Answer::No))
            return false;
        if (!existing || existing->IsFinished()) return true;
        existing->Activate();
        TakeFocusBack(*existing); // Otherwise the window that has asked would come to the front again.
        return true;
    }
    return false;
}

TMsgEditor* Responder::FillEditor(TUser& account, MessageId message, const Ref<TMsgContent>& original,
                                  const Wish& wish, const CopiedMessages& attached) {
    const TMailFolder* folder = FindSenderFolder(services_.store, account, message.folder);
    const bool isReply = IsReply(wish.response), isForward = IsForward(wish.response);
    const bool quotes =
        wish.response != Response::ReplyWithoutQuotes && wish.response != Response::ReplyToAllWithoutQuotes;
    const auto fail = [](const Error& error) {
        ShowError(ActiveOwner(), error);
        return nullptr;
    };
    const Result<std::string> readText = ReadWholeText(*original);
    // A forward or copy that silently lacks the text would look complete, unless the message is attached.
    if (!readText && !isReply && attached.parts.empty()) return fail(readText.error());
    const std::string text = readText ? *readText : std::string();
    const Result<std::optional<HtmlBody>> copied =
        isReply || isForward
            ? std::optional<HtmlBody>()
            : ReadHtmlBody(*original,
                           IsByUser(*original, services_.store.FindFolderByNumber(message.folder)));
    if (!copied) return fail(copied.error());
    Draft draft = PrepareMessage(account, folder);
    const MessageViewers::Look look = wish.look ? *wish.look : LookOf(message);
    EditorTemplates::Setup setup{.kind = isReply ? TemplateKind::Reply : TemplateKind::Forward,
                                 .text = wish.templateText,
                                 .folder = folder ? folder->Handle() : nullptr,
                                 .original = original,
                                 .quotesHeaders = quotes && look.showsHeaderBlock,
                                 .omitsOriginalText = !quotes};
    if (!wish.quotedText.empty()) original->selection = {wish.quotedText};

    if (isReply) {
        const bool isAddressed = !wish.recipient.empty();
        PrepareReply(draft, *original, isAddressed ? ReplyTo::Sender : RecipientsOf(wish.response));
        if (isAddressed) draft.Set("To", templates::CleanAddressList(wish.recipient), true);
    } else if (isForward) {
        PrepareForward(draft, *original);
        setup.isOriginalAttached = !attached.parts.empty();
        if (!attached.parts.empty()) draft.attachments.clear();
        for (const Ref<TAttach>& part : attached.parts) draft.Attach({part});
        for (const DraftAttachment& each : draft.attachments) setup.originalFiles.push_back(each.part);
        KeepSecretCopies(draft, attached);
    } else {
        PrepareCopy(draft, *original);
        // A copy of a draft is signed and encrypted like the draft itself.
        const Ref<TMailMessage> entry = IndexEntryOf(lookup_.Locate(message));
        Draft stored = draft;
        if (entry && entry->record.extendedFlags & ExtendedFlag::AwaitsProtection &&
            DecodeExtra(entry->Get(MessageField::Extra), stored) &&
            (stored.options.sign || stored.options.encrypt)) {
            stored.options.encrypt |= draft.options.encrypt;
            draft.options = stored.options;
            draft.quotesSecret = stored.quotesSecret;
        }
        setup.text = "";
        setup.body = text;
    }
    if (const auto* attachments = services_.interfaces.Find<viewer::AttachmentActions>();
        attachments && attachments->HoldsDecryptedMail(message.folder))
        draft.quotesSecret = draft.options.encrypt = true;
    // Decrypted text could leave in the address of a picture.
    setup.keepsWebPictures = isForward && !draft.quotesSecret;
    if (isReply || isForward) {
        TURLMsgID link = MakeMessageLink(*original, services_.store);
        link.action = isReply ? "reply" : "forward";
        draft.referredLink = link.GetURL();
        draft.furtherLinks = wish.furtherLinks;
    }
    if (wish.quickReply) {
        setup.quickReply = *wish.quickReply;
        setup.text = account.Get(wish.sends ? AccountProperty::QuickReplySendTemplate
                                            : AccountProperty::QuickReplyTemplate);
        // What the user has typed would be lost.
        const bool isHtml = html::IsHtmlDocumentText(*setup.text);
        if (Trim(isHtml ? html::HtmlToPlainText(*setup.text) : *setup.text).empty()) setup.text = "%QBODY";
    }

    EditorFeature::OpenEditor& open =
        feature_.OpenMessageEditor(std::move(draft), isReply     ? EditorOpenKind::Reply
                                                     : isForward ? EditorOpenKind::Forward
                                                                 : EditorOpenKind::Redirect);
    TMsgEditor& editor = *open.window;
    if (isReply) {
        open.repliesTo = message;
        MarkAsBeingReplied(editor, message);
        const std::string header = setup.quotesHeaders ? templates::HeaderToQuote(*original) + "\r\n" : "";
        if (quotes) editor.SetOriginalText(QString::fromStdString(header + text));
    }
    if ((isReply || isForward) && quotes && !wish.quickReply && !editor.Body().IsHtml() &&
        services_.settings.Get<"Editor/ReplyHtml">() &&
        look.isHtml.value_or(WouldShowHtml(*original, services_.settings)))
        editor.ChangeEditorType(EditorKind::HtmlAndPlain);
    // With a text, this notes the signature, and that of the plain version may differ from the one in the
    // HTML.
    if (*copied) editor.ChangeEditorType((*copied)->kind);
    editor.Templates().ApplyTemplate(std::move(setup));
    if (*copied) LoadBody(editor, *original, text, *copied);
    // The sender may have stolen the ciphertext, so a template must not send back its text or files unseen.
    const bool isDecrypted =
        std::ranges::any_of(SecurityObjectsOf(*original), &TMailSecurityObject::IsDecrypted);
    if (!wish.quickReply) {
        Present(editor, isReply && !isDecrypted);
        if (wish.response == Response::ReplyToSender && editor.GetDraft().Get("To").empty())
            editor.ShowNotice(Lng(NamedText::EdAuthorHidden));
        return &editor;
    }
    const bool mayQuoteSecret = isDecrypted && (!editor.GetDraft().attachments.empty() ||
                                                editor.Body().GetText().simplified() !=
                                                    QString::fromStdString(*wish.quickReply).simplified());
    // The template may have failed to choose the account.
    if (wish.sends && !mayQuoteSecret && editor.Templates().GetProblem().empty()) editor.Storing().Send();
    // A quick reply counts as modified: its text is saved nowhere.
    if (!editor.Storing().Session().IsBusy()) editor.Activate();
    return &editor;
}

void Responder::MarkAsBeingReplied(TMsgEditor& editor, MessageId message) {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    if (!folder || folder->IsServerFolder()) return;
    const TrackedMessage tracked = services_.actions.Tracker()->Track({message.folder, message.number});
    services_.actions.ChangeTracked(tracked, {.setFlags = MessageFlag::BeingReplied});
    connect(&editor, &TMsgEditor::Finished, this, [this, tracked] {
        services_.actions.ChangeTracked(tracked, {.clearFlags = MessageFlag::BeingReplied});
    });
}

void Responder::EditExisting(TUser& account, const TMsgContent& content) {
    // It is the message of another author.
    if (IsRedirected(content.Headers())) {
        const Ref<TMailMessage> held = IndexEntryOf({content.folder, content.record.number});
        const std::string notes = held ? GetSendNotes(held->Memo()) : std::string();
        return ShowError(ActiveOwner(), Error(ErrorKind::Other, GetLng(NamedText::EdIsRedirected), notes));
    }
    OutgoingClaim claim =
        OutgoingClaim::Take(*content.folder, content.record.number, OutgoingClaim::Holder::Editor);
    if (!claim) return ShowError(ActiveOwner(), Error(GetLng(NamedText::EdBeingSent)));
    const Ref<TMailMessage> entry = IndexEntryOf({content.folder, content.record.number});
    if (!entry || !entry->record.Live())
        return ShowError(ActiveOwner(), Error(GetLng(NamedText::EdMessageGone)));
    TMsgEditor* editor = OpenStored(account, content, entry->Get(MessageField::Extra));
    if (!editor) return;
    // A copy of a postponed message names the same event, which belongs to the original.
    const bool isPostponed = GetOutgoingState(entry->record) == OutgoingState::Postponed;
    const std::string event = content.isOurs && isPostponed ? content.GetHeaderText("X-Jox-Delay-Event") : "";
    editor->Storing().Session().SetEditMessage(
        {content.folder, content.record.number, ParseInteger<std::int32_t>(event).value_or(0)},
        std::move(claim));
    Present(*editor, false);
    const std::string memo = entry->Memo();
    const QString notes = QString::fromStdString(GetSendNotes(memo));
    if (!MayHaveArrived(entry->record)) {
        if (HasSendNote(memo)) editor->ShowNotice(notes);
        return;
    }
    const QString warning = HasSendNote(memo) ? notes : Lng(NamedText::EdMayHaveArrived);
    WarnInNewEditor(*editor, [&] { ShowMessage(editor, warning, PromptIcon::Warning); });
}

TMsgEditor* Responder::OpenStored(TUser& account, const TMsgContent& content, std::string_view extra) {
    const auto fail = [](const Error& error) {
        ShowError(ActiveOwner(), error);
        return nullptr;
    };
    const Result<std::string> text = ReadWholeText(content);
    // Saving an editor that lacks the text would destroy it.
    if (!text) return fail(text.error());
    const Result<std::optional<HtmlBody>> html = ReadHtmlBody(content, true);
    if (!html) return fail(html.error());
    // An armoured text is decrypted only if it is the whole message. Otherwise, it is edited as it is.
    const bool isOnlyText = content.Parts().size() == 1 && content.message.Root().GetPartCount() == 0;
    if (std::ranges::any_of(content.Parts(), [&](const Ref<TAttach>& part) {
            return IsSealedText(part) && (isOnlyText || part->origin != Origin::Received);
        }))
        return fail(Error(GetLng(NamedText::EdStillEncrypted)));

    Draft draft = PrepareMessage(account, nullptr);
    LoadExistingMessage(draft, content, extra, OfferedFields(services_.config));
    // The program ended before it was stored.
    if (IsRedirected(content.Headers())) AddressLikeRedirection(draft, content);
    const bool isConfirmation = content.message.Root().MediaType() == "multipart/report";
    TMsgEditor& editor =
        *feature_
             .OpenMessageEditor(std::move(draft),
                                isConfirmation ? EditorOpenKind::Confirmation : EditorOpenKind::EditExisting)
             .window;
    LoadBody(editor, content, *text, *html);
    editor.Focus({});
    return &editor;
}

void Responder::OpenUnsaved() {
    for (const Ref<TUser>& account : services_.store.Accounts().All())
        for (const std::filesystem::path& file : FindUnsaved(*account)) {
            if (!account->IsAvailable() || !UnlockAccount(*account, ActiveOwner())) break;
            const Result<UnsavedMessage> message = ReadUnsaved(services_.files, file);
            const bool isElsewhere = file.parent_path() != account->GetFile(kUnsavedMessages).parent_path();
            if (!message && isElsewhere && message.error().kind == ErrorKind::WrongKey) continue;
            // Otherwise it could be sent twice.
            if (message && isElsewhere &&
                BelongsToOtherFolder(*message, services_.store.Context().dataFolder) &&
                !AskToConfirm(ActiveOwner(),
                              FormatText(NamedText::EdKeptForOther,
                                         OnOneLine(message->content->GetHeaderText("Subject")),
                                         message->dataFolder.string()),
                              Buttons::YesNo, Answer::No))
                continue;
            TMsgEditor* editor = message ? OpenStored(*account, *message->content, message->extra) : nullptr;
            if (!message) ShowError(ActiveOwner(), message.error());
            if (!editor) continue;
            const auto link = ParseURL(message->storedVersion);
            const auto* version = dynamic_cast<const TURLMsgID*>(link.get());
            const auto stored = version ? FindMessageByLink(*version, services_.store) : Ref<TMailMessage>();
            const Ref<FolderHandle> folder =
                stored && *stored ? services_.store.FindFolder(version->folder)->Handle() : nullptr;
            // The editor asks before it sends a message whose copy has disappeared from the server.
            if (folder && ((*stored)->record.Live() || folder->IsServerFolder())) {
                const MessageNumber number = (*stored)->record.number;
                editor->Storing().Session().SetEditMessage(
                    {folder, number, message->event},
                    OutgoingClaim::Take(*folder, number, OutgoingClaim::Holder::Editor));
            }
            // It counts as modified, because it is stored nowhere else.
            editor->Storing().SetUnsavedFile(file);
            if (isElsewhere) editor->ShowNotice(Lng(NamedText::EdKeptElsewhere, file.parent_path().string()));
            editor->Activate();
        }
}

// ---- Forwards

bool Responder::Forward(Response response, const std::vector<MessageId>& messages, MessageId focused,
                        const TemplateText& text) {
    if (messages.empty()) return true;
    ChosenAccounts chosen;
    const Ref<TUser> account = lookup_.ResolveAccount(messages.front(), chosen, messages.size() > 1);
    if (!account) return false;
    const bool prefersAttachment = account->Get(AccountProperty::ForwardAsAttachment);
    if (response == Response::ForwardAsAttachment ||
        response == (prefersAttachment ? Response::Forward : Response::ForwardAlternative))
        return ForwardAsAttachments(*account, messages, focused, text);

    const std::optional<MultipleForward> answer =
        messages.size() == 1 ? MultipleForward() : AskMultipleForward(services_, *account, ActiveOwner());
    if (!answer) return false;
    switch (answer->mode) {
        case MultipleForward::Mode::Separately:
            return ForwardAsText(messages, text, std::move(chosen));
        case MultipleForward::Mode::AsAttachments:
            return ForwardAsAttachments(*account, messages, focused, text);
        case MultipleForward::Mode::Directly:
            return ForwardDirectly(messages, answer->address, answer->asDrafts, text, std::move(chosen));
    }
    return false;
}

bool Responder::ForwardAsText(const std::vector<MessageId>& messages, const TemplateText& text,
                              ChosenAccounts chosen) {
    Wish wish{.response = Response::ForwardAsText, .templateText = text};
    std::map<Ref<FolderHandle>, std::vector<MessageNumber>> missing;
    for (const MessageId message : messages)
        if (const Ref<TMailMessage> entry = IndexEntryOf(lookup_.Locate(message));
            entry && !entry->record.Complete())
            missing[lookup_.Locate(message).folder].push_back(message.number);
    if (missing.empty()) return OpenEditors(messages, wish, std::move(chosen));

    // Without the files that are still on the server, what is written could not be saved.
    wish.asked = std::chrono::steady_clock::now();
    wish.keys = KeepKeys();
    if (messages.size() == 1) wish.look = LookOf(messages.front());
    TProgressForm* form =
        CreateProgressForm(&services_.window.Widget(), {}, Lng(NamedText::EdFetchingOriginal), 0,
                           TProgressForm::Cancel::Allowed);
    form->ShowLater(std::chrono::seconds(1));
    connect(form, &TProgressForm::Cancelled, form, [form, keys = wish.keys] {
        DropKeptKeys(keys);
        form->Finish();
    });
    RunInBackground(
        services_.executor,
        [missing = std::move(missing)]() -> Status {
            for (const auto& [folder, numbers] : missing)
                if (!folder->FetchBodies(numbers))
                    return Error(ErrorKind::NotFound, GetLng(NamedText::MessageTextNotFetched));
            return {};
        },
        [=, this, form = QPointer(form), chosen = std::move(chosen)](const Status& fetched) {
            if (!form || form->IsCancelled()) return;
            form->Finish();
            if (fetched && OpenEditors(messages, wish, chosen)) return;
            DropKeptKeys(wish.keys);
            if (!fetched) ShowError(ActiveOwner(), fetched.error());
        });
    return true;
}

bool Responder::ForwardAsAttachments(TUser& account, const std::vector<MessageId>& messages,
                                     MessageId focused, const TemplateText& text) {
    if (!MayAttach(ActiveOwner(), messages.size())) return false;
    const MessageId quoted = std::ranges::count(messages, focused) > 0 ? focused : messages.front();
    std::vector<OriginalRef> originals;
    Wish wish{.response = Response::ForwardAsAttachment, .templateText = text, .look = LookOf(quoted)};
    for (const MessageId message : messages) {
        originals.push_back(lookup_.Locate(message));
        if (message == quoted) continue;
        if (std::string link = LinkTo(services_.store, originals.back(), "forward"); !link.empty())
            wish.furtherLinks.push_back(std::move(link));
    }
    CopyMessages(&services_.window.Widget(), feature_.Context(), std::move(originals),
                 MessageCopy::Attachments::Keep,
                 [this, account = Ref(&account), quoted, wish, keys = KeepKeys(),
                  asked = std::chrono::steady_clock::now()](Result<CopiedMessages> copies) {
                     if (!copies) {
                         DropKeptKeys(keys);
                         return ShowError(ActiveOwner(), copies.error());
                     }
                     const auto open = [this, account, quoted, wish, keys,
                                        copies = *copies](const Ref<TMsgContent>& original) {
                         if (!services_.store.Accounts().FindByNumber(account->Number())) return;
                         OfferKeptKeys(keys);
                         TMsgEditor* editor = FillEditor(*account, quoted, original, wish, copies);
                         if (editor && !copies.stillEncrypted.empty())
                             WarnInNewEditor(*editor, [&] { WarnOfEncryptedCopies(editor, copies); });
                     };
                     lookup_.Load(quoted, open, true, [keys] { DropKeptKeys(keys); }, asked, CompleteText);
                 });
    return true;
}

bool Responder::ForwardDirectly(const std::vector<MessageId>& messages, const std::string& to, bool asDrafts,
                                const TemplateText& text, ChosenAccounts chosen) {
    std::vector<std::pair<OriginalRef, Ref<TUser>>> originals;
    for (const MessageId message : messages) {
        const Ref<TUser> account = lookup_.ResolveAccount(message, chosen, messages.size() > 1);
        if (!account) return false;
        originals.emplace_back(lookup_.Locate(message), account);
    }
    const auto run = RunInBackground(
        services_.executor,
        [&help = help_, &hooks = feature_.Context().drafts.hooks, originals, to, asDrafts,
         text](std::stop_token stop) -> Status {
            Status outcome;
            for (const auto& [original, account] : originals) {
                if (!original.folder || stop.stop_requested()) continue;
                const std::shared_ptr<TMessageMakerSource> source = SourceOf(help, original);
                if (Status decrypted = Decrypt(hooks, *source, stop); !decrypted) {
                    outcome = decrypted;
                    continue;
                }
                templates::TFwdMsgMaker maker(help, source);
                maker.account = account;
                maker.templateText = text.value_or("");
                maker.to = to;
                maker.recipientsEnteredByUser = true;
                maker.originalParts.fileMasks = "*";
                maker.storeMode = asDrafts ? StoreMode::Park : StoreMode::Queue;
                if (Status passed = PassOn(help, maker, original, stop); !passed) outcome = passed;
            }
            return outcome;
        },
        [&interfaces = services_.interfaces](const Status& outcome) {
            if (auto* tasks = interfaces.Find<UserTasks>()) tasks->RunEnded();
            if (!outcome) ShowError(ActiveOwner(), outcome.error());
        });
    if (auto* tasks = services_.interfaces.Find<UserTasks>())
        tasks->Add(FormatText(NamedText::EdForwarding, to), run);
    return true;
}

void Responder::Redirect(const std::vector<MessageId>& messages) {
    ChosenAccounts chosen;
    const Ref<TUser> account = lookup_.ResolveAccount(messages.front(), chosen, messages.size() > 1);
    if (!account) return;
    redirectors_.remove(nullptr);
    const auto* viewers = services_.interfaces.Find<viewer::ViewerEnvironment>();
    redirectors_
        .emplace_back(new TMsgRedirector(services_, help_, *account, messages,
                                         viewers ? viewers->HelpFor(nullptr) : ContentHelp()))
        ->show();
}

}
