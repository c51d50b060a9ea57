#pragma once

#include <QAbstractScrollArea>
#include <memory>
#include <optional>

#include "editctl/buffer/TextEditor.h"
#include "editctl/view/EditView.h"

class QMenu;

namespace mailer {
class TDropTarget;
}

namespace mailer::editctl {

class TEditTextCommander;
class TStdStyleProvider;

// The control in which plain text is read and written. Main thread only.
//
//     auto* editor = new TPlainEdW(parent);
//     editor->UseEmailText().SetDetectSignature(true); // styles quotations and the signature
//     editor->SetStyleProvider(GetViewStyleProvider(profile));
//     ApplyEditorPreferences(*editor); // a viewer: SetWordWrap(true), ApplyViewerPreferences
//     new TWMESearcher(*editor, "SearchText", "ReplaceText"); // the find and replace dialogs
//     editor->SetText(body);
//     editor->ExecCommand("PasteQuoted", {initials});
//
// Positions (TextPos) name stored lines, also when the view wraps them. Text that is given to the control may
// have any kind of line break; its tabs become spaces. Text that it returns has CR LF between lines.
//
// The control holds what needs a window. The rest is reached through Editor() (options, undo captions,
// inserting and replacing), Caret() (position and selections), Search() and View() (scrolling); the control
// follows every change made through them and emits its signals. For raw key and mouse events, install an
// event filter.
class TPlainEdW : public QAbstractScrollArea {
    Q_OBJECT

public:
    explicit TPlainEdW(QWidget* parent = nullptr);
    ~TPlainEdW() override;

    TextEditor& Editor();
    const TextEditor& Editor() const;
    const TStdTextProcessor& Lines() const { return Editor().Text(); }
    TMETextCaret& Caret() { return Editor().Caret(); }
    TextSearch& Search() { return Editor().Search(); }
    EditView& View();

    // Setting up

    // Replaces the text by an empty one that is styled as a message. The result lives until the next call;
    // switch its detections before setting the text.
    TWEmailTextStrings& UseEmailText();
    void SetStyleProvider(std::shared_ptr<const TStdStyleProvider> provider);
    // Asks the provider again, after its settings have changed.
    void ResetStyles();
    // Breaks long lines at the width of the window. This makes the control read-only until
    // SetReadOnly(false).
    void SetWordWrap(bool on);
    bool IsReadOnly() const { return Editor().IsReadOnly(); }
    void SetReadOnly(bool on);
    bool GetOption(EditOption option) const { return Editor().Options().Has(option); }
    void SetOption(EditOption option, bool on);
    bool IsOverwriteMode() const { return Editor().Options().overwriteMode; }
    void SetOverwriteMode(bool on);
    // Null selects the built-in menu. The menu is not owned; a slot of BeforePopup may set it.
    void SetPopupMenu(QMenu* menu);
    // Takes drops and pastes. A processor with a negative priority is asked before text is inserted.
    TDropTarget& GetTextTarget();

    // The text

    QString GetText() const;
    // Also works when the control is read-only. Clears the undo history and the modified flag.
    void SetText(QStringView text);
    void Clear() { SetText({}); }
    // The same for adding to a log. The view follows the text if its end was in view.
    void AppendText(QStringView text);
    // Inserts at the caret in place of the selection, as one undo step.
    void InsertText(QStringView text);
    // Inserts the text as a quotation, with "`initials`> " before each line.
    void InsertQuoted(QStringView text, QStringView initials);
    // Moves the caret and drops the selections. A line break counts as the two characters of GetText.
    void SetCaretToCharIndex(qsizetype index);

    bool HasSelection() const { return Editor().Caret().HasSelection(); }
    void SelectAll() { Caret().SelectAll(true); }
    QString GetSelText() const;
    // Returns the selected text, or the word at the caret. `remove` also deletes it from the text.
    QString GetSearchText(bool stripBreaks, bool remove = false);
    // Returns the link under the mouse pointer (if asked for, and it is over text) or at the caret; empty if
    // none.
    QString GetLinkAt(bool useMouse);

    // Commands

    // Runs a command by its name in any letter case, and returns false for an unknown name. Commander.cpp and
    // TextEditor.cpp list the names: "Undo", "MoveWordLeft", "FormatLeft", "Uppercase", "StartSearch" ...
    bool ExecCommand(std::string_view name, const QStringList& params = {});
    // A commander that is added later is asked earlier.
    void AddCommander(std::unique_ptr<TEditTextCommander> commander);

    void Undo() { Editor().Undo(); }
    void Redo() { Editor().Redo(); }
    bool CanUndo() const { return Editor().ToUndo() != nullptr; }
    bool CanRedo() const { return Editor().ToRedo() != nullptr; }
    bool GetModified() const { return Editor().GetModified(); }
    void SetModified(bool modified) { Editor().SetModified(modified); }
    // Set by every command, Undo and Redo; the owner clears it, for example after saving a draft.
    bool GetTextChanged() const;
    void SetTextChanged(bool changed);

    // The clipboard is not read for this.
    bool CanPaste() const;
    void CopyToClipboard();
    void CutToClipboard();
    void PasteFromClipboard();

    // Spelling. The languages, the marks and rechecking are in Editor().Spelling().

    void SetOnlineSpelling(bool wanted);
    // False while the control is read-only.
    bool IsOnlineSpellingActive() const;
    // Returns the word at a position if it is marked as misspelled, otherwise an empty text.
    QString GetMisspelledWordAt(TextPos position) const;

    QVariant inputMethodQuery(Qt::InputMethodQuery query) const override;

signals:
    // After a command, Undo or Redo, after the text was set, and after the history was cleared.
    void Changed();
    void CaretMoved(int line, int column);
    void SelectionChanged();
    void SelectionTypeChanged();
    void OverwriteModeChanged();
    // The link is outside text, exactly as in the line; it may lack a scheme.
    void LinkClicked(const QString& link);
    // Shift+Tab, or Tab in a read-only control. While nothing is connected, these keys move the focus.
    void TabPressed(bool rightShift);
    // The commands "StartSearch" and "StartReplace".
    void StartSearch(bool replace, const QString& textAtCaret);
    // The commands "BlockRead" and "BlockWrite": the owner inserts a file, or saves the selection.
    void BlockRead();
    void BlockWrite();
    void BeforePopup();

protected:
    bool event(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;

private:
    struct Parts;
    bool HandleTab(QKeyEvent& event);

    std::unique_ptr<Parts> parts_;
};

// Returns all controls that exist.
const std::vector<TPlainEdW*>& AllEditorControls();

}
