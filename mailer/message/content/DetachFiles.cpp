#include "message/content/DetachFiles.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/charsets/HeaderText.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/InlineFiles.h"
#include "message/content/PartWriter.h"
#include "message/content/TextNames.h"
#include "message/rfc822/HeaderWriter.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

Status Copy(const TRFCMessage& message, std::uint64_t from, std::uint64_t to, OutputStream& output) {
    const Result<std::uint64_t> copied = CopyStream(*message.Raw(from, to - from), output);
    return copied ? Status() : Status(copied.error());
}

bool IsInSigned(TRFCMessagePart part) {
    while ((part = part.Parent()))
        if (part.MediaType() == "multipart/signed") return true;
    return false;
}

// The header of a part whose body lies in a file now.
std::string HeaderNaming(const TRFCMessagePart& part, const fs::path& file) {
    HeaderWriter naming;
    naming.Text("X-Content-File", file.string());
    std::string header = naming.Take();
    const HeaderFields fields = part.Headers();
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        if (EqualNoCase(fields.Name(i), "Content-Transfer-Encoding") ||
            EqualNoCase(fields.Name(i), "X-Content-File"))
            continue;
        header += fields.RawField(i);
        if (!header.ends_with('\n')) header += "\r\n";
    }
    return header + "\r\n";
}

// Saves the files of one message. Unless Commit() is called, the files that it created are removed again.
class FileSaver {
public:
    FileSaver(fs::path folder, NameConflict conflict) : folder_(std::move(folder)), conflict_(conflict) {}
    FileSaver(const FileSaver&) = delete;
    ~FileSaver() {
        std::error_code ignored;
        for (const fs::path& file : created_) fs::remove(file, ignored);
    }

    bool Skips(const TAttach& attachment) const {
        return conflict_ == NameConflict::Skip && !attachment.fileName.empty() && ExistedBefore(attachment);
    }

    Result<fs::path> Save(const TAttach& attachment) {
        const bool replaces =
            conflict_ == NameConflict::Overwrite && !attachment.fileName.empty() && ExistedBefore(attachment);
        Result<fs::path> file =
            replaces ? SaveAttachment(attachment, folder_, IfExists::Replace) : SaveNumbered(attachment);
        if (!file) return file;
        saved_.push_back(*file);
        if (!replaces) created_.push_back(*file);
        return file;
    }

    std::vector<fs::path> Commit() {
        created_.clear();
        return std::move(saved_);
    }

private:
    bool ExistedBefore(const TAttach& attachment) const {
        const fs::path path = folder_ / SavedNameOf(attachment);
        std::error_code ignored;
        return fs::exists(fs::symlink_status(path, ignored)) && std::ranges::count(saved_, path) == 0;
    }

    std::int64_t LargestMessageNumber() const {
        std::int64_t largest = 0;
        std::error_code error;
        for (fs::directory_iterator entry(folder_, error), end; !error && entry != end;
             entry.increment(error))
            if (EqualNoCase(entry->path().extension().string(), ".EML"))
                largest = std::max<std::int64_t>(
                    largest, ParseInteger<std::int32_t>(entry->path().stem().string()).value_or(0));
        return largest;
    }

    Result<fs::path> SaveNumbered(const TAttach& attachment) const {
        constexpr int kMaxNumber = 1000;
        constexpr std::size_t kMaxStem = 170; // Leaves space for the number in a cleaned name.
        const bool isUnnamedMessage = attachment.fileName.empty() && attachment.IsMessage();
        const std::int64_t firstMessage = isUnnamedMessage ? LargestMessageNumber() + 1 : 0;
        const fs::path name = SavedNameOf(attachment);
        const Ref<TAttach> renamed = attachment.Clone();
        for (int number = 0;; ++number) {
            if (isUnnamedMessage)
                renamed->fileName = FormatPattern("%8.8d.EML", {firstMessage + number});
            else if (number > 0)
                renamed->fileName = std::string(CutUtf8(name.stem().string(), kMaxStem)) +
                                    std::to_string(number) + name.extension().string();
            Result<fs::path> file = SaveAttachment(*renamed, folder_, IfExists::Refuse);
            if (file || file.error().kind != ErrorKind::Exists || number == kMaxNumber) return file;
        }
    }

    const fs::path folder_;
    const NameConflict conflict_;
    std::vector<fs::path> saved_, created_;
};

// Returns the header of a new multipart/mixed message, followed by that of its first part, the old root.
std::string WrapHeader(const TRFCMessagePart& root, const std::string& boundary) {
    const HeaderFields fields = root.Headers();
    const bool lostParts = !root.IsMultipart() && StartsWithNoCase(fields.Raw("Content-Type"), "multipart/");
    std::string outer, inner;
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        const std::string_view name = fields.Name(i);
        if (EqualNoCase(name, "MIME-Version") || (lostParts && EqualNoCase(name, "Content-Type"))) continue;
        (StartsWithNoCase(name, "Content-") ? inner : outer) += CopyHeaderField(fields.RawField(i));
    }
    return outer + "MIME-Version: 1.0\r\nContent-Type: multipart/mixed;\r\n boundary=\"" + boundary +
           "\"\r\n\r\n--" + boundary + "\r\n" + inner + "\r\n";
}

// Writes the attachments as the last parts of a multipart, and closes it.
Status AppendParts(const std::vector<Ref<TAttach>>& attachments, const PartWriter::Options& options,
                   const std::string& boundary, OutputStream& output) {
    for (const Ref<TAttach>& attachment : attachments) {
        const Result<PartWriter> part = PartWriter::Make(attachment, options);
        if (!part) return part.error();
        Status status = output.Write("\r\n--" + boundary + "\r\n" + part->Header() + "\r\n");
        if (status) status = part->WriteBody(output);
        if (!status) return status;
    }
    return output.Write("\r\n--" + boundary + "--\r\n");
}

struct TextWithFiles {
    TRFCMessagePart part;
    InlineFiles inlined;
};

// Looks at the root, or at the parts directly below it.
std::vector<TextWithFiles> FindTextsWithFiles(const TRFCMessage& message) {
    std::vector<TextWithFiles> texts;
    const TRFCMessagePart root = message.Root();
    if (root.MediaType() == "multipart/signed") return texts;
    for (TRFCMessagePart part = root.IsMultipart() ? root.GetPart(0) : root; part; part = part.NextPart())
        if (part.MediaType() == "text/plain" && CanDecode(part.Encoding()))
            if (std::optional<InlineFiles> inlined = FindInlineFiles(BodyOfPart(message, part)))
                texts.push_back({part, std::move(*inlined)});
    return texts;
}

// Writes the root's body up to `end`, with the texts replaced by what remains of them.
Status WriteWithoutFiles(const TRFCMessage& message, const std::vector<TextWithFiles>& texts,
                         std::uint64_t end, OutputStream& output) {
    std::uint64_t copied = message.Root().BodyOffset();
    for (const auto& [part, inlined] : texts) {
        const auto encoder = MakeTransferEncoder(part.Encoding(), output, {.finalLineEnd = false});
        Status status = Copy(message, copied, part.BodyOffset(), output);
        if (status) status = TAttach(inlined.text, Origin::Received).WriteTo(*encoder);
        if (status) status = encoder->Finish();
        if (!status) return status;
        copied = part.BodyOffset() + part.BodySize();
    }
    return Copy(message, copied, end, output);
}

Status AttachInlineFiles(const TRFCMessage& message, const std::vector<TextWithFiles>& texts,
                         OutputStream& output) {
    const TRFCMessagePart root = message.Root();
    const bool wraps = !root.IsMultipart() || root.MediaType() != "multipart/mixed";
    const std::string boundary = wraps ? MakeMimeBoundary() : root.ContentType()["boundary"];
    const TRFCMessagePart last = wraps ? root : root.GetPart(root.GetPartCount() - 1);
    std::vector<Ref<TAttach>> files;
    for (const TextWithFiles& text : texts)
        files.insert(files.end(), text.inlined.files.begin(), text.inlined.files.end());
    Status status =
        wraps ? output.Write(WrapHeader(root, boundary)) : Copy(message, 0, root.BodyOffset(), output);
    if (status) status = WriteWithoutFiles(message, texts, last.Offset() + last.Size(), output);
    return status ? AppendParts(files, {.encoding = TransferEncoding::Uuencode}, boundary, output) : status;
}

constexpr std::string_view kConverted = "ATTACHMENT CONVERTED:";

// The file that such a line names.
std::optional<fs::path> ConvertedFile(std::string_view line, const LocalFileFinder& finder) {
    if (!StartsWithNoCase(line, kConverted)) return std::nullopt;
    line = Trim(line.substr(kConverted.size()));
    if (line.starts_with('"')) line.remove_prefix(1);
    if (line.ends_with('"')) line.remove_suffix(1);
    return finder.Find(line, false);
}

}

Result<std::vector<fs::path>> DetachAttachments(const TRFCMessage& message,
                                                const std::vector<TRFCMessagePart>& parts,
                                                const fs::path& folder, OutputStream& output,
                                                NameConflict conflict) {
    std::vector<TRFCMessagePart> inOrder = parts;
    std::sort(inOrder.begin(), inOrder.end(),
              [](const TRFCMessagePart& a, const TRFCMessagePart& b) { return a.Offset() < b.Offset(); });
    FileSaver saver(folder, conflict);
    std::uint64_t copied = 0;
    for (const TRFCMessagePart& part : inOrder) {
        if (!part || part.IsMultipart() || part.Offset() < copied || IsInSigned(part))
            return Error(ErrorKind::Invalid, GetLng(NamedText::PartCannotBeDetached));
        if (part.Headers().Has("X-Content-File")) continue; // It is detached already.
        const auto attachment = MakeRef<TAttach>(BodyOfPart(message, part), Origin::Received);
        attachment->fileName = part.FileName();
        attachment->contentType = part.MediaType();
        if (saver.Skips(*attachment)) continue;
        const Result<fs::path> file = saver.Save(*attachment);
        if (!file) return file.error();
        Status status = Copy(message, copied, part.Offset(), output);
        if (status) status = output.Write(HeaderNaming(part, *file));
        if (!status) return status.error();
        copied = part.Offset() + part.Size();
    }
    if (Status status = Copy(message, copied, message.Size(), output); !status) return status.error();
    return saver.Commit();
}

Result<std::vector<fs::path>> DetachInlineFiles(const TRFCMessage& message,
                                                const InlineDetachOptions& options, OutputStream& output) {
    std::vector<TextWithFiles> texts = FindTextsWithFiles(message);
    FileSaver saver(options.folder, options.conflict);
    if (options.defer && !texts.empty()) {
        if (Status status = AttachInlineFiles(message, texts, output); !status) return status.error();
        return saver.Commit();
    }
    // A text keeps all of its files if one of them is skipped.
    std::erase_if(texts, [&](const TextWithFiles& text) {
        return std::ranges::any_of(text.inlined.files,
                                   [&](const Ref<TAttach>& file) { return saver.Skips(*file); });
    });
    std::vector<std::string> names;
    for (const TextWithFiles& text : texts)
        for (const Ref<TAttach>& file : text.inlined.files) {
            const Result<fs::path> saved = saver.Save(*file);
            if (!saved) return saved.error();
            names.push_back(saved->string());
        }
    const TRFCMessagePart root = message.Root();
    HeaderWriter list;
    if (!names.empty()) list.Text("X-JOX-FILES", JoinFileNames(names));
    const bool needsEmptyLine = !names.empty() && root.HeaderSize() == 0;
    Status status = output.Write(list.Take() + (needsEmptyLine ? "\r\n" : ""));
    if (status) status = Copy(message, root.Offset(), root.BodyOffset(), output);
    if (status) status = WriteWithoutFiles(message, texts, message.Size(), output);
    if (!status) return status.error();
    return saver.Commit();
}

std::vector<fs::path> FindConvertedFiles(const TRFCMessage& message, const LocalFileFinder& finder) {
    std::vector<fs::path> files;
    const std::unique_ptr<InputStream> body = message.Root().RawBody();
    TTextReader reader(*body);
    for (std::string line; reader.ReadLine(line);)
        if (const auto file = ConvertedFile(line, finder);
            file && std::find(files.begin(), files.end(), *file) == files.end())
            files.push_back(*file);
    return files;
}

Status ReattachConvertedFiles(const TRFCMessage& message, const LocalFileFinder& finder,
                              const std::vector<fs::path>& files, OutputStream& output) {
    const TRFCMessagePart root = message.Root();
    if (root.IsMultipart()) return Error(ErrorKind::Invalid, GetLng(NamedText::MessageHasAttachments));
    const std::string boundary = MakeMimeBoundary();
    Status status = output.Write(WrapHeader(root, boundary));

    const std::unique_ptr<InputStream> body = root.RawBody();
    TTextReader reader(*body);
    for (std::string line; status && reader.ReadLine(line);) {
        const auto file = ConvertedFile(line, finder);
        if (!file || std::find(files.begin(), files.end(), *file) == files.end())
            status = output.Write(line + "\r\n");
    }
    if (status) status = reader.GetStatus();
    std::vector<Ref<TAttach>> attachments;
    for (const fs::path& file : files) attachments.push_back(TAttach::FromFile(file));
    return status ? AppendParts(attachments, {}, boundary, output) : status;
}

}
