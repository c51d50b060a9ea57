#pragma once

#include "core/tasks/TaskExecutor.h"
#include "editor/draft/Originals.h"

class QWidget;

namespace mailer::editor {

// Asks before very many messages are attached. Returns whether to go on.
bool MayAttach(QWidget* owner, std::size_t count);

// Copies messages as attachments in the background, with a progress window if that takes a while. Calls
// `done` on the main thread. The copying ends when the user cancels it or `owner` is destroyed.
void CopyMessages(QWidget* owner, TaskExecutor& executor, const templates::TemplateHelp& help,
                  std::vector<OriginalRef> originals, MessageCopy::Attachments files,
                  std::function<void(Result<std::vector<Ref<TAttach>>>)> done);

}
