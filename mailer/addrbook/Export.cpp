#include "addrbook/Export.h"

#include "addrbook/formats/CertificateStore.h"
#include "addrbook/formats/Csv.h"
#include "addrbook/formats/Ldif.h"
#include "addrbook/formats/VCardWriter.h"

namespace mailer::addrbook {

namespace {

Result<TAddressItem> WithPhoto(const Contact& contact) {
    TAddressItem copy = *contact.item;
    if (copy.photo.id <= 0 || copy.photo.pending) return copy;
    auto photo = contact.book->GetPhoto(copy.id);
    if (!photo) return photo.error();
    copy.photo.pending = std::move(*photo);
    return copy;
}

}

Status ExportVCards(OutputStream& output, const std::vector<Contact>& contacts,
                    const std::vector<Group>& groups, std::optional<std::size_t> limit) {
    VCardWriter writer(limit);
    const auto write = [&](const Contact& contact) -> Status {
        const auto loaded = WithPhoto(contact);
        if (!loaded) return loaded.error();
        writer.Write(*loaded);
        return output.Write(writer.Take());
    };
    for (const Contact& contact : contacts)
        if (auto written = write(contact); !written) return written;
    for (const auto& [book, group] : groups) {
        writer.BeginGroup(*group);
        for (const ContactPtr& member : book->Contents()->MembersOf(*group))
            if (auto written = write({book, member}); !written) return written;
        writer.EndGroup(*group);
    }
    return output.Write(writer.Take());
}

Result<std::string> VCardOfLink(AddressBooks& books, const TURLAddrBook& link) {
    const Contact contact = books.FindItemByURL(link.GetURL());
    if (!contact) return link.GetVCard();
    std::string card;
    StringOutput output(card);
    if (auto written = ExportVCards(output, {contact}); !written) return written.error();
    return card;
}

Status ExportCsv(OutputStream& output, const std::vector<Contact>& contacts) {
    Status written = output.Write("\xEF\xBB\xBF" + CsvTitleLine());
    for (std::size_t i = 0; written && i < contacts.size(); ++i)
        written = output.Write(CsvLineOf(*contacts[i].item));
    return written;
}

Result<std::size_t> ExportLdif(OutputStream& output, const std::vector<Contact>& contacts,
                               const std::vector<Group>& groups, const std::string& keyPassword) {
    std::size_t leftOut = 0;
    for (const Contact& contact : contacts) {
        auto loaded = WithPhoto(contact);
        if (!loaded) return loaded.error();
        if (Blob& blob = loaded->certificate; blob.Exists()) {
            const auto bytes = blob.pending ? *blob.pending : contact.book->GetCertificate(loaded->id);
            if (!bytes) return bytes.error();
            auto store = CertificateStore::Read(*bytes);
            if (store)
                store =
                    keyPassword.empty() ? CertificateStore{store->certificates} : store->WithoutReferences();
            blob.pending = store ? store->Write(store->keys.empty() ? "" : keyPassword) : "";
            leftOut += !blob.Exists();
        }
        if (auto written = output.Write(LdifRecord(*loaded)); !written) return written.error();
    }
    for (const auto& [book, group] : groups) {
        const auto contents = book->Contents();
        std::vector<const TAddressItem*> members;
        for (const ContactPtr& member : contents->MembersOf(*group)) members.push_back(member.get());
        if (auto written = output.Write(LdifRecord(*group, members)); !written) return written.error();
    }
    return leftOut;
}

}
