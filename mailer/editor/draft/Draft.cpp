#include "editor/draft/Draft.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <ranges>
#include <set>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "editor/draft/TextNames.h"
#include "message/rfc822/AddressList.h"
#include "templates/makers/AutoMaker.h"

namespace mailer::editor {

namespace {

constexpr std::string_view kExtraPrefix = "editor: ";
enum ExtraBit : unsigned {
    Sign = 1,
    Encrypt = 2,
    Pgp = 4,
    Smime = 8,
    Secret = 16,
    Resent = 32,
    NeedsAccount = 64,
    NamedAfterSender = 128
};
constexpr int kPgpMimeShift = 8;

// Splits a file name before its ending.
std::pair<std::string_view, std::string_view> SplitName(std::string_view name) {
    const std::size_t dot = name.rfind('.') == 0 ? name.size() : std::min(name.rfind('.'), name.size());
    return {name.substr(0, dot), name.substr(dot)};
}

// Whether Draft::Attach may have made this name from the given one.
bool IsNumberedName(std::string_view name, std::string_view given) {
    const auto [stem, ending] = SplitName(given);
    if (name.size() < given.size() || !name.starts_with(stem) || !name.ends_with(ending)) return false;
    name = name.substr(stem.size(), name.size() - given.size());
    return name.empty() || (name.size() > 2 && name.front() == '(' && name.back() == ')' &&
                            ParseInteger<int>(name.substr(1, name.size() - 2)));
}

// Copies its source when it is first opened.
class CopiedBody final : public BodySource {
public:
    explicit CopiedBody(BodyRef source)
        : source_(std::move(source)), size_(source_->GetSize().bytes), isExact_(source_->GetSize().isExact) {}

    Result<std::unique_ptr<InputStream>> Open() const override { return OpenAt(0); }
    Result<std::unique_ptr<InputStream>> OpenAt(std::uint64_t offset) const override {
        const std::lock_guard lock(mutex_);
        if (!copy_) {
            const Result<std::unique_ptr<InputStream>> input = source_->Open();
            if (!input) return input.error();
            Result<std::shared_ptr<const ByteFile>> copy = BufferStream(**input);
            if (!copy) return copy.error();
            copy_ = std::move(*copy);
            size_ = copy_->Size().ValueOr(size_);
            isExact_ = true;
            source_ = nullptr;
        }
        return std::make_unique<FileInput>(copy_, offset);
    }
    Size GetSize() const override { return {size_, isExact_}; }

private:
    mutable std::mutex mutex_; // Guards source_ and copy_.
    mutable BodyRef source_;
    mutable std::shared_ptr<const ByteFile> copy_;
    mutable std::atomic<std::uint64_t> size_;
    mutable std::atomic<bool> isExact_;
};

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
    std::set<std::string, LessAddress> addresses;
    for (const std::string_view name : {"To", "CC", "BCC"})
        for (const TRFCAddressItem& item : TRFCAddressList(Get(name)))
            addresses.insert(ToLowerAscii(item.GetAddress()));
    return {addresses.begin(), addresses.end()};
}

void Draft::Attach(DraftAttachment attachment) {
    const std::string given = attachment.part->fileName;
    const auto [stem, ending] = SplitName(given);
    const auto hasName = [&](const DraftAttachment& each) { return EqualNoCase(each.part->fileName, given); };
    std::set<std::string_view, LessNoCase> taken;
    if (std::ranges::any_of(attachments, hasName))
        for (const DraftAttachment& each : attachments) taken.insert(each.part->fileName);
    std::string name = given;
    for (int number = 2; taken.contains(name); ++number)
        name = std::string(stem).append("(" + std::to_string(number) + ")").append(ending);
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

BodyRef CopyWhenOpened(BodyRef body) { return std::make_shared<CopiedBody>(std::move(body)); }

bool MayBeSameFile(const TAttach& attached, const TAttach& file) {
    const BodySource::Size size = attached.GetSize(), other = file.GetSize();
    return IsNumberedName(attached.fileName, file.fileName) &&
           (size.bytes == other.bytes || !size.isExact || !other.isExact);
}

Result<bool> HaveSameContent(const BodySource& first, const BodySource& second) {
    const Result<std::unique_ptr<InputStream>> inputs[] = {first.Open(), second.Open()};
    for (const auto& input : inputs)
        if (!input) return input.error();
    std::string rests[2];
    while (true) {
        for (std::size_t i = 0; i < 2; ++i) {
            if (!rests[i].empty()) continue;
            rests[i].resize(64 * 1024);
            const Result<std::size_t> read = (*inputs[i])->Read(rests[i].data(), rests[i].size());
            if (!read) return read.error();
            rests[i].resize(*read);
        }
        const std::size_t common = std::min(rests[0].size(), rests[1].size());
        if (common == 0) return rests[0].empty() && rests[1].empty();
        if (rests[0].compare(0, common, rests[1], 0, common) != 0) return false;
        for (std::string& rest : rests) rest.erase(0, common);
    }
}

std::string EncodeExtra(const Draft& draft) {
    const DraftOptions& options = draft.options;
    const bool isMisnamed =
        !draft.namedAfterSender.empty() && draft.Get("To").starts_with(draft.namedAfterSender);
    const unsigned bits = options.sign * Sign | options.encrypt * Encrypt | options.usePgp * Pgp |
                          options.useSmime * Smime | draft.quotesSecret * Secret | draft.isResent * Resent |
                          draft.needsAccount * NeedsAccount | isMisnamed * NamedAfterSender |
                          static_cast<unsigned>(options.pgpMime) << kPgpMimeShift;
    return std::string(kExtraPrefix) + std::to_string(bits);
}

bool DecodeExtra(std::string_view extra, Draft& draft) {
    draft.needsAccount = extra == templates::kNeedsAccount;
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
    draft.needsAccount = *bits & NeedsAccount;
    const std::vector<std::string> to = SplitAddressList(draft.Get("To"));
    draft.namedAfterSender = *bits & NamedAfterSender && !to.empty() ? to.front() : "";
    return true;
}

}
