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

}

bool HeaderBlock::Read(std::string_view message) {
    bytes_ = message;
    fields_.clear();
    LineFinder lines(message);
    for (std::size_t from = 0; from < message.size();) {
        const LineFinder::Line found = lines.At(from);
        const std::string_view line = message.substr(from, found.end - from);
        if (line.empty() || (fields_.empty() && IsBlankLine(line))) {
            size_ = found.next;
            return found.next > found.end;
        }
        size_ = from;
        if (IsBlank(line[0]) && !fields_.empty()) {
            fields_.back().end = static_cast<std::uint32_t>(found.next);
        } else if (line.starts_with("--") && isBoundary_ && isBoundary_(message.substr(from))) {
            return true;
        } else if (const std::size_t colon = FindColon(line); colon != std::string_view::npos) {
            if (fields_.size() < kMaxFields)
                fields_.push_back({static_cast<std::uint32_t>(from), static_cast<std::uint32_t>(from + colon),
                                   static_cast<std::uint32_t>(found.next)});
        } else if (found.next == message.size()) {
            return false; // a text of one line, or a field that is cut
        } else {
            // A line that lost its indentation, or the first one of the text?
            LineFinder ahead(message.substr(0, std::min(message.size(), found.next + 1000)));
            const std::string_view next = message.substr(found.next, ahead.At(found.next).end - found.next);
            if (IsBlankLine(next) || FindColon(next) == std::string_view::npos) return true;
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

std::size_t HeaderFields::Find(std::string_view name) const {
    for (std::size_t i = fields_.size(); i-- > 0;)
        if (EqualNoCase(Name(i), name)) return i;
    return fields_.size();
}

std::string_view HeaderFields::Raw(std::string_view name) const {
    const std::size_t index = Find(name);
    return index < Count() ? RawValue(index) : std::string_view();
}

std::string HeaderFields::Value(std::string_view name) const { return UnfoldHeader(Raw(name)); }

std::string HeaderFields::Text(std::string_view name) const { return DecodeHeaderText(Raw(name)); }

TRFCAddressList HeaderFields::Addresses(AddressField field) const {
    TRFCAddressList list;
    const auto& names = kAddressNames[static_cast<std::size_t>(field)];
    for (std::size_t i = 0; i < Count(); ++i)
        if (const std::string_view name = Name(i); EqualNoCase(name, names[0]) || EqualNoCase(name, names[1]))
            list.Parse(RawValue(i));
    return list;
}

TRFCAddressItem HeaderFields::Author() const {
    for (AddressField field :
         {AddressField::From, AddressField::ReplyTo, AddressField::XSender, AddressField::Sender})
        if (const TRFCAddressList list = Addresses(field); !list.empty()) return list[0];
    return {};
}

std::string HeaderFields::MessageId() const { return ExtractMessageID(Raw("Message-ID")); }

std::vector<std::string> HeaderFields::References() const {
    std::vector<std::string> ids;
    std::unordered_set<std::string> known;
    for (std::string_view name : {"References", "In-Reply-To"})
        for (std::size_t i = 0; i < Count(); ++i)
            if (EqualNoCase(Name(i), name))
                for (std::string& id : ExtractMessageIDs(RawValue(i)))
                    if (known.insert(id).second || name == "References") ids.push_back(std::move(id));
    return ids;
}

int HeaderFields::Priority() const {
    for (std::string_view name : {"X-Priority", "X-MSMail-Priority", "Priority"})
        if (const std::string_view value = Raw(name); !value.empty())
            return kPriorities.FindOr(value.substr(0, value.find_first_of(" \t\r\n(;,")), 3);
    return 3;
}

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
    bool inside = false;
    constexpr std::size_t kAtOnce = 4096; // tokens, of which a hostile value has millions
    std::vector<TRFCToken> tokens;
    for (std::size_t at = 0; at < value.size(); tokens.clear()) {
        TokenizeRFC822(value, at, kAtOnce, tokens);
        for (const TRFCToken& token : tokens) {
            if (token.Is('<')) {
                inside = true;
                id.assign(1, '<');
            } else if (inside && token.Is('>')) {
                inside = false;
                if (id.size() > 1) ids.push_back(id + '>');
            } else if (inside && token.kind != TRFCToken::Comment) {
                id += token.HeaderForm();
            }
        }
    }
    return ids;
}

std::string ExtractMessageID(std::string_view value) {
    std::vector<std::string> ids = ExtractMessageIDs(value);
    return ids.empty() ? std::string() : std::move(ids.back());
}

}
