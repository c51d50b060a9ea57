#pragma once

#include <QStringList>
#include <optional>
#include <string>
#include <vector>

class QWidget;

namespace mailer::editor {

// Has the user type the addresses until they match. Returns false after Cancel, and if there are none.
bool ConfirmUnencryptedSend(QWidget* owner, const std::vector<std::string>& recipients);

// Returns the entries of an address list from which an address would be missing: a bare name such as "carla",
// or two addresses without a comma. Address book groups and files with recipients are complete.
std::vector<std::string> FindIncompleteAddresses(std::string_view recipients);
// Asks whether to send to these addresses. Returns true without a question if there are none.
bool ConfirmIncompleteAddresses(QWidget* owner, const std::vector<std::string>& addresses);

// Returns what is wrong with the typed list; empty if it names exactly the recipients.
std::string CheckTypedRecipients(const std::vector<std::string>& recipients, std::string_view typed);

}
