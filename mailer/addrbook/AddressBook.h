#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "addrbook/BookContents.h"
#include "addrbook/BookEdit.h"
#include "core/StoredFiles.h"
#include "core/base/Result.h"
#include "core/platform/Clock.h"

namespace mailer::addrbook {

// One address book and its file, which several instances of the program may share.
//
// Every function may be called from any thread. Contents() never waits for file work. A change is visible,
// and reported as done, only after it is on disk.
class TAddressBook {
public:
    // Makes an empty book; call Refresh to load it. The file is created by the first change, with the given
    // properties. With an empty path the book lives in memory only.
    TAddressBook(StoredFiles& files, std::filesystem::path file, const platform::Clock& clock,
                 TBookControl properties = {});
    ~TAddressBook();

    std::shared_ptr<const BookContents> Contents() const;
    std::filesystem::path FileName() const;
    std::string Name() const { return Contents()->properties.name; }
    // Returns the stored book id, or the file's base name if there is none.
    std::string Id() const;

    // Reads what has changed in the file. Damaged records are skipped. ErrorKind::Damaged means that the
    // header or index is unreadable: then every change is refused, and Recover is the way out.
    Status Refresh();
    // Tells the book that its file has existed. While it is missing and was never read, it counts as
    // unreadable, and no change creates a new one in its place.
    void ExpectFile() { isExpected_ = true; }
    // Returns an error if the file has never been read successfully and the last attempt failed. The contents
    // are then empty, although the file may have entries.
    Status CheckRead() const;

    // Merges the changes of other instances, calls `change` and stores what it did. After an error, from
    // `change` or the file, the book is unchanged. Of this book, `change` may only call the const functions.
    Status Edit(const std::function<Status(BookEdit&)>& change);

    // These are edits of one step; see BookEdit. Update also tells the user about conflicts.
    Result<ContactPtr> AddItem(TAddressItem contact);
    Result<BookEdit::Updated> Update(const TAddressItem& before, const TAddressItem& after);
    Result<GroupPtr> CreateGroup(std::string_view displayName, std::string_view handle = {},
                                 EntryId parent = kNoEntry);
    Status DeleteEntries(const std::vector<EntryId>& ids);

    // These return an empty string if the contact has no such blob, and an error if it cannot be read.
    Result<std::string> GetPhoto(EntryId contact);
    Result<std::string> GetCertificate(EntryId contact);
    // Returns a copy of the contact with its blobs loaded as pending bytes, for AddItem or an export.
    Result<TAddressItem> Detach(EntryId contact);

    // Writes the book without deleted and outdated records, and makes that its file. The target is the book's
    // own file or one that does not exist yet.
    Status SaveToFile(StoredFiles& files, const std::filesystem::path& file);
    // Rebuilds the file from the newest intact record of each entry. Returns where the old file is kept.
    Result<std::filesystem::path> Recover(bool undelete = false);

    // An entry or the book itself has got another name. Rules refer to them by these names.
    struct Renaming {
        bool isGroup = false; // otherwise the book
        std::string before, after;
    };
    // These are called on the thread that used the file, with no lock held.
    struct Listeners {
        std::function<void()> changed; // the contents have changed
        std::function<void()> damaged; // the file has turned out to need Recover
        std::function<void(const Renaming&)> renamed = {};
    };
    void SetListeners(Listeners listeners);

private:
    // Runs `work` under fileMutex_ and then calls the listeners.
    Status Guarded(const std::function<Status()>& work);
    // Does the same with the file locked, opened and merged.
    Status WithFile(bool forWriting, const std::function<Status()>& work);
    Status Merge(bool forWriting);
    Status Commit(BookEdit& edit);
    void ReportRenames(const BookContents& before, const BookContents& after);
    Status Rewrite(const BookContents& contents);
    Result<TAddressItem> Load(EntryId contact, std::initializer_list<Blob TAddressItem::*> blobs);
    void Publish(BookContents contents);

    const platform::Clock& clock_;
    std::mutex fileMutex_; // guards file_ and isDamaged_; held across file work, and taken before mutex_
    std::unique_ptr<BookFile> file_;
    bool isDamaged_ = false;
    std::atomic<bool> isExpected_ = false, isRead_ = false;
    mutable std::mutex mutex_; // guards the members below
    std::shared_ptr<const BookContents> contents_;
    Status readStatus_;
    std::filesystem::path path_;
    Listeners listeners_;
};

using BookPtr = std::shared_ptr<TAddressBook>;

// A contact together with its book. It is false when nothing was found. `item` is a snapshot that stays
// valid.
struct Contact {
    BookPtr book;
    ContactPtr item;

    explicit operator bool() const { return item != nullptr; }
    const TAddressItem* operator->() const { return item.get(); }

    // Like TAddressItem::GetField, but also knows Field::Groups.
    std::string GetField(int code) const;
    std::vector<GroupPtr> Groups() const { return book->Contents()->GroupsOf(item->id); }
    // Returns the "kvaddr:" link.
    std::string GetEntryUrl() const;
};

// A group together with its book.
struct Group {
    BookPtr book;
    GroupPtr group;

    explicit operator bool() const { return group != nullptr; }
    const TAddressGroup* operator->() const { return group.get(); }

    // Returns "Name <address>" for each member that has an address.
    std::vector<std::string> Recipients() const;
    std::string GetEntryUrl() const;
};

// Returns the name of a book file under the given storage: ".ABD" becomes ".EBD" if that is enciphered.
std::filesystem::path GetBookFileName(const StoredFiles& files, std::filesystem::path file);

}
