#include "editor/EditorTemplates.h"

#include <QRandomGenerator>
#include <QScopedValueRollback>
#include <algorithm>
#include <map>

#include "addrbook/AddressBooks.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Unicode.h"
#include "editctl/spelling/ui/SpellCommands.h"
#include "editor/AttachmentPane.h"
#include "editor/MsgEditor.h"
#include "editor/controls/TextFiles.h"
#include "editor/draft/Preparation.h"
#include "html/text/HtmlToText.h"
#include "store/config/ConfigDB.h"
#include "store/folders/AccountChoice.h"
#include "templates/ui/PreviewTemplate.h"
#include "ui/controls/Shortcuts.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/shell/TemplateWindows.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::editor {

using addrbook::TemplateKind;

namespace {

// Returns the quick templates that an account may use, by their handles: its own, the common ones, and those
// that other accounts share. The pointers are valid until the next event.
std::vector<const TQTemplate*> QuickTemplatesOf(const MailStore& store, const TUser& account) {
    std::map<std::string, const TQTemplate*> byHandle;
    const auto take = [&](const TUser& owner, bool onlyShared) {
        for (const TQTemplate* each : store.QuickTemplates(owner).Templates())
            if (!onlyShared || each->Get(TQTemplate::kShared))
                byHandle.emplace(FoldCase(each->Get(TQTemplate::kHandle)), each);
    };
    if (store.Accounts().FindByNumber(account.Number())) take(account, false);
    take(store.Root(), false);
    for (const Ref<TUser>& other : store.Accounts().All())
        if (other->IsAvailable()) take(*other, true);
    std::vector<const TQTemplate*> templates;
    for (const auto& [handle, each] : byHandle) templates.push_back(each);
    return templates;
}

// The fields that belong to the account.
constexpr const char* kSenderFields[] = {"From", "Reply-to", "Organization"};

// Storing a message or changing its kind may change its spaces and line ends.
QString SignatureOf(const TEditCtl& body) { return body.GetSignature().simplified(); }

// The templates that may have written a text, in the order of TemplateKind.
constexpr const Property<std::string>* kTemplates[] = {
    &AccountProperty::NewMessageTemplate, &AccountProperty::ReplyTemplate, &AccountProperty::ForwardTemplate};

bool IsLineBreak(QChar c) {
    return c == u'\n' || c == QChar::LineSeparator || c == QChar::ParagraphSeparator;
}

// Returns how much of the text is the signature that SignatureOf() has returned, or nothing if the text
// starts with another one. More lines may follow, but not if it is only a separator.
std::optional<qsizetype> LengthOfSignature(QStringView text, const QString& signature) {
    qsizetype end = 0;
    const auto skipSpaces = [&] {
        while (end < text.size() && text[end].isSpace()) ++end;
    };
    skipSpaces();
    for (const QChar c : signature) {
        const qsizetype before = end;
        if (c == u' ')
            skipSpaces();
        else if (end < text.size() && text[end] == c)
            ++end;
        if (end == before) return {};
    }
    const qsizetype length = end;
    skipSpaces();
    if (end == text.size()) return end;
    const bool areLines = std::ranges::any_of(text.first(length), IsLineBreak) &&
                          std::ranges::any_of(text.sliced(length, end - length), IsLineBreak);
    return areLines ? std::optional(length) : std::nullopt;
}

}

const Command<EditorTemplates> EditorTemplates::kCommands[] = {
    {"InsCookie"_id, &EditorTemplates::InsertCookie},
    {"InsertTemplates"_id, &EditorTemplates::InsertChosen},
    {"Quick"_id, &EditorTemplates::InsertAtWord},
};

EditorTemplates::EditorTemplates(TMsgEditor& editor)
    : editor_(editor),
      processor_(editor.Context().templates, *this),
      runner_(*this, editor.Commands(), kCommands),
      keys_(
          editor.GetServices(), editor, TQTemplate::kEditorKey,
          [&editor] { return QuickTemplatesOf(editor.GetServices().store, editor.Account()); },
          [this](const std::string& text) {
              InsertQuickTemplate(text);
              return true;
          }) {
    editor.Commands().AddDynamicProvider("Templates"_id, this);
    connect(&editor.Header(), &TXTHeaderEditorItems::FieldStored, this, [this](const QString& name) {
        editedHeaders_.insert(name.toStdString());
        if (name.compare(u"To", Qt::CaseInsensitive) == 0 && !isExpanding_ && IsBodyUntouched()) ApplyAgain();
    });
}

EditorTemplates::~EditorTemplates() { editor_.Commands().RemoveDynamicProvider("Templates"_id); }

std::vector<DynamicItem> EditorTemplates::Items(NameId) {
    std::vector<DynamicItem> items;
    for (const TQTemplate* each : QuickTemplatesOf(editor_.GetServices().store, editor_.Account())) {
        const std::string name = each->Get(TQTemplate::kName);
        items.push_back({.value = std::ssize(items),
                         .caption = each->Get(TQTemplate::kHandle) + (name.empty() ? "" : " - ") + name,
                         .shortcut = ShortcutOf(KeyOfCode(each->Get(TQTemplate::kEditorKey)))});
    }
    return items;
}

std::string EditorTemplates::ChooseTemplate() {
    if (setup_.text) return *setup_.text;
    constexpr TemplateUse kUses[] = {TemplateUse::NewMessage, TemplateUse::Reply,
                                     TemplateUse::Forward}; // In the order of TemplateKind.
    const TMailFolder* folder =
        setup_.folder ? editor_.GetServices().store.FindFolderByNumber(setup_.folder->FolderNumber())
                      : nullptr;
    std::string text = FindTemplate(editor_.Account(), folder, kUses[static_cast<int>(setup_.kind)]);

    addrbook::AddressBooks* books = editor_.Context().templates.books;
    const std::string to = editor_.GetDraft().Get("To");
    if (!books || Trim(to).empty()) return text;
    text = books->FindRecipientTemplate(&editor_.Account(), to, setup_.kind).value_or(text);
    if (const Charset* charset =
            FindCharset(books->FindRecipientCharset(&editor_.Account(), to).value_or(""))) {
        appliedOptions_.charset = charset;
        editor_.ChangeDraft([&](Draft& draft) { draft.options.charset = charset; });
    }
    return text;
}

templates::TEditorTemplate::Applied EditorTemplates::Expand(std::string_view text, bool isFirst) {
    const QScopedValueRollback expanding(isExpanding_, true);
    const bool isForwardMadePlain = wasHtml_ && !isInserting_ && setup_.kind == TemplateKind::Forward;
    processor_.SetRichExtender(editor_.Body().IsHtml() || isForwardMadePlain
                                   ? std::make_unique<templates::TTemplateRichTextExtenderHtmlRtf>(true)
                                   : nullptr);
    templates::TEditorTemplate::Applied applied = processor_.Apply(text, isFirst);
    applied.keepsWebPictures = setup_.keepsWebPictures;
    applied.keepsPictureFiles = setup_.keepsWebPictures && !setup_.isOriginalAttached;
    TakeOriginalParts();
    return applied;
}

// Attaches what the template has asked for of the original, and drops the files that it does not want.
void EditorTemplates::TakeOriginalParts() {
    const templates::OriginalPartOptions wanted = std::exchange(processor_.state.originalParts, {});
    if (!setup_.original) return;
    const TMsgContent& original = *setup_.original;
    std::vector<Ref<TAttach>>& present = setup_.originalFiles;
    const auto isNew = [this](const std::string& what) {
        return takenParts_.insert(what).second || !isRepeating_;
    };
    // A forward that carries the message whole gets a copy without the files instead.
    const bool strips =
        wanted.stripAttachments && (!setup_.isOriginalAttached || present.size() == 1) && isNew("strip");
    const bool takesFiles = !wanted.fileMasks.empty() && isNew("files " + wanted.fileMasks);
    if (strips || takesFiles)
        editor_.ChangeDraft([&](Draft& draft) {
            if (strips)
                std::erase_if(draft.attachments, [&](const DraftAttachment& each) {
                    return std::erase(present, each.part) > 0;
                });
            if (!takesFiles) return;
            for (const Ref<TAttach>& copy : CopyAttachments(original)) {
                const auto isCopy = [&](const auto& each) { return each->fileName == copy->fileName; };
                if (!MatchFileMasks(copy->fileName, wanted.fileMasks) || std::ranges::any_of(present, isCopy))
                    continue;
                draft.Attach({copy});
                present.push_back(copy);
            }
        });
    if (wanted.attachHeader && isNew("header"))
        if (const auto copy = MessageCopy::Make(original.message, original.message.Root())) {
            const auto part = MakeRef<TAttach>(BodyOfBytes(copy->GetHeader()), Origin::Received);
            part->fileName = "Header.txt";
            part->contentType = "text/rfc822-headers";
            editor_.ChangeDraft([&](Draft& draft) { draft.Attach({part}); });
        }
    const bool takesMessage = setup_.isOriginalAttached ? strips : wanted.attachMessage && isNew("message");
    if (takesMessage && original.folder)
        editor_.Attachments().AttachMessages(
            {{original.folder->FolderNumber(), original.record.number}},
            wanted.stripAttachments ? MessageCopy::Attachments::Drop : MessageCopy::Attachments::Keep);
}

void EditorTemplates::DropFilesOfEarlierTemplate() {
    std::set<BodyRef> dropped;
    std::erase_if(attached_, [&](const auto& each) {
        const bool isDropped = each.second && !asked_.contains(each.first);
        if (isDropped) dropped.insert(each.second);
        return isDropped;
    });
    if (!dropped.empty())
        editor_.ChangeDraft([&](Draft& draft) {
            std::erase_if(draft.attachments,
                          [&](const DraftAttachment& each) { return dropped.contains(each.part->body); });
        });
}

void EditorTemplates::RememberSender() {
    if (!isInserting_ && !own_.account) own_ = editor_.GetDraft();
}

// A sender that the user has edited stays whole if it belongs to the account that the template has chosen.
void EditorTemplates::UndoSender() {
    const Draft own = std::exchange(own_, {});
    if (!own.account) return;
    const auto isEdited = [this](const char* name) { return editedHeaders_.contains(name); };
    const QScopedValueRollback expanding(isExpanding_, true);
    if (own.account.get() != &editor_.Account()) {
        if (isAccountChosen_ || std::ranges::any_of(kSenderFields, isEdited) ||
            !editor_.GetServices().store.Accounts().FindByNumber(own.account->Number()))
            return;
        editor_.SetAccount(*own.account);
    }
    editor_.ChangeDraft([&](Draft& draft) {
        for (const char* name : kSenderFields)
            if (!isEdited(name)) draft.Set(name, own.Get(name));
    });
}

// The template of another recipient starts with what the message had before.
void EditorTemplates::UndoEarlierChoices() {
    UndoSender();
    if (editor_.Spelling().GetLanguages() == appliedLanguages_ && appliedLanguages_ != ownLanguages_) {
        editor_.Spelling().SetLanguages(ownLanguages_);
        appliedLanguages_ = ownLanguages_;
        chosenLanguages_.reset();
    }
    const DraftOptions present = editor_.GetDraft().options;
    DraftOptions options = present;
    const auto undo = [&](auto... members) {
        const auto undoOne = [&](auto member) {
            if (present.*member == appliedOptions_.*member)
                options.*member = appliedOptions_.*member = ownOptions_.*member;
        };
        (undoOne(members), ...);
    };
    undo(&DraftOptions::split, &DraftOptions::usePgp, &DraftOptions::useSmime, &DraftOptions::pgpMime,
         &DraftOptions::readConfirm, &DraftOptions::receiptConfirm, &DraftOptions::priority,
         &DraftOptions::delay, &DraftOptions::charset);
    if (options != present) editor_.ChangeDraft([&](Draft& draft) { draft.options = options; });
}

std::optional<std::string> EditorTemplates::Apply(bool isFirst) {
    const QScopedValueRollback repeating(isRepeating_, !isFirst);
    if (!isFirst) UndoEarlierChoices();
    asked_.clear();
    appliedTemplate_ = signatureTemplate_ = ChooseTemplate();
    const templates::TEditorTemplate::Applied applied = Expand(appliedTemplate_, isFirst);
    if (!isFirst) DropFilesOfEarlierTemplate();
    if (!setup_.body)
        LoadText(applied);
    else if (isFirst)
        editor_.Body().SetText(QString::fromStdString(*setup_.body));
    appliedRevision_ = editor_.GetRevision();
    if (!setup_.body) {
        appliedSignature_ = SignatureOf(editor_.Body());
        signatures_.clear();
    }
    editor_.DetachInlinePictures();
    FollowAskedKind();
    wasHtml_ |= editor_.Body().IsHtml();
    return applied.focus;
}

void EditorTemplates::LoadText(templates::TEditorTemplate::Applied applied) {
    TEditCtl& body = editor_.Body();
    const bool hasHtml = !applied.richParts.empty() || html::IsHtmlDocumentText(applied.text);
    if (body.IsHtml() || !wasHtml_ || !hasHtml) return body.LoadFromTemplate(applied);
    // The user has made it plain, and only the conversion by an HTML editor names where its links lead.
    applied.becomesPlain = true;
    applied.keepsWebPictures = false;
    const std::unique_ptr<TEditCtl> html = editor_.CreateControl(EditorKind::HtmlAndPlain);
    html->LoadFromTemplate(applied);
    body.TakeContentFrom(*html);
}

void EditorTemplates::FollowAskedKind() {
    const int kind = processor_.state.editorKind, earlier = std::exchange(askedKind_, kind);
    if (kind == earlier) return;
    const EditorKind present = editor_.Body().Kind();
    if (kind > 0) {
        if (isInserting_)
            ownKind_.reset();
        else if (!ownKind_)
            ownKind_ = present;
        editor_.ChangeEditorType(static_cast<EditorKind>(kind - 1));
    } else if (const auto own = std::exchange(ownKind_, {});
               own && static_cast<int>(present) == earlier - 1) {
        editor_.ChangeEditorType(*own);
    }
}

bool EditorTemplates::HasChosenLanguages() const {
    return chosenLanguages_ == editor_.Spelling().GetLanguages();
}

void EditorTemplates::ApplyTemplate(Setup setup) {
    setup_ = std::move(setup);
    if (setup_.text && html::IsHtmlDocumentText(*setup_.text) && !editor_.Body().IsHtml())
        editor_.ChangeEditorType(EditorKind::HtmlAndPlain);
    appliedOptions_ = ownOptions_ = editor_.GetDraft().options;
    appliedLanguages_ = ownLanguages_ = editor_.Spelling().GetLanguages();
    processor_.state.overrides["QBODY"] = setup_.quickReply;
    const std::optional<std::string> focus = Apply(true);
    const Draft draft = editor_.GetDraft();
    // In an answer to blind recipients, To may be empty.
    const bool isAddressed =
        !draft.Get("To").empty() || (setup_.kind == TemplateKind::Reply && !draft.Get("BCC").empty());
    const char* firstEmpty = !isAddressed ? "To" : draft.Get("Subject").empty() ? "Subject" : "";
    editor_.Focus(QString::fromStdString(focus.value_or(firstEmpty)));
    if (const Status& status = processor_.GetStatus(); !status) TellUser(status.error().text);
}

bool EditorTemplates::IsBodyUntouched() const { return appliedRevision_ == editor_.GetRevision(); }

void EditorTemplates::ApplyAgain() { Apply(false); }

// Returns a control with the text that the template would have for the account and another original. By
// default, the original only ends a signature before it, and the control is of the body's kind.
std::unique_ptr<TEditCtl> EditorTemplates::Preview(TUser& account, const std::string& text,
                                                   std::optional<EditorKind> kind, const char* original) {
    templates::TPreviewTemplate processor(editor_.Context().templates, Ref(&account), setup_.original,
                                          templates::TPreviewTemplate::Mode::NewMessage);
    processor.keepsAccount = true;
    processor.state.originalText = original;
    processor.state.keepRichText = false;
    // The draft names the sender of the present account only.
    const bool isPresent = &account == &editor_.Account();
    for (const DraftField& field : editor_.GetDraft().fields)
        if (isPresent || std::ranges::none_of(
                             kSenderFields, [&](const char* each) { return EqualNoCase(field.name, each); }))
            processor.SetHeader(field.name, field.text);
    std::unique_ptr<TEditCtl> control = editor_.CreateControl(kind.value_or(editor_.Body().Kind()));
    templates::TEditorTemplate::Applied applied{
        .text = processor.Process(text), .cursor = {}, .focus = {}, .richParts = {}};
    applied.ownLinks = processor.GetOwnLinks();
    control->LoadFromTemplate(applied);
    // The text takes its new signature from here.
    const QString problem = QString::fromStdString(processor.state.problem).simplified();
    if (isPresent && !problem.isEmpty() && SignatureOf(*control).contains(problem))
        processor_.state.problem = processor.state.problem;
    return control;
}

// Makes what the template has written for the account the text's signature. Returns false if the signature
// may be that of the original's author.
bool EditorTemplates::FindOwnSignature(TUser& account) {
    if (!setup_.original) return true;
    TEditCtl& body = editor_.Body();
    const QString own = Preview(account, signatureTemplate_)->GetSignature(), present = body.GetSignature();
    const bool isOriginalLast =
        SignatureOf(*Preview(account, appliedTemplate_, {}, "-- \r\n(author)")).contains(u"(author)");
    if (!isOriginalLast) return !own.isEmpty() || present.isEmpty();
    // The text between the two signatures belongs to the first one.
    const QString original = QString::fromStdString(setup_.original->GetText().ValueOr({}));
    if (own.isEmpty() || !present.startsWith(own) || original.simplified().contains(present.simplified()) ||
        (present.size() > own.size() && !present[own.size()].isSpace()))
        return false;
    body.LimitSignature(static_cast<int>(own.size()));
    return true;
}

// Returns whether the text has a signature that a template has written. What the user has written below it is
// then no longer a part of it.
bool EditorTemplates::HasAppliedSignature() {
    if (!appliedSignature_) return false;
    const QString present = editor_.Body().GetSignature(), latest = *appliedSignature_;
    std::optional<qsizetype> length = LengthOfSignature(present, latest);
    // "Undo" may have brought back an earlier one. If that is only the beginning of the latest one, such as
    // the name, the user may have edited the latest one instead.
    for (const auto& [signature, account] : signatures_) {
        const std::optional<qsizetype> earlier = LengthOfSignature(present, signature);
        if (earlier <= length || latest.startsWith(signature)) continue;
        length = earlier;
        appliedSignature_ = signature;
    }
    if (length && *length < present.size()) editor_.Body().LimitSignature(static_cast<int>(*length));
    return length.has_value();
}

// Looks for the signature in the account's templates, because a draft or a copy does not tell from which one
// it comes. Returns false if the signature may be that of somebody else.
bool EditorTemplates::RecogniseSignature(TUser& account) {
    const QString present = editor_.Body().GetSignature();
    if (appliedSignature_ || present.isEmpty() || (setup_.original && !setup_.body)) return false;
    qsizetype longest = 0;
    for (std::size_t i = 0; i < std::size(kTemplates); ++i) {
        const std::string text = account.GetTemplate(*kTemplates[i]);
        QStringList signatures{SignatureOf(*Preview(account, text))};
        if (html::IsHtmlDocumentText(text)) // The message may have been sent as plain text.
            signatures +=
                ConvertSignature(*Preview(account, text, EditorKind::HtmlAndPlain), EditorKind::PlainText);
        for (const QString& signature : signatures) {
            const qsizetype length = LengthOfSignature(present, signature).value_or(0);
            if (length <= longest) continue;
            longest = length;
            appliedSignature_ = signature;
            setup_.kind = static_cast<TemplateKind>(i); // for the next account
        }
    }
    return longest > 0 && HasAppliedSignature();
}

// Returns the signature as it is in a text of another kind. Plain text names where its links lead.
QString EditorTemplates::ConvertSignature(const TEditCtl& source, EditorKind kind) {
    const std::unique_ptr<TEditCtl> alone = editor_.CreateControl(source.Kind()),
                                    converted = editor_.CreateControl(kind);
    alone->TakeSignatureFrom(source);
    converted->TakeContentFrom(*alone);
    return SignatureOf(*converted);
}

void EditorTemplates::KindChanges(EditorKind kind) {
    if (!HasAppliedSignature() && !RecogniseSignature(editor_.Account())) return;
    const auto owner = signatures_.find(*appliedSignature_);
    appliedSignature_ = ConvertSignature(editor_.Body(), kind);
    if (owner != signatures_.end()) signatures_[*appliedSignature_] = owner->second;
}

// The signature names the sender, so it changes with the account unless the user has edited it.
void EditorTemplates::FollowSignature(TUser& earlier) {
    // The template of a copy is empty.
    const bool isCopy = setup_.body.has_value(), isKnown = HasAppliedSignature();
    if ((!isKnown && !RecogniseSignature(earlier)) || (!isCopy && !FindOwnSignature(earlier))) return;
    const std::string text = isKnown && !isCopy
                                 ? ChooseTemplate()
                                 : editor_.Account().GetTemplate(*kTemplates[static_cast<int>(setup_.kind)]);
    signatures_.emplace(*appliedSignature_, earlier.Number());
    const std::unique_ptr<TEditCtl> made = Preview(editor_.Account(), text);
    QString signature = made->GetSignature();
    while (!signature.isEmpty() && IsLineBreak(signature.back())) signature.chop(1);
    made->LimitSignature(static_cast<int>(signature.size())); // Otherwise, empty lines would add up.
    const bool wasUntouched = IsBodyUntouched();
    editor_.Body().TakeSignatureFrom(*made);
    if (wasUntouched) appliedRevision_ = editor_.GetRevision();
    appliedSignature_ = SignatureOf(editor_.Body());
    if (signature.isEmpty()) {
        // What is left belongs to the original's author, perhaps the user, and stays.
        signatures_.erase(*appliedSignature_);
        appliedSignature_ = QString();
    } else {
        signatures_[*appliedSignature_] = editor_.Account().Number();
    }
    signatureTemplate_ = text;
}

bool EditorTemplates::HasEarlierSignature() {
    if (!HasAppliedSignature()) return false;
    const auto owner = signatures_.find(*appliedSignature_);
    return owner != signatures_.end() && owner->second != editor_.Account().Number();
}

void EditorTemplates::AccountChanged(TUser& earlier) {
    editor_.Commands().RefreshDynamic("Templates"_id);
    // The new account has replaced these.
    for (const char* name : kSenderFields) editedHeaders_.erase(name);
    const DraftOptions options = editor_.GetDraft().options;
    for (const auto option : {&DraftOptions::usePgp, &DraftOptions::useSmime})
        appliedOptions_.*option = ownOptions_.*option = options.*option;
    appliedOptions_.charset = ownOptions_.charset = options.charset;
    if (isExpanding_) return;
    own_ = {};
    isAccountChosen_ = true;
    setup_.folder = {};
    const bool wasUntouched = IsBodyUntouched();
    if (wasUntouched) ApplyAgain();
    if (!wasUntouched || setup_.body) FollowSignature(earlier);
}

void EditorTemplates::InsertQuickTemplate(const std::string& text) {
    using Placement = TEditCtl::Placement;
    const QScopedValueRollback inserting(isInserting_, true);
    editor_.Header().EndEdit();
    const Ref<TUser> earlier(&editor_.Account());
    const templates::TEditorTemplate::Applied applied = Expand(text, true);
    const Placement placement = processor_.state.clearEditor   ? Placement::ReplaceAll
                                : processor_.state.isSignature ? Placement::AsSignature
                                                               : Placement::AtCaret;
    editor_.Body().InsertTemplateText(applied, placement);
    if (&editor_.Account() != earlier.get()) {
        setup_.folder = {}; // It may have a template of the earlier account.
        // Otherwise, the text has brought its own signature. The caret may be in the old one, which has then
        // been edited and stays.
        if (placement == Placement::AtCaret) FollowSignature(*earlier);
    }
    editor_.Focus(QString::fromStdString(applied.focus.value_or("")));
    FollowAskedKind();
}

void EditorTemplates::InsertChosen(TProperty& choice) {
    const auto templates = QuickTemplatesOf(editor_.GetServices().store, editor_.Account());
    if (const auto position = static_cast<std::size_t>(choice.GetInt()); position < templates.size())
        InsertQuickTemplate(templates[position]->Get(TQTemplate::kText));
}

void EditorTemplates::InsertAtWord(TProperty&) {
    const MailStore& store = editor_.GetServices().store;
    const auto insert = [&](const std::string& text, bool upToSpaces) {
        editor_.Body().DeleteWordAtCaret(upToSpaces);
        InsertQuickTemplate(text);
    };
    for (const bool upToSpaces : {false, true}) {
        const std::string word = editor_.Body().GetWordAtCaret(upToSpaces).toStdString();
        if (const auto text = store.FindQuickTemplate(editor_.Account(), word); text && !word.empty())
            return insert(*text, upToSpaces);
    }
    auto* windows = editor_.GetServices().interfaces.Find<QuickTemplateWindows>();
    const std::string word = editor_.Body().GetWordAtCaret(false).toStdString();
    if (const TQTemplate* chosen =
            windows ? windows->SelectQuickTemplate(&editor_, editor_.Account(), word) : nullptr)
        insert(chosen->Get(TQTemplate::kText), false);
}

void EditorTemplates::InsertCookie(TProperty&) {
    const std::string cookies = editor_.Account().Get(AccountProperty::Cookies);
    std::vector<std::string_view> lines = Split(cookies, '\n');
    std::erase_if(lines, [](std::string_view line) { return Trim(line).empty(); });
    if (lines.empty()) return;
    const std::string_view line = lines[QRandomGenerator::global()->bounded(quint64(lines.size()))];
    editor_.Body().InsertText(QString::fromStdString(ExpandCookie(Trim(line), [this](std::string_view name) {
        const Result<QString> text = ReadTextFile(editor_.Account().GetHomeDir() / name);
        if (!text) ShowError(&editor_, text.error());
        return text ? text->toStdString() : std::string();
    })));
}

// ---- What macros do to the editor

templates::TemplateEditor::Snapshot EditorTemplates::GetSnapshot() {
    const Draft draft = editor_.GetDraft();
    Snapshot snapshot{
        draft.account, setup_.folder, setup_.original, setup_.quotesHeaders, draft.options.charset, {}, {}};
    snapshot.omitsOriginalText = setup_.omitsOriginalText;
    snapshot.editedHeaders = editedHeaders_;
    snapshot.isAccountChosen = isAccountChosen_;
    snapshot.isInserted = isInserting_;
    for (const DraftField& field : draft.fields) snapshot.headers[field.name] = field.text;
    for (const auto& [part, encoding] : draft.attachments) {
        const auto file =
            std::ranges::find(attached_, part->body, [](const auto& each) { return each.second; });
        const bool isOfTemplate = isRepeating_ && part->body && file != attached_.end();
        snapshot.attachments.push_back(
            {part->fileName, part->GetSize().bytes, isOfTemplate ? file->first : std::filesystem::path()});
    }
    return snapshot;
}

void EditorTemplates::SetHeader(std::string_view name, std::string_view value) {
    // The user has chosen a quick template, but no other one.
    if (isInserting_)
        editedHeaders_.emplace(name);
    else if (const auto edited = editedHeaders_.find(name); edited != editedHeaders_.end())
        editedHeaders_.erase(edited);
    if (std::ranges::any_of(kSenderFields, [&](const char* field) { return EqualNoCase(field, name); }))
        RememberSender();
    const bool isAddresses = editor_.GetServices().config.IsAddressHeaderField(name);
    editor_.ChangeDraft([&](Draft& draft) { draft.Set(name, std::string(value), isAddresses); });
}

void EditorTemplates::AttachFile(const std::filesystem::path& file) {
    asked_.insert(file);
    if (isRepeating_ && attached_.contains(file)) return;
    const std::size_t count = editor_.GetDraft().attachments.size();
    editor_.Attachments().AttachFiles({file});
    const std::vector<DraftAttachment> attachments = editor_.GetDraft().attachments;
    attached_[file] = attachments.size() > count && !isInserting_ ? attachments.back().part->body : nullptr;
}

Ref<TAttach> EditorTemplates::AttachCard(const Ref<TAttach>& card) {
    if (!card) return editor_.Attachments().AttachVCard();
    editor_.ChangeDraft([&](Draft& draft) { draft.Attach({card}); });
    return editor_.GetDraft().attachments.back().part;
}

void EditorTemplates::DetachCard(const TAttach& attached, bool isOwnCard) {
    if (isOwnCard) return editor_.Attachments().DetachVCard();
    editor_.ChangeDraft([&](Draft& draft) {
        std::erase_if(draft.attachments,
                      [&](const DraftAttachment& each) { return each.part->body == attached.body; });
    });
}

void EditorTemplates::SetQuotePrefix(std::string_view initials) {
    editor_.SetQuotePrefix(QString::fromUtf8(initials.data(), std::ssize(initials)));
}

// Running the template again must not undo what the user has chosen since.
template <class T>
void EditorTemplates::ApplyOption(T DraftOptions::* option, T value) {
    if (isRepeating_ && editor_.GetDraft().options.*option != appliedOptions_.*option) return;
    if (!isInserting_) appliedOptions_.*option = value;
    editor_.ChangeDraft([&](Draft& draft) { draft.options.*option = std::move(value); });
}

void EditorTemplates::SetOption(Option option, bool isOn) {
    // In the order of Option.
    constexpr bool DraftOptions::* kMembers[] = {&DraftOptions::split,          &DraftOptions::usePgp,
                                                 &DraftOptions::useSmime,       &DraftOptions::readConfirm,
                                                 &DraftOptions::receiptConfirm, &DraftOptions::sign,
                                                 &DraftOptions::encrypt};
    const auto member = kMembers[static_cast<int>(option)];
    if (option != Option::Crypt && option != Option::Sign) return ApplyOption(member, isOn);
    // Another recipient may need the protection that the user has switched off.
    if (isOn || !isRepeating_) editor_.ChangeDraft([&](Draft& draft) { draft.options.*member = isOn; });
}

void EditorTemplates::SetPgpMime(TemplateEditor::PgpMime mode) {
    constexpr editor::PgpMime kModes[] = {editor::PgpMime::On, editor::PgpMime::Auto, editor::PgpMime::Off};
    ApplyOption(&DraftOptions::pgpMime, kModes[static_cast<int>(mode)]);
}

void EditorTemplates::SetPriority(int priority) {
    ApplyOption(&DraftOptions::priority, std::clamp(priority, -1, 1));
}

void EditorTemplates::SetCharset(std::string_view name) {
    ApplyOption(&DraftOptions::charset, FindCharset(name));
}

void EditorTemplates::SetDelay(std::string_view delay) {
    ApplyOption(&DraftOptions::delay, std::string(delay));
}

void EditorTemplates::SetAccount(TUser& account) {
    if (account.IsRoot() || !account.IsAccessible()) return;
    RememberSender();
    editor_.SetAccount(account);
}

void EditorTemplates::AskForAccount(std::string_view reason) {
    editor_.AskForAccount();
    editor_.ShowNotice(Lng(NamedText::EdTemplateAccount, reason));
}

void EditorTemplates::SetLanguage(std::string_view language) {
    editctl::SpellCommands& spelling = editor_.Spelling();
    if (isRepeating_ && spelling.GetLanguages() != appliedLanguages_) return;
    spelling.SetLanguages(std::string(language));
    chosenLanguages_ = spelling.GetLanguages();
    if (!isInserting_) appliedLanguages_ = spelling.GetLanguages();
}

}
