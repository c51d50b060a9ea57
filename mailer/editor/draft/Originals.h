#pragma once

#include <functional>
#include <stop_token>
#include <vector>

#include "editor/draft/Assembly.h"
#include "message/maker/MakerSource.h"
#include "message/maker/MessageCopy.h"
#include "templates/makers/AutoMaker.h"

// Reads the stored messages that are answered or passed on. This may wait for a server, so use a worker
// thread.
namespace mailer::editor {

struct OriginalRef {
    Ref<FolderHandle> folder; // null if it is gone
    MessageNumber number = 0;
};

// The folder must not be null. Any thread.
std::shared_ptr<TMessageMakerSource> SourceOf(const templates::TemplateHelp& help,
                                              const OriginalRef& original);

// Returns a "msgid:" link, or nothing if the message is gone. Main thread.
std::string LinkTo(const MailStore& store, const OriginalRef& original, const std::string& action = {});

// Loads the content with its plain text first.
Result<Ref<TMsgContent>> LoadOriginal(const templates::TemplateHelp& help, ContentHelp loading,
                                      const OriginalRef& original);
// If the viewer shows an enclosed message first, an answer quotes that. Its parts replace those of the
// original.
void TakePartsOfWrapped(TMsgContent& original);
// Adds what the viewer shows with the text, for a forward: a message that a mailing list has wrapped, and the
// time and place of an invitation. Any other enclosed message stays a file.
void CompleteText(TMsgContent& original);

// Replaces an encrypted original by its decrypted form, because its new recipients lack the key. What is made
// of it must be encrypted again. It fails if the original stays encrypted, even in part.
Status Decrypt(const EditorHooks& hooks, TMessageMakerSource& original, std::stop_token stop);

struct CopiedMessages {
    std::vector<Ref<TAttach>> parts;
    std::vector<std::string> stillEncrypted; // the names of those that could not be decrypted
    bool hasSecretDraft = false;             // One is a draft that is to be encrypted.
};
// Returns copies named after their subjects, without their Bcc fields, and decrypted. Fails if any message is
// missing or damaged, or if `goesOn` returns false. It is called before each message with the number of
// copies.
Result<CopiedMessages> CopyAsAttachments(const templates::TemplateHelp& help, const EditorHooks& hooks,
                                         const std::vector<OriginalRef>& originals,
                                         MessageCopy::Attachments files,
                                         const std::function<bool(std::size_t)>& goesOn,
                                         std::stop_token stop);

// Presets encryption if one of the attached messages may only leave encrypted, such as the copy of a
// decrypted one. A draft that is to be encrypted already keeps its method.
void KeepSecretCopies(Draft& draft, const CopiedMessages& messages);

// Runs a maker that forwards or redirects the original, and then flags the original as forwarded.
Status PassOn(const templates::TemplateHelp& help, templates::TMsgAutoMaker& maker,
              const OriginalRef& original, std::stop_token stop);

}
