#include "editor/EditorFeature.h"

#include <QApplication>
#include <QScopedValueRollback>
#include <QSessionManager>
#include <algorithm>

#include "core/Log.h"
#include "core/Texts.h"
#include "core/startup/StartOptions.h"
#include "editor/EditorStoring.h"
#include "editor/Responder.h"
#include "editor/SecondaryRecipients.h"
#include "editor/SendWatcher.h"
#include "editor/TextNames.h"
#include "editor/draft/Preparation.h"
#include "editor/quickreply/QuickReplyPanes.h"
#include "editor/quickreply/TextNames.h"
#include "message/content/ContentServices.h"
#include "message/content/Secrecy.h"
#include "net/ui/MailService.h"
#include "store/folders/AccountChoice.h"
#include "templates/HeaderValues.h"
#include "templates/makers/TemplateMakers.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/shell/ListWindows.h"
#include "ui/shell/MainWindow.h"
#include "viewer/ViewerEnvironment.h"

namespace mailer::editor {

namespace {

constexpr std::string_view kSounds[] = {"CreateEditorNewMessage",   "CreateEditorReply",
                                        "CreateEditorForward",      "CreateEditorRedirect",
                                        "CreateEditorEditExisting", "CreateEditorRCR"};
constexpr std::chrono::seconds kDeleteRetry{1};

// Continues a quick reply in an editor, which stays modified because the text is stored nowhere else. Asks
// nothing. Returns false if the account is locked.
bool OpenQuickReply(EditorFeature& feature, const TFrQreply::Unsent& reply) {
    const MailStore& store = feature.Context().services.store;
    const Ref<FolderHandle> folder = store.FindHandle(reply.message.folder);
    GuessedAccount found;
    if (folder && !folder->Account().IsRoot())
        found = {Ref(&folder->Account()), true};
    else if (reply.original)
        found = templates::FindAccountOf(store.Accounts(), *reply.original);
    else
        found.account = ChooseAccount(store.Accounts(), nullptr);
    const Ref<TUser> account = found.account;
    if (!account || !account->IsAccessible()) return false;
    Draft draft = PrepareMessage(*account, nullptr);
    if (reply.original) {
        PrepareReply(draft, *reply.original, reply.recipient.isEmpty() ? ReplyTo::Usual : ReplyTo::Sender);
        TURLMsgID link = MakeMessageLink(*reply.original, store);
        link.action = "reply";
        draft.referredLink = link.GetURL();
        if (SecrecyOf(*reply.original).isSecret) draft.quotesSecret = draft.options.encrypt = true;
    }
    if (!reply.recipient.isEmpty())
        draft.Set("To", templates::CleanAddressList(reply.recipient.toStdString()), true);
    TMsgEditor& editor = *feature.OpenMessageEditor(std::move(draft), EditorOpenKind::Reply).window;
    editor.Body().SetText(reply.text);
    if (!found.isClear && store.Accounts().All().size() > 1) editor.AskForAccount();
    editor.Activate();
    return true;
}

}

EditorFeature::EditorFeature(Services& services)
    : services_(services),
      sending_(std::make_unique<SendWatcher>(services)),
      drafts_{services.store, services.actions, services.interfaces.Get<templates::TemplateHelp>().maker,
              hooks_, std::bind_front(&SendWatcher::Send, sending_.get())},
      context_{services, services.interfaces.Get<templates::TemplateHelp>(), drafts_},
      responder_(std::make_unique<Responder>(*this)),
      commands_(services, *responder_, services.selection, services.window.ListCommands()),
      offers_{services.interfaces.Provide(*this), services.interfaces.Provide(hooks_),
              services.interfaces.Provide<MessageEditors>(*responder_),
              services.interfaces.Provide<QuickReplies>(*responder_)} {
    accountWatcher_ = services.store.Changes().Watch([&services](const FolderChange& change) {
        // Accounts share their quick templates.
        if (change.folder == 0)
            for (const NameId query : {"EditorAccounts"_id, "Templates"_id, "NewMessageQTList"_id,
                                       "ReplyMessageQTList"_id, "ForwardMessageQTList"_id})
                services.controller.Manager().RefreshDynamic(query);
    });
    deleteTimer_.setSingleShot(true);
    connect(&deleteTimer_, &QTimer::timeout, this, &EditorFeature::DeleteFinished);
    connect(qApp, &QGuiApplication::commitDataRequest, this, [this](QSessionManager& session) {
        const bool hasQuestions = !LiveEditors().empty() || HasFinishedText() || HasUnsentQuickReply();
        if (!PrepareExit(hasQuestions && session.allowsInteraction())) session.cancel();
    });
}

EditorFeature::~EditorFeature() = default;

EditorFeature::OpenEditor& EditorFeature::OpenMessageEditor(Draft draft, EditorOpenKind kind) {
    if (auto* mail = services_.interfaces.Find<MailService>())
        mail->Sounds().Play(kSounds[static_cast<int>(kind)]);
    OpenEditor& editor = editors_.emplace_back(std::make_unique<TMsgEditor>(context_, std::move(draft)));
    connect(editor.window.get(), &TMsgEditor::Finished, this, [this] { deleteTimer_.start(0); });
    new SecondaryRecipients(*editor.window, kind >= EditorOpenKind::EditExisting);
    editorOpened.Notify(*editor.window);
    return editor;
}

void EditorFeature::Present(TMsgEditor& editor) {
    editor.Storing().TakeSavedState();
    editor.Activate();
    PassKeysTo(editor);
}

// An editor may finish while one of its dialogs or menus is running, so it is deleted when none is.
void EditorFeature::DeleteFinished() {
    if (isExiting_ || IsDialogRunning()) return deleteTimer_.start(kDeleteRetry);
    editors_.remove_if([](const OpenEditor& editor) { return editor.window->IsFinished(); });
}

std::vector<TMsgEditor*> EditorFeature::LiveEditors() const {
    std::vector<TMsgEditor*> editors;
    for (const OpenEditor& editor : editors_)
        if (!editor.window->IsFinished()) editors.push_back(editor.window.get());
    return editors;
}

bool EditorFeature::HasUnsentQuickReply() const { return quickReplies_ && quickReplies_->HasUnsent(); }

bool EditorFeature::PrepareExit(bool mayAsk) {
    if (isExiting_ && mayAsk) return false;
    const QScopedValueRollback exiting(isExiting_, true);
    if (mayAsk && HasFinishedText() &&
        !AskToConfirm(&services_.window.Widget(), GetLng(NamedText::EdAnswersWait), Buttons::OkCancel,
                      Answer::Cancel))
        return false;
    if (mayAsk && HasUnsentQuickReply() &&
        !AskToConfirm(&services_.window.Widget(), GetLng(NamedText::QrpUnsent), Buttons::OkCancel,
                      Answer::Cancel)) {
        for (const TFrQreply::Unsent& reply : quickReplies_->TakeLost())
            if (!OpenQuickReply(*this, reply)) quickReplies_->Keep(reply);
        return false;
    }
    if (mayAsk) return AskBeforeExit();
    if (quickReplies_)
        for (const TFrQreply::Unsent& reply : quickReplies_->TakeAll()) OpenQuickReply(*this, reply);
    SaveAll(LiveEditors(), false);
    return true;
}

// No answer is acted on until every editor has agreed.
bool EditorFeature::AskBeforeExit() {
    using Action = EditorStoring::CloseAction;
    std::vector<TMsgEditor*> toSave, toDrop, toDelete;
    for (TMsgEditor* editor : LiveEditors()) {
        // Needs no question: a local file keeps what a server does not take in time.
        if (editor->Storing().IsSavingAllOnServer()) {
            toSave.push_back(editor);
            continue;
        }
        // After a failure the editor is still modified, and asks.
        editor->Storing().FinishStoring();
        if (editor->IsFinished()) continue;
        const Action action = editor->Storing().AskAboutClosing();
        if (action == Action::Refuse) return false;
        (action == Action::Save ? toSave : toDrop).push_back(editor);
        if (action == Action::DeleteCopy) toDelete.push_back(editor);
    }
    if (!SaveAll(toSave, true)) return false;
    for (TMsgEditor* editor : toDrop) {
        // Who closes the program just after sending has not read it above the message.
        if (const std::string problem = editor->Storing().WhyNotSent(); !problem.empty())
            TellUser(editor->Account().GetName() + ": " + editor->GetDraft().Get("Subject") + "\n" + problem);
        editor->Storing().RemoveUnsavedFile();
    }
    for (TMsgEditor* editor : toDelete) editor->Storing().Session().DeleteStoredCopy();
    for (TMsgEditor* editor : LiveEditors()) editor->Finish();
    return true;
}

bool EditorFeature::SaveAll(const std::vector<TMsgEditor*>& editors, bool mayAsk) {
    for (TMsgEditor* editor : editors) {
        const Status saved = editor->Storing().SaveEditorForRestart(mayAsk);
        if (saved) continue;
        const std::string text =
            FormatText(NamedText::EdNotSavedAtExit, editor->GetDraft().Get("Subject"), saved.error().text);
        if (mayAsk) {
            editor->Activate();
            ShowError(editor, Error(text));
            return false;
        }
        TellUser(text);
    }
    return true;
}

void EditorFeature::StopThreads() {
    responder_->Confirmations().StoreUnfinished();
    responder_->CloseRedirectors();
}

void EditorFeature::Begin() {
    if (auto* viewers = services_.interfaces.Find<viewer::ViewerEnvironment>())
        quickReplies_ = std::make_unique<QuickReplyPanes>(services_, *viewers);
    if (quickReplies_) offers_.push_back(services_.interfaces.Provide(*quickReplies_));
    // A start that exits by itself leaves them for the user. It would ask about them, and nobody may answer.
    if (!services_.options.exitWhenIdle) responder_->OpenUnsaved();
    responder_->Confirmations().ResumeUnfinished();
    commands_.AddKeys(services_.window.Widget());
    if (auto* lists = services_.interfaces.Find<ListWindows>())
        listWatcher_ = lists->opening.Watch([this](ListWindow& window) {
            auto commands = std::make_shared<ComposeCommands>(services_, *responder_, window.selection,
                                                              window.listCommands);
            commands->AddKeys(window.widget);
            window.attached.push_back(std::move(commands));
        });
}

}
