/*
 * Turns raw header values and MIME parameters into UTF-8 text and back. Decoding unfolds the
 * value, then HeaderDecoder goes from one "=?" to the next, gathers neighbouring words as bytes
 * and converts them in one go when plain text, another charset or encoding, or the value's end
 * closes the run. Encoding first tries to do without encoded words, then settles charset and mode,
 * and WordEncoder cuts the text into pieces that fit a line. The parameter functions reuse both
 * paths and add %XX escapes and numbered pieces. Decoded text is appended to one string, so
 * helpers note where their own part starts.
 */
#include "message/charsets/HeaderText.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <vector>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "message/charsets/Base64Blocks.h"
#include "message/charsets/HexDigits.h"
#include "message/charsets/TransferCoders.h"

namespace mailer {

namespace {

using Byte = unsigned char;

// Bounds the search for "?" in TakeWord, so a value full of stray "=?" costs a fixed amount of
// work at each of them and decoding stays linear.
constexpr std::size_t kMaxCharsetName = 60;

// Bytes from 128 up fail whether char is signed or not: they are either negative or above 126.
constexpr bool IsPlain(char c) { return c >= ' ' && c < 127; }

// A value and not a function, so that algorithms take it in.
constexpr auto IsControl = [](char c) { return c >= '\0' && c < ' '; };

bool IsPlainText(std::string_view text) {
    bool plain = true; // no early end: so the compiler takes many characters at once
    for (char c : text) plain &= IsPlain(c);
    return plain;
}

// On one line: a fold and the spaces around it become one space, tabs and NULs become spaces.
std::string Unfold(std::string_view rawValue) {
    // The loop relies on this trim. front() is read after a line break without a check for the
    // end, and back() is read on the line built so far, so a break must not be the first or last
    // thing in the value.
    rawValue = Trim(rawValue);
    std::string line;
    line.reserve(rawValue.size());
    while (!rawValue.empty()) {
        const auto control = std::find_if(rawValue.begin(), rawValue.end(), IsControl);
        const auto length = static_cast<std::size_t>(control - rawValue.begin());
        line += rawValue.substr(0, length);
        if (length == rawValue.size()) break;
        const char c = *control;
        rawValue.remove_prefix(length + 1);
        if (c == '\r' || c == '\n') {
            while (IsSpace(rawValue.front())) rawValue.remove_prefix(1);
            // A tab or space before the break has already left a space in the line, so "a \r\n\tb"
            // becomes "a b" with one space.
            if (line.back() != ' ') line += ' ';
        } else {
            line += c == '\t' || c == '\0' ? ' ' : c;
        }
    }
    return line;
}

// Decoded text may hold what would end or cut a header line once it is written again.
void BlankControls(std::string& text, std::size_t from = 0) {
    // Replaces one byte by one, so the length and positions in the text stay valid. Text before
    // `from` is left alone.
    for (std::size_t i = from; i < text.size(); ++i)
        if (text[i] == '\r' || text[i] == '\n' || text[i] == '\0') text[i] = ' ';
}

void AppendUnlabelled(std::string& text, std::string_view rawText, const Charset* charset) {
    if (IsPlainText(rawText)) {
        text += rawText;
        return;
    }
    const std::size_t start = text.size();
    // The given charset gets its turn last. Text beyond ASCII that is valid UTF-8 is rarely
    // anything else, so it overrides a label that says otherwise, and so do Japanese escape codes.
    if (!charset || !charset->IsAsciiCompatible() || HasJapaneseEscapes(rawText) || IsValidUtf8(rawText))
        DefaultCharset().DecodeTo(text, rawText);
    else
        charset->DecodeTo(text, rawText);
    BlankControls(text, start);
}

// Appends the text, replacing each `escape` and its two hexadecimal digits by the byte, and "_" in Q words by
// a space.
void AppendUnescaped(std::string& bytes, std::string_view text, char escape) {
    // With '%' the blank is a space, which maps to itself, so underscores in extended parameters
    // survive.
    const char blank = escape == '=' ? '_' : ' ';
    const std::size_t old = bytes.size();
    // The result is never longer than the input, so the space is reserved once, filled through a
    // raw pointer and cut back at the end. "a_b=21" takes 6 bytes at first and ends as the 4 bytes
    // "a b!". The text must not be a view into `bytes`, because this may reallocate.
    bytes.resize(old + text.size());
    char* out = bytes.data() + old;
    for (const char* in = text.data(), *end = in + text.size(); in != end; ++in) {
        // Two characters must follow the escape. One that is cut off or has no hexadecimal digits
        // is copied as it stands.
        const int byte = *in == escape && end - in > 2 ? detail::ByteOfHex(in + 1) : -1;
        *out++ = byte >= 0 ? static_cast<char>(byte) : *in == blank ? ' ' : *in;
        if (byte >= 0) in += 2;
    }
    bytes.resize(static_cast<std::size_t>(out - bytes.data()));
}

// The views point into the value being decoded and are valid as long as it is. The length runs
// from "=?" to the closing "?=" inclusive, so the caller can skip the whole word.
struct EncodedWord {
    std::string_view charset; // without a language
    char encoding = 0;        // upper case
    std::string_view text;
    std::size_t length = 0;
};

// The encoded word at the front of a text that begins with "=?". One that the value's end cuts is taken too.
std::optional<EncodedWord> TakeWord(std::string_view value) {
    const std::size_t nameEnd = value.substr(0, kMaxCharsetName + 3).find('?', 2);
    if (nameEnd == std::string_view::npos) return std::nullopt;
    // Leaves room for three characters between the question marks, so that an encoding letter with
    // a space on both sides, as in "? B ?", is still accepted.
    const std::size_t textStart = value.substr(0, nameEnd + 5).find('?', nameEnd + 1);
    if (textStart == std::string_view::npos) return std::nullopt;
    const std::string_view name = value.substr(2, nameEnd - 2);
    const std::string_view letter = Trim(value.substr(nameEnd + 1, textStart - nameEnd - 1));
    if (name.find(' ') != std::string_view::npos || letter.size() > 1) return std::nullopt;
    EncodedWord word;
    word.charset = name.substr(0, name.find('*'));
    // A missing letter gives 0, which AddWord treats like an unknown encoding: the text is taken
    // as raw bytes.
    word.encoding = letter.empty() ? '\0' : ToUpperAscii(letter[0]);
    // The search starts after the second separator. In "=?x?Q?=41?=" the "?=" before "41" belongs
    // to the separator and the first escape and must not end the word.
    const std::size_t end = value.find("?=", textStart + 1);
    word.text = value.substr(textStart + 1, end == std::string_view::npos ? end : end - textStart - 1);
    word.length = end == std::string_view::npos ? value.size() : end + 2;
    return word;
}

// Whether Base64 text can be what an encoder made of whole bytes, with or without its padding.
bool IsCompleteBase64(std::string_view text) {
    if (text.size() % 4 == 0) return true;
    // An empty text has returned above, so back() is valid. The position of a digit in the
    // alphabet is its value.
    const std::size_t last = detail::kBase64Digits.find(text.back());
    if (text.size() % 4 == 1 || last == std::string_view::npos) return false;
    // Two leftover digits hold 12 bits for one byte, three hold 18 bits for two, and an encoder
    // sets the spare 4 or 2 bits to zero. "QQ" ends in 16, whose low four bits are zero, so it is
    // complete. "QUJ" ends in 9, whose low two bits are 1, so the text was cut there.
    return (last & (text.size() % 4 == 2 ? 0x0F : 0x03)) == 0;
}

// Decodes adjacent B words. Some senders omit the padding of each word; others cut one Base64 text anywhere.
std::string DecodeBase64Words(const std::vector<std::string_view>& words) {
    // One incomplete word is enough to treat all of them as a single text cut in places. Padding
    // would then put a false end in the middle. If all are complete, each is filled up to a
    // multiple of four, so that the next one starts on a fresh group.
    const bool areComplete = std::ranges::all_of(words, IsCompleteBase64);
    std::string joined;
    for (std::string_view word : words) {
        joined += word;
        if (areComplete) joined.append((4 - word.size() % 4) % 4, '=');
    }
    return DecodeTransfer(TransferEncoding::Base64, joined);
}

// Decodes one value per object: Decode moves the result out. The words it collects are views into
// that value, which must stay alive until Decode returns.
class HeaderDecoder {
public:
    HeaderDecoder(const Charset* unlabelled, HeaderUse use) : unlabelled_(unlabelled), use_(use) {}

    std::string Decode(std::string_view value) {
        text_.reserve(value.size());
        std::size_t plainStart = 0;
        for (std::size_t at = value.find("=?"); at != std::string_view::npos; at = value.find("=?", at)) {
            const auto word = TakeWord(value.substr(at));
            if (!word) {
                at += 2;
                continue;
            }
            const std::string_view plain = value.substr(plainStart, at - plainStart);
            // Spaces between two encoded words are not part of the text and are dropped. Before
            // the first word `any_` is still false, so leading plain text is kept.
            const bool adjacent = any_ && plain.find_first_not_of(' ') == std::string_view::npos;
            if (!adjacent) AddPlain(plain);
            AddWord(*word);
            plainStart = at += word->length;
        }
        // Needed even if nothing is left, because AddPlain is what closes the last run of words.
        AddPlain(value.substr(plainStart));
        return std::move(text_);
    }

private:
    void AddPlain(std::string_view plain) {
        // Must come first: the pending words stand before this text, and their quoting depends on
        // `quoted_` as it was before it.
        EndWords();
        const std::size_t start = text_.size();
        AppendUnlabelled(text_, plain, unlabelled_);
        if (use_ != HeaderUse::Phrase) return;
        for (std::size_t i = start; i < text_.size(); ++i) {
            if (text_[i] == '"') quoted_ = !quoted_;
            if (text_[i] == '\\') ++i;
        }
    }

    // Words of one charset and encoding are one text: senders cut them inside of characters.
    void AddWord(const EncodedWord& word) {
        // The language is already off the charset's name, so "utf-8*en" and "UTF-8" continue the
        // same run.
        if (any_ && (word.encoding != encoding_ || !EqualNoCase(word.charset, charset_))) EndWords();
        any_ = true;
        encoding_ = word.encoding;
        charset_ = word.charset;
        if (encoding_ == 'B')
            base64_.push_back(word.text);
        else if (encoding_ == 'Q')
            AppendUnescaped(bytes_, word.text, '=');
        else
            bytes_ += word.text;
    }

    void EndWords() {
        if (!any_) return;
        any_ = false;
        // The B words are decoded together here and not as they arrive, since whether to pad them
        // depends on the whole run.
        if (!base64_.empty()) bytes_ = DecodeBase64Words(base64_);
        const std::size_t start = text_.size();
        CharsetOf(charset_).DecodeTo(text_, bytes_);
        base64_.clear();
        bytes_.clear();
        while (text_.size() > start && text_.back() == '\0') text_.pop_back();
        BlankControls(text_, start);
        if (use_ == HeaderUse::Phrase) QuoteFrom(start);
    }

    // Keeps a decoded name from splitting an address list: Doe, Jane becomes "Doe, Jane" in
    // quotes. Inside a quoted string of the plain text the quotes are already there, so the word
    // is just escaped.
    void QuoteFrom(std::size_t start) {
        if (text_.find_first_of("\",;<>", start) == std::string::npos) return;
        // Backslashes go first. The other way round, those added before quotes would be doubled
        // too.
        const std::string word = ReplaceAll(ReplaceAll(text_.substr(start), "\\", "\\\\"), "\"", "\\\"");
        text_.replace(start, std::string::npos, quoted_ ? word : '"' + word + '"');
    }

    const Charset* unlabelled_;
    HeaderUse use_;
    std::string text_;
    bool quoted_ = false; // inside a quoted string of the plain text

    // The words collected so far.
    bool any_ = false;
    char encoding_ = 0;
    std::string_view charset_;
    std::vector<std::string_view> base64_;
    std::string bytes_;
};

// Characters that a Q word contains unencoded. In a phrase the standard leaves few of them.
bool IsSafeInQ(char c, HeaderUse use) {
    if (use == HeaderUse::Phrase)
        return IsDigit(c) || IsAsciiLetter(c) || std::string_view("!*+-/").find(c) != std::string_view::npos;
    return IsPlain(c) && std::string_view(" \",;=?\\_").find(c) == std::string_view::npos;
}

// Holds references to the charset and the options, so both must outlive it.
class WordEncoder {
public:
    WordEncoder(const Charset& charset, const HeaderEncodeOptions& options, std::string_view rawText)
        : charset_(charset), options_(options), mode_(options.mode) {
        // Automatic, and Plain where plain text was not possible, take the shorter form. Six bytes
        // with one of them above 127, five of them letters, need 8 characters in Q against an
        // estimated 75 / 6 = 12 in B, so Q wins. Six such high bytes need 18, so B wins.
        if (mode_ != HeaderEncoding::QWords && mode_ != HeaderEncoding::BWords &&
            mode_ != HeaderEncoding::MarkedWords) {
            const std::size_t lengthB = (rawText.size() * 8 + 27) / 6; // (n + 3) * 4 / 3, rounded
            mode_ = lengthB < QLength(rawText) ? HeaderEncoding::BWords : HeaderEncoding::QWords;
        }
        prefix_ = "=?" + charset.Name() + (mode_ == HeaderEncoding::BWords ? "?B?" : "?Q?");
    }

    std::string Encode(std::string_view text) const {
        std::string words;
        while (!text.empty()) {
            const std::size_t overhead = prefix_.size() + 2;
            // A charset name of five letters has an overhead of 12 and leaves 63 characters. With
            // 20 already on the first line, the first word gets 43. The minimum of 16 takes
            // precedence over the line length, so that a long name or column still leaves a usable
            // word.
            std::size_t room = kMaxWord - std::min(overhead, kMaxWord - kMinText);
            if (words.empty())
                room = std::max(room - std::min(room, options_.column), kMinText);
            else
                words += options_.separator;
            words += prefix_ + TakePiece(text, room) + "?=";
        }
        return words;
    }

private:
    static constexpr std::size_t kMaxWord = 75, kMinText = 16;

    std::size_t QLength(std::string_view rawText) const {
        std::size_t length = rawText.size();
        // A space counts as one character because it is written as "_". Other escaped bytes take
        // three.
        for (char c : rawText) length += c == ' ' || IsSafeInQ(c, options_.use) ? 0 : 2;
        return length;
    }

    // In a phrase, spaces and punctuation would split the address list.
    bool MayStayInMarkedWord(char c) const {
        if (static_cast<Byte>(c) >= 128) return true;
        return options_.use == HeaderUse::Text && IsPlain(c) && c != '=' && c != '?' && c != '_';
    }

    std::string EncodeBytes(std::string_view rawText) const {
        if (mode_ == HeaderEncoding::BWords) return crypto::Base64(rawText);
        const bool marked = mode_ == HeaderEncoding::MarkedWords;
        std::string word;
        for (char c : rawText) {
            // An underscore fails both tests and is escaped, since a plain one would read back as
            // a space. In a marked word of Text a space passes the second test and stays a space.
            if (IsSafeInQ(c, options_.use) || (marked && MayStayInMarkedWord(c))) {
                word += c;
            } else if (c == ' ') {
                word += '_';
            } else {
                word += '=';
                word += HexOfBytes({&c, 1});
            }
        }
        return word;
    }

    // Encodes the longest beginning that fits, at least one character, and takes it off the text. Each piece
    // is converted alone, so that charsets with shifts begin and end each word in their first state.
    std::string TakePiece(std::string_view& text, std::size_t room) const {
        std::size_t fits = 0, tooLong = room * 4; // a character has at most four bytes here
        std::string best;
        // A binary search over byte counts, as the encoded length is known only after conversion.
        // `best` is the word for the text cut at `fits`, and `tooLong` is taken not to fit. With
        // room 63 the first try is 126 bytes.
        while (fits + 1 < tooLong) {
            const std::size_t middle = (fits + tooLong) / 2;
            std::string_view piece = CutUtf8(text, middle);
            if (piece.empty()) piece = FirstCharacter(text);
            std::string word = EncodeBytes(charset_.EncodeLossy(piece));
            // A single character is accepted even if it is too long. Otherwise nothing would be
            // taken off the text and Encode would not end.
            if (word.size() <= room || piece.size() == FirstCharacter(text).size()) {
                best = std::move(word);
                fits = std::max(middle, piece.size());
                if (piece.size() == text.size()) break;
            } else {
                tooLong = middle;
            }
        }
        text.remove_prefix(std::max(CutUtf8(text, fits).size(), FirstCharacter(text).size()));
        return best;
    }

    static std::string_view FirstCharacter(std::string_view text) {
        std::string_view rest = text;
        TakeCharacter(rest);
        return text.substr(0, text.size() - rest.size());
    }

    const Charset& charset_;
    const HeaderEncodeOptions& options_;
    HeaderEncoding mode_;
    std::string prefix_;
};

// Whether a header can contain the text unencoded: it reads back unchanged, and can be folded.
bool NeedsNoWords(std::string_view text) {
    // A run without spaces offers no place to fold: 900 characters pass, 901 are sent as words,
    // which can be separated.
    constexpr std::size_t kMaxUnbroken = 900;
    std::size_t unbroken = 0;
    for (char c : text) {
        if (!IsPlain(c)) return false;
        unbroken = c == ' ' ? 0 : unbroken + 1;
        if (unbroken > kMaxUnbroken) return false;
    }
    // A literal "=?" must be encoded, or a reader could take it for the start of a word.
    return text.find("=?") == std::string_view::npos;
}

// Percent sign, apostrophe and asterisk are excluded because they have a meaning of their own in
// extended parameters.
bool IsAttributeCharacter(char c) {
    return IsPlain(c) && std::string_view(" *'%()<>@,;:\\\"/[]?=").find(c) == std::string_view::npos;
}

}

std::string DecodeHeaderText(std::string_view rawValue, const Charset* unlabelled, HeaderUse use) {
    rawValue = Trim(rawValue);
    if (IsPlainText(rawValue) && rawValue.find("=?") == std::string_view::npos) return std::string(rawValue);
    // Saves a copy for values without folds. Otherwise the unfolded temporary lives until Decode
    // has returned, which is as long as the decoder's views need it.
    const bool oneLine = std::none_of(rawValue.begin(), rawValue.end(), IsControl);
    HeaderDecoder decoder(unlabelled, use);
    std::string text = oneLine ? decoder.Decode(rawValue) : decoder.Decode(Unfold(rawValue));
    // These marks make letters run backwards, also those of the address that is shown after a name.
    for (const std::string_view mark : {"\u202D", "\u202E"})
        if (text.find(mark) != text.npos) text = ReplaceAll(std::move(text), mark, "");
    return text;
}

std::string EncodeHeaderText(std::string_view text, const Charset& charset,
                             const HeaderEncodeOptions& options) {
    std::string line = CleanUtf8(text);
    BlankControls(line);
    if (NeedsNoWords(line)) return line;
    // The converted bytes serve to choose the charset and the mode. The words themselves are made
    // from the UTF-8 line, piece by piece.
    auto rawText = charset.IsAsciiCompatible() ? charset.Encode(line) : std::nullopt;
    const Charset& used = rawText ? charset : Utf8Charset();
    if (!rawText) rawText = line;
    // Readers assume that unmarked text is in the message's charset, and a header cannot hold escape codes.
    const bool isReadable = &used == &charset && std::none_of(rawText->begin(), rawText->end(), IsControl);
    if (options.mode == HeaderEncoding::Plain && isReadable) return *rawText;
    return WordEncoder(used, options, *rawText).Encode(line);
}

ParameterName SplitParameterName(std::string_view rawName) {
    ParameterName name{Trim(rawName), std::nullopt, false};
    if (name.name.ends_with('*')) {
        name.extended = true;
        name.name.remove_suffix(1);
    }
    const std::size_t star = name.name.rfind('*');
    if (star == std::string_view::npos) return name;
    const std::string_view digits = name.name.substr(star + 1);
    std::uint32_t piece = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), piece);
    // All that follows the star must be a number that fits 32 bits. In "name*x" or "name*"
    // followed by 4294967296 the star stays part of the name.
    if (error == std::errc() && end == digits.data() + digits.size()) {
        name.piece = piece;
        name.name = name.name.substr(0, star);
    }
    return name;
}

std::string DecodeParameter(std::span<const ParameterPiece> pieces, const Charset* unlabelled) {
    std::vector<ParameterPiece> sorted(pieces.begin(), pieces.end());
    // Pieces with the same number keep the order in which they were given.
    std::stable_sort(sorted.begin(), sorted.end(),
                     [](const ParameterPiece& a, const ParameterPiece& b) { return a.number < b.number; });
    std::string bytes;
    std::string_view charset;
    bool extended = false;
    for (std::size_t i = 0; i < sorted.size(); ++i) {
        std::string_view value = sorted[i].rawValue;
        if (!sorted[i].extended) {
            bytes += value;
            continue;
        }
        extended = true;
        const std::size_t language = value.find('\'');
        const std::size_t start =
            language == std::string_view::npos ? language : value.find('\'', language + 1);
        // The charset and language are looked for in the lowest piece alone; apostrophes in later
        // ones are data.
        if (i == 0 && start != std::string_view::npos) {
            charset = value.substr(0, language);
            value.remove_prefix(start + 1);
        }
        // Bytes are joined before conversion because a character can be cut between pieces:
        // "utf-8''%C3" and "%A9" give one "é".
        AppendUnescaped(bytes, value, '%');
    }
    if (!extended) return DecodeHeaderText(bytes, unlabelled);
    std::string text;
    if (const Charset* known = FindCharset(charset))
        known->DecodeTo(text, bytes);
    else
        AppendUnlabelled(text, bytes, unlabelled);
    BlankControls(text);
    return text;
}

std::string EncodeParameter(std::string_view name, std::string_view text, std::string_view separator) {
    constexpr std::size_t kMaxPlain = 200, kMaxLine = 75;
    std::string value = CleanUtf8(text);
    BlankControls(value);
    const std::string start = ";" + std::string(separator) + std::string(name);
    const bool plain = value.size() <= kMaxPlain && NeedsNoWords(value);
    // The column counts the space at the start of the folded line, the name, the equals sign and
    // the opening quote.
    const HeaderEncodeOptions words{
        .use = HeaderUse::Phrase, .separator = separator, .column = name.size() + 3};
    const std::string simple = start + "=\"" +
                               (plain ? ReplaceAll(ReplaceAll(value, "\\", "\\\\"), "\"", "\\\"")
                                      : EncodeHeaderText(value, Utf8Charset(), words)) +
                               '"';
    if (plain) return simple;

    // The charset goes into the first piece alone, where DecodeParameter expects it.
    std::vector<std::string> pieces{"utf-8''"};
    for (std::string_view rest = value; !rest.empty();) {
        const std::string_view before = rest;
        TakeCharacter(rest);
        std::string character;
        for (char c : before.substr(0, before.size() - rest.size()))
            character += IsAttributeCharacter(c) ? std::string(1, c) : '%' + HexOfBytes({&c, 1});
        // The 8 covers the leading space, two asterisks, up to three digits, the equals sign and
        // the semicolon. For "filename" a piece can thus have 59 characters. Characters are added
        // whole, so their escapes are not split between pieces.
        if (name.size() + 8 + pieces.back().size() + character.size() > kMaxLine) pieces.emplace_back();
        pieces.back() += character;
    }
    // The exact form comes first: some readers take the first one that they understand, and only the first
    // word of several.
    std::string parameter;
    // One piece is written as "name*=", several as "name*0*=", "name*1*=" and so on.
    for (std::size_t i = 0; i < pieces.size(); ++i)
        parameter += start + (pieces.size() > 1 ? '*' + std::to_string(i) : "") + "*=" + pieces[i];
    return parameter + simple;
}

}
