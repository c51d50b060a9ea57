#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "message/text/Url.h"
#include "store/folders/MailStore.h"

namespace mailer {

// A message of any folder. Valid for this run, and only until the message is moved.
struct MessageRef {
    std::uint32_t folder = 0; // FolderHandle::FolderNumber.
    MessageNumber number = 0;
    auto operator<=>(const MessageRef&) const = default;
};

// What identifies a message wherever it is moved. To remember it for the next run, store its "msgid:" link.
struct TrackedMessage {
    MessageRef place;       // Where it was last seen. The folder is 0 if this comes from a link.
    std::string folderPath; // In a link, the stored path that the folder had then.
    std::string messageId;  // Without brackets. May be missing, and other messages may have the same one.
    std::uint32_t date = 0; // This one and the next are 0 if they are unknown.
    std::uint32_t size = 0;
    bool isDateExact = true;    // False in a link, which holds the local time of an unknown place.
    std::optional<bool> isOurs; // Tells a received message from the copy in Sent.
    std::string sender, subject;

    static TrackedMessage FromLink(const TURLMsgID& link);
};

// Finds messages again after they were moved. Windows, reminders and whatever else returns to a message later
// must ask here, because its old place holds a deleted original, or nothing.
//
// Moves of this run are followed exactly. After a restart, or if a move has left no trace, the live message
// with the same identity is taken. A deleted message is never returned. All functions are safe from any
// thread.
class MessageTracker {
public:
    // Main thread. The store must be loaded before the first use.
    explicit MessageTracker(MailStore& store);

    struct Found {
        Ref<FolderHandle> folder;
        Ref<TMailMessage> message;
        MessageRef Place() const { return {folder->FolderNumber(), message->record.number}; }
    };

    // Notes what identifies a message, so that Find can find it later. Reads one index record.
    TrackedMessage Track(MessageRef place) const;

    // The same for the message of a link. Unlike FromLink, this notes its place, so that finding it later
    // does not need the main thread. Main thread.
    TrackedMessage TrackLink(const TURLMsgID& link) const;

    // Returns where the message is now, according to the moves of this run. Returns nothing if it was
    // deleted, or if a server has not yet listed its copy. Reads one index record per move, so the main
    // thread may call it.
    std::optional<MessageRef> Follow(MessageRef message) const;

    // Returns the message wherever it is, if necessary after searching all folders. Fails with NotFound and a
    // text that names the message if it is gone. May take long, and may need the main thread, so call it on a
    // worker.
    Result<Found> Find(const TrackedMessage& message, std::stop_token stop = {}) const;

    // Called by the actions that move messages, once the copies are stored and before the originals are
    // deleted. The number of a copy that is not yet listed is 0.
    void NoteMove(const FolderHandle& source, std::span<const MessageNumber> originals,
                  const FolderHandle& target, std::span<const MessageNumber> copies);

private:
    struct Move {
        MessageNumber original = 0;
        MessageRef copy;
    };
    struct Folder {
        Ref<FolderHandle> handle;
        std::string path;
        bool isTrash = false;
    };

    // Returns all folders that have messages of their own. Main thread.
    std::vector<Folder> ListFolders() const;
    // Returns the path that a folder has now, given one that it had in this run.
    std::string PresentPath(std::string path) const;
    // Finds the place and the other details of a message from a link, as far as they are known.
    void Locate(TrackedMessage& linked, const std::vector<Folder>& folders) const;
    std::optional<MessageRef> NextPlace(MessageRef place) const;
    // The last place to which the moves of this run lead, whether or not the message is still there.
    MessageRef LastPlace(MessageRef place) const;
    Ref<TMailMessage> Load(MessageRef place) const;
    std::optional<Found> LoadLive(MessageRef place) const;
    std::optional<Found> Search(const TrackedMessage& message, const std::vector<Folder>& folders,
                                std::stop_token stop) const;

    const MailStore& store_;
    mutable std::mutex mutex_; // Guards the next two.
    // By the source folder's number, in the order of the originals. The latest of several moves is last.
    std::map<std::uint32_t, std::vector<Move>> moves_;
    std::vector<std::pair<std::string, std::string>> renames_; // Old and new paths, in their order.
    EventWatcher renameWatcher_;
};

}
