#pragma once

#include <QStringList>
#include <optional>
#include <string>
#include <vector>

class QWidget;

namespace mailer::editor {

// Has the user type the addresses until they match. Returns false after Cancel, and if there are none.
bool ConfirmUnencryptedSend(QWidget* owner, const std::vector<std::string>& recipients);

// Returns what is wrong with the typed list; empty if it names exactly the recipients.
std::string CheckTypedRecipients(const std::vector<std::string>& recipients, std::string_view typed);

}
