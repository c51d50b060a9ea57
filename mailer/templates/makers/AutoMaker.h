#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "core/AccountEvents.h"
#include "core/tasks/SmallTask.h"
#include "message/maker/MakerSource.h"
#include "message/maker/ReadingConfirmation.h"
#include "message/rfc822/AddressList.h"
#include "templates/TemplateHelp.h"
#include "templates/TemplateState.h"

// Messages that are made from a template and stored without an editor.
//
//     TAutoReplyMaker reply(help, std::make_shared<TMessageMakerSource>(folder, number));
//     reply.templateText = text;
//     const Result<StoredMessage> stored = reply.Run(stop);
namespace mailer::templates {

class TMessageMakerTpl;

enum class StoreMode {
    StoreOnly = 0,
    SendNow = 1,
    Queue = 2,
    AsAccount = 3, // send now, unless the account defers delivery
    Park = 4,
    Edit = 5, // park it and open an editor
};

// The extra text (MessageField::Extra) of a draft for which the user must choose the account.
inline constexpr std::string_view kNeedsAccount = "needs account";

struct StoredMessage {
    Ref<FolderHandle> folder;
    MessageNumber number = 0;
};

// Makes a new message. With a source it is marked as automatic, and it is refused if it would answer
// automatic mail.
class TMsgAutoMaker : public TSmallTask {
public:
    // Either a source or `account` is needed.
    explicit TMsgAutoMaker(const TemplateHelp& help, std::shared_ptr<TMessageMakerSource> source = {});

    // Null stands for the account that the source belongs to or, in a common folder, was sent to.
    Ref<TUser> account;
    Ref<FolderHandle> targetFolder; // null: the account's Outbox
    StoreMode storeMode = StoreMode::AsAccount;
    std::string templateText;

    // These are data, not template text.
    std::string to, cc, bcc;
    bool recipientsEnteredByUser = false; // Only then are their LIST and FILE entries expanded on sending.
    bool needsRecipients =
        false; // Without it, a message for which the template names no recipient either is not stored.
    // Called with the recipients in To, Cc and Bcc before the message is written. It may remove some; an
    // error ends the task. `messageId` is the Message-ID or, for a redirection, the Resent-Message-ID.
    std::function<Status(std::span<TRFCAddressList> recipients, const std::string& messageId)>
        chooseRecipients;
    // If the program ends before a server has stored the message, it is kept in a file. Clear this if it will
    // be made again.
    bool keepsCancelled = true;
    // That file, or empty. If the program goes on after all, pass it to the maker that tries again. It
    // removes the file once the message is stored.
    std::filesystem::path keptFile;
    std::string subject, event;
    std::vector<Ref<TAttach>> attachments;
    std::vector<std::string> urlAttachments; // links that the user chose; see ContentOfURL
    MessageOptions options;
    OriginalPartOptions originalParts;

    // Sets `to` and the store mode for a message that needs recipients. If there are none, this is logged and
    // the message will be parked.
    void SetRequiredRecipients(std::string recipients, StoreMode mode);

    // Sets `account` if a message in a common folder is answered or passed on. Fails if more than one account
    // may have received it, because nothing is sent from a guessed one. Run does this too.
    Status FindAccount();

    // Makes and stores the message on the calling thread, and returns when it is on disk. The error is of the
    // kind Refused when the original must not be answered automatically.
    Result<StoredMessage> Run(std::stop_token stop = {});
    // Calls Run and writes an error to the account's log; for the task executor.
    void Execute() final;
    enum class Outcome { None, Stored, Failed };
    std::atomic<Outcome> outcome = Outcome::None; // Of Execute.
    bool Cancel() final;

protected:
    struct MadeMessage {
        std::shared_ptr<ByteFile> file;
        Ref<TUser> account; // a template may have chosen another one
        MessageOptions options{};
        bool hasRecipients = true;
        std::string problem{};     // an error of the template, which no recipient should read
        bool lacksAccount = false; // The template names an account that cannot be used.
    };

    virtual Result<MadeMessage> Make(std::stop_token stop);
    virtual Result<std::unique_ptr<TMessageMakerTpl>> CreateMaker(std::stop_token stop);
    // Called after the template has run, for values that take precedence over it.
    virtual void OverrideTemplate(TMessageMakerTpl&) const {}
    // Returns how the message is marked. A marked message never goes to the sender of automatic mail.
    virtual MakerOptions::Automatic GetAutomatic() const;
    virtual Ref<FolderHandle> GetDefaultFolder(const Ref<TUser>& sender, std::stop_token stop) const;
    virtual std::uint32_t GetStoreFlags() const;
    virtual bool IsOutgoing() const { return true; }

    Ref<TUser> GetAccount() const;
    // Applies chooseRecipients to the texts of To, Cc and Bcc.
    Status ChooseRecipients(std::array<std::string, 3>& texts, const std::string& messageId) const;

    const TemplateHelp& help_;
    const std::shared_ptr<TMessageMakerSource> source_;

private:
    Result<StoredMessage> StoreMessage(const MadeMessage& message, std::stop_token stop);
    bool WouldAnswerAutomaticMail(const TMessageMakerTpl& maker) const;
    void Log(LogLevel level, std::string text) const;

    std::stop_source stop_;
};

// Replies to the source. The recipients come from the original and the template, not from `to`.
class TAutoReplyMaker final : public TMsgAutoMaker {
public:
    using TMsgAutoMaker::TMsgAutoMaker;

protected:
    Result<std::unique_ptr<TMessageMakerTpl>> CreateMaker(std::stop_token stop) override;
    MakerOptions::Automatic GetAutomatic() const override;
};

// Confirms the reading of the source to the address that asked for it.
class TAutoRCRMaker final : public TMsgAutoMaker {
public:
    using TMsgAutoMaker::TMsgAutoMaker;
    ReadingConfirmation confirmation;

protected:
    Result<std::unique_ptr<TMessageMakerTpl>> CreateMaker(std::stop_token stop) override;
    // The confirmation has rules of its own; see FindReadingRequest.
    MakerOptions::Automatic GetAutomatic() const override { return MakerOptions::Automatic::No; }
};

// Forwards the source. Without a template, that of its folder or account is used.
class TFwdMsgMaker final : public TMsgAutoMaker {
public:
    using TMsgAutoMaker::TMsgAutoMaker;
    bool isRequestedByUser = true; // Otherwise it is marked as automatic, so that two rules cannot loop.

protected:
    Result<std::unique_ptr<TMessageMakerTpl>> CreateMaker(std::stop_token stop) override;
    MakerOptions::Automatic GetAutomatic() const override {
        return isRequestedByUser ? MakerOptions::Automatic::No : TMsgAutoMaker::GetAutomatic();
    }
};

// Redirects the source. There is no template; originalParts.stripAttachments drops the attachments.
class TAutoRedirectMaker final : public TMsgAutoMaker {
public:
    using TMsgAutoMaker::TMsgAutoMaker;
    std::string from;              // empty: the folder's own address, or else the account's
    bool isRequestedByUser = true; // Otherwise what this account has redirected before is refused.

protected:
    Result<MadeMessage> Make(std::stop_token stop) override;
};

// Stores a copy of the source that the template has formatted, by default in the source's folder.
class TFormattedMaker final : public TMsgAutoMaker {
public:
    TFormattedMaker(const TemplateHelp& help, std::shared_ptr<TMessageMakerSource> source);
    bool markRead = false, park = false, markFlagged = false, carryAttachments = false;
    // The copy has the header of the source, except for fields that the template sets.
    bool keepHeader = false;

protected:
    Result<MadeMessage> Make(std::stop_token stop) override;
    Result<std::unique_ptr<TMessageMakerTpl>> CreateMaker(std::stop_token stop) override;
    void OverrideTemplate(TMessageMakerTpl& maker) const override;
    MakerOptions::Automatic GetAutomatic() const override { return MakerOptions::Automatic::No; }
    Ref<FolderHandle> GetDefaultFolder(const Ref<TUser>& sender, std::stop_token stop) const override;
    bool IsOutgoing() const override { return false; }
    std::uint32_t GetStoreFlags() const override;
};

}
