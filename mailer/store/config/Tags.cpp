/*
 * Turns stored tag texts into lists of numbers and back, and keeps the names, use counts and
 * colours behind those numbers. A text is cut into names by TakeName, and TTagManager gives each
 * name a number that is also its index in a vector; unknown names are added on the way. The
 * statistics file is read in the constructor and written by Store, while colours come separately
 * through LoadLabels. One mutex guards the shared tables, so methods that hold it call NumberOf
 * and not the public GetTagNumber.
 */
#include "store/config/TagLook.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <tuple>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

using Ticks = std::chrono::duration<std::int64_t, std::ratio<1, 10'000'000>>;
constexpr std::int64_t kWeek = Ticks(std::chrono::hours(24 * 7)).count();
// Added to a count from the Unix epoch, this gives ticks of 100 ns since 1601, the form in which
// uses are stored.
constexpr std::int64_t kTicksBefore1970 = 116'444'736'000'000'000;

// The contrast between two colours that are stored as 00BBGGRR, from 1 to 21, as the accessibility guidelines
// for web pages define it.
double ContrastOf(std::int32_t a, std::int32_t b) {
    // The lowest byte is red, so shift 0 gets the red weight. White has a luminance of 1 and black
    // 0, which gives 1.05 / 0.05 = 21.
    const auto luminance = [](std::int32_t color) {
        const auto linear = [color](int shift) {
            const double part = (color >> shift & 255) / 255.0;
            return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
        };
        return 0.2126 * linear(0) + 0.7152 * linear(8) + 0.0722 * linear(16);
    };
    // The braces matter: minmax of a list returns copies, while the form with two arguments would
    // return references to temporaries that are gone in the next line.
    const auto [darker, lighter] = std::minmax({luminance(a), luminance(b)});
    return (lighter + 0.05) / (darker + 0.05);
}
bool IsPlainColor(std::int32_t stored) { return stored >= 0 && stored <= 0xffffff; }

// Without the cast, bytes of UTF-8 from 0x80 on would be negative where char is signed, and would
// split names.
bool IsSeparator(char c) { return static_cast<unsigned char>(c) <= ' ' || c == ',' || c == ';'; }

int HexDigit(char c) {
    const std::size_t digit = std::string_view("0123456789ABCDEF").find(ToUpperAscii(c));
    return digit == std::string_view::npos ? -1 : static_cast<int>(digit);
}

// Takes what a backslash stands for off the text behind it: "\n" a line end, "\xC3" a byte, anything else
// itself.
void TakeEscaped(std::string_view& rest, std::string& name) {
    // `rest` must not be empty here; TakeName checks that before the call.
    const char kind = ToLowerAscii(rest.front());
    rest.remove_prefix(1);
    if (kind == 'n') {
        name += "\r\n";
    } else if (kind == 'x' && !rest.empty() && HexDigit(rest.front()) >= 0) {
        int value = 0;
        // At most two digits belong to the byte: "\x414" is "A" followed by "4". An "x" without a
        // digit behind it falls through to the last branch and stands for itself.
        for (int i = 0; i < 2 && !rest.empty() && HexDigit(rest.front()) >= 0; ++i, rest.remove_prefix(1))
            value = value * 16 + HexDigit(rest.front());
        name += static_cast<char>(value);
    } else {
        // Reads the character just removed from the view, which is still in the buffer, because
        // `kind` has lost its case: "\Q" must give "Q".
        name += *(rest.data() - 1);
    }
}

// The next name of a list; nothing at its end. A name in quotes that are never closed is left out.
std::optional<std::string> TakeName(std::string_view& rest) {
    while (!rest.empty() && IsSeparator(rest.front())) rest.remove_prefix(1);
    if (rest.empty()) return std::nullopt;
    const bool quoted = rest.front() == '"';
    if (quoted) rest.remove_prefix(1);
    std::string name;
    while (!rest.empty() && (quoted ? rest.front() != '"' : !IsSeparator(rest.front()))) {
        const char c = rest.front();
        rest.remove_prefix(1);
        if (c == '\\' && !rest.empty())
            TakeEscaped(rest, name);
        else
            name += c;
    }
    if (quoted && rest.empty()) return std::nullopt;
    if (quoted) rest.remove_prefix(1);
    // Converted only when the name is whole, since one character may be spelled as several "\x"
    // bytes. The result may be empty, for "" in quotes, which callers must tell from the end of
    // the list.
    return TextOfBytes(name);
}

// The counterpart of TakeName: what it writes must be read back as the same name. For example, to
// do becomes "to do" and a"b becomes "a\"b".
std::string QuotedName(const std::string& name) {
    const bool plain = std::none_of(name.begin(), name.end(), [](char c) {
        return IsSeparator(c) || c == '"' || c == '\\' || c == '='; // "=" ends a name for older readers
    });
    if (plain) return name;
    std::string quoted = "\"";
    for (const char c : name) {
        // Spelling control characters in hex keeps the text in one line even if a name contains
        // line ends.
        if (static_cast<unsigned char>(c) < ' ') {
            quoted += "\\x" + HexOfBytes({&c, 1});
            continue;
        }
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c;
    }
    return quoted + "\"";
}

// Takes numbers from the right, because names may contain blanks: "to do 5 7 2.5" gives 2.5, then
// 7, then 5, and leaves "to do".
template <class Number>
std::optional<Number> TakeLastNumber(std::string_view& line) {
    line = Trim(line);
    const std::size_t blank = line.find_last_of(" \t");
    if (blank == std::string_view::npos) return std::nullopt;
    const std::string_view digits = line.substr(blank + 1);
    line.remove_suffix(digits.size() + 1);
    Number number{};
    const auto [end, failure] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    // The negated comparison also refuses NaN, which "number < 0" would let pass. Infinity gets
    // through and is left to the caller.
    if (failure != std::errc() || end != digits.data() + digits.size() || !(number >= 0)) return std::nullopt;
    return number;
}

}

// White is tried first. On yellow its contrast is about 1.07, so the text becomes black. Where
// white stays below 3, the luminance is above 0.3 and black reaches more than 7, so black needs no
// test of its own.
TagColors WithReadableText(TagColors colors) {
    constexpr double kMinContrast = 3;
    constexpr std::int32_t kBlack = 0, kWhite = 0xffffff;
    if (!IsPlainColor(colors.background)) return colors;
    if (!IsPlainColor(colors.text) || ContrastOf(colors.text, colors.background) < kMinContrast)
        colors.text = ContrastOf(kWhite, colors.background) >= kMinContrast ? kWhite : kBlack;
    return colors;
}

// Keeps duplicates and spellings as they are and needs no manager, unlike a TTagList. A quote that
// is never closed ends the list.
std::vector<std::string> SplitTagNames(std::string_view text) {
    std::vector<std::string> names;
    while (auto name = TakeName(text))
        if (!name->empty()) names.push_back(std::move(*name));
    return names;
}

// Parsing registers names the manager has not seen. Names that differ only in case get one number,
// and Add drops the repetition.
TTagList::TTagList(TTagManager& manager, std::string_view text) : manager_(manager) {
    while (const auto name = TakeName(text)) Add(manager.GetTagNumber(*name));
}

bool TTagList::Contains(TagNumber tag) const {
    return std::find(tags_.begin(), tags_.end(), tag) != tags_.end();
}

// New tags go to the end; the order counts, since GetColorGroup lets earlier tags decide.
bool TTagList::Add(TagNumber tag) {
    if (tag == kNoTag || Contains(tag)) return false;
    tags_.push_back(tag);
    return true;
}

bool TTagList::Merge(const TTagList& other) {
    bool changed = false;
    // "|=" calls Add for each tag, where "||" would stop at the first change. Merging a list with
    // itself adds nothing, so the loop's iterators stay valid.
    for (const TagNumber tag : other.tags_) changed |= Add(tag);
    return changed;
}

bool TTagList::RemoveTags(const TTagList& other) {
    return std::erase_if(tags_, [&](TagNumber tag) { return other.Contains(tag); }) > 0;
}

std::string TTagList::GetText() const {
    std::vector<std::string> names;
    for (const TagNumber tag : tags_) names.push_back(QuotedName(manager_.GetTagName(tag)));
    return Join(names, "; ");
}

// The vector starts with one empty entry, so that kNoTag is a valid index and the first real tag
// gets number 1.
TTagManager::TTagManager(StoredFiles& files, const std::filesystem::path& dataFolder,
                         const platform::Clock& clock)
    : files_(files),
      file_(dataFolder / DataFiles::TagStatistics.Name(files.Enciphered())),
      clock_(clock),
      tags_(1) {
    // Contents that are empty or hold a NUL byte are refused. An error is kept in `readable_`, and
    // Store then declines to overwrite a file that could not be read.
    const auto text = files_.ReadOrRecover(
        file_, [](std::string_view bytes) { return !bytes.empty() && bytes.find('\0') == bytes.npos; });
    if (text)
        ReadStatistics(*text);
    else
        readable_ = text.error();
}

// Each line is a name, first and last use, and the number of uses.
void TTagManager::ReadStatistics(std::string_view text) {
    for (std::string_view line : SplitLines(text)) {
        const auto uses = TakeLastNumber<double>(line);
        const auto lastUse = TakeLastNumber<std::int64_t>(line);
        const auto firstUse = TakeLastNumber<std::int64_t>(line);
        // A line without three valid numbers is skipped, and the others still count.
        if (!uses || !std::isfinite(*uses) || !lastUse || !firstUse) continue;
        const TagNumber tag = NumberOf(TextOfBytes(line));
        if (tag == kNoTag) continue;
        tags_[tag].uses = *uses;
        tags_[tag].firstUse = *firstUse;
        tags_[tag].lastUse = *lastUse;
    }
    // NumberOf has set this for each new name, but what was just read needs no writing.
    changed_ = false;
}

// The text is built under the lock and written after it, so that other threads need not wait for
// the disk.
Status TTagManager::Store() {
    std::string text;
    {
        const std::lock_guard lock(mutex_);
        if (!changed_) return {};
        if (!readable_) return readable_;
        for (std::size_t i = 1; i < tags_.size(); ++i) {
            const Tag& tag = tags_[i];
            char uses[64];
            const auto end = std::to_chars(uses, uses + sizeof uses, tag.uses).ptr;
            // A line end inside a name would break the record in two.
            text += ReplaceAll(ReplaceAll(tag.name, "\r", " "), "\n", " ") + " " +
                    std::to_string(tag.firstUse) + " " + std::to_string(tag.lastUse) + " " +
                    std::string(uses, end) + "\n";
        }
        // Cleared before the write, so that a use noted meanwhile sets it again and is not lost. A
        // failed write sets it back below.
        changed_ = false;
    }
    auto stored = files_.Replace(file_, text);
    if (!stored) {
        const std::lock_guard lock(mutex_);
        changed_ = true;
    }
    return stored;
}

// The first spelling seen is kept for display: after "Urgent", the name "URGENT" gives the same
// number and changes nothing.
TagNumber TTagManager::NumberOf(std::string_view name) {
    name = Trim(name);
    if (name.empty()) return kNoTag;
    std::string folded = FoldCase(name);
    // The number is the size before the push below, so entry and vector must grow together under
    // one lock.
    const auto [entry, isNew] = numbers_.try_emplace(folded, static_cast<TagNumber>(tags_.size()));
    if (isNew) {
        Tag tag;
        if (const auto look = looks_.find(folded); look != looks_.end()) tag.look = look->second;
        tag.name = name;
        tag.folded = std::move(folded);
        tags_.push_back(std::move(tag));
        changed_ = true;
    }
    return entry->second;
}

TagNumber TTagManager::GetTagNumber(std::string_view name) {
    const std::lock_guard lock(mutex_);
    return NumberOf(name);
}

// Returns a copy, because the vector may move its tags once the lock is released. An unknown
// number gives an empty text.
std::string TTagManager::GetTagName(TagNumber tag) const {
    const std::lock_guard lock(mutex_);
    return tag < tags_.size() ? tags_[tag].name : std::string();
}

std::vector<std::string> TTagManager::Names() const {
    const std::lock_guard lock(mutex_);
    std::vector<std::string> names;
    for (std::size_t i = 1; i < tags_.size(); ++i) names.push_back(tags_[i].name);
    return names;
}

std::int64_t TTagManager::Now() const {
    return std::chrono::duration_cast<Ticks>(clock_.Now().time_since_epoch()).count() + kTicksBefore1970;
}

void TTagManager::NoteTagsUsed(std::span<const TagNumber> tags) {
    const std::int64_t now = Now();
    const std::lock_guard lock(mutex_);
    for (const TagNumber number : tags) {
        // Numbers this manager never gave out are passed over.
        if (number == kNoTag || number >= tags_.size()) continue;
        Tag& tag = tags_[number];
        ++tag.uses;
        if (tag.firstUse == 0) tag.firstUse = now;
        tag.lastUse = now;
        changed_ = true;
    }
}

// Sorts by a tuple, larger first. Among recent tags, 10 uses within a day beat 20 within four
// days. A tag used only once has no span, so its rate is 0 and it comes after recent ones with a
// positive rate.
std::vector<TagNumber> TTagManager::GetRecentTags() const {
    const std::int64_t lately = Now() - kWeek;
    const std::lock_guard lock(mutex_);
    // Used at all, used in the last week, then how often: in the time between first and last use, or ever.
    const auto worth = [&](TagNumber number) {
        const Tag& tag = tags_[number];
        const bool isRecent = tag.lastUse > lately;
        const auto span = static_cast<double>(tag.lastUse - tag.firstUse);
        const double rate = span > 0 ? tag.uses / span : 0;
        return std::tuple(tag.firstUse != 0, isRecent, isRecent ? rate : tag.uses);
    };
    std::vector<TagNumber> sorted;
    for (TagNumber number = 1; number < tags_.size(); ++number) sorted.push_back(number);
    const std::size_t count = std::min(sorted.size(), kMostRecent);
    std::partial_sort(sorted.begin(), sorted.begin() + static_cast<std::ptrdiff_t>(count), sorted.end(),
                      [&](TagNumber a, TagNumber b) {
                          const auto left = worth(a), right = worth(b);
                          // Folded names differ between tags, so equal worth still gives a fixed
                          // order.
                          return left != right ? left > right : tags_[a].folded < tags_[b].folded;
                      });
    sorted.resize(count);
    return sorted;
}

void TTagManager::LoadLabels(TConfigDB& config) {
    // Built before the lock is taken, to hold it only for the exchange. Of two labels whose names
    // differ only in case, the later one wins.
    std::unordered_map<std::string, Look> looks;
    for (const TTagLabel* label : config.All<TTagLabel>())
        looks[FoldCase(Trim(label->Get(TTagLabel::kName)))] = {
            {label->Get(TTagLabel::kBackground), label->Get(TTagLabel::kText)},
            {label->Get(TTagLabel::kForceColorGroup), label->Get(TTagLabel::kColorGroup),
             label->Get(TTagLabel::kIgnoreColorGroup)}};
    const auto& usual = config.Single<TConfigTagColors>();
    const std::lock_guard lock(mutex_);
    looks_ = std::move(looks);
    usual_[0] = {usual.Get(TConfigTagColors::kBackground), usual.Get(TConfigTagColors::kText)};
    usual_[1] = {usual.Get(TConfigTagColors::kSecondBackground), usual.Get(TConfigTagColors::kSecondText)};
    // Tags whose label is gone fall back to the default look. Labels for names not seen yet wait
    // in `looks_` until NumberOf picks them up.
    for (Tag& tag : tags_) {
        const auto look = looks_.find(tag.folded);
        tag.look = look == looks_.end() ? Look() : look->second;
    }
}

TagColors TTagManager::GetTagColors(TagNumber tag, std::size_t place) const {
    const std::lock_guard lock(mutex_);
    if (tag != kNoTag && tag < tags_.size()) {
        const TagColors& own = tags_[tag].look.colors;
        // One colour of its own is enough for a tag to leave the usual pair.
        if (own.background != kThemeColor || own.text != kThemeColor) return WithReadableText(own);
    }
    return WithReadableText(usual_[place % 2]);
}

// The first tag that forces a group decides; a later one that also ignores the message's own group has the
// last word.
std::int32_t TTagManager::GetMessageColorGroup(std::string_view tags, std::int32_t own) {
    // Without tags there is nothing to parse, and the message keeps its own group.
    if (tags.empty()) return own;
    const TagColorGroup fromTags = GetColorGroup(TTagList(*this, tags));
    // With an own group of 3 and a tag that forces 5, the result is 3, or 5 if `ignore` is set
    // too.
    return fromTags.force && (own == 0 || fromTags.ignore) ? fromTags.group : own;
}

TagColorGroup TTagManager::GetColorGroup(const TTagList& tags) const {
    TagColorGroup result;
    const std::lock_guard lock(mutex_);
    for (const TagNumber number : tags.GetIds()) {
        // The index is not checked, so the list must have its numbers from this manager.
        const TagColorGroup& group = tags_[number].look.group;
        if (!result.force)
            result = group;
        else if (group.force && group.ignore)
            result.group = group.group;
        if (result.force && result.ignore) break;
    }
    return result;
}

}
