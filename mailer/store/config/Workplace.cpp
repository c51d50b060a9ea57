#include "store/config/Workplace.h"

#include "core/Product.h"
#include "core/Texts.h"

namespace mailer {

using namespace SettingGroup;

namespace fs = std::filesystem;

namespace {

constexpr std::uint32_t kMovable = LastFolders | Selection | Preferences | Environment | EditorSettings |
                                   TickerSettings | HeaderPanels | Charsets;
constexpr std::int32_t kMessageBaseVersion = 3;
constexpr std::int32_t kFirstAutosave = 60; // seconds
constexpr std::string_view kInitialToken = "InitialTokenSernum";

struct SecurityFile {
    DataFile name;
    std::uint32_t group;
};
constexpr SecurityFile kSecurityFiles[] = {{DataFiles::Pgp, PgpSettings}, {DataFiles::SMime, SMimeSettings}};

std::string CharsetSection(std::string_view name) { return "XLT\\" + std::string(name); }

std::optional<UserCharset::Map> ReadMap(const TConfigStorageIni& storage, std::string_view key) {
    const auto bytes = storage.ReadBytes(key, 256);
    if (!bytes) return std::nullopt;
    UserCharset::Map map;
    std::copy(bytes->begin(), bytes->end(), map.begin());
    return map;
}

std::vector<UserCharset> ReadCharsets(TConfigStorageIni& storage, const std::string& names) {
    std::vector<UserCharset> charsets;
    for (const std::string_view name : Split(names, ',')) {
        storage.OpenSection(CharsetSection(name));
        UserCharset charset;
        charset.name = name;
        charset.description = storage.ReadString("Default");
        charset.id = static_cast<std::uint32_t>(storage.ReadInteger("Order"));
        charset.fontCharset = static_cast<std::int32_t>(storage.ReadInteger("Script"));
        charset.codePage = static_cast<std::uint32_t>(storage.ReadInteger("CodePage"));
        charset.decode = ReadMap(storage, "Table");
        charset.encode = ReadMap(storage, "Reverse Table");
        if (charset.description.empty()) continue;
        // Older versions kept the previous definition when a table was renamed.
        std::erase_if(charsets, [&](const UserCharset& earlier) { return EqualNoCase(earlier.name, name); });
        charsets.push_back(std::move(charset));
    }
    return charsets;
}

// Returns the list of their names.
std::string WriteCharsets(TConfigStorageIni& storage, const std::vector<UserCharset>& charsets) {
    std::vector<std::string> names;
    for (const UserCharset& charset : charsets) {
        names.push_back(charset.name);
        storage.OpenSection(CharsetSection(charset.name));
        storage.WriteString("Default", charset.description);
        storage.WriteInteger("Order", charset.id);
        storage.WriteInteger("Script", charset.fontCharset);
        if (charset.codePage) storage.WriteInteger("CodePage", charset.codePage);
        for (const auto& [key, map] :
             {std::pair("Table", &charset.decode), {"Reverse Table", &charset.encode}})
            if (*map) storage.WriteBytes(key, std::string((*map)->begin(), (*map)->end()));
    }
    return Join(names, ",");
}

}

Workplace::Workplace(StoredFiles& plainFiles, fs::path globalIni, fs::path usualFolder)
    : plainFiles_(plainFiles), globalIni_(std::move(globalIni)), usualFolder_(std::move(usualFolder)) {}

Status Workplace::LoadStartup() {
    const PathMacros macros(usualFolder_); // no setting of this group needs the chosen one
    TConfigStorageIni storage(plainFiles_, globalIni_, macros);
    settings_.Load(storage, Startup | Environment);
    storage.OpenSection();
    initialToken_ = storage.ReadString(kInitialToken);
    return storage.GetStatus();
}

Status Workplace::Load(StoredFiles& files, const Screen& screen) {
    const PathMacros macros(GetDataFolder());
    TConfigStorageIni storage(plainFiles_, globalIni_, macros);
    settings_.Load(storage, kMovable);
    settings_.LoadWindows(storage, screen);
    // Earlier versions did not store a period unless the user had chosen one. Without it, a crash would cost
    // all that has been typed.
    storage.OpenSection("Editor");
    if (!storage.Has("Autosave")) settings_.Set<"Editor/Autosave">(kFirstAutosave);
    Status status = storage.GetStatus();
    for (const SecurityFile& file : kSecurityFiles) {
        TConfigStorageIni security(files, GetDataFolder() / file.name.Name(files.Enciphered()), macros);
        settings_.Load(security, file.group);
        if (status) status = security.GetStatus();
    }
    return status;
}

Status Workplace::Store(StoredFiles& files, const Screen& screen) {
    settings_.Set<"Version">(std::string(kProductVersion));
    settings_.Set<"MessageBaseVersion">(kMessageBaseVersion);
    settings_.Set<"EncryptedLayerMode">(6);
    settings_.Set<"Associations Stored">(1);

    const PathMacros macros(GetDataFolder());
    TConfigStorageIni storage(plainFiles_, globalIni_, macros);
    settings_.Store(storage, Startup | kMovable);
    settings_.StoreWindows(storage, screen);
    storage.OpenSection();
    if (initialToken_.empty())
        storage.EraseKey(kInitialToken);
    else
        storage.WriteString(kInitialToken, initialToken_);
    Status status = storage.Store();
    for (const SecurityFile& file : kSecurityFiles) {
        TConfigStorageIni security(files, GetDataFolder() / file.name.Name(files.Enciphered()), macros);
        settings_.Store(security, file.group);
        if (auto stored = security.Store(); status) status = std::move(stored);
    }
    return status;
}

fs::path Workplace::GetDataFolder() const {
    const std::string chosen = settings_.Get<"Working Directory">();
    return chosen.empty() ? usualFolder_ : fs::path(chosen);
}

Status Workplace::PrepareDataFolder() const {
    const fs::path folder = GetDataFolder();
    const fs::path probe = folder / "test.tmp";
    Status done = platform::MakeFolders(folder);
    std::error_code ignored;
    fs::remove(probe, ignored);
    // On a full disk the mail can still be read. An existing probe belongs to a simultaneous start.
    if (done)
        if (auto file = platform::File::Open(probe, platform::OpenMode::CreateNew);
            !file && file.error().kind != ErrorKind::NoSpace && file.error().kind != ErrorKind::Exists)
            done = file.error();
    fs::remove(probe, ignored);
    if (done) return {};
    return Error(done.error().kind, FormatText(Text::FailedToCreateWorkingDirectory, folder.string()) + "\n" +
                                        done.error().text);
}

std::vector<UserCharset> Workplace::LoadUserCharsets() const {
    const PathMacros macros(GetDataFolder());
    TConfigStorageIni storage(plainFiles_, globalIni_, macros);
    return ReadCharsets(storage, settings_.Get<"XLT/List">());
}

Status Workplace::StoreUserCharsets(const std::vector<UserCharset>& charsets) {
    const PathMacros macros(GetDataFolder());
    TConfigStorageIni storage(plainFiles_, globalIni_, macros);
    const std::string before = settings_.Get<"XLT/List">();
    for (const std::string_view name : Split(before, ',')) {
        storage.OpenSection(CharsetSection(name));
        storage.EraseSection();
    }
    settings_.Set<"XLT/List">(WriteCharsets(storage, charsets));
    settings_.Store(storage, Charsets);
    return storage.Store();
}

Status Workplace::LoadFrom(StoredFiles& files, const fs::path& file, const Screen& screen) {
    const PathMacros macros(GetDataFolder());
    TConfigStorageIni storage(files, file, macros);
    const std::vector<UserCharset> present = LoadUserCharsets();
    settings_.Load(storage, kMovable);
    settings_.LoadWindows(storage, screen);
    std::vector<UserCharset> charsets = ReadCharsets(storage, settings_.Get<"XLT/List">());
    // Stored messages may need a table that is newer than the file.
    for (const UserCharset& own : present)
        if (std::ranges::none_of(charsets,
                                 [&](const UserCharset& each) { return EqualNoCase(each.name, own.name); }))
            charsets.push_back(own);
    const Status stored = charsets.empty() ? Status() : StoreUserCharsets(charsets);
    return stored ? storage.GetStatus() : stored;
}

Status Workplace::StoreTo(StoredFiles& files, const fs::path& file, const Screen& screen) const {
    const PathMacros macros(GetDataFolder());
    TConfigStorageIni storage(files, file, macros);
    settings_.Store(storage, kMovable);
    settings_.StoreWindows(storage, screen);
    WriteCharsets(storage, LoadUserCharsets());
    return storage.Store();
}

}
