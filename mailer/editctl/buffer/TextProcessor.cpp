#include "editctl/buffer/TextProcessor.h"

#include "core/platform/DestroyInBackground.h"
#include "editctl/buffer/Characters.h"
#include "message/text/WordBreaks.h"

namespace mailer::editctl {

namespace {

// A link is looked for within this many characters on both sides of a position.
constexpr int kLinkReach = 8192;
// Freeing this many lines takes about a millisecond.
constexpr int kManyLines = 10'000;

TextSpan SpanOf(int line, const TextRange& range) {
    return TextSpan::OnLine(line, static_cast<int>(range.begin), static_cast<int>(range.end));
}

bool StartsWord(std::u16string_view line, int column) {
    return column < Length(line) && !HasProperty(CodePointAt(line, column), CharacterSet::Separators);
}

}

TEditTextNotificator::TEditTextNotificator(const TStdTextProcessor& text) : text_(text) {
    text_.notificators_.push_back(this);
}

TEditTextNotificator::~TEditTextNotificator() { std::erase(text_.notificators_, this); }

void TStdTextProcessor::SetStrings(std::unique_ptr<TWTextStrings> strings) {
    std::swap(strings_, strings);
    if (strings && strings->Count() > kManyLines) platform::DestroyInBackground(std::move(strings));
    for (TEditTextNotificator* notificator : notificators_) notificator->TextReset();
}

TextPos TStdTextProcessor::Clamp(TextPos position) const {
    if (position.line < 0) return {};
    if (position.line >= GetLineCount()) return End();
    const std::u16string_view line = GetLine(position.line);
    const int column = std::clamp(position.column, 0, Length(line));
    const bool splitsPair = column > 0 && CodePointAt(line, column - 1) > 0xFFFF;
    return {position.line, splitsPair ? column - 1 : column};
}

std::u16string TStdTextProcessor::GetTextRange(TextSpan span, std::u16string_view lineBreak) const {
    const TextPos start = Clamp(span.start), end = Clamp(span.end);
    std::u16string text;
    if (start >= end) return text;
    for (int line = start.line; line <= end.line; ++line) {
        std::u16string_view part = GetLine(line);
        if (line == end.line) part = part.substr(0, end.column);
        text += line == start.line ? part.substr(start.column) : part;
        if (line < end.line) text += lineBreak;
    }
    return text;
}

std::int64_t TStdTextProcessor::OffsetOfPosition(TextPos position, int breakLength) const {
    position = Clamp(position);
    std::int64_t offset = position.column;
    for (int line = 0; line < position.line; ++line) offset += GetLineLength(line) + breakLength;
    return offset;
}

TextPos TStdTextProcessor::PositionFromOffset(std::int64_t offset, int breakLength, TextPos from) const {
    from = Clamp(from);
    offset += from.column;
    for (int line = from.line; line < GetLineCount(); ++line) {
        const int length = GetLineLength(line);
        if (offset < length + breakLength)
            return {line, static_cast<int>(std::clamp<std::int64_t>(offset, 0, length))};
        offset -= length + breakLength;
    }
    return End();
}

TextPos TStdTextProcessor::FindWordBoundary(TextPos position, bool backward) const {
    const std::u16string_view line = GetLine(position.line);
    const auto nextWord = [this](int index, int column) -> TextPos {
        const auto word = NextWordStart(GetLine(index), column);
        return word ? SpanOf(index, *word).start : LineEnd(index);
    };
    if (backward) {
        if (position.column == 0) return position.line > 0 ? LineEnd(position.line - 1) : position;
        const auto word = PrevWordStart(line, position.column);
        return {position.line, word ? static_cast<int>(word->begin) : 0};
    }
    if (position.column < Length(line)) return nextWord(position.line, position.column);
    const int next = position.line + 1;
    if (next >= GetLineCount()) return position;
    return StartsWord(GetLine(next), 0) ? TextPos{next, 0} : nextWord(next, 0);
}

TextSpan TStdTextProcessor::GetWordAt(TextPos position) const {
    const std::u16string_view line = GetLine(position.line);
    const int after = StartsWord(line, position.column) ? NextColumn(line, position.column) : position.column;
    const auto word = PrevWordStart(line, after);
    if (word && static_cast<int>(word->end) >= position.column) return SpanOf(position.line, *word);
    return {position, position};
}

TextSpan TStdTextProcessor::GetSpaceBoundedWordAt(TextPos position) const {
    constexpr std::u16string_view kSpaces = u" \u00A0";
    const std::u16string_view line = GetLine(position.line);
    if (position.column > Length(line)) return {position, position};
    return SpanOf(position.line, {line.substr(0, position.column).find_last_of(kSpaces) + 1,
                                  std::min(line.find_first_of(kSpaces, position.column), line.size())});
}

std::u16string TStdTextProcessor::GetLinkAt(TextPos position) const {
    const std::u16string_view line = GetLine(position.line);
    if (position.column < 0 || position.column > Length(line)) return {};
    const LineStyle style = GetLineStyle(strings_->GetLineKind(position.line), line);
    for (const StyleRun& run : BuildLineRuns(style, line, std::max(0, position.column - kLinkReach),
                                             std::min(Length(line), position.column + kLinkReach))) {
        if (!IsLinkStyle(run.style) || position.column < run.start ||
            position.column > run.start + run.length)
            continue;
        std::u16string link(line.substr(run.start, run.length));
        if (link.find(u':') == link.npos) link.insert(0, strings_->GetLinkPrefix(position.line));
        return link;
    }
    return {};
}

void TStdTextProcessor::SetText(std::u16string_view text) {
    strings_->Replace({{}, End()}, text);
    strings_->SetLineSpellWords(0, {});
    for (TEditTextNotificator* notificator : notificators_) notificator->TextReset();
}

TextPos TStdTextProcessor::ReplaceText(TextSpan span, std::u16string_view text) {
    span.start = {std::max(span.start.line, 0), std::max(span.start.column, 0)};
    const TextPos start = Clamp(span.start), end = std::max(start, Clamp(span.end));
    if (start == end && text.empty()) return span.start;
    const bool isVirtual = span.start.line > start.line || span.start.column > GetLineLength(start.line);
    if (!isVirtual || text.empty()) {
        Change({start, end}, text, false);
        return EndOfText(start, text);
    }
    std::u16string filler(span.start.line - start.line, u'\n');
    filler.append(span.start.column - (filler.empty() ? start.column : 0), u' ');
    Change({start, start}, filler, true);
    return ReplaceText(span, text);
}

void TStdTextProcessor::TrimLine(int line) {
    const std::u16string_view text = GetLine(line);
    int length = LengthWithoutTrailingSpaces(text);
    if (text.substr(0, length) == u"--") ++length;
    if (length < Length(text)) Change({{line, length}, LineEnd(line)}, {}, true);
}

void TStdTextProcessor::Revert(const TextEdit& edit) {
    Change({edit.start, EndOfText(edit.start, edit.inserted)}, edit.removed, edit.keepsPositions);
}

void TStdTextProcessor::Repeat(const TextEdit& edit) {
    Change({edit.start, EndOfText(edit.start, edit.removed)}, edit.inserted, edit.keepsPositions);
}

void TStdTextProcessor::Change(TextSpan span, std::u16string_view text, bool keepsPositions) {
    std::u16string removed = GetTextRange(span);
    if (removed == text) return;
    TextChange change = strings_->Replace(span, text);
    change.keepsPositions = keepsPositions;
    change.removed = removed;
    for (TEditTextNotificator* notificator : notificators_) notificator->TextReplaced(change);
    if (journal_) journal_->push_back({span.start, std::move(removed), std::u16string(text), keepsPositions});
}

}
