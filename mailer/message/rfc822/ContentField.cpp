#include "message/rfc822/ContentField.h"

#include <algorithm>
#include <tuple>

#include "core/Ascii.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/HeaderFields.h"
#include "message/rfc822/Lines.h"

namespace mailer {

namespace {

constexpr std::size_t kMaxPieces = 1000;

// Senders write a parameter in several forms side by side, for old readers and new ones.
enum class Form { Plain, Pieces, Extended };

struct Piece {
    std::string name; // lower case
    Form form = Form::Plain;
    std::string value;
    ParameterPiece place;
};

void SkipSpaceAndComments(std::string_view& rest) {
    while (!rest.empty()) {
        if (rest[0] == '(') {
            std::size_t depth = 0, at = 0;
            for (; at < rest.size(); ++at) {
                if (rest[at] == '\\')
                    ++at;
                else if (rest[at] == '(')
                    ++depth;
                else if (rest[at] == ')' && --depth == 0)
                    break;
            }
            rest.remove_prefix(std::min(at + 1, rest.size()));
        } else if (IsSpace(rest[0])) {
            rest.remove_prefix(1);
        } else {
            return;
        }
    }
}

// Where the first value ends: at the ";", or where parameters follow without one.
std::size_t ValueEnd(std::string_view rest) {
    const std::size_t end = std::min(rest.find_first_of(";("), rest.size());
    const std::size_t equals = rest.substr(0, end).find('=');
    if (equals == std::string_view::npos) return end;
    const std::string_view before = rest.substr(0, equals);
    const std::size_t blank = before.find_last_of(" \t\r\n");
    if (blank != std::string_view::npos) return blank;
    return before.find('/') == std::string_view::npos ? 0 : end; // the value itself is missing
}

bool StartsWithParameter(std::string_view text) {
    const auto nameEnd = std::ranges::find_if_not(
        text, [](char c) { return IsAsciiLetter(c) || IsDigit(c) || c == '-' || c == '*'; });
    return nameEnd != text.begin() && nameEnd != text.end() && *nameEnd == '=';
}

// An unquoted value ends at the ";", or before a comment or a further parameter. File names may hold
// anything.
std::size_t UnquotedSize(std::string_view rest, std::string_view name) {
    const bool isFileName = name == "name" || name == "filename";
    for (std::size_t at = 0; at < rest.size(); ++at) {
        if (rest[at] == ';') return at;
        if (isFileName || at == 0) continue;
        const bool afterSpace = IsSpace(rest[at - 1]);
        // Unquoted boundaries such as Boundary_(ID_1) are in use.
        if (rest[at] == '(' && (afterSpace || name != "boundary")) return at;
        if (afterSpace && StartsWithParameter(rest.substr(at))) return at;
    }
    return rest.size();
}

// A boundary is compared byte for byte, so it is not decoded even if it looks like an encoded word.
std::string JoinBoundary(std::vector<ParameterPiece> pieces) {
    if (std::ranges::any_of(pieces, &ParameterPiece::extended)) return DecodeParameter(pieces);
    std::ranges::stable_sort(pieces, {}, &ParameterPiece::number);
    std::string boundary;
    for (const ParameterPiece& piece : pieces) boundary += piece.rawValue;
    return UnfoldHeader(boundary);
}

// Removes the value of the named parameter from the front of `rest`.
std::string TakeValue(std::string_view& rest, std::string_view name) {
    SkipSpaceAndComments(rest);
    std::string value;
    if (rest.starts_with('"')) {
        std::size_t at = 1;
        for (; at < rest.size() && rest[at] != '"'; ++at) {
            // Windows programs forget to double the backslashes of a path.
            if (rest[at] == '\\' && at + 1 < rest.size() && (rest[at + 1] == '"' || rest[at + 1] == '\\'))
                ++at;
            if (!IsLineEnd(rest[at])) value += rest[at];
        }
        rest.remove_prefix(std::min(at + 1, rest.size()));
        SkipSpaceAndComments(rest);
        if (rest.starts_with(';')) rest.remove_prefix(1);
        return value;
    }
    const std::size_t size = UnquotedSize(rest, name);
    value = UnfoldHeader(rest.substr(0, size));
    rest.remove_prefix(size);
    return value;
}

}

ContentField::ContentField(std::string_view rawValue, const Charset* unlabelled) {
    std::string_view rest = rawValue;
    SkipSpaceAndComments(rest);
    const std::size_t valueEnd = ValueEnd(rest);
    for (char c : rest.substr(0, valueEnd))
        if (!IsSpace(c) && c != '"') value_ += ToLowerAscii(c);
    rest.remove_prefix(valueEnd);
    SkipSpaceAndComments(rest);
    if (rest.starts_with(';')) rest.remove_prefix(1);

    std::vector<Piece> pieces;
    while (pieces.size() < kMaxPieces) {
        SkipSpaceAndComments(rest);
        if (rest.empty()) break;
        const std::size_t nameEnd = rest.find_first_of("=;");
        if (nameEnd == std::string_view::npos) break;
        const std::string_view rawName = Trim(rest.substr(0, nameEnd));
        const bool hasValue = rest[nameEnd] == '=';
        rest.remove_prefix(nameEnd + 1);
        if (!hasValue) continue;
        const ParameterName name = SplitParameterName(rawName);
        Piece& piece = pieces.emplace_back();
        piece.name = ToLowerAscii(name.name);
        piece.value = TakeValue(rest, piece.name);
        piece.form = name.piece ? Form::Pieces : name.extended ? Form::Extended : Form::Plain;
        piece.place.number = name.piece.value_or(0);
        piece.place.extended = name.extended;
    }
    std::stable_sort(pieces.begin(), pieces.end(), [](const Piece& a, const Piece& b) {
        return std::tie(a.name, a.form) < std::tie(b.name, b.form);
    });
    for (Piece& piece : pieces) piece.place.rawValue = piece.value; // short texts move with their pieces
    for (std::size_t i = 0; i < pieces.size();) {
        // The last form is the best one, and of several whole values the last one counts.
        std::vector<ParameterPiece> best;
        const std::string& name = pieces[i].name;
        for (; i < pieces.size() && pieces[i].name == name; ++i) {
            if (pieces[i].form != Form::Pieces || (i > 0 && pieces[i - 1].form != Form::Pieces)) best.clear();
            best.push_back(pieces[i].place);
        }
        parameters_.push_back(
            {name, name == "boundary" ? JoinBoundary(best) : DecodeParameter(best, unlabelled)});
    }
}

const std::string& ContentField::operator[](std::string_view name) const {
    static const std::string none;
    for (const Parameter& parameter : parameters_)
        if (parameter.name == name) return parameter.value;
    return none;
}

}
