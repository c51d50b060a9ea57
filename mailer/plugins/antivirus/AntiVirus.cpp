/*
 * Keeps the virus checkers and their settings both in memory and in an INI file, and runs the
 * checkers over outgoing messages, attachments and fetched mail. The constructor reads the
 * settings only; LoadAVSettings loads the checkers and then opens the gate, on which the checks of
 * messages and attachments wait. A check works on its own copies of the settings and of the list,
 * taken under the mutex, so that SaveAVSettings can replace both while it runs. For outgoing
 * messages and attachments, HandleVirusCheckResult turns the verdict into log entries and a
 * status.
 */
#include "plugins/antivirus/AntiVirus.h"

#include "core/Ascii.h"
#include "core/IniFile.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "plugins/antivirus/LibraryChecker.h"
#include "plugins/antivirus/TextNames.h"
#include "plugins/library/Library.h"
#include "store/folders/MailStore.h"
#include "templates/HeaderValues.h"
#include "templates/makers/TextNames.h"

namespace mailer::plugins {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view kGeneral = "General", kCheckers = "Checkers";
// Caps the count read from the file, so that a damaged value cannot keep the loading loop running
// for billions of entries.
constexpr std::int64_t kMaxCheckers = 1000;

// The constructor and SaveAVSettings both walk this table, so a key is read into the same member
// that it is written from.
constexpr std::pair<std::string_view, bool TAVSettings::*> kSwitches[] = {
    {"CheckOpenAttach", &TAVSettings::checkOpenAttach},
    {"CheckSaveAttach", &TAVSettings::checkSaveAttach},
    {"CheckOutgoing", &TAVSettings::checkOutgoing},
    {"CheckMail", &TAVSettings::checkMail},
    {"SendNotify", &TAVSettings::sendNotify}};

// KeyOf("Checker", 1) gives "Checker #1". The numbers in the file start at 1.
std::string KeyOf(std::string_view name, std::int64_t number) {
    return std::string(name) + " #" + std::to_string(number);
}

fs::path PathOfChecker(std::string_view entry, const fs::path& dataFolder) {
    CutToken(entry, '.'); // the class
    const fs::path path = PathMacros(dataFolder).Expand(entry);
    // A bare name that is not in the data folder is left to the system's search.
    std::error_code ignored;
    // If the lookup itself fails, exists returns false instead of throwing, and a bare name then
    // goes to the system's search as well.
    return entry.find_first_of("/\\") == entry.npos && !fs::exists(path, ignored) ? fs::path(entry) : path;
}

std::shared_ptr<TAVChecker> LoadChecker(std::string_view entry, std::string data,
                                        const fs::path& dataFolder) {
    // The class ends at the first dot, so later dots belong to the path. An entry without a dot is
    // all class.
    const std::string_view className = entry.substr(0, entry.find('.'));
    if (EqualNoCase(className, TSampleAVChecker::kClassName)) return std::make_shared<TSampleAVChecker>();
    // The caller skips a null checker, so an entry of an unknown class does not get into the list.
    if (!EqualNoCase(className, TAVDLLPlugin::kClassName)) return nullptr;
    const fs::path path = PathOfChecker(entry, dataFolder);
    const auto checker = std::make_shared<TAVDLLPlugin>(path);
    // A checker that fails to load is marked and still returned. Returning null would drop its
    // entry from the list, and so from the file at the next save.
    if (const Status loaded = LoadWatched(dataFolder, path, [&] { return checker->Load(); }); !loaded) {
        checker->LeaveOut(loaded.error().text);
        TellUser(FormatText(NamedText::CheckerLeftOut, path.string(), loaded.error().text));
    }
    // This also runs after a failed load, because saving the list writes back whatever GetCfgData
    // holds.
    if (!data.empty()) checker->SetCfgData(std::move(data));
    return checker;
}

}

AntiVirus::AntiVirus(const templates::TemplateHelp& help) : help_(help) {
    const TBigIniFile ini(help.store->Context().files, File());
    for (const auto& [key, member] : kSwitches) settings_.*member = ini.ReadBool(kGeneral, key);
    // The default is escaped first because the result is unescaped in either case, whether it came
    // from the file or from the default.
    settings_.notifyTemplate = UnescapeBytes(
        ini.ReadString(kGeneral, "NotifyTemplate", EscapeIniBytes(GetLng(NamedText::VirusAlertTemplate))));
    // A missing key gives -1, which fails the range check just as a number above Quarantine does;
    // the default action then stays.
    const std::int64_t action = ini.ReadInteger(kGeneral, "Action", -1);
    if (action >= 0 && action <= int(Action::Quarantine)) settings_.action = Action(action);
}

fs::path AntiVirus::File() const {
    const StoreContext& context = help_.store->Context();
    return context.dataFolder / kSettingsFile.Name(context.files.Enciphered());
}

void AntiVirus::LoadAVSettings(bool removeAll) {
    const StoreContext& context = help_.store->Context();
    gate.BeginLoading();
    // Without removeAll, the empty error takes the place of a backup and the block is skipped. The
    // new file is written only after the old one has been moved away.
    if (const Result<fs::path> backup = removeAll ? MoveFileToBackupName(File()) : Error(std::string())) {
        TellUser(FormatText(NamedText::CheckersBackedUp, File().string(), backup->filename().string()));
        // The settings went away with the old file, so they are written again from memory, with an
        // empty list. The mutex must not be held here, since SaveAVSettings locks it itself.
        if (const Status saved = SaveAVSettings(GetSettings(), {}); !saved) TellUser(saved.error().text);
    }
    const TBigIniFile ini(context.files, File());
    // An error is reported but does not end the load, as the gate has to be opened in this case
    // too.
    if (!ini.GetStatus()) TellUser(ini.GetStatus().error().text);
    Checkers checkers;
    const std::int64_t count = removeAll ? 0 : std::min(ini.ReadInteger(kCheckers, "Count"), kMaxCheckers);
    // A count of 3 reads "Checker #1" to "Checker #3". A count of zero or less reads nothing.
    for (std::int64_t n = 1; n <= count; ++n) {
        // Data that is not valid Base64 becomes an empty string, and the checker is then loaded
        // without configuration.
        const auto data = crypto::BytesOfBase64(Trim(ini.ReadString(kCheckers, KeyOf("Checker Data", n))));
        if (auto checker = LoadChecker(Trim(ini.ReadString(kCheckers, KeyOf("Checker", n))),
                                       data.value_or(""), context.dataFolder))
            checkers.push_back(std::move(checker));
    }
    {
        // The previous list ends up in the local variable and is released when the function
        // returns, outside the lock.
        const std::lock_guard lock(mutex_);
        checkers_.swap(checkers);
    }
    gate.Open();
}

TAVSettings AntiVirus::GetSettings() const {
    const std::lock_guard lock(mutex_);
    return settings_;
}

// The copy shares ownership of the checkers, so they stay loaded for a caller that still uses them
// after the list has been replaced.
Checkers AntiVirus::GetCheckers() const {
    const std::lock_guard lock(mutex_);
    return checkers_;
}

Status AntiVirus::SaveAVSettings(TAVSettings settings, Checkers checkers) {
    const StoreContext& context = help_.store->Context();
    TBigIniFile ini(context.files, File());
    for (const auto& [key, member] : kSwitches) ini.WriteBool(kGeneral, key, settings.*member);
    ini.WriteString(kGeneral, "NotifyTemplate", EscapeIniBytes(settings.notifyTemplate));
    ini.WriteInteger(kGeneral, "Action", int(settings.action));
    // Without this, the keys of a longer earlier list would remain. After a change from three
    // checkers to one, "Checker #2" and "Checker #3" would still be in the file.
    ini.EraseSection(kCheckers);
    ini.WriteInteger(kCheckers, "Count", std::ssize(checkers));
    // The number is raised while the first key is built, so the checker's data key below gets the
    // same number.
    for (std::int64_t n = 0; const auto& checker : checkers) {
        const fs::path path = checker->GetPath();
        // A checker without a path is written as its class and a dot, such as "TSampleAVChecker.",
        // which LoadChecker can read back.
        ini.WriteString(kCheckers, KeyOf("Checker", ++n),
                        std::string(checker->GetClassName()) + "." +
                            (path.empty() ? "" : PathMacros(context.dataFolder).Compact(path)));
        if (!checker->GetCfgData().empty())
            ini.WriteString(kCheckers, KeyOf("Checker Data", n), crypto::Base64(checker->GetCfgData()));
    }
    {
        const std::lock_guard lock(mutex_);
        settings_ = std::move(settings);
        checkers_.swap(checkers); // Those that were removed are unloaded without the lock.
    }
    // The new values are already in effect at this point, so they hold for the running program
    // even if the file cannot be written.
    return ini.Store();
}

// ---- Checks

void AntiVirus::Log(const TUser& account, LogLevel level, std::string text) const {
    PostLogEvent({.time = help_.maker.clock.NowSeconds(),
                  .account = account.Number(),
                  .accountName = account.GetName(),
                  .level = level,
                  .category = LogCategory::AntiVirus,
                  .text = templates::FoldLineBreaks(text)});
}

// If the wait is given up, the message counts as unchecked and not as clean.
Verdict AntiVirus::CheckMessage(const TRFCMessage& message, const CheckOptions& options) const {
    return gate.Wait(options.stop) ? AVCheckMessageStream(GetCheckers(), message, options)
                                   : Verdict::Failed();
}

// A verdict that neither passes nor has failed is treated as an infection. Passing verdicts leave
// no trace in the log unless the account asks for a verbose one.
Status AntiVirus::HandleVirusCheckResult(const TUser& account, const Verdict& verdict,
                                         const std::string& examined, const std::string& finding) const {
    const bool passes = verdict.IsClean() || verdict.IsMissing();
    if (passes && !account.Get(AccountProperty::VerboseLog)) return {};
    Log(account, LogLevel::Information, examined);
    if (verdict.IsClean()) Log(account, LogLevel::Information, GetLng(NamedText::NoVirusFound));
    if (verdict.IsMissing()) Log(account, LogLevel::Warning, GetLng(NamedText::NoCheckers));
    if (passes) return {};
    if (verdict.HasFailed()) {
        Log(account, LogLevel::Error,
            FormatText(NamedText::CheckFailedWithCode, DescribeFailure(verdict), verdict.code));
        return Error(DescribeFailure(verdict));
    }
    if (playSound) playSound("ActionVirusFound");
    Log(account, LogLevel::Error, finding);
    return Error(ErrorKind::Refused, FormatText(Text::VirusDetectedInThisObject, finding));
}

Status AntiVirus::CheckOutgoing(DataRef file, const TUser& account) const {
    if (!GetSettings().checkOutgoing) return {};
    const Result<TRFCMessage> message = ParseRFCMessage(std::move(file));
    // A message that cannot be parsed is returned as an error instead of passing unchecked.
    if (!message) return message.error();
    const HeaderFields fields = message->Headers();
    const Verdict verdict = CheckMessage(*message);
    return HandleVirusCheckResult(
        account, verdict,
        FormatText(NamedText::CheckingOutgoing, fields.Text("From"), fields.Text("To"), message->Size(),
                   fields.Text("Date"), fields.Subject()),
        DescribeInfection(*message, verdict));
}

Status AntiVirus::CheckAttachment(const fs::path& file, bool isOpening, const TUser& account) const {
    if (const TAVSettings settings = GetSettings();
        !(isOpening ? settings.checkOpenAttach : settings.checkSaveAttach))
        return {};
    const Verdict verdict = gate.Wait() ? AVCheckFile(GetCheckers(), file) : Verdict::Failed();
    // For a file a.exe and a report X the finding reads "a.exe: X"; without a report it is the
    // file name alone.
    return HandleVirusCheckResult(
        account, verdict, FormatText(NamedText::CheckingAttachment, file.string()),
        file.filename().string() + (verdict.report.empty() ? "" : ": " + verdict.report));
}

std::optional<AntiVirus::Infection> AntiVirus::Check(const TRFCMessage& message) {
    // One copy serves the whole call, so the action returned belongs to the same settings as the
    // switch that was tested.
    const TAVSettings settings = GetSettings();
    const Verdict verdict = settings.checkMail ? CheckMessage(message) : Verdict();
    // A failed check is returned as an infection marked as unchecked, because an empty result
    // would let the message pass as clean.
    if (verdict.HasFailed()) return Infection{.report = DescribeFailure(verdict), .isUnchecked = true};
    if (!verdict.IsInfected()) return std::nullopt;
    if (playSound) playSound("ActionVirusFound");
    return Infection{verdict.report, settings.action, settings.sendNotify};
}

Status AntiVirus::Cure(const TRFCMessage& message, Action action, OutputStream& output) {
    // The cured message is in a file of its own and is copied only after the cure has succeeded,
    // so a failed cure writes nothing to the output.
    const auto cured = AVCureMessageStream(GetCheckers(), message, action == Action::DeleteParts);
    if (!cured) return cured.error();
    FileInput input(cured->file);
    const auto copied = CopyStream(input, output);
    return copied ? Status() : copied.error();
}

}
