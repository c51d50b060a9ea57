#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "addrbook/formats/Entries.h"
#include "core/base/Streams.h"

// Contacts and groups as directory entries, and those as LDIF text (RFC 2849).
namespace mailer::addrbook {

// One directory entry. Attribute names are matched without regard to case and options (";binary").
class TLDAPItem {
public:
    // Appends a value unless it is empty. Values with a language tag replace those without one.
    void Add(std::string_view name, std::string rawValue);

    const std::vector<std::string>& RawValues(std::string_view name) const;
    // Returns a value as text, or an empty text if there is none.
    std::string GetValue(std::string_view name, std::size_t index = 0) const;
    // Compares without regard to case.
    bool HasValue(std::string_view name, std::string_view text) const;
    // Returns the attributes by their lower-case names.
    const std::map<std::string, std::vector<std::string>>& Attributes() const { return attributes_; }

private:
    std::map<std::string, std::vector<std::string>> attributes_;
    std::set<std::string> tagged_;
};

// Reads the records of an LDIF text. Comments, the version line and values given by URL are skipped.
class LdifReader {
public:
    explicit LdifReader(InputStream& input) : lines_(input) {}

    // Returns nothing at the end of the text, or after a read error; see GetStatus.
    std::optional<TLDAPItem> Next();
    const Status& GetStatus() const { return lines_.GetStatus(); }

private:
    TTextReader lines_;
};

struct DirectoryContact {
    TAddressItem contact;                  // with its templates switched off
    std::vector<std::string> certificates; // as received; see AttachCertificate
};
// Returns nothing for an entry without a usable field.
std::optional<DirectoryContact> ContactOf(const TLDAPItem& entry, bool keepTemplatesOn = false);

struct DirectoryGroup {
    TAddressGroup group;              // with its templates switched off; the handle may be empty
    std::vector<std::string> members; // distinguished names or, in a groupOfUniqueNames, also uids
    bool byUid = false;
    bool hasOptions = false;
};
// Returns nothing unless the entry is a groupOfNames or groupOfUniqueNames.
std::optional<DirectoryGroup> GroupOf(const TLDAPItem& entry, bool keepTemplatesOn = false);

// Returns whether an entry of the text may have a template of its own, which an import switches off.
bool MayHoldTemplates(std::string_view ldif);

// These return one record with the empty line after it. The blobs that a contact carries as pending bytes are
// written as they are.
std::string LdifRecord(const TAddressItem& contact);
std::string LdifRecord(const TAddressGroup& group, const std::vector<const TAddressItem*>& members);

// Escapes a value for a distinguished name.
std::string LdifEscape(std::string_view text);

}
