#include "message/content/DetachFiles.h"

#include <algorithm>

#include "core/Ascii.h"
#include "message/charsets/HeaderText.h"
#include "message/content/AttachmentFiles.h"
#include "message/content/PartWriter.h"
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
                                                const fs::path& folder, OutputStream& output) {
    std::vector<TRFCMessagePart> inOrder = parts;
    std::sort(inOrder.begin(), inOrder.end(),
              [](const TRFCMessagePart& a, const TRFCMessagePart& b) { return a.Offset() < b.Offset(); });
    std::vector<fs::path> files;
    const auto run = [&]() -> Status {
        std::uint64_t copied = 0;
        for (const TRFCMessagePart& part : inOrder) {
            if (!part || part.IsMultipart() || part.Offset() < copied || IsInSigned(part))
                return Error(ErrorKind::Invalid, "This part can't be taken out of its message");
            const auto attachment = MakeRef<TAttach>(BodyOfPart(message, part), Origin::Received);
            attachment->fileName = part.FileName();
            attachment->contentType = part.MediaType();
            const Result<fs::path> file = SaveAttachment(*attachment, folder, IfExists::Number);
            if (!file) return file.error();
            files.push_back(*file);
            if (Status status = Copy(message, copied, part.Offset(), output); !status) return status;
            if (Status status = output.Write(HeaderNaming(part, *file)); !status) return status;
            copied = part.Offset() + part.Size();
        }
        return Copy(message, copied, message.Size(), output);
    };
    if (Status status = run(); !status) {
        std::error_code ignored;
        for (const fs::path& file : files) fs::remove(file, ignored);
        return status.error();
    }
    return files;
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
    if (root.IsMultipart()) return Error(ErrorKind::Invalid, "This message has its attachments");
    const std::string boundary = MakeMimeBoundary();
    const HeaderFields fields = root.Headers();
    const bool isText = !StartsWithNoCase(Trim(fields.Raw("Content-Type")), "multipart/");
    std::string header, inner;
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        const std::string_view name = fields.Name(i);
        if (EqualNoCase(name, "MIME-Version")) continue;
        if (!StartsWithNoCase(name, "Content-"))
            header += fields.RawField(i);
        else if (isText || !EqualNoCase(name, "Content-Type")) // of a multipart that lost its parts
            inner += fields.RawField(i);
    }
    header += "MIME-Version: 1.0\r\nContent-Type: multipart/mixed;\r\n boundary=\"" + boundary +
              "\"\r\n\r\n--" + boundary + "\r\n" + inner + "\r\n";
    Status status = output.Write(header);

    const std::unique_ptr<InputStream> body = root.RawBody();
    TTextReader reader(*body);
    for (std::string line; status && reader.ReadLine(line);) {
        const auto file = ConvertedFile(line, finder);
        if (!file || std::find(files.begin(), files.end(), *file) == files.end())
            status = output.Write(line + "\r\n");
    }
    if (status) status = reader.GetStatus();
    for (const fs::path& file : files) {
        if (!status) return status;
        const Result<PartWriter> part = PartWriter::Make(TAttach::FromFile(file));
        if (!part) return part.error();
        status = output.Write("\r\n--" + boundary + "\r\n" + part->Header() + "\r\n");
        if (status) status = part->WriteBody(output);
    }
    return status ? output.Write("\r\n--" + boundary + "--\r\n") : status;
}

}
