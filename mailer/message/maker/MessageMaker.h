#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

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

// Signs and encrypts messages. The S/MIME and OpenPGP engines implement it.
class MessageProtector {
public:
    virtual ~MessageProtector() = default;
    // Writes the whole protected message, including its header. After an error, the output is discarded. It
    // may ask the user and take long, so call it on a worker thread.
    virtual Status Protect(std::shared_ptr<const ByteFile> plainMessage, const TUser& account, bool sign,
                           bool encrypt, OutputStream& output, std::stop_token stop = {}) = 0;
    // The same for a draft, which only its sender can read afterwards.
    virtual Status EncryptForSender(std::shared_ptr<const ByteFile> plainMessage, const TUser& account,
                                    OutputStream& output, std::stop_token stop);
    // Whether the account may have a key for this method. It returns quickly.
    virtual bool HasOwnKey(const TUser&) { return true; }
};

// While it exists, a protector encrypts what this thread makes without asking whether its sender must be able
// to read it. For messages that are made when the user may be away. Other questions still come, such as those
// for passphrases.
class NoReadabilityQuestions {
public:
    NoReadabilityQuestions() { ++count; }
    NoReadabilityQuestions(const NoReadabilityQuestions&) = delete;
    ~NoReadabilityQuestions() { --count; }

    static bool Exists() { return count > 0; }

private:
    static thread_local int count;
};

// While it exists, its function is called on this thread as soon as a protector has the passphrase of the
// key. Signing may then still take half a second, but asks nothing more unless the passphrase is wrong.
class PassphraseWatch {
public:
    explicit PassphraseWatch(std::function<void()> onEntered)
        : onEntered_(std::move(onEntered)), outer_(std::exchange(newest, this)) {}
    PassphraseWatch(const PassphraseWatch&) = delete;
    ~PassphraseWatch() { newest = outer_; }

    static void Notify() {
        if (newest) newest->onEntered_();
    }

private:
    static thread_local PassphraseWatch* newest;
    const std::function<void()> onEntered_;
    PassphraseWatch* const outer_;
};

// Sends postponed messages when they are due. The scheduler implements it.
class SendingSchedule {
public:
    virtual ~SendingSchedule() = default;
    // Returns the number of the new event, or 0 if there is none; the message then waits for the user.
    virtual std::int32_t Add(const TUser& account, std::string_view messageId, std::string_view when,
                             std::string_view caption) = 0;
};

// How the user has defined a header field.
struct HeaderItem {
    std::string name; // In the spelling that is written.
    bool isAddressList = false;
};

// Services that makers use. They must outlive the makers; missing ones are null.
struct MakerHelp {
    const platform::Clock& clock;
    const Settings* settings = nullptr;
    MessageProtector* smime = nullptr;
    MessageProtector* openPgp = nullptr;
    SendingSchedule* schedule = nullptr;
    // Looks a field up in the configuration. Called on the maker's thread.
    std::function<std::optional<HeaderItem>(std::string_view name, std::stop_token stop)> findHeaderItem{};
};

// Returns the engine to use, or null. If both methods are allowed, S/MIME is chosen unless the account has no
// certificate.
MessageProtector* ChooseProtector(const MakerHelp& help, const TUser& account, bool useSmime,
                                  bool useOpenPgp);

struct MakerOptions {
    bool sign = false, encrypt = false;
    bool useSmime = true, useOpenPgp = true; // See ChooseProtector.
    bool askReadingConfirmation = false, askReceipt = false;
    std::optional<TMsgHeaderMaker::Priority> priority;
    std::string postponedUntil; // In the scheduler's format; empty if not postponed.
    std::string messageId;      // In angle brackets. If empty, each message that is written gets a new one.
    // Marks a generated message, so that other programs do not answer it automatically.
    enum class Automatic { No, Generated, Replied } automatic = Automatic::No;
    bool isFromEditor = false; // Switches on PartStyle::alwaysNamesCharset, if wanted, and encodesFromLines.
};

// Returns "Name <address>" for the From field. The reply name and address replace missing ones.
std::string SenderOf(const TUser& account);
// Returns the same for the Reply-To field. The sender's name and address replace missing ones.
std::string ReplyAddressOf(const TUser& account);

// Builds a new message from header fields, a tree of parts and options.
//
//     TMessageMaker maker(account, help);
//     maker.SetHeader("To", "Ann <ann@example.org>");
//     maker.SetHeader("Subject", subject);
//     maker.Add(std::make_unique<TMsgMakerTextPart>(text));
//     maker.Add(std::make_unique<TMsgMakerSinglePart>(TAttach::FromFile(path)));
//     Result<std::shared_ptr<ByteFile>> message = maker.MakeFile();
//
// Bodies are streamed, so a message of any size needs little memory. Use it from one thread.
class TMessageMaker {
public:
    // Fills the sender's fields from the account; they can be changed afterwards. Pass the root user if there
    // is no account.
    TMessageMaker(Ref<TUser> account, const MakerHelp& help, std::stop_token stop = {});
    virtual ~TMessageMaker() = default;

    TUser& Account() const { return *account_; }
    // Changes the account whose settings apply. The header fields are not changed.
    void SetAccount(Ref<TUser> account) { account_ = std::move(account); }

    // Sets a field from plain text; an empty text removes it. Invalid names and the fields that the maker
    // writes itself are ignored.
    void SetHeader(std::string_view name, std::string_view text);
    // Sets a custom field that holds addresses. SetHeader recognises the standard ones.
    void SetAddressHeader(std::string_view name, std::string_view addresses);
    // LIST and FILE recipients are ordinary addresses, except for those in this text, which are expanded when
    // the message is sent. Pass only what the user entered, never text from a message or a link.
    void AllowLocalRecipients(std::string_view enteredByUser) { entered_.emplace_back(enteredByUser); }
    std::string GetHeader(std::string_view name) const;
    // Returns the names of all fields that were set.
    std::vector<std::string> HeaderNames() const;

    // Null selects the account's charset.
    void SetCharset(const Charset* charset) { charset_ = charset; }

    void Add(std::unique_ptr<TMsgMakerPart> part) { parts_.Add(std::move(part)); }
    TMsgMakerMultiPart& Parts() { return parts_; }

    MakerOptions options;

    // Writes the whole message. If signing or encrypting fails, nothing is written; after any other error,
    // the output must be discarded.
    Status Write(OutputStream& output);
    // Writes the message into an enciphered temporary file, ready to be stored.
    Result<std::shared_ptr<ByteFile>> MakeFile();

    // Returns the id of the message written last.
    const std::string& MessageId() const { return messageId_; }

protected:
    // Called once before the first write, so that a derived maker can run its template.
    virtual Status FillIn() { return {}; }

private:
    struct Field {
        std::string text;
        bool isAddresses;
    };

    PartStyle Style() const;
    std::string MakeHeader();
    void WriteFixedFields(TMsgHeaderMaker& header);
    std::map<std::string, Field, LessNoCase> CollectOtherFields() const;
    Status WritePlain(OutputStream& output);

    Ref<TUser> account_;
    MakerHelp help_;
    std::stop_token stop_;
    std::vector<std::string> entered_;
    std::map<std::string, Field, LessNoCase> fields_;
    const Charset* charset_ = nullptr;
    TMsgMakerMultiPart parts_;
    std::string messageId_;
    bool isFilled_ = false;
};

}
