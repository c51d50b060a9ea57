#include "html/text/TextToHtml.h"

#include <algorithm>
#include <vector>

#include "core/Ascii.h"
#include "html/parser/Entities.h"
#include "message/text/Links.h"
#include "message/text/Quoting.h"
#include "message/text/Wrapping.h"

namespace mailer::html {

namespace {

constexpr std::size_t kNowhere = std::string_view::npos;
constexpr std::string_view kFixedSpace = "\u00A0";

std::string FontOf(std::string face, int size) {
    std::erase_if(face, [](char c) { return std::string_view("\"\\<\r\n").find(c) != kNowhere; });
    return "font-family:\"" + face + "\"; font-size: " + std::to_string(size) + "pt; ";
}

std::string ColorOf(const TextLook& look) { return "color: " + ColorToHtmlHex(look.color); }

// Also ends the rule.
std::string StyleWordsOf(const TextLook& look) {
    return std::string("font-style: ") + (look.isItalic ? "italic;" : "normal;") +
           "font-weight: " + (look.isBold ? "bold;" : "normal;") +
           "text-decoration: " + (look.isUnderlined ? "underline" : "none") + " }\r\n";
}

std::string RuleOf(const std::string& selector, const TextLook& look, int size) {
    return selector + " {" + FontOf(look.face, size) + ColorOf(look) + "; " + StyleWordsOf(look);
}

std::string CompleteUrl(std::string_view link, bool isMessageId) {
    if (StartsWithNoCase(link, "URL:")) link.remove_prefix(4);
    const std::string address(link);
    const std::size_t colon = link.find(':'), at = link.find('@');
    if (StartsWithNoCase(link, "www.") && (at == kNowhere || link.find('/') != kNowhere))
        return "http://" + address;
    if (StartsWithNoCase(link, "ftp.") && (at == kNowhere || link.find('/') != kNowhere))
        return "ftp://" + address;
    if (at < colon && (isMessageId || link.find('/') == kNowhere))
        return (isMessageId ? "mid:" : "mailto:") + address;
    return address;
}

bool IsSignatureLine(std::string_view line) { return line == "-- " || line == "--\u00A0" || line == "- --"; }

class Writer {
public:
    Writer(const PlainTextLook& look, PlainTextForm form) : html_(WriteViewerStyleSheet(look)), form_(form) {}

    std::string Write(std::string_view text) {
        if (form_ == PlainTextForm::HeaderAndBody || form_ == PlainTextForm::Source)
            Enter(Block::Header, "<PRE class=\"RFCheader\">");
        const std::vector<std::string_view> lines = SplitLines(text);
        const auto last = std::find_if(lines.rbegin(), lines.rend(), IsSignatureLine);
        const std::string_view* signature = last == lines.rend() ? nullptr : &*last;
        for (const std::string_view& source : lines) {
            if (&source == signature) Enter(Block::Signature, "<ADDRESS class=Addr>");
            const std::string line = ExpandTabsInLines(source);
            if (line.empty())
                WriteEmptyLine(&source == lines.data());
            else if (form_ == PlainTextForm::Printout && IsRuleLine(line))
                WriteRule();
            else if (block_ == Block::Header)
                WriteHeaderLine(line);
            else if (block_ == Block::Signature)
                WriteTextLine(line);
            else
                WriteBodyLine(line);
        }
        Enter(Block::None, "</BODY></HTML>");
        return std::move(html_);
    }

private:
    enum class Block { None, Header, Paragraph, Quote, Signature };

    // Ends the current block and starts another.
    void Enter(Block block, std::string_view markup) {
        if (form_ == PlainTextForm::Lines && block != Block::None) return;
        constexpr std::string_view kEndTags[] = {"", "</PRE>", "</P>", "</QUOTES>", "</ADDRESS>"};
        html_.append(kEndTags[static_cast<int>(block_)]).append(markup);
        block_ = block;
    }

    void EnterParagraph() {
        if (block_ != Block::Paragraph) Enter(Block::Paragraph, "<P class=norm>");
    }

    void WriteRule() {
        if (block_ != Block::Signature) Enter(Block::None, {});
        html_ += "<HR>";
    }

    void WriteEmptyLine(bool isFirst) {
        isMessageId_ = false;
        if (block_ == Block::Quote || (isFirst && block_ == Block::None)) EnterParagraph();
        html_ += "<BR>";
        if (block_ == Block::Header && form_ != PlainTextForm::Source) Enter(Block::None, "\r\n");
    }

    void WriteHeaderLine(std::string_view line) {
        const std::size_t colon = line.find(':');
        if (!line.starts_with(' ') && colon != kNowhere) {
            const std::string_view name = line.substr(0, colon);
            isMessageId_ = EqualNoCase(name, "Message-ID") || EqualNoCase(name, "References") ||
                           EqualNoCase(name, "In-Reply-To");
            html_ += "<B>";
            WriteHtmlEscaped(line.substr(0, colon + 1));
            html_ += "</B>";
            line.remove_prefix(colon + 1);
        }
        WriteTextLine(line);
    }

    void WriteBodyLine(std::string_view line) {
        const std::string_view prefix = form_ == PlainTextForm::Lines ? "" : GetQuotePrefix(line);
        if (prefix.empty())
            EnterParagraph();
        else if (block_ != Block::Quote || prefix != prefix_)
            StartQuoteBlock(prefix);
        WriteTextLine(line.substr(prefix.size()));
    }

    void StartQuoteBlock(std::string_view prefix) {
        prefix_ = prefix;
        Enter(Block::Quote, "<QUOTES PREFIX=\"");
        WriteHtmlEscaped(prefix);
        html_ += std::ranges::count(prefix, '>') % 2 ? "\" class=Odd><SPAN class=QOdd>"
                                                     : "\" class=Even><SPAN class=QEven>";
    }

    void WriteTextLine(std::string_view line) {
        std::size_t written = 0;
        for (const TextRange& range : FindLinks(line)) {
            const std::string_view link = line.substr(range.begin, range.end - range.begin);
            const std::string address = CompleteUrl(link, isMessageId_ && block_ == Block::Header);
            if (IsScriptAddress(address)) continue;
            WriteHtmlEscaped(line.substr(written, range.begin - written));
            if (form_ == PlainTextForm::Lines)
                html_.append("<A STYLE=\"").append(kGuardedStyle) +=
                    "display:inline!important; color:blue!important; text-decoration:underline!important; "
                    "cursor:pointer!important\" "
                    "HREF=\"";
            else
                html_ += "<A class=HR HREF=\"";
            html_ += EscapeMarkup(address) + "\">";
            WriteHtmlEscaped(link);
            html_ += "</A>";
            written = range.end;
        }
        WriteHtmlEscaped(line.substr(written));
        html_ += block_ == Block::Header ? "\r\n" : "<BR>\r\n";
    }

    // Spaces that HTML would drop become no-break spaces.
    void WriteHtmlEscaped(std::string_view text) {
        const std::string escaped = EscapeMarkup(text);
        bool afterSpace = false;
        for (std::size_t i = 0; i < escaped.size(); ++i) {
            const bool isSpace = escaped[i] == ' ';
            const bool isFixed = isSpace && (afterSpace || i == 0 || i + 1 == escaped.size());
            if (isFixed)
                html_ += kFixedSpace;
            else
                html_ += escaped[i];
            afterSpace = isSpace && !isFixed;
        }
    }

    std::string html_;
    const PlainTextForm form_;
    Block block_ = Block::None;
    std::string prefix_;       // The prefix of the current quote.
    bool isMessageId_ = false; // The current header field lists message ids.
};

}

bool IsRuleLine(std::string_view line) {
    constexpr std::size_t kMinLength = 10;
    int balance = 0;
    for (auto c = line.rbegin(); c != line.rend(); ++c) {
        if (std::abs(balance) > 2 || (*c != '-' && *c != '=')) return false;
        balance += *c == '=' ? 1 : -1;
    }
    return line.size() >= kMinLength;
}

std::string WriteViewerStyleSheet(const PlainTextLook& look) {
    const TextLook& normal = look.normal;
    std::string html = "<HTML><HEAD><STYLE type=\"text/css\">";
    html += "P {margin: 0; " + FontOf(normal.face, normal.size) + ColorOf(normal) + "}\r\n";
    if (normal.isBold || normal.isItalic || normal.isUnderlined) html += "P.norm {" + StyleWordsOf(normal);
    html += "PRE.RFCheader {" + FontOf(look.header.face, look.header.size) + ColorOf(look.header) + "}\r\n";
    html += RuleOf("ADDRESS", look.signature, look.signature.size);
    html += "A {" + ColorOf(look.link) + "; link: " + ColorToHtmlHex(look.link.color) + "; " +
            StyleWordsOf(look.link);
    html += RuleOf("QUOTES.Odd", look.oddQuoteBlock, look.oddQuoteText.size);
    html += RuleOf("QUOTES.Even", look.evenQuoteBlock, look.evenQuoteText.size);
    html += RuleOf(".QOdd", look.oddQuoteText, look.oddQuoteText.size);
    html += RuleOf(".QEven", look.evenQuoteText, look.evenQuoteText.size);
    html += "PRE {" + FontOf(look.fixed.face, look.fixed.size) + StyleWordsOf(look.fixed);
    html += "BODY {background-color: " + ColorToHtmlHex(look.background) + "}\r\n";
    return html + "</STYLE></HEAD><BODY dir=auto>";
}

std::string PlainTextToHtml(std::string_view text, const PlainTextLook& look, PlainTextForm form) {
    return Writer(look, form).Write(text);
}

}
