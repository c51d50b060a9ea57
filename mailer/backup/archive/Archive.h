#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <vector>

#include "core/StringContainer.h"
#include "core/base/Streams.h"

// A backup archive is a header, an information record and a sequence of nodes. A node is a record, a length
// and a body, which is either further nodes or the block stream of one file.
namespace mailer::backup {

enum class ArchiveKind { Backup, SyncStep1, SyncStep2 };

// The keys of records. Those from 60 on are additions that older readers ignore.
namespace Key {
enum : std::uint32_t {
    Type = 1, // of a section; the path in a folder's node
    Created = 4,
    Name = 5,
    Size = 6,
    TimeLow = 7,
    TimeHigh = 8,
    IsUpdate = 9,
    Account = 11,
    BookFile = 12,
    Comment = 13,
    HasAccounts = 20,
    HasOptions = 21,
    HasBooks = 22,
    HasFolders = 23,
    NothingNew = 30,
    BookMemo = 31,
    IsDirectory = 32,
    BookKind = 33,
    Host = 34,
    Port = 35,
    Login = 36,
    BookOption = 37,
    User = 38,
    Password = 39,
    SearchBase = 40,
    ResultLimit = 41,
    Timeout = 42,
    Unicode = 43,
    AccountKind = 52,
    Utf8Name = 53,
    Checksum = 60, // If the information record has it, so has every record, and the last node is kEnd.
    BookId = 61,
    Security = 62,
    Code = 63,    // see Authenticator
    Mailbox = 64, // of a section; see GetMailboxKey
    Damage = 65,  // of the last node: describes the damaged messages in the archive
    FirstBook = 1100,
    FirstAccount = 5100,
    FirstAccountId = 9100, // in the order of the names; see AccountProperty::AccountId
};
}

namespace Section {
inline constexpr std::string_view kAddress = "ADDRESS", kAccount = "ACCOUNT", kFolders = "FOLDERS",
                                  kSyncFolders = "FOLDERSYNC", kSyncFolders2 = "FOLDERSYNC2",
                                  kColours = "COLOURS", kHotKeys = "HOTKEYS", kEditor = "EDITOR",
                                  kPreferences = "PREFERENCES", kSyncList = "SYNCLIST", kEnd = "END";
}

struct Record : TStringContainer {
    Record() = default;
    Record(std::initializer_list<std::pair<std::uint32_t, std::string_view>> items);

    std::string Text(std::uint32_t key) const;
    std::int64_t Number(std::uint32_t key, std::int64_t other = 0) const;
    bool Flag(std::uint32_t key) const { return !Get(key).empty(); }
    void SetFlag(std::uint32_t key, bool on) { Set(key, on ? "+" : ""); }
    // A list has consecutive keys and ends at the first gap.
    std::vector<std::string> List(std::uint32_t first) const;
    void SetList(std::uint32_t first, const std::vector<std::string>& texts);
    // Returns the name of a file entry, which is untrusted.
    std::string EntryName() const { return Text(Flag(Key::Utf8Name) ? Key::Utf8Name : Key::Name); }
};

struct Node : Record {
    std::uint64_t offset = 0, length = 0; // of the body

    bool Is(std::string_view type) const { return Get(Key::Type) == type; }
};

// Returns a code that only the owner of a key can compute. A backup has them to prove whose it is: the
// information record has one for itself, each file except message bases has one for its content, and the last
// node has one for all records.
using Authenticator = std::function<std::string(std::string_view bytes)>;

// Writes an archive into an empty file. After an error, only Rewind may follow.
class ArchiveWriter {
public:
    using Content = std::function<Status(OutputStream&)>;

    // An empty password means no protection. Without an authenticator, the archive proves nothing.
    ArchiveWriter(ByteFile& file, std::string password, Authenticator authenticate = {})
        : file_(file), password_(std::move(password)), authenticate_(std::move(authenticate)) {}
    ~ArchiveWriter();

    Status Begin(ArchiveKind kind, Record information);
    // Writes a node whose children are written by `body`.
    Status WriteNode(Record record, const std::function<Status()>& body);
    // For message bases, which need no proof. `content` must write exactly `size` bytes.
    Status WriteEntry(std::string_view name, std::uint64_t size, std::chrono::sys_seconds time,
                      const Content& content);
    Status WriteEntry(std::string_view name, std::string_view bytes, std::chrono::sys_seconds time);
    Status WriteSyncList(std::string_view text);
    // Writes the last node, with further values if there are any, and syncs the file.
    Status Finish(Record end = {});

    std::uint64_t Position() const { return end_; }
    // Discards what was written after an earlier Position().
    void Rewind(std::uint64_t position);
    // Distinguishes a failure of the archive's file from one of the content.
    bool HasWriteError() const { return writeFailed_; }

private:
    Status Append(std::string_view bytes);
    Status AppendStream(std::string_view password, const Content& content);
    // Sets the code for the content.
    void Sign(Record& record, std::string_view content) const;

    ByteFile& file_;
    std::string password_;
    const Authenticator authenticate_;
    std::vector<std::pair<std::uint64_t, std::string>> digests_; // of the records, with their positions
    int depth_ = 0;
    std::uint64_t end_ = 0;
    bool writeFailed_ = false;
};

// An open archive. It can be copied, and read from any thread. Its records stay as they were first read, even
// if the file changes.
class Archive {
public:
    // Called if the archive has a password. An empty answer cancels.
    using PasswordSource = std::function<std::string()>;

    // Opening for SyncStep2 also accepts a backup.
    static Result<Archive> Open(const std::filesystem::path& path, ArchiveKind kind,
                                const PasswordSource& ask = {});
    static Result<Archive> Open(std::shared_ptr<const ByteFile> file, const std::filesystem::path& path,
                                ArchiveKind kind, const PasswordSource& ask = {});

    const std::filesystem::path& Path() const { return path_; }
    const Record& Information() const { return information_; }
    const std::string& Password() const { return password_; }

    struct Nodes {
        std::vector<Node> nodes; // If the list is incomplete, the last body may be cut short.
        bool complete = true;
    };
    Nodes Sections() const;
    Nodes Children(const Node& node) const { return Scan(node.offset, node.offset + node.length); }

    // Unpacks a file entry or a synchronisation list and compares its size. Does not call Finish().
    Status Extract(const Node& entry, OutputStream& target) const;
    Result<std::string> Read(const Node& entry) const;

    enum class Proof {
        None,    // written under another key, or by an earlier version
        Changed, // written under this key, but changed or cut short since
        Whole
    };
    // Returns what the records prove. They include the codes of the contents; see IsGenuine.
    Proof GetProof(const Authenticator& authenticate) const;
    // Returns whether an entry was written with the content that has this SHA-256 digest.
    static bool IsGenuine(const Node& entry, std::string_view digest, const Authenticator& authenticate);

private:
    struct Scans;
    Nodes Scan(std::uint64_t from, std::uint64_t to) const;
    Nodes ReadNodes(std::uint64_t from, std::uint64_t to) const;

    std::shared_ptr<const ByteFile> file_;
    std::filesystem::path path_;
    Record information_;
    std::string password_;
    std::uint64_t start_ = 0, size_ = 0; // the range of the sections
    std::shared_ptr<Scans> scans_;
};

// An output stream that hands its bytes to a function.
class FunctionOutput final : public OutputStream {
public:
    explicit FunctionOutput(std::function<Status(std::string_view)> write) : write_(std::move(write)) {}
    Status Write(std::string_view bytes) override { return write_(bytes); }

private:
    std::function<Status(std::string_view)> write_;
};

}
