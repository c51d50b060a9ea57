#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mailer::secure {

// From the best to the worst.
enum class Verdict {
    Valid,
    Partial,     // valid, but other content is not covered
    Uncertified, // good, but nothing trusted vouches for the key, which names the sender
    Expired,
    Stranger,    // good, but the key neither names the sender nor is trusted
    OtherSender, // good and trusted, but the key does not name the sender
    WeakHash,
    NoKey,
    Unchecked, // the check could not be made
    Revoked,
    Bad,
};

// Proof that a signature existed at a time (RFC 3161).
struct TimeStamp {
    std::chrono::sys_seconds time = {};
    std::string server = {};
    std::vector<std::string> certificates = {}; // the server's, then the others that the stamp carries (DER)
    bool isTrusted = false;                     // whether a trusted authority confirms the server
};

// One checked signature. Its texts come from outside.
struct Signature {
    // What the engine found. Valid only means that the bytes match a usable key; see JudgeFor.
    Verdict check = Verdict::Unchecked;
    std::string signer = {}, fingerprint = {};
    std::vector<std::string> addresses = {};    // that the key claims
    std::vector<std::string> certified = {};    // those of them for which it is trusted
    std::vector<std::string> certificates = {}; // S/MIME only: the signer's, then the others it carried (DER)
    std::optional<std::chrono::sys_seconds> time = {}; // as the signer claims
    std::optional<TimeStamp> stamp = {};               // S/MIME only; never one of another signature
    std::string problem = {};                          // why it is Unchecked
    bool wasTrusted = false; // Expired only: it was trusted at `time`, which nothing confirms

    // Every sender must be a certified address, and there must be one.
    Verdict JudgeFor(const std::vector<std::string>& senders) const;
    // Returns a sentence that names the state and the signer.
    std::string Describe(Verdict verdict) const;
};

// Whether the list has exactly this address, in any ASCII case.
bool HasAddress(const std::vector<std::string>& addresses, std::string_view address);
// Returns a name from a key as one short line without control or direction characters.
std::string CleanName(std::string_view name);
// Returns hexadecimal digits in groups of four.
std::string GroupDigits(std::string_view fingerprint);

}
