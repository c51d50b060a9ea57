#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "core/Ref.h"
#include "ui/shell/CommandLine.h"

namespace mailer {

class MailStore;
class TMailFolder;
class TUser;

// The "key=value" items after a switch. Each function takes the spellings of one key, in upper case.
class SwitchItems {
public:
    using Keys = std::initializer_list<std::string_view>;

    SwitchItems(std::string_view text, const CommandLine& line);
    ~SwitchItems();

    bool Has(Keys keys) const { return !All(keys).empty(); }
    // Returns the value that was given last.
    std::optional<std::string> Find(Keys keys) const;
    std::string Get(Keys keys) const { return Find(keys).value_or(""); }
    std::vector<std::string> All(Keys keys) const;
    // Returns nothing unless the value is a number.
    std::optional<int> Number(Keys keys) const;
    std::filesystem::path Path(Keys keys) const { return line_.ResolvePath(Get(keys)); }
    // Returns the text of the file that the item names.
    Result<std::string> FileText(Keys keys) const;
    // Returns a password that is given directly, or in the file that `fileKey` names ("-" is standard input).
    Result<std::optional<std::string>> Password(Keys keys, std::string_view fileKey) const;

    // Returns a key that none of the functions above was asked for.
    std::optional<std::string> FindUnusedKey() const;
    const CommandLine& Line() const { return line_; }

private:
    struct Item {
        std::string key, value;
        mutable bool isUsed = false;
    };
    std::vector<Item> items_;
    const CommandLine& line_;
};

// What the items USER and FOLDER name. Either member may be null.
struct SwitchTarget {
    Ref<TUser> account;
    TMailFolder* folder = nullptr;
};
SwitchTarget FindTarget(MailStore& store, const SwitchItems& items);
// Returns the sentences that name the values of USER and FOLDER that were not found.
std::vector<std::string> DescribeMissingTarget(const SwitchItems& items, const SwitchTarget& target);

// Unlocks the account with the item PASSWORD or PWDFILE, if it is locked.
Status UnlockWithItems(TUser& account, const SwitchItems& items);

// Returns the named folder, or the Inbox of the named account. Its account is unlocked.
Result<TMailFolder*> RequireFolder(MailStore& store, const SwitchItems& items);

}
