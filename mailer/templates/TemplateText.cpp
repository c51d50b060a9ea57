#include "templates/TemplateText.h"

#include <algorithm>

#include "core/Ascii.h"
#include "html/parser/Entities.h"
#include "message/rfc822/Tokens.h"
#include "templates/HeaderValues.h"

namespace mailer::templates {

TemplateText::TemplateText(std::string text, TextOrigin origin) : text_(std::move(text)) {
    if (!text_.empty()) spans_.push_back({text_.size(), origin});
}

void TemplateText::Append(std::string_view text, TextOrigin origin) {
    if (text.empty()) return;
    text_ += text;
    if (!spans_.empty() && spans_.back().origin == origin) spans_.pop_back();
    spans_.push_back({text_.size(), origin});
}

void TemplateText::Append(TemplateText other) {
    if (text_.empty())
        *this = std::move(other);
    else
        for (const Piece& piece : other.Pieces()) Append(piece.text, piece.origin);
}

void TemplateText::TrimEnd(std::string_view characters) {
    text_.resize(text_.find_last_not_of(characters) + 1);
    while (spans_.size() > 1 && spans_[spans_.size() - 2].end >= text_.size()) spans_.pop_back();
    if (text_.empty())
        spans_.clear();
    else
        spans_.back().end = text_.size();
}

std::vector<TemplateText::Piece> TemplateText::Pieces() const {
    std::vector<Piece> pieces;
    std::size_t begin = 0;
    for (const Span& span : spans_) {
        pieces.push_back({std::string_view(text_).substr(begin, span.end - begin), span.origin});
        begin = span.end;
    }
    return pieces;
}

bool TemplateText::HasOutsideText() const {
    return std::ranges::any_of(spans_, IsFromOutside, &Span::origin);
}

std::string TemplateText::ToHtml() const {
    std::string result;
    for (const auto& [text, origin] : Pieces()) {
        if (origin == TextOrigin::Markup) {
            result += text;
            continue;
        }
        const std::vector<std::string_view> lines = SplitLines(text);
        for (std::size_t i = 0; i < lines.size(); ++i) {
            // The macro may be in an attribute value between apostrophes.
            result += ReplaceAll(html::HtmlEscape(lines[i], i > 0), "'", "&#39;");
            if (i + 1 < lines.size() || text.ends_with('\n') || text.ends_with('\r')) result += "<br>";
        }
    }
    return result;
}

std::string TemplateText::ToPath() const {
    std::string path;
    for (const auto& [text, origin] : Pieces()) path += IsFromOutside(origin) ? SafePathElement(text) : text;
    return std::string(Trim(path));
}

std::string TemplateText::ToAddressList() const {
    if (!HasOutsideText()) return FoldLineBreaks(text_);
    std::string list, ownText;
    bool isInQuotes = false;
    for (const auto& [text, origin] : Pieces()) {
        if (origin == TextOrigin::PersonName) {
            list += isInQuotes ? QuoteSpecials(text) : QuotePhraseIfNeeded(text);
            continue;
        }
        list += text;
        if (origin == TextOrigin::Outside) continue;
        ownText += text;
        isInQuotes ^= std::ranges::count(text, '"') % 2 == 1;
    }
    return CleanAddressList(FoldLineBreaks(list), FoldLineBreaks(ownText));
}

std::string SafePathElement(std::string_view text) {
    if (text.size() >= 2 && text.starts_with('"') && text.ends_with('"'))
        text = text.substr(1, text.size() - 2);
    std::string element = ReplaceInvalidFileCharacters(text, "_");
    // Paths are trimmed, so a full stop after leading spaces counts too.
    for (std::size_t i = element.find_first_not_of(' '); i < element.size() && element[i] == '.'; ++i)
        element[i] = '_';
    return element;
}

}
