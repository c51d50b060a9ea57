#pragma once

#include <filesystem>
#include <set>
#include <span>
#include <stop_token>

#include "core/base/Streams.h"
#include "core/tasks/SmallTask.h"
#include "store/folders/FolderHandle.h"
#include "ui/shell/MessageId.h"

namespace mailer {
class MailStore;
class TMsgContent;
namespace templates {
struct TemplateHelp;
}
}

namespace mailer::msglist {

// Writes a stored message as other programs expect it: as it was received, but with any files that it only
// names embedded.
Status WriteWholeMessage(FolderHandle& folder, MessageNumber number, const std::filesystem::path& dataFolder,
                         OutputStream& output);

// Returns the largest number that is the name of a file with this extension in the directory, or 0.
std::int64_t HighestNumberIn(const std::filesystem::path& directory, std::string_view extension);

struct ExportTarget {
    enum class Format {
        NumberedFiles, // one for each message, in the directory `path`
        Message,
        Mailbox,
        Text,
        Html,
    };
    Format format = Format::Message;
    std::filesystem::path path;
    bool appends = false;
    std::string extension = {}; // of numbered files, with its dot
};

// Writes messages to files, on a worker thread. Messages that are stored only in part are fetched first. An
// existing file is changed only if the export runs to its end.
class TStdMsgExportAction final : public TSmallTask {
public:
    // The store and `help` must outlive the run. Without `help`, plain text is written without a template.
    TStdMsgExportAction(MailStore& store, const templates::TemplateHelp* help,
                        std::vector<MessageId> messages, ExportTarget target);

    void Execute() override;
    bool Cancel() override { return stop_.request_stop(), true; }

    // These are valid after the run.
    const Status& GetStatus() const { return status_; }
    // One line for each message that was left out: its subject and the reason.
    const std::vector<std::string>& Skipped() const { return skipped_; }

private:
    Status WriteSharedFile();
    // Calls `write` for each message that can be read. An error of `write` ends the export.
    Status ForEachMessage(const std::function<Status(const Ref<TMsgContent>&)>& write);
    void FetchIncomplete() const;
    Result<Ref<TMsgContent>> Load(FolderHandle& folder, const TMailMessage& message) const;
    Status WriteNumbered(const TMsgContent& content);
    Status WriteText(const Ref<TMsgContent>& content, OutputStream& output) const;
    Status WriteHtml(const TMsgContent& content, OutputStream& output) const;

    MailStore& store_;
    const templates::TemplateHelp* const help_;
    std::vector<MessageId> messages_;
    const ExportTarget target_;
    std::stop_source stop_;
    std::int64_t nextNumber_ = 0;
    Status status_;
    std::vector<std::string> skipped_;
};

}
