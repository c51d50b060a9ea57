/*
 * Decides whether a remote picture may be fetched, from a general mode and an ordered list of
 * rules. The constructor loads both from a text file, Check asks the mode and then each rule's
 * Match, and Save writes everything back. Rules are parsed leniently, because older files did not
 * encode semicolons, and lines that cannot be parsed are carried along unchanged. Allowing rules
 * match more narrowly than forbidding ones.
 */
#include "viewer/downloads/PictureRules.h"

#include <algorithm>
#include <span>
#include <utility>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/Pcre.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "core/platform/Clock.h"
#include "net/http/HttpUrl.h"
#include "viewer/downloads/StoredLines.h"
#include "viewer/downloads/TextNames.h"

namespace mailer::viewer {
namespace {

// The stored keywords, in the order of their enums.
constexpr std::string_view kModes[] = {"AllDisable",       "AllEnable",   "DenyUnknown", "DenyDenyed",
                                       "LearnInteractive", "PermiteOnce", "PermiteTime"};
// A keyword's position is its enum value for both reading and writing, so a new entry must take
// the same place in the enum.
constexpr std::string_view kConditions[] = {"Begin", "Substr", "Equal", "RegulExp"};
constexpr std::string_view kSources[] = {"U", "F", "E"};

template <class Enum>
std::optional<Enum> FindKeyword(std::span<const std::string_view> keywords, std::string_view word) {
    const auto found = std::ranges::find(keywords, word);
    return found == keywords.end() ? std::nullopt
                                   : std::optional(static_cast<Enum>(found - keywords.begin()));
}

// Older files have raw ";" in pattern and comment, so the pattern ends at the condition's keyword, and the
// source is read from the end.
std::optional<TImgDlRule> ParseRule(std::string_view line) {
    // Without this the last field would be empty, and the source could not be read from the end.
    if (line.ends_with(';')) line.remove_suffix(1);
    const std::vector<std::string_view> all = Split(line, ';');
    const std::span fields(all);
    // Fields 0 to 3 are flags and the pattern takes at least field 4, so a condition can first
    // stand at 5. In "t;f;f;t;a;b;Substr;;;;U;" it is found at 6, and fields 4 and 5 join to
    // "a;b".
    for (std::size_t at = 5; at < fields.size(); ++at) {
        const auto condition = FindKeyword<TImgDlRule::Condition>(kConditions, fields[at]);
        if (!condition) continue;
        TImgDlRule rule{.condition = *condition,
                        .pattern = DecodeField(Join(fields.subspan(4, at - 4), ";")),
                        .allow = fields[3] == "t",
                        .enabled = fields[0] == "t" && fields[1] != "t"};
        const auto rest = fields.subspan(at + 1);
        if (rest.size() > 0) rule.firstTime = rest[0];
        if (rest.size() > 1) rule.secondTime = rest[1];
        // After the condition come two times, the comment and the source. With five fields left, 5
        // - 3 = 2 of them form the comment, as in "one; two". With three, the source is absent,
        // and the minimum of 1 still takes the comment.
        if (rest.size() > 2)
            rule.comment = DecodeField(Join(rest.subspan(2, std::max<std::size_t>(rest.size() - 3, 1)), ";"));
        // An unknown source is read as Url.
        if (rest.size() > 3)
            rule.source =
                FindKeyword<TImgDlRule::Source>(kSources, rest.back()).value_or(TImgDlRule::Source::Url);
        return rule;
    }
    return std::nullopt;
}

// Writes the layout that ParseRule reads. The second field is "f" since its meaning on reading, a
// rule switched off, is already part of `enabled`. Encoding pattern and comment keeps their
// semicolons from splitting the line.
std::string WriteRule(const TImgDlRule& rule) {
    const std::string fields[] = {rule.enabled ? "t" : "f",
                                  "f",
                                  "f",
                                  rule.allow ? "t" : "f",
                                  EncodeField(rule.pattern),
                                  std::string(kConditions[static_cast<int>(rule.condition)]),
                                  rule.firstTime,
                                  rule.secondTime,
                                  EncodeField(rule.comment),
                                  std::string(kSources[static_cast<int>(rule.source)])};
    return Join(fields, ";") + ";";
}

// Scheme, host and port must be equal; only the path is a prefix. A pattern without a scheme means http.
bool BeginsWith(std::string_view url, const std::string& pattern, bool allows) {
    if (pattern.ends_with("://")) return StartsWithNoCase(url, pattern);
    const bool hasScheme = pattern.find("://") != std::string::npos;
    if (const auto start = net::HttpUrl::Parse(hasScheme ? pattern : "http://" + pattern))
        if (StartsWithNoCase(url, start->ToText())) return true;
    // Forbidding too much is safe, so such rules keep their wider meaning.
    return !allows && (StartsWithNoCase(url, pattern) || StartsWithNoCase(url, "http://" + pattern));
}

// Folder and Email rules ignore the condition and compare the whole text, case included. The
// conditions apply to Url rules, which ignore case.
bool Matches(const TImgDlRule& rule, std::string_view url, const PictureContext& context) {
    if (rule.source == TImgDlRule::Source::Folder) return context.folder == rule.pattern;
    if (rule.source == TImgDlRule::Source::Email) return context.sender == rule.pattern;
    switch (rule.condition) {
        case TImgDlRule::Condition::Begin:
            return BeginsWith(url, rule.pattern, rule.allow);
        case TImgDlRule::Condition::Substring:
            return FindNoCase(url, rule.pattern) != std::string_view::npos;
        case TImgDlRule::Condition::Equal:
            return EqualNoCase(url, rule.pattern);
        case TImgDlRule::Condition::RegExp:
            break;
    }
    // If the search fails, the empty default counts as no match, so a faulty expression neither
    // allows nor denies.
    return !TPcre(rule.pattern, TPcre::Caseless | TPcre::Utf8).Search(url).ValueOr({}).empty();
}

}

// An empty pattern must not reach the comparison, because as a substring it would match every
// address.
PictureDecision TImgDlRule::Match(std::string_view url, const PictureContext& context) const {
    if (!enabled || pattern.empty() || !Matches(*this, url, context)) return PictureDecision::Undecided;
    return allow ? PictureDecision::Allow : PictureDecision::Deny;
}

TImgRulesMngr::TImgRulesMngr(StoredFiles& files, std::filesystem::path path, const platform::Clock& clock)
    : files_(files), path_(std::move(path)), clock_(clock) {
    const Result<std::string> bytes = files_.ReadOrRecover(path_, [](std::string_view) { return true; });
    // Remembered for Save, which then refuses to write, so rules that could not be read are not
    // overwritten.
    if (!bytes) loaded_ = bytes.error();
    const std::vector<std::string> lines = DecodeStoredLines(bytes ? *bytes : "");
    if (lines.empty()) return;
    std::string_view head = lines[0];
    // CutToken consumes the mode, so the next call yields the time. An unknown mode or time leaves
    // the default in place.
    mode = FindKeyword<Mode>(kModes, CutToken(head, ';')).value_or(mode);
    permittedUntil_ = DecodeTime(CutToken(head, ';')).value_or(permittedUntil_);
    if (mode == Mode::PermitUntil && permittedUntil_ <= clock_.NowSeconds()) mode = Mode::DenyUnknown;
    bool hasEmptyRule = false;
    for (const std::string& line : std::span(lines).subspan(1)) {
        std::optional<TImgDlRule> rule = ParseRule(line);
        if (!rule) {
            unreadLines_.push_back(line);
            continue;
        }
        // The exchange yields the old state, so the user is told only if an enabled rule was
        // switched off. Once saved as disabled, it causes no further notice.
        if (rule->pattern.empty()) hasEmptyRule |= std::exchange(rule->enabled, false);
        rules.push_back(std::move(*rule));
    }
    if (hasEmptyRule) TellUser(GetLng(NamedText::EmptyPictureRuleOff));
}

// The order matters: an expired permission first falls back to DenyUnknown, then the modes that
// decide for everything answer, and only then are the rules asked.
PictureDecision TImgRulesMngr::Check(std::string_view url, const PictureContext& context) {
    if (mode == Mode::PermitUntil && permittedUntil_ <= clock_.NowSeconds()) mode = Mode::DenyUnknown;
    if (mode == Mode::AllDisable) return PictureDecision::Deny;
    if (mode == Mode::AllEnable || mode == Mode::PermitOnce || mode == Mode::PermitUntil)
        return PictureDecision::Allow;
    // The first rule that decides wins. If "shop.example" is allowed ahead of a rule that denies
    // "shop.example/ads", the ads are allowed too.
    for (const TImgDlRule& rule : rules)
        if (const PictureDecision decision = rule.Match(url, context); decision != PictureDecision::Undecided)
            return decision;
    // No rule matched. DenyUnknown leaves the choice open, DenyDenied allows, and the remaining
    // mode denies.
    if (mode == Mode::DenyUnknown) return PictureDecision::Undecided;
    return mode == Mode::DenyDenied ? PictureDecision::Allow : PictureDecision::Deny;
}

Status TImgRulesMngr::Save() {
    if (!loaded_) return loaded_;
    // PermitOnce is stored as DenyUnknown so that it does not outlive the session.
    std::vector<std::string> lines{
        std::string(kModes[static_cast<int>(mode == Mode::PermitOnce ? Mode::DenyUnknown : mode)])};
    if (mode == Mode::PermitUntil) lines[0] += ";" + EncodeTime(permittedUntil_);
    for (const TImgDlRule& rule : rules) lines.push_back(WriteRule(rule));
    // Lines that could not be parsed go back as they were, after all the rules.
    lines.insert(lines.end(), unreadLines_.begin(), unreadLines_.end());
    return files_.Replace(path_, EncodeStoredLines(lines));
}

}
