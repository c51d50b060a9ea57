#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string>

#include "store/folders/MailStore.h"

namespace mailer {

// The settings of one protocol's trace.
struct TProtocolLogging {
    std::string section;
    bool enabled = false;
    std::filesystem::path file = {};
    bool operator==(const TProtocolLogging&) const = default;
};

// The working copy that the properties dialog edits. The account changes only in Apply.
class AccountDraft {
public:
    AccountDraft(MailStore& store, Ref<TUser> account);

    MailStore& store;
    const Ref<TUser> account;
    TDataContainer settings;
    // The account's directory. Empty means the default, which follows the account's name.
    std::filesystem::path home;
    std::array<TProtocolLogging, 2> logs; // retrieval and sending

    MailProtocol GetProtocol() const { return MailProtocol(settings.Get(AccountProperty::Protocol)); }
    // Sets a value unless it already reads the same, so that defaults stay unset.
    template <class T>
    void Set(const Property<T>& property, std::type_identity_t<T> value) {
        if (settings.Get(property) != value) settings.Set(property, std::move(value));
    }
    template <class T>
    bool IsChanged(const Property<T>& property) const {
        return settings.Get(property) != original_.Get(property);
    }

    // Returns true if the settings name another server or user, whose mail has nothing to do with what is
    // stored here.
    bool ChangesServer() const;
    // Returns the directory to which the account must move, or nothing if it stays.
    std::optional<std::filesystem::path> NewHome() const;
    // Fails if the directory holds another account's data or overlaps a directory that is in use.
    Status CheckHome(const std::filesystem::path& target) const;
    // Stores the changed values. Values that jobs have changed meanwhile, and the user has not, are kept.
    Status Apply();
    // Returns true if a change takes full effect only after a restart. Call it before Apply.
    bool NeedsRestart() const;

private:
    std::filesystem::path DefaultHome() const;
    void Normalize();
    Status StoreLogs();

    TDataContainer original_;
    std::array<TProtocolLogging, 2> originalLogs_;
};

}
