#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The part of the Basic Encoding Rules that LDAP uses: one-byte identifiers and definite lengths.
namespace mailer::net::ber {

// An identifier is one of the universal ones, or a class plus a tag number, with kConstructed or without.
inline constexpr int kBoolean = 0x01, kInteger = 0x02, kOctetString = 0x04, kEnumerated = 0x0A;
inline constexpr int kSequence = 0x30, kSet = 0x31;
inline constexpr int kConstructed = 0x20, kApplication = 0x40, kContext = 0x80;

std::string Wrap(int identifier, std::string_view content);
inline std::string String(std::string_view text) { return Wrap(kOctetString, text); }
std::string Integer(std::int32_t value, int identifier = kInteger);
std::string Boolean(bool value, int identifier = kBoolean);

struct Element {
    int identifier = 0;
    std::string_view content;

    int Class() const { return identifier & 0xC0; }
    int Tag() const { return identifier & 0x1F; }
    bool IsConstructed() const { return (identifier & kConstructed) != 0; }
    // Returns nothing unless the content is a number of one to four bytes.
    std::optional<std::int32_t> AsInteger() const;
};

// Reads elements one after another. A length that runs past the end is clipped. A failed read returns an
// empty value, ends the reading and is remembered: read all fields, then ask Ok().
class Reader {
public:
    explicit Reader(std::string_view bytes) : rest_(bytes) {}

    Element Next();
    std::string String() { return std::string(Next().content); }
    std::int32_t Integer();
    bool Boolean() { return Integer() != 0; }

    bool AtEnd() const { return rest_.empty(); }
    bool Ok() const { return ok_; }
    void Fail() {
        ok_ = false;
        rest_ = {};
    }

private:
    std::string_view rest_;
    bool ok_ = true;
};

}
