/*
 * Keeps downloaded files in one folder under random names, with a database that maps each address
 * to its file, times and kind. A new file takes two steps: WriteFile stores the bytes without
 * touching the records, so it can run on a worker thread, and Add then enters the name on the main
 * thread. Changes to the records set a flag, and Save, which the destructor also calls, writes the
 * database only if it is set. Loading tidies the folder, so a file that was written but never
 * added disappears at the next start.
 */
#include "viewer/downloads/FileStorage.h"

#include <algorithm>
#include <set>
#include <utility>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/StoredFiles.h"
#include "core/platform/Clock.h"
#include "crypto/Hash.h"
#include "net/http/HttpUrl.h"
#include "viewer/downloads/StoredLines.h"

namespace mailer::viewer {
namespace {

namespace fs = std::filesystem;

constexpr const char* kDatabase = "FilesDB.info";

// In the order of CachedKind.
constexpr struct Kind {
    std::string_view keyword;
    int daysUnused; // 0 for no expiry
} kKinds[] = {{"ImgForHtml", 5},  {"HintHtml", 0},      {"InfoHtml", 0},
              {"ServerInfo", 30}, {"FilesConfigBd", 0}, {"UserPhoto", 0}};

}

// Collects the valid records first and deletes files afterwards, since the deletion relies on the
// finished list of names. A line that is skipped here therefore loses its file too.
TFileStorage::TFileStorage(StoredFiles& files, fs::path folder, const platform::Clock& clock)
    : files_(files), folder_(std::move(folder)), clock_(clock) {
    Result<std::string> bytes = files_.Read(folder_ / kDatabase);
    if (!bytes) bytes = files_.Read(folder_ / (std::string(kDatabase) + "_"));
    std::set<std::string> listed{kDatabase};
    std::error_code ignored;
    const std::vector<std::string> lines = DecodeStoredLines(bytes ? *bytes : "");
    for (const std::string& line : lines) {
        // The fields are address, file name, download time, last use, lifetime in seconds and
        // kind, in the order that Save writes.
        const std::vector<std::string_view> fields = Split(line, ';');
        if (fields.size() < 6) continue;
        const auto url = net::HttpUrl::Parse(DecodeField(fields[0]));
        const Kind* kind = std::ranges::find(kKinds, fields[5], &Kind::keyword);
        if (!url || kind == std::end(kKinds)) continue;
        // Only the name counts, so the database cannot point outside the folder.
        Record record{CleanFileName(DecodeField(fields[1])),
                      DecodeTime(fields[2]).value_or(std::chrono::sys_seconds()),
                      DecodeTime(fields[3]).value_or(std::chrono::sys_seconds()),
                      std::chrono::seconds(ParseInteger<std::uint32_t>(fields[4]).value_or(0)),
                      static_cast<CachedKind>(kind - kKinds)};
        // A picture last used on 1 January at noon is kept until 6 January at noon and dropped
        // after that. Kinds with 0 days skip the test.
        if (kind->daysUnused && record.lastUse + std::chrono::days(kind->daysUnused) < clock_.NowSeconds())
            continue;
        if (!fs::is_regular_file(folder_ / record.fileName, ignored)) continue;
        listed.insert(record.fileName);
        records_.emplace(url->ToText(), std::move(record));
    }
    // A skipped line or a repeated address leaves fewer records than lines, for example 8 from 10,
    // and the database is then due for rewriting.
    isChanged_ = records_.size() != lines.size();
    // If the folder does not exist, the iterator equals the end at once and nothing happens.
    for (fs::directory_iterator file(folder_, ignored), end; file != end; file.increment(ignored))
        if (!listed.contains(file->path().filename())) fs::remove(file->path(), ignored);
}

// Reading counts as use and so puts off the expiry. If the file cannot be read, its record is
// dropped, and the caller sees the same result as for an unknown address.
std::optional<std::string> TFileStorage::Read(const std::string& url) {
    const auto found = records_.find(url);
    if (found == records_.end()) return std::nullopt;
    Result<std::string> bytes = files_.Read(folder_ / found->second.fileName);
    if (!bytes) {
        Forget(url);
        return std::nullopt;
    }
    found->second.lastUse = clock_.NowSeconds();
    isChanged_ = true;
    return std::move(*bytes);
}

// A lifetime of 0 means that the file never needs a refresh. With 3600 seconds, a file downloaded
// at 12:00 needs one from 13:00 on.
bool TFileStorage::NeedsRefresh(const std::string& url) const {
    const auto found = records_.find(url);
    return found != records_.end() && found->second.lifetime.count() > 0 &&
           found->second.downloaded + found->second.lifetime <= clock_.NowSeconds();
}

// Takes the record out of the map but keeps it in hand, because the file name is still needed for
// the removal. An unknown address changes nothing.
void TFileStorage::Forget(const std::string& url) {
    const auto record = records_.extract(url);
    if (!record) return;
    std::error_code ignored;
    fs::remove(folder_ / record.mapped().fileName, ignored);
    isChanged_ = true;
}

Result<std::string> TFileStorage::WriteFile(std::string_view bytes) const {
    if (Status made = platform::MakeFolders(folder_); !made) return made.error();
    // File names are not enciphered, so they must not reveal what the user has read.
    const std::string name = crypto::LowerHex(crypto::RandomBytes(12));
    if (Status written = files_.Replace(folder_ / name, bytes, platform::Previous::Drop); !written) {
        LogError("DLMGR", "TFileInfoDate.SaveStream");
        return written.error();
    }
    return name;
}

// The file name must be a new one from WriteFile: Forget deletes the file of the old record, and
// would delete the new bytes if both had the same name.
void TFileStorage::Add(const std::string& url, std::string fileName, CachedKind kind) {
    const auto old = records_.find(url);
    // Must be read before Forget, which destroys the record that `old` points to. A first download
    // gets 0.
    const std::chrono::seconds lifetime =
        old == records_.end() ? std::chrono::seconds() : old->second.lifetime;
    Forget(url);
    records_[url] = {std::move(fileName), clock_.NowSeconds(), clock_.NowSeconds(), lifetime, kind};
    isChanged_ = true;
}

void TFileStorage::Save() {
    // The flag is cleared before writing, so after a failed write the next attempt waits for
    // another change.
    if (!std::exchange(isChanged_, false)) return;
    std::vector<std::string> lines;
    for (const auto& [url, record] : records_) {
        const std::string fields[] = {EncodeField(url),
                                      EncodeField((folder_ / record.fileName).string()),
                                      EncodeTime(record.downloaded),
                                      EncodeTime(record.lastUse),
                                      std::to_string(record.lifetime.count()),
                                      std::string(kKinds[static_cast<int>(record.kind)].keyword)};
        lines.push_back(Join(fields, ";"));
    }
    if (!files_.Replace(folder_ / kDatabase, EncodeStoredLines(lines), platform::Previous::Drop))
        LogError("DLMGR", "TFileStorage.SaveBD");
}

}
