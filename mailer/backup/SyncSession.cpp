#include "backup/SyncSession.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>

#include "backup/TextNames.h"
#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/DataContainer.h"
#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "store/accounts/AccountFiles.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;

constexpr std::uint32_t kPulses[] = {0x00000000, 0x55AA0000, 0x0000AA55, 0x5A5A5A5A};
constexpr std::size_t kHeaderSize = 8;
constexpr std::uint64_t kLargestSignal = 4 << 20;
constexpr int kMaxMissedReads = 5, kReadsUntilGone = 60, kMaxWaits = 6 * 3600;
constexpr std::string_view kSessionList = "sync.lst"; // the paths of own signal files

constexpr Property<std::string> kAccounts{11, "Accounts"}, kFolders{50, "Folders"};
// The name of the signal file that this side has chosen. Older versions don't write it.
constexpr Property<std::string> kPartner{52, "Partner"};
constexpr Property<bool> kChoosesFolders{49, "ChoosesFolders"}, kSubfolders{51, "Subfolders"};

fs::path StepFile(fs::path signal, ArchiveKind kind) {
    return signal.replace_extension(kind == ArchiveKind::SyncStep1 ? "KV1" : "KV2");
}

std::string NameOfUser(uid_t id) {
    std::array<char, 4096> buffer;
    passwd entry{}, *found = nullptr;
    ::getpwuid_r(id, &entry, buffer.data(), buffer.size(), &found);
    return found ? found->pw_name : std::to_string(id);
}

// Opens a file of the partner, who must be the same user: every user of a shared folder can put files there.
Result<std::shared_ptr<const ByteFile>> OpenOwn(const fs::path& path) {
    struct stat status{};
    const auto refuse = [&](const std::string& detail) {
        return Error(ErrorKind::NoAccess,
                     FormatText(NamedText::SyncFileOfOther, path.string(), NameOfUser(status.st_uid)),
                     detail);
    };
    // The link of another user may lead to a file of this one, and a pipe would never open.
    const int handle = ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
    if (handle < 0) {
        const int reason = errno;
        const Error failure = platform::SystemError(path.string(), reason);
        const bool isOthers = reason == EACCES || reason == ELOOP;
        return isOthers && ::lstat(path.c_str(), &status) == 0 ? refuse(failure.text) : failure;
    }
    // The open file is examined, because another one may have its name by now.
    const bool isOwn =
        ::fstat(handle, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == ::geteuid();
    if (!isOwn) {
        ::close(handle);
        return refuse({});
    }
    auto file = platform::File::Open("/proc/self/fd/" + std::to_string(handle), platform::OpenMode::Read);
    ::close(handle);
    if (!file) return file.error();
    return std::shared_ptr<const ByteFile>(std::move(*file));
}

// Returns an empty text unless the file is a valid signal file. Sets `problem` if it may be one, but is not
// the user's.
std::string ReadSignal(const fs::path& path, std::string* problem = nullptr) {
    const auto value = ParseInteger<std::uint32_t>(path.stem().string(), 16);
    std::error_code ignored;
    if (!value || !EqualNoCase(path.extension().string(), ".bsn") || !fs::is_regular_file(path, ignored))
        return {};
    const auto file = OpenOwn(path);
    if (!file && problem && file.error().kind == ErrorKind::NoAccess) *problem = file.error().text;
    const std::string bytes = file ? (*file)->ReadWhole(kLargestSignal).ValueOr({}) : "";
    return bytes.size() >= kHeaderSize && std::ranges::count(kPulses, *value ^ ByteReader(bytes).U32())
               ? bytes
               : "";
}

Status WriteSignal(const fs::path& file, std::uint32_t value, SyncStep step,
                   const std::string& choices = {}) {
    std::string bytes;
    ByteWriter out(bytes);
    out.U32(value);
    out.U32(std::uint32_t(step));
    const Status written = PlainFiles().Replace(file, bytes + choices, platform::Previous::Drop);
    if (written) return {};
    return Error(written.error().kind, GetLng(NamedText::SyncSignalNotWritten), written.error().text);
}

void RemoveFiles(const fs::path& signal) {
    std::error_code ignored;
    for (const fs::path& file :
         {StepFile(signal, ArchiveKind::SyncStep1), StepFile(signal, ArchiveKind::SyncStep2), signal})
        fs::remove(file, ignored);
}

}

Result<SyncSession> SyncSession::Start(const fs::path& exchangeFolder, const fs::path& dataFolder) {
    if (auto made = platform::MakeFolders(exchangeFolder); !made) return made.error();
    SyncSession session;
    std::error_code ignored;
    do {
        session.value_ = (ByteReader(crypto::RandomBytes(4)).U32() >> 1) ^ 0xA5A5A5A5;
        session.file_ = fs::absolute(exchangeFolder, ignored) /
                        ToLowerAscii(FormatPattern("%8.8x.bsn", {session.value_}));
    } while (fs::exists(session.file_, ignored));
    if (auto written = WriteSignal(session.file_, session.value_, SyncStep::None); !written)
        return written.error();
    session.seen_ = session.Scan();

    PlainFiles files;
    const fs::path list = dataFolder / kSessionList;
    (void)files.Replace(list, files.Read(list).ValueOr({}) + session.file_.string() + "\n",
                        platform::Previous::Drop);
    return session;
}

void SyncSession::RemoveLeftovers(const fs::path& dataFolder) {
    const fs::path list = dataFolder / kSessionList;
    std::error_code failure;
    const auto time = fs::last_write_time(list, failure);
    if (failure || fs::file_time_type::clock::now() - time < std::chrono::days(1)) return;
    const std::string text = PlainFiles().Read(list).ValueOr({});
    for (const std::string_view line : SplitLines(text))
        if (line.ends_with(".bsn")) RemoveFiles(line);
    fs::remove(list, failure);
}

std::map<fs::path, std::string> SyncSession::Scan() {
    std::map<fs::path, std::string> found;
    ignored_.clear();
    for (const auto& entry : ListDirectory(file_.parent_path()))
        if (const std::string bytes = ReadSignal(entry.path(), &ignored_);
            !bytes.empty() && entry.path().filename() != file_.filename())
            found[entry.path()] = bytes.substr(0, kHeaderSize);
    return found;
}

bool SyncSession::FindPartner() {
    (void)WriteSignal(file_, value_ ^ kPulses[++pulse_ % std::size(kPulses)], SyncStep::None);
    for (const auto& [file, header] : Scan())
        if (seen_.emplace(file, header).first->second != header && partner_.empty()) partner_ = file;
    return !partner_.empty();
}

bool SyncSession::ReadPartner() {
    const std::string bytes = ReadSignal(partner_);
    if (bytes.empty()) return ++missedReads_ <= kMaxMissedReads;
    missedReads_ = 0;
    const auto step = SyncStep(ByteReader(bytes.substr(4, 4)).U32());
    TDataContainer choices;
    // An older version may be in the middle of writing the file.
    if (step > SyncStep::Step3Done ||
        (step != SyncStep::None && !choices.FromBytes(bytes.substr(kHeaderSize))))
        return true;
    // With three systems at once, the partner may have chosen the third.
    if (const std::string chosen = choices.Get(kPartner); !chosen.empty() && chosen != file_.filename()) {
        missedReads_ = kReadsUntilGone; // Close need not wait for it.
        return false;
    }
    // A partner that was killed leaves its signal file.
    readsOfStep_ = step == partnerSignal_.step ? readsOfStep_ + 1 : 0;
    if (readsOfStep_ > kMaxWaits) return false;
    partnerSignal_.step = step;
    if (choices.HasProperty(kAccounts.number)) {
        const std::string text = choices.Get(kAccounts);
        const auto names = SplitLines(text);
        partnerSignal_.accounts.assign(names.begin(), names.end());
        partnerSignal_.choosesFolders = choices.Get(kChoosesFolders);
    }
    if (choices.HasProperty(kSubfolders.number)) {
        partnerSignal_.folders = choices.Get(kFolders);
        partnerSignal_.subfolders = choices.Get(kSubfolders);
    }
    return true;
}

// The choices are repeated in every later step, because the partner may not see each of them.
Status SyncSession::Publish(SyncStep step) {
    TDataContainer choices;
    choices.Set(kPartner, partner_.filename().string());
    choices.Set(kAccounts, Join(own.accounts, "\r\n"));
    choices.Set(kChoosesFolders, own.choosesFolders);
    if (!own.folders.empty()) choices.Set(kFolders, own.folders);
    if (step >= SyncStep::FoldersChosen) choices.Set(kSubfolders, own.subfolders);
    const Status written = WriteSignal(file_, value_, step, step == SyncStep::None ? "" : choices.ToBytes());
    if (written) own.step = step;
    return written;
}

fs::path SyncSession::OwnFile(ArchiveKind kind) const { return StepFile(file_, kind); }
fs::path SyncSession::PartnerFile(ArchiveKind kind) const { return StepFile(partner_, kind); }

Result<Archive> SyncSession::OpenPartnerArchive(ArchiveKind kind) const {
    const fs::path path = PartnerFile(kind);
    auto file = OpenOwn(path);
    if (!file && file.error().kind != ErrorKind::NoAccess)
        return Error(file.error().kind, FormatText(Text::CannotOpenFile, path.string()), file.error().text);
    if (!file) return file.error();
    return Archive::Open(std::move(*file), path, kind);
}

bool SyncSession::Close() {
    std::error_code ignored;
    // A partner that still waits for this side learns from the missing signal that it is over.
    if (own.step < SyncStep::Step2Done) fs::remove(file_, ignored);
    if (own.step >= SyncStep::Step1Done && ++closeAttempts_ < kMaxWaits) {
        ReadPartner();
        // A partner deletes its signal as soon as both sides have finished, which this side may not have
        // seen.
        const bool hasFinished = partnerSignal_.step == SyncStep::Step3Done ||
                                 (missedReads_ > 0 && own.step == SyncStep::Step3Done &&
                                  !fs::exists(PartnerFile(ArchiveKind::SyncStep2), ignored));
        if (!hasFinished && missedReads_ < kReadsUntilGone) return false;
    }
    RemoveFiles(file_);
    return true;
}

}
