#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>
#include <memory>
#include <vector>

#include "editor/OriginalLookup.h"
#include "store/actions/WaitingMessages.h"
#include "store/tracking/MessageTracker.h"

namespace mailer::editor {

// Confirms to senders who ask for it that the user has read their messages.
//
// The folder's settings decide whether this is done and whether the user is asked. Each message is confirmed
// only once, even if the user marks it as unread and reads it again. Main thread only.
class ReadingConfirmations final : public QObject {
public:
    // Both must outlive this object.
    ReadingConfirmations(const EditorContext& context, OriginalLookup& lookup);

    // The user has read the message. A question appears over `owner`, which may be null.
    void Confirm(MessageId message, QWidget* owner);

    // Stores the messages whose reading has yet to be confirmed. Call it when the program ends.
    void StoreUnfinished();
    // Goes on with those that the previous run has stored.
    void ResumeUnfinished();

private:
    using Maker = templates::TMsgAutoMaker;
    struct ReadMessage {
        MessageId id;
        TrackedMessage tracked; // A rule may move the message once it is read.
        templates::StoreMode storeMode;
        bool asks; // whether the user wants to be asked
        QPointer<QWidget> owner;
    };
    struct Storing {
        MessageRef message;
        std::shared_ptr<Maker> maker;
    };

    // Asks the user if necessary. Returns null if no confirmation is to be sent.
    std::shared_ptr<Maker> Prepare(const ReadMessage& message, const TMsgContent& content) const;
    // Stores the confirmation in the background, and then notes in the message that it was confirmed.
    void Store(const std::shared_ptr<Maker>& maker, const TrackedMessage& message,
               const Ref<FolderHandle>& folder);

    Services& services_;
    const templates::TemplateHelp& help_;
    OriginalLookup& lookup_;
    std::vector<MessageId> unfinished_; // Messages whose reading has yet to be confirmed.
    std::vector<Storing> storing_; // Confirmations on their way to the Outbox, which may be on a slow server.
    WaitingMessages stored_;       // The unfinished ones, for the next run.
};

}
