#pragma once

#include <cstdint>

namespace mailer::editctl {

// The switches of an editor. The values are bit numbers.
enum class EditOption {
    AutoIndent = 0,          // a new line repeats the indentation
    BackspaceUnindents = 1,  // Backspace in leading spaces steps back to the indentation of a line above
    SmartTab = 2,            // Tab moves below the next word of a line above
    QuoteContinuation = 3,   // splitting a quoted line repeats its prefix, joining removes it
    OverwriteSelection = 4,  // typing and inserting first delete the selected text
    PersistentSelection = 5, // selections survive moves without Shift
    KeepTrailingSpaces = 6,  // when off and the caret has virtual space, an edited line is trimmed when left
    BlockCaret = 7,          // the caret is one character wide
    SwapCaretShapes = 8,     // swaps the shapes of the insert and the overwrite caret
    AutoFormat = 9,          // every typed character formats the paragraph
    Justify = 10,            // automatic formatting and wrapping justify
    AutoWrap = 11,           // typing beyond the wrap column breaks the line
    MultipleSelections = 12, // Ctrl+click adds a selection
    WantTabs = 13,           // Tab reaches the editor instead of moving the focus
    FocusClickMovesCaret = 14,
};

class EditOptions {
public:
    bool Has(EditOption option) const { return (bits_ & Bit(option)) != 0; }
    void Set(EditOption option, bool on) { bits_ = on ? bits_ | Bit(option) : bits_ & ~Bit(option); }

    bool overwriteMode = false;
    bool twoBlanksAfterSentence = false; // when paragraphs are formatted

private:
    static constexpr std::uint32_t Bit(EditOption option) { return 1u << static_cast<int>(option); }

    std::uint32_t bits_ = 0x705F; // bits 0 to 4, 6 and 12 to 14
};

}
