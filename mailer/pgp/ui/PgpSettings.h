#pragma once

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::pgp {

class Gpg;

// Runs the modal dialog of the OpenPGP settings.
void ConfigurePgpHost(Services& services, Gpg& gpg, QWidget* owner);
// Uses the gpg that the user has chosen, if any. Call it at the start.
void LoadPgpProgram(Services& services);
// Shows which gpg is used, and lets the user choose another one.
void ChoosePgpProgram(Services& services, Gpg& gpg, QWidget* owner);

}
