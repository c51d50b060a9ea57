/*
 * Reads address headers and typed lists into entries and writes them back, raw or decoded. Parse
 * cuts the line into tokens a piece at a time and hands them to ParseEntries, which looks for the
 * separators and has ReadEntry split each range into its fields. GetFullText decodes an entry and
 * has IsWrittenAs parse the result again before it is returned. SplitAddressList works apart from
 * all this, on characters, and keeps the pieces as they were typed.
 */
#include "message/rfc822/AddressList.h"

#include <algorithm>
#include <span>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Unicode.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Tokens.h"

namespace mailer {

namespace {

using Tokens = std::span<const TRFCToken>;

// The tokens in header form, without the comments. A phrase keeps the spaces between its words.
std::string JoinTokens(Tokens tokens, bool isPhrase = false) {
    std::string text;
    for (const TRFCToken& token : tokens) {
        // An address cannot contain an encoded word, whose special characters would split it.
        const bool isForeign =
            !isPhrase && token.kind == TRFCToken::Atom && token.text.find("=?") != std::string::npos;
        // An incomplete character would swallow the bracket.
        if (token.kind == TRFCToken::DomainLiteral && !text.empty() && text.back() < 0) text += ' ';
        // Nor can it contain a single angle bracket.
        if (isForeign)
            text += '"' + QuoteSpecials(token.text) + '"';
        else if (token.kind != TRFCToken::Comment && !token.Is('<') && !token.Is('>'))
            text += token.HeaderForm();
        // Only phrases get spaces, so "a . b" in an address is joined to "a.b". A skipped comment
        // adds no second space: "Ann (x) Example" becomes "Ann Example".
        if (isPhrase && token.spaceAfter && !text.empty() && text.back() != ' ') text += ' ';
    }
    return std::string(Trim(text));
}

// Returns the size when nothing is found, so that callers can pass the result to first()
// unchecked.
std::size_t FindSpecial(Tokens tokens, char special) {
    for (std::size_t i = 0; i < tokens.size(); ++i)
        if (tokens[i].Is(special)) return i;
    return tokens.size();
}

std::size_t FindLastSpecial(Tokens tokens, char special) {
    for (std::size_t i = tokens.size(); i-- > 0;)
        if (tokens[i].Is(special)) return i;
    return tokens.size();
}

// ParseEntries also holds back this many tokens while more may follow, so that a shorter route is
// seen up to its colon.
constexpr std::size_t kLongestRoute = 200; // tokens

// The hosts of "<@a,@b:c@d>" up to the colon; their commas part no addresses.
std::size_t RouteSize(Tokens tokens) {
    std::size_t size = 0;
    if (tokens.empty() || !tokens[0].Is('@')) return 0;
    while (size < std::min(tokens.size(), kLongestRoute) && !tokens[size].Is('<') && !tokens[size].Is('>') &&
           !tokens[size].Is(':'))
        ++size;
    // Without a colon there is no route. For "@a,@b:c@d" the result is 5, the index of the colon.
    return size < tokens.size() && tokens[size].Is(':') ? size : 0;
}

// Where the mailbox before the "@" begins. Words before it are a name, as in "Ann Lee ann@x.org" and in
// "Ann <Ann Lee <ann@x.org>>".
std::size_t MailboxStart(Tokens beforeAt) {
    std::size_t start = beforeAt.size();
    bool wantsDot = false;
    for (std::size_t i = beforeAt.size(); i-- > 0;) {
        if (beforeAt[i].kind == TRFCToken::Comment) continue;
        if (beforeAt[i].Is('<')) break;
        // Two words with a space between them cannot both belong to the mailbox unless a special
        // such as "." joins them. In "Ann Lee ann", "ann" is taken and "Lee" ends the walk; "ann .
        // lee" is taken whole.
        if (beforeAt[i].kind != TRFCToken::Special && wantsDot && beforeAt[i].spaceAfter) break;
        wantsDot = beforeAt[i].kind != TRFCToken::Special;
        start = i;
    }
    return start;
}

TRFCAddressItem ReadEntry(Tokens tokens) {
    TRFCAddressItem item;
    // Comments are gathered from the whole entry, even from inside the brackets and after them,
    // because JoinTokens leaves them out of the other fields.
    for (const TRFCToken& token : tokens)
        if (token.kind == TRFCToken::Comment) item.comment += token.HeaderForm();
    Tokens address = tokens;
    if (const std::size_t open = FindSpecial(tokens, '<'); open < tokens.size()) {
        item.name = JoinTokens(tokens.first(open), true);
        address = tokens.subspan(open + 1);
        address = address.first(FindSpecial(address, '>'));
        item.route = JoinTokens(address.first(RouteSize(address)));
        // Other words before a colon are no part of it: "<mailto:a@b>".
        if (const std::size_t colon = FindLastSpecial(address, ':'); colon < address.size())
            address = address.subspan(colon + 1);
    }
    // The last "@" counts, so "a@b@c" has the local part "a@b" and the domain "c".
    const std::size_t at = FindLastSpecial(address, '@');
    if (at < address.size()) item.domain = JoinTokens(address.subspan(at + 1));
    if (item.domain.empty()) {
        item.localPart = JoinTokens(address, true);
        return item;
    }
    const std::size_t start = MailboxStart(address.first(at));
    // Words before the mailbox become the name only if none stood before the bracket: "Ann <Bob
    // Lee <b@c>>" stays "Ann", while "<Eve <f@g>>" gives "Eve".
    if (item.name.empty()) item.name = JoinTokens(address.first(start), true);
    item.localPart = JoinTokens(address.subspan(start, at - start));
    return item;
}

// IsWrittenAs compares entries by this text, so a missing local part and a written "Postmaster"
// count as the same address.
std::string AddressAsWritten(const TRFCAddressItem& item) {
    std::string address = item.route.empty() ? "" : item.route + ':';
    address += item.localPart.empty() ? "Postmaster" : item.localPart;
    if (!item.domain.empty()) address += '@' + item.domain;
    return address;
}

std::string WithoutParentheses(std::string_view comment) {
    return comment.size() >= 2 && comment.front() == '(' ? std::string(comment.substr(1, comment.size() - 2))
                                                         : std::string(comment);
}

// Removes the marks with which a name could change places with the address that is shown after it. Names in
// right-to-left scripts don't need them.
std::string WithoutTurns(std::string text) {
    for (const std::string_view mark :
         {"\u202A", "\u202B", "\u202C", "\u202D", "\u202E", "\u2066", "\u2067", "\u2068", "\u2069"})
        if (text.find(mark) != text.npos) text = ReplaceAll(std::move(text), mark, "");
    return text;
}

std::string WithoutControls(std::string text) {
    // The byte is taken as unsigned because the bytes of UTF-8 characters may be negative as char
    // and would be blanked too.
    std::ranges::replace_if(text, [](unsigned char c) { return c < ' '; }, ' ');
    return WithoutTurns(std::move(text));
}

std::string WithoutGaps(std::string text) { return WithSingleSpaces(WithoutControls(std::move(text))); }

// Balanced parentheses need no escapes.
std::string CommentOf(const std::string& text) {
    int depth = 0;
    // The loop stops once a ")" has no partner, so ")(" ends at -1 and is escaped although its
    // counts match. "(Q)" goes to 1 and back to 0 and stays as it is, unless the text also has a
    // backslash.
    for (std::size_t i = 0; i < text.size() && depth >= 0; ++i)
        depth += text[i] == '(' ? 1 : text[i] == ')' ? -1 : 0;
    const bool isSafe = depth == 0 && text.find('\\') == std::string::npos;
    return '(' + (isSafe ? text : QuoteSpecials(text, QuoteFor::Comment)) + ')';
}

// Some programs encode what they take for a name.
bool IsEncodedName(const TRFCAddressItem& item) {
    return item.route.empty() && item.domain.empty() && item.localPart.find("=?") != std::string::npos;
}

// Returns the address alone, as UTF-8. Decoding never turns it into another kind of entry.
TRFCAddressItem DecodeAddress(const TRFCAddressItem& item, const Charset* unlabelled) {
    const auto decode = [&](const std::string& raw) {
        return WithoutControls(IsValidUtf8(raw) ? raw
                                                : (unlabelled ? *unlabelled : DefaultCharset()).Decode(raw));
    };
    TRFCAddressItem address{.route = decode(item.route),
                            .localPart = decode(item.localPart),
                            .domain = WithReadableDomains('@' + decode(item.domain)).substr(1)};
    if (IsEncodedName(item)) {
        address.localPart =
            QuotePhraseIfNeeded(WithoutControls(DecodeHeaderText(item.localPart, unlabelled)));
        MakeOrdinaryRecipient(address);
    }
    return address;
}

}

std::string TRFCAddressItem::GetDisplayName(const Charset* unlabelled) const {
    if (name.empty()) return GetCommentText(unlabelled);
    // Quotes are removed before decoding, so that those inside an encoded word are kept.
    return WithoutTurns(DecodeHeaderText(UnquoteText(name), unlabelled));
}

std::string TRFCAddressItem::GetCommentText(const Charset* unlabelled) const {
    return WithoutTurns(DecodeHeaderText(GetRawCommentText(), unlabelled));
}

std::string TRFCAddressItem::GetRawCommentText() const { return UnquoteText(WithoutParentheses(comment)); }

std::string TRFCAddressItem::GetAddress() const {
    const std::string address = AddressAsWritten(*this);
    return IsEncodedName(*this) ? DecodeHeaderText(address) : address;
}

std::string TRFCAddressItem::GetFullAddress() const {
    std::string text = name.empty() ? "" : name + ' ';
    const std::string address = AddressAsWritten(*this);
    // A route needs the brackets even without a name. Outside them its commas would part entries
    // and its colon would be read as the end of a group's name.
    text += text.empty() && route.empty() ? address : '<' + address + '>';
    if (!comment.empty()) text += ' ' + comment;
    return text;
}

std::string TRFCAddressItem::GetFullText(const Charset* unlabelled) const {
    const TRFCAddressItem address = DecodeAddress(*this, unlabelled);
    TRFCAddressItem decoded = address;
    if (!name.empty()) decoded.name = QuotePhraseIfNeeded(WithoutGaps(GetDisplayName(unlabelled)));
    if (!comment.empty()) decoded.comment = CommentOf(WithoutGaps(GetCommentText(unlabelled)));
    // The full entry is tried first, then the address alone. If neither reads back as this
    // address, the address is returned as one quoted string.
    for (const std::string& text : {decoded.GetFullAddress(), address.GetFullAddress()})
        if (address.IsWrittenAs(text)) return text;
    return '"' + QuoteSpecials(AddressAsWritten(address)) + '"';
}

bool TRFCAddressItem::IsWrittenAs(std::string_view text) const {
    // An unclosed quote or comment would swallow the entry that follows.
    const TRFCAddressList read(std::string(text) + ", next");
    // The domain is compared apart from the joined text, because a local part "a@b" without a
    // domain is written just like "a" at "b".
    return read.size() == 2 && read[1] == TRFCAddressItem{.localPart = "next"} && read[0].domain == domain &&
           AddressAsWritten(read[0]) == AddressAsWritten(*this);
}

void TRFCAddressItem::SetDisplayName(std::string_view text) {
    const std::string encoded =
        EncodeHeaderText(text, DefaultCharset(), {.use = HeaderUse::Phrase, .separator = " "});
    name = encoded == text ? QuotePhraseIfNeeded(text) : encoded;
}

void TRFCAddressList::Parse(std::string_view rawLine) {
    // A long line goes through in pieces, so that its tokens are never all in memory.
    // One entry that is longer than any should be ends the list.
    constexpr std::size_t kUsual = 4096, kMost = 200'000;
    // Between its escapes Japanese text is made of commas, quotes and angle brackets.
    std::string japanese;
    // From here on rawLine points into the decoded copy, which must therefore live as long as the
    // loop.
    if (HasJapaneseEscapes(rawLine)) rawLine = japanese = DefaultCharset().Decode(rawLine);
    std::vector<TRFCToken> tokens;
    std::size_t at = 0;
    for (std::size_t count = kUsual; items_.size() < kMaxEntries;) {
        TokenizeRFC822(rawLine, at, count, tokens);
        const bool isLast = at >= rawLine.size() || tokens.size() > kMost;
        const std::size_t done = ParseEntries(tokens, isLast);
        if (isLast) return;
        // The tokens of an unfinished entry stay and are scanned again from the first one, because
        // ParseEntries keeps no bracket state between calls.
        tokens.erase(tokens.begin(), tokens.begin() + static_cast<std::ptrdiff_t>(done));
        // Nothing consumed means that one entry fills all the tokens so far. Doubling the count
        // keeps the number of fresh scans small.
        count = done > 0 ? kUsual : 2 * tokens.size();
    }
}

std::size_t TRFCAddressList::ParseEntries(std::span<const TRFCToken> tokens, bool isLast) {
    // The last call takes one step past the end, where the entry that no separator follows is
    // closed.
    const std::size_t end =
        isLast ? tokens.size() + 1 : tokens.size() - std::min(tokens.size(), kLongestRoute);
    std::size_t start = 0;
    bool hasBrackets = false, inBrackets = false;
    for (std::size_t i = 0; i < end && items_.size() < kMaxEntries; ++i) {
        if (i < tokens.size()) {
            if (tokens[i].Is('<') && !hasBrackets) {
                hasBrackets = inBrackets = true;
                // The jump lands on the route's colon, past the commas that would split the entry.
                // In "<@a,@b:c@d>" the route has 5 tokens, so i goes from 0 to 6.
                if (const std::size_t route = RouteSize(tokens.subspan(i + 1))) i += route + 1;
            }
            if (tokens[i].Is('>')) inBrackets = false;
            if (tokens[i].Is(':') && !inBrackets) start = i + 1; // after the name of a group
            // Brackets do not protect a comma, so an unclosed "<" spoils only its own entry: "Ann
            // <a@b, c@d" still gives two.
            if (!tokens[i].Is(',') && !tokens[i].Is(';')) continue;
        }
        TRFCAddressItem item = ReadEntry(tokens.subspan(start, i - start));
        // A range with only a comment, or with nothing at all, is dropped, as between the ":" and
        // ";" of "undisclosed-recipients:;".
        if (!item.name.empty() || !item.localPart.empty() || !item.domain.empty())
            items_.push_back(std::move(item));
        start = i + 1;
        hasBrackets = inBrackets = false;
    }
    // After a last call this may be one more than the number of tokens. Parse returns before it
    // would use it then.
    return start;
}

std::string TRFCAddressList::ToHeaderText() const {
    std::string text;
    for (const TRFCAddressItem& item : items_) text += (text.empty() ? "" : ", ") + item.GetFullAddress();
    return text;
}

std::string TRFCAddressList::ToText(const Charset* unlabelled) const {
    std::string text;
    for (const TRFCAddressItem& item : items_)
        text += (text.empty() ? "" : ", ") + item.GetFullText(unlabelled);
    return text;
}

const TRFCAddressItem& TRFCAddressList::operator[](std::size_t index) const {
    static const TRFCAddressItem none;
    return index < items_.size() ? items_[index] : none;
}

void TRFCAddressList::Delete(std::size_t index) {
    if (index < items_.size()) items_.erase(items_.begin() + static_cast<std::ptrdiff_t>(index));
}

NameAndAddress ExtractAddrInfo(std::string_view value) {
    const TRFCAddressList list(value);
    if (list.empty()) return {};
    const TRFCAddressItem& item = list[0];
    NameAndAddress info;
    info.name = item.name.empty() ? WithoutParentheses(item.comment) : item.name;
    if (info.name.starts_with('"')) info.name = UnquoteText(info.name);
    // Unlike GetAddress, this decodes nothing and leaves a missing local part empty.
    info.address = (item.route.empty() ? "" : item.route + ':') + item.localPart +
                   (item.domain.empty() ? "" : '@' + item.domain);
    if (info.address.empty()) info.address = info.name;
    if (info.name.empty()) info.name = info.address;
    return info;
}

std::string ExtractAddress(std::string_view value) { return ExtractAddrInfo(value).address; }

std::vector<std::string> SplitAddressList(std::string_view text) {
    std::vector<std::string> pieces;
    bool quoted = false, comment = false;
    std::size_t start = 0;
    for (std::size_t i = 0; i <= text.size(); ++i) {
        // One step past the end acts as a comma, so that the last piece is closed like the others.
        const char c = i < text.size() ? text[i] : ',';
        if (i < text.size()) {
            if (c == '\\') {
                if (i + 1 < text.size()) ++i;
                continue;
            }
            if (c == '"' && !comment) quoted = !quoted;
            if (!quoted && (c == '(' || c == ')')) comment = c == '(';
            if (quoted || comment || (c != ',' && c != ';')) continue;
        }
        const std::string_view piece = Trim(text.substr(start, i - start));
        if (!piece.empty()) pieces.emplace_back(piece);
        start = i + 1;
    }
    return pieces;
}

}
