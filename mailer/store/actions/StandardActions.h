#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "store/actions/ActionRegistry.h"
#include "store/outbox/Outgoing.h"

// The actions of local folders.
namespace mailer {

// "flag" and the "set." actions: writes `values` to all messages. Setting the deleted flag spares parked
// messages, and schedules the deletion on the POP3 server if the account asks for that. Clearing the flag
// takes that back.
class SetValuesAction : public TMailMessageAction {
public:
    using TMailMessageAction::TMailMessageAction;

    // Called after the action with the messages that newly got the replied flag from a stored reply.
    ActionRegistry::RepliedHandler onReplied;
    // Set it if the flags follow from a reply that was stored. Setting the flag by hand runs no rules.
    bool isByReply = false;
    // Unset it if equal messages stay in the folder. Then a POP3 server keeps those that are deleted.
    bool tellsServer = true;

protected:
    std::size_t GroupSize() const override { return 10'000; } // Only index records are written.
    Status Prepare() override;
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) final;
    // Writes `allowed` to the messages: `values`, or what an Outbox allows of them.
    virtual Status Apply(std::span<const MessageNumber> numbers, const MessageValues& allowed,
                         ActionResult& result);
    void Finish(const ActionResult& result) override;

private:
    std::vector<MessageNumber> newlyReplied_;
};

// "set.Tags.add", "set.Tags.clear" and "set.Tags.clear.all": changes the tags that each message has.
class ChangeTagsAction : public TMailMessageAction {
public:
    using TMailMessageAction::TMailMessageAction;
    // Returns a message's new tags, given its present ones and values.tags.
    std::function<std::string(std::string_view present, std::string_view given)> changeText;

protected:
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override;
};

// "delete.from.server": the next connection deletes the messages on the server. They stay in the folder.
class DeleteFromServerAction final : public TMailMessageAction {
public:
    using TMailMessageAction::TMailMessageAction;

protected:
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override;
};

// "copy": copies or moves messages into another folder. A move deletes an original only after its copy is on
// disk. After a crash in between, the journal lets the next start undo the move.
class TMsgCopyAction : public TMailMessageAction {
public:
    // `registry` must outlive the action.
    TMsgCopyAction(Ref<FolderHandle> source, Ref<FolderHandle> target, const ActionRegistry& registry)
        : TMailMessageAction(std::string(ActionName::kCopy), std::move(source)),
          target_(std::move(target)),
          registry_(registry) {}
    const Ref<FolderHandle>& Target() const { return target_; }
    CopyOptions options;

protected:
    FolderHandle* OtherFolder() const override { return target_.get(); }
    Status Prepare() override;
    Status Process(std::span<const MessageNumber> numbers, ActionResult& result) override;
    // Call this for the messages that were copied or moved. It notes in the account's list of received
    // messages which of them the user has deleted, or taken back.
    void NoteCopies(std::span<const MessageNumber> numbers) const;
    // Returns false, and lists the message as refused, if it may not leave the folder.
    bool MayLeave(const MessageRecord& record, ActionResult& result) const;
    // Each is null if there is none.
    MoveJournal* Moves() const { return registry_.Moves(); }
    MessageTracker* Tracker() const { return registry_.Tracker(); }

private:
    const Ref<FolderHandle> target_;
    const ActionRegistry& registry_;
};

// "store": adds messages to a folder. They share the syncs; a message that cannot be stored does not hold up
// the others. The result names each message by its place in `messages`, counted from 1, and Result().copies
// has the new numbers.
//
// Get one from ActionRegistry::CreateStoreAction. Another kind of folder derives its own and overrides
// Process.
class StoreAction : public TMailMessageAction {
public:
    // `registry` supplies and starts the actions that follow, and must outlive this one.
    explicit StoreAction(Ref<FolderHandle> target, const ActionRegistry& registry = ActionRegistry::Local())
        : TMailMessageAction(std::string(ActionName::kStore), std::move(target)), registry_(registry) {}

    std::vector<NewMessage> messages;

    // Everything below happens only after all messages were stored.

    struct Origin {
        TrackedMessage message;
        std::uint32_t flags = 0; // MessageFlag::Replied or Forwarded.
    };
    // The message that was replied to or forwarded. It gets the flags wherever it is by then;
    // see also MailActions::FindOrigin.
    std::optional<Origin> origin;
    struct Version {
        Ref<FolderHandle> folder;
        MessageNumber number = 0;
    };
    // An earlier version of the same message. It is deleted, even if it is parked.
    // In the target folder, this happens together with storing, and empties the member.
    std::optional<Version> replaces;
    // To the replaced message, if its folder is an Outbox. Lasts as long as this action.
    OutgoingClaim claim;
    // Actions of the target folder. They are given the stored messages and started in this order.
    std::vector<ActionRegistry::Action> followUps;

protected:
    std::size_t GroupSize() const override { return SIZE_MAX; }
    void CountOwnMessages(std::vector<MessageNumber>& places) const final;
    Status Prepare() final;
    // `places` is always a run of consecutive places.
    Status Process(std::span<const MessageNumber> places, ActionResult& result) override;
    // Call this before the replaced message is deleted, so that it can be followed to its new version.
    void NoteNewVersion(const ActionResult& result) const;
    void Finish(const ActionResult& result) override;

private:
    const ActionRegistry& registry_;
};

}
