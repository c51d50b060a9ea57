#pragma once

namespace mailer::crypto {

// Maps the memory in which a key is derived from a password in large pages, which makes that several times as
// fast. Has no effect once OpenSSL has been used, so call it at the start of the program.
void UseLargePagesForKeys();

}
