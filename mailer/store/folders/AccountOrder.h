#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/base/Result.h"

// The order of the accounts and common folders at the top of the folder tree.
namespace mailer {

class AccountList;
class MailStore;

// Returns the file with the order. A person who has logged on with limited rights has one of their own, in
// the first account that they may use.
std::filesystem::path AccountOrderFile(const AccountList& accounts);

// Reads the order of the person who has logged on, if there is one. Main thread.
Status LoadOwnOrder(MailStore& store);

// Puts the accounts and common folders with these lines of the order file first. Every other one stays after
// the one that precedes it now. Main thread.
Status RestoreOrder(MailStore& store, const std::vector<std::string>& lines);

}
