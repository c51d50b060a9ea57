/*
 * Finds the fields of a mail header and reads their values. HeaderBlock::Read walks the message
 * line by line and records the offsets where a field begins, has its colon and ends; names and
 * values are cut out of the bytes when asked for, so Read has to come first. Lines that are
 * neither fields nor indented go to ClassifyStrayLines, which looks ahead to tell a damaged header
 * from the start of the text. The remaining methods unfold, decode or parse the raw values into
 * text, addresses, message ids and a priority.
 */
#include "message/rfc822/HeaderFields.h"

#include <algorithm>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/NameTable.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/Lines.h"
#include "message/rfc822/Tokens.h"

namespace mailer {

namespace {

// The colon of the field in this line, npos when the line is none.
std::size_t FindColon(std::string_view line) {
    // Blanks may stand before the colon but not inside the name: "Subject : hi" is a field, "Dear
    // John: hi" is not. An empty name is refused, so recorded names are never empty.
    std::size_t at = 0;
    while (at < line.size() && line[at] > ' ' && line[at] != ':' && line[at] != 127) ++at;
    if (at == 0) return std::string_view::npos;
    while (at < line.size() && IsBlank(line[at])) ++at;
    return at < line.size() && line[at] == ':' ? at : std::string_view::npos;
}

bool IsBlankLine(std::string_view line) { return line.find_first_not_of(" \t") == std::string_view::npos; }

// In the order of AddressField.
constexpr std::string_view kAddressNames[][2] = {
    {"From", ""},     {"To", "Apparently-To"},   {"Cc", ""},       {"Bcc", ""},
    {"Reply-To", ""}, {"Sender", "Resent-From"}, {"X-Sender", ""},
};

// 3 is the normal priority and has no entry; Priority() returns it for any value not listed.
constexpr auto kPriorities = MakeNameTable<int>({
    {"1", 1},
    {"highest", 1},
    {"2", 2},
    {"high", 2},
    {"urgent", 2},
    {"4", 4},
    {"low", 4},
    {"5", 5},
    {"lowest", 5},
});

// Tells header fields from lines of text such as "Note: come at five".
bool IsRealFieldName(std::string_view name) {
    // Names with a hyphen pass without being listed. Trim is needed because the name may include
    // the blanks before its colon.
    constexpr std::string_view kNames[] = {"From", "To",       "Cc",     "Bcc",       "Subject",
                                           "Date", "Received", "Sender", "References"};
    return name.find('-') != std::string_view::npos ||
           std::ranges::any_of(kNames,
                               [&](std::string_view known) { return EqualNoCase(known, Trim(name)); });
}

// What follows a line in the header that is neither a field nor indented.
struct StrayLines {
    // Header: the stray lines are damage inside the header. Text: the body has begun. Cut: the
    // bytes ended before this could be decided.
    enum { Header, Text, Cut } kind;
    std::size_t end = 0; // For Header: the lines up to this offset belong to the header.
};

// Stray lines belong to the header if a real field follows soon, or, after real fields, the empty line.
StrayLines ClassifyStrayLines(std::string_view message, LineFinder lines, std::size_t from,
                              bool afterRealField, const HeaderBlock::BoundaryTest& isBoundary) {
    // These limits keep the look-ahead short. After a real field eight stray lines are tolerated,
    // before one just a single line.
    constexpr std::size_t kMaxStrayLines = 8, kMaxLookAhead = 8 * 1024;
    const auto isBoundaryAt = [&](std::size_t at) {
        // The cheap test for "--" comes first, and the boundary test may be unset.
        return message.substr(at).starts_with("--") && isBoundary && isBoundary(message.substr(at));
    };
    std::size_t strayLines = 0;
    for (std::size_t at = from; at < message.size();) {
        const LineFinder::Line found = lines.At(at);
        const std::string_view line = message.substr(at, found.end - at);
        if (line.empty()) {
            // Without a body after them, the stray lines are the only text there is.
            if (found.next == message.size()) break;
            // A boundary right after the empty line means that the stray lines were the text
            // before the first part, not header lines.
            return {afterRealField && !isBoundaryAt(found.next) ? StrayLines::Header : StrayLines::Text, at};
        }
        if (isBoundaryAt(at)) return {StrayLines::Text};
        const std::size_t colon = FindColon(line);
        const bool isField = colon != std::string_view::npos;
        if (isField && IsRealFieldName(line.substr(0, colon))) return {StrayLines::Header, at};
        // Indented lines and lines that merely look like fields, such as "Note: come at five", are
        // passed over without counting.
        if (!isField && !IsBlank(line[0])) ++strayLines;
        at = found.next;
        if (strayLines > (afterRealField ? kMaxStrayLines : 1) || at - from > kMaxLookAhead)
            return {StrayLines::Text};
    }
    return {StrayLines::Cut};
}

// A stray line would spoil an address, a date or a type, unless the field is plainly unfinished.
bool AcceptsStrayLine(std::string_view field) {
    while (!field.empty() && IsLineEnd(field.back())) field.remove_suffix(1);
    if (field.ends_with(' ')) field.remove_suffix(1);
    // Subject and References accept any stray line, because extra words there do little harm.
    return field.ends_with(';') || field.ends_with(',') || field.ends_with(':') ||
           StartsWithNoCase(field, "Subject:") || StartsWithNoCase(field, "References:");
}

// Some programs write an id without its angle brackets.
std::string BareMessageId(std::string_view rawValue) {
    std::string id = UnfoldHeader(rawValue.substr(0, rawValue.find('(')));
    std::erase_if(id, [](char c) { return c == '<' || c == '>'; });
    return id.empty() || id.find(' ') != std::string::npos ? std::string() : '<' + id + '>';
}

}

// Returns true when the end of the header was found and false when the bytes ran out first. In
// both cases size_ is the length of the header so far.
bool HeaderBlock::Read(std::string_view message) {
    bytes_ = message;
    fields_.clear();
    LineFinder lines(message);
    std::size_t straysEnd = 0; // Stray lines before this offset belong to the header.
    bool hasRealField = false;
    const auto continueField = [&](std::size_t from, std::size_t end) {
        // Extends the last field only if it ends exactly here. After a stray line was dropped, or
        // a field beyond kMaxFields was not recorded, the indented lines that follow must not join
        // an earlier field.
        if (fields_.back().end == from) fields_.back().end = static_cast<std::uint32_t>(end);
    };
    for (std::size_t from = 0; from < message.size();) {
        const LineFinder::Line found = lines.At(from);
        const std::string_view line = message.substr(from, found.end - from);
        if (line.empty() || (fields_.empty() && IsBlankLine(line))) {
            // The empty line counts as part of the header. Blanks at the very end of the bytes
            // without a line break give false, as the line may go on.
            size_ = found.next;
            return found.next > found.end;
        }
        // The returns below leave the current line out of the header.
        size_ = from;
        if (IsBlank(line[0]) && !fields_.empty()) {
            continueField(from, found.next);
        } else if (line.starts_with("--") && isBoundary_ && isBoundary_(message.substr(from))) {
            return true;
        } else if (const std::size_t colon = FindColon(line); colon != std::string_view::npos) {
            // Fields beyond the limit are not recorded, but the walk goes on so that the end of
            // the header is still found.
            if (fields_.size() < kMaxFields)
                fields_.push_back({static_cast<std::uint32_t>(from), static_cast<std::uint32_t>(from + colon),
                                   static_cast<std::uint32_t>(found.next)});
            hasRealField = hasRealField || IsRealFieldName(line.substr(0, colon));
        } else {
            // One look-ahead settles the lines up to straysEnd, so they are not classified again
            // one by one.
            if (from >= straysEnd) {
                const StrayLines strays = ClassifyStrayLines(message, lines, from, hasRealField, isBoundary_);
                if (strays.kind != StrayLines::Header) {
                    if (!hasRealField) { // What looked like fields was text too.
                        fields_.clear();
                        size_ = 0;
                    }
                    return strays.kind == StrayLines::Text;
                }
                straysEnd = strays.end;
            }
            // A stray line that the last field does not accept is left out of the fields, though
            // it stays within the header.
            if (!fields_.empty() && AcceptsStrayLine(Fields().RawField(fields_.size() - 1)))
                continueField(from, found.next);
        }
        from = found.next;
    }
    size_ = message.size();
    return false;
}

std::string_view HeaderFields::Name(std::size_t index) const {
    const FieldPosition& field = fields_[index];
    return Trim(bytes_.substr(field.begin, field.colon - field.begin));
}

std::string_view HeaderFields::RawValue(std::size_t index) const {
    const FieldPosition& field = fields_[index];
    return Trim(bytes_.substr(field.colon + 1, field.end - field.colon - 1));
}

std::string_view HeaderFields::RawField(std::size_t index) const {
    const FieldPosition& field = fields_[index];
    return bytes_.substr(field.begin, field.end - field.begin);
}

// Searches from the end, so the last of several fields with the same name wins. Returns Count() if
// there is none.
std::size_t HeaderFields::Find(std::string_view name) const {
    for (std::size_t i = fields_.size(); i-- > 0;)
        if (EqualNoCase(Name(i), name)) return i;
    return fields_.size();
}

// A missing field and an empty one both give an empty view.
std::string_view HeaderFields::Raw(std::string_view name) const {
    const std::size_t index = Find(name);
    return index < Count() ? RawValue(index) : std::string_view();
}

std::string HeaderFields::Value(std::string_view name) const { return UnfoldHeader(Raw(name)); }

std::string HeaderFields::Text(std::string_view name) const { return DecodeHeaderText(Raw(name)); }

TRFCAddressList HeaderFields::Addresses(AddressField field) const {
    TRFCAddressList list;
    // The second name may be empty, which matches nothing because recorded names are not empty.
    const auto& names = kAddressNames[static_cast<std::size_t>(field)];
    for (std::size_t i = 0; i < Count(); ++i)
        if (const std::string_view name = Name(i); EqualNoCase(name, names[0]) || EqualNoCase(name, names[1]))
            list.Parse(RawValue(i));
    return list;
}

// Takes the first address of the first kind of field that has one, and an empty item if none has.
TRFCAddressItem HeaderFields::Author() const {
    for (AddressField field :
         {AddressField::From, AddressField::ReplyTo, AddressField::XSender, AddressField::Sender})
        if (const TRFCAddressList list = Addresses(field); !list.empty()) return list[0];
    return {};
}

// The strict form in angle brackets is tried first; a bare id is accepted only if that finds
// nothing.
std::string HeaderFields::MessageId() const {
    const std::string id = ExtractMessageID(Raw("Message-ID"));
    return id.empty() ? BareMessageId(Raw("Message-ID")) : id;
}

// Ids from References come first, in their order, and repeats among them are kept. In-Reply-To
// adds just what is new: <a@x> <b@x> there and <b@x> here give two ids, while <c@x> here would be
// a third.
std::vector<std::string> HeaderFields::References() const {
    std::vector<std::string> ids;
    std::unordered_set<std::string> known;
    for (std::string_view name : {"References", "In-Reply-To"})
        for (std::size_t i = 0; i < Count(); ++i) {
            if (!EqualNoCase(Name(i), name)) continue;
            std::vector<std::string> found = ExtractMessageIDs(RawValue(i));
            // The '@' is required because In-Reply-To may hold a plain word instead of an id.
            if (found.empty())
                if (std::string id = BareMessageId(RawValue(i)); id.find('@') != std::string::npos)
                    found.push_back(std::move(id));
            for (std::string& id : found)
                if (known.insert(id).second || name == "References") ids.push_back(std::move(id));
        }
    return ids;
}

// The first of these fields with a value decides, even if the value is unknown. "1 (Highest)" is
// cut to "1" at the space.
int HeaderFields::Priority() const {
    for (std::string_view name : {"X-Priority", "X-MSMail-Priority", "Priority"})
        if (const std::string_view value = Raw(name); !value.empty())
            return kPriorities.FindOr(value.substr(0, value.find_first_of(" \t\r\n(;,")), 3);
    return 3;
}

// A line break and the white space after it become one space, so "a", a break, a tab and "b" give
// "a b". Tabs and null characters elsewhere become spaces one for one.
std::string UnfoldHeader(std::string_view rawValue) {
    std::string line;
    line.reserve(rawValue.size());
    for (std::size_t i = 0; i < rawValue.size(); ++i) {
        if (!IsLineEnd(rawValue[i])) {
            line += rawValue[i] == '\t' || rawValue[i] == '\0' ? ' ' : rawValue[i];
            continue;
        }
        while (i + 1 < rawValue.size() && IsSpace(rawValue[i + 1])) ++i;
        line += ' ';
    }
    return std::string(Trim(line));
}

std::vector<std::string> ExtractMessageIDs(std::string_view value) {
    std::vector<std::string> ids;
    std::string id;
    // This and the id outlive a batch of tokens, so an id that is split between two batches is
    // still put together.
    bool inside = false;
    constexpr std::size_t kAtOnce = 4096; // tokens, of which a hostile value has millions
    std::vector<TRFCToken> tokens;
    for (std::size_t at = 0; at < value.size(); tokens.clear()) {
        TokenizeRFC822(value, at, kAtOnce, tokens);
        for (const TRFCToken& token : tokens) {
            if (token.Is('<')) {
                // A new '<' drops an id that was not closed: "<a <b@x>" gives "<b@x>".
                inside = true;
                id.assign(1, '<');
            } else if (inside && token.Is('>')) {
                inside = false;
                // "<>" holds no id and is skipped.
                if (id.size() > 1) ids.push_back(id + '>');
            } else if (inside && token.kind != TRFCToken::Comment) {
                id += token.HeaderForm();
            }
        }
    }
    return ids;
}

// Takes the last id if there are several, and returns an empty string if there is none.
std::string ExtractMessageID(std::string_view value) {
    std::vector<std::string> ids = ExtractMessageIDs(value);
    return ids.empty() ? std::string() : std::move(ids.back());
}

}
