#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mailer::smime {

class CertificateSources;

// A restored file of an account's own certificates may make mail from an address count as signed, because a
// self-signed certificate of the user vouches for itself. Returns the addresses for which it would, unless an
// account here has the certificate.
std::vector<std::string> FindUnknownRoots(CertificateSources& sources, std::string_view file);

}
