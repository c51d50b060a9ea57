#pragma once

namespace mailer {

// Whether decryption proved that the ciphertext was not altered. From the best case to the worst.
enum class Integrity {
    Checked, // or the part was not encrypted
    Missing, // The format has no such check. The viewer shows HTML as plain text.
    Failed,  // The viewer shows a warning instead of the part.
};

// An encrypting TMailSecurityObject also derives from this class. Without it, it counts as
// Integrity::Missing.
class IntegrityReport {
public:
    virtual Integrity GetIntegrity() const = 0;

protected:
    ~IntegrityReport() = default;
};

}
