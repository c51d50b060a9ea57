#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "filters/run/RuleServices.h"
#include "filters/sources/MsgMsgSource.h"
#include "store/accounts/SentByRules.h"
#include "store/accounts/ServerLists.h"

namespace mailer {
class TMessageMakerSource;
}

namespace mailer::filters {

// The message of a sorting-office run.
//
// Changes to the stored message are only noted: later conditions see them at once, and Commit makes them for
// many messages together, so that they share the syncs. The stored original is changed by the last step
// alone. A run that is repeated after a crash therefore comes to the same result.
class TBaseMsgSource final : public TMsgMsgSource {
public:
    struct Purpose {
        bool isForNewMail = false; // After the run, the message no longer awaits the rules for new mail.
        bool isRetry = false;     // An interrupted run may already have made copies. They are not made again.
        bool isRequested = false; // See ArrivedMessage.
        // Set if another run can do what fails after this stop; see WasInterrupted.
        std::stop_token stop = {};
        Ref<FolderHandle> trash = {}; // See RuleSnapshot.
    };
    TBaseMsgSource(const RuleServices& services, Ref<FolderHandle> folder, Ref<TMailMessage> message,
                   std::string folderPath, Purpose purpose);
    ~TBaseMsgSource() override;

    // The account whose rules run.
    TUser& Account() const { return origin_->Account(); }
    // Where the message is stored, not counting a move that is only noted.
    const Ref<FolderHandle>& Folder() const { return folder_; }
    MessageNumber Number() const { return message_->record.number; }
    // With the noted changes.
    const TMailMessage& Message() const { return *message_; }
    // The content, loaded on first use. Null if it cannot be read.
    const Ref<TMsgContent>& Content();
    // Returns true if the content could not be loaded because it is still on its server.
    bool LacksText() const { return lacksText_; }
    // Frees the texts when the run is over.
    void ReleaseTexts();

    void SetValues(const MessageValues& values);
    // `marks` are flags that only the copy gets.
    void CopyTo(Ref<FolderHandle> target, std::uint32_t marks);
    // A parked message is copied instead.
    void MoveTo(Ref<FolderHandle> target, std::uint32_t marks);
    // In a server folder, this is the message itself. There, EndRules decides whether it is deleted. A large
    // message of which only the notice is here stays on its server.
    void DeleteFromServer();
    // `hasNewVersion`: another form of the message has been stored in its place.
    void DeleteMessage(bool hasNewVersion = false);
    // Call this after the last rule, before the last commit.
    void EndRules();
    // From now on, the message is deleted only if the rules have copied it.
    void KeepUnlessCopied() { needsCopy_ = true; }
    // Notes what must happen only once. A run that starts again from the beginning drops it.
    void DoWithCommit(std::function<void()> effect) { effects_.push_back(std::move(effect)); }
    // The message goes on awaiting the rules for new mail after this run.
    void KeepAwaitingRules() { purpose_.isForNewMail = false; }
    // Whether an interrupted run may have done a part of the work.
    bool IsRetry() const { return purpose_.isRetry; }
    bool IsRequested() const { return purpose_.isRequested; }
    // Notes in the stored message that an action begins which must not be repeated. Then the run can start
    // again after an interruption. Returns nothing if that is not possible, and otherwise whether an
    // interrupted run has begun the same action. `needsPlace`: a noted move must come first.
    std::optional<bool> BeginAction(bool needsPlace);
    // Takes back what BeginAction has just noted, because the action has not begun after all.
    void TakeBackAction();
    // Notes that a repeated run begins to send mail. Returns false if the program has crashed in an earlier
    // one.
    bool MaySendAgain();
    // Takes that note back, because the exit interrupts the run, which will start again.
    void Postpone();
    bool HasBegunActions() const { return begunActions_ > 0; }
    // What the rules send because of this message. The content must be readable. The first call needs the
    // arguments, `outgoing` only if IsRetry(); see SentByRules.
    SentByRules& SentMail(const SentByRules::MailIds* outgoing = nullptr, SentByRules::Accounts others = {});
    bool HasSentMail() const { return sentMail_.has_value(); }
    // Returns the message as the original for a maker: decrypted if UseDecrypted was called, and otherwise as
    // it is stored.
    std::shared_ptr<TMessageMakerSource> CreateMakerSource();
    // Makes the original of a mail appear with the noted changes.
    Status ShowChanges(TMessageMakerSource& original) const;
    // Later conditions and actions see this content.
    void UseDecrypted(Ref<TMsgContent> content, SignatureStatus signature);
    bool IsDecrypted() const { return decryptedSignature_.has_value(); }
    // The run goes on with a stored message that has replaced the deleted one.
    void ContinueWith(Ref<FolderHandle> folder, Ref<TMailMessage> message);

    // Writes a failure to the account's log, unless it is there already. After any failure the message is not
    // deleted any more. It is not moved to the Trash either, unless `mayGoToTrash`.
    void Fail(const std::string& text, bool isNew = true, bool mayGoToTrash = false);
    // Returns the texts of all failures.
    const std::vector<std::string>& Failures() const { return failures_; }
    bool IsDeleted() const { return deletion_ != Deletion::None; }
    // The folder that the message was moved to; null if it is where the run began.
    Ref<FolderHandle> Destination() const { return folder_ == origin_ ? nullptr : folder_; }

    // Makes the noted changes and, for new mail, clears MessageFlag::AwaitsRules. Not for the main thread.
    static void Commit(std::span<TBaseMsgSource* const> sources);
    void Commit();
    bool WasCommitted() const { return wasCommitted_ && !isInterrupted_; }
    // Returns true if the first commit has failed because the program is ending or the connection to the
    // server has ended. The message still awaits the rules, whose run must start again from the
    // beginning.
    bool WasInterrupted() const { return isInterrupted_; }

    SignatureStatus GetSignature() override;
    std::string_view GetFolderPath() override { return folderPath_; }

protected:
    std::vector<std::string> LoadHeaderValues(std::string_view name) override;
    std::string LoadText(TextKind kind) override;

private:
    enum class Deletion { None, Noted, Done };
    struct Step {
        enum Kind { DeleteOnServer, Copy, Move, Delete, Change } kind;
        Ref<FolderHandle> target = {};
        MessageValues values = {};
    };
    class Batch;

    // Only this notice of a large message is here. The rules see the notice's header, which is the program's.
    bool IsNotice() const { return message_->Get(MessageField::ServerId).ends_with(kNoticeSuffix); }
    void LogKept() const;
    bool HasNotedValues() const;
    // A notice and its copies are all that is here of a large message.
    bool LacksCopy() const { return IsNotice() || (needsCopy_ && !hasCopy_); }
    bool MustBeKept() const { return !failures_.empty() || LacksCopy(); }
    bool MustNotGoTo(const FolderHandle& folder) const;
    std::optional<Step> TakeNextStep();
    // `copy` is the number of the message that a copy or move has made. `mayPass`: another run may do what
    // has failed.
    void EndStep(const Step& step, const std::string* problem, MessageNumber copy, bool mayPass);

    const RuleServices& services_;
    const Ref<FolderHandle> origin_;
    const std::string folderPath_;
    Purpose purpose_;
    Ref<FolderHandle> folder_;
    Ref<TMailMessage> message_;
    Ref<TMsgContent> content_;
    std::optional<SignatureStatus> decryptedSignature_; // set once the content is a decrypted one

    MessageValues values_;
    std::vector<Step> copies_;
    std::vector<std::function<void()>> effects_;
    std::optional<SentByRules> sentMail_; // set once a rule sends mail
    Ref<FolderHandle> moveTo_;
    bool deletesOnServer_ = false, needsCopy_ = false, hasCopy_ = false, avoidsTrash_ = false;
    bool deletesAtEnd_ = false, belongsHere_ = false; // See EndRules.
    Deletion deletion_ = Deletion::None;
    int begunActions_ = 0;
    bool sendsAgain_ = false;
    bool wasCommitted_ = false, isFirstCommit_ = false, isInterrupted_ = false, lacksText_ = false;
    std::vector<std::string> failures_;
};

}
