/*
 * Works on a message's source by the offsets that the parser reports for its parts. For printing,
 * SourceWriter walks the tree of parts and colours headers, bodies and the boundary lines between
 * them. For removing parts, WriteWithoutParts() collects the byte ranges to leave out and copies
 * the rest unchanged.
 */
#include "viewer/text/MessageSource.h"

#include <algorithm>
#include <set>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "html/parser/Entities.h"
#include "message/text/Links.h"

namespace mailer::viewer {
namespace {

std::uint64_t EndOf(const TRFCMessagePart& part) { return part.Offset() + part.Size(); }

class SourceWriter {
public:
    // Keeps a view and a reference, so the source and the colours must outlive the writer.
    SourceWriter(std::string_view source, const SourceColors& colors) : source_(source), colors_(colors) {}

    // The parser limits the depth.
    void WritePart(const TRFCMessagePart& part, int depth) {
        const bool isMime = !part.BeginsMessage();
        for (std::string_view line : SplitLines(Range(part.Offset(), part.BodyOffset()))) {
            // The name includes its colon: "Subject: Hi" gives 8. A line that starts with a blank
            // continues the header above and has no name. Without a colon, npos + 1 wraps to 0,
            // which gives no name either.
            const std::size_t name = line.empty() || IsBlank(line[0]) ? 0 : line.find(':') + 1;
            page += "<B>" +
                    Colored(line.substr(0, name), isMime ? SourceColor::MimeHeader : SourceColor::Header) +
                    "</B>";
            WriteLine(line.substr(name), isMime ? SourceColor::MimeHeaderText : SourceColor::HeaderText);
        }
        // An attached message adds no boundaries of its own, so the depth stays the same.
        if (part.IsMessage()) return WritePart(part.GetPart(0), depth);
        if (!part.IsMultipart()) {
            for (const std::string_view line : SplitLines(Range(part.BodyOffset(), EndOf(part))))
                WriteLine(line, SourceColor::PlainText);
            return;
        }
        const std::string boundary = "--" + part.ContentType()["boundary"];
        // The end of what has been written. The bytes from here to the next child are its boundary
        // line and any text around it.
        std::uint64_t at = part.BodyOffset();
        const auto writeGap = [&](std::uint64_t end) {
            for (const std::string_view line : SplitLines(Trim(Range(at, end))))
                WriteLine(line, !line.starts_with(boundary) ? SourceColor::MimeComment
                                : depth % 2                 ? SourceColor::BoundaryOdd
                                                            : SourceColor::BoundaryEven);
        };
        for (TRFCMessagePart child = part.GetPart(0); child; child = child.NextPart()) {
            writeGap(child.Offset());
            WritePart(child, depth + 1);
            at = EndOf(child);
        }
        writeGap(EndOf(part));
    }

    std::string page;

private:
    // An empty range or one that starts beyond the source gives no text, and an end beyond it is
    // cut off.
    std::string_view Range(std::uint64_t begin, std::uint64_t end) const {
        return begin < end && begin < source_.size() ? source_.substr(begin, end - begin) : "";
    }

    // Decodes first, so the positions of links refer to the decoded text. `written` is the end of
    // the last link: with a link at 4 to 20, the text before 4 is escaped, then the link is added,
    // and the rest starts at 20.
    std::string Colored(std::string_view rawText, SourceColor color) const {
        if (rawText.empty()) return {};
        const std::string decoded = TextOfBytes(rawText);
        const std::string_view text = decoded;
        std::string markup =
            "<FONT COLOR=\"" + html::ColorToHtmlHex(colors_[static_cast<int>(color)]) + "\">";
        std::size_t written = 0;
        for (const auto& [begin, end] : FindLinks(text)) {
            const std::string link = html::EscapeMarkup(text.substr(begin, end - begin));
            markup += html::HtmlEscape(text.substr(written, begin - written)) + "<A class=HR HREF=\"" + link +
                      "\">" + link + "</A>";
            written = end;
        }
        return markup + html::HtmlEscape(text.substr(written), written == 0) + "</FONT>";
    }

    void WriteLine(std::string_view line, SourceColor color) { page += Colored(line, color) + "<BR>\r\n"; }

    const std::string_view source_;
    const SourceColors& colors_;
};

}

// The writer looks into rawMessage by the parser's offsets, so the string must not change until
// the page is complete.
std::string SourceToHtml(std::string rawMessage, const SourceColors& colors) {
    SourceWriter writer(rawMessage, colors);
    const TRFCMessage message = ParseRFCMessage(rawMessage);
    writer.WritePart(message.Root(), 1);
    return "<HTML><BODY style=\"background-color: " + html::ColorToHtmlHex(colors[0]) + "\">\r\n" +
           writer.page + "</BODY></HTML>";
}

Status WriteWithoutParts(const TRFCMessage& message, const std::vector<TRFCMessagePart>& parts,
                         OutputStream& output) {
    // The parents are a set, so a multipart that loses several parts is walked just once.
    std::set<std::size_t> removed, parents;
    for (const TRFCMessagePart& part : parts) {
        removed.insert(part.Index());
        parents.insert(part.Parent().Index());
    }
    // Each part goes with one boundary line. A multipart that loses all parts keeps an empty one.
    std::vector<std::pair<std::uint64_t, std::uint64_t>> cuts;
    for (const std::size_t parent : parents) {
        bool hasKept = false;
        TRFCMessagePart previous;
        for (TRFCMessagePart child = message.GetPart(parent).GetPart(0); child;
             previous = child, child = child.NextPart()) {
            // After a kept part, the cut takes the boundary line in front of the removed one;
            // before any kept part, it takes the line behind. Of A, B and C, removing B cuts from
            // the end of A to the end of B, while removing A cuts from its start to the start of
            // B.
            if (!removed.contains(child.Index()))
                hasKept = true;
            else if (hasKept)
                cuts.emplace_back(EndOf(previous), EndOf(child));
            else
                cuts.emplace_back(child.Offset(),
                                  child.NextPart() ? child.NextPart().Offset() : EndOf(child));
        }
    }
    // An empty cut at the end makes the loop below copy the bytes after the last real cut.
    cuts.emplace_back(message.Size(), message.Size());
    std::ranges::sort(cuts);
    std::uint64_t at = 0;
    for (const auto& [begin, end] : cuts) {
        if (begin > at) {
            const Result<std::uint64_t> copied = CopyStream(*message.Raw(at, begin - at), output);
            if (!copied) return copied.error();
        }
        // Cuts can lie inside one another if a part and its container are both removed. After 100
        // to 500, a cut from 200 to 300 copies nothing and leaves `at` at 500.
        at = std::max(at, end);
    }
    return output.Finish();
}

}
