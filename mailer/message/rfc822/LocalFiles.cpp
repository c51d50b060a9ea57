/*
 * Handles header fields and recipients that stand for files on this computer. NamesLocalFiles
 * detects such fields in a message, and CopyWithoutLocalFiles disables them by changing one byte
 * of each name, so no offset in the message moves. SplitFileNames cuts a field value into names
 * and asks a LocalFileFinder which of them exist. TSubstList is filled by Parse and then queried
 * by Lookup.
 */
#include "message/rfc822/LocalFiles.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/Tokens.h"

namespace mailer {

namespace {

// Each name begins with X, so writing N over the first letter is enough to make it match none of
// them. A name added here must keep that property.
constexpr std::array<std::string_view, 4> kLocalFields = {"X-Content-File", "X-JOX-FILES", "X-JOX-MESSAGES",
                                                          "X-JOX-FILES-SUBST"};

// The offsets cover the piece as it stands in the value, with quotes and blanks, so that
// SplitFileNames can rejoin pieces from the original. The text has neither the quotes nor the
// outer blanks.
struct NamePiece {
    std::size_t begin, end;
    std::string text;
};

// At commas and semicolons outside of quotes.
std::vector<NamePiece> CutNames(std::string_view value) {
    std::vector<NamePiece> pieces;
    NamePiece piece{0, 0, {}};
    bool quoted = false;
    // The extra turn at value.size() closes the last piece. An unclosed quote makes the rest of
    // the value one piece.
    for (std::size_t i = 0; i <= value.size(); ++i) {
        const bool atEnd = i == value.size();
        if (atEnd || (!quoted && (value[i] == ',' || value[i] == ';'))) {
            piece.end = i;
            piece.text = Trim(piece.text);
            if (!piece.text.empty()) pieces.push_back(std::move(piece));
            piece = {i + 1, 0, {}};
        } else if (value[i] == '"') {
            quoted = !quoted;
        } else {
            // A backslash is a part of old paths; it escapes only quotes.
            if (value[i] == '\\' && i + 1 < value.size() && value[i + 1] == '"') ++i;
            piece.text += value[i];
        }
    }
    return pieces;
}

}

bool IsLocalField(std::string_view name) {
    return std::any_of(kLocalFields.begin(), kLocalFields.end(),
                       [&](std::string_view local) { return EqualNoCase(name, local); });
}

bool NamesLocalFiles(const TRFCMessage& message) {
    // The message counts parts at every depth, so nested ones need no recursion.
    for (std::size_t i = 0; i < message.GetPartCount(); ++i) {
        const HeaderFields fields = message.GetPart(i).Headers();
        for (std::string_view name : kLocalFields)
            if (fields.Has(name)) return true;
    }
    return false;
}

Status CopyWithoutLocalFiles(const TRFCMessage& message, OutputStream& output) {
    // The offset of the next byte to copy. For a part at 500 with a field at 40, the bytes up to
    // 540 are copied, N replaces byte 540 and copying resumes at 541. Fields must come in
    // ascending order, or end - copied would wrap around.
    std::uint64_t copied = 0;
    const auto copyTo = [&](std::uint64_t end) -> Status {
        const Result<std::uint64_t> done = CopyStream(*message.Raw(copied, end - copied), output);
        copied = end;
        return done ? Status() : Status(done.error());
    };
    for (std::size_t i = 0; i < message.GetPartCount(); ++i) {
        const TRFCMessagePart part = message.GetPart(i);
        const HeaderFields fields = part.Headers();
        for (std::size_t f = 0; f < fields.Count(); ++f) {
            if (!IsLocalField(fields.Name(f))) continue;
            Status status = copyTo(part.Offset() + fields.Position(f).begin);
            if (status) status = output.Write("N");
            if (!status) return status;
            ++copied;
        }
    }
    return copyTo(message.Size());
}

bool IsLocalRecipient(const TRFCAddressItem& item) {
    return item.domain.empty() &&
           (EqualNoCase(item.localPart, "LIST") || EqualNoCase(item.localPart, "FILE"));
}

void MakeOrdinaryRecipient(TRFCAddressItem& item) {
    // The quotes become part of localPart, so IsLocalRecipient no longer matches and a second call
    // changes nothing.
    if (IsLocalRecipient(item)) item.localPart = '"' + item.localPart + '"';
}

std::vector<std::string> SplitFileNames(std::string_view value, const LocalFileFinder& finder, bool isOurs) {
    const std::vector<NamePiece> pieces = CutNames(value);
    const auto isFile = [&](const std::string& name) { return finder.Find(name, isOurs).has_value(); };
    std::vector<std::string> names;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
        names.push_back(pieces[i].text);
        if (isFile(names.back())) continue;
        constexpr std::size_t kMostPieces = 10;
        // Tries the shortest join first. If neither piece of `a, b.txt` is a file, the original
        // text from 0 to 8 is looked up, comma included. The limit keeps this to ten lookups per
        // piece. If no join is a file, the piece stays as its own name.
        for (std::size_t j = i + 1; j < std::min(pieces.size(), i + kMostPieces); ++j) {
            std::string joined(Trim(value.substr(pieces[i].begin, pieces[j].end - pieces[i].begin)));
            if (!isFile(joined)) continue;
            names.back() = std::move(joined);
            i = j;
            break;
        }
    }
    return names;
}

void TSubstList::Parse(std::string_view headerValue) {
    const std::vector<TRFCToken> tokens = TokenizeRFC822(headerValue);
    const auto isText = [&](std::size_t i) {
        return i < tokens.size() && tokens[i].kind != TRFCToken::Special && !tokens[i].text.empty();
    };
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        if (!isText(i)) continue;
        // The shown name comes before the @ and the key after it. A name without an @ after it
        // adds nothing.
        const std::string& value = tokens[i].text;
        while (i < tokens.size() && !tokens[i].Is('@')) ++i;
        while (i < tokens.size() && !isText(i)) ++i;
        if (i < tokens.size()) Add(value, tokens[i].text);
    }
}

void TSubstList::Add(std::string_view value, std::string_view key) {
    // A later entry for the same key wins. The arguments follow the order in the header, but the
    // pair holds the key first.
    for (auto& pair : pairs_)
        if (FoldCase(pair.first) == FoldCase(key)) {
            pair.second = value;
            return;
        }
    pairs_.emplace_back(key, value);
}

std::string TSubstList::Lookup(std::string_view key) const {
    const std::string wanted = FoldCase(Trim(key));
    for (const auto& pair : pairs_)
        if (FoldCase(pair.first) == wanted) return pair.second;
    return {};
}

}
