#include "backup/ProgramData.h"

#include <algorithm>
#include <set>

#include "addrbook/history/MailHistory.h"
#include "backup/AccountData.h"
#include "backup/Job.h"
#include "backup/SettingStreams.h"
#include "backup/TextNames.h"
#include "core/FileNames.h"
#include "core/IniFile.h"
#include "core/Texts.h"
#include "crypto/EncipheredFile.h"
#include "store/accounts/AccountFiles.h"
#include "store/config/ColorGroups.h"
#include "store/config/ConfigDB.h"
#include "store/config/Tags.h"
#include "store/config/Workplace.h"
#include "store/folders/AccountOrder.h"

namespace mailer::backup {

const OwnSection kOwnSections[] = {{Section::kColours, DataFiles::Colors.plain, Option::Colours},
                                   {Section::kHotKeys, Section::kHotKeys, Option::HotKeys},
                                   {Section::kEditor, Section::kEditor, Option::Editor}};

namespace {

namespace fs = std::filesystem;
using namespace DataFiles;

constexpr DataFile kPreferenceFiles[] = {
    UserDefinitions, Print,         PasswordCache,  Shortcuts,  {"AVConfig.INI", "AVConfig.ENI"},
    Plugins,         AccountOrder,  AddressHistory, FolderTabs, AddressDontTrack,
    ListData,        TagStatistics, Config,         Events,     Colors};
// GnuPG keeps the keys now. These files of older archives are restored for the user to import.
constexpr std::string_view kKeyRings[] = {"pubring.pgp", "secring.pgp"};
constexpr std::string_view kOldRandomSeed = "randseed.bin"; // Nothing needs it.

// The user's words for the spelling engines, and those of older versions.
constexpr struct {
    std::string_view extension, directory;
    bool startsWithCount;
} kDictionaries[] = {{".udc", "dictionaries", true}, {".dic", "", false}};

const auto* FindDictionaryKind(std::string_view name) {
    const auto* kind = std::ranges::find_if(
        kDictionaries, [&](const auto& each) { return EndsWithNoCase(name, each.extension); });
    return kind == std::end(kDictionaries) ? nullptr : kind;
}

BackupSource SourceOf(std::string_view name, std::function<Result<std::string>()> save,
                      std::function<Status(const std::string&)> restore) {
    BackupSource source{.accepts = [name](std::string_view other) { return EqualNoCase(name, other); },
                        .restore = [restore](const BackupEntry& entry) { return restore(entry.bytes); }};
    if (save)
        source.save = [name, save]() -> Result<std::vector<BackupEntry>> {
            auto bytes = save();
            if (!bytes) return bytes.error();
            return std::vector{BackupEntry{std::string(name), std::move(*bytes)}};
        };
    return source;
}

// The same for data whose owner reads and writes files.
using FileWork = std::function<Status(const fs::path&)>;
BackupSource FileSourceOf(const StoreContext& context, std::string_view name, FileWork store, FileWork load) {
    const auto scratch = [&context] { return FreshPathIn(WorkFolder::PathIn(context.dataFolder), "entry"); };
    const auto save = [&context, scratch, store]() -> Result<std::string> {
        const fs::path file = scratch();
        const Status stored = store(file);
        if (!stored) return stored.error();
        // Nothing is written if all values are the defaults.
        std::error_code ignored;
        return fs::exists(file, ignored) ? context.files.Read(file) : std::string();
    };
    return SourceOf(name, store ? save : std::function<Result<std::string>()>(),
                    [&context, scratch, load](const std::string& bytes) {
                        const fs::path file = scratch();
                        // An empty file would count as damaged; without one, all values are the defaults.
                        if (bytes.empty()) return load(file);
                        const Status written = context.files.Replace(file, bytes);
                        return written ? load(file) : written;
                    });
}

BackupSource FromAnybody(BackupSource source) {
    source.acceptsFromAnybody = true;
    return source;
}

Status MergeDictionary(StoredFiles& files, const fs::path& file, std::string_view archived,
                       bool startsWithCount) {
    const auto present = ReadPreferenceFile(files, file);
    if (!present && present.error().kind != ErrorKind::NotFound) return present.error();
    std::set<std::string_view> words;
    const auto add = [&](std::string_view text) {
        if (startsWithCount) CutToken(text, '\n');
        for (const std::string_view word : SplitLines(text))
            if (!word.empty()) words.insert(word);
    };
    if (present) add(*present);
    const std::size_t before = words.size();
    add(archived);
    if (present && words.size() == before) return {};
    if (auto made = platform::MakeFolders(file.parent_path()); !made) return made;
    PlainFiles plain;
    StoredFiles& layer = crypto::EncipheredFile::IsEnciphered(file) ? files : plain;
    return layer.Replace(
        file, (startsWithCount ? std::to_string(words.size()) + "\r\n" : "") + Join(words, "\r\n") + "\r\n");
}

// The sealed passwords of a file could be any that were sealed here, so one is only kept for the same proxy.
void KeepProxyPasswords(Settings& settings, const TDataContainer& before) {
    const TDataContainer now = settings.Copy();
    const auto isSame = [&](const auto&... each) {
        return ((now.GetText(each.number) == before.GetText(each.number)) && ...);
    };
    TDataContainer changes;
    if (!isSame(kSetting<"SOCKS Proxy Host">, kSetting<"SOCKS Proxy Port">, kSetting<"SOCKS Proxy Password">))
        changes.SetValue(kSetting<"SOCKS Proxy Password">.number, std::string());
    if (!isSame(kSetting<"Http Proxy Host">, kSetting<"Http Proxy Port">, kSetting<"Http Proxy Password">))
        changes.SetValue(kSetting<"Http Proxy Password">.number, std::string());
    settings.Apply(changes);
}

}

std::vector<BackupSource> StandardSources(MailStore& store, Workplace& workplace, TConfigDB& config,
                                          TTagManager& tags, addrbook::TMailHistory& history,
                                          const Screen& screen) {
    const StoreContext& context = store.Context();
    StoredFiles& files = context.files;
    Settings& settings = workplace.GetSettings();
    const auto settingsFile = [&](const DataFile& name, std::uint32_t group) {
        const auto use = [&, group](bool stores) {
            return [&, group, stores](const fs::path& file) {
                const PathMacros macros(context.dataFolder);
                TConfigStorageIni storage(files, file, macros);
                stores ? settings.Store(storage, group) : settings.Load(storage, group);
                return stores ? storage.Store() : storage.GetStatus();
            };
        };
        return FileSourceOf(context, name.plain, use(true), use(false));
    };
    return {settingsFile(Pgp, SettingGroup::PgpSettings),
            settingsFile(SMime, SettingGroup::SMimeSettings),
            FileSourceOf(
                context, kAllSettings,
                [&, screen](const fs::path& file) { return workplace.StoreTo(files, file, screen); },
                [&, screen](const fs::path& file) {
                    const TDataContainer before = settings.Copy();
                    const Status loaded = workplace.LoadFrom(files, file, screen);
                    KeepProxyPasswords(settings, before);
                    SetUserCharsets(workplace.LoadUserCharsets());
                    return loaded;
                }),
            FileSourceOf(context, Config.plain, {},
                         [&](const fs::path& file) {
                             const Status imported = config.Import(files, file);
                             tags.LoadLabels(config);
                             return imported;
                         }),
            FromAnybody(FileSourceOf(context, Colors.plain, {},
                                     [&](const fs::path& file) {
                                         const Status merged =
                                             store.ColorGroups().MergeColorGroups(files, file);
                                         store.Changes().Notify({.subfolders = true});
                                         return merged ? store.ColorGroups().SaveColorGroups() : merged;
                                     })),
            {.accepts = [](std::string_view name) { return FindDictionaryKind(name) != nullptr; },
             .acceptsFromAnybody = true,
             .restore =
                 [&context](const BackupEntry& entry) {
                     const auto* kind = FindDictionaryKind(entry.name);
                     return MergeDictionary(context.files, context.dataFolder / kind->directory / entry.name,
                                            entry.bytes, kind->startsWithCount);
                 }},
            SourceOf(
                Section::kHotKeys, [&] { return WriteHotKeys(settings); },
                [&](const std::string& bytes) { return ReadHotKeys(bytes, settings); }),
            SourceOf(
                Section::kEditor, [&] { return WriteEditorSettings(settings); },
                [&](const std::string& bytes) { return ReadEditorSettings(bytes, settings); }),
            SourceOf(AccountOrder.plain, {},
                     [&](const std::string& text) {
                         const auto lines = SplitLines(text);
                         return RestoreOrder(store, {lines.begin(), lines.end()});
                     }),
            SourceOf(AddressDontTrack.plain, {},
                     [&](const std::string& text) { return history.WriteDoNotTrack(text); }),
            SourceOf(AddressHistory.plain, {}, [&](const std::string& bytes) {
                const Status written = files.Replace(store.Root().GetFile(AddressHistory), bytes);
                history.Reopen();
                return written;
            })};
}

std::vector<std::pair<std::string, fs::path>> FindPreferenceFiles(const StoreContext& context) {
    std::vector<std::pair<std::string, fs::path>> found;
    for (const DataFile& file : kPreferenceFiles) {
        const bool keepsExtension = file.plain != Config.plain &&
                                    (file.enciphered.ends_with(".EDB") || file.enciphered.ends_with(".ETX"));
        const fs::path path = context.dataFolder / file.Name(context.files.Enciphered());
        if (std::error_code failure; fs::exists(path, failure) || failure)
            found.emplace_back(keepsExtension ? path.filename().string() : std::string(file.plain), path);
    }
    for (const auto& [extension, directory, startsWithCount] : kDictionaries)
        for (const auto& entry : ListDirectory(context.dataFolder / directory))
            if (std::error_code ignored;
                EndsWithNoCase(entry.path().string(), extension) && entry.is_regular_file(ignored))
                found.emplace_back(entry.path().filename().string(), entry.path());
    return found;
}

Result<std::string> ReadPreferenceFile(StoredFiles& files, const fs::path& file) {
    const bool isPlain = FindDictionaryKind(file.string()) && !crypto::EncipheredFile::IsEnciphered(file);
    return isPlain ? PlainFiles().Read(file) : files.Read(file);
}

std::string PlainEntryName(std::string_view name) {
    constexpr DataFile kExtensions[] = {{".DEF", ".EEF"}, {".INI", ".ENI"}, {".CFG", ".EFG"},
                                        {".CFN", ".EFN"}, {".HIS", ".EIS"}, {".CDB", ".EDB"},
                                        {".TXT", ".ETX"}};
    for (const auto& [plain, enciphered] : kExtensions)
        if (EndsWithNoCase(name, enciphered))
            return std::string(name.substr(0, name.size() - enciphered.size())).append(plain);
    return std::string(name);
}

bool IsOldKeyRing(std::string_view name) {
    return std::ranges::any_of(kKeyRings, [&](std::string_view each) { return EqualNoCase(each, name); });
}

Result<bool> RestorePreferenceFile(const StoreContext& context, const BackupEntry& entry) {
    const auto result = [](const Status& done, bool waits) {
        return done ? Result<bool>(waits) : done.error();
    };
    if (EqualNoCase(entry.name, kOldRandomSeed)) return false;
    for (const std::string_view name : kKeyRings) {
        if (!EqualNoCase(name, entry.name)) continue;
        if (std::error_code ignored; fs::exists(context.dataFolder / name, ignored)) return false;
        return result(PlainFiles().Replace(context.dataFolder / name, entry.bytes), false);
    }
    for (const DataFile& file : kPreferenceFiles) {
        if (!EqualNoCase(file.plain, entry.name)) continue;
        const fs::path path = context.dataFolder / file.Name(context.files.Enciphered());
        if (context.files.Read(path).ValueOr({}) == entry.bytes) return false;
        return result(InstallAtNextStart(context.files, path, entry.bytes), true);
    }
    return Error(ErrorKind::Invalid, GetLng(NamedText::RestoreUnknownEntry));
}

}
