#pragma once

#include <functional>
#include <memory>
#include <set>
#include <stop_token>
#include <vector>

#include "core/tasks/SmallTask.h"
#include "store/actions/ActionResult.h"
#include "store/folders/FolderHandle.h"
#include "store/folders/SpecialUse.h"

namespace mailer {

class MailActions;
class MailStore;

// Copies an account's IMAP mail into common folders, because its own folders forget that mail when the
// account gets another server. An attempt that does not lead to the change can be undone.
class OldMailCopies {
public:
    // Asks whether to change the server although so many messages have no copy. Called on the thread of Make.
    using Confirm = std::function<bool(std::size_t left, const std::string& problem)>;

    // Creates the common folders. Main thread.
    static Result<std::shared_ptr<OldMailCopies>> Begin(MailStore& store, const TUser& account);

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
        std::set<MessageNumber> twins = {};     // Those in `from` that another folder has; see SkipTwins.
        std::vector<MessageNumber> copies = {}; // In `to`.
        bool isListed = false;                  // By the server, during this attempt.
        SpecialUse use = SpecialUse::None;
    };

    explicit OldMailCopies(MailStore& store) : store_(store) {}

    static Status NoteEarlierCopies(Folder& folder);
    // Some providers have folders such as "All mail", whose messages are in others too. They are copied once,
    // from the first of their folders. With `onlyCopied`, skips only those that have a copy already. The
    // others must be looked for again before each copying, because another program may move mail meanwhile.
    void SkipTwins(Folder& folder, bool onlyCopied) const;
    // Returns the messages that have no copy.
    static Result<std::vector<MessageNumber>> FindLeft(const Folder& folder, bool onlyStored);
    static std::size_t CountUnlisted(const Folder& folder);
    static ActionResult CopyLeft(Folder& folder, bool onlyStored, MailActions& actions,
                                 const Ref<TTaskUpdater>& updater, std::stop_token stop);
    Status CopyStored(MailActions& actions, const Ref<TTaskUpdater>& updater, std::stop_token stop);
    Status CopyFetched(MailActions& actions, const Ref<TTaskUpdater>& updater, std::stop_token stop);
    std::size_t CountLeft() const;

    MailStore& store_;
    std::vector<Folder> folders_;        // Those that show mail of others come last.
    std::vector<std::uint32_t> created_; // The numbers of the new common folders, from the top down.
};

}
