#pragma once

#include <filesystem>
#include <string>

#include "store/accounts/Account.h"

namespace mailer::templates {

// Keeps a message that no server has taken in a new enciphered file of its account. The next start opens it
// in an editor. `fields` are header lines that go before the message's own.
Result<std::filesystem::path> WriteUnsavedFile(StoredFiles& files, const TUser& account,
                                               const std::string& fields, InputStream& message);

}
