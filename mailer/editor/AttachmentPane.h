#pragma once

#include <QDockWidget>
#include <filesystem>
#include <optional>
#include <vector>

#include "editor/draft/Draft.h"
#include "message/maker/MessageCopy.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/MessageId.h"

class QListWidget;

namespace mailer {
class TDropTarget;
}

namespace mailer::editor {

class TMsgEditor;

// The editor's list of attachments with its commands. It is visible only while there are attachments.
class AttachmentPane final : public QDockWidget {
public:
    explicit AttachmentPane(TMsgEditor& editor);

    // Attaches every file that can be opened, and tells the user about the others. The files are copied in
    // the background, so later changes do not reach the message. A file that is attached already is left out,
    // which a comparison may decide a moment later. Without an encoding, the account's is used.
    void AttachFiles(const std::vector<std::filesystem::path>& files,
                     std::optional<TransferEncoding> encoding = {});
    // The messages are copied in the background. The message cannot be sent meanwhile.
    void AttachMessages(const std::vector<MessageId>& messages,
                        MessageCopy::Attachments files = MessageCopy::Attachments::Keep);
    bool IsLoading() const { return loading_ > 0; }
    // Returns the new attachment; null if the account has no card or it is attached already.
    Ref<TAttach> AttachVCard();
    void DetachVCard();
    // Follows a change of the account. The card also comes back if an account in between had none.
    void ReplaceVCard(bool hadCard) {
        if (hadCard || lacksCard_) lacksCard_ = !AttachVCard();
    }
    bool IsOwnCard(const DraftAttachment& each) const { return ownCard_ && each.part->body == ownCard_; }

    void SelectAll();
    // Makes the target attach files and dragged messages.
    void AcceptDrops(TDropTarget& target);
    void SaveAttachPaneState();

private:
    static const Command<AttachmentPane> kCommands[];
    void AddFiles(TProperty& command);
    void AddVCard(TProperty&) { AttachVCard(); }
    void RunAttachmentAction(TProperty& command);
    void RemoveSelected(TProperty&);
    bool HasSelection(NameId) const;
    bool CanAttachVCard(NameId) const;

    void AttachPicture(const QMimeData& data);
    // Attaches a file unless an attachment has the same name and content. `others` are known to differ.
    void AttachIfNew(const DraftAttachment& file, std::vector<BodyRef> others = {});
    void CopyInBackground(const std::vector<Ref<TAttach>>& files);
    std::vector<Ref<TAttach>> Selected() const;
    void RefreshAttachmentList();
    void RestoreState();

    TMsgEditor& editor_;
    QListWidget* const list_;
    std::vector<DraftAttachment> shown_;
    int loading_ = 0;
    BodyRef ownCard_;        // attached by AttachVCard
    bool lacksCard_ = false; // The message had a card, but its account has none.
    CommandRunner<AttachmentPane> runner_;
};

}
