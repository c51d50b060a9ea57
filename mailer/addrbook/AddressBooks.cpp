#include "addrbook/AddressBooks.h"

#include <algorithm>

#include "addrbook/TextNames.h"
#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/IniFile.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "store/accounts/Account.h"

// The list of books. The lookups are in Lookups.cpp.
namespace mailer::addrbook {

namespace fs = std::filesystem;

namespace {

// Lists the open books other than the default one, as "#1=path" and so on.
constexpr DataFile kListFile{"AddrBooks.INI", "AddrBooks.ENI"};
constexpr std::string_view kListSection = "Books";
// Holds the number of books, so that an empty list is no empty file, which counts as damaged.
constexpr std::string_view kSizeSection = "List";
constexpr std::string_view kDefaultBookFile = "Contacts.ABD";
constexpr int kMaxNumberedBooks = 999;

bool Exists(const fs::path& path) {
    std::error_code error;
    return fs::exists(path, error);
}

// Writes the enciphered twin of a plain book file, unless that exists already.
Status ConvertPlainBook(StoredFiles& files, const fs::path& plain, const platform::Clock& clock) {
    const fs::path target = GetBookFileName(files, plain);
    if (target == plain || Exists(target) || !Exists(plain)) return {};
    PlainFiles plainFiles;
    return TAddressBook(plainFiles, plain, clock).SaveToFile(files, target);
}

}

AddressBooks::AddressBooks(StoredFiles& files, fs::path folder, const platform::Clock& clock,
                           fs::path defaultBook)
    : files_(files),
      folder_(std::move(folder)),
      clock_(clock),
      isDefaultElsewhere_(!defaultBook.empty()),
      defaultFile_(folder_ / (defaultBook.empty() ? kDefaultBookFile : defaultBook)),
      listeners_(std::make_shared<Listeners>()) {}

AddressBooks::~AddressBooks() = default;

BookPtr AddressBooks::MakeBook(const fs::path& file, TBookControl properties) {
    if (properties.name.empty()) properties.name = file.stem().string();
    auto book =
        std::make_shared<TAddressBook>(files_, GetBookFileName(files_, file), clock_, std::move(properties));
    book->SetListeners({
        .changed = [listeners = listeners_] { listeners->changed.Notify(); },
        .damaged =
            [listeners = listeners_, weak = std::weak_ptr(book)] {
                const BookPtr damaged = weak.lock();
                if (!listeners->damaged.Notify(damaged))
                    TellUser(FormatText(NamedText::AddrbookBookDamaged, damaged->FileName().string()));
            },
        .renamed = [listeners = listeners_](
                       const TAddressBook::Renaming& renaming) { listeners->renamed.Notify(renaming); },
    });
    return book;
}

void AddressBooks::Load() {
    if (auto converted = ConvertPlainBook(files_, defaultFile_, clock_); !converted)
        TellUser(converted.error().text);
    std::vector<BookPtr> books{MakeBook(defaultFile_, {.name = GetLng(NamedText::AddrbookDefaultBookName)})};
    const TBigIniFile list(files_, folder_ / kListFile.Name(files_.Enciphered()));
    if (!list.GetStatus()) TellUser(list.GetStatus().error().text);
    for (const std::string& key : list.Keys(kListSection)) {
        const fs::path file = folder_ / list.ReadString(kListSection, key);
        // A missing book stays listed, so that the user can close it or bring its file back.
        if (file == books[0]->FileName()) continue;
        books.push_back(MakeBook(file, {}));
        books.back()->ExpectFile();
    }
    for (const BookPtr& book : books)
        if (auto read = book->Refresh(); !read && read.error().kind != ErrorKind::Damaged)
            TellUser(read.error().kind == ErrorKind::NotFound
                         ? read.error().text
                         : FormatText(NamedText::AddrbookBookUnreadable, book->FileName().string(),
                                      read.error().text));
    const std::lock_guard lock(mutex_);
    books_ = std::move(books);
}

std::vector<BookPtr> AddressBooks::Books() {
    std::call_once(loaded_, [this] { Load(); });
    const std::lock_guard lock(mutex_);
    return books_;
}

void AddressBooks::Refresh() {
    for (const BookPtr& book : Books())
        if (auto read = book->Refresh(); !read) LogError("ABCGrid", read.error().text);
}

BookPtr AddressBooks::FindBook(std::string_view name) {
    const std::string key = MatchKey(name);
    const std::vector<BookPtr> books = Books();
    if (key.empty()) return nullptr;
    for (const BookPtr& book : books)
        if (MatchKey(book->Id()) == key) return book;
    for (const BookPtr& book : books)
        if (MatchKey(book->Name()) == key) return book;
    const fs::path file = GetBookFileName(files_, folder_ / name);
    for (const BookPtr& book : books)
        if (EqualNoCase(book->FileName().string(), file.string())) return book;
    return nullptr;
}

BookPtr AddressBooks::ResolveAddressBook(const TUser* account) {
    if (!account) return DefaultBook();
    if (const std::string id = account->Get(AccountProperty::AddressBookId); !id.empty()) {
        const BookPtr book = FindBook(id);
        return book ? book : DefaultBook();
    }
    const std::string name = MatchKey(account->Get(AccountProperty::OldAddressBookName));
    std::vector<BookPtr> named = Books();
    std::erase_if(named, [&](const BookPtr& book) { return name.empty() || MatchKey(book->Name()) != name; });
    if (named.size() > 1) {
        const fs::path file = GetBookFileName(
            files_, PathMacros(folder_).Expand(account->Get(AccountProperty::OldAddressBookFile)));
        std::erase_if(named, [&](const BookPtr& book) { return book->FileName() != file; });
    }
    return named.empty() ? DefaultBook() : named[0];
}

// The list file is read again for each change, so that what another instance has added stays in it.
Status AddressBooks::ChangeList(const BookPtr& book, bool add) {
    {
        const std::lock_guard fileLock(listFileMutex_);
        const fs::path file = book->FileName();
        TBigIniFile list(files_, folder_ / kListFile.Name(files_.Enciphered()));
        std::vector<std::string> stored;
        for (const std::string& key : list.Keys(kListSection))
            if (std::string path = list.ReadString(kListSection, key); folder_ / path != file)
                stored.push_back(path);
        if (add) stored.push_back(file.parent_path() / "" == folder_ / "" ? file.filename() : file);
        list.EraseSection(kListSection);
        for (std::size_t i = 0; i < stored.size(); ++i)
            list.WriteString(kListSection, "#" + std::to_string(i + 1), stored[i]);
        list.WriteInteger(kSizeSection, "Count", std::ssize(stored));
        if (auto written = list.Store(); !written) return written;

        const std::lock_guard lock(mutex_);
        std::erase_if(books_, [&](const BookPtr& open) { return open->FileName() == file; });
        if (add) books_.push_back(book);
    }
    listeners_->changed.Notify();
    return {};
}

Result<BookPtr> AddressBooks::CreateBook(TBookControl properties, fs::path file) {
    const fs::path defaultFile = DefaultBook()->FileName();
    const auto pathOf = [&](const fs::path& name) { return GetBookFileName(files_, folder_ / name); };
    if (file.empty())
        for (int n = 1; n <= kMaxNumberedBooks && (n == 1 || Exists(pathOf(file))); ++n)
            file = "AB#" + std::to_string(n) + ".ABD";
    file = pathOf(file);
    if (Exists(file) || file == defaultFile)
        return Error(ErrorKind::Exists, FormatText(NamedText::AddrbookBookExists, file.string()));
    if (properties.id.empty()) properties.id = HexOfBytes(crypto::RandomBytes(8));
    const BookPtr book = MakeBook(file, std::move(properties));
    Status done = book->Edit([](BookEdit&) { return Status(); });
    if (done) done = ChangeList(book, true);
    return done ? Result<BookPtr>(book) : done.error();
}

Result<BookPtr> AddressBooks::OpenBook(const fs::path& name) {
    const fs::path given = (folder_ / name).lexically_normal(), file = GetBookFileName(files_, given);
    if (auto converted = ConvertPlainBook(files_, given, clock_); !converted) return converted.error();
    for (const BookPtr& book : Books())
        if (std::error_code error; book->FileName() == file || fs::equivalent(book->FileName(), file, error))
            return book;
    if (!Exists(file))
        return Error(ErrorKind::NotFound, FormatText(NamedText::AddrbookBookMissing, file.string()));
    const BookPtr book = MakeBook(file, {});
    Status done = book->Refresh();
    if (done) done = ChangeList(book, true);
    return done ? Result<BookPtr>(book) : done.error();
}

Status AddressBooks::CloseBook(const BookPtr& book) {
    if (book == DefaultBook())
        return Error(ErrorKind::Invalid, GetLng(NamedText::AddrbookCannotCloseDefaultBook));
    return ChangeList(book, false);
}

}
