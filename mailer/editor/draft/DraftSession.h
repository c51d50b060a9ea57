#pragma once

#include <functional>
#include <memory>
#include <stop_token>

#include "editor/draft/Assembly.h"
#include "net/transfer/SendFailures.h"
#include "store/folders/FolderHandle.h"
#include "store/outbox/Outgoing.h"

namespace mailer {
class MailActions;
class MailStore;
class StoreAction;
}

namespace mailer::editor {

// All of it outlives every session.
struct DraftServices {
    MailStore& store;
    MailActions& actions;
    const MakerHelp& maker;
    const EditorHooks& hooks;
    // Starts sending one message of the account's Outbox, and calls `ended` on the main thread when the
    // attempt is over. The message has left the Outbox unless it failed.
    std::function<void(TUser& account, MessageNumber number, std::function<void(SendFailure)> ended)> send;
};

// Takes one message from the editor into the Outbox and out to the server. Each new version replaces the
// stored one only after it is on disk. Work that has begun keeps the session alive, so it is completed even
// if the window is gone. Main thread only.
class DraftSession final : public std::enable_shared_from_this<DraftSession> {
public:
    enum class State { Editing, Storing, Stored, Sending, Sent, Failed };
    enum class Goal { Draft, Queue, Send };

    struct Copy {
        Ref<FolderHandle> folder; // null if nothing is stored
        MessageNumber number = 0;
        std::int32_t event = 0; // of a postponed message
    };

    explicit DraftSession(const DraftServices& services) : services_(services) {}

    State GetState() const { return state_; }
    bool IsBusy() const { return state_ == State::Storing || state_ == State::Sending; }
    // Why the state is Failed.
    const Error& GetError() const { return error_; }
    // More about a failed attempt to send.
    const SendFailure& GetSendFailure() const { return sendFailure_; }
    const Copy& StoredCopy() const { return copy_; }
    // Returns true if the stored copy is queued or postponed, so that saving makes a draft of it.
    bool IsWaiting() const;
    // Returns true if another program has removed the stored copy from the server, because it has sent,
    // changed or deleted the message.
    bool IsCopyGone() const;
    // Returns true if sending the message again could deliver it twice.
    bool MayCopyHaveArrived() const;
    // Returns true if the stored copy was deleted or moved out of its folder, here or on another device.
    bool IsCopyDeleted() const;

    // Called after the state has changed from Storing or Sending. A stored message passes through Stored
    // before it is sent.
    std::function<void()> onChange;
    // Called during Storing, once the passphrase for the signature is known, and again once the message is
    // complete. From then on, only a wrong passphrase brings up another question.
    std::function<void()> onQuestionsOver;

    // Continues with a message that is already stored. While the session has the claim, nobody else sends it.
    void SetEditMessage(Copy copy, OutgoingClaim claim);

    // Starts storing. An error means that nothing was started. The session must not be busy.
    // `recipientsConfirmed` is set if the user has confirmed sending without encryption.
    Status StoreMessage(Draft draft, TEditContent content, Goal goal, bool recipientsConfirmed = false);

    // Gives up signing or encrypting the message that is being queued or sent, which then fails. Any other
    // work on it continues.
    void StopProtecting() { protecting_.request_stop(); }
    // Gives up storing if it still waits for other work in the Outbox.
    void StopStoring();

    void DeleteStoredCopy();
    // The account with the stored copy is gone. The session must not be busy.
    void ForgetStoredCopy();

    // A message that could not be sent stays queued, and a later attempt may take it. Hold keeps it from
    // being sent while it is being changed, and Release ends that. Hold returns false if the message is being
    // sent; the state is then Sending until that has ended.
    bool Hold();
    void Release();

    // Notices that a later attempt has sent the queued message.
    void CheckWhetherSent();

private:
    void Stored(Copy copy, Goal goal);
    void SendingEnded(SendFailure failure);
    void ChangeFlags(std::uint32_t set, std::uint32_t clear);
    void Enter(State state);
    void Fail(Error error);

    const DraftServices& services_;
    State state_ = State::Editing;
    Error error_{std::string()};
    SendFailure sendFailure_;
    Copy copy_;
    OutgoingClaim claim_;         // to the stored copy
    std::stop_source protecting_; // for the version that was stored last
    std::weak_ptr<StoreAction> storing_;
};

}
