#pragma once

#include "editor/draft/Originals.h"

class QWidget;

namespace mailer::editor {

struct EditorContext;

// Asks before very many messages are attached. Returns whether to go on.
bool MayAttach(QWidget* owner, std::size_t count);

// Copies messages as attachments in the background, with a progress window if that takes a while. Calls
// `done` on the main thread. The copying ends when the user cancels it or `owner` is destroyed.
void CopyMessages(QWidget* owner, const EditorContext& context, std::vector<OriginalRef> originals,
                  MessageCopy::Attachments files, std::function<void(Result<CopiedMessages>)> done);

// Warns that the recipients will probably be unable to read some of the messages, if that is so.
void WarnOfEncryptedCopies(QWidget* owner, const CopiedMessages& copies);

}
