#include "viewer/text/RtfReader.h"

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "html/parser/Colors.h"
#include "html/parser/Entities.h"
#include "message/charsets/Charset.h"

namespace mailer::viewer {
namespace {

constexpr std::size_t kMaxDepth = 100, kMaxTableEntries = 1000, kMaxOutput = 64 * 1024 * 1024;

constexpr std::string_view kSkipped[] = {"stylesheet", "info",    "pict",    "object",   "header",  "footer",
                                         "headerl",    "headerr", "headerf", "footerl",  "footerr", "footerf",
                                         "footnote",   "fldinst", "revtbl",  "listtable"};

constexpr std::pair<std::string_view, std::string_view> kSymbols[] = {
    {"par", "<BR>"},         {"line", "<BR>"},        {"row", "<BR>"},       {"page", "<BR>"},
    {"sect", "<BR>"},        {"tab", "\u2003\u2003"}, {"cell", "\u2003"},    {"emdash", "\u2014"},
    {"endash", "\u2013"},    {"bullet", "\u2022"},    {"lquote", "\u2018"},  {"rquote", "\u2019"},
    {"ldblquote", "\u201C"}, {"rdblquote", "\u201D"}, {"enspace", "\u2002"}, {"emspace", "\u2003"}};

constexpr std::string_view kUnderlines[] = {"ul",   "uld",  "uldash", "uldashd", "uldashdd",
                                            "uldb", "ulth", "ulw",    "ulwave"};

constexpr std::pair<std::string_view, std::string_view> kAlignments[] = {
    {"pard", "left"}, {"ql", "left"}, {"qc", "center"}, {"qr", "right"}, {"qj", "justify"}};

constexpr std::pair<std::string_view, int> kDocumentCodePages[] = {{"mac", 10000}, {"pc", 437}, {"pca", 850}};

// The code pages of \fcharset values.
constexpr std::pair<int, int> kFontCodePages[] = {
    {0, 1252},   {77, 10000}, {128, 932},  {129, 949},  {134, 936},  {136, 950}, {161, 1253}, {162, 1254},
    {163, 1258}, {177, 1255}, {178, 1256}, {186, 1257}, {204, 1251}, {222, 874}, {238, 1250}};

struct Style {
    bool bold = false, italic = false, underlined = false, struckOut = false;
    bool raised = false, lowered = false;
    int halfPoints = 0, color = 0, background = 0;
    bool operator==(const Style&) const = default;
};

struct Group {
    enum class Kind { Text, Skipped, Fonts, Colors } kind = Kind::Text;
    Style style;
    std::string_view alignment = "left";
    bool isHidden = false;
    int font = 0;
    int fallbackLength = 1; // the characters after \u that repeat it for older readers
};

class Reader {
public:
    explicit Reader(std::string_view input) : input_(input) {}

    std::string Read() {
        while (!input_.empty() && page_.size() < kMaxOutput) {
            const char c = Take();
            if (c == '\\')
                ReadControl();
            else if (c == '{' || c == '}')
                ChangeGroup(c == '{');
            else if (c != '\r' && c != '\n' && c != '\0')
                AddByte(c);
        }
        Flush();
        return page_ + "</SPAN></DIV></BODY></HTML>";
    }

private:
    char Take() {
        const char c = input_.front();
        input_.remove_prefix(1);
        return c;
    }
    std::string_view TakeWhile(bool (*fits)(char)) {
        const std::string_view run =
            input_.substr(0, std::ranges::find_if_not(input_, fits) - input_.begin());
        input_.remove_prefix(run.size());
        return run;
    }
    bool TakeIf(char c) { return input_.starts_with(c) && Take(); }

    void ChangeGroup(bool opens) {
        Flush();
        toSkip_ = 0;
        if (opens && outer_.size() < kMaxDepth) {
            outer_.push_back(group_);
        } else if (opens) {
            ++excessDepth_;
        } else if (excessDepth_ > 0) {
            --excessDepth_;
        } else if (!outer_.empty()) {
            group_ = outer_.back();
            outer_.pop_back();
        }
    }

    void AddByte(char c) {
        if (toSkip_ > 0)
            --toSkip_;
        else if (group_.kind == Group::Kind::Text)
            bytes_ += c;
        else if (group_.kind == Group::Kind::Colors && c == ';' && colors_.size() < kMaxTableEntries)
            colors_.push_back(html::ColorToHtmlHex(html::MakeColor(rgb_[0], rgb_[1], rgb_[2])));
    }

    void ReadControl() {
        if (input_.empty()) return;
        const std::string_view word = TakeWhile(IsAsciiLetter);
        if (word.empty()) return ReadSymbol(Take());
        const bool isNegative = TakeIf('-');
        std::optional<int> value = ParseInteger<int>(TakeWhile(IsDigit));
        if (value && isNegative) value = -*value;
        TakeIf(' ');
        Flush();
        // A control word counts as one character of a fallback.
        if (toSkip_ > 0 && word != "u" && word != "bin")
            --toSkip_;
        else
            Apply(word, value.value_or(1));
    }

    void ReadSymbol(char symbol) {
        if (symbol == '\'') {
            if (const auto byte = ParseInteger<unsigned char>(input_.substr(0, 2), 16))
                AddByte(static_cast<char>(*byte));
            input_.remove_prefix(std::min<std::size_t>(2, input_.size()));
        } else if (symbol == '\\' || symbol == '{' || symbol == '}') {
            AddByte(symbol);
        } else if (toSkip_ > 0) {
            --toSkip_;
        } else {
            Flush();
            if (symbol == '*') group_.kind = Group::Kind::Skipped;
            if (symbol == '~') Write("&nbsp;");
            if (symbol == '_') Write("-");
            if (symbol == '\r' || symbol == '\n') Write("<BR>");
        }
    }

    void Apply(std::string_view word, int value) {
        if (word == "bin")
            return input_.remove_prefix(std::min<std::size_t>(std::max(value, 0), input_.size()));
        if (group_.kind == Group::Kind::Skipped) return;
        if (word == "u") return AddUnit(static_cast<char16_t>(value));
        for (const auto& [name, markup] : kSymbols)
            if (word == name) return Write(markup);
        Style& style = group_.style;
        if (std::ranges::count(kSkipped, word)) group_.kind = Group::Kind::Skipped;
        if (word == "fonttbl") group_.kind = Group::Kind::Fonts;
        if (word == "colortbl") group_.kind = Group::Kind::Colors;
        if (word == "ansicpg") codePage_ = value;
        if (word == "uc") group_.fallbackLength = std::clamp(value, 0, 8);
        for (const auto& [name, codePage] : kDocumentCodePages)
            if (word == name) codePage_ = codePage;
        for (const auto& [name, alignment] : kAlignments)
            if (word == name) group_.alignment = alignment;
        if (word == "deff") defaultFont_ = value;
        if (word == "f" || word == "deff") group_.font = value;
        if (word == "b") style.bold = value;
        if (word == "i") style.italic = value;
        if (std::ranges::count(kUnderlines, word)) style.underlined = value;
        if (word == "ulnone") style.underlined = false;
        if (word == "strike" || word == "striked") style.struckOut = value;
        if (word == "super" || word == "sub" || word == "nosupersub")
            style.raised = word == "super" && value, style.lowered = word == "sub" && value;
        if (word == "v" || word == "deleted") group_.isHidden = value;
        if (word == "highlight" || word == "cb" || word == "chcbpat") style.background = value;
        if (word == "fs") style.halfPoints = std::clamp(value, 8, 200);
        if (word == "cf") style.color = value;
        if (word == "plain") style = {}, group_.isHidden = false, group_.font = defaultFont_;
        if (word == "red" || word == "green" || word == "blue")
            rgb_[word == "red" ? 0 : word == "green" ? 1 : 2] = static_cast<std::uint8_t>(value);
        if (word == "fcharset" && fontCodePages_.size() < kMaxTableEntries)
            for (const auto& [charset, codePage] : kFontCodePages)
                if (charset == value) fontCodePages_[group_.font] = codePage;
    }

    void AddUnit(char16_t unit) {
        toSkip_ = group_.fallbackLength;
        units_ += unit;
        if (unit < 0xD800 || unit > 0xDBFF) WriteText(Utf8Of(std::exchange(units_, {})));
    }

    void Flush() {
        if (bytes_.empty()) return;
        const auto font = fontCodePages_.find(group_.font);
        const Charset* charset =
            FindCharsetByCodePage(font == fontCodePages_.end() ? codePage_ : font->second);
        WriteText((charset ? *charset : DefaultCharset()).Decode(std::exchange(bytes_, {})));
    }

    void WriteText(std::string_view text) { Write(html::HtmlEscape(text, page_.ends_with(' '))); }

    void Write(std::string_view markup) {
        if (group_.kind != Group::Kind::Text || group_.isHidden) return;
        const bool realigns = group_.alignment != writtenAlignment_ && isLineEmpty_;
        if (const Style& style = group_.style; style != written_ || realigns) {
            written_ = style;
            page_ += "</SPAN>";
            if (realigns) {
                writtenAlignment_ = group_.alignment;
                page_.append("</DIV><DIV align=").append(writtenAlignment_).append(">");
            }
            page_ += "<SPAN style=\"";
            if (style.bold) page_ += "font-weight:bold;";
            if (style.italic) page_ += "font-style:italic;";
            if (style.underlined || style.struckOut)
                page_.append("text-decoration:")
                    .append(style.underlined ? " underline" : "")
                    .append(style.struckOut ? " line-through;" : ";");
            if (style.raised || style.lowered)
                page_ += style.raised ? "vertical-align:super;" : "vertical-align:sub;";
            if (style.halfPoints) page_ += "font-size:" + std::to_string(style.halfPoints / 2) + "pt;";
            if (style.color > 0 && style.color < std::ssize(colors_))
                page_ += "color:" + colors_[style.color] + ";";
            if (style.background > 0 && style.background < std::ssize(colors_))
                page_ += "background-color:" + colors_[style.background] + ";";
            page_ += "\">";
        }
        page_ += markup;
        isLineEmpty_ = markup == "<BR>";
    }

    std::string_view input_;
    std::string page_ = "<HTML><BODY><DIV><SPAN>";
    std::string bytes_;    // not decoded yet
    std::u16string units_; // the first half of a surrogate pair
    Group group_;
    std::vector<Group> outer_;
    std::size_t excessDepth_ = 0;
    Style written_;
    std::string_view writtenAlignment_ = "left";
    bool isLineEmpty_ = true;
    int codePage_ = 1252, defaultFont_ = 0, toSkip_ = 0;
    std::map<int, int> fontCodePages_;
    std::vector<std::string> colors_;
    std::uint8_t rgb_[3] = {};
};

}

std::string RtfToHtml(std::string_view rawRtf) { return Reader(rawRtf).Read(); }

}
