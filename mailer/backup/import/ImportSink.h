#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "store/actions/ActionRegistry.h"
#include "store/folders/FolderHandle.h"
#include "store/msgbase/PresentMessages.h"

namespace mailer::backup {

struct TConvertMsgResult {
    MessageNumber number = 0;
    std::uint64_t size = 0;
};

// What an import has done, over all of its mailboxes.
struct ImportReport {
    static constexpr std::size_t kMaxProblems = 1000;

    std::vector<TConvertMsgResult> stored;
    std::size_t skipped = 0;      // items that are not mail, and messages that are there already
    std::size_t alreadyThere = 0; // of the skipped ones: messages that a folder had before the import
    std::size_t failed = 0;
    std::vector<std::string> problems; // They name the mailbox and the position.
    std::filesystem::path keptIn; // the directory with the texts of failed messages; empty if there are none
    // What each folder had before the import. It is not imported again; copies within the import are.
    std::map<std::uint32_t, PresentMessages> present;

    void AddProblem(std::string text);
    // Returns the numbers and the first problems, for the user.
    std::string ToText(std::size_t problemCount = 10) const;
};

// The way from a reader into one folder. It collects messages, stores them in batches and reports those that
// fail. An error from any function means that the import cannot go on. Not for the main thread.
class ImportSink {
public:
    // `source` names the mailbox in reports.
    ImportSink(const ActionRegistry& actions, Ref<FolderHandle> folder, std::string source,
               ImportReport& report, std::stop_token stop = {});

    // Appends to the message that is being collected.
    Status Write(std::string_view bytes);
    // Returns that message so far, and starts it again.
    Result<std::shared_ptr<const ByteFile>> TakeText();
    // Ends the message. `values` holds its flags and dates. Without a time of receipt, the message's header
    // decides. A text of fewer than five bytes is dropped.
    Status FlushMessage(NewMessage values);
    // The same for programs that keep a message's flags in its X-Mozilla-Status header. `values` holds the
    // flags of messages without one.
    Status FlushMozillaMessage(NewMessage values);
    // Ends a message that could not be read, and keeps what has been collected of it.
    Status Fail(const std::string& reason);
    void Skip();
    // Reports a problem of the next message that does not keep it from being stored.
    void Warn(const std::string& reason);
    // Runs a reader and stores the last batch, even if the reader fails. The reader's own failure is added to
    // the report.
    Status Run(const std::function<Status(ImportSink&)>& read);

    // Readers call this often. Returns a Cancelled error once the import should stop.
    Status Advance(std::uint64_t position, std::uint64_t maximum);
    std::function<void(std::uint64_t position, std::uint64_t maximum)> onProgress;

    // For a source that is kept and read again. `isStored` names the messages to skip, instead of those that
    // the folder had before the import. `onStored` receives those of each batch that are on disk. If they are
    // set, no copy is kept of a message that fails.
    std::function<bool(const ByteFile& text)> isStored;
    std::function<Status(const std::vector<std::shared_ptr<const ByteFile>>& texts)> onStored;

    const StoreContext& Context() const { return folder_->Account().Context(); }

private:
    Result<bool> WasPresent(const std::shared_ptr<const ByteFile>& text, std::chrono::sys_seconds received);
    Status StoreBatch();
    void NoteFailure(std::size_t position, const std::shared_ptr<const ByteFile>& text,
                     const std::string& reason);
    // Remembers an error that ends the whole import.
    Status Fatal(Status status);

    const ActionRegistry& actions_;
    const Ref<FolderHandle> folder_;
    const std::string source_;
    ImportReport& report_;
    const std::stop_token stop_;
    Status fatal_;

    std::string text_;
    std::shared_ptr<ByteFile> spilled_; // the beginning of a large message
    std::uint64_t spilledSize_ = 0;
    std::size_t position_ = 0; // of the last message that has ended, from 1
    std::pair<std::uint64_t, std::uint64_t> progress_{0, 0};

    std::vector<NewMessage> batch_;
    std::vector<std::size_t> positions_;
    std::uint64_t batchSize_ = 0;
};

// A mailbox of another program, or a node that only groups others.
struct TImportFolder {
    std::string name;
    std::function<Status(ImportSink&)> import = {}; // empty for a grouping node
    std::vector<TImportFolder> children = {};
};
using ImportFolders = std::vector<TImportFolder>;

// Returns the error for a source whose structure is broken.
Error SourceDamaged();

}
