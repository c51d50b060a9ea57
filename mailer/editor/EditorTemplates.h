#pragma once

#include <QObject>
#include <optional>
#include <set>

#include "addrbook/formats/Fields.h"
#include "editor/QuickTemplateKeys.h"
#include "editor/controls/EditCtl.h"
#include "editor/draft/Draft.h"
#include "templates/EditorTemplate.h"
#include "ui/controls/CommandTable.h"

namespace mailer::editor {

class TMsgEditor;

// Fills an editor from its template, again whenever the recipient or the account changes while the body is
// untouched, and inserts quick templates and cookies.
class EditorTemplates final : public QObject,
                              private templates::TemplateEditor,
                              private IDynamicItemProvider {
public:
    explicit EditorTemplates(TMsgEditor& editor);
    ~EditorTemplates() override;

    struct Setup {
        addrbook::TemplateKind kind = addrbook::TemplateKind::New;
        // Without one, the template is the recipient's, else the folder's, else the account's.
        std::optional<std::string> text = {};
        // Literal text that takes the place of the template's.
        std::optional<std::string> body = {};
        std::string quickReply = {}; // what the macro QBODY yields
        Ref<FolderHandle> folder = {};
        Ref<TMsgContent> original = {};
        std::vector<Ref<TAttach>> originalFiles = {}; // those attachments of the draft that came with it
        bool isOriginalAttached = false;
        bool quotesHeaders = false;
        bool omitsOriginalText = false;
        bool keepsWebPictures = false; // see TEditorTemplate::Applied
    };
    // Applies the template and gives the focus to what the user will probably write first.
    void ApplyTemplate(Setup setup);

    // Whether a template has chosen the languages that the spelling is checked in.
    bool HasChosenLanguages() const;

    // Whether the body is still what the template made it.
    bool IsBodyUntouched() const;
    // Replaces the body, whatever it holds, unless `Setup::body` has brought the text.
    void ApplyAgain();
    // Call this before the body becomes one of another kind, which changes the text of its signature.
    void KindChanges(EditorKind kind);
    void AccountChanged(TUser& earlier);
    // Whether "Undo" has brought back the signature of another account.
    bool HasEarlierSignature();
    // Returns the first error that the text contains instead of what its template asked for.
    const std::string& GetProblem() const { return processor_.state.problem; }

private:
    static const Command<EditorTemplates> kCommands[];
    void InsertAtWord(TProperty&);
    void InsertChosen(TProperty& choice);
    void InsertCookie(TProperty&);
    void InsertQuickTemplate(const std::string& text);

    std::string ChooseTemplate();
    std::unique_ptr<TEditCtl> Preview(TUser& account, const std::string& text,
                                      std::optional<EditorKind> kind = {},
                                      const char* original = "-----\r\n");
    QString ConvertSignature(const TEditCtl& source, EditorKind kind);
    bool HasAppliedSignature();
    bool RecogniseSignature(TUser& account);
    bool FindOwnSignature(TUser& account);
    void FollowSignature(TUser& earlier);
    templates::TEditorTemplate::Applied Expand(std::string_view text, bool isFirst);
    std::optional<std::string> Apply(bool isFirst);
    void LoadText(templates::TEditorTemplate::Applied applied);
    void FollowAskedKind();
    void TakeOriginalParts();
    void DropFilesOfEarlierTemplate();
    void UndoEarlierChoices();
    void UndoSender();
    void RememberSender();

    template <class T>
    void ApplyOption(T DraftOptions::* option, T value);

    std::vector<DynamicItem> Items(NameId) override;

    // TemplateEditor
    Snapshot GetSnapshot() override;
    void SetHeader(std::string_view name, std::string_view value) override;
    void AttachFile(const std::filesystem::path& file) override;
    Ref<TAttach> AttachCard(const Ref<TAttach>& card) override;
    void DetachCard(const TAttach& attached, bool isOwnCard) override;
    void SetQuotePrefix(std::string_view initials) override;
    void SetOption(Option option, bool isOn) override;
    void SetPgpMime(TemplateEditor::PgpMime mode) override;
    void SetPriority(int priority) override;
    void SetCharset(std::string_view name) override;
    void SetDelay(std::string_view delay) override;
    void SetAccount(TUser& account) override;
    void AskForAccount(std::string_view reason) override;
    void SetLanguage(std::string_view language) override;

    TMsgEditor& editor_;
    templates::TEditorTemplate processor_;
    Setup setup_;
    std::optional<std::uint64_t> appliedRevision_;
    std::optional<QString> appliedSignature_;     // the one that the template has written
    std::map<QString, std::uint32_t> signatures_; // that one and earlier ones, with their accounts' numbers
    // The template that has written the text, and the one from which its present signature comes.
    std::string appliedTemplate_, signatureTemplate_;
    // The template runs again, but each file and each part of the original is attached only once. The bodies
    // are those of the files that go if the template of another recipient or account does not attach them.
    std::map<std::filesystem::path, BodyRef> attached_;
    std::set<std::filesystem::path> asked_; // in this run
    std::set<std::string> takenParts_;
    std::set<std::string, LessNoCase> editedHeaders_; // by the user, and not by a template since
    bool isAccountChosen_ = false;                    // by the user
    Draft own_; // the account and the sender's fields before a template has chosen others; else empty
    // What templates and the account have set. Where the draft differs, the user has chosen something else.
    DraftOptions appliedOptions_;
    DraftOptions ownOptions_; // without what templates have set
    std::string appliedLanguages_, ownLanguages_;
    std::optional<std::string> chosenLanguages_; // by the last template, also by an inserted one
    int askedKind_ = 0;
    std::optional<EditorKind> ownKind_; // before a template has asked for another one
    bool wasHtml_ = false;              // when the template was last applied, or before
    bool isExpanding_ = false, isRepeating_ = false, isInserting_ = false;
    CommandRunner<EditorTemplates> runner_;
    const QuickTemplateKeys keys_;
};

}
