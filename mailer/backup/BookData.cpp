#include "backup/BookData.h"

#include <algorithm>

#include "addrbook/Export.h"
#include "backup/archive/CipherStream.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "crypto/MasterKey.h"

namespace mailer::backup {
namespace {

using namespace addrbook;
namespace fs = std::filesystem;

// Records are not enciphered, so a password in one is a cipher stream of its own, in Base64 after this mark.
constexpr std::string_view kCipherMark =
    "\x01"
    "cipher:";

// Precedes a sealed password, so that nobody who changes the archive can have it sent elsewhere.
std::string ServerOf(const DirectorySettings& directory) {
    return directory.host + ":" + std::to_string(directory.port) + ":" +
           std::to_string(int(directory.security)) + "\n";
}

std::string Protect(const DirectorySettings& directory, const crypto::SecretBox& box,
                    const std::string& password) {
    const std::string& secret = directory.password;
    if (secret.empty()) return {};
    if (password.empty()) return box.Seal(ServerOf(directory) + secret);
    std::string bytes;
    StringOutput output(bytes);
    const auto cipher = MakeCipherWriter(output, password);
    return cipher->Write(secret) && cipher->Finish() ? std::string(kCipherMark) + crypto::Base64(bytes) : "";
}

std::string Unprotect(const std::string& text, const DirectorySettings& directory, const OpenSecret& open,
                      const std::string& password) {
    if (crypto::SecretBox::IsSealed(text)) {
        const std::string opened = open(text).ValueOr({}), server = ServerOf(directory);
        return opened.starts_with(server) ? opened.substr(server.size()) : "";
    }
    if (!text.starts_with(kCipherMark)) return text;
    const std::string bytes = crypto::BytesOfBase64(text.substr(kCipherMark.size())).value_or("");
    StringInput input(bytes);
    return ReadAll(*MakeCipherReader(input, password)).ValueOr({});
}

std::string PlainPathOf(const TAddressBook& book) {
    return book.FileName().replace_extension(".ABD").string();
}

fs::path ArchivedFileName(const Record& record) {
    return fs::path(CleanFileName(record.Text(Key::BookFile))).replace_extension(".ABD");
}

std::int32_t NumberIn(const Record& record, std::uint32_t key, int other, int most = INT32_MAX) {
    return static_cast<std::int32_t>(std::clamp<std::int64_t>(record.Number(key, other), 0, most));
}

BookKind KindOf(const Record& record) {
    return BookKind(NumberIn(record, Key::BookKind, 0, int(BookKind::IntermediateCertificates)));
}

}

Record RecordOfBook(const TAddressBook& book, const StoreContext& context, const std::string& password) {
    const TBookControl properties = book.Contents()->properties;
    const DirectorySettings& directory = properties.directory;
    Record record{{Key::Type, Section::kAddress},
                  {Key::Name, properties.name},
                  {Key::BookFile, PlainPathOf(book)},
                  {Key::BookMemo, properties.notes},
                  {Key::BookKind, std::to_string(int(properties.kind))},
                  {Key::Host, directory.host},
                  {Key::Port, std::to_string(directory.port)},
                  {Key::Login, directory.login ? "1" : "0"},
                  {Key::User, directory.user},
                  {Key::Password, Protect(directory, context.secrets, password)},
                  {Key::SearchBase, directory.base},
                  {Key::ResultLimit, std::to_string(directory.resultLimit)},
                  {Key::Timeout, std::to_string(directory.timeoutSeconds)},
                  {Key::BookId, properties.id},
                  {Key::Security, std::to_string(int(directory.security))}};
    record.SetFlag(Key::IsDirectory, directory.inUse);
    record.SetFlag(Key::BookOption, properties.option);
    record.SetFlag(Key::Unicode, directory.unicode);
    return record;
}

Result<std::string> LdifOfBook(const BookPtr& book, const std::string& password, std::size_t& leftOut) {
    if (auto read = book->Refresh(); !read) return read.error();
    const auto contents = book->Contents();
    std::vector<Contact> contacts;
    std::vector<Group> groups;
    for (const ContactPtr& contact : contents->Contacts()) contacts.push_back({book, contact});
    for (const GroupPtr& group : contents->Groups()) groups.push_back({book, group});
    std::string text;
    StringOutput output(text);
    const auto written = ExportLdif(output, contacts, groups, password);
    if (!written) return written.error();
    leftOut = *written;
    return text;
}

BookPtr FindBook(AddressBooks& books, const Record& record) {
    const fs::path name = ArchivedFileName(record);
    const BookKind kind = KindOf(record);
    const std::function<bool(const TAddressBook&)> tests[] = {
        [&](const TAddressBook& book) {
            return record.Flag(Key::BookId) && book.Id() == record.Get(Key::BookId);
        },
        [&](const TAddressBook& book) { return FoldCase(book.Name()) == FoldCase(record.Text(Key::Name)); },
        // New books get numbered file names, which say nothing if the archive has ids.
        [&](const TAddressBook& book) {
            return (!record.Flag(Key::BookId) || &book == books.DefaultBook().get()) &&
                   EqualNoCase(CleanFileName(PlainPathOf(book)), name.string());
        }};
    for (const auto& matches : tests)
        for (const BookPtr& book : books.Books())
            if (book->Contents()->properties.kind == kind && matches(*book)) return book;
    return nullptr;
}

Result<BookPtr> FindOrCreateBook(AddressBooks& books, const Record& record, const StoreContext& context,
                                 const std::string& password, const OpenSecret& openSecret) {
    if (BookPtr present = FindBook(books, record)) return present;
    TBookControl properties{.name = record.Text(Key::Name),
                            .notes = record.Text(Key::BookMemo),
                            .id = record.Text(Key::BookId),
                            .kind = KindOf(record),
                            .option = record.Flag(Key::BookOption),
                            .directory = {.inUse = record.Flag(Key::IsDirectory),
                                          .host = record.Text(Key::Host),
                                          .port = NumberIn(record, Key::Port, 389),
                                          .security = DirectorySecurity(NumberIn(
                                              record, Key::Security, 0, int(DirectorySecurity::Tls))),
                                          .login = record.Number(Key::Login) != 0,
                                          .user = record.Text(Key::User),
                                          .base = record.Text(Key::SearchBase),
                                          .resultLimit = NumberIn(record, Key::ResultLimit, 100),
                                          .timeoutSeconds = NumberIn(record, Key::Timeout, 0),
                                          .unicode = record.Flag(Key::Unicode)}};
    properties.directory.password =
        Unprotect(record.Text(Key::Password), properties.directory, openSecret, password);
    return books.CreateBook(
        properties,
        FreshPathIn(context.dataFolder, GetBookFileName(context.files, ArchivedFileName(record)).string()));
}

}
