#include "editctl/buffer/TextStrings.h"

#include "core/Ascii.h"
#include "editctl/buffer/Characters.h"
#include "message/text/Links.h"
#include "message/text/Quoting.h"

namespace mailer::editctl {

namespace {

TextStyle LinkStyleIn(TextStyle body) {
    switch (body) {
        case TextStyle::EvenQuote:
            return TextStyle::EvenQuoteLink;
        case TextStyle::OddQuote:
            return TextStyle::OddQuoteLink;
        case TextStyle::Signature:
            return TextStyle::SignatureLink;
        default:
            return TextStyle::Link;
    }
}

// Whether the line continues the header field above it.
bool IsFolded(std::u16string_view line) { return line.starts_with(u' ') || line.starts_with(u'\t'); }

// A mark grows with text that is typed inside it or at either end, and shrinks with text that is deleted.
void ShiftMarks(TWMESpellWords& marks, int from, int to, int inserted) {
    const int growth = inserted - (to - from);
    for (TWMESpellWord& mark : marks) {
        int start = mark.start, end = mark.start + mark.length;
        if (start > from) start = start >= to ? start + growth : from + inserted;
        if (end >= from) end = end >= to ? end + growth : from;
        mark = {start, end - start};
    }
    std::erase_if(marks, [](const TWMESpellWord& mark) { return mark.length <= 0; });
}

}

bool IsLinkStyle(TextStyle style) { return style == TextStyle::Link || style >= TextStyle::EvenQuoteLink; }

LineStyle GetLineStyle(LineKind kind, std::u16string_view line) {
    if (kind == LineKind::Signature) return {.body = TextStyle::Signature};
    if (kind == LineKind::Header) {
        const int nameLength = IsFolded(line) ? 0 : static_cast<int>(line.find(u':') + 1);
        return {TextStyle::HeaderName, nameLength, TextStyle::HeaderValue};
    }
    const std::u16string_view prefix = kind == LineKind::Body ? GetQuotePrefix(line) : std::u16string_view();
    if (prefix.empty()) return {};
    if (std::ranges::count(prefix, u'>') % 2 == 1)
        return {TextStyle::OddPrefix, Length(prefix), TextStyle::OddQuote};
    return {TextStyle::EvenPrefix, Length(prefix), TextStyle::EvenQuote};
}

std::vector<StyleRun> BuildLineRuns(const LineStyle& style, std::u16string_view line, int from, int to) {
    std::vector<StyleRun> runs;
    int done = from;
    const auto extendTo = [&](int end, TextStyle runStyle) {
        if (end <= done) return;
        runs.push_back({runStyle, done, end - done});
        done = end;
    };
    extendTo(std::min(style.prefixLength, to), style.prefix);
    for (const TextRange& link : FindLinks(line.substr(from, to - from), done - from)) {
        extendTo(from + static_cast<int>(link.begin), style.body);
        extendTo(from + static_cast<int>(link.end), LinkStyleIn(style.body));
    }
    extendTo(to, style.body);
    return runs;
}

TextChange TWTextStrings::Replace(TextSpan span, std::u16string_view text) {
    const TextChange change{span.start, span.end, EndOfText(span.start, text)};
    if (change.IsWithinLine()) {
        TWTextLine& line = lines_[span.start.line];
        line.text.replace(span.start.column, span.end.column - span.start.column, text);
        ShiftMarks(line.spellWords, span.start.column, span.end.column, Length(text));
    } else {
        const std::u16string tail(Get(span.end.line).substr(span.end.column));
        TWTextLine& first = lines_[span.start.line];
        first.text.resize(span.start.column);
        std::erase_if(first.spellWords, [&](const TWMESpellWord& mark) {
            return mark.start + mark.length > span.start.column;
        });
        lines_.Splice(span.start.line + 1, span.end.line - span.start.line,
                      change.newEnd.line - span.start.line);
        for (int line = span.start.line; line <= change.newEnd.line; ++line) {
            const std::u16string_view piece = text.substr(0, text.find(u'\n'));
            lines_[line].text += piece;
            text.remove_prefix(std::min(piece.size() + 1, text.size()));
        }
        lines_[change.newEnd.line].text += tail;
    }
    Replaced(change);
    return change;
}

const TWMESpellWords& TWTextStrings::GetLineSpellWords(int line) const {
    static const TWMESpellWords kNoWords;
    return Exists(line) ? lines_[line].spellWords : kNoWords;
}

bool TWTextStrings::SetLineSpellWords(int line, TWMESpellWords words) {
    if (!Exists(line) || lines_[line].spellWords == words) return false;
    lines_[line].spellWords = std::move(words);
    return true;
}

LineKind TWEmailTextStrings::GetLineKind(int line) const {
    if (detectSignature_ && SignatureStart() != kNone && line >= SignatureStart()) return LineKind::Signature;
    if (detectHeaders_ && (HeaderEnd() == kNone || line <= HeaderEnd())) return LineKind::Header;
    return LineKind::Body;
}

std::u16string_view TWEmailTextStrings::GetLinkPrefix(int line) const {
    if (GetLineKind(line) != LineKind::Header) return {};
    // A long list of references is folded over several lines.
    while (line > 0 && IsFolded(Get(line))) --line;
    const std::string field = Utf8Of(Get(line).substr(0, Get(line).find(u':')));
    std::string_view name = Trim(field);
    if (StartsWithNoCase(name, "X-")) name.remove_prefix(2);
    for (const std::string_view known : {"References", "In-Reply-To", "Message-ID"})
        if (EqualNoCase(name, known)) return u"msgid:";
    return {};
}

void TWEmailTextStrings::Replaced(const TextChange& change) {
    const auto follow = [&](std::optional<int>& boundary, auto isBoundary) {
        if (!boundary) return;
        if (*boundary >= change.start.line && *boundary <= change.oldEnd.line) return boundary.reset();
        for (int line = change.start.line; line <= change.newEnd.line; ++line)
            if (isBoundary(Get(line))) return boundary.reset();
        if (*boundary > change.oldEnd.line) *boundary += change.newEnd.line - change.oldEnd.line;
    };
    follow(headerEnd_, [](std::u16string_view line) { return line.empty(); });
    follow(signatureStart_, IsSignatureLine);
}

int TWEmailTextStrings::HeaderEnd() const {
    if (!headerEnd_) {
        int line = 0;
        while (line < Count() && !Get(line).empty()) ++line;
        headerEnd_ = line < Count() ? line : kNone;
    }
    return *headerEnd_;
}

int TWEmailTextStrings::SignatureStart() const {
    if (!signatureStart_) {
        int line = Count() - 1;
        while (line != kNone && !IsSignatureLine(Get(line))) --line;
        signatureStart_ = line;
    }
    return *signatureStart_;
}

}
