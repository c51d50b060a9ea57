/*
 * Feeds arbitrary bytes to the parsers of the NTLM and RPA logins, and builds or verifies an
 * answer only from messages that they accept.
 */
#include <cstdint>

#include "net/auth/NtlmClient.h"
#include "net/auth/Rpa.h"

using namespace mailer::net;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    TNTLM_Client client;
    if (client.ParseChallenge(bytes)) client.MakeAuthenticate("ann", "secret");
    RpaLogin login;
    if (login.ParseToken2(bytes) && login.SelectRealm("ann")) login.MakeToken3("00", "secret");
    if (login.ParseToken4(bytes)) login.VerifyServer();
    return 0;
}
