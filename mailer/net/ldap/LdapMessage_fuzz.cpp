#include <cstdlib>

#include "net/ldap/LdapMessage.h"

// Whatever can be decoded is encoded into bytes that decode to the same message.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using mailer::net::TLdapMessage;
    const auto message = TLdapMessage::Decode({reinterpret_cast<const char*>(data), size});
    if (!message) return 0;
    const std::string encoded = message->Encode();
    const auto again = TLdapMessage::Decode(encoded);
    if (!again || again->Encode() != encoded) std::abort();
    return 0;
}
