#pragma once

#include <QObject>
#include <QPointer>
#include <list>

#include "editor/EditorFeature.h"
#include "editor/OriginalLookup.h"
#include "editor/ReadingConfirmations.h"
#include "ui/shell/MessageView.h"
#include "ui/shell/MessageWindows.h"

namespace mailer::editor {

// Turns requests for new messages, replies and forwards into filled editors. Originals are read in the
// background, so their editors appear a moment later.
class Responder final : public QObject, public MessageEditors, public QuickReplies {
public:
    explicit Responder(EditorFeature& feature);
    ~Responder() override;

    void Compose(const ComposeRequest& request) override;
    bool Respond(Response response, const std::vector<MessageId>& messages, const std::string& quotedText,
                 MessageId focused) override;
    void ReplyTo(MessageId message, const std::string& addresses) override;
    void ConfirmReading(MessageId message, QWidget* owner) override {
        confirmations_.Confirm(message, owner);
    }
    bool QuickReplyTo(MessageId message, const std::string& text, const std::string& recipient, bool send,
                      TMsgContent* original) override;

    struct Wish {
        Response response = Response::Reply;
        std::string quotedText = {};
        std::optional<std::string> templateText = {};
        std::string recipient = {};
        std::optional<std::string> quickReply = {};
        bool sends = false;
        std::vector<std::string> furtherLinks = {}; // See Draft.
        // How the user saw the original. Its window may close before the editor opens.
        std::optional<MessageViewers::Look> look = {};
        // When the user gave the command. Set only if the message had to be fetched since.
        std::optional<std::chrono::steady_clock::time_point> asked = {};
        int keys = 0; // With `asked`: what KeepKeys has returned then.
    };
    using ChosenAccounts = OriginalLookup::ChosenAccounts;
    // Opens one editor for each message. Like Forward, returns false if the user cancels that.
    bool OpenEditors(const std::vector<MessageId>& messages, const Wish& wish, ChosenAccounts chosen = {});
    // Opens what the last run could not store on a server.
    void OpenUnsaved();
    // Forwards with this template instead of the folder's or the account's.
    using TemplateText = std::optional<std::string>;
    bool Forward(Response response, const std::vector<MessageId>& messages, MessageId focused,
                 const TemplateText& text);

    ReadingConfirmations& Confirmations() { return confirmations_; }

    // They show messages, so they must close before the viewer's feature is destroyed.
    void CloseRedirectors();

private:
    // Returns the account for a new message. May ask the user, and returns null if no account can be used.
    Ref<TUser> UsableAccount(Ref<TUser> wanted) const;
    // Shows a new editor. If the user has had to wait for it, it doesn't take the place of another one that
    // is in use by now, because the text for one person must not reach another. With `maySend`, a reply that
    // is finished leaves without being shown.
    void Present(TMsgEditor& editor, bool maySend);
    void OpenLoaded(TUser& account, MessageId message, const Ref<TMsgContent>& original, const Wish& wish);

    MessageViewers::Look LookOf(MessageId message) const;
    bool FindExistingEditor(MessageId message, const Wish& wish) const;
    // Opens an editor with an answer, a forward or a copy. After an error it returns null.
    TMsgEditor* FillEditor(TUser& account, MessageId message, const Ref<TMsgContent>& original,
                           const Wish& wish, const CopiedMessages& attached = {});
    void EditExisting(TUser& account, const TMsgContent& content);
    // Returns an editor with the content of a stored message. After an error it returns null.
    TMsgEditor* OpenStored(TUser& account, const TMsgContent& content, std::string_view extra);
    void MarkAsBeingReplied(TMsgEditor& editor, MessageId message);

    // First fetches what is still on a server, unless the user cancels that.
    bool ForwardAsText(const std::vector<MessageId>& messages, const TemplateText& text,
                       ChosenAccounts chosen);
    bool ForwardAsAttachments(TUser& account, const std::vector<MessageId>& messages, MessageId focused,
                              const TemplateText& text);
    // Sends each message on from its own account.
    bool ForwardDirectly(const std::vector<MessageId>& messages, const std::string& to, bool asDrafts,
                         const TemplateText& text, ChosenAccounts chosen);
    void Redirect(const std::vector<MessageId>& messages);

    EditorFeature& feature_;
    Services& services_;
    const templates::TemplateHelp& help_;
    OriginalLookup lookup_;
    ReadingConfirmations confirmations_;
    std::list<QPointer<QWidget>> redirectors_;
};

}
