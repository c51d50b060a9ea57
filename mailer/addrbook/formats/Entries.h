#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "addrbook/formats/Fields.h"

// Contacts, groups and the properties of a book, as plain values. All text is UTF-8.
//
// A book hands out its entries as constants. To change one, copy it, edit the copy and give both to the book.
namespace mailer::addrbook {

// Unique within a book, among contacts and groups together.
using EntryId = std::int32_t;
inline constexpr EntryId kNoEntry = -1;

// The fields that the book maintains.
struct TBookEntry {
    EntryId id = kNoEntry;
    std::int32_t changeNumber = 0;   // the book's change counter at the entry's last write
    std::int32_t indexPosition = -1; // the entry's place in the index of the book file
    std::chrono::sys_seconds modified{};
};

// A photo or certificate store. Stored bytes stay in the book file; see TAddressBook::GetPhoto.
struct Blob {
    std::int32_t id = 0; // the position in the book file; 0 or less when nothing is stored
    // Bytes that replace the stored ones when the contact is written. An empty string removes them.
    std::optional<std::string> pending;

    bool Exists() const { return pending ? !pending->empty() : id > 0; }
};

// A contact.
class TAddressItem : public TBookEntry {
public:
    TAddressItem() = default;
    // Either text may be empty. The name is split as by SetFullName.
    TAddressItem(std::string_view fullName, std::string_view address);

    // Returns an empty text for an unknown code, and for Field::Groups.
    std::string GetField(int code) const;
    // Ignores unknown and read-only codes, and Field::Groups.
    void SetField(int code, std::string_view text);
    // Returns a name, the handle or one of the fields from 0 up, without copying it.
    const std::string& Text(int code) const;

    const std::string& DisplayName() const { return Text(Field::DisplayName); }
    const std::string& Handle() const { return Text(Field::Handle); }
    // Returns prefix, first, middle and last name and suffix, joined with spaces.
    std::string GetFullName() const;
    // Sets the display name. It is also split into first, middle and last name and a suffix such as "Jr." if
    // those names are all empty.
    void SetFullName(std::string_view name);

    // Returns the display name without the characters that are special in an address header.
    std::string GetName() const;
    // Returns the display name, quoted if an address header needs that.
    std::string GetQuotedName() const;
    // These return "Name <address>", or the address alone. A negative index means the default address.
    std::string GetNameAndAddress(int index = -1) const;
    std::string GetQuotedNameAndAddress(int index = -1) const;

    const std::vector<std::string>& Addresses() const { return addresses_; }
    // Returns at least 1: a contact without addresses counts one empty address.
    int GetAddressCount() const;
    // Returns an empty text for an index out of range.
    const std::string& GetAddress(int index) const;
    const std::string& GetDefaultAddress() const { return GetAddress(defaultIndex_); }
    int GetDefaultIndex() const { return defaultIndex_; }
    // Replaces an address. An index out of range is ignored, unless this is the contact's first address.
    void SetAddress(int index, std::string_view text);
    // Returns the index of the new address, or -1 for an empty text.
    int AddAddress(std::string_view text);
    // Adds a value from outside, which may hold several addresses. Returns the index of the first one, or -1.
    int AddAddresses(std::string_view value);
    // Makes an existing address the default one, or else replaces the default address.
    void SetDefaultAddress(std::string_view address);
    void SetDefaultIndex(int index);

    bool HasFlag(unsigned flag) const { return (flags_ & flag) != 0; }
    void SetFlag(unsigned flag, bool on) { flags_ = on ? flags_ | flag : flags_ & ~flag; }
    Gender GetGender() const;
    void SetGender(Gender gender);

    // Returns nothing if the stored text is no date.
    std::optional<std::chrono::year_month_day> GetBirthday() const;
    void SetBirthday(std::optional<std::chrono::year_month_day> date);

    bool UsesTemplate(TemplateKind kind) const { return HasFlag(ContactFlag::OwnNewTemplate << int(kind)); }
    // Returns the text whether or not it is in use.
    std::string GetTemplate(TemplateKind kind) const;
    void SetTemplate(TemplateKind kind, std::string_view text);

    bool HasPhoto() const { return photo.Exists(); }
    bool HasCertificate() const { return certificate.Exists(); }

    // Compares the addresses, the names and the fields 0 to 28.
    bool IsSameContent(const TAddressItem& other) const;

    Blob photo;       // JPEG
    Blob certificate; // PKCS#12

private:
    void SetText(int code, std::string_view text);
    // Returns what is stored of a typed or imported address. If the contact has a name, that is the address
    // alone.
    std::string CleanAddress(std::string_view text) const;
    void SetAddressesText(std::string_view text);

    std::vector<std::pair<int, std::string>> texts_; // the fields that are not empty, sorted by code
    std::vector<std::string> addresses_;
    int defaultIndex_ = 0;
    unsigned flags_ = ContactFlag::Option;
    std::uint8_t displayStyle_ = 0;
};

// A group of contacts. As a recipient it is written "handle <list>".
class TAddressGroup : public TBookEntry {
public:
    // These take a GroupField and ignore any other code.
    std::string GetField(int code) const;
    void SetField(int code, std::string_view text);

    const std::string& DisplayName() const { return texts_[GroupField::DisplayName]; }
    const std::string& Handle() const { return texts_[GroupField::Handle]; }
    std::string GetNameAndAddress() const;

    bool HasFlag(unsigned flag) const { return (flags & flag) != 0; }
    bool UsesTemplate(TemplateKind kind) const { return HasFlag(GroupFlag::OwnNewTemplate << int(kind)); }
    std::string GetTemplate(TemplateKind kind) const;
    void SetTemplate(TemplateKind kind, std::string_view text);

    // Returns the ids of the members in ascending order. See also BookContents::MembersOf.
    const std::vector<EntryId>& Members() const { return members_; }
    bool HasMember(EntryId contact) const;
    // These return false if nothing changed.
    void SetMembers(std::vector<EntryId> contacts);

    unsigned flags = GroupFlag::MarksMembers;
    EntryId parent = kNoEntry;

private:
    std::array<std::string, GroupField::LastStored + 1> texts_;
    std::vector<EntryId> members_;
};

// The numbers are stored.
enum class BookKind : std::int32_t { Ordinary = 0, RootCertificates = 1, IntermediateCertificates = 2 };
enum class DirectorySecurity : std::int32_t { Plain = 0, StartTls = 1, Tls = 2 };

// The LDAP directory that a book stands for.
struct DirectorySettings {
    bool inUse = false;
    std::string host;
    std::int32_t port = 389;
    DirectorySecurity security = DirectorySecurity::Plain;
    bool login = false;
    std::string user;
    std::string password;
    // The user has agreed to send the password without TLS. Otherwise a login always starts TLS first.
    bool allowPlainPassword = false;
    std::string base;
    std::int32_t resultLimit = 0;
    std::int32_t timeoutSeconds = 0; // 0 means the default
    bool unicode = false;

    bool operator==(const DirectorySettings&) const = default;
};

// The book's own properties, stored in its control record.
struct TBookControl {
    static constexpr std::string_view kDeletedItemsId = "DELETED";

    std::string name;
    std::string notes;
    std::string id; // names the book in links, references and account settings
    BookKind kind = BookKind::Ordinary;
    bool option = false;       // kept for the address book window
    std::int32_t revision = 0; // of built-in content
    DirectorySettings directory;

    bool IsDeletedItems() const { return id == kDeletedItemsId; }
    // Returns false for the books that lookups skip and that take no new contacts.
    bool HoldsContacts() const { return kind == BookKind::Ordinary && !IsDeletedItems(); }

    bool operator==(const TBookControl&) const = default;
};

// Returns the form in which handles and addresses are compared: trimmed and case-folded, in any locale.
std::string MatchKey(std::string_view text);
// The same for an address, whose domain may have two forms.
std::string AddressMatchKey(std::string_view address);

// Returns the display name in a style of Field::DisplayStyle, from 1 to 5, made of the contact's name parts.
std::string ComposeDisplayName(const TAddressItem& contact, int style);

// Returns "Ann Lee" for "Ann Lee, Jr." and "Ann Lee, CPA". Other commas come between last and first name.
std::string_view WithoutNameSuffix(std::string_view name);

// Replaces the characters that a group handle must not contain.
std::string SanitizeGroupHandle(std::string_view text);
bool IsValidGroupHandle(std::string_view text);

}
