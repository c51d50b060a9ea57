/*
 * Compares restored files with what the present store already holds and takes out, or reports,
 * texts, paths and addresses that could carry data to somebody else. SettingGuards ties names of
 * archive entries to cleaners; a cleaner gets the path of a file, rewrites or deletes that file if
 * need be, and returns one readable line for each finding. FindOtherServers and FindUnknownTrust
 * change nothing and only return such lines. Whatever the store contains counts as known, so a
 * file has to be cleaned before its content is loaded there.
 */
#include "backup/RestoredTemplates.h"

#include <algorithm>
#include <functional>
#include <set>

#include "addrbook/AddressBooks.h"
#include "addrbook/Import.h"
#include "addrbook/formats/CertificateStore.h"
#include "backup/AccountData.h"
#include "backup/TextNames.h"
#include "cardfile/CardFile.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "store/accounts/AccountProperty.h"
#include "store/accounts/OldSettings.h"
#include "store/config/ConfigDB.h"
#include "store/config/QuickTemplates.h"
#include "store/folders/FolderProperty.h"
#include "store/folders/OldFolders.h"
#include "templates/parser/AutomaticLeaks.h"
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
    // Takes the place of every stored class. The cleaners need no behaviour, just the properties
    // and, in CleanConfiguration, the class id that tells forms from options.
    struct Bag final : TStoredDC {
        explicit Bag(std::uint32_t itsClassId) : classId(itsClassId) {}
        std::uint32_t ClassId() const override { return classId; }
        const std::uint32_t classId;
    };
    // Accepts every id, so an object whose class means nothing to the cleaners is still loaded as
    // a bag and gets examined.
    std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t classId) override {
        return std::make_unique<Bag>(classId);
    }
};

// Of accounts and folders.
constexpr std::uint32_t kTemplates[] = {AccountProperty::NewMessageTemplate.number,
                                        AccountProperty::ReplyTemplate.number,
                                        AccountProperty::ForwardTemplate.number,
                                        AccountProperty::ConfirmationTemplate.number,
                                        AccountProperty::SaveTemplate.number,
                                        AccountProperty::QuickReplyTemplate.number,
                                        AccountProperty::QuickReplySendTemplate.number,
                                        AccountProperty::Cookies.number,
                                        FolderProperty::NewMessageTemplate.number,
                                        FolderProperty::ReplyTemplate.number,
                                        FolderProperty::ForwardTemplate.number,
                                        FolderProperty::ConfirmationTemplate.number,
                                        FolderProperty::SaveTemplate.number};

// Of accounts and folders: where deleted messages go.
constexpr Property<std::string> kDeletionFolders[] = {
    AccountProperty::DeleteFolderPath, AccountProperty::AltDeleteFolderPath, FolderProperty::DeleteFolderPath,
    FolderProperty::AltDeleteFolderPath};

// Of accounts and folders: the addresses to which others answer.
constexpr Property<std::string> kSenderAddresses[] = {
    AccountProperty::FromAddress, AccountProperty::ReplyAddress, FolderProperty::FromAddress,
    FolderProperty::ReplyAddress};

// Returns what a stored text could give away.
std::vector<std::string> LeaksIn(std::uint32_t id, const std::string& text) {
    // A quick reply is sent without being shown.
    std::vector<std::string> leaks = id == AccountProperty::QuickReplySendTemplate.number
                                         ? templates::FindAutomaticLeaks(text)
                                         : templates::FindLeakingMacros(text);
    // %COOKIE reads the file that such a line names.
    if (id == AccountProperty::Cookies.number)
        for (const std::string_view line : SplitLines(text))
            if (const std::string_view cookie = Trim(line);
                cookie.size() > 1 && cookie[0] == '#' && cookie[1] != '#')
                leaks.emplace_back(cookie);
    // A cookie line is listed trimmed but with its '#': "  #notes.txt " adds "#notes.txt", while
    // "#" alone and "##x" add nothing. The callers compare whole strings, so such a file is known
    // only if the same line exists here.
    return leaks;
}

// The texts are read with GetText, because an archive may store one as another kind of value.
void Collect(const TDataContainer& bag, Macros& macros) {
    // Looks at every property, unlike CollectTemplates. That suits quick templates and archived
    // bags, where a macro has to be found under whatever id it is stored.
    for (const TDataContainer::Entry& entry : bag.Entries())
        for (std::string& leak : LeaksIn(entry.id, bag.GetText(entry.id))) macros.insert(std::move(leak));
}

// Other texts than templates may come from a message, a server or a partner.
void CollectTemplates(const TDataContainer& bag, Macros& macros) {
    // Used for the accounts and folders here, whose macros become the known ones. If all their
    // properties were read, a macro that a stranger's message had left in one of them would make
    // the same macro in an archive pass.
    for (const std::uint32_t id : kTemplates)
        for (std::string& leak : LeaksIn(id, bag.GetText(id))) macros.insert(std::move(leak));
}

// Builds the set against which archived templates are measured. It walks all accounts, folders and
// quick templates, so callers fetch it once for a file and not for each object.
Macros MacrosHere(MailStore& store) {
    Macros macros;
    std::vector<Ref<TUser>> users = store.Accounts().All();
    // A macro in the settings, folders or quick templates of the root counts as known just like
    // one of an account.
    users.emplace_back(&store.Root());
    for (const Ref<TUser>& user : users) {
        // An account that is skipped here adds nothing, so a macro that occurs in no other place
        // is treated as unknown and removed from the archive's file.
        if (!user->IsAvailable()) continue;
        CollectTemplates(user->GetSettings(), macros);
        for (const TMailFolder* folder : store.Folders(*user).All()) CollectTemplates(*folder, macros);
        for (const TQTemplate* each : store.QuickTemplates(*user).Templates()) Collect(*each, macros);
    }
    return macros;
}

// Removes the texts that give away what none here does, and notes what that is.
void RemoveUnknown(TDataContainer& bag, const Macros& known, Macros& unknown) {
    // The ids are gathered first and removed after the loop, because removing a property while the
    // entries are walked could invalidate them.
    std::vector<std::uint32_t> removed;
    for (const TDataContainer::Entry& entry : bag.Entries()) {
        const std::uint32_t id = entry.id;
        for (std::string& macro : LeaksIn(id, bag.GetText(id))) {
            if (known.contains(macro)) continue;
            unknown.insert(std::move(macro));
            // The leaks of one entry come one after another, so comparing with the last id is
            // enough to list each id once. An entry 7 with two unknown macros gives {7}, not {7,
            // 7}. The property goes as a whole, even if it also holds known macros.
            if (removed.empty() || removed.back() != id) removed.push_back(id);
        }
    }
    for (const std::uint32_t id : removed) bag.Remove(id);
}

// The set has already merged duplicates: a macro found in ten folders gives one line, and the
// lines come in sorted order.
std::vector<std::string> ToLines(const Macros& macros) {
    std::vector<std::string> lines;
    for (const std::string& macro : macros) lines.push_back(FormatText(NamedText::RestoredTemplate, macro));
    return lines;
}

// Returns whether a stored path may lead out of the data folder. It can hold macros of templates, so what
// ".." will mean is not known yet.
bool LeavesDataFolder(const MailStore& store, const std::string& path) {
    const fs::path& folder = store.Context().dataFolder;
    // An empty path counts as inside. The test for ".." is a plain search in the text and comes
    // before any expansion, so even "mail..old" is taken to lead out; being too strict only costs
    // a line and the setting.
    return !path.empty() &&
           (path.find("..") != path.npos || !LiesIn(folder, PathMacros(folder).Expand(path)));
}

// Returns a line if the attachments of an account's mail would go to, or come from, a folder that no account
// here uses for them.
std::vector<std::string> FindUnknownFolder(MailStore& store, const TDataContainer& settings) {
    // Only reports: CleanSettings removes the property afterwards, and CheckOldFile drops the
    // whole file. The stored texts are compared as they are, before macros are expanded, so the
    // same folder written in another way counts as unknown.
    const std::string folder = settings.Get(AccountProperty::AttachmentFolder);
    const auto usesIt = [&](const Ref<TUser>& account) {
        return account->Get(AccountProperty::AttachmentFolder) == folder;
    };
    if (!LeavesDataFolder(store, folder) || usesIt(Ref(&store.Root())) ||
        std::ranges::any_of(store.Accounts().All(), usesIt))
        return {};
    return {FormatText(NamedText::RestoredAttachmentFolder, folder)};
}

// Returns whether `uses` is true for the settings of an account or for a folder here.
bool IsUsedHere(MailStore& store, const std::function<bool(const TDataContainer&)>& uses) {
    // Gives `uses` the settings of each available account and of the root, then their folders, and
    // stops at the first match. It may walk the whole store, so the callers test their cheaper
    // conditions first.
    std::vector<Ref<TUser>> users = store.Accounts().All();
    users.emplace_back(&store.Root());
    return std::ranges::any_of(users, [&](const Ref<TUser>& user) {
        return user->IsAvailable() &&
               (uses(user->GetSettings()) ||
                std::ranges::any_of(store.Folders(*user).All(),
                                    [&](const auto* folder) { return uses(*folder); }));
    });
}

// Removes the folders for deleted messages that are on another account's server, unless some here are the
// same, and returns a line about each.
std::vector<std::string> RemoveUnknownDeletion(MailStore& store, TDataContainer& bag,
                                               const RestoredAccount& account) {
    std::vector<std::string> lines;
    for (const auto& property : kDeletionFolders) {
        const std::string path = bag.Get(property);
        const auto uses = [&](const TDataContainer& other) {
            // The role does not matter: a path that a folder here has as its alternative deletion
            // folder also lets an archived account keep it as its first one.
            return std::ranges::any_of(kDeletionFolders,
                                       [&](const auto& each) { return other.Get(each) == path; });
        };
        // Each property is judged by itself, so a path that is stored under two of them gives two
        // lines and is removed twice.
        if (!account.IsOnOtherServer(path) || IsUsedHere(store, uses)) continue;
        lines.push_back(FormatText(NamedText::RestoredDeletion, path));
        bag.Remove(property.number);
    }
    return lines;
}

// Keeps an account that is here from sending with an address that none here has, whose owner would get the
// answers, and returns a line about each.
std::vector<std::string> KeepAddresses(MailStore& store, TDataContainer& bag,
                                       const RestoredAccount& account) {
    const Ref<TUser> present = store.Accounts().FindUser(account.name);
    // Without an account of that name here there is no address to fall back on, and on a new
    // computer the archived addresses are taken as they are.
    if (!present || account.isNewComputer) return {};
    std::vector<std::string> lines;
    for (const auto& property : kSenderAddresses) {
        const std::string address(Trim(bag.Get(property)));
        // Case and blanks at the ends are ignored, and any of the sender properties of any account
        // or folder here will do. Otherwise a mere difference in spelling would be reported as a
        // foreign address.
        const auto uses = [&](const TDataContainer& other) {
            return std::ranges::any_of(kSenderAddresses, [&](const auto& each) {
                return EqualNoCase(Trim(other.Get(each)), address);
            });
        };
        if (address.empty() || IsUsedHere(store, uses)) continue;
        lines.push_back(FormatText(NamedText::RestoredSender, address));
        // The value is replaced and not removed: the bag gets what the present account has under
        // the same property.
        bag.Set(property, present->Get(property));
    }
    return lines;
}

// Cleans a file of many objects, a folder tree or quick templates. `unknown` is shared by all
// objects, so a macro that occurs in several of them is reported once, whereas deletion folders
// and addresses are reported for each object.
std::vector<std::string> CleanObjects(MailStore& store, const fs::path& file,
                                      const RestoredAccount& account) {
    const Macros known = MacrosHere(store);
    Macros unknown;
    std::vector<std::string> lines;
    BagStorage storage(store.Context().files, file);
    Status done = storage.Load();
    for (TStoredDC* object : storage.Objects()) {
        RemoveUnknown(*object, known, unknown);
        std::ranges::move(RemoveUnknownDeletion(store, *object, account), std::back_inserter(lines));
        std::ranges::move(KeepAddresses(store, *object, account), std::back_inserter(lines));
    }
    std::ranges::move(ToLines(unknown), std::back_inserter(lines));
    // Every change above adds a line, so no lines means that nothing was changed and the file can
    // stay untouched. A new cleaning step must add a line too, or its change would not be written.
    if (done && !lines.empty()) done = storage.WriteChanged();
    // Reached after a failed load as well as a failed write. The file is deleted in both cases,
    // because it would otherwise be restored with the content that was to be taken out.
    if (std::error_code ignored; !done) fs::remove(file, ignored);
    return lines;
}

// Works like CleanObjects, but on the single bag of an account's settings, which is parsed and
// written back as a whole.
std::vector<std::string> CleanSettings(MailStore& store, const fs::path& file,
                                       const RestoredAccount& account) {
    StoredFiles& files = store.Context().files;
    TDataContainer settings;
    Macros unknown;
    // Settings that cannot be read are refused later.
    if (!ParseSettings(files.Read(file).ValueOr({}), settings)) return {};
    std::vector<std::string> lines = FindUnknownFolder(store, settings);
    // This test relies on `lines` holding nothing but the result of FindUnknownFolder so far. If
    // another step came first, its lines would make the attachment folder disappear without a
    // reason.
    if (!lines.empty()) settings.Remove(AccountProperty::AttachmentFolder.number);
    RemoveUnknown(settings, MacrosHere(store), unknown);
    std::ranges::move(ToLines(unknown), std::back_inserter(lines));
    std::ranges::move(RemoveUnknownDeletion(store, settings, account), std::back_inserter(lines));
    std::ranges::move(KeepAddresses(store, settings, account), std::back_inserter(lines));
    if (lines.empty()) return {};
    // If the cleaned settings cannot be stored, the file still has the uncleaned ones and is
    // deleted.
    if (std::error_code ignored; !files.Replace(file, settings.ToBytes(), platform::Previous::Drop))
        fs::remove(file, ignored);
    return lines;
}

// Takes away the trust of submission forms, which lets them read files and variables, and keeps the automatic
// backup, which holds all mail, in the data folder, unless the same is set up here.
std::vector<std::string> CleanConfiguration(MailStore& store, const TConfigDB& config, const fs::path& file) {
    using cardfile::LinkProperty::Trusted;
    constexpr Property<std::string> kBackups[] = {TMiscOptions::kBackupFile, TMiscOptions::kPreviousBackup};
    // Forms are recognised by their text, not by their name. One whose text differs in the archive
    // loses its trust even if a form here has the same name. The backup paths share one set, so a
    // path set here under either property is accepted for both.
    std::set<std::string> trusted, backups;
    for (const TCardFileLink* form : config.All<TCardFileLink>())
        if (form->Get(Trusted)) trusted.insert(form->Get(cardfile::LinkProperty::Text));
    for (const TMiscOptions* options : config.All<TMiscOptions>())
        for (const auto& backup : kBackups) backups.insert(options->Get(backup));
    std::vector<std::string> lines;
    BagStorage storage(store.Context().files, file);
    Status done = storage.Load();
    for (TStoredDC* object : storage.Objects()) {
        if (object->ClassId() == TCardFileLink::kClassId && object->Get(Trusted) &&
            !trusted.contains(object->Get(cardfile::LinkProperty::Text))) {
            lines.push_back(FormatText(NamedText::RestoredForm, object->Get(TCardFileLink::kName)));
            // Only the mark is removed; the form itself is restored. The line names the form,
            // although its text decided.
            object->Remove(Trusted.number);
        }
        if (object->ClassId() != TMiscOptions::kClassId) continue;
        for (const auto& backup : kBackups) {
            const std::string path = object->Get(backup);
            // A path inside the data folder is kept without a comparison. One that leads out stays
            // only if exactly the same text is set here.
            if (!LeavesDataFolder(store, path) || backups.contains(path)) continue;
            lines.push_back(FormatText(NamedText::RestoredBackup, path));
            object->Remove(backup.number);
        }
    }
    if (done && !lines.empty()) done = storage.WriteChanged();
    if (std::error_code ignored; !done) fs::remove(file, ignored);
    return lines;
}

// The formats of older versions are never written, so such a file is left out as a whole.
std::vector<std::string> CheckOldFile(MailStore& store, const fs::path& file, const RestoredAccount& account,
                                      std::vector<TDataContainer> content) {
    // `content` is a copy made for this check. What the helpers remove from the bags is never
    // written; only the lines they return matter, and a single one is enough to drop the file.
    Macros found;
    std::vector<std::string> lines;
    for (TDataContainer& bag : content) {
        Collect(bag, found);
        std::ranges::move(RemoveUnknownDeletion(store, bag, account), std::back_inserter(lines));
        std::ranges::move(KeepAddresses(store, bag, account), std::back_inserter(lines));
        std::ranges::move(FindUnknownFolder(store, bag), std::back_inserter(lines));
    }
    // Collect does not filter, so the known macros are taken out afterwards. What remains is what
    // RemoveUnknown would have noted.
    for (const std::string& macro : MacrosHere(store)) found.erase(macro);
    std::ranges::move(ToLines(found), std::back_inserter(lines));
    if (std::error_code ignored; !lines.empty()) fs::remove(file, ignored);
    return lines;
}

}

// The guards keep references to `store` and `config`, so both must outlive the returned list.
// Nothing is read before a guard is called, so each call compares with the store as it is at that
// time.
std::vector<RestoreGuard> SettingGuards(MailStore& store, const TConfigDB& config) {
    const auto guard = [&store](std::string_view entry, auto clean) {
        return RestoreGuard{entry, [&store, clean](const fs::path& file, const RestoredAccount& account) {
                                return clean(store, file, account);
                            }};
    };
    // A file that cannot be read gives empty bytes. The guards copy this function object, since
    // they are called after SettingGuards has returned.
    const auto read = [](const MailStore& mail, const fs::path& file) {
        return mail.Context().files.Read(file).ValueOr({});
    };
    return {
        guard(AccountSettings.plain, CleanSettings),
        guard(AccountFolders.plain, CleanObjects),
        guard(AccountQuickTemplates.plain, CleanObjects),
        guard(Config.plain, [&config](MailStore& mail, const fs::path& file,
                                      const auto&) { return CleanConfiguration(mail, config, file); }),
        guard(kOldSettingsFile,
              [read](MailStore& mail, const fs::path& file, const RestoredAccount& account) {
                  return CheckOldFile(mail, file, account, {ReadOldSettings(read(mail, file))});
              }),
        guard(kOldTreeFile, [read](MailStore& mail, const fs::path& file, const RestoredAccount& account) {
            std::vector<TDataContainer> folders;
            for (OldFolder& folder : ReadOldFolders(read(mail, file)).value_or(std::vector<OldFolder>()))
                folders.push_back(std::move(folder.properties));
            return CheckOldFile(mail, file, account, std::move(folders));
        })};
}

// Returns at most one line, for settings that would point an account here to other servers or
// another login. Entries that hold no settings, settings that cannot be parsed, and accounts that
// are not here give none.
std::vector<std::string> FindOtherServers(MailStore& store, const std::string& account,
                                          std::string_view entry, std::string_view bytes) {
    using namespace AccountProperty;
    const Ref<TUser> present = store.Accounts().FindUser(account);
    TDataContainer settings;
    if (entry == kOldSettingsFile)
        settings = ReadOldSettings(bytes);
    else if (entry != AccountSettings.plain || !ParseSettings(bytes, settings))
        return {};
    // An account here with neither a mail server nor an SMTP host has nothing that could be
    // replaced, so nothing is reported.
    if (!present || (present->Get(MailServer).empty() && present->Get(SmtpHost).empty())) return {};
    const crypto::SecretBox& box = store.Context().secrets;
    if (!HaveSameServers(present->GetSettings(), settings, box)) {
        std::vector<std::string> servers{settings.Get(MailServer), settings.Get(SmtpHost)};
        // Drops a missing server, so that Join does not leave a stray comma beside the other one.
        std::erase(servers, "");
        return {FormatText(NamedText::RestoredServers, account, Join(servers, ", "))};
    }
    // Reached only if the servers are the same. A login is therefore never reported along with a
    // change of servers.
    const std::string login = FindOtherLogin(present->GetSettings(), settings, box);
    if (login.empty()) return {};
    return {FormatText(NamedText::RestoredLogin, account, login)};
}

// Reports macros in templates of contacts and groups, and root certificates, that the books here
// do not have. Each entry is imported into a temporary book, so `books` stays unchanged. The first
// entry that cannot be read or imported ends the search with its error, and the lines found so far
// are lost.
Result<std::vector<std::string>> FindUnknownTrust(const Archive& archive, const Node& section,
                                                  addrbook::AddressBooks& books,
                                                  const StoreContext& context) {
    using namespace addrbook;
    const bool hasAuthorities = section.Number(Key::BookKind) == int(BookKind::RootCertificates);
    Macros knownMacros;
    std::set<std::string> knownAuthorities; // DER
    // Passes the certificates of a book's contacts to `use`.
    const auto forEachCertificate = [](TAddressBook& book, const auto& use) {
        // Kept in a variable, because a temporary could be gone while its contacts are still being
        // walked.
        const auto contents = book.Contents();
        for (const ContactPtr& contact : contents->Contacts())
            if (const auto store = CertificateStore::Read(book.GetCertificate(contact->id).ValueOr({})))
                for (std::size_t i = 0; i < store->certificates.size(); ++i) use(*store, i);
    };
    const auto collect = [](const TAddressBook& book, Macros& macros) {
        const auto contents = book.Contents();
        const auto add = [&](const auto& entry) {
            // A template counts only while the contact or group uses it. One that is stored but
            // not in use neither makes a macro known nor gets reported.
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
        // Only books of root certificates count. The same certificate in an ordinary book here
        // does not make it a known authority.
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
        // Starts empty for each entry, so a macro that occurs in two entries of the section gives
        // two lines.
        Macros macros;
        collect(archived, macros);
        for (const std::string& macro : knownMacros) macros.erase(macro);
        std::ranges::move(ToLines(macros), std::back_inserter(lines));
        if (hasAuthorities)
            forEachCertificate(archived, [&](const CertificateStore& store, std::size_t index) {
                // The whole certificate is compared, not its subject. A renewed certificate of an
                // authority that is known here is therefore reported, though its line shows the
                // same subject.
                if (!knownAuthorities.contains(store.certificates[index]))
                    lines.push_back(FormatText(NamedText::RestoredAuthority, store.Summarize(index).subject));
            });
    }
    return lines;
}

}
