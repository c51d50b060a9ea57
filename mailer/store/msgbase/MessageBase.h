#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/Ref.h"
#include "core/StoredFiles.h"
#include "core/base/Result.h"
#include "core/tasks/SmallTask.h"
#include "store/msgbase/MailMessage.h"
#include "store/msgbase/MessageRecord.h"

namespace mailer {

class SharedBase;
struct ByteRange;
struct IndexEntry;
struct OpenFiles;

// What one change did to a base.
struct MessageBaseChange {
    std::vector<MessageNumber> added, changed, removed;
    bool everything = false; // The lists are incomplete, so the folder must be reloaded.
    MessageCounters before, after;
};

// What a message base needs from its folder. The folder must outlive its TUnixMsgBase objects.
class MessageBaseOwner {
public:
    virtual ~MessageBaseOwner() = default;

    virtual std::string DisplayName() const { return {}; }
    // The folder's number for this run, for the keys of its messages.
    virtual std::uint32_t FolderNumber() const { return 0; }
    // The key of the charset of messages that name none, or 0.
    virtual std::uint32_t GetCharsetKey() const { return 0; }
    // The base of a server folder is a cache, in which superseded texts are no sign of damage.
    virtual bool IsServerFolder() const { return false; }
    // Returns the id of the account that the folder belongs to, or 0 for a common folder.
    virtual std::int64_t AccountId() const { return 0; }
    // Asked with the write lock held. If it returns false, the change fails and no file is created.
    virtual bool AcceptsChanges(const std::filesystem::path& /*dataFile*/) const { return true; }
    // Loads incomplete bodies through TUnixMsgBase::StoreBodies. Returns false if they are not available now.
    virtual bool FetchBodies(std::span<const MessageNumber>) { return false; }
    // Called after every change, on the changing thread, with no lock held.
    virtual void BaseChanged(const MessageBaseChange&) {}
};

// A message to be stored.
struct NewMessage {
    // The bytes, which are stored unchanged. An empty message is refused.
    std::shared_ptr<const ByteFile> raw;

    std::string serverId; // a decimal number is the IMAP UID too
    std::uint32_t flags = 0;
    std::uint64_t extendedFlags = 0;
    std::optional<std::uint32_t> charset; // If not set, it is taken from the message.
    std::int32_t colour = 0;
    std::string memo;
    std::string tags; // If empty, the tags in its header are used.
    std::string extra;
    std::chrono::sys_seconds received{}; // unset: now
    // Header fields that name local files are renamed. Clear this only if this program wrote those fields.
    bool withoutLocalFiles = true;
    // True if this program wrote the message, which may then name local files; see LocalFiles.h.
    bool isOurs = false;
    // If set, `raw` is only the header of a message of this size. The index gets a summary with the flag
    // MessageFlag::NoBody, and no text is stored.
    std::optional<std::uint32_t> summarySize;

    static NewMessage FromBytes(std::string bytes);
};

enum class BodyPart { Whole, Header, SomeParts };

// A text from a server for a message that is already listed.
struct NewBody {
    MessageNumber number = 0;
    std::shared_ptr<const ByteFile> raw;
    BodyPart part = BodyPart::Whole;
};

// The location of a message's text. It keeps the file open, whatever happens to the base.
struct StoredBody {
    std::shared_ptr<const ByteFile> file;
    std::uint64_t offset = 0;
    std::uint64_t size = 0;

    std::unique_ptr<InputStream> Stream() const { return std::make_unique<FileInput>(file, offset, size); }
    Result<std::string> Bytes() const { return file->ReadExactly(offset, static_cast<std::size_t>(size)); }
};

// One message in a walk over the base; valid only during the call.
class MessageRow {
public:
    virtual const MessageRecord& Record() const = 0;
    virtual int Position() const = 0;
    // The texts are read from disk when the first one is requested.
    virtual std::string_view Text(MessageField field) const = 0;
    // Returns the key of the charset in which its texts are read: its own, or else the folder's.
    virtual std::uint32_t GetCharsetKey() const = 0;
    // Returns a text decoded for display.
    std::string Display(MessageField field) const;
    virtual Ref<TMailMessage> Message() const = 0;
    // Like TUnixMsgBase::FindBody, but from the files that the walk has open, so it takes no lock.
    virtual Result<StoredBody> FindBody(bool verify) const = 0;

protected:
    ~MessageRow() = default;
};

struct RowSelection {
    std::uint32_t require = 0; // flags that must all be set
    std::uint32_t exclude = MessageFlag::Deleted;
    int first = 0; // positions
    int last = -1; // -1: to the end
    std::function<bool(const MessageRecord&)> accept;

    static RowSelection All() { return {.exclude = 0}; }
};

// Values to set on messages. Those that are not given stay as they are.
struct MessageValues {
    std::uint32_t setFlags = 0;
    std::uint32_t clearFlags = 0;
    std::optional<std::uint64_t> extendedFlags;
    std::optional<std::int32_t> colour;
    std::optional<std::int32_t> priority;
    std::optional<std::uint32_t> charset;
    std::optional<std::uint32_t> received;
    std::optional<std::string> serverId; // This also sets the IMAP UID.
    std::optional<std::string> tags;
    std::optional<std::string> memo;
    std::uint64_t setExtendedFlags = 0; // Both masks are applied after extendedFlags.
    std::uint64_t clearExtendedFlags = 0;
    // The message's place in its thread. Only the index changes, not the stored text.
    struct Parent {
        std::string messageId;
        std::string references; // One Message-ID on each line.
        bool operator==(const Parent&) const = default;
    };
    std::optional<Parent> parent;
    // All who got the message, in the form of MessageField::RecipientAddresses and RawRecipientNames. Only
    // the index changes.
    struct Recipients {
        std::string addresses, names;
        bool operator==(const Recipients&) const = default;
    };
    std::optional<Recipients> recipients;

    bool operator==(const MessageValues&) const = default;
};

struct DeletedMessage {
    MessageNumber number;
    std::string serverId;
};

struct CopyOptions {
    bool move = false;          // delete the source once the copy is safe
    bool force = false;         // parked messages too
    bool unpark = false;        // the copy is not parked
    bool markRead = false;      // the copy is read
    bool asNew = false;         // the copy has no server identifier
    bool mark = false;          // the copy gets MessageFlag::MarkedCopy
    bool incomplete = false;    // also copy messages that are only partly stored; ignored when moving
    bool callerDeletes = false; // With `move`: the caller deletes the originals itself.
    MessageValues values = {};  // Its flags, colour, priority, tags and memo are stored with the copy.
};

// What Check or Repair found.
struct BaseReport {
    int messages = 0;
    std::vector<MessageNumber> damaged; // Their text is not what was stored. Includes those marked earlier.
    int newlyDamaged = 0;               // How many of them did not yet have MessageFlag::Damaged.
    bool indexDamaged = false;          // The index was damaged, or disagreed with the data file.
    std::uint64_t strayBytes = 0;       // Bytes of the data file that belong to no message.

    // Set by Repair.
    std::filesystem::path oldDataFile;
    std::vector<std::filesystem::path> partFiles; // They hold the stray bytes.

    bool NeedsRepair() const { return newlyDamaged > 0 || indexDamaged || strayBytes > 0; }
    bool Whole() const { return damaged.empty() && !NeedsRepair(); }
};

// A folder's messages: an append-only data file and its index.
//
// Objects are cheap and short-lived; all objects for one data file share the open files. Every operation is
// safe from any thread. Readers wait neither for writers nor for compaction, and see each change as a whole.
// Messages are identified by their numbers, which never change.
//
// What was reported as stored survives a crash or power cut. If an operation finds the index damaged, it
// rebuilds the index, tells the user and continues.
class TUnixMsgBase {
public:
    // The files are created when the first message is stored.
    TUnixMsgBase(StoredFiles& files, std::filesystem::path dataFile, MessageBaseOwner* owner = nullptr);

    // Every operation opens the base by itself. This one only reports whether that works, and recovers from
    // an interrupted run.
    Status Open();
    const std::filesystem::path& DataFile() const { return dataFile_; }
    std::filesystem::path IndexFile() const;
    // Call this before the files are moved or deleted. It waits for the change under way; further changes
    // through this path fail until writes are allowed again.
    void BlockWrites(bool blocked);
    // Returns when no change is under way.
    void WaitForWriter();
    // Returns true if both use the same files.
    bool IsSameBase(const TUnixMsgBase& other) const;

    // Stores all messages or none, and returns when they are on disk. They share the syncs.
    Result<std::vector<MessageNumber>> AddMessages(std::span<const NewMessage> messages);
    Result<MessageNumber> AddMessage(const NewMessage& message);
    // Stores the texts, or larger parts of them, of messages that were not stored whole, and renews their
    // index texts. They share the syncs. Returns the numbers that were found; a text that is already complete
    // is kept.
    Result<std::vector<MessageNumber>> StoreBodies(std::span<const NewBody> bodies);
    Status StoreBody(MessageNumber number, std::shared_ptr<const ByteFile> raw, BodyPart part);

    // Reading. Fails with NotFound if there is no such message or its text is not stored. Finding a text
    // reads all of it, and fails with Damaged if it does not match its checksum.
    enum class Need {
        WholeText,
        WhatIsThere, // Also a text of which only a part is stored.
        Unverified,  // Likewise, but nothing is read or checked: for looking at the header or at a damaged
                     // text.
    };
    // Returns the checksum that was stored with the text, or 0 if there is no text.
    Result<std::uint32_t> GetTextChecksum(MessageNumber number);
    Result<StoredBody> FindBody(MessageNumber number, Need need = Need::WholeText);
    Result<std::unique_ptr<InputStream>> OpenMessageStream(MessageNumber number, Need need = Need::WholeText);
    Result<Ref<TMailMessage>> GetMessage(MessageNumber number);
    Result<MessageRecord> GetRecord(MessageNumber number);
    Result<MessageCounters> GetCounters();
    // Returns the size of both files on disk.
    std::uint64_t GetBaseSize();

    // Visits the messages in the order they were stored, until the visitor returns false.
    Status ForEach(const RowSelection& selection, const std::function<bool(const MessageRow&)>& visit);

    // Lookups. They return 0 if there is no such message.
    Result<int> Count(); // The number of positions, including deleted messages.
    Result<MessageNumber> NumberAt(int position);
    Result<MessageNumber> FindByMessageID(std::string_view messageId); // with or without its brackets
    // Returns the message with this number if it has that Message-ID, otherwise the one that has it, or null.
    Result<Ref<TMailMessage>> FindMessage(std::string_view messageId, MessageNumber number);

    // Returns how many messages changed. Unknown numbers are ignored.
    Result<int> Change(std::span<const MessageNumber> numbers, const MessageValues& values);
    // The same, with separate values for each message.
    Result<int> ChangeEach(std::span<const std::pair<MessageNumber, MessageValues>> changes);
    // Parked messages stay unless `force` is set. Returns the deleted ones, so that the server can be told.
    Result<std::vector<DeletedMessage>> DeleteMessages(std::span<const MessageNumber> numbers,
                                                       bool force = false);
    // Returns the numbers of the copies, in order. An incomplete message is fetched first
    // (MessageBaseOwner::FetchBodies); if that fails, nothing is copied or deleted. A damaged text is copied
    // as it is and marked. Moving a parked message without `force` fails. Received mail that goes from an
    // account's folder to a common one keeps the account; see TMailMessage::GetReceiver.
    Result<std::vector<MessageNumber>> CopyMessagesFrom(TUnixMsgBase& source,
                                                        std::span<const MessageNumber> numbers,
                                                        const CopyOptions& options = {});

    // Replaces the contents with those of another base, including its deleted messages and numbers. The old
    // contents stay until the copy is complete. With `onlyIfEmpty`, fails with Exists if there are any.
    Status BecomeCopyOf(TUnixMsgBase& source, bool onlyIfEmpty = false);

    // Maintenance. Each may take long; reading and storing go on meanwhile.

    // Removes deleted messages from the files and returns the bytes saved. If it finds a newly damaged text,
    // it marks the message, tells the user and fails; marked messages are carried along as they are.
    Result<std::uint64_t> Compress(TTaskUpdater* updater = nullptr);
    // Reads every stored text and compares the two files. Changes nothing but an index that cannot be read.
    Result<BaseReport> Check(TTaskUpdater* updater = nullptr);
    // Runs Check and, if needed, rewrites the base. Damaged messages stay, with MessageFlag::Damaged. The old
    // files are kept as "MESSAGES.BCK" and "MESSAGES.IBK".
    Result<BaseReport> Repair(TTaskUpdater* updater = nullptr);

private:
    // Runs the operation. If it fails with Damaged, rebuilds the index and runs it once more.
    template <class Operation>
    auto Mending(Operation operation) -> decltype(operation());
    // Rebuilds the index, unless that has happened since SharedBase::RebuildCount returned `rebuilds`.
    Result<std::shared_ptr<OpenFiles>> Mend(int rebuilds);
    Result<std::pair<std::shared_ptr<OpenFiles>, MessageRecord>> FindRecord(MessageNumber number);
    Result<std::vector<MessageNumber>> StoreBodiesOnce(std::span<const NewBody> bodies);
    Result<std::vector<MessageNumber>> LookUp(
        const std::function<std::vector<MessageNumber>(OpenFiles&)>& candidates);
    Result<BaseReport> Check(TTaskUpdater* updater, std::vector<ByteRange>& stray);
    Status CompressOnce(TTaskUpdater* updater);
    Status RepairAfterCheck(BaseReport& report, TTaskUpdater* updater);
    // `valuesOf` returns the values for the n-th of `numbers`.
    Result<int> ChangeThose(std::span<const MessageNumber> numbers,
                            const std::function<const MessageValues&(std::size_t)>& valuesOf);
    struct Prepared; // a message on its way into the files
    Result<Prepared> Prepare(const NewMessage& message) const;
    Result<Prepared> PrepareCopy(TUnixMsgBase& source, MessageNumber number,
                                 const CopyOptions& options) const;
    Result<std::vector<MessageNumber>> Store(std::vector<Prepared> messages);
    Result<std::shared_ptr<OpenFiles>> SoundFiles();
    // With `all`, deleted messages are kept.
    Status Rewrite(const std::shared_ptr<OpenFiles>& old, bool all, TTaskUpdater* updater);
    // `recover` supplies the texts of a message whose own are damaged.
    Status Walk(const OpenFiles& files, const RowSelection& selection,
                const std::function<bool(const MessageRow&)>& visit,
                const std::function<std::string(MessageNumber)>& recover) const;
    Status FillLookups(OpenFiles& files) const;
    void Notify(MessageBaseChange change) const;
    // Adds the folder's name and file to the error text.
    Error Explain(const Error& error) const;

    StoredFiles& files_;
    std::filesystem::path dataFile_;
    MessageBaseOwner* owner_;
    std::shared_ptr<SharedBase> shared_;
};

// Returns MessageField::Extra for a copy of the message, or for another version of it that is stored as a new
// message.
std::string ExtraOfCopy(const TMailMessage& original, const MessageBaseOwner& from,
                        const MessageBaseOwner& to);

// Returns the index of a data file: "MESSAGES.EBN" for "MESSAGES.EBB", otherwise "MESSAGES.KVN".
std::filesystem::path NewIndexFileName(const std::filesystem::path& dataFile);
// The index of older versions: "MESSAGES.EBI", "MESSAGES.KVI".
std::filesystem::path OldIndexFileName(const std::filesystem::path& dataFile);

}
