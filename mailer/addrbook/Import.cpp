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

std::string DigestOf(std::string_view text) {
    return crypto::Base64(crypto::Hash(crypto::HashKind::Sha256, text));
}

// Field::ImportedCard has a mark for each card: the digest of its content, by which it is recognised when it
// is imported again, and that of its name and address, which stay the same when the card changes.
constexpr std::size_t kDigestSize = 44, kMarkSize = 2 * kDigestSize + 1, kMostMarks = 8;

std::string MarkOf(const TAddressItem& card) {
    return DigestOf(Serialize(card) + card.photo.pending.value_or("")) +
           DigestOf(card.DisplayName() + "\n" + card.GetDefaultAddress());
}

bool HasAddress(const TAddressItem& contact, const std::string& address) {
    return std::ranges::count(contact.Addresses(), AddressMatchKey(address), AddressMatchKey) > 0;
}

// Adds the numbers that the field lacks. The same number may have a country code in one place only.
void AddNumbers(TAddressItem& contact, int code, std::string_view numbers) {
    const auto keyOf = [](std::string_view number) {
        constexpr std::size_t kCompared = 7;
        std::string digits(number);
        std::erase_if(digits, [](char c) { return !IsDigit(c); });
        return digits.size() < kCompared ? std::string(number) : digits.substr(digits.size() - kCompared);
    };
    for (const std::string_view number : SplitPhoneNumbers(numbers)) {
        const std::string present = contact.Text(code);
        if (std::ranges::count(SplitPhoneNumbers(present), keyOf(number), keyOf) == 0)
            contact.SetField(code, present + std::string(kPhoneSeparator) + std::string(number));
    }
}

// Returns the stored contact with what the card has. Other programs write only the fields that they know. If
// the card is not newer, it only adds what the contact lacks. With `addsNumbers`, the telephone numbers of
// both are kept.
TAddressItem Complete(const TAddressItem& stored, const TAddressItem& card, bool isNewer, bool addsNumbers) {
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
    static constexpr int kNumbers[] = {HomePhone, HomeFax, Mobile, WorkPhone, WorkFax, Pager};
    TAddressItem before = stored;
    if (IsMadeOfAddress(stored, card) && !card.DisplayName().empty())
        for (int code : {DisplayName, FirstName, MiddleName, LastName, NameSuffix}) before.SetField(code, {});
    TAddressItem contact = before;
    if (before.DisplayName().empty()) contact.SetFullName(card.DisplayName());
    for (int filled : FilledFields(card)) {
        std::vector<int> codes{filled};
        for (const std::vector<int>& whole : kWholes)
            if (std::ranges::count(whole, filled) > 0) codes = whole;
        // The parts of a corrected name stay, as the name itself does.
        const bool isCorrected = codes == kWholes[0] && before.DisplayName() != card.DisplayName();
        const bool isKept = isCorrected || (addsNumbers && std::ranges::count(kNumbers, filled) > 0);
        if ((isNewer && !isKept) ||
            std::ranges::all_of(codes, [&](int code) { return before.Text(code).empty(); }))
            for (int code : codes) contact.SetField(code, card.Text(code));
    }
    if (card.GetGender() != addrbook::Gender::None &&
        (isNewer || stored.GetGender() == addrbook::Gender::None))
        contact.SetGender(card.GetGender());
    if (isNewer || !stored.HasPhoto()) contact.photo.pending = card.photo.pending;

    if (addsNumbers)
        for (int code : kNumbers) AddNumbers(contact, code, card.Text(code));

    for (const std::string& address : card.Addresses())
        if (!HasAddress(contact, address)) contact.AddAddress(address);
    if (isNewer && HasAddress(card, stored.GetDefaultAddress()))
        contact.SetDefaultAddress(card.GetDefaultAddress());
    // The file of an earlier card may be imported again.
    const std::string &known = stored.Text(ImportedCard), &mark = card.Text(ImportedCard);
    if (known.find(mark) == known.npos)
        contact.SetField(ImportedCard, (mark + " " + known).substr(0, kMostMarks * kMarkSize));
    return contact;
}

const std::string& FirstNameOf(const TAddressItem& card) {
    return card.Text(card.Text(Field::FirstName).empty() ? Field::DisplayName : Field::FirstName);
}

// Returns whether the contact still has the first name of its card. Who marries may get a new last name.
bool KeepsFirstName(const TAddressItem& stored, const TAddressItem& card) {
    const std::string &name = stored.DisplayName(), &first = FirstNameOf(card);
    // The user may have corrected "ann lee" to "Ann Lee". "Joanna" is another name.
    return name.find(first) != name.npos ||
           (" " + MatchKey(name) + " ").find(" " + MatchKey(first) + " ") != name.npos;
}

bool HasCommonAddress(const TAddressItem& stored, const TAddressItem& card) {
    return std::ranges::any_of(card.Addresses(),
                               [&](const std::string& address) { return HasAddress(stored, address); });
}

class Importer {
public:
    Importer(BookEdit& edit, const ImportOptions& options, Format format, ImportReport& report)
        : edit_(edit), options_(options), format_(format), report_(report) {
        for (const ContactPtr& contact : edit.Contents().Contacts())
            for (std::string_view mark : Split(contact->Text(Field::ImportedCard), ' '))
                for (; !mark.empty(); mark.remove_prefix(std::min(mark.size(), kDigestSize)))
                    imported_.emplace(mark.substr(0, kDigestSize), contact->id);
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
            contact.SetField(Field::ImportedCard, MarkOf(contact));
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
        const std::string digest = contact.Text(Field::ImportedCard).substr(0, kDigestSize);
        const auto isOfCard = [&](const ContactPtr& stored) { return stored && HasMark(*stored, digest); };
        ContactPtr match = edit_.Contents().FindItem(id);
        // The user may have corrected the name or the address, unless the contact is another person by now,
        // such as a successor.
        if (ContactPtr corrected = isOfCard(match) ? nullptr : FindImported(digest);
            corrected && (corrected->Addresses().empty() || contact.Addresses().empty() ||
                          KeepsFirstName(*corrected, contact) || HasCommonAddress(*corrected, contact)))
            match = std::move(corrected);
        if (match) id = match->id;
        if (!match) {
            Attach(contact, {}, record.certificates);
            const auto added = edit_.AddItem(std::move(contact));
            if (!added) return added.error();
            id = *added;
            isWritten_[id] = true;
        } else {
            // Many phones write no time into their cards, so that a new export would undo every correction.
            const bool isSame = isOfCard(match);
            if (isSame && !match->Addresses().empty()) contact.SetField(Field::Addresses, {});
            // An LDIF record that has only an address may have been made of a message on another computer,
            // and does not empty a fuller contact. The user's own backup is restored as it is.
            const bool isLater = contact.modified > match->modified + tolerance;
            const bool empties = format_ == Format::Ldif && !IsRestore() && FilledFields(contact).empty() &&
                                 !FilledFields(*match).empty();
            const bool isNewer = !isSame && isLater && !empties;
            report_.newer += isNewer;
            // Without an address, an older record may be another person of that name. An LDIF record that
            // names its time is complete, and lacks what was deleted since the contact was written. With
            // another first name, the contact may be somebody else by now, who has the same job and address.
            // If its capitals were corrected, the user has also deleted what it lacks of the same card.
            const bool namesTime = contact.modified > std::chrono::sys_seconds();
            const bool adds =
                isSame ? match->DisplayName().find(FirstNameOf(contact)) != std::string::npos
                       : !contact.Addresses().empty() && (format_ == Format::VCard || !namesTime || isLater);
            if (!options_.onlyAdds && (isNewer || adds))
                if (auto taken = TakeOver(*match, std::move(contact), record.certificates, isNewer); !taken)
                    return taken;
        }
        report_.merged += match != nullptr;
        report_.contacts[record.place] = id;
        return {};
    }

    // Returns the digest of the card's name and address.
    static std::string PersonOf(const TAddressItem& card) {
        const std::string& mark = card.Text(Field::ImportedCard);
        return mark.substr(std::min(mark.size(), kDigestSize));
    }

    static bool HasMark(const TAddressItem& stored, const std::string& digest) {
        return !digest.empty() && stored.Text(Field::ImportedCard).find(digest) != std::string::npos;
    }

    // Returns the contact whose card had this digest.
    ContactPtr FindImported(std::string_view digest) const {
        const auto found = imported_.find(std::string(digest));
        return found == imported_.end() ? nullptr : edit_.Contents().FindItem(found->second);
    }

    // Stores the records without an address that have the same name.
    Status StoreNamesakes(const std::string& name, std::vector<Record>& records) {
        std::vector<ContactPtr> people = edit_.Contents().FindByName(name);
        // Who got an address here is still the person of a card without one.
        std::erase_if(people, [&](const ContactPtr& person) {
            return !person->Addresses().empty() && !HasMark(*person, PersonOf(records[0].contact));
        });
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

    // Returns whether the contact has every text that the other one has.
    static bool HasAll(const TAddressItem& contact, const TAddressItem& other) {
        return std::ranges::all_of(FilledFields(other), [&](int code) {
            return code < kFirstCompared || code > kLastCompared ||
                   Trim(contact.Text(code)) == Trim(other.Text(code));
        });
    }

    // Returns the only person who has everything that the card has, or kNoEntry.
    static EntryId FindFuller(const std::vector<ContactPtr>& people, const TAddressItem& card) {
        EntryId found = kNoEntry;
        for (const ContactPtr& person : people) {
            if (!HasAll(*person, card)) continue;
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
        const std::vector<ContactPtr> candidates =
            edit_.Contents().FindByAddress(contact.GetDefaultAddress());
        for (const ContactPtr& candidate : candidates)
            if (candidate->DisplayName() == contact.DisplayName()) return candidate->id;
        if (contact.Text(Field::ImportedCard).empty()) return kNoEntry;
        // The card may have changed after the user had corrected the contact.
        if (const ContactPtr corrected = FindImported(PersonOf(contact));
            corrected && KeepsFirstName(*corrected, contact))
            return corrected->id;
        for (const ContactPtr& candidate : candidates)
            if (IsMadeOfAddress(*candidate, contact)) return candidate->id;
        if (contact.DisplayName().empty()) return kNoEntry;
        // The person may have got the first address since the last import.
        for (const ContactPtr& person : edit_.Contents().FindByName(contact.DisplayName()))
            if (person->Addresses().empty() && HasAll(contact, *person)) return person->id;
        return kNoEntry;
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
        if (isNewer) time = std::min(contact.modified, edit_.Now());
        // The input may have several cards of one person, each with a number of its own. If none of them has
        // changed, the user's corrections stay.
        const bool fills = isNewer || IsMadeOfAddress(stored, contact);
        const auto [earlier, isFirst] = isWritten_.try_emplace(stored.id, fills);
        const bool addsNumbers = !isFirst && (isNewer || earlier->second);
        if (addsNumbers && !isNewer) time = stored.modified;
        earlier->second |= isNewer;
        if (format_ == Format::VCard || !isNewer) {
            contact = Complete(stored, contact, isNewer, addsNumbers);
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
        // If only the mark is new, the contact stays as old as it is, because a newer card may follow.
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
    std::unordered_map<std::string, EntryId> imported_;      // by the digests of Field::ImportedCard
    // The contacts of the cards that have been read, and whether one of these has added, filled or replaced
    // the contact.
    std::unordered_map<EntryId, bool> isWritten_;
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
