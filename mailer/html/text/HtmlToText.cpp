#include "html/text/HtmlToText.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "core/NameTable.h"
#include "core/Unicode.h"
#include "html/parser/Entities.h"
#include "html/parser/Markup.h"

namespace mailer::html {

namespace {

// What an element means for the text. Elements that are not listed mean nothing.
enum class Role {
    Hidden,
    Break,
    Rule,      // HR and FRAME: a block without content.
    Separator, // Only keeps words apart.
    Body,
    Division,
    Paragraph,
    Block,
    Preformatted,
    List,
    Item,
    Definition,
    Table,
    Caption,
    Row,
    Cell,
};
using enum Role;

constexpr auto kRoles = MakeNameTable<Role>({
    {"address", Block},    {"applet", Block},    {"article", Division}, {"aside", Division},
    {"blockquote", Block}, {"body", Body},       {"br", Break},         {"caption", Caption},
    {"center", Block},     {"dd", Definition},   {"dir", List},         {"div", Division},
    {"dl", List},          {"dt", Definition},   {"fieldset", Block},   {"figcaption", Division},
    {"figure", Division},  {"footer", Division}, {"form", Block},       {"frame", Rule},
    {"frameset", Block},   {"h1", Block},        {"h2", Block},         {"h3", Block},
    {"h4", Block},         {"h5", Block},        {"h6", Block},         {"header", Division},
    {"hr", Rule},          {"iframe", Block},    {"legend", Caption},   {"li", Item},
    {"main", Division},    {"menu", List},       {"nav", Division},     {"noframes", Block},
    {"object", Block},     {"ol", List},         {"option", Separator}, {"p", Paragraph},
    {"pre", Preformatted}, {"script", Hidden},   {"section", Division}, {"select", Separator},
    {"style", Hidden},     {"table", Table},     {"td", Cell},          {"textarea", Separator},
    {"th", Cell},          {"title", Hidden},    {"tr", Row},           {"ul", List},
});

// Deeper elements still start a line, but their end is not noticed.
constexpr std::size_t kMaxDepth = 100;
constexpr std::string_view kNoBreakSpace = "\u00A0";

// Holds separators back until a word follows them on the same line, and the end of a block until it is clear
// that no table cell continues its line.
class LineWriter {
public:
    void Write(std::string_view text, bool isPreformatted) {
        for (std::size_t i = 0; i < text.size(); ++i) {
            const char c = text[i];
            if (!isPreformatted && (IsSpace(c) || c == '\0')) {
                AddSpace();
            } else if (c == '\r' || c == '\n') {
                i += text.substr(i).starts_with("\r\n");
                Break();
            } else {
                const bool isNoBreak = c == kNoBreakSpace[0] && text.substr(i).starts_with(kNoBreakSpace);
                i += isNoBreak;
                WriteHeldBreak();
                if (!separator_.empty()) text_ += std::exchange(separator_, {});
                if (std::exchange(isRaised_, false) && !text_.empty() && IsDigit(text_.back()) &&
                    (IsDigit(c) || c == '-' || text.substr(i).starts_with("−")))
                    text_ += '^';
                text_ += isNoBreak || c == '\0' ? ' ' : c;
            }
        }
    }
    // Without its format, "10⁶" would be 106.
    void SetRaised(bool isRaised) { isRaised_ = isRaised; }
    void AddSpace() {
        if (IsInLine() && separator_.empty()) separator_ = " ";
    }
    void AddTab() {
        holdsBreak_ = false;
        if (separator_ == " ") separator_.clear();
        if (IsInLine()) separator_ += '\t';
    }
    void Break() {
        WriteHeldBreak();
        DropSeparator();
        text_ += "\r\n";
    }
    void EndLine() {
        WriteHeldBreak();
        if (IsInLine()) Break();
    }
    // Like EndLine, but stays on the line at the start of a table cell.
    void StartBlock() {
        if (!separator_.ends_with('\t')) EndLine();
    }
    // Like EndLine, but a table cell that starts next continues the line.
    void EndBlock() {
        if (!IsInLine()) return;
        DropSeparator();
        holdsBreak_ = true;
    }
    std::size_t Size() const { return text_.size(); }
    bool HasBreakAfter(std::size_t position) const { return text_.find('\n', position) != text_.npos; }
    std::string Take() {
        WriteHeldBreak();
        return IsValidUtf8(text_) ? std::move(text_) : CleanUtf8(text_);
    }

private:
    bool IsInLine() const { return !text_.empty() && text_.back() != '\n' && !holdsBreak_; }
    void WriteHeldBreak() {
        if (std::exchange(holdsBreak_, false)) text_ += "\r\n";
    }
    void DropSeparator() {
        // The line above a signature is recognised by its space.
        if (separator_ == " " && (text_ == "--" || text_.ends_with("\n--"))) text_ += ' ';
        separator_.clear();
    }

    std::string text_, separator_;
    bool holdsBreak_ = false;
    bool isRaised_ = false; // until the first character of a raised text
};

class Converter {
public:
    explicit Converter(bool paragraphBreaks) : paragraphBreaks_(paragraphBreaks) {}

    std::string Convert(std::string_view html) {
        MarkupReader reader(html);
        std::string_view text;
        for (Markup markup; reader.Next(text, markup);) {
            // The cautious rules for attributes also keep addresses in the text whole.
            writer_.Write(DecodeAttributeValue(text), preformatted_ > 0);
            if (EqualNoCase(markup.name, "sup")) writer_.SetRaised(markup.kind == Markup::Kind::StartTag);
            const std::optional<Role> role = kRoles.Find(markup.name);
            if (!role) continue;
            if (*role == Separator)
                writer_.AddSpace();
            else if (markup.kind == Markup::Kind::EndTag)
                EndTag(markup.name, *role);
            else if (*role == Hidden)
                reader.TakeRawContent(markup);
            else
                StartTag(markup.name, *role);
        }
        CloseDownTo(0);
        return writer_.Take();
    }

private:
    struct Element {
        std::string_view name;
        Role role;
        std::size_t start; // The size of the text when the element was opened.
    };

    void StartTag(std::string_view name, Role role) {
        if (role == Break) return writer_.Break();
        CloseImplied(role);
        if (role == Cell)
            writer_.AddTab();
        else if (!paragraphBreaks_ && (role == Body || role == Division || role == Paragraph))
            writer_.AddSpace();
        else if (role == Division || role == Paragraph || role == Block)
            writer_.StartBlock();
        else
            writer_.EndLine();
        if (role == Rule) return writer_.Break();
        if (open_.size() >= kMaxDepth) return;
        open_.push_back({name, role, writer_.Size()});
        preformatted_ += role == Preformatted;
    }

    void CloseImplied(Role role) {
        if (!open_.empty() && open_.back().role == Paragraph) CloseDownTo(open_.size() - 1);
        const bool isItem = role == Item || role == Definition;
        if (!isItem && role != Row && role != Cell) return;
        for (std::size_t depth = open_.size(); depth-- > 0;) {
            const Role open = open_[depth].role;
            if (open == role) return CloseDownTo(depth);
            if (open == Table || (isItem && open == List)) return;
        }
    }

    void EndTag(std::string_view name, Role role) {
        if (open_.size() >= kMaxDepth) writer_.AddSpace();
        for (std::size_t depth = open_.size(); depth-- > 0;)
            if (open_[depth].role == role && EqualNoCase(open_[depth].name, name)) return CloseDownTo(depth);
        // A block inside P has closed it already, but the text after the end tag is still a new line.
        if (role == Paragraph) writer_.EndLine();
    }

    void CloseDownTo(std::size_t depth) {
        for (; open_.size() > depth; open_.pop_back()) {
            const Element& element = open_.back();
            preformatted_ -= element.role == Preformatted;
            switch (element.role) {
                case Cell:
                    if (writer_.HasBreakAfter(element.start)) writer_.EndLine();
                    writer_.AddSpace();
                    break;
                case Division:
                case Paragraph:
                    if (writer_.Size() > element.start) writer_.EndBlock();
                    break;
                case Item:
                case Table:
                case Caption:
                case Row:
                    writer_.EndLine();
                    break;
                default:
                    writer_.Break();
            }
        }
    }

    const bool paragraphBreaks_;
    LineWriter writer_;
    std::vector<Element> open_;
    int preformatted_ = 0;
};

std::string_view CharsetOfContentType(std::string_view contentType) {
    if (!EqualNoCase(Trim(CutToken(contentType, ';')), "text/html")) return {};
    while (!contentType.empty()) {
        std::string_view parameter = CutToken(contentType, ';');
        if (EqualNoCase(Trim(CutToken(parameter, '=')), "charset")) return parameter;
    }
    return {};
}

std::string_view CharsetOfMeta(std::string_view attributes) {
    bool isContentType = false;
    std::string_view content;
    while (const auto attribute = TakeAttribute(attributes)) {
        // <meta charset=...>, or a CONTENT attribute without quotes.
        if (EqualNoCase(attribute->name, "charset")) return attribute->value;
        if (EqualNoCase(attribute->name, "content")) content = attribute->value;
        if (EqualNoCase(attribute->name, "http-equiv"))
            isContentType = EqualNoCase(Trim(attribute->value), "content-type");
    }
    return isContentType ? CharsetOfContentType(content) : std::string_view();
}

bool StartsWithWord(std::string_view text, std::string_view word) {
    return StartsWithNoCase(text, word) && text.size() > word.size() &&
           (IsSpace(text[word.size()]) || text[word.size()] == '>');
}

}

std::string HtmlToPlainText(std::string_view html, bool paragraphBreaks) {
    // Some editors write every line as a paragraph with this style.
    if (html.find("padding: 0px 0px 0px 0px;") != std::string_view::npos) paragraphBreaks = false;
    return Converter(paragraphBreaks).Convert(html);
}

std::string GetHtmlCharset(std::string_view rawHtml) {
    MarkupReader reader(rawHtml);
    std::string_view text;
    for (Markup markup; reader.Next(text, markup);) {
        if (markup.kind != Markup::Kind::StartTag || !EqualNoCase(markup.name, "meta")) continue;
        std::string_view name = CharsetOfMeta(markup.attributes);
        name.remove_prefix(std::min(name.find_first_not_of("\"' \t\r\n"), name.size()));
        name = name.substr(0, name.find_first_of("\"';/ \t\r\n"));
        if (!name.empty()) return std::string(name);
    }
    return {};
}

bool IsHtmlDocumentText(std::string_view text) {
    constexpr std::string_view kDoctype = "<!doctype";
    return StartsWithWord(text, "<html") ||
           (StartsWithWord(text, kDoctype) && StartsWithWord(Trim(text.substr(kDoctype.size())), "html"));
}

}
