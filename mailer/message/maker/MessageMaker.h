#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "core/Ascii.h"
#include "core/Ref.h"
#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "core/platform/Clock.h"
#include "message/maker/HeaderMaker.h"
#include "message/maker/MakerParts.h"
#include "store/accounts/Account.h"
#include "store/config/Settings.h"

namespace mailer {

// Signs and encrypts. The engines for S/MIME and OpenPGP fill it in.
class MessageProtector {
public:
    virtual ~MessageProtector() = default;
    // Writes the protected message, header and all. On an error nothing of what it wrote is used.
    virtual Status Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser& account, bool sign,
                           bool encrypt, OutputStream& output) = 0;
};

// Sends messages that wait for their hour. The scheduler fills it in.
class SendingSchedule {
public:
    virtual ~SendingSchedule() = default;
    // Gives the number of the event, 0 when there will be none: then the message waits for the user.
    virtual std::int32_t Add(const TUser& account, std::string_view messageId, std::string_view when,
                             std::string_view caption) = 0;
};

// What makers ask of the rest of the program. It outlives them; what is missing stays null.
struct MakerHelp {
    const platform::Clock& clock;
    const Settings* settings = nullptr;
    MessageProtector* smime = nullptr;
    MessageProtector* openPgp = nullptr;
    SendingSchedule* schedule = nullptr;
};

struct MakerOptions {
    bool sign = false, encrypt = false;
    bool useSmime = true, useOpenPgp = true; // S/MIME when both can do it
    bool askReadingConfirmation = false, askReceipt = false;
    std::optional<TMsgHeaderMaker::Priority> priority;
    std::string postponedUntil; // as the scheduler reads it; empty: it may leave at once
    // Written by the program itself: others don't answer it automatically.
    enum class Automatic { No, Generated, Replied } automatic = Automatic::No;
};

// "Name <address>" of who writes with an account. The address for answers takes the place of a missing one.
std::string SenderOf(const TUser& account);
// Returns the same for the Reply-To field; the sender's name and address stand in for missing ones.
std::string ReplyAddressOf(const TUser& account);

// A new message: header fields, a tree of parts, and what is to happen with them.
//
//     TMessageMaker maker(account, help);
//     maker.SetHeader("To", "Ann <ann@example.org>");
//     maker.SetHeader("Subject", subject);
//     maker.Add(std::make_unique<TMsgMakerTextPart>(text));
//     maker.Add(std::make_unique<TMsgMakerSinglePart>(TAttach::FromFile(path)));
//     Result<std::shared_ptr<ByteFile>> message = maker.MakeFile();
//
// Bodies are read while they are written, so that a message of any size needs little memory. One thread.
class TMessageMaker {
public:
    // Without an account of its own a message is made for the root user. The sender's fields are filled from
    // the account; they can be set to something else.
    TMessageMaker(Ref<TUser> account, const MakerHelp& help);
    virtual ~TMessageMaker() = default;

    TUser& Account() const { return *account_; }
    // Changes whose settings apply. The header fields stay as they are.
    void SetAccount(Ref<TUser> account) { account_ = std::move(account); }

    // Text as people write it; an empty one takes the field away. Ignored for fields that the maker writes
    // itself, and for names that are none.
    void SetHeader(std::string_view name, std::string_view text);
    // The same for a field of the user's own that holds addresses; of the usual ones it is known.
    void SetAddressHeader(std::string_view name, std::string_view addresses);
    std::string GetHeader(std::string_view name) const;
    // Returns the names of all fields that were set.
    std::vector<std::string> HeaderNames() const;

    // Null: the account's.
    void SetCharset(const Charset* charset) { charset_ = charset; }

    void Add(std::unique_ptr<TMsgMakerPart> part) { parts_.Add(std::move(part)); }
    TMsgMakerMultiPart& Parts() { return parts_; }

    MakerOptions options;

    // Writes the whole message. When it is to be signed or encrypted and can't be, the error says so and
    // nothing is written; after any other error what was written is not to be used.
    Status Write(OutputStream& output);
    // Into a private file without a name, ready to be stored.
    Result<std::shared_ptr<ByteFile>> MakeFile();

    // Of the message that was written last.
    const std::string& MessageId() const { return messageId_; }

protected:
    // For makers that get their texts from a template: called once, before the first writing.
    virtual Status FillIn() { return {}; }

private:
    struct Field {
        std::string text;
        bool isAddresses;
    };

    PartStyle Style() const;
    MessageProtector* FindProtector() const;
    std::string MakeHeader();
    Status WritePlain(OutputStream& output);

    Ref<TUser> account_;
    MakerHelp help_;
    std::map<std::string, Field, LessNoCase> fields_;
    const Charset* charset_ = nullptr;
    TMsgMakerMultiPart parts_;
    std::string messageId_;
    bool isFilled_ = false;
};

}
