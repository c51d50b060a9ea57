#pragma once

#include "pgp/Gpg.h"

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::pgp {

// Runs the modal window that lists all keys.
void LaunchPgpKeyManager(Services& services, Gpg& gpg, QWidget* owner);

enum class KeySource { Mail, File };
// Lists the keys in the data and imports them if the user agrees. Secret keys in mail are refused. Returns
// true if the key ring may have changed.
bool ImportKeys(Gpg& gpg, const BodyRef& data, KeySource source, QWidget* owner);

// Returns the text of %INSERTPGPKEY. Any thread may call it. On the main thread a slow gpg can be cancelled,
// and a failure is shown.
std::string ExportKeyForTemplate(Gpg& gpg, std::string_view userId);

}
