#pragma once

#include <functional>

#include "editor/draft/Draft.h"
#include "message/content/MsgContent.h"
#include "message/content/Secrecy.h"
#include "store/folders/MailFolder.h"

// Fills the header, options and attachments of new messages, replies and forwards. The text comes from a
// template afterwards. Main thread only.
namespace mailer::editor {

// Sets the account and, from the folder if one is given, From, Reply-to and Organization.
void SetIdentity(Draft& draft, TUser& account, const TMailFolder* folder);
// Takes the account's security options. Signing and encrypting are never switched off.
void ApplySecurityDefaults(Draft& draft);
// Takes the account's charset. A reply keeps that of its original.
void ApplyCharsetDefault(Draft& draft);

Draft PrepareMessage(TUser& account, const TMailFolder* folder);

// Presets encryption, in the same way, for what holds something of a secret message.
void KeepSecret(Draft& draft, const Secrecy& secrecy);

enum class ReplyTo { Usual, Sender, All };
// With ReplyTo::Sender, "To" stays empty if a mailing list hides the author.
void PrepareReply(Draft& draft, const TMsgContent& original, ReplyTo whom);
void PrepareForward(Draft& draft, const TMsgContent& original);
// Returns copies of the original's attachments, each with a file name. If its text is quoted, what the user
// takes out of it must not go along as a file.
std::vector<Ref<TAttach>> CopyAttachments(const TMsgContent& original, bool isTextQuoted = false);
// Makes a new message with the original's recipients, subject and attachments, and with its sender if the
// user has written it.
void PrepareCopy(Draft& draft, const TMsgContent& original);

// Takes everything from a stored message. `offered` lists the fields that the header grid has; in a message
// that this program wrote, all of the user's other fields are kept too.
void LoadExistingMessage(Draft& draft, const TMsgContent& content, std::string_view extra,
                         const std::vector<DraftField>& offered);

// Whether an outgoing message is another author's, which the user redirects.
bool IsRedirected(const HeaderFields& outgoing);

// Turns a redirected message that has been loaded into the user's own message to the new recipients.
void AddressLikeRedirection(Draft& draft, const TMsgContent& redirected);

// Returns one line of a list of cookies with its escapes resolved. "#name" stands for the text of that file.
std::string ExpandCookie(std::string_view line, const std::function<std::string(std::string_view)>& readFile);

}
