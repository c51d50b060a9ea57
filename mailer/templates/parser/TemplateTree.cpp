#include "templates/parser/TemplateTree.h"

#include <algorithm>
#include <optional>

#include "core/Ascii.h"
#include "html/parser/Entities.h"
#include "html/text/HtmlFragments.h"

namespace mailer::templates {
namespace {

using Kind = TemplateNode::Kind;
constexpr std::size_t kNone = std::string_view::npos;

constexpr std::string_view kQuotes = "!\"#$&'*+-./<@[\\^_`{|~";
constexpr std::string_view kValueEnds = "\n\r !%),:<=>";
constexpr std::string_view kOperatorCharacters = "!<=>";

bool IsNameCharacter(char c) { return IsAsciiLetter(c) || IsDigit(c) || c == '_'; }
bool IsOneOf(char c, std::string_view set) { return set.find(c) != kNone; }
bool IsCondition(std::string_view name) { return name == "IF" || name == "IFN" || name == "IFCASE"; }

// Returns the size of a parameter such as "-3" or "-3L" at the start; 0 if there is none. Otherwise its sign
// would open a quoted text, which might reach to the end of the template.
std::size_t SignedNumberSize(std::string_view text) {
    if (!text.starts_with('-') && !text.starts_with('+')) return 0;
    std::size_t end = std::min(text.find_first_not_of("0123456789", 1), text.size());
    if (end == 1) return 0;
    if (end < text.size() && ToLowerAscii(text[end]) == 'l') ++end;
    return end == text.size() || IsOneOf(text[end], ",)\r\n") ? end : 0;
}

// Returns the size of an encoded character such as "C3%AB" after a percent sign; 0 if there is none.
std::size_t EncodedCharacterSize(std::string_view text) {
    const auto byteAt = [&](std::size_t index) {
        return index + 2 <= text.size() && (index == 0 || text[index - 1] == '%')
                   ? ParseInteger<unsigned>(text.substr(index, 2), 16).value_or(0)
                   : 0;
    };
    const unsigned first = byteAt(0);
    const std::size_t bytes = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC2 ? 2 : 0;
    for (std::size_t i = 1; i < bytes; ++i)
        if (const unsigned next = byteAt(3 * i); next < 0x80 || next > 0xBF) return 0;
    return bytes == 0 ? 0 : 3 * bytes - 1;
}

// Joins the lines that end in "%-". The mark stays where a macro's name would run into the next word.
std::string JoinContinuedLines(std::string_view text) {
    enum class After { Text, Percent, MacroName } after = After::Text;
    std::string joined;
    while (!text.empty()) {
        if (text.starts_with("%%")) {
            joined += "%%";
            text.remove_prefix(2);
            after = After::Text;
        } else if (text.starts_with("%-\r\n")) {
            text.remove_prefix(4);
            if (after != After::MacroName || (!text.empty() && !IsNameCharacter(text[0]))) continue;
            joined += "%-";
            after = After::Text;
        } else {
            const bool continuesName = after != After::Text && IsNameCharacter(text[0]);
            after = text[0] == '%' ? After::Percent : continuesName ? After::MacroName : After::Text;
            joined += text[0];
            text.remove_prefix(1);
        }
    }
    return joined;
}

// Returns whether a line of an HTML document ends here, perhaps after the end tags of fonts.
bool IsEndOfHtmlLine(std::string_view text) {
    constexpr std::size_t kMostTags = 10, kLongestTag = 20;
    for (std::size_t i = 0; i < kMostTags; ++i) {
        const std::string_view tag = text.substr(0, text.substr(0, kLongestTag).find('>'));
        for (const char* end : {"<br", "<br/", "<br /", "</p", "</div"})
            if (EqualNoCase(tag, end)) return true;
        if (!tag.starts_with("</") || tag.size() == text.size()) return false;
        text.remove_prefix(tag.size() + 1);
    }
    return false;
}

// An HTML editor may put tags anywhere, also into a parameter. Only those in literal blocks are meant.
std::string WithoutTags(std::string_view text) {
    return html::MapOutsideMarkers(text, html::StripTags, true);
}

// Parses one text. The parameters of its macros are delimited first, then each gets a parser of its own.
class Parser {
public:
    Parser(std::string_view text, bool isHtml, std::size_t depth)
        : rest_(text), isHtml_(isHtml), depth_(depth) {}

    TemplateNodes Parse() {
        while (!rest_.empty()) {
            const std::string_view text = Take(rest_.find('%'));
            AddText(Decode(text));
            if (Skip("%")) ParseAfterPercent();
        }
        return std::move(nodes_);
    }

private:
    struct Value {
        std::string raw;
        bool isVerbatim = false; // an operator or a single "%", which is not parsed again
    };

    std::string_view Take(std::size_t count) {
        const std::string_view taken = rest_.substr(0, count);
        rest_.remove_prefix(taken.size());
        return taken;
    }
    bool Skip(std::string_view text) { return rest_.starts_with(text) && !Take(text.size()).empty(); }
    bool NextIsOneOf(std::string_view set, std::size_t offset = 0) const {
        return offset < rest_.size() && IsOneOf(rest_[offset], set);
    }
    bool SkipContinuation() { return Skip("%+\r\n") || Skip("%-\r\n"); }
    // After a macro, these only separate it from the text that follows.
    bool SkipSeparator() {
        const bool isSeparator = rest_.starts_with("%-") || rest_.starts_with("%+");
        return isSeparator && !rest_.substr(2).starts_with("\r\n") && !Take(2).empty();
    }
    void SkipSpace() {
        do Take(rest_.find_first_not_of(" \t\r\n"));
        while (SkipContinuation());
    }
    std::string_view TakeName() {
        return Take(
            static_cast<std::size_t>(std::ranges::find_if_not(rest_, IsNameCharacter) - rest_.begin()));
    }

    std::string Decode(std::string_view text) const {
        return isHtml_ && depth_ > 0 ? html::DecodeEntities(text) : std::string(text);
    }

    void AddText(std::string_view text) {
        if (text.empty()) return;
        if (nodes_.empty() || nodes_.back().kind != Kind::Text) nodes_.emplace_back();
        nodes_.back().text += text;
    }

    // Whether the text before the current place is the start of a link.
    bool IsInLink() const {
        if (nodes_.empty() || nodes_.back().kind != Kind::Text) return false;
        constexpr std::size_t kLongestLink = 4096;
        std::string_view text = nodes_.back().text;
        text.remove_prefix(text.size() - std::min(text.size(), kLongestLink));
        return text.substr(text.find_last_of(" \t\r\n\"'<>") + 1).find("://") != kNone;
    }

    // A percent sign that starts nothing is text, as in "20% off". In a link, "%CC%81" is a character and no
    // macro.
    void ParseAfterPercent() {
        if (const std::size_t size = EncodedCharacterSize(rest_); size > 0 && IsInLink())
            return AddText('%' + std::string(Take(size)));
        const std::size_t close = rest_.starts_with('!') ? rest_.find("%!", 1) : kNone;
        if (close != kNone)
            nodes_.push_back({Kind::Literal, std::string(Take(close + 2).substr(1, close - 1)), {}});
        else if (Skip("%"))
            AddText("%");
        else if (!rest_.empty() && IsNameCharacter(rest_[0]) && !IsDigit(rest_[0]))
            ParseMacro();
        else if (isHtml_ && NextIsOneOf("+-") && IsEndOfHtmlLine(rest_.substr(1)))
            Take(1);
        else if (!Skip("+\r\n") && !Skip("-\r\n"))
            AddText("%");
    }

    void ParseMacro() {
        const std::string_view call = rest_;
        TemplateNode node{Kind::Macro, ToUpperAscii(TakeName()), {}};
        isTooDeep_ = depth_ >= TemplateTree::kMaxNesting;
        std::vector<Value> values;
        if (SkipContinuation() || !SkipSeparator()) {
            values = ReadParameters(node.text);
            SkipSeparator();
        }

        if (isTooDeep_) {
            nodes_.push_back({Kind::TooDeep, {}, {}});
            return;
        }
        for (Value& value : values) {
            TemplateNodes nodes;
            if (value.isVerbatim)
                nodes.push_back({Kind::Text, value.raw, {}});
            else
                nodes = Parser(isHtml_ ? WithoutTags(value.raw) : value.raw, isHtml_, depth_ + 1).Parse();
            node.parameters.push_back({std::move(value.raw), std::move(nodes)});
        }
        node.source = '%' + Decode(call.substr(0, call.size() - rest_.size()));
        nodes_.push_back(std::move(node));
    }

    std::vector<Value> ReadParameters(std::string_view name) {
        if (Skip("(")) return ReadList(depth_);
        if (IsCondition(name) && Skip(":")) return ReadCondition(depth_);
        return Skip("=") ? std::vector{ReadValue(depth_)} : std::vector<Value>();
    }

    void ReadOperand(std::vector<Value>& values, std::size_t depth, bool isInCondition) {
        values.push_back(ReadValue(depth, isInCondition));
        if (std::optional<std::string> comparison = ReadOperator()) {
            values.push_back({std::move(*comparison), true});
            values.push_back(ReadValue(depth, isInCondition));
        }
    }

    std::vector<Value> ReadList(std::size_t depth) {
        std::vector<Value> values;
        for (;;) {
            ReadOperand(values, depth, false);
            const std::string_view beforeSpace = rest_;
            SkipSpace();
            if (Skip(",")) continue;
            if (!Skip(")")) rest_ = beforeSpace;
            return values;
        }
    }

    // Reads `value operator value : then : else`. What follows the last value is text again, even if it looks
    // like an operator. After the first colon, "=" compares nothing and belongs to the macro before it.
    std::vector<Value> ReadCondition(std::size_t depth) {
        std::vector<Value> values;
        ReadOperand(values, depth, true);
        for (int branch = 0; branch < 2; ++branch) {
            const std::string_view beforeSpace = rest_;
            SkipSpace();
            if (!Skip(":")) {
                rest_ = beforeSpace;
                break;
            }
            values.push_back(ReadValue(depth));
        }
        return values;
    }

    std::optional<std::string> ReadOperator() {
        constexpr std::size_t kMaxEncodedOperator = 10;
        if (rest_.starts_with('&')) {
            const std::string_view start = rest_.substr(0, kMaxEncodedOperator);
            const std::size_t quote = start.find_first_of("\"'");
            const std::string_view encoded = start.substr(0, quote == kNone ? start.rfind(';') + 1 : quote);
            std::string decoded = html::DecodeEntities(encoded);
            if (decoded.empty() || decoded.find_first_not_of(kOperatorCharacters) != kNone)
                return std::nullopt;
            Take(encoded.size());
            return decoded;
        }
        if (!NextIsOneOf(kOperatorCharacters)) return std::nullopt;
        return std::string(Take(NextIsOneOf(kOperatorCharacters, 1) ? 2 : 1));
    }

    Value ReadValue(std::size_t depth, bool isInCondition = false) {
        SkipSpace();
        if (const std::size_t size = SignedNumberSize(rest_)) return {std::string(Take(size))};
        if (NextIsOneOf(kQuotes)) return {ReadQuoted()};
        if (Skip("%%")) return {"%", true};
        if (rest_.starts_with('%')) return {ReadReference(depth + 1, isInCondition)};
        return {std::string(Take(rest_.find_first_of(kValueEnds)))};
    }

    std::string ReadQuoted() {
        const char open = Take(1)[0];
        const char close = open == '<' ? '>' : open == '[' ? ']' : open == '{' ? '}' : open;
        const bool skipsTags = isHtml_ && open == '"';
        enum class In { Text, Tag, Attribute } in = In::Text;
        std::string value;
        while (!rest_.empty()) {
            const char c = Take(1)[0];
            if (in == In::Text && c == close && !Skip({&close, 1})) break;
            if (in == In::Text && c == '<' && skipsTags)
                in = In::Tag;
            else if (in != In::Text && c == '"')
                in = in == In::Tag ? In::Attribute : In::Tag;
            else if (in == In::Tag && c == '>')
                in = In::Text;
            value += c;
        }
        return value;
    }

    // Returns the text of a macro call that is used as a value. In what a condition compares, "=" belongs to
    // the condition and not to the macro.
    std::string ReadReference(std::size_t depth, bool isInCondition) {
        const std::string_view start = rest_;
        Skip("%");
        const std::string name = ToUpperAscii(TakeName());
        if (depth >= TemplateTree::kMaxNesting)
            isTooDeep_ = true;
        else if (Skip("("))
            ReadList(depth);
        else if (IsCondition(name) && Skip(":"))
            ReadCondition(depth);
        else if (!isInCondition && !NextIsOneOf(kOperatorCharacters, 1) && Skip("="))
            ReadValue(depth);
        return std::string(start.substr(0, start.size() - rest_.size()));
    }

    std::string_view rest_;
    const bool isHtml_;
    const std::size_t depth_;
    bool isTooDeep_ = false; // applies to the macro call that is being read
    TemplateNodes nodes_;
};

}

std::string WithCrLf(std::string_view text) {
    std::string result;
    result.reserve(text.size() + text.size() / 16);
    for (const std::string_view line : SplitLines(text)) result.append(line).append("\r\n");
    if (!text.empty() && !text.ends_with('\n') && !text.ends_with('\r')) result.resize(result.size() - 2);
    return result;
}

TemplateTree ParseTemplate(std::string_view text, bool isHtml) {
    return {Parser(JoinContinuedLines(WithCrLf(text)), isHtml, 0).Parse(), isHtml};
}

}
