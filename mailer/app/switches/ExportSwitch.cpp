#include <algorithm>

#include "app/switches/Switches.h"
#include "app/switches/TextNames.h"
#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "crypto/TemporaryFile.h"
#include "filters/run/MailboxLine.h"
#include "message/rfc822/HeaderDate.h"
#include "msglist/list/MessageExport.h"
#include "store/actions/MailActions.h"
#include "ui/shell/Services.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;
using platform::File;
using platform::OpenMode;

// Returns the "From " line that starts a message in a Unix mailbox.
std::string SeparatorLine(const TMailMessage& message) {
    std::string sender(message.Get(MessageField::ReplyToAddress));
    if (sender.empty()) sender = message.Get(MessageField::SenderAddress);
    if (sender.empty()) sender = "MAILER-DAEMON";
    std::ranges::replace_if(sender, IsSpace, '_');
    const LocalTime local = ToLocal(TimeOf(message.record.received));
    const std::chrono::hh_mm_ss time(local.sinceMidnight);
    return FormatPattern("From %s %s %s %2d %2.2d:%2.2d:%2.2d %4.4d\n",
                         {sender, DayName(std::chrono::weekday(local.date)), MonthName(local.date.month()),
                          unsigned(local.date.day()), time.hours().count(), time.minutes().count(),
                          time.seconds().count(), int(local.date.year())});
}

class Export {
public:
    Export(Services& services, Ref<FolderHandle> folder, const SwitchItems& items);
    Status Run(std::stop_token stop);

private:
    using Writer = std::function<Status(MessageNumber, InputStream&)>;

    Result<std::vector<MessageNumber>> Select() const;
    // Skips messages that cannot be read. An error of `write` ends the export.
    Status WriteEach(const Writer& write);
    Status WriteFiles();
    Status WriteMailbox();
    Status DeleteWritten();

    Services& services_;
    Ref<FolderHandle> folder_;
    fs::path output_;
    bool isMailbox_, overwrites_, deletes_;
    int first_, last_;
    std::uint32_t required_ = 0, excluded_ = 0;
    std::chrono::sys_seconds oldest_{};

    std::stop_token stop_;
    std::vector<MessageNumber> selected_, written_;
    std::string firstProblem_;
};

Export::Export(Services& services, Ref<FolderHandle> folder, const SwitchItems& items)
    : services_(services),
      folder_(std::move(folder)),
      output_(items.Path({"DIR", "D", "OUT", "O"})),
      isMailbox_(items.Has({"UNIX", "X"})),
      overwrites_(items.Has({"OVERRIDE", "V"})),
      deletes_(items.Has({"DEL", "DELETE", "W"})),
      first_(items.Number({"START", "S"}).value_or(0)),
      last_(items.Number({"END", "E"}).value_or(-1)) {
    const auto filter = [&](std::uint32_t flag, SwitchItems::Keys with, SwitchItems::Keys without) {
        if (items.Has(with) != items.Has(without)) (items.Has(with) ? required_ : excluded_) |= flag;
    };
    filter(MessageFlag::Read, {"READ", "R"}, {"UNREAD", "N"});
    filter(MessageFlag::Replied, {"REPLIED", "RE"}, {"UNREPLIED", "NR"});
    filter(MessageFlag::Parked, {"PARKED", "PR"}, {"UNPARKED", "UP"});
    if (const auto days = items.Number({"MAXAGE", "AGE", "A"}); days >= 0)
        oldest_ = services.clock.NowSeconds() - std::chrono::days(*days);
}

Status Export::Run(std::stop_token stop) {
    stop_ = std::move(stop);
    Result<std::vector<MessageNumber>> selected = Select();
    if (!selected) return selected.error();
    selected_ = std::move(*selected);
    if (const Status written = isMailbox_ ? WriteMailbox() : WriteFiles(); !written) return written;
    if (const Status deleted = DeleteWritten(); !deleted) return deleted;
    if (written_.size() == selected_.size()) return {};
    return Error(FormatText(NamedText::SwitchMessagesNotExported, selected_.size() - written_.size(),
                            selected_.size()) +
                 "\n" + firstProblem_);
}

Result<std::vector<MessageNumber>> Export::Select() const {
    std::vector<MessageRecord> records;
    const Status listed = folder_->OpenBase()->ForEach({}, [&](const MessageRow& row) {
        records.push_back(row.Record());
        return true;
    });
    if (!listed) return listed.error();
    const std::int64_t count = std::ssize(records), first = first_ < 0 ? count + first_ : first_,
                       last = last_ < 0 ? count + last_ : last_;
    std::vector<MessageNumber> numbers, incomplete;
    for (std::int64_t i = std::max<std::int64_t>(first, 0); i <= std::min(last, count - 1); ++i) {
        const MessageRecord& record = records[i];
        if ((record.flags & required_) != required_ || record.Is(excluded_) ||
            TimeOf(record.received) < oldest_)
            continue;
        numbers.push_back(record.number);
        if (!record.Complete()) incomplete.push_back(record.number);
    }
    if (!incomplete.empty()) folder_->FetchBodies(incomplete); // What does not arrive is reported later.
    return numbers;
}

Status Export::WriteEach(const Writer& write) {
    for (const MessageNumber number : selected_) {
        if (stop_.stop_requested()) break;
        // The copy keeps half a message out of the output if reading fails.
        const auto copy = crypto::WriteTemporaryFile([&](OutputStream& output) {
            return msglist::WriteWholeMessage(*folder_, number, services_.dataFolder, output);
        });
        if (!copy) {
            if (firstProblem_.empty()) firstProblem_ = copy.error().text;
            continue;
        }
        FileInput input(*copy);
        if (const Status written = write(number, input); !written) return written;
        written_.push_back(number);
    }
    return {};
}

Status Export::WriteFiles() {
    if (const Status made = platform::MakeFolders(output_); !made) return made;
    std::int64_t counter = msglist::HighestNumberIn(output_, ".eml");
    const Status written = WriteEach([&](MessageNumber, InputStream& input) -> Status {
        for (;;) {
            const fs::path path = output_ / FormatPattern("%8.8d.eml", {++counter});
            const auto file = File::Open(path, OpenMode::CreateNew);
            if (!file && file.error().kind == ErrorKind::Exists) continue;
            if (!file) return file.error();
            FileOutput output(**file);
            const auto copied = CopyStream(input, output);
            Status status = copied ? output.Finish() : copied.error();
            if (status && deletes_) status = (*file)->Sync();
            if (std::error_code ignored; !status) fs::remove(path, ignored);
            return status;
        }
    });
    return written ? platform::SyncFolder(output_) : written;
}

// After a failure, an existing file is as it was.
Status Export::WriteMailbox() {
    const fs::path directory = output_.parent_path();
    if (const Status made = platform::MakeFolders(directory); !made) return made;
    const fs::path path =
        overwrites_ ? FreshPathIn(directory, output_.filename().string() + ".new") : output_;
    const auto file = File::Open(path, overwrites_ ? OpenMode::CreateNew : OpenMode::Create);
    if (!file) return file.error();
    const Result<std::uint64_t> oldSize = (*file)->Size();
    if (!oldSize) return oldSize.error();

    FileOutput output(**file, *oldSize);
    Status status = WriteEach([&](MessageNumber number, InputStream& input) -> Status {
        const auto message = folder_->OpenBase()->GetMessage(number);
        if (!message) return message.error();
        Status written = output.Write((output.Position() > 0 ? "\n" : "") + SeparatorLine(**message));
        TTextReader reader(input);
        for (std::string line; written && reader.ReadLine(line);) {
            const bool isQuoted = StartsWithNoCase(line, "From ") || filters::IsMailboxSeparator(line);
            written = output.Write((isQuoted ? ">" : "") + line + "\n");
        }
        return written ? reader.GetStatus() : written;
    });
    if (status && stop_.stop_requested()) status = Error(GetLng(NamedText::SwitchStopped));
    if (status) status = output.Finish();
    if (status) status = (*file)->Sync();
    if (status)
        return overwrites_ ? platform::RenameReplacing(path, output_) : platform::SyncFolder(directory);
    if (std::error_code ignored; overwrites_)
        fs::remove(path, ignored);
    else
        (void)(*file)->Resize(*oldSize);
    return status;
}

Status Export::DeleteWritten() {
    if (!deletes_ || written_.empty()) return {};
    const auto action = services_.mainQueue.Call(
        [&services = services_, number = folder_->FolderNumber(),
         written = written_]() -> Result<MailActions::Action> {
            TMailFolder* folder = services.store.FindFolderByNumber(number);
            if (!folder) return MailActions::Action();
            return services.actions.CreateMsgDeleteAction(*folder, written);
        },
        stop_);
    if (!action) return Error(GetLng(NamedText::SwitchStopped));
    if (!*action) return action->error();
    if (!**action) return {};
    // Parked messages are refused, which is what parking is for.
    const ActionResult& result = (**action)->ExecuteAndWait(stop_);
    return result.failed.empty() && !result.whole ? Status() : Error(result.FirstProblem());
}

}

Status RunExportSwitch(Services& services, CommandLine& line, const SwitchItems& items) {
    const Result<TMailFolder*> folder = RequireFolder(services.store, items);
    if (!folder) return folder.error();
    if (!(*folder)->HasMessageBase())
        return Error(FormatText(NamedText::SwitchFolderTakesNoMessages, (*folder)->GetDisplayName()));
    if (items.Path({"DIR", "D", "OUT", "O"}).empty())
        return Error(ErrorKind::Invalid, FormatText(NamedText::SwitchNeedsItem, "OUT"));
    line.Continue([job = Export(services, (*folder)->Handle(), items)](std::stop_token stop) mutable {
        return job.Run(std::move(stop));
    });
    return {};
}

}
