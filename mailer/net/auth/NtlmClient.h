#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "core/platform/Clock.h"

namespace mailer::net {

// What a login sends. The old kinds can be undone by anybody who listens; a level below 3 asks for them.
inline constexpr int kNtlmVersion2Level = 3;

// One login by NTLM: makes the first message, reads the server's challenge, and answers it.
class TNTLM_Client {
public:
    explicit TNTLM_Client(int compatibilityLevel = kNtlmVersion2Level) : level_(compatibilityLevel) {}

    static std::string MakeNegotiate();

    // False for anything but a well-formed challenge.
    bool ParseChallenge(std::string_view message);

    // What the answer depends on besides the login; tests give fixed values.
    struct Circumstances {
        std::string nonce; // 8 random bytes
        platform::SystemTime time;
        std::string workstation;

        static Circumstances Now();
    };
    std::string MakeAuthenticate(const std::string& user, const std::string& password,
                                 const Circumstances& circumstances = Circumstances::Now()) const;

private:
    struct Responses {
        std::string lm, nt;
    };
    Responses Answer(const std::string& user, const std::string& password,
                     const Circumstances& circumstances) const;
    Responses AnswerVersion2(const std::string& user, const std::string& ntHash,
                             const Circumstances& circumstances) const;

    int level_;
    std::uint32_t flags_ = 0;
    std::string targetName_; // as received
    std::string challenge_;
    std::string targetInfo_;
};

}
