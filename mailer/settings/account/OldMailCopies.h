#pragma once

#include <chrono>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <stop_token>
#include <string>
#include <tuple>
#include <vector>

#include "core/tasks/SmallTask.h"
#include "store/actions/ActionResult.h"
#include "store/folders/FolderHandle.h"
#include "store/folders/SpecialUse.h"

namespace mailer {

class MailActions;
class MailCheckers;
class MailStore;

// Copies an account's IMAP mail into common folders, because its own folders forget that mail when the
// account gets another server. An attempt that does not lead to the change can be undone.
class OldMailCopies {
public:
    // Asks whether to change the server although so many messages have no copy. Called on the thread of Make.
    using Confirm = std::function<bool(std::size_t left, const std::string& problem)>;

    // Creates the common folders. Main thread.
    static Result<std::shared_ptr<OldMailCopies>> Begin(MailStore& store, MailCheckers& checkers,
                                                        TUser& account);

    // Copies the messages whose texts are stored here, and then fetches the others from the server. Stopping
    // the first step undoes it, and stopping the second one leaves the rest to `confirm`. If this fails, or
    // is not confirmed (ErrorKind::Cancelled), the copies have been deleted. Not for the main thread.
    Status Make(MailActions& actions, const Ref<TTaskUpdater>& updater, const Confirm& confirm,
                std::stop_token stop);
    // Deletes the copies that this attempt has made, and no others. Not for the main thread.
    void Delete(MailActions& actions);
    // Removes the folders that this attempt has created and that are empty. Main thread.
    void RemoveFolders();

private:
    struct Folder {
        Ref<FolderHandle> from, to;
        std::set<MessageNumber> settled = {};   // Those in `from` that have a copy.
        std::set<MessageNumber> deleted = {};   // Those in `from` that had been deleted before this attempt.
        std::vector<MessageNumber> copies = {}; // In `to`.
        MessageNumber compared = 0;             // The last one that FindSources has seen.
        bool isListed = false;                  // By the server, during this attempt.
        SpecialUse use = SpecialUse::None;
    };
    struct Left {
        // What a message has in common in all folders of a server. Its size is not part of this, because some
        // servers only estimate it.
        using Identity = std::tuple<std::string, std::uint32_t, std::uint32_t>;
        explicit Left(const MessageRow& row)
            : number(row.Record().number),
              id(row.Text(MessageField::MessageId)),
              date(row.Record().date),
              received(row.Record().received) {}
        Identity GetIdentity() const { return {id, date, received}; }

        MessageNumber number;
        std::string id;
        std::uint32_t date, received;
    };
    struct Copied {
        Folder* folder;
        MessageNumber number; // In `from`. 0 if an earlier attempt has copied it, and it is no longer there.
    };
    // Which messages to copy. `Stored` means those whose texts are here, except the ones in a folder such as
    // "All mail" that will be copied from another folder. `StoredAnywhere` includes these.
    enum class Which { Stored, StoredAnywhere, All };

    OldMailCopies(MailStore& store, MailCheckers& checkers, TUser& account);

    // Creates common folders for the account's other folders. Main thread.
    Result<std::list<Folder>> MakeFolders(const std::set<const FolderHandle*>& known);
    void Add(std::list<Folder> folders);
    // Has the server list its folders, because another program may have created some.
    Status ListFolders(const std::stop_token& stop);
    // Returns whether there are folders that this attempt has not known.
    bool AddNewFolders(std::stop_token stop);
    Status NoteEarlierCopies(Folder& folder);
    void NoteCopy(Folder& folder, const Left& message);
    // Returns whether a message was copied from another folder: one such as "All mail", whose messages are in
    // others too, or the one where it was before another program moved it.
    bool HasCopy(Folder& folder, const Left& message);
    // Returns the messages that have no copy.
    Result<std::vector<Left>> FindLeft(Folder& folder, Which which);
    std::set<const Folder*> FindSources(Folder& folder);
    static std::size_t CountUnlisted(const Folder& folder);
    ActionResult CopyLeft(Folder& folder, Which which, MailActions& actions, const Ref<TTaskUpdater>& updater,
                          std::stop_token stop);
    Status CopyStored(MailActions& actions, const Ref<TTaskUpdater>& updater, std::stop_token stop);
    Status CopyFetched(MailActions& actions, const Ref<TTaskUpdater>& updater, std::stop_token stop);
    std::size_t CountGone() const;
    std::size_t CountLeft();

    MailStore& store_;
    MailCheckers& checkers_;
    const Ref<TUser> account_;
    const std::string target_; // The path of the common folder for all copies, with a final delimiter.
    const std::chrono::sys_seconds begun_;
    std::list<Folder> folders_;                    // Those that show mail of others come last.
    Status unmade_;                                // Why a folder that was found later cannot be copied.
    std::multimap<Left::Identity, Copied> copied_; // The messages that have a copy.
    std::vector<std::uint32_t> created_; // The numbers of the new common folders, from the top down.
};

}
