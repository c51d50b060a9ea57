#include "editor/draft/Draft.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "editor/draft/TextNames.h"
#include "message/rfc822/AddressList.h"

namespace mailer::editor {

namespace {

constexpr std::string_view kExtraPrefix = "editor: ";
enum ExtraBit : unsigned { Sign = 1, Encrypt = 2, Pgp = 4, Smime = 8, Secret = 16, Resent = 32 };
constexpr int kPgpMimeShift = 8;

}

std::string WithoutBlanksAtLineEnds(std::string_view text) {
    std::string result;
    result.reserve(text.size());
    std::size_t lineStart = 0;
    const auto endLine = [&] {
        const std::string_view line = std::string_view(result).substr(lineStart);
        if (line != "-- ") result.resize(lineStart + line.find_last_not_of(' ') + 1);
    };
    for (const char c : text) {
        const bool isLineEnd = c == '\r' || c == '\n';
        if (isLineEnd) endLine();
        result += c;
        if (isLineEnd) lineStart = result.size();
    }
    endLine();
    return result;
}

std::string Draft::Get(std::string_view name) const {
    for (const DraftField& field : fields)
        if (EqualNoCase(field.name, name)) return field.text;
    return {};
}

void Draft::Set(std::string_view name, std::string text, bool isAddresses) {
    const auto found =
        std::ranges::find_if(fields, [&](const DraftField& field) { return EqualNoCase(field.name, name); });
    if (found == fields.end())
        fields.push_back({std::string(name), std::move(text), isAddresses});
    else
        found->text = std::move(text);
}

std::vector<std::string> Draft::Recipients() const {
    std::set<std::string> addresses;
    for (const std::string_view name : {"To", "CC", "BCC"})
        for (const TRFCAddressItem& item : TRFCAddressList(Get(name)))
            addresses.insert(ToLowerAscii(item.GetAddress()));
    return {addresses.begin(), addresses.end()};
}

void Draft::Attach(DraftAttachment attachment) {
    const std::string given = attachment.part->fileName;
    const std::size_t dot = given.rfind('.') == 0 ? given.size() : std::min(given.rfind('.'), given.size());
    std::set<std::string_view, LessNoCase> taken;
    for (const DraftAttachment& each : attachments) taken.insert(each.part->fileName);
    std::string name = given;
    for (int number = 2; taken.contains(name); ++number)
        name = given.substr(0, dot) + "(" + std::to_string(number) + ")" + given.substr(dot);
    attachment.part = attachment.part->Clone();
    attachment.part->fileName = std::move(name);
    attachments.push_back(std::move(attachment));
}

bool Draft::IsSameAs(const Draft& other) const {
    const auto filled = std::views::filter([](const DraftField& field) { return !field.text.empty(); });
    return account.get() == other.account.get() &&
           std::ranges::equal(fields | filled, other.fields | filled) && attachments == other.attachments &&
           options == other.options;
}

Result<Ref<TAttach>> OpenAttachmentFile(const std::filesystem::path& path) {
    std::error_code failure;
    // Opening a pipe or a device could block.
    if (const auto status = std::filesystem::status(path, failure);
        exists(status) && !is_regular_file(status))
        return Error(ErrorKind::Invalid, GetLng(NamedText::EdNotAFile));
    Result<std::unique_ptr<platform::File>> file = platform::File::Open(path, platform::OpenMode::Read);
    if (!file) return file.error();
    Ref<TAttach> part = TAttach::FromFile(path);
    part->body = BodyOfFile(std::move(*file));
    return part;
}

std::string EncodeExtra(const Draft& draft) {
    const DraftOptions& options = draft.options;
    const unsigned bits = options.sign * Sign | options.encrypt * Encrypt | options.usePgp * Pgp |
                          options.useSmime * Smime | draft.quotesSecret * Secret | draft.isResent * Resent |
                          static_cast<unsigned>(options.pgpMime) << kPgpMimeShift;
    return std::string(kExtraPrefix) + std::to_string(bits);
}

bool DecodeExtra(std::string_view extra, Draft& draft) {
    if (!extra.starts_with(kExtraPrefix)) return false;
    const std::optional<unsigned> bits = ParseInteger<unsigned>(extra.substr(kExtraPrefix.size()));
    if (!bits) return false;
    draft.options.sign = *bits & Sign;
    draft.options.encrypt = *bits & Encrypt;
    draft.options.usePgp = *bits & Pgp;
    draft.options.useSmime = *bits & Smime;
    draft.options.pgpMime = static_cast<PgpMime>((*bits >> kPgpMimeShift) % 3);
    draft.quotesSecret = *bits & Secret;
    draft.isResent = *bits & Resent;
    return true;
}

}
