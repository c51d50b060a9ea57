#include "settings/account/AccountDraft.h"

#include <algorithm>

#include "core/FileNames.h"
#include "core/IniFile.h"
#include "core/Texts.h"
#include "imap/folders/ImapFolder.h"
#include "net/auth/Sasl.h"
#include "settings/account/TextNames.h"
#include "store/accounts/ServerLists.h"

namespace mailer {

namespace fs = std::filesystem;
using namespace AccountProperty;

namespace {

constexpr std::int32_t kIgnoreConfirmation = 3, kSmallestSplit = 16;

const char* RetrievalSection(MailProtocol protocol) {
    constexpr const char* kSections[] = {"POP", "IMAP", "EXCHANGE", "NNTP", "RSS", "IMAP"};
    return std::size_t(protocol) < std::size(kSections) ? kSections[std::size_t(protocol)] : "UNKNOWN";
}

TProtocolLogging ReadLogging(const TBigIniFile& ini, const TUser& account, const std::string& section) {
    std::string path = ini.ReadString(section, "Log Relative");
    if (path.empty()) path = ini.ReadString(section, "Log");
    if (path.empty()) path = section + ".log";
    const bool isName = path.find_first_of("\\/") == path.npos;
    return {section, ini.ReadBool(section, "Logging"),
            isName ? account.GetHomeDir() / path : PathMacros(account.Context().dataFolder).Expand(path)};
}

// Returns the text with CR LF between its lines and no line break at its end.
std::string StoredLines(std::string_view text) {
    text = text.substr(0, text.find_last_not_of("\r\n") + 1);
    std::string stored;
    for (const char c : text) {
        if (c == '\n') stored += '\r';
        if (c != '\r') stored += c;
    }
    return stored;
}

}

AccountDraft::AccountDraft(MailStore& mailStore, Ref<TUser> edited)
    : store(mailStore), account(std::move(edited)), settings(account->GetSettings()), original_(settings) {
    if (account->GetHomeDir() != DefaultHome()) home = account->GetHomeDir();
    const TBigIniFile ini(store.Context().files, account->GetFile(DataFiles::AccountProtocol));
    originalLogs_ = logs = {ReadLogging(ini, *account, RetrievalSection(GetProtocol())),
                            ReadLogging(ini, *account, "SMTP")};
}

fs::path AccountDraft::DefaultHome() const {
    return store.Context().dataFolder / CleanFileName(settings.Get(Name));
}

std::optional<fs::path> AccountDraft::NewHome() const {
    const fs::path target = home.empty() ? DefaultHome() : home;
    std::error_code ignored;
    if (account->IsRoot() || target == account->GetHomeDir() ||
        fs::equivalent(target, account->GetHomeDir(), ignored))
        return std::nullopt;
    return target;
}

bool AccountDraft::ChangesServer() const { return !NamesSameMailbox(*account, settings); }

Status AccountDraft::CheckHome(const fs::path& target) const {
    if (!store.Accounts().HoldsAccount(target) && !store.Accounts().IsUsedByOthers(target)) return {};
    return Error(ErrorKind::Exists, FormatText(NamedText::AcctFolderHoldsData, target.string()));
}

// Applies the rules that involve more than one control.
void AccountDraft::Normalize() {
    const bool hasNoPassword =
        settings.Get(AskPassword) || settings.Get(AuthMethod) == std::int32_t(net::LoginMethod::TokenCramMd5);
    if (hasNoPassword) Set(Password, {});
    if (!account->IsRoot() && (IsChanged(Password) || settings.Get(Password).empty()))
        Set(NewPasswordPending, true);
    if (IsChanged(SplitSize)) Set(SplitSize, std::max(kSmallestSplit, settings.Get(SplitSize)));
    if (settings.Get(ReadingConfirmationAction) == kIgnoreConfirmation)
        Set(AskBeforeReadingConfirmation, false);
    for (const auto& text : {NewMessageTemplate, ReplyTemplate, ForwardTemplate, ConfirmationTemplate,
                             SaveTemplate, QuickReplySendTemplate, QuickReplyTemplate, Cookies, Memo})
        if (IsChanged(text)) Set(text, StoredLines(settings.Get(text)));

    if (GetProtocol() != MailProtocol::Imap) return;
    if (!settings.Get(ImapSeveralConnections)) Set(ImapConnectionCount, 1);
    if (settings.Get(ImapAutoDisconnect)) Set(ImapIdleTime, std::max(1, settings.Get(ImapIdleTime)));
    Set(imap::ImapProperty::DownloadMode, static_cast<std::int32_t>(imap::DownloadMode::SubTree));
}

bool AccountDraft::NeedsRestart() const {
    const std::array numbers{ImapRefreshCountersOnConnect.number,
                             ImapServerOutbox.number,
                             ImapServerSent.number,
                             ImapServerTrash.number,
                             ImapIdleTime.number,
                             ImapIdleTimeUnit.number,
                             ImapRefreshInterval.number,
                             ImapRefreshUnit.number,
                             ImapWholeSizeLimit.number,
                             ImapOutboxPath.number,
                             ImapSentPath.number,
                             ImapTrashPath.number};
    return std::ranges::any_of(numbers,
                               [&](auto id) { return settings.GetText(id) != original_.GetText(id); });
}

Status AccountDraft::StoreLogs() {
    if (logs == originalLogs_) return {};
    TBigIniFile ini(store.Context().files, account->GetFile(DataFiles::AccountProtocol));
    for (const TProtocolLogging& log : logs) {
        // A bare name stays with the account when that moves.
        const bool isAtHome = log.file.parent_path() == account->GetHomeDir();
        ini.WriteBool(log.section, "Logging", log.enabled);
        ini.WriteString(log.section, "Log Relative",
                        isAtHome ? log.file.filename().string()
                                 : PathMacros(store.Context().dataFolder).Compact(log.file));
        ini.WriteString(log.section, "Log", log.file.string());
    }
    const Status stored = ini.Store();
    if (stored) originalLogs_ = logs;
    return stored;
}

Status AccountDraft::Apply() {
    if (auto stored = StoreLogs(); !stored) return stored;
    if (const auto target = NewHome()) {
        if (auto free = CheckHome(*target); !free) return free;
        if (auto moved = store.MoveAccount(*account, *target); !moved) return moved;
    }
    Normalize();
    TDataContainer merged = account->GetSettings();
    for (const auto& [id, value] : settings.Entries())
        if (const auto* before = original_.Find(id); id != Name.number && (!before || *before != value))
            merged.SetValue(id, value);
    for (const auto& entry : original_.Entries())
        if (!settings.HasProperty(entry.id)) merged.Remove(entry.id);
    const bool becomesDefault = IsChanged(DefaultAccount) && settings.Get(DefaultAccount);
    const bool rewritesList = IsChanged(DefaultAccount) || settings.Get(Name) != account->GetName();
    if (!merged.SameProperties(account->GetSettings())) account->SetSettings(merged);
    original_ = settings;
    if (becomesDefault) store.SetDefaultAccount(*account);
    // This comes after the settings, because it updates the folder paths in them.
    if (!account->IsRoot() && rewritesList)
        if (auto renamed = store.RenameAccount(*account, settings.Get(Name)); !renamed) return renamed;
    if (auto saved = account->SaveSettings(); !saved) return saved;
    store.Save();
    store.Changes().Notify(
        {.folder = store.Folders(*account).Root().Handle()->FolderNumber(), .settings = true});
    return {};
}

}
