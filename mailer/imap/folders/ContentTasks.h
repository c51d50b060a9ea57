#pragma once

#include "imap/folders/MirrorTask.h"
#include "imap/folders/PieceDownload.h"

namespace mailer::imap {

// How much of a message must be stored locally.
enum class Content { Header, Text, Whole };

bool Lacks(const MessageRecord& record, Content content);

// Fetches what messages lack and stores it in their entries. A refused, cut or unwritable fetch stores
// nothing. The task fails if one of the messages still lacks its content at the end.
class TImapGetMessageContentTask final : public MirrorTask {
public:
    static Traits ForViewer();
    static Traits ForExport();

    // `numbers` are fetched from the last to the first.
    TImapGetMessageContentTask(Traits traits, ImapAccount& account, Mirror mirror,
                               std::vector<MessageNumber> numbers, Content content);
    bool Covers(const TImapCmdTask& newer) const override;

private:
    Status OnFolderSelected(TImapThread& connection) override;
    void OnEnded(const Status&) override;
    bool WantsWholeMessage(std::uint64_t size) const;
    // Returns false if other tasks go first; a later call fetches what is still missing.
    Result<bool> FetchBatch(TImapThread& connection, std::span<const MessageRecord> records);
    // Calls FetchBatch. Its error is of the kind Busy only if the server or the folder is busy. Some servers
    // also use a temporary refusal for a message that they cannot read. It then counts as unreadable, and
    // several must be fetched one by one.
    Result<bool> FetchReadable(TImapThread& connection, std::span<const MessageRecord> records);
    // Returns false if the folder has no other message.
    bool CanReadAnother(TImapThread& connection, Uid uid) const;
    // Returns false if the message must be fetched whole.
    Result<bool> FetchParts(TImapThread& connection, const MessageRecord& record);
    // The same for one large message.
    Result<bool> FetchInPieces(TImapThread& connection, const MessageRecord& record);
    void ShowProgress(std::uint64_t done, std::uint64_t total);
    SectionTarget Target();

    const std::vector<MessageNumber> numbers_;
    const Content content_;
    std::size_t left_;
    // Shrinks when the server hangs up, until the message that it cannot read is alone.
    std::size_t batchLimit_;
    Status firstProblem_;
    // The large message that is being fetched.
    MessageNumber largeMessage_ = 0;
    std::optional<PieceDownload> large_;
};

// Queues the downloads that the folder's settings ask for, newest message first.
Status QueueDownloads(ImapAccount& account, const Mirror& mirror);

// Fetches one part of a message, such as "2.1", into an enciphered temporary file, and waits for it. A
// StoppableReads of this thread can end that.
Result<std::shared_ptr<const ByteFile>> LoadAttachment(ImapAccount& account, const Mirror& mirror,
                                                       MessageNumber number, const std::string& section);

}
