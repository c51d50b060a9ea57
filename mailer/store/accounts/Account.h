#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "core/DataContainer.h"
#include "core/DataFiles.h"
#include "core/Ref.h"
#include "store/accounts/AccountProperty.h"
#include "store/accounts/IdList.h"
#include "store/accounts/StoreContext.h"

namespace mailer {

// One mail account: its settings and the files in its folder. Its mail folders are in FolderTree. The root
// user is no account: it holds the program-wide values of the same settings and lives in the data folder.
//
// Everything here may be called from any thread. Jobs hold a Ref.
class TUser final : public Counted {
public:
    enum class Role { Account, Root };
    TUser(const StoreContext& context, Role role, std::filesystem::path home);

    // Stop is requested when the user removes the account. Its jobs end, and nothing of it is stored any
    // more.
    std::stop_token GetRemovalToken() const { return removal_.get_token(); }

    // Identifies the account in log events and lists. Valid for this run only.
    std::uint32_t Number() const { return number_; }
    bool IsRoot() const { return role_ == Role::Root; }
    std::string GetName() const { return Get(AccountProperty::Name); }
    // Returns the name by which stored texts refer to it: its own, or "\x01" for the root user.
    std::string GetKey() const { return IsRoot() ? "\x01" : GetName(); }
    // The id is created on first use and never changes.
    std::int64_t GetAccountId();

    template <class T>
    T Get(const Property<T>& property) const {
        const std::lock_guard lock(mutex_);
        return settings_.Get(property);
    }
    template <class T>
    void Set(const Property<T>& property, std::type_identity_t<T> value) {
        SetValue(property.number, std::move(value));
    }
    void SetValue(std::uint32_t id, TDataContainer::Value value);
    // Copy all settings out and back, for a dialog or job that works on a copy.
    TDataContainer GetSettings() const;
    void SetSettings(const TDataContainer& settings);

    // Secrets are kept sealed. One that can't be opened reads as empty, and that is logged.
    std::string GetSecret(const Property<std::string>& property) const;
    void SetSecret(const Property<std::string>& property, std::string_view secret);
    std::string GetUserName() const { return GetSecret(AccountProperty::UserName); }
    std::string GetPassword() const { return GetSecret(AccountProperty::Password); }
    void SetUserName(std::string_view name) { SetSecret(AccountProperty::UserName, name); }
    void SetPassword(std::string_view password) { SetSecret(AccountProperty::Password, password); }
    void SetSmtpPassword(std::string_view password) { SetSecret(AccountProperty::SmtpPassword, password); }

    MailProtocol GetProtocol() const { return MailProtocol(Get(AccountProperty::Protocol)); }
    // The port for the chosen protocol and ConnectionSecurity; 0 when there is none.
    std::int32_t GetReceivePort() const;
    std::int32_t GetSmtpPort() const;
    // Why an IMAP connection is wanted, and whether the user allows it for that.
    enum class ConnectTrigger { ProgramStart = 0, Selected = 1, MessageContent = 2, Asked = 4 };
    bool AllowsImapConnect(ConnectTrigger trigger) const;

    // One of the five templates; "%BLANK" when it is empty.
    std::string GetTemplate(const Property<std::string>& property) const;
    // Puts in the built-in texts: for all templates, or only for those that are missing.
    void ResetTemplates(bool all);
    struct PostponedChoice {
        std::string caption, code; // "+15 min", "15m"
        bool operator==(const PostponedChoice&) const = default;
    };
    std::vector<PostponedChoice> GetPostponedSendingChoices() const;

    // Where all of its files are.
    std::filesystem::path GetHomeDir() const;
    std::filesystem::path GetFile(const DataFile& file) const;
    std::filesystem::path GetAttachmentDir() const;

    // An account that is hidden or could not be loaded stays in the list, and nothing of it is stored.
    enum class Availability { Available, Hidden, FolderMissing, Unreadable };
    Availability GetAvailability() const { return availability_; }
    bool IsAvailable() const { return availability_ == Availability::Available; }
    void SetHidden(bool hidden);
    // While a backup copies it, nothing is sent or fetched.
    void SetBackupRunning(bool running) { backupRunning_ = running; }
    // The access password applies only if files are not enciphered; otherwise the master password protects
    // them.
    bool IsAccessible() const { return IsAvailable() && (unlocked_ || !IsLocked()); }
    bool Unlock(std::string_view accessPassword);
    // Whether mail may be fetched and sent for it now.
    bool IsUnlocked() const;

    // Messages left on the server: those fetched, and those that the next connection deletes there.
    IdList& Retrieved() { return retrieved_; }
    IdList& DeleteFromServer() { return deleteFromServer_; }

    // Damaged settings are moved aside, the previous ones are used, and the user is told. If they may be
    // intact but cannot be read, the account becomes Unreadable and they are never overwritten.
    void LoadSettings();
    // Writes the settings if they changed.
    Status SaveSettings();
    // Loads the settings again if another program has replaced their file.
    void ReloadSettingsIfChanged();
    // Sets the callback that runs after a setting changed, on the thread that changed it.
    void SetChangeCallback(std::function<void()> callback);

    const StoreContext& Context() const { return context_; }

private:
    friend class AccountList;
    bool IsLocked() const;
    void ConvertOldForms();
    void NotifyChange(std::unique_lock<std::mutex>& lock);
    std::filesystem::file_time_type SettingsFileTime() const;

    const StoreContext context_; // A copy, because jobs may hold an account longer than the store lives.
    const Role role_;
    const std::uint32_t number_;
    std::atomic<Availability> availability_ = Availability::Available;
    std::atomic<bool> backupRunning_ = false, unlocked_ = false;
    std::stop_source removal_;
    IdList retrieved_, deleteFromServer_;
    std::mutex saving_; // held while the settings file is written; taken before mutex_
    std::filesystem::file_time_type settingsTime_; // Of the file as last read or written. Guarded by saving_.
    mutable std::mutex mutex_;                     // guards everything below
    std::filesystem::path home_;
    TDataContainer settings_;
    std::function<void()> onChange_;
};

}
