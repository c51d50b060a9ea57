#include "imap/folders/ContentTasks.h"

#include "core/Texts.h"
#include "imap/folders/TextNames.h"
#include "net/transfer/MessageFile.h"
#include "store/msgbase/StoppableReads.h"

namespace mailer::imap {

namespace {

using Fetching = TImapGetMessageContentTask;

// The messages of a batch share one command and the syncs of the base.
constexpr std::size_t kBatchMessages = 100;
constexpr std::uint64_t kBatchBytes = 4 << 20;
// More would flood the lists with notices.
constexpr std::size_t kMaxShownAsFetching = 100;

Error GoneError() { return {ErrorKind::NotFound, GetLng(NamedText::ImapNotOnServer)}; }

class AttachmentTask final : public MirrorTask {
public:
    AttachmentTask(ImapAccount& account, Mirror mirror, MessageNumber number, const std::string& section)
        : MirrorTask({Text::LoadAttachment, 41}, account, std::move(mirror)),
          number_(number),
          download_(section) {}

    const std::shared_ptr<ByteFile>& File() const { return download_.File(); }

private:
    Status OnFolderSelected(TImapThread& connection) override {
        SetProgressState(State::Messages);
        const auto records = mirror_->Resolve({&number_, 1});
        if (!records) return records.error();
        if (records->empty()) return GoneError();
        const auto finished = download_.Continue(connection, records->front().imapUid,
                                                 [this](std::uint64_t done, std::uint64_t total) {
                                                     NoteLasting();
                                                     SetProgress(done, total);
                                                     SetShare(done, total);
                                                     return CheckCancelled() && !LetOthersPass();
                                                 });
        return finished ? CheckCancelled() : finished.error();
    }

    const MessageNumber number_;
    PieceDownload download_;
};

}

bool Lacks(const MessageRecord& record, Content content) {
    constexpr std::uint32_t kMissing[] = {MessageFlag::NoBody, MessageFlag::NoBody | MessageFlag::HeaderOnly,
                                          MessageFlag::Incomplete};
    return record.Is(kMissing[static_cast<int>(content)] | MessageFlag::Damaged);
}

TImapCmdTask::Traits Fetching::ForViewer() { return {Text::DownloadAMessage, 85}; }
TImapCmdTask::Traits Fetching::ForExport() { return {Text::ExportMessageTitle, 42}; }

Fetching::TImapGetMessageContentTask(Traits traits, ImapAccount& account, Mirror mirror,
                                     std::vector<MessageNumber> numbers, Content content)
    : MirrorTask(traits, account, std::move(mirror)),
      numbers_(std::move(numbers)),
      content_(content),
      left_(numbers_.size()),
      batchLimit_(kBatchMessages) {
    if (FetchRegistry* registry = account_.Context().fetching;
        registry && numbers_.size() <= kMaxShownAsFetching)
        for (const MessageNumber number : numbers_)
            registry->RegisterFetchingMessage(mirror_->Folder()->FolderNumber(), number);
}

void Fetching::OnEnded(const Status&) {
    if (FetchRegistry* registry = account_.Context().fetching;
        registry && numbers_.size() <= kMaxShownAsFetching)
        for (const MessageNumber number : numbers_)
            registry->UnregisterFetchingMessage(mirror_->Folder()->FolderNumber(), number);
}

bool Fetching::Covers(const TImapCmdTask& newer) const {
    const auto* other = Sibling<Fetching>(newer);
    return other && other->content_ <= content_ && other->numbers_ == numbers_;
}

bool Fetching::WantsWholeMessage(std::uint64_t size) const {
    using namespace AccountProperty;
    const TUser& user = account_.User();
    return !user.Get(ImapTextPartsOnly) ||
           (user.Get(ImapFetchSmallWhole) && std::cmp_less_equal(size / 1024, user.Get(ImapWholeSizeLimit)));
}

SectionTarget Fetching::Target() {
    // Giving up in the middle of a literal costs the connection, which only a large one is worth.
    return {MakeMessageFile, [this](std::uint64_t done, std::uint64_t total) {
                if (total > kMaxMessageInMemory) ShowProgress(done, total);
                return total - done > kBatchBytes ? CheckCancelled() : Status();
            }};
}

void Fetching::ShowProgress(std::uint64_t done, std::uint64_t total) {
    SetProgress(done, total);
    if (numbers_.size() != 1) return;
    SetShare(done, total);
    if (FetchRegistry* registry = account_.Context().fetching)
        registry->SetProgress(mirror_->Folder()->FolderNumber(), numbers_.front(), {done, total});
}

Result<bool> Fetching::FetchInPieces(TImapThread& connection, const MessageRecord& record) {
    if (std::exchange(largeMessage_, record.number) != record.number || !large_) large_.emplace("");
    bool hasPiece = false;
    const auto isComplete =
        large_->Continue(connection, record.imapUid, [&](std::uint64_t done, std::uint64_t total) {
            hasPiece = true;
            NoteLasting();
            ShowProgress(done, total);
            return CheckCancelled() && !LetOthersPass();
        });
    if (connection.GetClient().HasHungUp() && !hasPiece) mirror_->Unreadable().NoteHangUp(record.imapUid);
    if (!isComplete) return isComplete;
    if (const Status goesOn = CheckCancelled(); !goesOn) return goesOn.error();
    if (!*isComplete) return false;
    const std::shared_ptr<const ByteFile> file = large_->File();
    large_.reset();
    const auto stored = mirror_->Folder()->OpenBase()->StoreBody(record.number, file, BodyPart::Whole);
    return stored ? Result<bool>(true) : stored.error();
}

Result<bool> Fetching::FetchParts(TImapThread& connection, const MessageRecord& record) {
    std::optional<PartStructure> structure;
    Sections sections;
    const auto take = [&](TImapMessage& message) {
        if (message.uid != record.imapUid) return Status();
        if (message.structure) structure = std::move(message.structure);
        sections.merge(message.sections);
        return Status();
    };
    if (auto asked = connection.Fetch({record.imapUid}, "UID RFC822.SIZE FLAGS BODYSTRUCTURE", take); !asked)
        return asked.error();
    const auto needed = structure ? SectionsForText(*structure) : std::nullopt;
    if (!needed) return false;
    std::string items = "UID FLAGS BODY.PEEK[HEADER]";
    for (const std::string& section : *needed) items += " BODY.PEEK[" + section + "]";
    if (auto fetched = connection.Fetch({record.imapUid}, items, take, Target()); !fetched)
        return fetched.error();

    std::uint64_t size = 0;
    for (const auto& [name, file] : sections) size += file->Size().ValueOr(0);
    const auto file = MakeMessageFile(size);
    if (!file) return file.error();
    FileOutput output(**file);
    if (!WritePartialMessage(*structure, sections, output) || !output.Finish()) return false;
    if (auto stored = mirror_->Folder()->OpenBase()->StoreBody(record.number, *file, BodyPart::SomeParts);
        !stored)
        return stored.error();
    return true;
}

Result<bool> Fetching::FetchBatch(TImapThread& connection, std::span<const MessageRecord> records) {
    std::map<Uid, MessageNumber> wanted;
    std::vector<Uid> uids;
    std::optional<Error> gone; // Set if a large message, or the rest of it, is not on the server.
    // A header or a part does not replace a damaged copy, which is then fetched again in each run.
    const bool isLasting = std::ranges::none_of(
        records, [](const MessageRecord& record) { return record.Is(MessageFlag::Damaged); });
    for (const MessageRecord& record : records) {
        const bool isBegun = large_ && largeMessage_ == record.number;
        if (content_ == Content::Text && !isBegun && !WantsWholeMessage(record.size)) {
            const auto isDone = FetchParts(connection, record);
            if (connection.GetClient().HasHungUp()) mirror_->Unreadable().NoteHangUp(record.imapUid);
            if (!isDone) return isDone.error();
            if (*isDone) {
                if (isLasting) NoteLasting();
                continue;
            }
        }
        if (content_ != Content::Header && record.size > kMaxMessageInMemory) {
            const auto isComplete = FetchInPieces(connection, record);
            // It must not keep the others from being fetched.
            if (!isComplete && isComplete.error().kind == ErrorKind::NotFound)
                gone = isComplete.error();
            else if (!isComplete || !*isComplete)
                return isComplete;
            continue;
        }
        wanted.emplace(record.imapUid, record.number);
        uids.push_back(record.imapUid);
    }
    const bool isHeader = content_ == Content::Header;
    std::vector<NewBody> bodies;
    const auto take = [&](TImapMessage& message) {
        const auto number = wanted.find(message.uid);
        const auto file = message.sections.find(isHeader ? "HEADER" : "");
        // Some servers send an empty text for a message that has just been expunged.
        if (number == wanted.end() || file == message.sections.end() || file->second->Size().ValueOr(0) == 0)
            return Status();
        bodies.push_back({number->second, file->second, isHeader ? BodyPart::Header : BodyPart::Whole});
        wanted.erase(number);
        return Status();
    };
    const Status fetched = connection.Fetch(
        uids, isHeader ? "UID FLAGS BODY.PEEK[HEADER]" : "UID FLAGS BODY.PEEK[]", take, Target());
    if (connection.GetClient().HasHungUp()) {
        if (records.size() == 1) mirror_->Unreadable().NoteHangUp(records.front().imapUid);
        batchLimit_ = std::max<std::size_t>(records.size() / 10, 1);
    }
    if (!fetched) return fetched.error();
    if (const auto stored = mirror_->Folder()->OpenBase()->StoreBodies(bodies); !stored)
        return stored.error();
    if (isLasting && !bodies.empty()) NoteLasting();
    if (gone) return *gone;
    return wanted.empty() ? Result<bool>(true) : GoneError();
}

bool Fetching::CanReadAnother(TImapThread& connection, Uid uid) const {
    const auto entries = mirror_->ReadEntries(account_.StopToken());
    if (!entries) return false;
    std::vector<Uid> others;
    for (const auto& entry : *entries)
        if (entry.uid != uid && !mirror_->Unreadable().Contains(entry.uid)) others.push_back(entry.uid);
    if (others.empty()) return false;
    bool isRead = false;
    const auto take = [&](TImapMessage& message) {
        isRead |= message.uid != uid && !message.sections.empty();
        return Status();
    };
    // Damaged messages are often neighbours.
    return std::ranges::any_of(std::set{others.front(), others.back()}, [&](Uid other) {
        return connection.Fetch({other}, "UID BODY.PEEK[]<0.1>", take, {MakeMessageFile}) && isRead;
    });
}

Result<bool> Fetching::FetchReadable(TImapThread& connection, std::span<const MessageRecord> records) {
    const auto isPutOff = [&](const Result<bool>& fetched) {
        return !fetched && !connection.IsBroken() && connection.WasRefused() &&
               fetched.error().kind == ErrorKind::Busy;
    };
    auto fetched = FetchBatch(connection, records);
    if (!isPutOff(fetched)) return fetched;
    if (records.size() == 1) {
        const Uid uid = records.front().imapUid;
        // A limit says nothing about the message, even if the server sends another one meanwhile.
        if (connection.WasThrottled() || !CanReadAnother(connection, uid)) return fetched;
        fetched = FetchBatch(connection, records);
        if (connection.WasThrottled()) return fetched;
        // Some servers hang up when they are asked again.
        if (fetched || (!isPutOff(fetched) && !connection.GetClient().HasHungUp())) return fetched;
        mirror_->Unreadable().NotePutOff(uid);
        NoteLasting(); // The message is left out for now.
    }
    return Error(ErrorKind::Refused, fetched.error().text, fetched.error().detail);
}

Status Fetching::OnFolderSelected(TImapThread& connection) {
    SetProgressState(State::Messages);
    while (left_ > 0) {
        if (auto goesOn = CheckCancelled(); !goesOn) return goesOn;
        if (numbers_.size() > 1) SetShare(numbers_.size() - left_, numbers_.size());
        std::vector<MessageRecord> batch;
        std::size_t left = left_;
        for (std::uint64_t bytes = 0; left > 0 && batch.size() < batchLimit_ && bytes < kBatchBytes;) {
            const auto records = mirror_->Resolve({&numbers_[--left], 1});
            if (!records) return records.error();
            if (records->empty() && firstProblem_) firstProblem_ = GoneError();
            if (records->empty() || !Lacks(records->front(), content_)) continue;
            if (!mirror_->Unreadable().Contains(records->front().imapUid))
                bytes += batch.emplace_back(records->front()).size;
            else if (firstProblem_)
                firstProblem_ = Error(ErrorKind::Refused,
                                      FormatText(NamedText::ImapUnreadableMessage, mirror_->DisplayName()));
        }
        Status done;
        // Returns false if the task must stop for now. Without an error, other tasks go first.
        const auto fetch = [&](std::span<const MessageRecord> records) -> bool {
            const auto isComplete = FetchReadable(connection, records);
            if (isComplete) return *isComplete;
            const bool mustStop = connection.IsBroken() || isComplete.error().kind == ErrorKind::Busy;
            if (done || mustStop) done = isComplete.error();
            return !mustStop;
        };
        if (!fetch(batch)) return done;
        // One message that the server cannot read must not hold up the others.
        if (!done && done.error().kind == ErrorKind::Refused && batch.size() > 1) {
            done = {};
            for (const MessageRecord& record : batch)
                if (!fetch({&record, 1})) {
                    if (connection.IsBroken() || (!done && done.error().kind == ErrorKind::Busy)) return done;
                    if (firstProblem_) firstProblem_ = done;
                    return {};
                }
        }
        if (firstProblem_) firstProblem_ = done;
        left_ = left;
        if (left_ > 0 && Yield()) return {};
    }
    return firstProblem_;
}

Status QueueDownloads(ImapAccount& account, const Mirror& mirror) {
    const DownloadOptions options = mirror->GetSettings().download;
    if (options.read == DownloadKind::Headers && options.unread == DownloadKind::Headers) return {};
    const auto entries = mirror->ReadEntries(account.StopToken());
    if (!entries) return entries.error();
    const struct {
        DownloadKind kind;
        Content content;
        int priority;
    } kKinds[] = {{DownloadKind::Text, Content::Text, 5}, {DownloadKind::Whole, Content::Whole, 4}};
    for (const auto& [kind, content, priority] : kKinds) {
        std::vector<MessageNumber> numbers;
        for (const auto& entry : *entries)
            if ((entry.flags & MessageFlag::Read ? options.read : options.unread) == kind &&
                Lacks({.flags = entry.flags}, content))
                numbers.push_back(entry.number);
        if (numbers.empty()) continue;
        const TImapCmdTask::Traits traits{Text::DownloadAMessage, priority,
                                          TImapCmdTask::Urgency::Dispensable};
        const auto download =
            std::make_shared<Fetching>(traits, account, mirror, std::move(numbers), content);
        download->WaitWhileBusy();
        account.Add(download);
    }
    return {};
}

Result<std::shared_ptr<const ByteFile>> LoadAttachment(ImapAccount& account, const Mirror& mirror,
                                                       MessageNumber number, const std::string& section) {
    if (section.find_first_not_of("0123456789.") != section.npos) return GoneError();
    const auto task = std::make_shared<AttachmentTask>(account, mirror, number, section);
    account.Add(task, ImapAccount::Trigger::MessageContent);
    const Status done =
        task->WaitUnlessStopped([&] { return account.StopToken().stop_requested() || !CheckStop(); });
    if (!done) return done.error();
    return task->File();
}

}
