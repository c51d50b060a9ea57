#include "editor/CopyMessages.h"

#include <QPointer>

#include "core/CountText.h"
#include "core/Texts.h"
#include "editor/TextNames.h"
#include "editor/draft/Background.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/ProgressForm.h"

namespace mailer::editor {

bool MayAttach(QWidget* owner, std::size_t count) {
    constexpr std::size_t kMaxUnasked = 500;
    return count <= kMaxUnasked ||
           AskToConfirm(owner, FormatText(NamedText::EdManyAttachments, FormatCount(count)),
                        Buttons::OkCancel, Answer::Cancel);
}

void CopyMessages(QWidget* owner, TaskExecutor& executor, const templates::TemplateHelp& help,
                  std::vector<OriginalRef> originals, MessageCopy::Attachments files,
                  std::function<void(Result<std::vector<Ref<TAttach>>>)> done) {
    TProgressForm* form = CreateProgressForm(owner, {}, Lng(NamedText::EdAttachingMessages),
                                             std::ssize(originals), TProgressForm::Cancel::Allowed);
    form->ShowLater(std::chrono::seconds(1));
    RunInBackground(
        executor,
        [&help, originals = std::move(originals), files, updater = form->Updater()](std::stop_token stop) {
            return CopyAsAttachments(help, originals, files, [&](std::size_t count) {
                updater->Notify(Progress::Position, static_cast<std::int64_t>(count));
                return !stop.stop_requested() && !updater->CheckStop();
            });
        },
        [form = QPointer(form), done = std::move(done)](Result<std::vector<Ref<TAttach>>> parts) {
            if (form) form->Finish();
            done(std::move(parts));
        });
}

}
