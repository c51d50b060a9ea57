#include "editor/CopyMessages.h"

#include <QPointer>
#include <utility>

#include "core/CountText.h"
#include "core/Texts.h"
#include "core/tasks/RunInBackground.h"
#include "editor/MsgEditor.h"
#include "editor/TextNames.h"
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

void CopyMessages(QWidget* owner, const EditorContext& context, std::vector<OriginalRef> originals,
                  MessageCopy::Attachments files, std::function<void(Result<CopiedMessages>)> done) {
    TProgressForm* form = CreateProgressForm(owner, {}, Lng(NamedText::EdAttachingMessages),
                                             std::ssize(originals), TProgressForm::Cancel::Allowed);
    form->ShowLater(std::chrono::seconds(1));
    // The server may answer long after the user has cancelled, and is writing something else.
    const auto report =
        [once = std::make_shared<decltype(done)>(std::move(done))](Result<CopiedMessages> copies) {
            if (const auto done = std::exchange(*once, nullptr)) done(std::move(copies));
        };
    QObject::connect(form, &TProgressForm::Cancelled, form, [form, report] {
        form->Finish();
        report(Error(ErrorKind::Cancelled, {}));
    });
    RunInBackground(
        context.services.executor,
        [&context, originals = std::move(originals), files, updater = form->Updater()](std::stop_token stop) {
            const auto goesOn = [&](std::size_t count) {
                updater->Notify(Progress::Position, static_cast<std::int64_t>(count));
                return !stop.stop_requested() && !updater->CheckStop();
            };
            return CopyAsAttachments(context.templates, context.drafts.hooks, originals, files, goesOn, stop);
        },
        [form = QPointer(form), report](Result<CopiedMessages> copies) {
            if (form) form->Finish();
            report(std::move(copies));
        });
}

void WarnOfEncryptedCopies(QWidget* owner, const CopiedMessages& copies) {
    if (!copies.stillEncrypted.empty())
        ShowMessage(owner, Lng(NamedText::EdAttachedEncrypted, Join(copies.stillEncrypted, "\r")),
                    PromptIcon::Warning);
}

}
