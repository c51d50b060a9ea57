/*
 * Takes messages from a reader and stores them in one folder, batch by batch. The reader calls
 * Write for the pieces of a message, then a Flush function or Fail; FlushMessage leaves out what
 * is there already and fills the batch, and StoreBatch runs the store action and sorts its results
 * into the report. `position_` counts the items of the source so that reports can name them. The
 * first fatal error stays in `fatal_` and is what Run returns, while trouble with a single message
 * goes to the report.
 */
#include "backup/import/ImportSink.h"

#include "backup/import/MozillaStatus.h"
#include "backup/import/TextNames.h"
#include "core/AccountEvents.h"
#include "core/Ascii.h"
#include "core/CountText.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Texts.h"
#include "crypto/TemporaryFile.h"
#include "message/rfc822/MessageFile.h"
#include "store/actions/StandardActions.h"
#include "store/tracking/ServerMoves.h"

namespace mailer::backup {
namespace {

constexpr std::size_t kSmallestMessage = 5, kLargestInMemory = 4 << 20;
// A batch is stored as soon as it reaches one of the two.
struct BatchLimits {
    std::size_t count, size;
};
constexpr BatchLimits kLocalBatch{2000, 16 << 20};
// Uploading takes long, and the user sees its progress only after each batch.
constexpr BatchLimits kServerBatch{25, 1 << 20};
constexpr std::string_view kKeptDirectory = "Not imported";
constexpr std::size_t kLargestHeader = 64 << 10; // The field is near the beginning.

std::string FindMozillaStatus(const ByteFile& message) {
    std::string header(kLargestHeader, '\0');
    header.resize(message.ReadAt(0, header.data(), header.size()).ValueOr(0));
    for (std::string_view line : SplitLines(header)) {
        // The empty line ends the header. A field of that name in the text must not count.
        if (line.empty()) break;
        if (EqualNoCase(CutToken(line, ':'), "X-Mozilla-Status")) return std::string(line);
    }
    return {};
}

}

Error SourceDamaged() { return Error(ErrorKind::Damaged, GetLng(NamedText::ImportSourceDamaged)); }

void ImportReport::AddProblem(std::string text) {
    // Further texts are dropped, while the counts in the report go on.
    if (problems.size() < kMaxProblems) problems.push_back(std::move(text));
}

std::string ImportReport::ToText(std::size_t problemCount) const {
    std::vector<std::string> lines{FormatText(Text::MessageSConverted, FormatCount(stored.size()))};
    if (skipped) lines.push_back(FormatText(NamedText::ImportSkippedCount, FormatCount(skipped)));
    if (failed) lines.push_back(FormatText(NamedText::ImportFailedCount, FormatCount(failed)));
    if (!keptIn.empty()) lines.push_back(FormatText(NamedText::ImportKeptIn, keptIn.string()));
    if (!problems.empty()) lines.emplace_back();
    // One turn beyond problemCount adds the ellipsis: with 12 problems and a count of 10, turns 0
    // to 9 print texts and turn 10 the "…". With just 10 problems, the size ends the loop first.
    for (std::size_t i = 0; i < problems.size() && i <= problemCount; ++i)
        lines.push_back(i < problemCount ? problems[i] : "\u2026");
    return Join(lines, "\n");
}

ImportSink::ImportSink(const ActionRegistry& actions, Ref<FolderHandle> folder, std::string source,
                       ImportReport& report, std::stop_token stop)
    : actions_(actions),
      folder_(std::move(folder)),
      source_(std::move(source)),
      report_(report),
      stop_(std::move(stop)) {}

Status ImportSink::Fatal(Status status) {
    // `fatal_` is true while all is well, so the first error is kept and later ones do not replace
    // it. The caller gets its own status back.
    if (fatal_) fatal_ = status;
    return status;
}

Status ImportSink::Advance(std::uint64_t position, std::uint64_t maximum) {
    progress_ = {position, maximum};
    if (onProgress) onProgress(position, maximum);
    return stop_.stop_requested() ? Fatal(Error(ErrorKind::Cancelled, GetLng(NamedText::ImportCancelled)))
                                  : Status();
}

Status ImportSink::Write(std::string_view bytes) {
    text_ += bytes;
    // A message of 5 MiB that comes in pieces of 1 MiB is written out after the fourth. The fifth
    // waits in text_ until TakeText appends it at offset 4 MiB.
    if (text_.size() < kLargestInMemory) return {};
    if (!spilled_) {
        auto file = crypto::MakeTemporaryFile();
        if (!file) return Fatal(file.error());
        spilled_ = std::move(*file);
    }
    const Status written = spilled_->WriteAt(spilledSize_, text_);
    spilledSize_ += text_.size();
    text_.clear();
    return Fatal(written);
}

Result<std::shared_ptr<const ByteFile>> ImportSink::TakeText() {
    std::shared_ptr<ByteFile> file = std::exchange(spilled_, nullptr);
    // Also sets spilledSize_ back, so that the next large message starts at offset 0 of its own
    // file.
    const Status written = file ? Fatal(file->WriteAt(std::exchange(spilledSize_, 0), text_)) : Status();
    if (!file) file = std::make_shared<MemoryFile>(text_);
    text_.clear();
    if (!written) return written.error();
    return file;
}

Status ImportSink::FlushMessage(NewMessage values) {
    // With `raw` set, the collected text is left alone, so a caller that used Write must have
    // taken it first, as FlushMozillaMessage does.
    const auto text = values.raw ? values.raw : TakeText();
    if (!text) return text.error();
    const std::uint64_t size = (*text)->Size().ValueOr(0);
    if (size < kSmallestMessage) return {};
    // Has to come before WasPresent, which is given this time.
    if (values.received == std::chrono::sys_seconds()) values.received = FindArrivalTime(**text);
    const Result<bool> isThere = isStored ? isStored(**text) : WasPresent(*text, values.received);
    if (!isThere) return Fatal(isThere.error());
    if (*isThere) {
        ++report_.alreadyThere;
        Skip();
        return {};
    }
    // A message marked as deleted is not uploaded, while a local folder takes it with its flag.
    if (values.flags & MessageFlag::Deleted && folder_->IsServerFolder()) {
        Skip();
        return {};
    }
    values.raw = *text;
    batch_.push_back(std::move(values));
    // Grows in step with batch_, since StoreBatch finds the place in the source by the same index.
    positions_.push_back(++position_);
    // A message in a temporary file also takes one of the few open files.
    batchSize_ += dynamic_cast<const MemoryFile*>(text->get())
                      ? size
                      : std::max<std::uint64_t>(size, kLocalBatch.size / 100);
    // A small message in a file counts as 16777216 / 100 = 167772 bytes, so about a hundred of
    // them fill a local batch.
    const BatchLimits& limits = folder_->IsServerFolder() ? kServerBatch : kLocalBatch;
    return batch_.size() >= limits.count || batchSize_ >= limits.size ? StoreBatch() : Status();
}

Result<bool> ImportSink::WasPresent(const std::shared_ptr<const ByteFile>& text,
                                    std::chrono::sys_seconds received) {
    const bool isOnServer = folder_->IsServerFolder();
    FolderBase base = folder_->OpenBase();
    // The list is made at the first message for a folder and kept in the report for later
    // mailboxes, so what this import stores does not count as present.
    auto known = report_.present.find(folder_->FolderNumber());
    if (known == report_.present.end()) {
        // The local copy may lack what the server has, or still have what another program has deleted there.
        if (isOnServer && !ListServerMoves(folder_->Account(), stop_, folder_.get()))
            return stop_.stop_requested() ? Error(ErrorKind::Cancelled, GetLng(NamedText::ImportCancelled))
                                          : Error(GetLng(NamedText::ImportNotListed));
        auto present = PresentMessages::Of(base.base, {.onServer = isOnServer});
        // An empty list then takes its place and nothing counts as present, which may store a
        // message twice but leaves none out.
        if (!present) LogError("Import", present.error().text);
        known =
            report_.present.emplace(folder_->FolderNumber(), present ? *present : PresentMessages()).first;
    }
    return known->second.Has(base.base, text, received).ValueOr(false);
}

Status ImportSink::FlushMozillaMessage(NewMessage values) {
    if (!values.raw) {
        auto text = TakeText();
        if (!text) return text.error();
        values.raw = std::move(*text);
    }
    values.flags = FlagsOfMozillaStatus(FindMozillaStatus(*values.raw), values.flags);
    return FlushMessage(std::move(values));
}

Status ImportSink::Fail(const std::string& reason) {
    const auto text = TakeText();
    if (!text) return text.error();
    // The failure is noted and Fail returns success, so the reader goes on with the next message.
    NoteFailure(++position_, *text, reason);
    return {};
}

void ImportSink::Skip() {
    ++position_;
    ++report_.skipped;
}

void ImportSink::Warn(const std::string& reason) {
    // The message has not ended yet, so its number is one ahead: after three messages this names
    // message 4.
    report_.AddProblem(FormatText(NamedText::ImportProblemAt, source_, position_ + 1, reason));
}

void ImportSink::NoteFailure(std::size_t position, const std::shared_ptr<const ByteFile>& text,
                             const std::string& reason) {
    ++report_.failed;
    report_.AddProblem(FormatText(NamedText::ImportProblemAt, source_, position, reason));
    if (onStored) return;
    const std::filesystem::path directory = Context().dataFolder / kKeptDirectory;
    if (text->Size().ValueOr(0) == 0 || !platform::MakeFolders(directory)) return;
    const std::string name =
        source_ + "-" + std::to_string(position) + (Context().files.Enciphered() ? ".esg" : ".eml");
    const auto file = Context().files.Open(FreshPathIn(directory, name), platform::OpenMode::CreateNew);
    if (!file) return;
    FileInput input(text);
    FileOutput output(**file);
    // Set once a copy is complete, so the report does not name a directory for a text that was not
    // kept.
    if (CopyStream(input, output) && output.Finish()) report_.keptIn = directory;
}

Status ImportSink::StoreBatch() {
    // Emptied before storing, so that Run cannot store a failed batch a second time.
    const std::vector<NewMessage> batch = std::exchange(batch_, {});
    const std::vector<std::size_t> positions = std::exchange(positions_, {});
    batchSize_ = 0;
    if (batch.empty()) return {};
    const auto action = actions_.CreateStoreAction(folder_);
    if (!action) return Fatal(Error(GetLng(Text::CouldNotWriteToThe)));
    action->messages = batch;
    const ActionResult& result = action->ExecuteAndWait(stop_);

    const TUser& account = folder_->Account();
    std::vector<std::shared_ptr<const ByteFile>> texts;
    for (std::size_t i = 0; i < result.done.size(); ++i) {
        // The action numbers the messages of a batch from 1.
        const std::size_t index = result.done[i] - 1;
        texts.push_back(batch[index].raw);
        report_.stored.push_back(
            {i < result.copies.size() ? result.copies[i] : 0, batch[index].raw->Size().ValueOr(0)});
        if (account.Get(AccountProperty::VerboseLog))
            PostLogEvent({.time = Context().clock.NowSeconds(),
                          .account = account.Number(),
                          .accountName = account.GetName(),
                          .text = FormatText(NamedText::ImportLogLine, positions[index], source_,
                                             folder_->DisplayName())});
    }
    if (onProgress) onProgress(progress_.first, progress_.second);
    // Comes before the checks below, so the source learns what is on disk even if the import ends
    // here.
    if (const Status noted = onStored ? onStored(texts) : Status(); !noted) return Fatal(noted);
    // As the stop has been requested, Advance records and returns the Cancelled error.
    if (stop_.stop_requested()) return Advance(0, 0);
    // If the folder takes nothing, as on a full disk, the rest of the source is not copied into single files.
    if (result.whole || result.stopped)
        return Fatal(Error(GetLng(Text::CouldNotWriteToThe) + "\n" + result.FirstProblem()));
    for (const auto* problems : {&result.refused, &result.failed})
        for (const auto& [place, reason] : *problems)
            NoteFailure(positions[place - 1], batch[place - 1].raw, reason);
    return {};
}

Status ImportSink::Run(const std::function<Status(ImportSink&)>& read) {
    const Status done = read(*this);
    // The last batch is stored unless a fatal error came before. The reader's own failure is then
    // a line in the report and Run still succeeds, so that the next mailbox can follow.
    if (fatal_ && StoreBatch() && !done) report_.AddProblem(source_ + ": " + done.error().text);
    // Goes around AddProblem, which would drop the text if the list were full, and would put it
    // last.
    if (!fatal_) report_.problems.insert(report_.problems.begin(), source_ + ": " + fatal_.error().text);
    return fatal_;
}

}
