#pragma once

#include <functional>

#include "editor/draft/Draft.h"
#include "message/maker/MessageMaker.h"

namespace mailer::editor {

// What a recipient's settings say about protection.
namespace RecipientSecurity {
inline constexpr std::uint16_t Sign = 0x0005, Encrypt = 0x000A;
inline constexpr std::uint16_t UseSmime = 0x0010, UsePgp = 0x0020, NeverSmime = 0x0040, NeverPgp = 0x0080;
inline constexpr std::uint16_t AlwaysPgpMime = 0x0100, NeverPgpMime = 0x0200, PgpMimeIfNeeded = 0x0400;
}

// The scheduler's events for postponed messages. Main thread only.
class PostponedEvents {
public:
    // Returns a number for an event that does not exist yet, to be written into the message.
    virtual std::int32_t Reserve() = 0;
    // Creates that event. Called once, after the message has been stored.
    virtual Status Create(std::int32_t event, const TUser& account, std::string_view messageId,
                          std::string_view delay, std::string_view caption) = 0;
    virtual void Remove(std::int32_t event) = 0;

protected:
    ~PostponedEvents() = default;
};

// What other features add to the editor. They find it through Services::interfaces and fill it in at
// start-up. Asking for something that is missing fails with a message.
//
// S/MIME and PGP/MIME come from MakerHelp. Every protector gets the message with its Bcc field, and must keep
// the keys of those recipients from the others.
struct EditorHooks {
    // Returns bits of RecipientSecurity. Called on any thread.
    std::function<std::uint16_t(std::string_view address)> getRecipientSecurity = {};
    // Protects the text in place. It is never asked to encrypt more than one plain text.
    MessageProtector* inlineOpenPgp = nullptr;
    PostponedEvents* events = nullptr;
    // Checks a finished message on a worker thread. An error keeps it from being stored.
    std::function<Status(std::shared_ptr<const ByteFile> message, const TUser& account)> checkForViruses = {};
    // Returns an encrypted message as it would be without encryption, on a worker thread. It fails unless all
    // of the message can be decrypted. The error is NotFound if nothing in it is encrypted.
    std::function<Result<std::shared_ptr<const ByteFile>>(const TRFCMessage&, std::stop_token)> decrypt = {};
};

struct Protection {
    bool sign = false, encrypt = false;
    MessageProtector* protector = nullptr;
    bool isForSender = false; // Only the sender can read it.
};

// Decides how a finished message is protected. Fails if what is asked for cannot cover the whole message.
Result<Protection> ChooseProtection(const Draft& draft, const TEditContent& content, const MakerHelp& help,
                                    const EditorHooks& hooks);
// The same for a draft that is kept on a server, where it must not be readable if it is to be encrypted.
Result<Protection> ChooseDraftProtection(const Draft& draft, const MakerHelp& help);

struct AssemblyRequest {
    Draft draft;
    TEditContent content;
    bool isDraft = true;
    Protection protection = {};
    std::int32_t event = 0; // the reserved event of a postponed message
};

struct AssembledMessage {
    std::shared_ptr<ByteFile> file;
    std::string messageId;
};

// Writes the message into an enciphered temporary file, streaming its attachments. Any thread.
Result<AssembledMessage> AssembleMessage(const AssemblyRequest& request, const MakerHelp& help,
                                         std::stop_token stop = {});

}
