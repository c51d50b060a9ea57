#pragma once

#include <QMainWindow>
#include <QPointer>
#include <functional>
#include <memory>

#include "editor/controls/EditCtl.h"
#include "editor/draft/DraftSession.h"
#include "ui/shell/Services.h"

class QLabel;
class QSplitter;

namespace mailer {
class TPropertyCollection;
class TXTHeaderEditorItems;
}
namespace mailer::editctl {
class SpellCommands;
class TPlainEdW;
}

namespace mailer::editor {

class AttachmentPane;
class EditorStoring;
class EditorTemplates;
class OptionCommands;
class TextCommands;
class TWAGHandlerBase;

// What all editors share. It outlives them.
struct EditorContext {
    Services& services;
    const templates::TemplateHelp& templates;
    const DraftServices& drafts;
};

// The window in which one message is written. It holds the message and the panes; its commands are in the
// classes that it creates. Get one from EditorFeature::OpenMessageEditor. Main thread only.
class TMsgEditor final : public QMainWindow, private EditHost {
    Q_OBJECT
public:
    TMsgEditor(const EditorContext& context, Draft draft);
    ~TMsgEditor() override;

    const EditorContext& Context() const { return context_; }
    Services& GetServices() const { return context_.services; }
    // The window's instance of "MEdit".
    TPropertyCollection& Commands() const { return *commands_; }
    TXTHeaderEditorItems& Header() const { return *header_; }
    TWAGHandlerBase& Completion() const { return *completion_; }
    // The object is replaced when the kind changes.
    TEditCtl& Body() const { return *body_; }
    // For commands that open dialogs: the kind may change before such a command has ended.
    std::shared_ptr<TEditCtl> SharedBody() const { return body_; }
    // Null unless the message is a reply that quotes.
    editctl::TPlainEdW* OriginalPane() const { return original_; }
    AttachmentPane& Attachments() const { return *attachmentPane_; }
    EditorTemplates& Templates() const { return *templates_; }
    EditorStoring& Storing() const { return *storing_; }
    editctl::SpellCommands& Spelling() const { return *spelling_; }

    // ---- The message

    TUser& Account() const { return *draft_.account; }
    // Returns everything but the body, including what is being typed into the header.
    Draft GetDraft() const;
    // Lets `change` edit the result of GetDraft, and shows the outcome.
    void ChangeDraft(const std::function<void(Draft&)>& change);
    // Gives the message the account's identity and security defaults, and its template if nothing was typed.
    void SetAccount(TUser& account);
    // The user must confirm the account before the message is sent, because it is not the one from which the
    // message was to be sent.
    void AskForAccount() { draft_.needsAccount = true; }
    void ChangeEditorType(EditorKind kind);
    std::unique_ptr<TEditCtl> CreateControl(EditorKind kind) { return CreateEditControl(kind, *this); }
    // Removes the attachments that the text shows as pictures. They come back if the text becomes plain.
    void DetachInlinePictures();
    void SetViewProfile(std::uint32_t profile);
    void SetOriginalText(const QString& text);
    void ShowOriginalText(bool shown);
    // Changes with every change of the body, also across a change of its kind.
    std::uint64_t GetRevision() const { return earlierRevisions_ + body_->GetRevision(); }

    QString GetQuotePrefix() const override { return quotePrefix_; }
    void SetQuotePrefix(const QString& initials) { quotePrefix_ = initials; }
    std::shared_ptr<TInputHistory> GetHistory() const override;
    QString GetSubject() const override { return GetField("Subject"); }

    // ---- The window

    enum class Pane { Header, Original, Body, Attachments };
    Pane FocusedPane() const;
    // Focuses a header field, or the body if the name is empty.
    void Focus(const QString& field);
    // Shows the window and brings it to the front.
    void Activate();
    // Shows a window that the user had closed or sent off, because of news about its message, or a new one
    // long after it was asked for. If another editor is in use, the window stays behind it.
    void ComeBack(bool awaitsFocus = true);
    // Shows news about the message above it, until this is called with an empty text.
    void ShowNotice(const QString& text);
    // Closes the window without a question. It is deleted later.
    void Finish();
    bool IsFinished() const { return isFinished_; }

signals:
    // The account, an option or the list of attachments has changed.
    void DraftChanged();
    // Anything that is stored with the message has changed.
    void Edited();
    // The focus, a selection, the caret or a state of the body has changed.
    void StateChanged();
    // Body() is a new object.
    void BodyReplaced();
    void Finished();

protected:
    void closeEvent(QCloseEvent* event) override;
    bool focusNextPrevChild(bool next) override;

private:
    QString GetField(const char* name) const;
    void AddHeaderFields();
    void ShowFields(const std::vector<DraftField>& fields);
    void SetEditControl(std::shared_ptr<TEditCtl> control);
    void FollowLink(const QString& link);
    void SetUpSpelling();
    void FocusNextPane(Pane from, bool backwards);
    void ShowTitle();
    void ApplySettings();
    void LeaveDeletedAccount();
    bool ConfirmAccount();
    void RestorePlacement();
    void SavePlacement();

    const EditorContext& context_;
    const std::unique_ptr<TPropertyCollection> commands_;
    Draft draft_; // Its fields are empty: the header grid holds them.
    QLabel* const account_;
    QLabel* const notice_;
    TXTHeaderEditorItems* const header_;
    QSplitter* const splitter_;
    editctl::TPlainEdW* original_ = nullptr;
    AttachmentPane* attachmentPane_ = nullptr;
    std::unique_ptr<TWAGHandlerBase> completion_;
    std::shared_ptr<TEditCtl> body_;
    std::unique_ptr<editctl::SpellCommands> spelling_;
    std::vector<DraftAttachment> inlinePictures_;
    std::unique_ptr<EditorTemplates> templates_;
    std::unique_ptr<EditorStoring> storing_;
    std::unique_ptr<TextCommands> textCommands_;
    std::unique_ptr<OptionCommands> optionCommands_;
    std::uint64_t earlierRevisions_ = 0;
    std::uint32_t profile_ = 0;
    QString quotePrefix_;
    bool isFinished_ = false;
    QPointer<QWidget> focusedBeforeMenu_;
    EventWatcher settingsWatcher_, pathWatcher_;
};

// Returns the empty fields that the header grid offers.
std::vector<DraftField> OfferedFields(const TConfigDB& config);
// Returns the upper-case names of the fields that a new editor shows.
QStringList VisibleFieldNames(const Settings& settings);

}
