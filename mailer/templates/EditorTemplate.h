#pragma once

#include <memory>
#include <set>

#include "message/text/TextSettings.h"
#include "templates/AccountTemplate.h"

namespace mailer::templates {

// The message editor as its templates see it.
class TemplateEditor {
public:
    struct Snapshot {
        Ref<TUser> account;
        Ref<FolderHandle> folder;
        Ref<TMsgContent> original; // its selection, if it has one, is quoted instead of its text
        bool quotesHeaders = false;
        const Charset* charset = nullptr;
        // Every field of the header grid, also the empty ones.
        std::map<std::string, std::string, LessNoCase> headers;
        // Those that the user has changed. A template that runs again keeps them.
        std::set<std::string, LessNoCase> editedHeaders = {};
        bool isAccountChosen = false; // by the user, so a template that runs again keeps the account
        // The user has inserted the template, so what it does counts as the user's own changes.
        bool isInserted = false;
        // Those that an earlier template has attached have their `file`, if this one takes its place.
        std::vector<TemplateAttachment> attachments;
        bool omitsOriginalText = false; // TEXT and QUOTES yield nothing.
    };
    enum class Option { Split, ApplyPgp, ApplySmime, ReadConfirm, RcptConfirm, Sign, Crypt };
    enum class PgpMime { On, Auto, Off };

    virtual ~TemplateEditor() = default;
    virtual Snapshot GetSnapshot() = 0;

    // Also called for fields that the grid does not show.
    virtual void SetHeader(std::string_view name, std::string_view value) = 0;
    virtual void AttachFile(const std::filesystem::path& file) = 0;
    // Attaches a card, or the account's own if it is null. Returns the new attachment; null if the account
    // has no card or it is attached already.
    virtual Ref<TAttach> AttachCard(const Ref<TAttach>& card) = 0;
    // Removes an attachment that AttachCard has returned, or the own card of an account that was chosen
    // since.
    virtual void DetachCard(const TAttach& attached, bool isOwnCard) = 0;
    virtual void SetQuotePrefix(std::string_view initials) = 0;
    virtual void SetOption(Option option, bool isOn) = 0;
    virtual void SetPgpMime(PgpMime mode) = 0;
    virtual void SetPriority(int priority) = 0;
    virtual void SetCharset(std::string_view name) = 0;
    virtual void SetDelay(std::string_view delay) = 0;
    virtual void SetAccount(TUser& account) = 0;
    // The template names an account that cannot be used, for this reason.
    virtual void AskForAccount(std::string_view reason) = 0;
    virtual void SetLanguage(std::string_view language) = 0;
};

// Returns the mode that a macro such as PGPMIME chooses; nothing for any other name.
std::optional<TemplateEditor::PgpMime> FindPgpMimeMacro(std::string_view name);

// Returns the header of a quoted message as its recipients saw it.
std::string HeaderToQuote(const TMsgContent& content);

// Lets a rich-text editor keep the formatting of the original. It turns the original's HTML into the pieces
// that the editor inserts for TEXT and QUOTES.
class TTemplateRichTextExtender {
public:
    virtual ~TTemplateRichTextExtender() = default;
    // These return nothing to have the plain text used instead.
    virtual std::optional<std::string> TextHook(std::string_view originalHtml) = 0;
    virtual std::optional<std::string> QuoteHook(std::string_view originalHtml) = 0;
};

// Returns the original's body without its links to local files. For an HTML editor, a quotation is enclosed
// in a BLOCKQUOTE; other editors mark it themselves.
class TTemplateRichTextExtenderHtmlRtf final : public TTemplateRichTextExtender {
public:
    explicit TTemplateRichTextExtenderHtmlRtf(bool isHtmlTarget) : isHtmlTarget_(isHtmlTarget) {}
    std::optional<std::string> TextHook(std::string_view originalHtml) override;
    std::optional<std::string> QuoteHook(std::string_view originalHtml) override;

private:
    bool isHtmlTarget_;
};

// Applies templates to one open editor, and lives as long as that editor.
class TEditorTemplate final : public TAccountTemplate {
public:
    TEditorTemplate(const TemplateHelp& help, TemplateEditor& editor)
        : TAccountTemplate(help), editor_(editor) {}

    void SetRichExtender(std::unique_ptr<TTemplateRichTextExtender> extender);

    struct RichPart {
        std::size_t offset = 0; // where it belongs in the text
        std::string html;
        bool isQuote = false;
        std::string styles = {}; // the STYLE elements before the original's body
    };
    // Offsets count the bytes of `text`.
    struct Applied {
        std::string text;
        std::optional<std::size_t> cursor;
        // What gets the focus: a header field, or the body if the name is empty.
        std::optional<std::string> focus;
        std::vector<RichPart> richParts;
        // Pictures may come only from the links that the template itself spells out, and from the original.
        std::set<std::string> ownLinks = {};
        Ref<TMsgContent> original = {};
        // What the original's text keeps unless it is quoted: the addresses of pictures on the web, and the
        // files of its other pictures, even if it shows them smaller.
        bool keepsWebPictures = false, keepsPictureFiles = false;
        bool becomesPlain = false; // Pictures on the web leave their alternative text.
        std::string title = {};    // for an HTML document
    };
    // Expands a template and changes the editor's header, attachments and options as it asks. When `isFirst`
    // is false, cookies come out as they did before, header fields that the user has edited are kept, and
    // nothing else is left of what the earlier template has done, apart from the sender and the options,
    // which the caller resets.
    Applied Apply(std::string_view text, bool isFirst);

    std::string QuoteText(std::string_view text) override;
    std::string ReadCookie(std::string_view fileName, std::string_view charsetName) override;
    const Charset* GetFileCharset() const override { return charset_; }
    bool MayUse(const TUser& account) const override { return account.IsAccessible(); }

protected:
    TemplateText ExpandMacro(std::string_view name, TMacroParams& params) override;
    bool IsHeaderLocked(std::string_view name) const override;
    void HeaderChanged(std::string_view name) override { changedNow_.emplace(name); }

private:
    void Load(const TemplateEditor::Snapshot& snapshot);
    TemplateText PlaceCursor(TMacroParams& params);
    std::optional<TemplateText> PlaceRichText(bool isQuote);
    void UpdateEditor(std::string_view name, TMacroParams& params);
    void ForgetEarlierAttachments();
    void DropUnwantedCards();
    void AttachCard(std::string_view contact);
    void DetachCard(std::string_view contact);
    Applied TakeMarks(std::string_view text);

    TemplateEditor& editor_;
    std::unique_ptr<TTemplateRichTextExtender> extender_;
    const Charset* charset_ = nullptr;
    bool isInserted_ = false;
    std::optional<std::string> focus_;
    std::vector<RichPart> richParts_;
    struct Card {
        Ref<TAttach> attached; // null if the user had attached it
        bool isInserted = false, isPresent = true;
        bool isWanted = true; // by the template that runs
    };
    std::map<std::string, Card, LessNoCase> cards_; // by contact; the account's own has no name
    std::optional<TemplateState> startState_;       // before the first template
    std::set<std::string, LessNoCase> modifyOnce_, changedBefore_, changedNow_, keptHeaders_;
    bool keepsAccount_ = false;
    // What templates have made of the header fields, other than those that belong to the account.
    struct HeaderChange {
        std::string before, after;
    };
    std::map<std::string, HeaderChange, LessNoCase> headerChanges_;

    struct Cookie {
        std::string fileName, line;
    };
    std::vector<Cookie> cookies_;
    std::size_t nextCookie_ = 0;

    struct Quotation {
        std::string text;
        QuoteOptions options;
        TextSettings settings;
        std::string quoted;
    };
    std::optional<Quotation> lastQuotation_;
};

}
