#pragma once

#include <QObject>
#include <QPointer>
#include <chrono>
#include <list>
#include <map>
#include <memory>

#include "editor/EditorFeature.h"
#include "editor/draft/Originals.h"
#include "store/actions/WaitingMessages.h"
#include "store/folders/AccountChoice.h"
#include "store/tracking/MessageTracker.h"
#include "ui/shell/MessageWindows.h"

namespace mailer::editor {

// Turns requests for new messages, replies and forwards into filled editors. Originals are read in the
// background, so their editors appear a moment later.
class Responder final : public QObject, public MessageEditors, public QuickReplies {
public:
    explicit Responder(EditorFeature& feature);
    ~Responder() override;

    void Compose(const ComposeRequest& request) override;
    void Respond(Response response, const std::vector<MessageId>& messages,
                 const std::string& quotedText) override;
    void ReplyTo(MessageId message, const std::string& addresses) override;
    void ConfirmReading(MessageId message, QWidget* owner) override;
    // Goes on with the confirmations that the previous run has not finished, and stores those of this run.
    void ResumeConfirmations();
    void StoreConfirmations();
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
    };
    // What the user has answered during one command, by what was known of the account.
    using ChosenAccounts = std::map<std::pair<Ref<TUser>, bool>, Ref<TUser>>;
    // Opens one editor for each message.
    void OpenEditors(const std::vector<MessageId>& messages, const Wish& wish, ChosenAccounts chosen = {});
    // Opens what the last run could not store on a server.
    void OpenUnsaved();
    // Forwards with this template instead of the folder's or the account's.
    using TemplateText = std::optional<std::string>;
    void Forward(Response response, const std::vector<MessageId>& messages, const TemplateText& text);

    // They show messages, so they must close before the viewer's feature is destroyed.
    void CloseRedirectors();

private:
    using Attachments = std::vector<Ref<TAttach>>;

    // Returns the account for a new message. May ask the user, and returns null if no account can be used.
    Ref<TUser> UsableAccount(Ref<TUser> wanted) const;
    // Returns the account that the message belongs to or, in a common folder, seems to be meant for.
    GuessedAccount AccountOf(MessageId message) const;
    // Asks the user if the account of the message is not clear or locked. Returns null if the user cancels.
    Ref<TUser> ResolveAccount(const GuessedAccount& guessed, MessageId message, ChosenAccounts& chosen,
                              bool isOneOfSeveral = false) const;
    OriginalRef Locate(MessageId message) const;
    // `finished`, if set, is called last, also after a failure. `asked` is when the user gave the command.
    void Load(MessageId message, std::function<void(Ref<TMsgContent>)> loaded, bool decrypts = true,
              std::function<void()> finished = {},
              std::chrono::steady_clock::time_point asked = std::chrono::steady_clock::now());
    // Shows a new editor. If the user has had to wait for it, it doesn't take the place of another one that
    // is in use by now, because the text for one person must not reach another.
    void Present(TMsgEditor& editor);
    void OpenLoaded(TUser& account, MessageId message, const Ref<TMsgContent>& original, const Wish& wish);

    bool FindExistingEditor(MessageId message, const Wish& wish) const;
    // Opens an editor with an answer, a forward or a copy. After an error it returns null.
    TMsgEditor* FillEditor(TUser& account, MessageId message, const Ref<TMsgContent>& original,
                           const Wish& wish, const Attachments& attached = {});
    void EditExisting(TUser& account, const TMsgContent& content);
    // Returns an editor with the content of a stored message. After an error it returns null.
    TMsgEditor* OpenStored(TUser& account, const TMsgContent& content, std::string_view extra);
    void MarkAsBeingReplied(TMsgEditor& editor, MessageId message);

    void ForwardAsAttachments(TUser& account, const std::vector<MessageId>& messages,
                              const TemplateText& text);
    // Sends each message on from its own account.
    void ForwardDirectly(const std::vector<MessageId>& messages, const std::string& to, bool asDrafts,
                         const TemplateText& text, ChosenAccounts chosen);
    void Redirect(const std::vector<MessageId>& messages);

    EditorFeature& feature_;
    Services& services_;
    const templates::TemplateHelp& help_;
    std::list<QPointer<QWidget>> redirectors_;
    std::vector<MessageId> confirming_; // Messages whose reading has yet to be confirmed.
    // Messages whose confirmation is being stored. A slow server may have the Outbox.
    std::vector<std::pair<MessageRef, std::shared_ptr<templates::TMsgAutoMaker>>> storingConfirmations_;
    bool isLate_ = false; // Whether the user has had to wait for the last message that was loaded.
    WaitingMessages waitingConfirmations_;
};

}
