#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "message/content/Integrity.h"
#include "message/content/MsgContent.h"

// What the security objects of a content mean for the message as a whole.
namespace mailer {

// A decrypted copy has the marker at the end of its subject, and this field: "OpenPGP" or "S/MIME", followed
// by kUncheckedSuffix if nothing proved that the ciphertext was unaltered. Forging either only adds
// restrictions.
inline constexpr std::string_view kDecryptedMarker = "(decrypted)", kDecryptedField = "X-Jox-Decrypted";
inline constexpr std::string_view kOpenPgpName = "OpenPGP", kSmimeName = "S/MIME";
inline constexpr std::string_view kUncheckedSuffix = "; unchecked";

struct Secrecy {
    enum class Method { Unknown, OpenPgp, Smime };
    // The message is encrypted, was decrypted, or is a draft that is to be encrypted. So nothing of it may
    // leave unencrypted.
    bool isSecret = false;
    Method method = Method::Unknown;
};
Secrecy SecrecyOf(const TMsgContent& content);
// Returns a subject without the markers that decryption has appended.
std::string_view WithoutDecryptedMarkers(std::string_view subject);

// Returns each object once: those of the parts in order, then those of the message.
std::vector<Ref<TMailSecurityObject>> SecurityObjectsOf(const TMsgContent& content);
// Returns the first object that has not been decrypted, or null.
Ref<TMailSecurityObject> FindUndecrypted(const TMsgContent& content);

// Returns the addresses of all From fields.
std::vector<std::string> SendersOf(const TMsgContent& content);
// Tells every object who the sender is and whether it covers all parts. Call it after adding parts.
void JudgeSignatures(const TMsgContent& content);

// Replaces the placeholder of `object`, if there is one, with the parts that it has yielded.
void InsertDecrypted(TMsgContent& content, const Ref<TMailSecurityObject>& object,
                     const TMsgContent& decrypted);

// Returns the worst integrity of the decryptions that produced the part. An intact signature inside the
// encryption makes up for a missing check.
Integrity IntegrityOf(const TAttach& part);
// Sets the integrity of the parts of a stored decrypted copy from its header.
void RestoreIntegrity(const TMsgContent& content);

}
