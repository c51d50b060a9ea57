#pragma once

#include <QDeadlineTimer>
#include <QStringList>

#include "core/platform/Thread.h"
#include "editor/completion/Completion.h"
#include "ui/headergrid/HeaderHandler.h"

namespace mailer {
class TInputHistory;
}

// The handlers of TWAGHandlerBase. Only this module includes them.
namespace mailer::editor {

// Completes a field from its input history.
class TWAGBaseHandler : public TXTHeaderEditorHandler {
public:
    explicit TWAGBaseHandler(TWAGHandlerBase& owner) : owner_(owner) {}

    // Returns an empty name if the field has no history.
    virtual std::string GetHistoryName(const TXHeaderField& field) const;

    void TextChanged(TXTRichTextEditor& edit) override;
    bool KeyDown(TXTRichTextEditor& edit, const QKeyEvent& key) override;
    EntryAction TogglePin(const DropDownEntry& entry) override;
    EntryAction DeleteEntry(const DropDownEntry& entry) override;
    std::vector<HeaderButton> GetButtons(const TXHeaderField& field) override;
    std::vector<DropDownEntry> GetHistory() override;
    void EntryFocused(const QString&, bool openedByTyping) override { openedByTyping_ = openedByTyping; }
    void EntryChosen(const QString& text, bool accept) override;

protected:
    std::string FocusedHistoryName() const;
    TInputHistory& History() const;
    // Enter in an empty or wholly selected field, and Shift+Enter, ask for the field's picker.
    static bool AsksForPicker(const TXTRichTextEditor& edit, const QKeyEvent& key);
    // Returns whether the key types or deletes something.
    static bool ReplacesSelection(const QKeyEvent& key);
    // A completion brings its own capitals. If the key replaces its selected end, the start becomes what the
    // user has typed.
    void RestoreTyped(TXTRichTextEditor& edit, const QKeyEvent& key);

    TWAGHandlerBase& owner_;
    QString typed_; // The start of the last completion.
    bool openedByTyping_ = false;
    bool isDeleting_ = false; // The last key removed text, which completion must not bring back.
};

// Offers the addresses of all accounts in From and Reply-To.
class TWAGFromHandler final : public TWAGBaseHandler {
public:
    using TWAGBaseHandler::TWAGBaseHandler;

    std::string GetHistoryName(const TXHeaderField&) const override { return {}; }
    std::vector<HeaderButton> GetButtons(const TXHeaderField&) override { return {HeaderButton::History}; }
    std::vector<DropDownEntry> GetHistory() override;
    void EntryChosen(const QString& text, bool accept) override;
};

class TWAGTagHandler final : public TWAGBaseHandler {
public:
    using TWAGBaseHandler::TWAGBaseHandler;

    std::string GetHistoryName(const TXHeaderField&) const override { return "Tag History"; }
    void TextChanged(TXTRichTextEditor&) override {}
    bool KeyDown(TXTRichTextEditor& edit, const QKeyEvent& key) override;
    std::vector<HeaderButton> GetButtons(const TXHeaderField& field) override;
    void RunCommand(HeaderButton button) override;
};

// An address list, split at the caret.
struct AddressToken {
    QString before; // the earlier addresses, with their separator
    QString token;  // the present address up to the caret
    QString rest;   // the remainder of the present address
    QString after;  // from the next separator on
};

AddressToken SplitAtCaret(const QString& text, int caret);

// Completes address fields from the history and the address books.
class TWAGAddrListHandler final : public TWAGBaseHandler {
public:
    using TWAGBaseHandler::TWAGBaseHandler;

    std::string GetHistoryName(const TXHeaderField& field) const override;
    void TextChanged(TXTRichTextEditor& edit) override;
    bool KeyDown(TXTRichTextEditor& edit, const QKeyEvent& key) override;
    std::vector<HeaderButton> GetButtons(const TXHeaderField& field) override;
    void RunCommand(HeaderButton button) override;
    void BeforeStore(QString& text) override;
    void EntryChosen(const QString& text, bool accept) override;
    bool AcceptCompletion(TXTRichTextEditor& edit) override;
    bool EnterTakesFirstSuggestion() const override;
    bool TabTakesOnlySuggestion() const override;
    bool SeparatorTakesSuggestion(bool isChosen) const override;
    bool LeavingTakesSuggestion() const override;
    bool HasAdvancedSearch() const override { return true; }
    void AdvancedSearch(bool backwards) override;

    void OpenPicker(const QString& fieldName);

private:
    // Returns the single addresses of the lists in the history.
    QStringList GetKnownAddresses();
    // Returns whether the text is the whole address of somebody in the history or in an address book.
    bool IsKnownAddress(const QString& token);
    // Returns the single addresses of the history, the latest first; none if the list shows no history.
    std::vector<std::string> GetRecentRecipients();
    bool CompleteFromHistory(TXTRichTextEditor& edit, const AddressToken& typed);
    // The first of the `preferred` recipients who fits is proposed before all others.
    void CompleteFromBooks(TXTRichTextEditor& edit, const AddressToken& typed, int step, bool onlyOwnBook,
                           const std::vector<std::string>& preferred = {});
    // `proposed` is the completion in the field, if any.
    void Suggest(const QString& token, const QString& proposed);
    // Leaves only what the user has typed, unless the proposal is this entry of the list.
    void WithdrawProposal(TXTRichTextEditor& edit, const QString& selected);
    void AddToAddressBook();
    QString ExpandNicknames(const QString& text) const;
    // Returns whether a command uses this text before the user can have seen whom the field proposes in it.
    bool IsUnseen(const QString& text) const;

    QString typedText_, shownText_; // The field's text without and with the present proposal.
    QString follower_;              // The recipient before whom the user has begun to type, if any.
    QDeadlineTimer unseen_;         // Until then, the user has not noticed the proposal.
    int bookPosition_ = -1;
    QStringList suggestions_;
    std::uint64_t search_ = 0; // Counts the searches, so that the results of an earlier one are dropped.
    bool isSearching_ = false; // The address books may still add suggestions.
    platform::Thread searchThread_;
};

}
