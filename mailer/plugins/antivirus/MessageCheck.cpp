/*
 * Puts the contents of a mail message to a list of checkers, and can write a new message in which
 * infected parts are cured or replaced by a notice. CheckMessage walks the parts, CheckLeaf
 * decodes one and checks it along with uuencoded files in it, and CheckClosedContainer parses a
 * container that was left as a leaf and returns to CheckMessage one level deeper. Combine merges
 * the findings into one Verdict. Cure walks the same leaves and copies the bytes between changed
 * parts as they are. AVCureMessageStream then parses and checks that output again before it hands
 * it out.
 */
#include "plugins/antivirus/MessageCheck.h"

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "message/charsets/HeaderText.h"
#include "message/content/InlineFiles.h"
#include "message/rfc822/Lines.h"
#include "message/rfc822/MessageRecords.h"
#include "plugins/antivirus/TextNames.h"

namespace mailer::plugins {

namespace fs = std::filesystem;

namespace {

// Beyond these limits a message counts as unchecked.
constexpr std::size_t kMaxBlocks = 1000; // uuencoded files in one text
constexpr int kMaxReparsing = 4;         // levels of containers that the parser left closed

Verdict CheckData(const Checkers& checkers, const DataRef& data, const std::string& name) {
    // Empty data gets the default verdict without a question to the checkers. If the size cannot
    // be told, it counts as 1, so the checkers are asked.
    if (data->Size().ValueOr(1) == 0) return {};
    Verdict verdict;
    for (const auto& checker : checkers) Combine(verdict, checker->CheckDataStream(data, name));
    return verdict;
}

// Multiparts and attached messages are passed over because what they contain comes up as parts of
// its own.
bool IsLeaf(const TRFCMessagePart& part) { return !part.IsMultipart() && !part.IsMessage(); }

// Whether the part's own encoding is the uuencoded blocks in it.
bool IsUuencoded(const TRFCMessagePart& part) { return part.Encoding() == TransferEncoding::Uuencode; }

// The text in which a part may hold uuencoded files, and those files.
struct Blocks {
    // The offsets in `list` count from the start of this text, so the two must stay together.
    DataRef text;
    std::vector<UuencodedBlock> list;
};

Result<Blocks> FindBlocks(const TRFCMessagePart& part, const DataRef& body) {
    if (!IsUuencoded(part) && !part.MediaType().starts_with("text/")) return Blocks{};
    // Body() would decode a uuencoded part and lose the "begin" lines, so that kind is searched in
    // its raw form. A text part is searched after decoding, since blocks may lie beneath another
    // encoding.
    const Result<DataRef> text = IsUuencoded(part) ? BufferStream(*part.RawBody()) : body;
    if (!text) return text.error();
    FileInput input(*text);
    return Blocks{*text, FindUuencodedBlocks(input, kMaxBlocks, true)};
}

// Decodes from the word "begin", which may stand after an indent on the block's first line. For a
// block from 500 to 900 that starts with two spaces, 400 bytes are read, "begin" is found at 2,
// and decoding covers 398 bytes from 502.
Result<DataRef> Decode(const DataRef& text, const UuencodedBlock& block) {
    constexpr std::size_t kLongestIndent = 1000;
    const auto start =
        text->ReadExactly(block.begin, std::min<std::size_t>(kLongestIndent, block.end - block.begin));
    if (!start) return start.error();
    // The minimum keeps the start inside the bytes that were read, even if "begin" is not found
    // among them.
    const std::uint64_t from = block.begin + std::min(FindNoCase(*start, "begin"), start->size());
    DecodedInput input(TransferEncoding::Uuencode, std::make_unique<FileInput>(text, from, block.end - from));
    return BufferStream(input);
}

std::vector<fs::path> ExternalFilesOf(const TRFCMessagePart& part, const CheckOptions& options) {
    std::vector<fs::path> files;
    const HeaderFields fields = part.Headers();
    // Without a finder the loop does not run, and the list stays empty.
    for (std::size_t i = 0; options.files && i < fields.Count(); ++i) {
        if (!IsLocalField(fields.Name(i))) continue;
        const std::string names = DecodeHeaderText(fields.RawValue(i));
        // The field is decoded before it is split, as the file names may be in encoded words. A
        // name that the finder does not know is skipped.
        for (const std::string& name : SplitFileNames(names, *options.files, options.isOurs))
            if (const auto file = options.files->Find(name, options.isOurs)) files.push_back(*file);
    }
    return files;
}

// ---- Checking

Verdict CheckMessage(const Checkers& checkers, const TRFCMessage& message, const CheckOptions& options,
                     int depth);

// Checks the parts in a container that is encoded or nested too deeply for the parser.
Verdict CheckClosedContainer(const Checkers& checkers, const TRFCMessage& message,
                             const TRFCMessagePart& part, const DataRef& body, const CheckOptions& options,
                             int depth) {
    // An ordinary leaf gets the default verdict, which adds no finding of its own.
    const std::string type = part.MediaType();
    const bool isMessage = type == "message/rfc822" || type == "message/global";
    if (!isMessage && !type.starts_with("multipart/")) return {};
    // The depth starts at 0 and grows by one with each container, so four nested ones are opened
    // and a fifth makes the check fail. This also bounds the recursion.
    if (depth == kMaxReparsing) return Verdict::Failed();
    // An attached message begins with its own header once it is decoded. A multipart is cut out
    // together with its part header, because that header names the boundary without which the
    // inner parts cannot be told apart.
    const Result<DataRef> data = isMessage ? body : BufferStream(*message.Raw(part.Offset(), part.Size()));
    const Result<TRFCMessage> inner = data ? ParseRFCMessage(*data) : data.error();
    if (!inner) return Verdict::Failed(inner.error().text);
    // Only the stop is handed down. Without `files`, header fields inside the container cannot
    // lead to files on this computer.
    return CheckMessage(checkers, *inner, {.stop = options.stop}, depth + 1);
}

Verdict CheckLeaf(const Checkers& checkers, const TRFCMessage& message, const TRFCMessagePart& part,
                  const CheckOptions& options, int depth) {
    const Result<DataRef> body = BufferStream(*part.Body());
    const Result<Blocks> blocks = body ? FindBlocks(part, *body) : body.error();
    if (!blocks) return Verdict::Failed(blocks.error().text);
    // A full list may have been cut off at the limit, so exactly 1000 blocks already count as a
    // failure. The blocks that were found are still checked.
    Verdict verdict = blocks->list.size() < kMaxBlocks ? Verdict() : Verdict::Failed();
    for (const UuencodedBlock& block : blocks->list) {
        if (options.stop.stop_requested()) return Verdict::Failed();
        const Result<DataRef> data = Decode(blocks->text, block);
        // A block that cannot be decoded adds a failure, and the loop goes on, so later blocks are
        // still checked.
        Combine(verdict, data ? CheckData(checkers, *data, block.name) : Verdict::Failed(data.error().text));
    }
    // The body is checked as a whole too, since something may be found in the text around the
    // blocks.
    Combine(verdict, CheckData(checkers, *body, part.FileName()));
    Combine(verdict, CheckClosedContainer(checkers, message, part, *body, options, depth));
    return verdict;
}

// External files are looked up for containers too, before the test for a leaf, because their
// headers can name files as well.
Verdict CheckMessage(const Checkers& checkers, const TRFCMessage& message, const CheckOptions& options,
                     int depth) {
    Verdict verdict;
    for (std::size_t i = 0; i < message.GetPartCount(); ++i) {
        if (options.stop.stop_requested()) return Verdict::Failed();
        const TRFCMessagePart part = message.GetPart(i);
        for (const fs::path& file : ExternalFilesOf(part, options))
            Combine(verdict, AVCheckFile(checkers, file));
        if (IsLeaf(part)) Combine(verdict, CheckLeaf(checkers, message, part, options, depth));
    }
    // After the parser's last part, further ones may be hidden in that part's body.
    if (message.GetPartCount() >= TRFCMessage::kMaxParts) Combine(verdict, Verdict::Failed());
    // If no checker was given anything, for example because all bodies are empty, the raw message
    // is checked as one piece, without a name.
    if (!verdict.IsMissing()) return verdict;
    const Result<DataRef> whole = BufferStream(*message.Raw());
    return whole ? CheckData(checkers, *whole, {}) : Verdict::Failed(whole.error().text);
}

// ---- Curing

class Cure {
public:
    Cure(const Checkers& checkers, const TRFCMessage& message, bool deleteOnly, const CheckOptions& options)
        : checkers_(checkers), message_(message), deleteOnly_(deleteOnly), options_(options) {}

    Status Write(OutputStream& output) {
        // `copied` is the raw offset up to which the message has been written or replaced. In a
        // message of 1000 bytes with one changed part of 300 at offset 200, bytes 0 to 200 are
        // copied, the new part is written, `copied` becomes 500, and the rest follows after the
        // loop.
        std::uint64_t copied = 0;
        const auto copyUpTo = [&](std::uint64_t end) {
            return CopyStream(*message_.Raw(copied, end - copied), output);
        };
        // Depends on leaves that come in ascending order and do not overlap: `end - copied` is
        // unsigned and would wrap if a later part began before `copied`.
        for (std::size_t i = 0; i < message_.GetPartCount(); ++i) {
            const TRFCMessagePart part = message_.GetPart(i);
            if (!IsLeaf(part)) continue;
            if (options_.stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
            const Result<std::optional<std::string>> replacement = Rewrite(part);
            if (!replacement) return replacement.error();
            // An unchanged part is not written here. It goes out with the next stretch that
            // copyUpTo copies.
            if (!*replacement) continue;
            if (const auto kept = copyUpTo(part.Offset()); !kept) return kept.error();
            if (const Status written = output.Write(**replacement); !written) return written;
            copied = part.Offset() + part.Size();
        }
        const auto kept = copyUpTo(message_.Size());
        return kept ? Status() : kept.error();
    }

    // Notice, RewriteBlocks and Rewrite set its flags as they go, so it is complete only after
    // Write has returned.
    CuredMessage done;

private:
    // What becomes of a part or a block. If neither member is set, it stays.
    struct Treatment {
        DataRef cured = {};
        std::optional<Verdict> removed = {};
    };

    // Lets the checkers work one after another, each on what the earlier ones have cured. The
    // first finding that calls for removal ends the loop and discards cures made so far.
    Treatment Treat(const DataRef& data, const std::string& name) {
        Treatment treatment;
        for (const auto& checker : checkers_) {
            // Holds its own reference, so the input stays alive while the cure assigns a new value
            // to `treatment.cured`.
            const DataRef present = treatment.cured ? treatment.cured : data;
            Verdict found = CheckData({checker}, present, name);
            if (!found.IsInfected()) continue;
            if (deleteOnly_ || found.code == kvx::kIncurable) return {.removed = found};
            const Verdict outcome = checker->CureDataStream(present, name, treatment.cured);
            Combine(found, outcome);
            // Other failures of a cure are not acted on here. If the data is still infected, the
            // final check in AVCureMessageStream rejects the whole result.
            if (outcome.code == kvx::kIncurable) return {.removed = found};
        }
        return treatment;
    }

    // Call this only for something that is really being removed, since it also sets the flag that
    // Describe and the final test read.
    std::string Notice(const Verdict& verdict) {
        done.hasRemovedParts = true;
        std::string text = ReplaceAll(
            GetLng(deleteOnly_ ? Text::ThisPartWasRemovedBecause : Text::ThisPartWasDeletedBecause) + "\n",
            "\n", "\r\n");
        if (verdict.report.empty()) return text;
        // The report must not pass for a boundary line.
        return text + GetLng(Text::AntiVirusReports) + (verdict.report.starts_with("--") ? "\r\n " : "\r\n") +
               verdict.report + "\r\n\r\n";
    }

    // Builds the whole replacement, header and body. For a part that begins a message, the header
    // fields stay in place; for others the old header is quoted below the notice instead, as the
    // new one replaces it.
    std::string Removed(const TRFCMessagePart& part, const std::string& header, const Verdict& verdict) {
        std::string text;
        const HeaderFields fields = part.Headers();
        // A message keeps its header, except for the fields that describe the removed body.
        for (std::size_t i = 0; part.BeginsMessage() && i < fields.Count(); ++i)
            if (!StartsWithNoCase(fields.Name(i), "Content-") &&
                !EqualNoCase(fields.Name(i), "X-Content-File"))
                text += fields.RawField(i);
        const std::string name = part.FileName();
        text += "Content-Type: text/plain; charset=utf-8; name=\"" + GetLng(Text::RemovedByVirusChecker) +
                (name.empty() ? "" : CleanFileName(name)) + "\"\r\n\r\n" + Notice(verdict);
        if (!part.BeginsMessage()) text += GetLng(Text::TheOriginalPartHeaderFollows) + "\r\n\r\n" + header;
        return text + "\r\n";
    }

    // Returns the text with its infected blocks replaced, or nothing if there are none.
    Result<std::optional<std::string>> RewriteBlocks(const Blocks& blocks) {
        if (blocks.list.empty()) return std::nullopt;
        const Result<std::string> text = blocks.text->ReadWhole();
        if (!text) return text.error();
        std::string result;
        // Has the same role as in Write, but counts within this text.
        std::size_t copied = 0;
        for (const UuencodedBlock& block : blocks.list) {
            const Result<DataRef> data = Decode(blocks.text, block);
            if (!data) return data.error();
            const Treatment treatment = Treat(*data, block.name);
            if (!treatment.cured && !treatment.removed) continue;
            // The line end of the "begin" line is taken over for inserted lines, so a text with
            // bare "\n" does not end up with mixed line ends.
            const LineFinder::Line first = LineFinder(*text).At(block.begin);
            const std::string lineEnd = text->substr(first.end, first.next - first.end);
            if (treatment.removed) {
                result += text->substr(copied, block.begin - copied);
                result += ReplaceAll(Notice(*treatment.removed), "\r\n", lineEnd);
                copied = block.end;
                continue;
            }
            const Result<std::string> cured = treatment.cured->ReadWhole();
            if (!cured) return cured.error();
            done.hasCuredParts = true;
            // The lines "begin" and "end" stay as they are.
            result += text->substr(copied, first.next - copied);
            // The added "`" is the line of length zero that closes uuencoded data before "end".
            result +=
                ReplaceAll(EncodeTransfer(TransferEncoding::Uuencode, *cured) + "`\r\n", "\r\n", lineEnd);
            // Copying resumes at the old "end" line. The search goes backwards from the last place
            // where the word fits: if the block ends at 900, right after "end", it is found at
            // 897.
            copied = text->rfind("end", block.end - 3);
        }
        // Any change moves `copied` past a block, so zero shows that nothing was replaced.
        if (copied == 0) return std::nullopt;
        return result + text->substr(copied);
    }

    // Returns the new header and body of a part, or nothing if it stays.
    Result<std::optional<std::string>> Rewrite(const TRFCMessagePart& part) {
        // Works in stages: what lies beyond rewriting, then the uuencoded blocks, then the body as
        // a whole. An empty optional tells Write to keep the original bytes, and an error gives up
        // the whole cure.
        const Result<std::string> header = ReadAll(*message_.Raw(part.Offset(), part.HeaderSize()));
        const Result<DataRef> body = header ? BufferStream(*part.Body()) : header.error();
        const Result<Blocks> blocks = body ? FindBlocks(part, *body) : body.error();
        if (!blocks) return blocks.error();

        // What cannot be rewritten in place is removed with its part.
        Verdict beyond = CheckClosedContainer(checkers_, message_, part, *body, options_, 0);
        if (part.Headers().Has("X-Content-File"))
            for (const fs::path& file : ExternalFilesOf(part, options_))
                Combine(beyond, AVCheckFile(checkers_, file));
        if (beyond.IsInfected()) return Removed(part, *header, beyond);

        // The outer Result carries an error, while the empty optional inside means that the text
        // has not changed so far.
        Result<std::optional<std::string>> text = std::optional<std::string>();
        // With one block at most, the decoded body of a uuencoded part is the file itself and can
        // be treated like any other attachment. With several, the blocks have to be treated one by
        // one.
        const bool isOneFile = IsUuencoded(part) && blocks->list.size() <= 1;
        if (!isOneFile && !(text = RewriteBlocks(*blocks))) return text;
        // This text was taken from the raw body, so it goes back behind the header without being
        // encoded again.
        if (IsUuencoded(part) && !isOneFile) return *text ? std::optional(*header + **text) : std::nullopt;

        // Checks the text with its blocks already rewritten, so a finding that was settled there
        // does not cost the whole part.
        const Treatment treatment =
            Treat(*text ? std::make_shared<MemoryFile>(**text) : *body, part.FileName());
        if (treatment.removed) return Removed(part, *header, *treatment.removed);
        // RewriteBlocks is used in place of a fresh encoding because it keeps the "begin" line and
        // the text around the block.
        if (treatment.cured && isOneFile && !blocks->list.empty()) {
            text = RewriteBlocks(*blocks);
            if (!text || !*text) return text;
            return *header + **text;
        }
        if (treatment.cured) {
            Result<std::string> cured = treatment.cured->ReadWhole();
            if (!cured) return cured.error();
            *text = std::move(*cured);
            done.hasCuredParts = true;
        }
        if (!*text) return text;
        // In the other encodings, the last line end is part of the text.
        const bool addsLineEnd =
            (part.Encoding() == TransferEncoding::Base64 || IsUuencoded(part)) &&
            ReadAll(*message_.Raw(part.Offset() + part.Size() - 1, 1)).ValueOr({}) == "\n";
        // The old header stays and still names the encoding, so the new body must be encoded in
        // the same way.
        return *header +
               EncodeTransfer(part.Encoding(), **text,
                              {.finalLineEnd = addsLineEnd, .fileName = CleanFileName(part.FileName())});
    }

    // These are references, so the checkers, the message and the options must outlive the object.
    const Checkers& checkers_;
    const TRFCMessage& message_;
    const bool deleteOnly_;
    const CheckOptions& options_;
};

}

Verdict AVCheckFile(const Checkers& checkers, const fs::path& file) {
    Verdict verdict;
    for (const auto& checker : checkers) Combine(verdict, checker->CheckFile(file, file.filename()));
    return verdict;
}

// With no checkers the walk is left out, because it could report a failure, for instance at the
// limit of parts, although nobody was to be asked.
Verdict AVCheckMessageStream(const Checkers& checkers, const TRFCMessage& message,
                             const CheckOptions& options) {
    return checkers.empty() ? Verdict() : CheckMessage(checkers, message, options, 0);
}

// With both flags set, the two texts are joined by a comma. With neither set it would speak of a
// cure, but AVCureMessageStream returns no such result.
std::string CuredMessage::Describe() const {
    const std::string cured = GetLng(Text::AttachmentsCured), removed = GetLng(Text::InfectedPartsDeleted);
    return !hasRemovedParts ? cured : hasCuredParts ? cured + ", " + removed : removed;
}

Result<CuredMessage> AVCureMessageStream(const Checkers& checkers, const TRFCMessage& message,
                                         bool deleteOnly, const CheckOptions& options) {
    Cure cure(checkers, message, deleteOnly, options);
    const auto file = crypto::WriteTemporaryFile([&](OutputStream& output) { return cure.Write(output); });
    const Result<TRFCMessage> result = file ? ParseRFCMessage(*file) : file.error();
    if (!result) return result.error();
    // An unchanged message is an error, as is one that still has a finding or could not be fully
    // checked. A stop during this second check therefore also makes the cure fail.
    if (!(cure.done.hasCuredParts || cure.done.hasRemovedParts) ||
        !AVCheckMessageStream(checkers, *result, options).IsClean())
        return Error(GetLng(NamedText::CureFailed));
    cure.done.file = *file;
    return cure.done;
}

std::string DescribeInfection(const TRFCMessage& message, const Verdict& verdict) {
    return FormatText(Text::MessageFromToWithSubject, GetMessageRecord(message, RecordNumber::Author),
                      GetMessageRecord(message, RecordNumber::FirstRecipient),
                      Trim(GetMessageRecord(message, RecordNumber::Subject)), verdict.report);
}

// The parentheses appear only if there is a report to put in them.
std::string DescribeFailure(const Verdict& verdict) {
    return GetLng(Text::TheAntiVirusHasReported) +
           (verdict.report.empty() ? "" : " (" + verdict.report + ")");
}

}
