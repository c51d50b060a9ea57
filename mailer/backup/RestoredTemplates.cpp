#include "backup/RestoredTemplates.h"

#include <algorithm>
#include <set>

#include "addrbook/AddressBooks.h"
#include "addrbook/Import.h"
#include "addrbook/formats/CertificateStore.h"
#include "backup/AccountData.h"
#include "backup/OldFolders.h"
#include "backup/TextNames.h"
#include "core/Texts.h"
#include "store/accounts/OldSettings.h"
#include "store/config/QuickTemplates.h"
#include "templates/parser/TemplateTree.h"

namespace mailer::backup {
namespace {

namespace fs = std::filesystem;
using namespace DataFiles;
using Macros = std::set<std::string>;

// The objects of a folder tree or of the quick templates, as plain property bags.
class BagStorage final : public TDCStorageAbstract {
public:
    using TDCStorageAbstract::TDCStorageAbstract;

private:
    struct Bag final : TStoredDC {
        explicit Bag(std::uint32_t itsClassId) : classId(itsClassId) {}
        std::uint32_t ClassId() const override { return classId; }
        const std::uint32_t classId;
    };
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override {
        return std::make_unique<Bag>(classId);
    }
};

void Collect(const TDataContainer& bag, Macros& macros) {
    for (const auto& [id, value] : bag.Entries())
        if (const auto* text = std::get_if<std::string>(&value))
            for (std::string& macro : templates::FindLeakingMacros(*text)) macros.insert(std::move(macro));
}

Macros MacrosHere(MailStore& store) {
    Macros macros;
    std::vector<Ref<TUser>> users = store.Accounts().All();
    users.emplace_back(&store.Root());
    for (const Ref<TUser>& user : users) {
        if (!user->IsAvailable()) continue;
        Collect(user->GetSettings(), macros);
        for (const TMailFolder* folder : store.Folders(*user).All()) Collect(*folder, macros);
        for (const TQTemplate* each : store.QuickTemplates(*user).Templates()) Collect(*each, macros);
    }
    return macros;
}

// Removes the texts with macros that are unknown here, and notes the macros.
void RemoveUnknown(TDataContainer& bag, const Macros& known, Macros& unknown) {
    std::vector<std::uint32_t> removed;
    for (const auto& [id, value] : bag.Entries()) {
        const auto* text = std::get_if<std::string>(&value);
        if (!text) continue;
        for (std::string& macro : templates::FindLeakingMacros(*text)) {
            if (known.contains(macro)) continue;
            unknown.insert(std::move(macro));
            if (removed.empty() || removed.back() != id) removed.push_back(id);
        }
    }
    for (const std::uint32_t id : removed) bag.Remove(id);
}

std::vector<std::string> ToLines(const Macros& macros) {
    std::vector<std::string> lines;
    for (const std::string& macro : macros) lines.push_back(FormatText(NamedText::RestoredTemplate, macro));
    return lines;
}

std::vector<std::string> CleanObjects(MailStore& store, const fs::path& file) {
    const Macros known = MacrosHere(store);
    Macros unknown;
    BagStorage storage(store.Context().files, file);
    Status done = storage.Load();
    for (TStoredDC* object : storage.Objects()) RemoveUnknown(*object, known, unknown);
    if (done && !unknown.empty()) done = storage.WriteChanged();
    if (std::error_code ignored; !done) fs::remove(file, ignored);
    return ToLines(unknown);
}

std::vector<std::string> CleanSettings(MailStore& store, const fs::path& file) {
    StoredFiles& files = store.Context().files;
    TDataContainer settings;
    Macros unknown;
    // Settings that cannot be read are refused later.
    if (!ParseSettings(files.Read(file).ValueOr({}), settings)) return {};
    RemoveUnknown(settings, MacrosHere(store), unknown);
    if (unknown.empty()) return {};
    if (std::error_code ignored; !files.Replace(file, settings.ToBytes(), platform::Previous::Drop))
        fs::remove(file, ignored);
    return ToLines(unknown);
}

// The formats of older versions are never written, so such a file is left out as a whole.
std::vector<std::string> CheckOldFile(MailStore& store, const fs::path& file,
                                      const std::function<void(std::string_view, Macros&)>& collect) {
    Macros found;
    collect(store.Context().files.Read(file).ValueOr({}), found);
    for (const std::string& macro : MacrosHere(store)) found.erase(macro);
    if (std::error_code ignored; !found.empty()) fs::remove(file, ignored);
    return ToLines(found);
}

}

std::vector<RestoreGuard> TemplateGuards(MailStore& store) {
    const auto guard = [&store](std::string_view entry, auto clean) {
        return RestoreGuard{entry, [&store, clean](const fs::path& file) { return clean(store, file); }};
    };
    return {guard(AccountSettings.plain, CleanSettings), guard(AccountFolders.plain, CleanObjects),
            guard(AccountQuickTemplates.plain, CleanObjects),
            guard(kOldSettingsFile,
                  [](MailStore& mail, const fs::path& file) {
                      return CheckOldFile(mail, file, [](std::string_view bytes, Macros& found) {
                          Collect(ReadOldSettings(bytes), found);
                      });
                  }),
            guard(kOldTreeFile, [](MailStore& mail, const fs::path& file) {
                return CheckOldFile(mail, file, [](std::string_view bytes, Macros& found) {
                    for (const OldFolder& folder : ReadOldFolders(bytes).value_or(std::vector<OldFolder>()))
                        Collect(folder.properties, found);
                });
            })};
}

Result<std::vector<std::string>> FindUnknownTrust(const Archive& archive, const Node& section,
                                                  addrbook::AddressBooks& books,
                                                  const StoreContext& context) {
    using namespace addrbook;
    const bool hasAuthorities = section.Number(Key::BookKind) == int(BookKind::RootCertificates);
    Macros knownMacros;
    std::set<std::string> knownAuthorities; // DER
    // Passes the certificates of a book's contacts to `use`.
    const auto forEachCertificate = [](TAddressBook& book, const auto& use) {
        const auto contents = book.Contents();
        for (const ContactPtr& contact : contents->Contacts())
            if (const auto store = CertificateStore::Read(book.GetCertificate(contact->id).ValueOr({})))
                for (std::size_t i = 0; i < store->certificates.size(); ++i) use(*store, i);
    };
    const auto collect = [](const TAddressBook& book, Macros& macros) {
        const auto contents = book.Contents();
        const auto add = [&](const auto& entry) {
            for (const TemplateKind kind : {TemplateKind::New, TemplateKind::Reply, TemplateKind::Forward})
                if (entry.UsesTemplate(kind))
                    for (std::string& macro : templates::FindLeakingMacros(entry.GetTemplate(kind)))
                        macros.insert(std::move(macro));
        };
        for (const ContactPtr& contact : contents->Contacts()) add(*contact);
        for (const GroupPtr& group : contents->Groups()) add(*group);
    };
    for (const BookPtr& book : books.Books()) {
        collect(*book, knownMacros);
        if (hasAuthorities && book->Contents()->properties.kind == BookKind::RootCertificates)
            forEachCertificate(*book, [&](const CertificateStore& store, std::size_t index) {
                knownAuthorities.insert(store.certificates[index]);
            });
    }
    std::vector<std::string> lines;
    for (const Node& entry : archive.Children(section).nodes) {
        const auto text = archive.Read(entry);
        if (!text) return text.error();
        TBookControl properties;
        if (hasAuthorities) properties.kind = BookKind::RootCertificates;
        TAddressBook archived(context.files, {}, context.clock, properties);
        StringInput input(*text);
        const ImportOptions options{.password = archive.Password(), .isRestore = true};
        if (const auto read = ImportLdif(input, archived, options); !read) return read.error();
        Macros macros;
        collect(archived, macros);
        for (const std::string& macro : knownMacros) macros.erase(macro);
        std::ranges::move(ToLines(macros), std::back_inserter(lines));
        if (hasAuthorities)
            forEachCertificate(archived, [&](const CertificateStore& store, std::size_t index) {
                if (!knownAuthorities.contains(store.certificates[index]))
                    lines.push_back(FormatText(NamedText::RestoredAuthority, store.Summarize(index).subject));
            });
    }
    return lines;
}

}
