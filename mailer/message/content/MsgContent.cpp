#include "message/content/MsgContent.h"

#include <algorithm>
#include <map>

#include "core/Ascii.h"
#include "message/charsets/HeaderText.h"
#include "message/rfc822/FileKind.h"
#include "message/rfc822/Lines.h"

namespace mailer {

namespace {

std::string_view NamePart(std::string_view path) { return path.substr(path.find_last_of("/\\") + 1); }

// Decides which parts are files. All pictures of a message belong to its HTML text if there is one, even if
// another version of the text is shown.
class FileTest {
public:
    bool IsFile(const TAttach& part, bool isFirst) {
        if (part.IsMessage()) return true;
        // It comes from winmail.dat, an encoded block or a file beside the message.
        if (!part.part) return !isFirst || !part.IsText();
        const FileKind kind = GetFileKind(part.part);
        return kind == FileKind::File || (kind == FileKind::Picture && !HasHtml(part.message));
    }

private:
    // A decrypted part is a message of its own.
    bool HasHtml(const TRFCMessage& message) {
        const auto [known, isNew] = hasHtml_.try_emplace(message.Size());
        if (isNew) known->second = HasHtmlText(message.Root());
        return known->second;
    }

    std::map<std::uint64_t, bool> hasHtml_; // by the message's size
};

}

void TMsgContent::Insert(std::size_t place, Ref<TAttach> part) {
    parts_.insert(parts_.begin() + static_cast<std::ptrdiff_t>(std::min(place, parts_.size())),
                  std::move(part));
}

Ref<TAttach> TMsgContent::Remove(const TAttach* part) {
    const auto found = std::find_if(parts_.begin(), parts_.end(),
                                    [&](const Ref<TAttach>& own) { return own.get() == part; });
    if (found == parts_.end()) return {};
    Ref<TAttach> removed = std::move(*found);
    parts_.erase(found);
    return removed;
}

TAttach* TMsgContent::FindByCID(std::string_view reference) const {
    if (reference.empty()) return nullptr;
    const std::string_view id = StartsWithNoCase(reference, "cid:") ? reference.substr(4) : reference;
    const std::string_view name = NamePart(reference);
    // What fits to the letter comes first; of several, the last one counts.
    const auto find = [&](const auto& fits) -> TAttach* {
        for (std::size_t i = parts_.size(); i-- > 0;)
            if (fits(*parts_[i])) return parts_[i].get();
        return nullptr;
    };
    if (TAttach* part = find([&](const TAttach& p) {
            return p.contentId == id || p.contentLocation == reference ||
                   (!name.empty() && EqualNoCase(NamePart(p.fileName), name));
        }))
        return part;
    return find([&](const TAttach& p) {
        return EqualNoCase(p.contentId, id) || EqualNoCase(p.contentLocation, reference);
    });
}

Result<std::string> TMsgContent::GetText() const {
    for (const Ref<TAttach>& part : parts_)
        if (part->IsText()) return part->ReadPlainText();
    return std::string();
}

std::string TMsgContent::GetHeaderText(std::string_view name) const {
    return DecodeHeaderText(Headers().Value(name), charset_);
}

std::string TMsgContent::GetAddressText(AddressField field) const {
    return Headers().Addresses(field).ToText(charset_);
}

std::string TMsgContent::GetHeaderLines(HeaderLines which) const {
    const HeaderFields fields = Headers();
    std::string lines;
    for (std::size_t i = 0; i < fields.Count(); ++i) {
        const std::string_view name = fields.Name(i);
        if (which == HeaderLines::SubjectOnly && !EqualNoCase(name, "Subject")) continue;
        if (which == HeaderLines::WithoutContent && StartsWithNoCase(name, "Content-")) continue;
        // Added here in place of a body that is still on the server.
        if (record.Is(MessageFlag::SomeParts) && EqualNoCase(name, "X-IMAP-Size")) continue;
        for (std::string_view line : SplitLines(fields.RawField(i))) lines.append(line).append("\r\n");
    }
    return lines;
}

void TMsgContent::SetCharset(const Charset* charset) {
    charset_ = charset;
    for (const Ref<TAttach>& part : parts_)
        if (part->isBodyText && !part->isCharsetFixed)
            part->charset = charset ? charset : FindCharset(part->charsetName);
}

void TMsgContent::SetDefaultCharset(const Charset* charset) {
    charset_ = charset;
    for (const Ref<TAttach>& part : parts_)
        if (part->isBodyText) part->defaultCharset = charset; // Attached files have charsets of their own.
}

std::uint32_t TMsgContent::ComputeIndexFlags() const {
    std::uint32_t flags = 0;
    const auto addSecurity = [&](const std::vector<Ref<TMailSecurityObject>>& objects) {
        for (const Ref<TMailSecurityObject>& object : objects) {
            if (object->IsSigned()) flags |= MessageFlag::Signed;
            if (object->IsEncrypted()) flags |= MessageFlag::SMime;
        }
    };
    addSecurity(security);
    FileTest test;
    for (const Ref<TAttach>& part : parts_) {
        addSecurity(part->security);
        if (!part->isBodyText && test.IsFile(*part, part == parts_.front()))
            flags |= MessageFlag::Attachments;
    }
    return flags;
}

std::uint32_t TMsgContent::MissingIndexFlags() const {
    if (!record.number) return 0;
    std::uint32_t flags = ComputeIndexFlags();
    // Earlier versions counted every named part. What cannot be read here may still hold attachments.
    constexpr std::uint32_t kUnknown = MessageFlag::Incomplete | MessageFlag::Damaged;
    if (record.HasAttachments() && !record.Is(kUnknown) &&
        !(flags & (MessageFlag::Attachments | MessageFlag::SMime)))
        flags |= MessageFlag::AttachmentsHidden;
    return flags & ~record.flags;
}

}
