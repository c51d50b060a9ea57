#pragma once

#include <filesystem>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ref.h"
#include "store/accounts/Account.h"
#include "store/accounts/StoreContext.h"

namespace mailer {

// All accounts and the root user. The list may be read from any thread; it is changed on the main thread.
class AccountList {
public:
    explicit AccountList(const StoreContext& context);

    // Reads the list and the settings of each account in it. An account whose folder is missing stays in the
    // list, unavailable. Accounts in the data folder that a lost or older list doesn't name are found again.
    Status Load();
    // Writes the list when it changed.
    Status Store();
    // Writes the changed settings of every account and returns what went wrong.
    std::vector<Error> StoreSettings();

    TUser& Root() const { return *root_; }
    // In the user's order, without the root user.
    std::vector<Ref<TUser>> All() const;
    // An empty name and "\x01" mean the root user. Letter case doesn't count. Null when there is none.
    Ref<TUser> FindUser(std::string_view name) const;
    Ref<TUser> FindUserById(std::int64_t accountId) const;
    Ref<TUser> FindByNumber(std::uint32_t number) const;

    // Appends and stores a new account, with a folder of its own or with the one that the user chose. It
    // talks to servers through TLS until the user decides otherwise. An account that is already in the chosen
    // folder is restored with its settings and mail. Fails for a name that is empty, taken or holds a "\",
    // and for a folder that others use.
    Result<Ref<TUser>> Add(std::string_view name, MailProtocol protocol = MailProtocol::Pop3,
                           const std::filesystem::path& home = {});
    // Returns whether the folder contains an account's files.
    bool HoldsAccount(const std::filesystem::path& home) const;
    // Whether an account's files would get among those of another one, or of the program.
    bool IsUsedByOthers(const std::filesystem::path& home) const;
    // Where an account of this name was left when it was taken out of the list; empty when there is none.
    std::filesystem::path FindKept(std::string_view name) const;
    // Loads an account whose directory was lost, after files have been put there.
    Status Revive(TUser& account);
    Status Rename(TUser& account, std::string_view name);
    void SetOrder(const std::vector<Ref<TUser>>& accounts);
    // Takes it out of the list and, when asked, deletes everything in its folder. What works on the account
    // is asked to end in between.
    enum class Files { Keep, Delete };
    Status Remove(TUser& account, Files files, const std::function<void()>& beforeDeleting = {});
    // Makes it the only default account.
    void SetDefault(TUser& account);
    // The one that answers when none is given: the default account, else the first that can be used, else
    // null.
    Ref<TUser> Default() const;

    // Copies everything in the account's folder to another place, switches to the copy and deletes the
    // originals. When anything fails, the account stays where it was. Nothing may use its files meanwhile.
    Status MoveHome(TUser& account, const std::filesystem::path& newHome);

private:
    Status CheckName(std::string_view name, const TUser* account) const;
    Status Put(const std::string& name, const std::filesystem::path& home);
    void FindUnlisted();
    Status Write(const std::filesystem::path& deleting);
    Status DeleteHome(const std::filesystem::path& home) const;

    const StoreContext& context_;
    const std::filesystem::path path_;
    const Ref<TUser> root_;
    bool mayWrite_ = true, changed_ = false;
    mutable std::mutex mutex_; // guards the list
    std::vector<Ref<TUser>> accounts_;
};

}
