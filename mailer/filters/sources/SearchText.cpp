#include "filters/sources/SearchText.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "core/platform/File.h"
#include "html/text/HtmlToText.h"
#include "message/charsets/HeaderText.h"

namespace mailer::filters {

namespace {

std::string DecodeField(const HeaderFields& fields, std::size_t index, const Charset* unlabelled) {
    constexpr std::string_view kAddressFields[] = {
        "From", "To", "Cc", "Bcc", "Sender", "X-Sender", "Reply-To", "Resent-From", "Apparently-To"};
    const bool hasAddresses = std::ranges::any_of(
        kAddressFields, [&](std::string_view name) { return EqualNoCase(name, fields.Name(index)); });
    return DecodeHeaderText(UnfoldHeader(fields.RawValue(index)), unlabelled,
                            hasAddresses ? HeaderUse::Phrase : HeaderUse::Text);
}

std::string ReadUpTo(std::unique_ptr<InputStream> input, std::size_t limit) {
    std::string raw;
    char block[16384];
    while (input && raw.size() < limit) {
        const auto got = input->Read(block, sizeof block);
        if (!got || *got == 0) break;
        raw.append(block, *got);
    }
    return raw;
}

// Returns what can be read of the part, up to `limit` bytes. A body that is not in the encoding that its
// header names is returned as it is.
std::string ReadBody(const TRFCMessagePart& part, const LocalFileFinder* files, std::size_t limit) {
    std::unique_ptr<InputStream> input;
    if (const std::string name = files ? part.Headers().Text("X-Content-File") : ""; name.empty()) {
        input = part.Body();
    } else if (const auto path = files->Find(Trim(name), false)) {
        if (auto file = platform::File::Open(*path, platform::OpenMode::Read))
            input = std::make_unique<FileInput>(std::move(*file));
    }
    std::string raw = ReadUpTo(std::move(input), limit);
    if (raw.empty() && part.BodySize() > 0 && part.Encoding() != TransferEncoding::EightBit)
        raw = ReadUpTo(part.RawBody(), limit);
    return raw;
}

const Charset& ChooseCharset(const TRFCMessagePart& part, RecordCharset record, std::string_view rawText,
                             bool isHtml) {
    if (record.charset && record.isChosen) return *record.charset;
    const std::string name = part.Charset();
    if (const Charset* own = FindCharset(name); NamesEncoding(own)) return *own;
    if (const Charset* declared =
            isHtml && name.empty() ? FindCharset(html::GetHtmlCharset(rawText)) : nullptr;
        NamesEncoding(declared))
        return *declared;
    return record.charset && !IsValidUtf8(rawText) ? *record.charset : DefaultCharset();
}

bool IsAttached(const TRFCMessagePart& part) {
    if (part.Parent() && part.ContentDisposition().Value() == "attachment") return true;
    for (TRFCMessagePart parent = part.Parent(); parent; parent = parent.Parent())
        if (parent.IsMessage()) return true;
    return false;
}

}

std::string DecodeHeaderBlock(const HeaderFields& fields, const Charset* unlabelled) {
    std::string text;
    for (std::size_t i = 0; i < fields.Count(); ++i)
        text.append(fields.Name(i)).append(": ").append(DecodeField(fields, i, unlabelled)).append("\r\n");
    return text;
}

std::vector<std::string> DecodeHeaderValues(const HeaderFields& fields, std::string_view name,
                                            const Charset* unlabelled) {
    if (name.ends_with(':')) name.remove_suffix(1);
    const std::string_view alias = EqualNoCase(name, "Reply")    ? "Reply-To"
                                   : EqualNoCase(name, "Mailer") ? "X-Mailer"
                                                                 : name;
    std::vector<std::string> values;
    for (std::size_t i = 0; i < fields.Count(); ++i)
        if (const std::string_view own = fields.Name(i); EqualNoCase(own, name) || EqualNoCase(own, alias))
            values.push_back(DecodeField(fields, i, unlabelled));
    return values;
}

std::string LoadTextParts(const TRFCMessage& message, RecordCharset record, const LocalFileFinder* files,
                          TextPartOptions options) {
    std::string text;
    for (std::size_t i = 0; i < message.GetPartCount() && text.size() < kMaxSearchText; ++i) {
        const TRFCMessagePart part = message.GetPart(i);
        const std::string type = part.MediaType();
        const bool isHtml = type.ends_with("/html") || type.ends_with("/x-html");
        if ((!isHtml && !type.starts_with("text/")) || (!options.withAttachments && IsAttached(part)))
            continue;
        const std::string raw = ReadBody(part, files, kMaxSearchText - text.size());
        const std::string decoded = ChooseCharset(part, record, raw, isHtml).Decode(raw);
        if (!isHtml || options.withMarkup) text.append(decoded).append("\r\n");
        if (isHtml) text.append(html::HtmlToPlainText(decoded)).append("\r\n");
    }
    return text;
}

}
