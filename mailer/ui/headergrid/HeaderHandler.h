#pragma once

#include <QObject>
#include <QString>
#include <vector>

class QKeyEvent;

namespace mailer {

struct TXHeaderField;
class TXTRichTextEditor;

// The buttons that a field can have. AddressBook also makes the field's caption a link.
enum class HeaderButton { History = 0, AddToAddressBook = 1, AddressBook = 2, Tags = 4 };

struct DropDownEntry {
    QString text;
    bool pinned = false;
    bool operator==(const DropDownEntry&) const = default;
};

// Gives a field of the editor's header grid its completion, history and buttons. One handler may serve
// several fields: all hooks but GetButtons() concern TXTHeaderViewerItems::FocusedField().
class TXTHeaderEditorHandler : public QObject {
public:
    // The user typed or deleted a character. Other changes, such as cutting and pasting, are not reported.
    virtual void TextChanged(TXTRichTextEditor&) {}
    // These two return true to swallow the key. KeyPress() gets typed characters and Enter (as CR), but not
    // Tab, Esc, or the keys that an open drop-down list uses.
    virtual bool KeyDown(TXTRichTextEditor&, const QKeyEvent&) { return false; }
    virtual bool KeyPress(TXTRichTextEditor&, QChar) { return false; }

    // Space and Delete on an entry of the open drop-down list. Ignored passes the key on to the field.
    enum class EntryAction { Ignored, Kept, Changed };
    // After Changed the grid flips the entry's pin.
    virtual EntryAction TogglePin(const DropDownEntry&) { return EntryAction::Ignored; }
    // After Changed the grid removes the entry from the list.
    virtual EntryAction DeleteEntry(const DropDownEntry&) { return EntryAction::Ignored; }

    virtual std::vector<HeaderButton> GetButtons(const TXHeaderField&) { return {}; }
    // A button other than History, or the caption, was clicked.
    virtual void RunCommand(HeaderButton) {}
    // Returns the entries for the list that the History button or Alt+Down opens.
    virtual std::vector<DropDownEntry> GetHistory() { return {}; }
    // The user has finished editing and the text differs. The handler may change it.
    virtual void BeforeStore(QString& /*text*/) {}

    virtual void EntryFocused(const QString& /*text*/, bool /*openedByTyping*/) {}
    // The user closed the drop-down list. If `accept` is set, the handler puts the entry into the field.
    // Otherwise, `text` is the entry that was selected, if any.
    virtual void EntryChosen(const QString& /*text*/, bool /*accept*/) {}
    // Enter was pressed. Returns false unless the selected text is a proposal, which is then accepted.
    virtual bool AcceptCompletion(TXTRichTextEditor&) { return false; }
    // Returns whether Enter accepts the first suggestion although the user has selected none.
    virtual bool EnterTakesFirstSuggestion() const { return false; }
    // Returns whether Tab does so, too. It must not choose one that the user has not seen.
    virtual bool TabTakesOnlySuggestion() const { return false; }
    // Returns whether a comma or a semicolon takes the suggestion that the user has chosen with the arrow
    // keys, or else the only one. In a subject, they are text.
    virtual bool SeparatorTakesSuggestion(bool /*isChosen*/) const { return false; }
    // Returns whether leaving the field, or sending, takes the suggestion chosen with the arrow keys. Down
    // may also have been meant for the next field, so what is complete stays as it was typed.
    virtual bool LeavingTakesSuggestion() const { return false; }

    virtual bool HasAdvancedSearch() const { return false; }
    virtual void AdvancedSearch(bool /*backwards*/) {}
};

}
