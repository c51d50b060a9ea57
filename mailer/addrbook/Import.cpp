#include "addrbook/Import.h"

#include <algorithm>
#include <unordered_map>

#include "addrbook/TextNames.h"
#include "addrbook/formats/CertificateStore.h"
#include "addrbook/formats/Ldif.h"
#include "addrbook/formats/VCard.h"
#include "core/Ascii.h"
#include "core/Texts.h"

namespace mailer::addrbook {

namespace {

constexpr TemplateKind kTemplateKinds[] = {TemplateKind::New, TemplateKind::Reply, TemplateKind::Forward};
constexpr std::chrono::seconds kLdifTimeTolerance{24};

enum class Format { VCard, Ldif };

class Importer {
public:
    Importer(BookEdit& edit, const ImportOptions& options, Format format, ImportReport& report)
        : edit_(edit), options_(options), format_(format), report_(report) {}

    bool IsRestore() const { return options_.isRestore; }

    // Counts one entry. Returns an error if the user has cancelled.
    Status Count() {
        if (options_.progress && !options_.progress(report_.read))
            return Error(ErrorKind::Cancelled, GetLng(NamedText::AddrbookImportCancelled));
        ++report_.read;
        return {};
    }

    Result<EntryId> Add(TAddressItem contact, const std::vector<std::string>& certificates = {}) {
        const ContactPtr match = FindMatch(contact);
        const auto tolerance = format_ == Format::Ldif ? kLdifTimeTolerance : std::chrono::seconds(0);
        EntryId id = match ? match->id : kNoEntry;
        if (!match) {
            Attach(contact, {}, certificates);
            const auto added = edit_.AddItem(std::move(contact));
            if (!added) return added;
            id = *added;
        } else if (contact.modified > match->modified + tolerance) {
            ++report_.newer;
            if (!options_.onlyAdds)
                if (auto taken = TakeOver(*match, std::move(contact), certificates); !taken)
                    return taken.error();
        }
        report_.merged += match != nullptr;
        report_.contacts.push_back(id);
        return id;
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
    // A template that the user has switched on stays on only as long as its text is the user's.
    template <class Entry>
    bool StaysOn(const Entry& stored, const Entry& imported, TemplateKind kind) const {
        if (IsRestore()) return imported.UsesTemplate(kind);
        return stored.UsesTemplate(kind) && stored.GetTemplate(kind) == imported.GetTemplate(kind);
    }

    ContactPtr FindMatch(const TAddressItem& contact) const {
        const std::string &address = contact.GetDefaultAddress(), &name = contact.DisplayName();
        const BookContents& contents = edit_.Contents();
        for (const ContactPtr& candidate :
             address.empty() ? contents.FindByName(name) : contents.FindByAddress(address)) {
            if (candidate->DisplayName() != name) continue;
            if (!address.empty()) return candidate;
            if (name.empty() ? candidate->IsSameContent(contact)
                             : format_ == Format::Ldif || candidate->Addresses().empty())
                return candidate;
        }
        return nullptr;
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
                    const std::vector<std::string>& certificates) {
        using namespace Field;
        for (int code = FirstStored; code <= LastStored; ++code) {
            const bool isOurs = code == DisplayStyle || code == Option || code == PhotoLink ||
                                code > RegistrationCode ||
                                (code >= CertificateSubjects && code <= CertificateSerials);
            const bool isMissing = format_ == Format::Ldif ? code == RegistrationCode : code == Favourite;
            if (isOurs || isMissing) contact.SetField(code, stored.GetField(code));
        }
        // A record without an address is matched by its name alone, and must not remove the addresses.
        if (contact.Addresses().empty())
            for (int code : {Addresses, DefaultIndex}) contact.SetField(code, stored.GetField(code));
        if (const EntryId owner = edit_.Contents().FindByHandle(contact.Handle());
            owner != kNoEntry && owner != stored.id)
            contact.SetField(Handle, stored.Handle());
        for (TemplateKind kind : kTemplateKinds)
            contact.SetFlag(ContactFlag::OwnNewTemplate << int(kind), StaysOn(stored, contact, kind));
        if (!certificates.empty()) {
            if (const auto store = edit_.Read(stored.certificate))
                Attach(contact, *store, certificates);
            else
                report_.failedCertificates += certificates.size();
        }
        const auto updated = edit_.Update(stored, contact);
        return updated ? Status() : updated.error();
    }

    BookEdit& edit_;
    const ImportOptions& options_;
    const Format format_;
    ImportReport& report_;
};

// Directories keep the spaces that were typed after the commas of a member's name.
std::string KeyOfName(std::string_view distinguishedName) {
    return ReplaceAll(MatchKey(distinguishedName), ", ", ",");
}

// Reads the contacts first, because a group may come before its members.
Status ReadLdif(InputStream& input, Importer& importer, ImportReport& report) {
    std::unordered_map<std::string, EntryId> byDn, byUid;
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
            const auto id = importer.Add(std::move(read->contact), read->certificates);
            if (!id) return id.error();
            byDn.emplace(KeyOfName(entry->GetValue("dn")), *id);
            byUid.emplace(
                KeyOfName(entry->GetValue(entry->RawValues("uid").empty() ? "uniqueIdentifier" : "uid")),
                *id);
        }
    }
    if (!reader.GetStatus()) return reader.GetStatus();

    for (const DirectoryGroup& group : groups) {
        std::vector<EntryId> members;
        for (const std::string& member : group.members) {
            const std::string key = KeyOfName(member);
            const auto& known = group.byUid && byUid.contains(key) ? byUid : byDn;
            if (const auto found = known.find(key); found != known.end() && !key.empty())
                members.push_back(found->second);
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
            TAddressItem contact = card.ToItem(edit.Now());
            if (!card.valid || contact.IsSameContent({}))
                ++report.failed;
            else if (const auto added = importer.Add(std::move(contact)); !added)
                status = added.error();
            return bool(status);
        });
        return status;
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
            else if (const auto added = importer.Add(std::move(contact)); !added)
                return added.error();
        }
        return {};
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
