#include "backup/ProgramData.h"

#include <algorithm>
#include <set>

#include "addrbook/history/MailHistory.h"
#include "backup/AccountData.h"
#include "backup/Job.h"
#include "backup/RestoredTemplates.h"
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
constexpr std::string_view kAllSettings = "ALLPREFS";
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

// Returns a line about each setting that lets attachments open without a warning, and about each proxy,
// unless it is the same here. The file gets the present settings instead.
std::vector<std::string> KeepSafeguards(const StoreContext& context, const Settings& present,
                                        const fs::path& file, bool isNewComputer) {
    const PathMacros macros(context.dataFolder);
    TConfigStorageIni storage(context.files, file, macros);
    Settings archived;
    archived.Apply(present.Copy());
    archived.Load(storage, SettingGroup::Preferences);
    std::vector<std::string> lines;
    const auto keep = [&]<SettingName name>(auto isSafe, TextId text) {
        const std::string value = archived.Get<name>();
        if (value == present.Get<name>() || value == Settings().Get<name>() || isSafe(value)) return;
        lines.push_back(FormatText(text, value));
        archived.Set<name>(present.Get<name>());
    };
    const auto isKnown = [&](const std::string& masks) {
        const std::string known =
            present.Get<"ProtectAllowOpen">() + "," + Settings().Get<"ProtectAllowOpen">();
        return std::ranges::all_of(Split(masks, ','), [&](std::string_view mask) {
            return std::ranges::any_of(Split(known, ','), [&](std::string_view each) {
                return EqualNoCase(Trim(each), Trim(mask));
            });
        });
    };
    keep.operator()<"ProtectAllowOpen">(isKnown, NamedText::RestoredOpening);
    keep.operator()<"ProtectWarnOpen">([](const std::string&) { return false; }, NamedText::RestoredWarning);
    // Without a list, programs open, too.
    keep.operator()<"ProtectDisableOpen">([](const std::string& masks) { return !Trim(masks).empty(); },
                                          NamedText::RestoredPrograms);
    const auto keepProxy = [&]<SettingName enabled, SettingName host, SettingName port>() {
        const bool isSame = present.Get<enabled>() && archived.Get<host>() == present.Get<host>() &&
                            archived.Get<port>() == present.Get<port>();
        if (isNewComputer || isSame || !archived.Get<enabled>()) return;
        lines.push_back(FormatText(NamedText::RestoredProxy, archived.Get<host>()));
        archived.Set<enabled>(present.Get<enabled>());
        archived.Set<host>(present.Get<host>());
        archived.Set<port>(present.Get<port>());
    };
    keepProxy.operator()<"SOCKS Proxy Enabled", "SOCKS Proxy Host", "SOCKS Proxy Port">();
    keepProxy.operator()<"Http Proxy Enabled", "Http Proxy Host", "Http Proxy Port">();
    if (lines.empty()) return lines;
    archived.Store(storage, SettingGroup::Preferences);
    if (std::error_code ignored; !storage.Store()) fs::remove(file, ignored);
    return lines;
}

// Returns a line if mail would be signed with another OpenPGP key than now. The owner of that key could also
// read what the user encrypts.
std::vector<std::string> KeepOwnKey(const StoreContext& context, const Settings& present,
                                    const fs::path& file) {
    const PathMacros macros(context.dataFolder);
    TConfigStorageIni storage(context.files, file, macros);
    Settings archived;
    archived.Load(storage, SettingGroup::PgpSettings);
    const auto keyOf = [](const Settings& settings) {
        return std::pair(settings.Get<"PGP/Default Key A">(), settings.Get<"PGP/Default Key B">());
    };
    const auto [high, low] = keyOf(archived);
    if (keyOf(archived) == keyOf(present) || (high == 0 && low == 0)) return {};
    archived.Set<"PGP/Default Key A">(present.Get<"PGP/Default Key A">());
    archived.Set<"PGP/Default Key B">(present.Get<"PGP/Default Key B">());
    archived.Store(storage, SettingGroup::PgpSettings);
    if (std::error_code ignored; !storage.Store()) fs::remove(file, ignored);
    return {FormatText(
        NamedText::RestoredOwnKey,
        FormatPattern("%8.8x%8.8x", {static_cast<std::uint32_t>(high), static_cast<std::uint32_t>(low)}))};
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

// A log of the traffic holds all mail in the clear.
std::vector<std::string> SwitchOffUnknownLogs(MailStore& store, const fs::path& file) {
    constexpr std::string_view kLogging = "Logging";
    StoredFiles& files = store.Context().files;
    const auto logOf = [](const TBigIniFile& ini, const std::string& section) {
        const std::string relative = ini.ReadString(section, "Log Relative");
        return relative.empty() ? ini.ReadString(section, "Log") : relative;
    };
    std::set<std::string> known;
    for (const Ref<TUser>& account : store.Accounts().All()) {
        const TBigIniFile ini(files, account->GetFile(AccountProtocol));
        // A log that is switched off may have been refused at an earlier restore.
        for (const std::string& section : ini.Sections())
            if (ini.ReadBool(section, kLogging)) known.insert(logOf(ini, section));
    }
    std::vector<std::string> lines;
    TBigIniFile ini(files, file);
    for (const std::string& section : ini.Sections()) {
        const std::string log = logOf(ini, section);
        // A bare name is a file in the account's own folder, where a log must not be added to the settings.
        const bool isOwnLog =
            log.find_first_of("\\/") == log.npos && (log.empty() || EndsWithNoCase(log, ".log"));
        if (!ini.ReadBool(section, kLogging) || (isOwnLog && !EqualNoCase(log, AccountLog.plain)) ||
            known.contains(log))
            continue;
        lines.push_back(FormatText(NamedText::RestoredLog, section, log));
        ini.WriteBool(section, kLogging, false);
    }
    if (std::error_code ignored; !ini.Store()) fs::remove(file, ignored);
    return lines;
}

}

std::vector<BackupSource> StandardSources(MailStore& store, Workplace& workplace, TConfigDB& config,
                                          TTagManager& tags, addrbook::TMailHistory& history) {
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
    std::vector<RestoreGuard> guards = SettingGuards(store, config);
    guards.push_back({AccountProtocol.plain, [&store](const fs::path& file, const auto&) {
                          return SwitchOffUnknownLogs(store, file);
                      }});
    guards.push_back(
        {kAllSettings, [&context, &settings](const fs::path& file, const RestoredAccount& account) {
             return KeepSafeguards(context, settings, file, account.isNewComputer);
         }});
    guards.push_back({Pgp.plain, [&context, &settings](const fs::path& file, const RestoredAccount& account) {
                          return account.isNewComputer ? std::vector<std::string>()
                                                       : KeepOwnKey(context, settings, file);
                      }});
    return {{.guards = std::move(guards)},
            settingsFile(Pgp, SettingGroup::PgpSettings),
            settingsFile(SMime, SettingGroup::SMimeSettings),
            FileSourceOf(
                context, kAllSettings, [&](const fs::path& file) { return workplace.StoreTo(files, file); },
                [&](const fs::path& file) {
                    const TDataContainer before = settings.Copy();
                    const Status loaded = workplace.LoadFrom(files, file);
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
            FileSourceOf(context, Colors.plain, {},
                         [&](const fs::path& file) {
                             const Status merged = store.ColorGroups().MergeColorGroups(files, file);
                             store.Changes().Notify({.subfolders = true});
                             return merged ? store.ColorGroups().SaveColorGroups() : merged;
                         }),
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
    if (const auto* kind = FindDictionaryKind(entry.name))
        return result(MergeDictionary(context.files, context.dataFolder / kind->directory / entry.name,
                                      entry.bytes, kind->startsWithCount),
                      true);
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
