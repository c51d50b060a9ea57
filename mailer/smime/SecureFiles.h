#pragma once

#include <filesystem>

#include "smime/SmimeEngine.h"

// Files that are signed or encrypted outside of mail.
namespace mailer::smime {

struct FileProtection {
    bool sign = false;
    std::vector<std::string> recipients = {}; // none for no encryption
};
// Returns CMS with the file inside: signed first, then encrypted.
Result<std::string> ProtectFile(SmimeEngine& engine, const TUser& account, const std::filesystem::path& file,
                                const FileProtection& protection, std::stop_token stop);

struct OpenedFile {
    std::optional<std::string> content; // none if the file is a signature of another file
    bool wasEncrypted = false;
    std::vector<secure::Signature> signatures;
};
// Reads CMS as DER or PEM. A detached signature is checked against the file of the same name without the
// last extension.
Result<OpenedFile> OpenSecureFile(SmimeEngine& engine, const TUser& account,
                                  const std::filesystem::path& file, std::stop_token stop);

}
