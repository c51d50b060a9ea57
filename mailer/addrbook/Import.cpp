#include "addrbook/Import.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>

#include "addrbook/TextNames.h"
#include "addrbook/formats/BookRecords.h"
#include "addrbook/formats/CertificateStore.h"
#include "addrbook/formats/Ldif.h"
#include "addrbook/formats/VCard.h"
#include "core/Ascii.h"
#include "core/Texts.h"
#include "crypto/Hash.h"

namespace mailer::addrbook {

namespace {

constexpr TemplateKind kTemplateKinds[] = {TemplateKind::New, TemplateKind::Reply, TemplateKind::Forward};
constexpr std::chrono::seconds kLdifTimeTolerance{24};

enum class Format { VCard, Ldif };

// The fields by which people of the same name are told apart.
constexpr int kFirstCompared = Field::MiddleName, kLastCompared = Field::NameSuffix;

std::string ContentOf(const TAddressItem& contact) {
    std::string content;
    for (int code = kFirstCompared; code <= kLastCompared; ++code)
        content.append(Trim(contact.Text(code))).push_back('\0');
    return content;
}

// Returns the codes of the texts that a card has. Parts that only follow from its display name do not count.
std::vector<int> FilledFields(const TAddressItem& card) {
    const TAddressItem split(card.DisplayName(), {});
    std::vector<int> codes;
    for (int code = Field::FirstStored; code <= Field::LastStored; ++code)
        if (!card.Text(code).empty() && card.Text(code) != split.Text(code)) codes.push_back(code);
    return codes;
}

// Returns whether a contact that has the card's address has nothing else, such as one that was made of a
// message. Its name may be missing, made of the address, written as "Lee, Ann", or without a title.
bool IsMadeOfAddress(const TAddressItem& stored, const TAddressItem& card) {
    const std::string &name = stored.DisplayName(), &address = stored.GetDefaultAddress();
    const auto isSame = [&](int code) { return stored.Text(code) == card.Text(code); };
    return FilledFields(stored).empty() &&
           (name.empty() || name == address || name == address.substr(0, address.rfind('@')) ||
            (isSame(Field::FirstName) && isSame(Field::LastName)));
}

// Returns a text by which the same card is recognised when it is imported again.
std::string DigestOf(const TAddressItem& card) {
    return crypto::Base64(
        crypto::Hash(crypto::HashKind::Sha256, Serialize(card) + card.photo.pending.value_or("")));
}

// Returns the stored contact with what the card has. Other programs write only the fields that they know. If
// the card is not newer, it only adds what the contact lacks.
TAddressItem Complete(const TAddressItem& stored, const TAddressItem& card, bool isNewer) {
    using namespace Field;
    // Fields that are replaced together.
    static const std::vector<int> kWholes[] = {
        {FirstName, MiddleName, LastName, NamePrefix, NameSuffix},
        {HomeStreet, HomeCity, HomeState, HomeZip, HomeCountry},
        {WorkStreet, WorkCity, WorkState, WorkZip, WorkCountry, Office},
        {Company, Department},
        {NewTemplate, NewTemplateUtf7},
        {ReplyTemplate, ReplyTemplateUtf7},
        {ForwardTemplate, ForwardTemplateUtf7},
    };
    TAddressItem before = stored;
    if (IsMadeOfAddress(stored, card))
        for (int code : {DisplayName, FirstName, MiddleName, LastName, NameSuffix}) before.SetField(code, {});
    TAddressItem contact = before;
    if (before.DisplayName().empty()) contact.SetFullName(card.DisplayName());
    for (int filled : FilledFields(card)) {
        std::vector<int> codes{filled};
        for (const std::vector<int>& whole : kWholes)
            if (std::ranges::count(whole, filled) > 0) codes = whole;
        if (isNewer || std::ranges::all_of(codes, [&](int code) { return before.Text(code).empty(); }))
            for (int code : codes) contact.SetField(code, card.Text(code));
    }
    if (card.GetGender() != addrbook::Gender::None &&
        (isNewer || stored.GetGender() == addrbook::Gender::None))
        contact.SetGender(card.GetGender());
    if (isNewer || !stored.HasPhoto()) contact.photo.pending = card.photo.pending;

    const auto has = [](const TAddressItem& item, const std::string& address) {
        return std::ranges::count(item.Addresses(), AddressMatchKey(address), AddressMatchKey) > 0;
    };
    for (const std::string& address : card.Addresses())
        if (!has(contact, address)) contact.AddAddress(address);
    if (isNewer && has(card, stored.GetDefaultAddress())) contact.SetDefaultAddress(card.GetDefaultAddress());
    // A phone may have several cards of one person, and the file of an earlier one may be imported again.
    constexpr std::size_t kMostCards = 8, kDigestSize = 45;
    const std::string &known = stored.Text(ImportedCard), &digest = card.Text(ImportedCard);
    if (known.find(digest) == known.npos)
        contact.SetField(ImportedCard, (digest + " " + known).substr(0, kMostCards * kDigestSize));
    return contact;
}

// Returns whether both the first name and the addresses differ: the user has changed the contact into another
// person, such as a successor. Who marries may get a new last name and address.
bool IsSomebodyElse(const TAddressItem& stored, const TAddressItem& card) {
    const auto firstName = [](const TAddressItem& item) {
        return TAddressItem(item.DisplayName(), {}).Text(Field::FirstName);
    };
    const std::vector<std::string> addresses = stored.Addresses();
    return !addresses.empty() && !card.Addresses().empty() && firstName(stored) != firstName(card) &&
           std::ranges::none_of(card.Addresses(), [&](const std::string& address) {
               return std::ranges::count(addresses, AddressMatchKey(address), AddressMatchKey) > 0;
           });
}

class Importer {
public:
    Importer(BookEdit& edit, const ImportOptions& options, Format format, ImportReport& report)
        : edit_(edit), options_(options), format_(format), report_(report) {
        for (const ContactPtr& contact : edit.Contents().Contacts())
            for (const std::string_view digest : Split(contact->Text(Field::ImportedCard), ' '))
                if (!digest.empty()) imported_.emplace(digest, contact->id);
    }

    bool IsRestore() const { return options_.isRestore; }

    // Counts one entry. Returns an error if the user has cancelled.
    Status Count() {
        if (options_.progress && !options_.progress(report_.read))
            return Error(ErrorKind::Cancelled, GetLng(NamedText::AddrbookImportCancelled));
        ++report_.read;
        return {};
    }

    // Appends the contact to the report. Without an address, it has no id there before Finish is called.
    Status Add(TAddressItem contact, std::vector<std::string> certificates = {}) {
        // An LDIF record that names its time is a complete contact of this program.
        if (format_ == Format::VCard || contact.modified == std::chrono::sys_seconds())
            contact.SetField(Field::ImportedCard, DigestOf(contact));
        Record record{report_.contacts.size(), std::move(contact), std::move(certificates)};
        report_.contacts.push_back(kNoEntry);
        if (!record.contact.Addresses().empty()) return Store(record, FindMatch(record.contact));
        unaddressed_[record.contact.DisplayName()].push_back(std::move(record));
        return {};
    }

    // Several people may have the same name, so contacts without an address are stored when all are known.
    Status Finish() {
        for (auto& [name, records] : unaddressed_)
            if (auto stored = StoreNamesakes(name, records); !stored) return stored;
        return {};
    }

    Status AddGroup(const DirectoryGroup& imported, std::vector<EntryId> members) {
        const TAddressGroup& source = imported.group;
        const std::string base =
            IsValidGroupHandle(source.Handle()) ? source.Handle() : SanitizeGroupHandle(source.Handle());
        if (MatchKey(base).empty()) {
            ++report_.failed;
            return {};
        }
        const BookContents& contents = edit_.Contents();
        std::string handle = base;
        GroupPtr group;
        for (int n = 1; contents.FindByHandle(handle) != kNoEntry;
             handle = base + " " + std::to_string(n++)) {
            group = contents.FindGroupByHandle(handle);
            if (group && group->DisplayName() == source.DisplayName()) break;
            group = nullptr;
        }
        report_.merged += group != nullptr;
        const bool isMadeNow = group && options_.membersBefore && options_.membersBefore->contains(group->id);
        if (group && options_.onlyAdds && !isMadeNow) {
            const auto present = group->Members();
            report_.newer += std::ranges::any_of(
                members, [&](EntryId id) { return std::ranges::count(present, id) == 0; });
            return {};
        }
        if (!group) {
            const auto id = edit_.CreateGroup(source.DisplayName(), handle);
            if (!id) return id.error();
            report_.groups.push_back(*id);
            group = contents.FindGroup(*id);
        }

        TAddressGroup edited = *group;
        using namespace GroupField;
        // What the source lacks may have been written since, or the format cannot carry it.
        for (int code : {Notes, Charset})
            if (!source.GetField(code).empty()) edited.SetField(code, source.GetField(code));
        edited.flags = (imported.hasOptions ? source.flags : group->flags) & ~GroupFlag::OwnTemplates;
        for (TemplateKind kind : kTemplateKinds) {
            const std::string text = source.GetTemplate(kind);
            if (!text.empty()) edited.SetTemplate(kind, text);
            if (text.empty() ? group->UsesTemplate(kind) : StaysOn(*group, source, kind))
                edited.flags |= GroupFlag::OwnNewTemplate << int(kind);
        }
        // A restored or received group may be older than this one, and must not remove who has joined since.
        MembersBefore ofThisFile;
        const auto& before = (options_.membersBefore ? *options_.membersBefore : ofThisFile)
                                 .try_emplace(group->id, group->Members().begin(), group->Members().end())
                                 .first->second;
        members.insert(members.end(), before.begin(), before.end());
        edited.SetMembers(std::move(members));
        const auto updated = edit_.Update(*group, edited);
        return updated ? Status() : updated.error();
    }

private:
    struct Record {
        std::size_t place; // in report_.contacts
        TAddressItem contact;
        std::vector<std::string> certificates;
    };

    // Adds the contact, or updates the stored one with the given id.
    Status Store(Record& record, EntryId id) {
        const auto tolerance = format_ == Format::Ldif ? kLdifTimeTolerance : std::chrono::seconds(0);
        TAddressItem& contact = record.contact;
        const std::string digest = contact.Text(Field::ImportedCard);
        const auto isOfCard = [&](const ContactPtr& stored) {
            return stored && !digest.empty() &&
                   stored->Text(Field::ImportedCard).find(digest) != std::string::npos;
        };
        ContactPtr match = edit_.Contents().FindItem(id);
        // The user may have corrected the name or the address.
        if (const auto found = imported_.find(digest); !isOfCard(match) && found != imported_.end())
            if (ContactPtr corrected = edit_.Contents().FindItem(found->second);
                corrected && !IsSomebodyElse(*corrected, contact)) {
                match = std::move(corrected);
                id = found->second;
            }
        if (!match) {
            Attach(contact, {}, record.certificates);
            const auto added = edit_.AddItem(std::move(contact));
            if (!added) return added.error();
            id = *added;
        } else {
            // Many phones write no time into their cards, so that a new export would undo every correction.
            const bool isSame = isOfCard(match);
            if (isSame && !match->Addresses().empty()) contact.SetField(Field::Addresses, {});
            const bool isNewer = !isSame && contact.modified > match->modified + tolerance;
            report_.newer += isNewer;
            // Without an address, an older record may be another person of that name. An LDIF record that
            // names its time is complete, and lacks what was deleted since the contact was written.
            const bool namesTime = contact.modified > std::chrono::sys_seconds();
            // A contact that the user has renamed may be somebody else by now, who has the same job and
            // address.
            const bool isRenamed = match->DisplayName() != contact.DisplayName();
            const bool adds = isSame
                                  ? !isRenamed
                                  : !contact.Addresses().empty() && (format_ == Format::VCard || !namesTime);
            if (!options_.onlyAdds && (isNewer || adds))
                if (auto taken = TakeOver(*match, std::move(contact), record.certificates, isNewer); !taken)
                    return taken;
        }
        report_.merged += match != nullptr;
        report_.contacts[record.place] = id;
        return {};
    }

    // Stores the records without an address that have the same name.
    Status StoreNamesakes(const std::string& name, std::vector<Record>& records) {
        std::vector<ContactPtr> people = edit_.Contents().FindByName(name);
        std::erase_if(people, [](const ContactPtr& person) { return !person->Addresses().empty(); });
        std::unordered_map<std::string, EntryId> byContent;
        for (const ContactPtr& person : people) byContent.emplace(ContentOf(*person), person->id);

        std::set<EntryId> found;
        std::vector<Record*> others;
        for (Record& record : records) {
            const auto same = byContent.find(ContentOf(record.contact));
            const EntryId id = same != byContent.end()    ? same->second
                               : format_ == Format::VCard ? FindFuller(people, record.contact)
                                                          : kNoEntry;
            if (id == kNoEntry) {
                others.push_back(&record);
                continue;
            }
            found.insert(id);
            if (auto stored = Store(record, id); !stored) return stored;
        }

        // If only one person and one record are left, the person was changed.
        std::erase_if(people, [&](const ContactPtr& person) { return found.contains(person->id); });
        const bool isChanged = !name.empty() && people.size() == 1 && others.size() == 1;
        for (Record* record : others) {
            // The input may have the same record twice.
            EntryId& id = byContent.try_emplace(ContentOf(record->contact), kNoEntry).first->second;
            if (auto stored = Store(*record, isChanged ? people[0]->id : id); !stored) return stored;
            id = report_.contacts[record->place];
        }
        return {};
    }

    // Returns the only person who has everything that the card has, or kNoEntry.
    static EntryId FindFuller(const std::vector<ContactPtr>& people, const TAddressItem& card) {
        std::vector<int> codes = FilledFields(card);
        std::erase_if(codes, [](int code) { return code < kFirstCompared || code > kLastCompared; });
        EntryId found = kNoEntry;
        for (const ContactPtr& person : people) {
            const auto isSame = [&](int code) { return Trim(person->Text(code)) == Trim(card.Text(code)); };
            if (!std::ranges::all_of(codes, isSame)) continue;
            if (found != kNoEntry) return kNoEntry;
            found = person->id;
        }
        return found;
    }

    // A template that the user has switched on stays on only as long as its text is the user's.
    template <class Entry>
    bool StaysOn(const Entry& stored, const Entry& imported, TemplateKind kind) const {
        if (IsRestore()) return imported.UsesTemplate(kind);
        return stored.UsesTemplate(kind) && stored.GetTemplate(kind) == imported.GetTemplate(kind);
    }

    EntryId FindMatch(const TAddressItem& contact) const {
        EntryId likely = kNoEntry;
        for (const ContactPtr& candidate : edit_.Contents().FindByAddress(contact.GetDefaultAddress())) {
            if (candidate->DisplayName() == contact.DisplayName()) return candidate->id;
            if (!contact.Text(Field::ImportedCard).empty() && IsMadeOfAddress(*candidate, contact))
                likely = candidate->id;
        }
        return likely;
    }

    void Attach(TAddressItem& contact, std::string_view store, const std::vector<std::string>& certificates) {
        const bool isAllowed = IsRestore() || edit_.Contents().properties.kind == BookKind::Ordinary;
        for (const std::string& bytes : certificates) {
            const std::string present = contact.certificate.pending.value_or(std::string(store));
            report_.failedCertificates +=
                !isAllowed || !AttachCertificate(contact, present, bytes, options_.password);
        }
    }

    // Gives the stored contact the imported fields. What the format cannot carry stays as it is.
    Status TakeOver(const TAddressItem& stored, TAddressItem contact,
                    const std::vector<std::string>& certificates, bool isNewer) {
        using namespace Field;
        // The contact becomes as old as its card, so that a later card can still replace it.
        std::optional<std::chrono::sys_seconds> time;
        if (format_ == Format::VCard && isNewer) time = std::min(contact.modified, edit_.Now());
        if (format_ == Format::VCard || !isNewer) {
            contact = Complete(stored, contact, isNewer);
        } else {
            for (int code = FirstStored; code <= LastStored; ++code)
                if (code == DisplayStyle || code == Option || code >= PhotoLink ||
                    (code >= CertificateSubjects && code <= CertificateSerials))
                    contact.SetField(code, stored.GetField(code));
        }
        if (const EntryId owner = edit_.Contents().FindByHandle(contact.Handle());
            owner != kNoEntry && owner != stored.id)
            contact.SetField(Handle, stored.Handle());
        for (TemplateKind kind : kTemplateKinds)
            contact.SetFlag(ContactFlag::OwnNewTemplate << int(kind), StaysOn(stored, contact, kind));
        if (!certificates.empty() && (isNewer || !stored.HasCertificate())) {
            if (const auto store = edit_.Read(stored.certificate))
                Attach(contact, *store, certificates);
            else
                report_.failedCertificates += certificates.size();
        }
        // If only the card is new, the contact stays as old as it is, because a newer card may follow.
        TAddressItem rest = contact;
        rest.SetField(ImportedCard, stored.Text(ImportedCard));
        if (!isNewer && !contact.photo.pending && !contact.certificate.pending &&
            Serialize(rest) == Serialize(stored))
            time = stored.modified;
        const auto updated = edit_.Update(stored, contact, time);
        return updated ? Status() : updated.error();
    }

    BookEdit& edit_;
    const ImportOptions& options_;
    const Format format_;
    ImportReport& report_;
    std::map<std::string, std::vector<Record>> unaddressed_; // by display name
    std::unordered_map<std::string, EntryId> imported_;      // by Field::ImportedCard
};

// Directories keep the spaces that were typed after the commas of a member's name.
std::string KeyOfName(std::string_view distinguishedName) {
    return ReplaceAll(MatchKey(distinguishedName), ", ", ",");
}

// Reads the contacts first, because a group may come before its members.
Status ReadLdif(InputStream& input, Importer& importer, ImportReport& report) {
    std::unordered_map<std::string, std::size_t> byDn, byUid; // places in report.contacts
    std::vector<DirectoryGroup> groups;
    LdifReader reader(input);
    while (const std::optional<TLDAPItem> entry = reader.Next()) {
        const bool isChange =
            !entry->RawValues("changetype").empty() && !entry->HasValue("changetype", "add");
        auto group = GroupOf(*entry, importer.IsRestore());
        auto read = group ? std::nullopt : ContactOf(*entry, importer.IsRestore());
        if (!group && !read && !isChange) continue;
        if (auto counted = importer.Count(); !counted) return counted;
        if (isChange) {
            ++report.failed;
        } else if (group) {
            groups.push_back(std::move(*group));
        } else {
            const std::size_t place = report.contacts.size();
            if (auto added = importer.Add(std::move(read->contact), std::move(read->certificates)); !added)
                return added;
            byDn.emplace(KeyOfName(entry->GetValue("dn")), place);
            byUid.emplace(
                KeyOfName(entry->GetValue(entry->RawValues("uid").empty() ? "uniqueIdentifier" : "uid")),
                place);
        }
    }
    if (!reader.GetStatus()) return reader.GetStatus();
    if (auto finished = importer.Finish(); !finished) return finished;

    for (const DirectoryGroup& group : groups) {
        std::vector<EntryId> members;
        for (const std::string& member : group.members) {
            const std::string key = KeyOfName(member);
            const auto& known = group.byUid && byUid.contains(key) ? byUid : byDn;
            if (const auto found = known.find(key); found != known.end() && !key.empty())
                members.push_back(report.contacts[found->second]);
        }
        if (auto added = importer.AddGroup(group, std::move(members)); !added) return added;
    }
    return {};
}

}

std::string ImportReport::ToText() const {
    std::string text = FormatText(NamedText::AddrbookImportNumbers, read, merged, failed);
    if (failedCertificates > 0)
        text += " " + FormatText(NamedText::AddrbookCertificatesNotImported, failedCertificates);
    return text;
}

Result<ImportReport> ImportVCards(InputStream& input, TAddressBook& book, const ImportOptions& options) {
    auto bytes = ReadAll(input);
    if (!bytes) return bytes.error();
    const std::string text = WithoutUtf16(std::move(*bytes));
    ImportReport report;
    const Status done = book.Edit([&](BookEdit& edit) {
        Importer importer(edit, options, Format::VCard, report);
        Status status;
        ParseVCards(text, [&](TvCard&& card) {
            if (!(status = importer.Count())) return false;
            TAddressItem contact = card.ToItem(std::min(edit.Now(), options.written));
            if (!card.valid || contact.IsSameContent({}))
                ++report.failed;
            else
                status = importer.Add(std::move(contact));
            return bool(status);
        });
        return status ? importer.Finish() : status;
    });
    return done ? Result<ImportReport>(std::move(report)) : done.error();
}

Result<ImportReport> ImportContacts(std::vector<TAddressItem> contacts, TAddressBook& book,
                                    const ImportOptions& options) {
    ImportReport report;
    const Status done = book.Edit([&](BookEdit& edit) -> Status {
        Importer importer(edit, options, Format::VCard, report);
        for (TAddressItem& contact : contacts) {
            if (auto counted = importer.Count(); !counted) return counted;
            if (contact.IsSameContent({}))
                ++report.failed;
            else if (auto added = importer.Add(std::move(contact)); !added)
                return added;
        }
        return importer.Finish();
    });
    return done ? Result<ImportReport>(std::move(report)) : done.error();
}

Result<ImportReport> ImportLdif(InputStream& input, TAddressBook& book, const ImportOptions& options) {
    ImportReport report;
    const Status done = book.Edit([&](BookEdit& edit) -> Status {
        Importer importer(edit, options, Format::Ldif, report);
        const Status read = ReadLdif(input, importer, report);
        return read && options.isTrial ? Error(ErrorKind::Cancelled, {}) : read;
    });
    return done || options.isTrial ? Result<ImportReport>(std::move(report)) : done.error();
}

}
