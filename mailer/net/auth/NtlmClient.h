#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "core/platform/Clock.h"

namespace mailer::net {

// The lowest level that uses NTLMv2. An eavesdropper can break the responses of lower levels.
inline constexpr int kNtlmVersion2Level = 3;

// One NTLM login: builds the first message, parses the server's challenge and builds the response.
class TNTLM_Client {
public:
    explicit TNTLM_Client(int compatibilityLevel = kNtlmVersion2Level) : level_(compatibilityLevel) {}

    static std::string MakeNegotiate();

    // Returns false unless the message is a well-formed challenge.
    bool ParseChallenge(std::string_view message);

    // The inputs of the response other than the login. Tests pass fixed values.
    struct Inputs {
        std::string nonce; // 8 random bytes
        platform::SystemTime time;
        std::string workstation;

        static Inputs Now();
    };
    std::string MakeAuthenticate(const std::string& user, const std::string& password,
                                 const Inputs& inputs = Inputs::Now()) const;

private:
    struct Responses {
        std::string lm, nt;
    };
    Responses Answer(const std::string& user, const std::string& password, const Inputs& inputs) const;
    Responses AnswerVersion2(const std::string& user, const std::string& ntHash, const Inputs& inputs) const;

    int level_;
    std::uint32_t flags_ = 0;
    std::string targetName_; // In the encoding that the server used.
    std::string challenge_;
    std::string targetInfo_;
};

// Compares the responses with known values. It fails, for example, if the system lacks MD4 or DES.
Status NTLMSelfTest();

}
