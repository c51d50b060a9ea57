/*
 * Rebuilds a message from its header, the lines of its body and files on disk.
 * RebuildConvertedAttachments asks FileOfLine about each line; a line that names a usable file
 * leaves the text, and WriteFile later adds that file as a base64 part. The text is put together
 * in memory, but a result with files goes to a temporary file.
 */
#include "backup/import/ConvertedAttachments.h"

#include <algorithm>

#include "backup/import/SourceFiles.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Unicode.h"
#include "crypto/TemporaryFile.h"
#include "message/rfc822/HeaderWriter.h"
#include "message/rfc822/Message.h"
#include "message/text/ContentTypes.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

constexpr std::string_view kMarker = "attachment converted: \"";

// Returns an empty path unless the line names a file that is in the directory.
fs::path FileOfLine(std::string_view line, const fs::path& directory) {
    if (directory.empty() || !StartsWithNoCase(line, kMarker)) return {};
    line.remove_prefix(kMarker.size());
    const std::string name = TextOfBytes(CutToken(line, '"'));
    // Takes what follows the last slash or backslash: `C:\Eudora\attach\plan.txt` gives
    // `plan.txt`. Without either, npos + 1 wraps to 0 and the whole name stays.
    const fs::path file = FindPath(directory, name.substr(name.find_last_of("\\/") + 1));
    return !file.empty() && LiesIn(directory, file) && OpenSource(file) ? file : fs::path();
}

Status WriteFile(const fs::path& file, OutputStream& output) {
    const auto source = OpenSource(file);
    if (!source) return source.error();
    const std::string name = TextOfBytes(file.filename().string());
    HeaderWriter header;
    header.Content("Content-Type", ContentTypeOfFileName(name),
                   std::array{HeaderWriter::Parameter{"name", name}});
    header.Content("Content-Disposition", "attachment",
                   std::array{HeaderWriter::Parameter{"filename", name}});
    header.Raw("Content-Transfer-Encoding", "base64");
    if (auto written = output.Write(header.Take() + "\r\n"); !written) return written;
    FileInput input(*source);
    const auto encoder = MakeTransferEncoder(TransferEncoding::Base64, output);
    const auto copied = CopyStream(input, *encoder);
    // Base64 works on groups of three bytes, so up to two may be waiting at the end: the eight
    // bytes of "the plan" leave two for Finish.
    return copied ? encoder->Finish() : copied.error();
}

}

Result<std::shared_ptr<const ByteFile>> RebuildConvertedAttachments(std::shared_ptr<const ByteFile> message,
                                                                    const fs::path& directory) {
    const auto parsed = ParseRFCMessage(message);
    if (!parsed) return parsed.error();
    const TRFCMessagePart root = parsed->Root();
    const std::string boundary = ContentField(root.Headers().Raw("Content-Type"))["boundary"];
    // A boundary in the header over a body that does not parse as multipart marks a message to
    // rebuild.
    if (boundary.empty() || root.IsMultipart()) return message;
    const auto header = message->ReadExactly(0, root.HeaderSize());
    // If the header cannot be read, its error becomes `body`, so the check below covers both
    // reads.
    const auto body = header ? ReadAll(*root.RawBody()) : header;
    if (!body) return body.error();

    // In MIME the line break before a delimiter belongs to the delimiter and not to the part above
    // it.
    const std::string separator = "\r\n--" + boundary;
    std::string text =
        *header + "This is a MIME multipart message\r\n" + separator + "\r\nContent-Type: text/plain\r\n";
    // The lines are copied undecoded, so their part must carry the encoding that the header named
    // for them.
    if (const std::string encoding = root.Headers().Value("Content-Transfer-Encoding"); !encoding.empty())
        text += "Content-Transfer-Encoding: " + encoding + "\r\n";
    text += "\r\n";
    // A file that two lines name is attached once, and both lines are dropped.
    std::vector<fs::path> files;
    for (const std::string_view line : SplitLines(*body)) {
        // The line of a missing file stays, as the only trace of it.
        if (const fs::path file = FileOfLine(line, directory); file.empty())
            text.append(line).append("\r\n");
        else if (std::ranges::count(files, file) == 0)
            files.push_back(file);
    }
    if (files.empty()) return std::make_shared<MemoryFile>(text + separator + "--\r\n");
    const auto rebuilt = crypto::WriteTemporaryFile([&](OutputStream& output) {
        Status written = output.Write(text);
        for (const fs::path& file : files) {
            // Once a write has failed, the remaining ones are passed over and the first error is
            // returned.
            if (written) written = output.Write(separator + "\r\n");
            if (written) written = WriteFile(file, output);
        }
        return written ? output.Write(separator + "--\r\n") : written;
    });
    // Without its files the message is still worth having.
    return rebuilt ? *rebuilt : message;
}

}
