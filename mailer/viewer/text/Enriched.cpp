/*
 * Turns text/enriched into an HTML page in one pass. Plain characters gather in `run`; a known tag
 * or a line break first sends them through FlushRun(), which escapes them and styles quotes, and
 * then adds its own markup. Text inside a parameter element is left out.
 */
#include "viewer/text/Enriched.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"
#include "html/parser/Entities.h"
#include "message/text/Quoting.h"

namespace mailer::viewer {
namespace {

// The names are in lower case because tags are lowered before they are compared.
constexpr struct Tag {
    std::string_view name, start, end;
} kTags[] = {{"bold", "<B>", "</B>"},
             {"italic", "<I>", "</I>"},
             {"underline", "<U>", "</U>"},
             {"bigger", "<FONT SIZE=+2>", "</FONT>"},
             {"smaller", "<FONT SIZE=-2>", "</FONT>"}};

std::string FontStyle(const html::TextLook& look) {
    return "font-family: " + html::EscapeMarkup(look.face) + "; font-size: " + std::to_string(look.size) +
           "pt; color: " + html::ColorToHtmlHex(look.color) + "; ";
}

// The number of '>' in the prefix picks the style: "> a" has one and is odd, "> > a" has two and
// is even. The run is emptied for the next text.
void FlushRun(std::string& run, std::string& page, const html::PlainTextLook& look) {
    const std::string_view prefix = GetQuotePrefix(run);
    if (prefix.empty()) {
        page += html::EscapeMarkup(run);
    } else {
        const html::TextLook& quote =
            std::ranges::count(prefix, '>') % 2 ? look.oddQuoteText : look.evenQuoteText;
        page += "<SPAN style=\"" + FontStyle(quote) +
                "font-style: " + (quote.isItalic ? "italic;" : "normal;") +
                "font-weight: " + (quote.isBold ? "bold;" : "normal;") +
                "text-decoration: " + (quote.isUnderlined ? "underline; " : "none; ") + "\">" +
                html::EscapeMarkup(run) + "</SPAN>";
    }
    run.clear();
}

}

std::string EnrichedToHtml(std::string_view text, const html::PlainTextLook& look) {
    if (text.empty()) return {};
    std::string page = "<HTML><BODY style=\" " + FontStyle(look.normal) +
                       "background-color: " + html::ColorToHtmlHex(look.background) + " \">\r\n";
    std::string run;
    bool isShown = true, afterBreak = false;
    const auto write = [&](std::string_view markup) {
        FlushRun(run, page, look);
        if (isShown) page += markup;
    };
    while (!text.empty()) {
        const char c = text.front();
        text.remove_prefix(1);
        // Skipped before afterBreak is updated, so two CRLF pairs count as adjacent breaks.
        if (c == '\r') continue;
        // A single line break becomes a space, and each one directly after it becomes a BR: three
        // in a row give a space and two BRs.
        const bool wasAfterBreak = std::exchange(afterBreak, c == '\n');
        if (c == '\n' && wasAfterBreak) {
            write("<BR>\r\n");
        } else if (c == '<' && !text.empty() && text.front() != '<') {
            std::string name = ToLowerAscii(CutToken(text, '>'));
            std::erase_if(
                name, [](char letter) { return !IsAsciiLetter(letter) && letter != '-' && letter != '/'; });
            const bool isEnd = name.starts_with('/');
            std::erase(name, '/');
            // An opening tag hides what follows, and the closing one shows text again.
            if (name == "parameter" || name == "param") isShown = isEnd;
            if (const Tag* tag = std::ranges::find(kTags, name, &Tag::name); tag != std::end(kTags))
                write(isEnd ? tag->end : tag->start);
        } else {
            // A doubled '<' stands for one literal '<', so the second is dropped.
            if (c == '<' && !text.empty()) text.remove_prefix(1);
            if (isShown) run += c == '\n' ? ' ' : c;
        }
    }
    FlushRun(run, page, look);
    return page;
}

}
