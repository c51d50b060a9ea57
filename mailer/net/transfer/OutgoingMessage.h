#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "message/content/SplitMessage.h"
#include "message/rfc822/SendableMessage.h"
#include "net/transfer/MailJob.h"

namespace mailer {

// A queued message in the form in which it is sent. It holds a temporary file, so prepare one at a time.
struct OutgoingMessage {
    MessageNumber number = 0;
    Envelope envelope;               // Without the recipients in `served`.
    std::vector<std::string> served; // The recipients that an earlier attempt has reached.
    std::uint64_t size = 0;
    bool eightBit = false;
    bool deliveryStatus = false;
    std::shared_ptr<ByteFile> text;
    std::vector<MessagePiece> pieces; // Empty unless the message is split.

    std::size_t PieceCount() const { return pieces.empty() ? 1 : pieces.size(); }
    Result<std::shared_ptr<ByteFile>> OpenPiece(std::size_t index) const;
};

// Builds the sendable form and checks it against the account's rules. An error of kind Refused means that
// they forbid the message; an error's detail is a second line for the log. `attachmentFolders` are searched
// for files that the message only names. `lacksProtection` is set if it is refused because the user or a
// recipient wants it signed or encrypted, or because it is a decrypted copy; TransferContext::needsProtection
// then offers it to the user.
Result<OutgoingMessage> PrepareOutgoing(const TransferContext& context, const TUser& account,
                                        FolderHandle& outbox, const TMailMessage& stored,
                                        const std::vector<std::filesystem::path>& attachmentFolders,
                                        bool& lacksProtection);

// Returns the server id under which a queued message remembers the recipients it has reached. Messages in an
// Outbox have no other use for that field.
std::string ServedRecipientsId(const std::vector<std::string>& served);
// Returns the recipients in such an id, or nothing for any other.
std::vector<std::string> GetServedRecipients(std::string_view serverId);

}
