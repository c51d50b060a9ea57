#pragma once

#include "pgp/Gpg.h"
#include "store/config/BackupSources.h"

// The user's OpenPGP keys as entries of a backup. Call these on a worker thread.
namespace mailer::pgp {

// Returns the public keys, and with `withSecrets` also the private ones, which stay under their passphrases.
Result<std::vector<BackupEntry>> SaveKeys(Gpg& gpg, bool withSecrets, std::stop_token stop);

bool IsKeyEntry(std::string_view name);
// Gives the keys to GnuPG. None that it has is replaced, and none becomes trusted.
Status RestoreKeys(Gpg& gpg, const BackupEntry& entry);

}
