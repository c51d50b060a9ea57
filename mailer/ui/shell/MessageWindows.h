#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {
class TMsgContent;
}

// The interfaces through which windows open each other. Get them from Services::interfaces; each is absent
// unless its feature is running. Main thread only. Implementations report their own errors to the user.
namespace mailer {

// Provided by the message list.
class MessageNavigator {
public:
    // Selects the message and its folder in the main window.
    virtual void ShowMessage(MessageId message) = 0;
    // Opens the message in a window of its own.
    virtual void OpenMessage(MessageId message) = 0;
    // Opens the first message with this Message-ID in the list that was last active, if there is one.
    virtual void OpenByMessageId(std::string_view messageId) = 0;
    // Opens a message file, or a directory of them, in a window of its own.
    virtual void OpenMessageFile(const std::filesystem::path& path) = 0;

protected:
    ~MessageNavigator() = default;
};

// A request for a new message. Only `templateText` is expanded for macros; everything else is literal.
struct ComposeRequest {
    // TUser::Number(); 0 for the folder's account, else the only one with the address that a common folder
    // has as its sender, else the default account
    std::uint32_t account = 0;
    std::uint32_t folder = 0; // the folder whose template and identity apply; 0 for none
    // The message there that the user was reading, if any. In a common folder, the account is that of the
    // message.
    std::int32_t message = 0;
    std::vector<std::pair<std::string, std::string>> fields = {}; // header names and decoded values
    std::optional<std::string> templateText = {};
    std::optional<std::string> body = {};
    std::vector<std::filesystem::path> files = {}; // to attach; never taken from a message or a link
    std::string charset = {};
    bool isSecret = false; // The files were decrypted, so the message is to be encrypted.
    // Only then may a recipient stand for an address book group or a file. Never set it for a link.
    bool recipientsChosenByUser = false;
    // Another program asks for the message. Unless there is a default account, the user chooses one.
    bool isForProgram = false;
};

// Provided by the message editor.
class MessageEditors {
public:
    enum class Response {
        Reply,
        ReplyToAll,
        ReplyToSender,
        ReplyWithoutQuotes,
        ReplyToAllWithoutQuotes,
        Forward,            // in the way that the account prefers
        ForwardAlternative, // in the other way
        ForwardAsText,
        ForwardAsAttachment,
        Redirect,
        Edit, // a message in the Outbox
        EditAsNew,
    };

    virtual void Compose(const ComposeRequest& request) = 0;
    // Opens editors for stored messages. A non-empty `quotedText` is quoted instead of the whole text.
    // When several messages are attached to one forward, that has the subject and the text of `focused`, or
    // of the first message if that is not one of them. Returns false if the user was asked first and has
    // cancelled.
    virtual bool Respond(Response response, const std::vector<MessageId>& messages,
                         const std::string& quotedText, MessageId focused = {}) = 0;
    // Opens a reply that goes to these addresses instead of the sender.
    virtual void ReplyTo(MessageId /*message*/, const std::string& /*addresses*/) {}
    // The user has read a message that asks for a confirmation. Follows the settings of its folder.
    virtual void ConfirmReading(MessageId message, QWidget* owner) = 0;

protected:
    ~MessageEditors() = default;
};

// Provided by the message editor.
class QuickReplies {
public:
    // Puts literal text into the account's quick-reply template. With `send`, the editor appears only if it
    // has a question or sending fails. An empty `recipient` stands for the usual one. `original` is the
    // message's content if it is known, in case the message has been deleted. Returns false if the user was
    // asked for the account and has cancelled.
    virtual bool QuickReplyTo(MessageId message, const std::string& text, const std::string& recipient,
                              bool send, TMsgContent* original = nullptr) = 0;

protected:
    ~QuickReplies() = default;
};

// Provided by the message list.
class MessageSaver {
public:
    // Asks for a file and one of the types for messages, and writes the messages there.
    virtual void SaveAsFile(const std::vector<MessageId>& messages, QWidget* owner) = 0;

protected:
    ~MessageSaver() = default;
};

// Provided by printing.
class MessagePrinter {
public:
    virtual void Print(const std::vector<MessageId>& messages, QWidget* owner) = 0;
    virtual void Preview(const std::vector<MessageId>& messages, QWidget* owner) = 0;

protected:
    ~MessagePrinter() = default;
};

}
