/*
 * Splits style sheets into rules and finds those that match an element. AddRules cuts a sheet into
 * selectors and blocks, and AddRule files each usable selector in an index under one key.
 * CollectRules looks up the keys of an element, runs the full match on the candidates only, and
 * passes on the declarations of the rules that hold. Rules refer to stored texts and blocks by
 * address, so these are kept in deques, which do not move their items as they grow.
 */
#include "html/css/StyleSheet.h"

#include <algorithm>
#include <utility>

#include "core/Ascii.h"

namespace mailer::html {

namespace {

constexpr std::size_t kNotFound = std::string_view::npos;

// `css` starts after an opening brace. Removes the block with its closing brace and returns its content.
std::string_view TakeBlock(std::string_view& css) {
    // `end` is always just past the last brace seen. For "a{b}c} d" the depth goes 1, 2, 1, 0, the
    // block is "a{b}c" and " d" remains. A block that is never closed takes the rest of the sheet.
    std::size_t end = 0;
    for (std::size_t depth = 1; depth > 0; ++end) {
        const std::size_t brace = FindUnquoted(css.substr(end), "{}");
        if (brace == kNotFound) return std::exchange(css, {});
        end += brace;
        depth = css[end] == '{' ? depth + 1 : depth - 1;
    }
    const std::string_view block = css.substr(0, end - 1);
    css.remove_prefix(end);
    return block;
}

// Sheets are often wrapped in an HTML comment or a CDATA section.
void SkipSeparators(std::string_view& css) {
    constexpr std::string_view kSeparators[] = {"<!--", "-->", "<![CDATA[", "]]>", "}", ";"};
    for (;;) {
        css = Trim(css);
        const auto found =
            std::ranges::find_if(kSeparators, [&](auto text) { return css.starts_with(text); });
        if (found == std::end(kSeparators)) return;
        css.remove_prefix(found->size());
    }
}

// An element that matches the part must have this key, so a lookup by the element's own keys
// misses no rule. The first id or class test wins: "p.note" is filed under ".note" and "a[href]"
// under "a".
std::string KeyOf(const Selector::Part& part) {
    using enum Selector::Condition::Kind;
    for (const Selector::Condition& condition : part.conditions) {
        if (condition.kind == Equals && condition.attribute == "id")
            return '#' + ToLowerAscii(condition.value);
        if (condition.kind == HasWord && condition.attribute == "class")
            return '.' + ToLowerAscii(condition.value);
    }
    return std::string(part.type ? part.type->name : "*");
}

}

void StyleSheet::AddRules(std::string_view source, bool isDefaultSheet) {
    // `bytes_` never exceeds kMaxBytes, so the subtraction cannot wrap. A sheet that does not fit
    // is left out whole.
    if (source.size() > kMaxBytes - bytes_) {
        isOverLimit_ = true;
        return;
    }
    bytes_ += source.size();
    std::string_view css = texts_.emplace_back(StripComments(source));
    for (SkipSeparators(css); !css.empty(); SkipSeparators(css)) {
        const bool isAtRule = css.starts_with('@');
        // An at-rule ends at a semicolon, as "@import" does, or has a block, which is removed with
        // all the rules nested in it.
        const std::size_t end = FindUnquoted(css, isAtRule ? "{;" : "{}");
        if (end == kNotFound) return;
        const std::string_view selectors = css.substr(0, end);
        const bool hasBlock = css[end] == '{';
        css.remove_prefix(end + 1);
        if (!hasBlock) continue;
        const std::string_view block = TakeBlock(css);
        if (!isAtRule) AddRule(selectors, block, isDefaultSheet);
    }
}

void StyleSheet::AddRule(std::string_view selectors, std::string_view block, bool isDefaultSheet) {
    DeclarationSet parsed;
    parsed.ParseDeclarations(block, 0);
    std::vector<Declaration> declarations = parsed.Take();
    if (declarations.empty()) return;
    blocks_.push_back(std::move(declarations));
    while (!selectors.empty()) {
        const std::string_view text = selectors.substr(0, FindUnquoted(selectors, ","));
        // The last selector has no comma after it, so the length is limited to what is left.
        selectors.remove_prefix(std::min(text.size() + 1, selectors.size()));
        if (rules_.size() >= kMaxRules) {
            isOverLimit_ = true;
            return;
        }
        std::optional<Selector> selector = Selector::Parse(text);
        if (!selector) continue;
        // The position is taken before the rule is appended, so it is the index that the rule is
        // about to get.
        index_[KeyOf(selector->KeyPart())].push_back(rules_.size());
        const int weight = isDefaultSheet ? kDefaultSheetWeight : selector->Weight();
        rules_.push_back({std::move(*selector), weight, &blocks_.back()});
    }
}

void StyleSheet::AddCandidates(const std::string& key) {
    const auto found = index_.find(key);
    if (found == index_.end()) return;
    candidates_.insert(candidates_.end(), found->second.begin(), found->second.end());
    work_ += found->second.size();
}

void StyleSheet::CollectRules(const TDTDtag& element, DeclarationSet& declarations) {
    if (rules_.empty() || work_ > kMaxWork) return;
    candidates_.clear();
    AddCandidates("*");
    AddCandidates(std::string(element.info->name));
    if (const auto id = element.FindAttr("id")) AddCandidates('#' + ToLowerAscii(Trim(*id)));
    // A CLASS can repeat a word and add the same list again and again, so the loop ends once there
    // are more than kMaxRules candidates.
    for (std::string_view words = element.FindAttr("class").value_or("");
         !words.empty() && candidates_.size() <= kMaxRules;)
        AddCandidates('.' + ToLowerAscii(TakeClassWord(words)));
    // Each list is in ascending order, but together they may not be. Sorting brings the rules back
    // into the order in which they were added.
    if (!std::ranges::is_sorted(candidates_)) std::ranges::sort(candidates_);

    for (const std::size_t position : candidates_) {
        const Rule& rule = rules_[position];
        if (work_ > kMaxWork) break;
        if (!rule.selector.Matches(element, work_)) continue;
        work_ += rule.declarations->size();
        // The block is shared by all selectors of its rule, so the selector's weight is added to a
        // copy of each declaration.
        for (const Declaration& declaration : *rule.declarations)
            declarations.Add({declaration.value, declaration.weight + rule.weight, declaration.property});
    }
    if (work_ > kMaxWork) isOverLimit_ = true;
}

}
