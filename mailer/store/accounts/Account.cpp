/*
 * Keeps the settings of one account in memory under a mutex and moves them to and from a
 * checksummed file. Setters change the container and end in NotifyChange, which releases the lock
 * before it runs the callback. Loading reads the file, falls back to an older format, converts old
 * properties and then fills in missing templates, in that order. Saving takes a snapshot under the
 * lock and writes it without blocking readers. Where both locks are needed, saving_ is taken
 * before mutex_, and neither can be taken twice by one thread.
 */
#include "store/accounts/Account.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"
#include "core/ByteReader.h"
#include "core/KeywordHash.h"
#include "core/Log.h"
#include "core/MissingDisks.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "store/accounts/AccountAccess.h"
#include "store/accounts/OldSettings.h"
#include "store/accounts/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;
using namespace AccountProperty;

namespace {

std::atomic<std::uint32_t> lastNumber = 0;

// A property of older programs and the one that replaces it. ConvertOldForms moves the value over
// unless the new one is already filled.
struct Successor {
    const Property<std::string>& old;
    const Property<std::string>& present;
};
constexpr Successor kSecrets[] = {{OldPassword, Password},
                                  {OldUserName, UserName},
                                  {OldAccessPassword, AccessPassword},
                                  {OldDialUpPassword, DialUpPassword},
                                  {OldSmtpPassword, SmtpPassword},
                                  {OldFurtherPassword, FurtherPassword}};
// The position counts: ResetTemplates numbers the built-in texts along this table, so
// NewMessageTemplate gets text 1050, ReplyTemplate 1052 and SaveTemplate 1054. A new entry belongs
// at the end.
constexpr Successor kTemplates[] = {{OldNewMessageTemplate, NewMessageTemplate},
                                    {OldConfirmationTemplate, ConfirmationTemplate},
                                    {OldReplyTemplate, ReplyTemplate},
                                    {OldForwardTemplate, ForwardTemplate},
                                    {OldSaveTemplate, SaveTemplate}};
constexpr std::uint32_t kFirstTemplateText = 1050; // In the order of kTemplates.

// The settings file ends with this magic number and the CRC of the property bag.
constexpr std::uint32_t kChecksumMagic = 0x43524321;

// The result is 8 bytes long, two 32-bit numbers. ParseSettings relies on that length.
std::string ChecksumOf(std::string_view bag) {
    std::string trailer;
    ByteWriter out(trailer);
    out.U32(kChecksumMagic);
    out.U32(BufCrc32(bag));
    return trailer;
}

// Older programs wrote no checksum. A wrong one is left over after the bag, which makes the bag malformed.
bool ParseSettings(std::string_view bytes, TDataContainer& settings) {
    // With 108 bytes, the first 100 are the bag if the last 8 match its checksum; otherwise all
    // 108 are parsed. A file of 3 bytes gives an empty bag and a tail that can't match, so it is
    // parsed whole as well.
    const std::string_view bag = bytes.substr(0, bytes.size() - std::min<std::size_t>(bytes.size(), 8));
    return settings.FromBytes(bytes.substr(bag.size()) == ChecksumOf(bag) ? bag : bytes);
}

}

// The two lists ask for their path through a function, so they follow a later change of home_. As
// mutex_ and home_ are declared after the lists, that function must not be called before
// construction is finished.
TUser::TUser(const StoreContext& context, Role role, fs::path home)
    : context_(context),
      role_(role),
      number_(++lastNumber),
      retrieved_(context.files, [this] { return GetFile(DataFiles::AccountRetrievedList); }),
      deleteFromServer_(context.files, [this] { return GetFile(DataFiles::AccountDeleteList); }),
      home_(std::move(home)) {}

std::int64_t TUser::GetAccountId() {
    // Held from the test to the setting, so that two threads asking at once get the same id.
    std::unique_lock lock(mutex_);
    std::int64_t id = settings_.Get(AccountId);
    if (id == 0) {
        // The time in steps of 100 ns, so that ids made on two machines differ too.
        const auto now = context_.clock.Now().time_since_epoch().count() * 10'000;
        // The shift leaves 31 random bits, which keeps the id from turning negative. The final 1
        // makes it differ from 0, which stands for "no id yet".
        id = now | (ByteReader(crypto::RandomBytes(4)).U32() >> 1) | 1;
        settings_.Set(AccountId, id);
        NotifyChange(lock);
    }
    return id;
}

void TUser::SetValue(std::uint32_t id, TDataContainer::Value value) {
    std::unique_lock lock(mutex_);
    settings_.SetValue(id, std::move(value));
    NotifyChange(lock);
}

// NotifyChange may have copied the previous callback just before, so that one can still run after
// this returns. What it uses must live long enough.
void TUser::SetChangeCallback(std::function<void()> callback) {
    const std::lock_guard lock(mutex_);
    onChange_ = std::move(callback);
}

// Takes over the caller's lock and always returns with it released. The callback is copied under
// the lock and runs outside it, so it may call Get or SaveSettings without a deadlock.
void TUser::NotifyChange(std::unique_lock<std::mutex>& lock) {
    const auto callback = settings_.Modified() ? onChange_ : nullptr;
    lock.unlock();
    if (callback) callback();
}

TDataContainer TUser::GetSettings() const {
    const std::lock_guard lock(mutex_);
    return settings_;
}

void TUser::SetSettings(const TDataContainer& settings) {
    std::unique_lock lock(mutex_);
    settings_.AssignProperties(settings);
    NotifyChange(lock);
}

std::string TUser::GetSecret(const Property<std::string>& property) const {
    // Get locks mutex_ itself, so neither this nor SetSecret may be called while mutex_ is held.
    const std::string sealed = Get(property);
    if (sealed.empty()) return {};
    auto secret = context_.secrets.Open(sealed);
    if (secret) return *std::move(secret);
    LogError("Records", std::string(property.name) + " of account " + GetName() + ": " + secret.error().text);
    return {};
}

void TUser::SetSecret(const Property<std::string>& property, std::string_view secret) {
    if (secret == GetSecret(property)) return; // sealing it again would change the file
    Set(property, context_.secrets.Seal(secret));
}

std::int32_t TUser::GetReceivePort() const {
    // Only Tls selects the separate TLS port. Any other kind of connection, encrypted later or
    // not, starts on the plain port.
    const bool tls = ConnectionSecurity(Get(ReceiveConnection)) == ConnectionSecurity::Tls;
    switch (GetProtocol()) {
        case MailProtocol::Pop3:
            return Get(tls ? Pop3TlsPort : Pop3Port);
        case MailProtocol::Imap:
            return Get(tls ? ImapTlsPort : ImapPort);
        default:
            return 0;
    }
}

std::int32_t TUser::GetSmtpPort() const {
    const bool tls = ConnectionSecurity(Get(SendConnection)) == ConnectionSecurity::Tls;
    return Get(tls ? SmtpTlsPort : AccountProperty::SmtpPort);
}

// A lower mode from 1 to 3 allows more. Mode 2, for example, refuses at program start but allows
// when the account is selected or message content is needed. Modes 0 and 4 allow a connection only
// when the user asks for one.
bool TUser::AllowsImapConnect(ConnectTrigger trigger) const {
    const std::int32_t mode = Get(ImapConnectMode);
    switch (trigger) {
        case ConnectTrigger::ProgramStart:
            return mode == 1;
        case ConnectTrigger::Selected:
            return mode == 1 || mode == 2;
        case ConnectTrigger::MessageContent:
            return mode >= 1 && mode <= 3;
        case ConnectTrigger::Asked:
            return true;
    }
    return false;
}

std::string TUser::GetTemplate(const Property<std::string>& property) const {
    const std::string text = Get(property);
    return text.empty() ? "%BLANK" : text;
}

void TUser::ResetTemplates(bool all) {
    std::uint32_t number = kFirstTemplateText;
    // A copy, because Set locks mutex_ for each template and the lock can't be held across the
    // loop.
    const TDataContainer settings = GetSettings();
    for (const auto& [old, present] : kTemplates) {
        // The number advances for each row, even if the text is missing or not wanted, to stay in
        // step with the table.
        const auto text = FindText(number++);
        // A template that the user has emptied stays so.
        if (text && (all || !settings.HasProperty(present.number))) Set(present, *text);
    }
}

std::vector<TUser::PostponedChoice> TUser::GetPostponedSendingChoices() const {
    std::string text = Get(PostponedSendingChoices);
    if (text.empty()) text = GetLng(Text::DefaultPostponedSendingChoices);
    // Captions and codes alternate, so "+15 min" and "15m" are two pieces and make one choice. A
    // last caption without a code is dropped: with three pieces, the loop ends before the third.
    const auto pieces = Split(text, '\x01');
    std::vector<PostponedChoice> choices;
    for (std::size_t i = 0; i + 1 < pieces.size(); i += 2)
        choices.push_back({std::string(pieces[i]), std::string(pieces[i + 1])});
    return choices;
}

fs::path TUser::GetHomeDir() const {
    const std::lock_guard lock(mutex_);
    return home_;
}

fs::path TUser::GetFile(const DataFile& file) const {
    return GetHomeDir() / file.Name(context_.files.Enciphered());
}

fs::path TUser::GetAttachmentDir() const {
    const std::string chosen = Get(AttachmentFolder);
    return chosen.empty() ? GetHomeDir() / "Attach" : PathMacros(context_.dataFolder).Expand(chosen);
}

void TUser::SetHidden(bool hidden) {
    // The exchange succeeds only from the opposite state. Showing an Unreadable account expects
    // Hidden, fails and leaves it Unreadable, so SaveSettings still refuses to overwrite its file.
    Availability from = hidden ? Availability::Available : Availability::Hidden;
    availability_.compare_exchange_strong(from, hidden ? Availability::Hidden : Availability::Available);
}

bool TUser::IsLocked() const { return !context_.files.Enciphered() && !GetSecret(AccessPassword).empty(); }

bool TUser::Unlock(std::string_view accessPassword) {
    // The result is stored whatever it is, so a wrong password locks an unlocked account again.
    return unlocked_ = crypto::SameSecret(accessPassword, GetSecret(AccessPassword));
}

bool TUser::IsUnlocked() const {
    // A running backup overrules everything else. A locked account still passes if CheckWhenLocked
    // is set, but a hidden or unreadable one doesn't.
    return !backupRunning_ && (IsAccessible() || (IsAvailable() && Get(CheckWhenLocked)));
}

void TUser::LoadSettings() {
    TDataContainer settings;
    // A damaged file may be moved aside. The root user's directory is known by the master key.
    if (!IsRoot()) ForgetDirectory(GetHomeDir());
    // The function passed in does two things: it tells whether the bytes are intact, and it fills
    // the local container. The account's own settings stay untouched until that has succeeded.
    const auto bytes =
        context_.files.ReadOrRecover(GetFile(DataFiles::AccountSettings),
                                     [&](std::string_view read) { return ParseSettings(read, settings); });
    if (!bytes) {
        availability_ = Availability::Unreadable;
        LogError("Records", "settings of " + GetName() + ": " + bytes.error().text);
        TellUser(bytes.error().text);
        return;
    }
    {
        // Locked in a block of its own, because the steps below take mutex_ and other methods lock
        // saving_.
        const std::lock_guard saving(saving_);
        settingsTime_ = SettingsFileTime();
    }
    // Nothing in the present format, so the file of older programs is tried. If that can't be read
    // either, the container stays empty and the account keeps the values it has.
    if (bytes->empty()) {
        const auto old = platform::File::Open(GetHomeDir() / kOldSettingsFile, platform::OpenMode::Read);
        const auto text = old ? (*old)->ReadWhole() : Result<std::string>(old.error());
        if (text) settings = ReadOldSettings(*text);
    }
    if (settings.Count() != 0) {
        const std::lock_guard lock(mutex_);
        settings_ = std::move(settings);
    } else if (IsRoot()) {
        Set(AskBeforeReadingConfirmation, true); // for common folders; see AccountList::Add
    }
    // The order matters. If the built-in templates came first, they would fill the new properties,
    // and the user's old templates would then be dropped as already replaced.
    ConvertOldForms();
    ResetTemplates(false);
}

// What older programs wrote under other numbers, passwords in the clear among it.
void TUser::ConvertOldForms() {
    // Works on settings_ directly, since Get and Set would lock mutex_ a second time.
    const std::lock_guard lock(mutex_);
    const auto move = [&](const Successor& pair, auto convert) {
        if (!settings_.HasProperty(pair.old.number)) return;
        const std::string old = settings_.Get(pair.old);
        // A filled new value wins over the old one. The old property is removed in either case, so
        // no password in the clear remains in the container.
        if (!old.empty() && settings_.Get(pair.present).empty()) settings_.Set(pair.present, convert(old));
        settings_.Remove(pair.old.number);
    };
    for (const Successor& pair : kSecrets)
        move(pair, [&](const std::string& secret) { return context_.secrets.Seal(secret); });
    for (const Successor& pair : kTemplates)
        move(pair, [](const std::string& text) { return TextOfBytes(text); });
    // 0 means that no mode was chosen yet. The first old flag that is set decides: with both
    // OnSelect and OnContent set the mode becomes 2, and with none set it is 2 as well.
    if (settings_.Get(ImapConnectMode) == 0)
        settings_.Set(ImapConnectMode, settings_.Get(OldImapConnectAtStart)     ? 1
                                       : settings_.Get(OldImapConnectOnSelect)  ? 2
                                       : settings_.Get(OldImapConnectOnContent) ? 3
                                       : settings_.Get(OldImapConnectExplicit)  ? 4
                                                                                : 2);
}

fs::file_time_type TUser::SettingsFileTime() const {
    std::error_code missing;
    // If the time can't be read, this overload doesn't throw but returns file_time_type::min(),
    // which ReloadSettingsIfChanged tests for.
    return fs::last_write_time(GetFile(DataFiles::AccountSettings), missing);
}

void TUser::ReloadSettingsIfChanged() {
    {
        const std::lock_guard saving(saving_);
        const auto time = SettingsFileTime();
        // Any other time counts as a change, even an earlier one. A file that is missing at the
        // moment is no reason to reload.
        if (time == settingsTime_ || time == fs::file_time_type::min()) return;
    }
    LoadSettings();
    if (!IsRoot()) ExpectDirectoryOf(GetFile(DataFiles::AccountSettings));
}

Status TUser::SaveSettings() {
    // Held to the end, so that two savings can't overtake each other and leave the older state in
    // the file.
    const std::lock_guard saving(saving_);
    std::string bytes;
    {
        const std::lock_guard lock(mutex_);
        if (!settings_.Modified() || removal_.stop_requested()) return {};
        if (!IsAvailable()) return Error(ErrorKind::NoAccess, GetLng(NamedText::AccountSettingsNotStored));
        bytes = settings_.ToBytes();
        settings_.SetModified(false); // what changes from now on is another saving
    }
    // Has to come before the folders are made, or a missing disk would get a new directory in its
    // place. It also locks mutex_ through GetHomeDir, so it can't move into the block above.
    Status done = CheckDisk(*this);
    if (done) done = platform::MakeFolders(GetHomeDir());
    if (done) done = context_.files.Replace(GetFile(DataFiles::AccountSettings), bytes + ChecksumOf(bytes));
    // Without this, ReloadSettingsIfChanged would take our own writing for that of another
    // program.
    if (done) settingsTime_ = SettingsFileTime();
    if (!done) {
        const std::lock_guard lock(mutex_);
        // The flag was cleared before writing, so a failure sets it again and the next call
        // retries.
        settings_.SetModified(true);
    }
    return done;
}

}
