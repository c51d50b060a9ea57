/*
 * Finds, stores and checks S/MIME certificates. An account's own ones are in a file that may need
 * a passphrase; Open reads it for ReadOwn and ChangeOwn, and the passphrase is wiped after use.
 * Those of others and of authorities are attached to contacts in the address books, where the kind
 * of book tells roots from intermediates. A text file for each account names its default signers,
 * and signersMutex_ guards it. Check brings these sources together: it collects intermediates and
 * roots and has the chain verified against them.
 */
#include "smime/CertificateSources.h"

#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "addrbook/formats/Fields.h"
#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "crypto/tokens/Keys.h"
#include "secure/Signature.h"
#include "smime/TextNames.h"
#include "store/config/Settings.h"

namespace mailer::smime {

namespace {

using addrbook::BookKind;
using addrbook::BookPtr;
using Certificates = std::vector<std::string>;

// Each further line is a fingerprint, a space and an address.
constexpr std::string_view kSignersHeader = "Default signers\n";

// Keeps the order and skips what is already there: A with B and A appended gives A, B.
void Append(Certificates& list, const Certificates& more) {
    for (const std::string& each : more)
        if (!std::ranges::count(list, each)) list.push_back(each);
}

// A contact whose store cannot be read counts as one without certificates.
Certificates CertificatesOf(addrbook::TAddressBook& book, const addrbook::TAddressItem& contact) {
    if (!contact.HasCertificate()) return {};
    const std::optional<CertificateStore> store =
        CertificateStore::Read(book.GetCertificate(contact.id).ValueOr({}));
    return store ? store->certificates : Certificates();
}

Error Unwritable() { return Error(GetLng(NamedText::SmCannotStore)); }

// The check on the header lets ReadOrRecover tell a proper file from a damaged one, so whatever is
// written must begin with it.
Result<std::string> ReadSigners(const TUser& account) {
    return account.Context().files.ReadOrRecover(
        account.GetFile(DataFiles::AccountAssociations),
        [](std::string_view bytes) { return bytes.starts_with(kSignersHeader); });
}

// Makes a new contact from the name and addresses in the certificate. The certificate is attached
// before the contact is added, so a failure leaves no contact without it.
Status AddEntry(addrbook::TAddressBook& book, const std::string& certificate) {
    const CertificateFacts facts = FactsOf(certificate);
    addrbook::TAddressItem contact;
    contact.SetFullName(facts.name);
    for (const std::string& address : facts.addresses) contact.AddAddress(WholeOnOneLine(address));
    if (!addrbook::AttachCertificate(contact, {}, certificate)) return Unwritable();
    const Result<addrbook::ContactPtr> added = book.AddItem(std::move(contact));
    return added ? Status() : added.error();
}

}

// ---- Own certificates

Result<CertificateStore> CertificateSources::Open(const TUser& account, bool mayAsk, std::stop_token stop,
                                                  std::string& passphrase) {
    const std::filesystem::path file = account.GetFile(DataFiles::AccountCertificates);
    const Result<std::string> bytes = account.Context().files.Read(file);
    if (!bytes && bytes.error().kind != ErrorKind::NotFound) return bytes.error();
    // A missing or empty file means that the account has no certificates yet and is not an error.
    // ChangeOwn leaves an empty file when the last one is removed.
    if (!bytes || bytes->empty()) return CertificateStore();
    // The first attempt uses the remembered passphrase or an empty one, so a question comes only
    // if that fails.
    passphrase = passphrases_.Find(file).value_or("");
    Result<CertificateStore> store = ReadCertificateFile(*bytes, passphrase);
    // Asks until the file opens, the user cancels or another error occurs. Without mayAsk, the
    // caller gets the WrongKey error.
    while (!store && store.error().kind == ErrorKind::WrongKey && mayAsk) {
        std::optional<std::string> given =
            context_.prompts.AskPassphrase(FormatText(NamedText::SmAskPassphrase, account.GetName()), stop);
        if (!given) return Error(ErrorKind::Cancelled, {});
        // After the swap, `given` holds the previous attempt, which is wiped. No second copy of
        // the passphrase stays behind.
        passphrase.swap(*given);
        Wipe(*given);
        store = ReadCertificateFile(*bytes, passphrase);
        // Only a passphrase that has just opened the file is remembered.
        if (store && context_.settings.Get<"S/MIME/Cache Passphrase">())
            passphrases_.Put(file, passphrase, context_.settings.Get<"S/MIME/Cache Minutes">());
    }
    if (!store && store.error().kind == ErrorKind::Invalid)
        return Error(ErrorKind::Damaged, FormatText(NamedText::SmOwnDamaged, file.string()));
    return store;
}

// For callers that need the certificates but not the passphrase, which Open hands out and its
// caller must wipe.
Result<CertificateStore> CertificateSources::ReadOwn(const TUser& account, bool mayAsk,
                                                     std::stop_token stop) {
    std::string passphrase;
    Result<CertificateStore> store = Open(account, mayAsk, std::move(stop), passphrase);
    Wipe(passphrase);
    return store;
}

// Reads the store, lets `change` edit it in memory and replaces the whole file. May ask for the
// passphrase, and changes nothing if the file cannot be opened.
Status CertificateSources::ChangeOwn(const TUser& account,
                                     const std::function<void(CertificateStore&)>& change) {
    const std::filesystem::path file = account.GetFile(DataFiles::AccountCertificates);
    std::string passphrase;
    Result<CertificateStore> store = Open(account, true, {}, passphrase);
    if (!store) return store.error();
    change(*store);
    // The passphrase may be that of an earlier file.
    if (CertificateStore::Read(account.Context().files.Read(file).ValueOr({}))) Wipe(passphrase);
    // Empty bytes are right only for a store without certificates. Otherwise Write has failed, and
    // the old file is kept instead of being replaced by nothing.
    std::string bytes = store->certificates.empty() ? "" : store->Write(passphrase);
    const Status status = bytes.empty() && !store->certificates.empty()
                              ? Unwritable()
                              : account.Context().files.Replace(file, bytes);
    Wipe(passphrase);
    Wipe(bytes);
    return status;
}

// The given account comes first, and without the test for access; it is not repeated among the
// others. From A, B and an inaccessible C, starting with B, the result is B, A.
std::vector<Ref<const TUser>> CertificateSources::AccountsFrom(const TUser* account) const {
    std::vector<Ref<const TUser>> all;
    if (account && !account->IsRoot()) all.emplace_back(account);
    for (const Ref<TUser>& each : accounts_.All())
        if (each.get() != account && each->IsAccessible()) all.emplace_back(each);
    return all;
}

// Never asks. An account whose file needs a passphrase that is not remembered counts as having no
// keys, so false does not prove that the key is missing.
bool CertificateSources::HasPrivateKey(const std::string& certificate) {
    return std::ranges::any_of(AccountsFrom(nullptr), [&](const Ref<const TUser>& account) {
        return FindKey(ReadOwn(*account, false).ValueOr({}), certificate) != nullptr;
    });
}

// Returns the key entry only if it refers to a token. The result is empty both for a key kept in
// the file itself and for no key at all.
std::string CertificateSources::FindReference(const std::string& certificate) {
    for (const Ref<const TUser>& account : AccountsFrom(nullptr)) {
        const CertificateStore own = ReadOwn(*account, false).ValueOr({});
        const std::string* key = FindKey(own, certificate);
        if (key && tokens::KeyReference::Read(*key)) return *key;
    }
    return {};
}

std::string CertificateSources::GetDefaultSigner(const TUser& account, const std::string& address) {
    const std::lock_guard lock(signersMutex_);
    const std::string lines = ReadSigners(account).ValueOr({});
    std::string found;
    for (std::string_view line : SplitLines(lines))
        if (const std::string_view fingerprint = CutToken(line, ' '); IsSameAddress(line, address))
            found = fingerprint;
    return found;
}

Status CertificateSources::SetDefaultSigner(const TUser& account, const std::string& address,
                                            const std::string& fingerprint) {
    // Held over reading and replacing, so that two calls at once cannot lose a line.
    const std::lock_guard lock(signersMutex_);
    const Result<std::string> lines = ReadSigners(account);
    // Writing after a failed reading would drop the signers of all other addresses.
    if (!lines) return lines.error();
    return account.Context().files.Replace(
        account.GetFile(DataFiles::AccountAssociations),
        (lines->empty() ? std::string(kSignersHeader) : *lines) + fingerprint + " " + address + "\n");
}

// Does not read the old file, so it also works when that cannot be read.
Status CertificateSources::ResetSigners(const TUser& account) {
    const std::lock_guard lock(signersMutex_);
    return account.Context().files.Replace(account.GetFile(DataFiles::AccountAssociations), kSignersHeader);
}

// ---- Those of others

Certificates CertificateSources::FindCertificatesByAddress(const std::string& address, const TUser* account) {
    Certificates found = account ? ReadOwn(*account, false).ValueOr({}).certificates : Certificates();
    const std::string listed = "\r" + AddressKey(address) + "\r";
    for (const BookPtr& book : context_.books.Books()) {
        const auto contents = book->Contents();
        if (contents->properties.IsDeletedItems()) continue;
        for (const addrbook::ContactPtr& contact : contents->Contacts())
            if (contact->Text(addrbook::Field::CertificateEmails).find(listed) != std::string::npos)
                Append(found, CertificatesOf(*book, *contact));
    }
    // A contact may hold certificates for several addresses, and the account's own were added
    // without a test. Each must therefore name the address itself.
    std::erase_if(found, [&](const std::string& each) {
        return !secure::HasAddress(FactsOf(each).addresses, address);
    });
    return found;
}

// The serial only narrows the search, as "12" is also found in "3125"; the comparison of the whole
// certificate decides.
bool CertificateSources::IsKnown(const std::string& certificate) {
    const std::string serial = FactsOf(certificate).serial;
    for (const BookPtr& book : context_.books.Books()) {
        const auto contents = book->Contents();
        if (contents->properties.IsDeletedItems()) continue;
        for (const addrbook::ContactPtr& contact : contents->Contacts())
            if (contact->Text(addrbook::Field::CertificateSerials).find(serial) != std::string::npos &&
                std::ranges::count(CertificatesOf(*book, *contact), certificate))
                return true;
    }
    return false;
}

Status CertificateSources::AddToContact(const addrbook::Contact& contact, const std::string& certificate) {
    // Fetches the contact again, since the given one may be out of date or deleted by now. The
    // certificate goes onto a copy, and Update gets both states.
    const addrbook::ContactPtr before = contact.book->Contents()->FindItem(contact->id);
    if (!before) return Unwritable();
    const Result<std::string> store = contact.book->GetCertificate(before->id);
    if (!store) return store.error();
    addrbook::TAddressItem after = *before;
    if (!addrbook::AttachCertificate(after, *store, certificate)) return Unwritable();
    const auto updated = contact.book->Update(*before, after);
    return updated ? Status() : updated.error();
}

Result<std::string> CertificateSources::AddToAddressBook(const std::string& certificate,
                                                         const TUser* account) {
    const CertificateFacts facts = FactsOf(certificate);
    if (IsKnown(certificate)) return FormatText(NamedText::SmAlreadyKnown, facts.Owner());
    addrbook::Contact contact;
    // The first address that leads to a contact decides which one receives the certificate.
    for (const std::string& address : facts.addresses)
        if (!contact) contact = context_.books.FindItemByAddress(address, account);

    Result<BookPtr> book = contact ? contact.book : context_.books.ResolveAddressBook(account);
    // An authority without addresses is no correspondent and goes to the intermediates. It does
    // not become a root this way; that takes AddTrustedRoot.
    if (facts.isAuthority && facts.addresses.empty())
        book = AddToAuthorities(BookKind::IntermediateCertificates, certificate);
    else if (const Status added =
                 contact ? AddToContact(contact, certificate) : AddEntry(**book, certificate);
             !added)
        return added.error();
    if (!book) return book.error();
    return FormatText(NamedText::SmAddedToBook, facts.Owner(), (*book)->Name());
}

// ---- Trust

Certificates CertificateSources::CertificatesIn(BookKind kind) {
    Certificates found;
    for (const BookPtr& book : context_.books.Books())
        if (const auto contents = book->Contents(); contents->properties.kind == kind)
            for (const addrbook::ContactPtr& contact : contents->Contacts())
                Append(found, CertificatesOf(*book, *contact));
    return found;
}

// Uses the first book of the kind and creates one if there is none.
Result<BookPtr> CertificateSources::AddToAuthorities(BookKind kind, const std::string& certificate) {
    const std::vector<BookPtr> books = context_.books.Books();
    const auto existing =
        std::ranges::find(books, kind, [](const BookPtr& each) { return each->Contents()->properties.kind; });
    addrbook::TBookControl properties;
    properties.name =
        GetLng(kind == BookKind::RootCertificates ? NamedText::SmRootBook : NamedText::SmIntermediateBook);
    properties.kind = kind;
    const Result<BookPtr> book = existing == books.end() ? context_.books.CreateBook(properties) : *existing;
    // A certificate in any book of this kind is not added twice, and the call still succeeds.
    if (!book || std::ranges::count(CertificatesIn(kind), certificate)) return book;
    const Status added = AddEntry(**book, certificate);
    return added ? book : added.error();
}

Certificates CertificateSources::RootAuthorities() { return CertificatesIn(BookKind::RootCertificates); }

Certificates CertificateSources::Roots() {
    Certificates roots = RootAuthorities();
    const std::vector<Ref<const TUser>> accounts = AccountsFrom(nullptr);
    // A restored backup may contain a certificate in another person's name, so that forged mail looks signed.
    const auto isOwn = [&](const std::string& address) {
        return std::ranges::any_of(accounts, [&](const Ref<const TUser>& account) {
            return IsSameAddress(account->Get(AccountProperty::FromAddress), address);
        });
    };
    for (const Ref<const TUser>& account : accounts) {
        const CertificateStore own = ReadOwn(*account, false).ValueOr({});
        for (const std::string& each : own.certificates)
            if (const CertificateFacts facts = FactsOf(each);
                facts.isSelfIssued && !facts.isAuthority && FindKey(own, each) && !facts.addresses.empty() &&
                std::ranges::all_of(facts.addresses, isOwn))
                roots.push_back(each);
    }
    return roots;
}

// The accounts' own certificates are included without selection: they only offer links for a
// chain, while its end must come from Roots.
Certificates CertificateSources::Intermediates() {
    Certificates found = CertificatesIn(BookKind::IntermediateCertificates);
    for (const Ref<const TUser>& account : AccountsFrom(nullptr))
        Append(found, ReadOwn(*account, false).ValueOr({}).certificates);
    return found;
}

Status CertificateSources::AddTrustedRoot(const std::string& certificate) {
    const Result<BookPtr> book = AddToAuthorities(BookKind::RootCertificates, certificate);
    return book ? Status() : book.error();
}

// What a message carries is added to the intermediates and never to the roots, so it can complete
// a chain but not vouch for itself. Without a time, the present one counts.
Trust CertificateSources::Check(const std::string& certificate, const Certificates& carried, Purpose purpose,
                                std::optional<std::chrono::sys_seconds> time) {
    Certificates intermediates = Intermediates();
    Append(intermediates, carried);
    return VerifyCertificateChain(certificate, intermediates, Roots(), purpose,
                                  time.value_or(context_.clock.NowSeconds()));
}

}
