#pragma once

#include <optional>
#include <string>
#include <vector>

#include "editctl/buffer/Caret.h"
#include "editctl/buffer/Characters.h"
#include "editctl/buffer/EditOptions.h"
#include "editctl/buffer/UndoHistory.h"
#include "message/text/EmailWrapper.h"

// The editing commands, for TextEditor. A command only changes the text and places the caret: the processor
// records what changed, so no command has an undo of its own. Texts given to a command must be normalised.
namespace mailer::editctl {

struct EditContext {
    TStdTextProcessor& text;
    TMETextCaret& caret;
    IEditTextDisplayProcessor& display;
    const EditOptions& options;
    TMEditCommand& command;
    // Set by a command that refuses to work; shown to the user afterwards.
    std::string error{};

    bool TrimsLines() const {
        return caret.HasVirtualSpace() && !options.Has(EditOption::KeepTrailingSpaces);
    }
};

// Returns the selected spans of all selections in text order, with overlapping ones united.
std::vector<TextSpan> SelectedSpans(const TMETextCaret& caret);

// Returns the span of `count` UTF-16 units, a line break being one, extended to whole visible characters.
TextSpan CharactersFrom(const TStdTextProcessor& text, TextPos start, int count);

namespace commands {

// Return whether there was a selection. ClearSelectionsFirst deletes it only if the options say so.
bool DeleteSelections(EditContext& edit);
bool ClearSelectionsFirst(EditContext& edit);

void Type(EditContext& edit, std::u16string_view text);
void Tab(EditContext& edit);
void SplitLine(EditContext& edit);
void Delete(EditContext& edit);
void DeleteWordRight(EditContext& edit);
void DeleteToEndOfLine(EditContext& edit);
void DeleteChunk(EditContext& edit, TextPos start, int count);
void DeleteBack(EditContext& edit);
void DeleteWordLeft(EditContext& edit);
void DeleteLine(EditContext& edit);

using Alignment = TEmailWrapper::Alignment;
void Format(EditContext& edit, Alignment alignment);
// Breaks the line of the caret, before which `typed` UTF-16 units have just been typed.
void AutoWrap(EditContext& edit, int typed);
void Indent(EditContext& edit, bool outwards);
void ChangeSelectedCase(EditContext& edit, CaseChange change);
void Sort(EditContext& edit);
void CalculateSelection(EditContext& edit);

// Inserts at the caret, in place of the selection. With a target, inserts there and deletes nothing.
void Insert(EditContext& edit, std::u16string_view text, bool asColumn, std::optional<TextPos> target);
void InsertQuoted(EditContext& edit, std::u16string_view text, std::u16string_view initials);
void InsertRewrapped(EditContext& edit, std::u16string_view text);
void CopySelection(EditContext& edit, TextPos target, bool removeSource);

struct Replacement {
    TextSpan span;
    std::u16string text;
};
// The spans must be in text order and must not overlap.
void ReplaceSpans(EditContext& edit, const std::vector<Replacement>& replacements);

}

}
