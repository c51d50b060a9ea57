#include "organizer/actions/HandledFiles.h"

#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "crypto/Hash.h"

namespace mailer::organizer {

namespace fs = std::filesystem;

namespace {

constexpr std::size_t kDigestSize = 12;

// The names that the accounts had when their first files were handled, by AccountId.
constexpr std::string_view kSenders = "senders";

std::string KeyOf(const FoundFile& file) { return HexOfBytes(file.path.native()); }

// Splits what VersionOf returns into the size and the time.
std::pair<std::string_view, std::chrono::nanoseconds> ParseVersion(std::string_view version) {
    const std::string_view size = CutToken(version, '-'), seconds = CutToken(version, '.');
    return {size, std::chrono::seconds(ParseInteger<std::int64_t>(seconds).value_or(0)) +
                      std::chrono::nanoseconds(ParseInteger<std::int64_t>(version).value_or(0))};
}

// A file that was copied to another computer may have a coarser time. Disks and archives cut off up to two
// seconds.
bool IsSameVersion(std::string_view handled, std::string_view present) {
    if (handled == present || handled.empty()) return handled == present;
    const auto [size, time] = ParseVersion(handled);
    const auto [presentSize, presentTime] = ParseVersion(present);
    return size == presentSize && presentTime <= time && time - presentTime < std::chrono::seconds(2);
}

}

HandledFiles::HandledFiles(const StoreContext& context, std::string_view directory, std::string_view sender,
                           const TUser* account, std::string_view destination)
    : ini_(context.files, context.dataFolder / kFile.Name(context.files.Enciphered())) {
    std::string name(sender);
    if (const std::int64_t id = account ? account->Get(AccountProperty::AccountId) : 0) {
        if (!ini_.Has(kSenders, std::to_string(id))) ini_.WriteString(kSenders, std::to_string(id), name);
        name = ini_.ReadString(kSenders, std::to_string(id));
    }
    section_ =
        std::to_string(KeywordHash(Join(std::array{directory, std::string_view(name), destination}, "\n")));
    partsSection_ = section_ + " parts";
}

Status HandledFiles::Merge(const StoreContext& context, std::string_view archived) {
    const fs::path path = context.dataFolder / kFile.Name(context.files.Enciphered());
    const fs::path copy = path.string() + ".restored";
    if (auto written = context.files.Replace(copy, archived, platform::Previous::Drop); !written)
        return written;
    TBigIniFile present(context.files, path);
    const TBigIniFile other(context.files, copy);
    std::error_code ignored;
    fs::remove(copy, ignored);
    if (!present.GetStatus() || !other.GetStatus())
        return present.GetStatus() ? other.GetStatus() : present.GetStatus();
    // Adding thousands of keys one by one would take minutes.
    if (present.Sections().empty() && !other.Sections().empty()) return context.files.Replace(path, archived);
    for (const std::string& section : other.Sections()) {
        const std::vector<std::string> keys = present.Keys(section);
        const std::set<std::string> known(keys.begin(), keys.end());
        for (const std::string& key : other.Keys(section))
            if (!known.contains(key)) present.WriteString(section, key, other.ReadString(section, key));
    }
    return present.Store();
}

bool HandledFiles::Has(const FoundFile& file) const {
    return IsSameVersion(ini_.ReadString(section_, KeyOf(file)), file.version);
}

Status HandledFiles::Add(std::span<const FoundFile> files) {
    for (const FoundFile& file : files) ini_.WriteString(section_, KeyOf(file), file.version);
    return ini_.Store();
}

std::multiset<std::string> HandledFiles::GetParts(const FoundFile& file) const {
    const std::string text = ini_.ReadString(partsSection_, KeyOf(file));
    std::multiset<std::string> parts;
    for (const std::string_view part : Split(text, ','))
        if (!part.empty()) parts.emplace(part);
    return parts;
}

void HandledFiles::AddParts(const FoundFile& file, const std::vector<std::string>& parts) {
    const std::string key = KeyOf(file);
    ini_.WriteString(partsSection_, key, ini_.ReadString(partsSection_, key) + "," + Join(parts, ","));
}

std::string HandledFiles::DigestOf(std::string_view text) {
    return crypto::Base64(crypto::Hash(crypto::HashKind::Sha256, text).substr(0, kDigestSize));
}

std::string HandledFiles::DigestOf(const ByteFile& message) {
    crypto::Hasher hasher(crypto::HashKind::Sha256);
    char block[16384];
    for (std::uint64_t at = 0;; at += sizeof block) {
        const Result<std::size_t> count = message.ReadAt(at, block, sizeof block);
        if (!count) return {};
        hasher.Update({block, *count});
        if (*count < sizeof block) return crypto::Base64(hasher.Finish().substr(0, kDigestSize));
    }
}

Status HandledFiles::ForgetMissing() {
    std::error_code ignored;
    // A file whose directory is missing may be on a drive that comes back.
    for (const std::string& section : {section_, partsSection_})
        for (const std::string& key : ini_.Keys(section))
            if (const fs::path file = BytesOfHex(key);
                VersionOf(file).empty() && fs::exists(file.parent_path(), ignored))
                ini_.EraseKey(section, key);
    return ini_.Store();
}

}
