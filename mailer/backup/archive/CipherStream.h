#pragma once

#include <memory>
#include <string>

#include "core/base/Streams.h"

// The password protection of archives: eight bytes of salt, then RC2 in CBC mode with PKCS #5 padding, under
// a key from the PKCS #12 derivation. The format fixes these algorithms.
namespace mailer::backup {

// Finish() writes the padding and leaves `target` open.
std::unique_ptr<OutputStream> MakeCipherWriter(OutputStream& target, std::string_view password);

// A wrong password yields noise, and usually a Damaged error at the end.
std::unique_ptr<InputStream> MakeCipherReader(InputStream& source, std::string_view password);

}
