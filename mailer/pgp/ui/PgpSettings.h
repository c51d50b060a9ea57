#pragma once

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::pgp {

class Gpg;

// Runs the modal dialog of the OpenPGP settings.
void ConfigurePgpHost(Services& services, Gpg& gpg, QWidget* owner);
// Tells the user which gpg is used.
void ShowPgpVersion(Gpg& gpg, QWidget* owner);

}
