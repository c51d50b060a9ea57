#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "editctl/buffer/TextStrings.h"

namespace mailer::editctl {

class TStdTextProcessor;

// The base of everything that holds a position in the text. A notificator is in its processor's chain from
// construction to destruction, and is notified right after each change, in the order of construction. It must
// not change the text or the chain during a notification.
class TEditTextNotificator {
public:
    explicit TEditTextNotificator(const TStdTextProcessor& text);
    virtual ~TEditTextNotificator();
    TEditTextNotificator(const TEditTextNotificator&) = delete;
    TEditTextNotificator& operator=(const TEditTextNotificator&) = delete;

    virtual void TextReplaced(const TextChange& change) = 0;
    // The whole text was replaced.
    virtual void TextReset() = 0;

protected:
    const TStdTextProcessor& text_;
};

// Keeps one position on its character.
class TMEPointNotificator final : public TEditTextNotificator {
public:
    TMEPointNotificator(const TStdTextProcessor& text, TextPos start)
        : TEditTextNotificator(text), point(start) {}
    void TextReplaced(const TextChange& change) override { point = change.Follow(point); }
    void TextReset() override { point = {}; }

    TextPos point;
};

// One change with everything needed to take it back and to make it again.
struct TextEdit {
    TextPos start;
    std::u16string removed, inserted;
    bool keepsPositions = false;
};

// Answers where positions are on the screen. A row is the part of a line that is shown side by side: the
// whole line, unless the view wraps. An x is in pixels from the left edge of the text.
class IEditTextDisplayProcessor {
public:
    virtual ~IEditTextDisplayProcessor() = default;
    virtual TextSpan RowAt(TextPos position) = 0;
    virtual int ColumnToX(TextPos position) = 0;
    // Returns the column nearest to x in the row that contains `inRow`; a virtual one beyond the line's end.
    virtual int XToColumn(TextPos inRow, int x) = 0;
    // Returns the width of a space.
    virtual int GetCharWidth(int line) = 0;
};

// Owns the lines, makes every change to them and reports it to the notificators. Texts that span several
// lines have LF between them unless a function says otherwise. Positions outside the text are harmless.
class TStdTextProcessor {
public:
    const TWTextStrings& Strings() const { return *strings_; }
    TWTextStrings& Strings() { return *strings_; }
    // Installs another, empty storage.
    void SetStrings(std::unique_ptr<TWTextStrings> strings);

    int GetLineCount() const { return strings_->Count(); }
    std::u16string_view GetLine(int line) const { return strings_->Get(line); }
    int GetLineLength(int line) const { return Length(GetLine(line)); }
    TextPos LineEnd(int line) const { return {line, GetLineLength(line)}; }
    TextPos End() const { return LineEnd(GetLineCount() - 1); }
    // Returns the nearest position that is neither virtual nor inside a surrogate pair.
    TextPos Clamp(TextPos position) const;

    std::u16string GetTextRange(TextSpan span, std::u16string_view lineBreak = u"\n") const;
    // An offset counts UTF-16 units from the start of the text, and `breakLength` for each line break.
    std::int64_t OffsetOfPosition(TextPos position, int breakLength) const;
    TextPos PositionFromOffset(std::int64_t offset, int breakLength, TextPos from = {}) const;

    // Returns the start of the neighbouring word, which may be on the neighbouring line.
    TextPos FindWordBoundary(TextPos position, bool backward) const;
    // Return an empty span when there is no word at the position.
    TextSpan GetWordAt(TextPos position) const;
    TextSpan GetSpaceBoundedWordAt(TextPos position) const;
    // Returns the URL or address that contains or ends at the position, or an empty text.
    std::u16string GetLinkAt(TextPos position) const;

    // The functions below take normalised text (see NormaliseText) that does not refer to the stored lines.
    void SetText(std::u16string_view text);
    // Fills virtual space before the text with spaces and line breaks. Returns the end of the new text.
    TextPos ReplaceText(TextSpan span, std::u16string_view text);
    TextPos InsertText(TextPos position, std::u16string_view text) {
        return ReplaceText({position, position}, text);
    }
    void DeleteText(TextSpan span) { ReplaceText(span, {}); }
    // Removes the spaces at the end of a line, except the one of a signature separator.
    void TrimLine(int line);

    // While a journal is set, every change is appended to it.
    void SetJournal(std::vector<TextEdit>* journal) { journal_ = journal; }
    void Revert(const TextEdit& edit);
    void Repeat(const TextEdit& edit);

private:
    friend class TEditTextNotificator;
    void Change(TextSpan span, std::u16string_view text, bool keepsPositions);

    std::unique_ptr<TWTextStrings> strings_ = std::make_unique<TWTextStrings>();
    std::vector<TextEdit>* journal_ = nullptr;
    mutable std::vector<TEditTextNotificator*> notificators_;
};

}
