#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "core/UserPrompts.h"
#include "editctl/buffer/Commands.h"
#include "editctl/buffer/OnlineSpelling.h"
#include "editctl/buffer/Search.h"

namespace mailer::editctl {

using CommandParams = std::span<const std::u16string>;

// What a TextEditor needs from the control that shows it. Nothing but RepaintLine and RepaintAll is called
// while a change is under way, so the other functions may use the editor freely.
class EditorHost : public CaretListener {
public:
    // The text has changed in any way. Comes before the calls about the caret and the selections.
    virtual void LinesChanged() = 0;
    // A command was run, undone or redone, or the history was cleared.
    virtual void HistoryChanged() = 0;
    virtual void RepaintLine(int line) = 0;
    virtual void RepaintAll() = 0;
    // Returns Yes, No or Cancel.
    virtual Answer Ask(const std::string& question) = 0;
    virtual void ShowNotice(const std::string& message, bool isError) = 0;
};

// An editor without a window: the text, the caret, the search, the commands and their undo history. Texts
// given to it may have any kind of line break, and tabs. Use it from one thread.
class TextEditor final : private CaretListener {
public:
    // From here on only the editor may change the text.
    TextEditor(TStdTextProcessor& text, IEditTextDisplayProcessor& display, EditorHost& host);

    const TStdTextProcessor& Text() const { return text_; }
    TMETextCaret& Caret() { return caret_; }
    const TMETextCaret& Caret() const { return caret_; }
    TextSearch& Search() { return search_; }
    const TextSearch& Search() const { return search_; }
    OnlineSpelling& Spelling() { return spelling_; }
    const OnlineSpelling& Spelling() const { return spelling_; }

    const EditOptions& Options() const { return options_; }
    void SetOption(EditOption option, bool on);
    void SetOverwriteMode(bool on) { options_.overwriteMode = on; }
    void SetTwoBlanksAfterSentence(bool on) { options_.twoBlanksAfterSentence = on; }
    // Commands, Undo and Redo do nothing in a read-only editor.
    bool IsReadOnly() const { return readOnly_; }
    void SetReadOnly(bool on) { readOnly_ = on; }

    // These three also work when the editor is read-only, and they clear the history and the modified flag.
    void SetText(std::u16string_view text);
    void SetStrings(std::unique_ptr<TWTextStrings> strings);
    void AppendText(std::u16string_view text);

    // Runs a command that changes the text, by its name in any letter case. Returns false for an unknown
    // name. Parameters: "DeleteChunk" line, column, count; "CopySelection" and "MoveSelection" line, column;
    // "Replace" count, text; "ReplaceAll" text, direction (negative: backwards, 0: both).
    bool ExecCommand(std::string_view name, CommandParams params = {});
    // Types text as the keyboard does, followed by automatic formatting or wrapping.
    void Type(std::u16string_view text);
    // Types text without line breaks, and inserts any other.
    void InsertText(std::u16string_view text);
    // Inserts in place of the selection, or at a target without deleting anything.
    void InsertBlock(std::u16string_view text, bool asColumn, std::optional<TextPos> target = {});
    void InsertQuoted(std::u16string_view text, std::u16string_view initials);
    void InsertRewrapped(std::u16string_view text);
    // Leaves the caret after the new text.
    void ReplaceText(TextSpan span, std::u16string_view text);

    // These use the query of Search(), and return whether it has a match. ReplaceAll asks about the matches
    // that are against the direction, and reports how many it replaced.
    Result<bool> ReplaceMatchAtCaret(std::u16string_view replacement, bool backwards);
    Result<bool> ReplaceAll(std::u16string_view replacement, int direction);

    // When the caret is away from the change, the first call only moves it there.
    void Undo();
    void Redo();
    // Whether the text has not changed since the last Undo or Redo, which may have only moved the caret.
    bool HasJustUsedHistory() const { return historyRevision_ == revision_; }
    // Return null when there is no such step.
    const TMEditCommand* ToUndo() const { return readOnly_ ? nullptr : history_.ToUndo(); }
    const TMEditCommand* ToRedo() const { return readOnly_ ? nullptr : history_.ToRedo(); }
    // Any command makes the text modified, even when it is undone. Clearing the flag clears the history.
    bool GetModified() const { return hasRunCommand_ || markedModified_; }
    void SetModified(bool modified);
    void ClearHistory();

private:
    void CaretMoved() override;
    void SelectionChanged() override { host_.SelectionChanged(); }
    void SelectionTypeChanged() override { host_.SelectionTypeChanged(); }

    void ExecuteCommand(EditKind kind, const std::function<void(EditContext&)>& work);
    void ChangeWithoutHistory(const std::function<void()>& change);
    void ForgetHistory();
    void TrimLineLeft();

    IEditTextDisplayProcessor& display_;
    EditorHost& host_;
    TStdTextProcessor& text_;
    TMETextCaret caret_;
    TextSearch search_;
    OnlineSpelling spelling_;
    EditOptions options_;
    UndoHistory history_;
    // The line in which the newest step of the history typed or deleted; trimmed when the caret leaves it.
    std::optional<int> editedLine_;
    TextPos caretAfterCommand_;
    std::uint64_t revision_ = 0;
    std::optional<std::uint64_t> historyRevision_;
    bool readOnly_ = false;
    bool hasRunCommand_ = false, markedModified_ = false;
};

}
