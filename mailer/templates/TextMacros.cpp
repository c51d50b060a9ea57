// The macros that quote, search, compare and transform text.

#include <algorithm>
#include <charconv>
#include <compare>
#include <mutex>

#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Pcre.h"
#include "core/Texts.h"
#include "editctl/calculator/Calculator.h"
#include "message/text/Links.h"
#include "message/text/WordBreaks.h"
#include "message/text/Wrapping.h"
#include "templates/HeaderValues.h"
#include "templates/Macros.h"
#include "templates/TextNames.h"

namespace mailer::templates {
namespace {

std::string_view WithoutFinalBreaks(std::string_view text) {
    return text.substr(0, text.find_last_not_of("\r\n") + 1);
}

// ---- The original's text

// The rule "n" keeps the first n lines and "-n" the last n. With "L" after it, lines with links are kept too.
std::string KeepLines(const std::string& text, std::string_view rule) {
    rule = Trim(rule);
    const bool keepsLinks = EndsWithNoCase(rule, "L");
    rule = Trim(rule.substr(0, rule.size() - keepsLinks));
    const bool fromEnd = rule.starts_with('-');
    const std::size_t count =
        ParseInteger<std::size_t>(rule.substr(fromEnd || rule.starts_with('+'))).value_or(0);
    if (count == 0) return text;
    const std::vector<std::string_view> lines = SplitLines(WithoutFinalBreaks(text));
    if (count >= lines.size()) return text;
    std::string kept;
    for (std::size_t i = 0; i < lines.size(); ++i)
        if ((fromEnd ? i >= lines.size() - count : i < count) || (keepsLinks && !FindLinks(lines[i]).empty()))
            kept.append(lines[i]).append("\r\n");
    return kept;
}

std::string ClipboardText(Processor& p) {
    return p.Help().getClipboard ? WithCrLf(p.OnMainThread(p.Help().getClipboard)) : "";
}

// ---- Regular expressions

std::string WithoutCr(std::string text) {
    std::erase(text, '\r');
    return text;
}

std::string_view ViewOf(const std::shared_ptr<const std::string>& text) {
    return text ? *text : std::string_view();
}

// The pattern is not logged, because it may hold text of a message.
void LogOncePerPattern(std::string_view pattern) {
    constexpr std::size_t kMaxLogged = 100;
    static std::mutex mutex; // guards `logged`
    static std::set<std::size_t> logged;
    std::unique_lock lock(mutex);
    if (logged.size() >= kMaxLogged || !logged.insert(std::hash<std::string_view>()(pattern)).second) return;
    lock.unlock();
    LogError("Templates", "A regular expression exceeded its limits and counts as no match");
}

std::string Match(Processor& p, std::string_view pattern, std::string_view text, std::size_t group) {
    constexpr unsigned kOptions = TPcre::Utf8 | TPcre::MultiLine | TPcre::DotAll | TPcre::Caseless;
    const auto groups = TPcre(WithoutCr(std::string(pattern)), kOptions).Search(text);
    if (groups) return group < groups->size() ? WithCrLf((*groups)[group]) : "";
    if (groups.error().kind != ErrorKind::TimedOut)
        return Problem(p, FormatText(NamedText::TemplatePatternError, groups.error().text));
    LogOncePerPattern(pattern);
    return {};
}

std::string MatchOriginal(Processor& p, Params& a) {
    return Match(p, a.Get(0), WithoutCr(p.GetOriginalText()), 0);
}

// ---- Conditions

struct Comparison {
    bool less = false, equal = false, greater = false;
};
constexpr Comparison kEqual{.equal = true}, kUnequal{.less = true, .greater = true};
constexpr Comparison kLess{.less = true}, kNotLess{.equal = true, .greater = true};
constexpr Comparison kGreater{.greater = true}, kNotGreater{.less = true, .equal = true};

// clang-format off
constexpr auto kOperators = MakeNameTable<Comparison>({
    {"=", kEqual}, {"==", kEqual},
    {"!", kUnequal}, {"!!", kUnequal}, {"!=", kUnequal}, {"=!", kUnequal}, {"<>", kUnequal}, {"><", kUnequal},
    {"<", kLess}, {"<<", kLess},
    {">", kGreater}, {">>", kGreater},
    {"<=", kNotGreater}, {"=<", kNotGreater}, {"!>", kNotGreater}, {">!", kNotGreater},
    {">=", kNotLess}, {"=>", kNotLess}, {"!<", kNotLess}, {"<!", kNotLess},
});
// clang-format on

bool IsOperator(std::string_view text) {
    if (text.empty() || text.size() > 2) return false;
    return text.find_first_not_of(" !<=>") == text.npos ||
           (text.size() == 2 && (text[0] == ' ') != (text[1] == ' '));
}

double NumberOf(std::string_view text) {
    text = Trim(text);
    double number = 0;
    std::from_chars(text.data() + text.starts_with('+'), text.data() + text.size(), number);
    return number == number ? number : 0; // "nan" is no number either
}

TemplateText Choose(std::string_view name, Params& params) {
    // Only the template decides between the two forms, never the value of a macro.
    const std::string_view operation = params.GetConstant(1).value_or("");
    const bool hasOperator = IsOperator(operation);
    const std::string& left = params.Get(0);
    const std::string right = hasOperator ? params.Get(2) : "";
    const std::partial_ordering order = name == "IFN"      ? NumberOf(left) <=> NumberOf(right)
                                        : name == "IFCASE" ? left <=> right
                                                           : FoldCase(left) <=> FoldCase(right);
    const Comparison accepts = hasOperator ? kOperators.FindOr(Trim(operation), {}) : kUnequal;
    const bool isTrue = order < 0 ? accepts.less : order > 0 ? accepts.greater : accepts.equal;
    return params.GetPieces((hasOperator ? 3u : 1u) + (isTrue ? 0u : 1u));
}

// ---- Text functions

std::string Wrapped(Processor& p, Params& a) {
    const std::int64_t width = a.Count() > 1 ? a.GetNumber(0).value_or(0) : 0;
    const std::size_t column = width > 0 ? static_cast<std::size_t>(width) : GetTextSettings().wrapColumn;
    return std::string(WithoutFinalBreaks(WrapText(a.Get(a.Count() > 1 ? 1 : 0), column, p.state.justify)));
}

std::string NewLines(Processor&, Params& a) {
    constexpr std::int64_t kMaxLines = 10'000;
    std::string lines;
    for (auto count = a.Count() ? std::min(a.GetNumber(0).value_or(0), kMaxLines) : 1; count > 0; --count)
        lines += "\r\n";
    return lines;
}

constexpr std::int64_t kMaxRandom = 0x7FFF'FFFF;

std::string RandomNumber(Processor&, Params& a) {
    const std::int64_t limit = a.GetNumber(0).value_or(0);
    const std::uint32_t number = RandomBelow(
        static_cast<std::uint64_t>(limit == 0 ? kMaxRandom : std::clamp<std::int64_t>(limit, 1, kMaxRandom)));
    return a.Count() == 0 || EqualNoCase(a.Get(1), "H") ? FormatPattern("%8.8x", {number})
                                                        : std::to_string(number);
}

std::string TrackingNumber(Processor& p, Params&) {
    if (p.state.trackingNumber.empty())
        p.state.trackingNumber = FormatPattern("%8.8x", {RandomBelow(std::uint64_t{1} << 32)});
    return p.state.trackingNumber;
}

std::string ValidFileCharacters(Processor&, Params& a) {
    const std::string& given = a.Get(1);
    const std::string fill = given.empty() ? "_" : given.substr(0, NextGrapheme(given, 0));
    std::string name = ReplaceInvalidFileCharacters(a.Get(0), fill);
    if (name.ends_with('.')) name.replace(name.size() - 1, 1, fill);
    // CleanFileName knows the names of devices.
    return !name.starts_with('#') && CleanFileName(name) == '#' + name ? '#' + name : name;
}

constexpr auto kFunctions = MakeNameTable<Macro>({
    {"UPPER", [](Processor&, Params& a) { return UpperCase(a.Get(0)); }},
    {"LOWER", [](Processor&, Params& a) { return LowerCase(a.Get(0)); }},
    {"CAPITAL", [](Processor&, Params& a) { return CapitalizeWords(a.Get(0)); }},
    {"CAPITALFIRST",
     [](Processor&, Params& a) {
         const std::size_t first = SkipCodePoints(a.Get(0), 0, 1);
         return UpperCase(a.Get(0).substr(0, first)) + a.Get(0).substr(first);
     }},
    {"NEWLINE", NewLines},
    {"WRAPPED", Wrapped},
    {"CALC", [](Processor&, Params& a) { return editctl::EvaluateExpression(a.Get(0)); }},
    {"RANDOMNUMBER", RandomNumber},
    {"TRACKINGNUMBER", TrackingNumber},
    {"VALIDFILECHARS", ValidFileCharacters},
    {"LNG",
     [](Processor&, Params& a) {
         const std::string text = FindNamedText(a.Get(0)).value_or("");
         return text.empty() ? FormatText(NamedText::TextNotInLanguagePack, a.Get(0)) : text;
     }},
    {"LANGRESOURCESTRING",
     [](Processor&, Params& a) {
         const std::string_view name = Trim(a.Get(0));
         return EqualNoCase(name, "DLALLRIGHTSRESERVED") ? GetLng(Text::AllRightsReserved)
                                                         : FindNamedText(name).value_or("");
     }},
});

constexpr auto kReaders = MakeNameTable<Macro>({
    {"TEXT",
     [](Processor& p, Params& a) {
         const std::string source = p.state.rawRichText ? p.GetOriginalHtml() : "";
         return source.empty() ? KeepLines(p.GetOriginalText(), a.Get(0)) : source;
     }},
    {"FULLTEXT",
     [](Processor& p, Params& a) {
         return KeepLines(p.state.fullText ? *p.state.fullText : p.GetOriginalText(), a.Get(0));
     }},
    {"TEXTSIZE", [](Processor& p, Params&) { return std::to_string(CountCodePoints(p.GetOriginalText())); }},
    {"QUOTES",
     [](Processor& p, Params& a) { return p.QuoteText(a.Count() ? a.Get(0) : p.GetOriginalText()); }},
    {"QUOTESTEXT",
     [](Processor& p, Params& a) { return p.QuoteText(a.Count() ? a.Get(0) : p.GetOriginalText()); }},
    {"QUOTED", [](Processor& p, Params& a) { return p.QuoteText(a.Get(0)); }},
    {"CLIPBOARD", [](Processor& p, Params&) { return ClipboardText(p); }},
    {"QUOTECLIPBOARD", [](Processor& p, Params&) { return p.QuoteText(ClipboardText(p)); }},
    {"REGEXPMATCH",
     [](Processor& p, Params& a) {
         const std::string text = WithoutCr(a.Get(0));
         return Match(p, ViewOf(p.state.pattern), text, 0);
     }},
    {"SUBPATT",
     [](Processor& p, Params& a) {
         const std::int64_t group = a.GetNumber(0).value_or(-1);
         return group < 0 ? ""
                          : Match(p, ViewOf(p.state.pattern), ViewOf(p.state.patternSubject),
                                  static_cast<std::size_t>(group));
     }},
    {"REGEXPTEXT", MatchOriginal},
    {"REGEXPQUOTES", [](Processor& p, Params& a) { return p.QuoteText(MatchOriginal(p, a)); }},
});

constexpr auto kSetters = MakeNameTable<Setter>({
    {"REM", [](Processor&, Params&) {}},
    {"SETPATTREGEXP",
     [](Processor& p, Params& a) { p.state.pattern = std::make_shared<std::string>(a.Get(0)); }},
    {"REGEXPBLINDMATCH",
     [](Processor& p, Params& a) {
         p.state.patternSubject = std::make_shared<std::string>(WithoutCr(a.Get(0)));
     }},
    {"SETCLIPBOARD",
     [](Processor& p, Params& a) {
         if (!p.MayHaveEffect("SETCLIPBOARD") || !p.Help().setClipboard) return;
         p.OnMainThread([set = p.Help().setClipboard, text = a.Get(0)] {
             set(text);
             return true;
         });
     }},
});

}

std::optional<TemplateText> ExpandTextMacro(Processor& processor, std::string_view name, Params& params) {
    if (name == "IF" || name == "IFN" || name == "IFCASE") return Choose(name, params);
    if (const auto function = kFunctions.Find(name)) return OwnText((*function)(processor, params), params);
    if (const auto read = kReaders.Find(name)) return OutsideText((*read)(processor, params));
    const std::optional<Setter> set = kSetters.Find(name);
    if (!set) return std::nullopt;
    (*set)(processor, params);
    return TemplateText();
}

}
