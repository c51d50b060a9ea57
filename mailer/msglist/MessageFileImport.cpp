#include "msglist/MessageFileImport.h"

#include <QFileInfo>

#include "message/rfc822/MessageFile.h"
#include "msglist/TextNames.h"
#include "msglist/selector/TextNames.h"
#include "store/actions/MailActions.h"
#include "store/actions/StandardActions.h"
#include "store/config/Settings.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/TaskExecProcessor.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer {

namespace {

constexpr std::size_t kFilesPerBatch = 200; // well below the limit of open files
constexpr qsizetype kMaxListedFailures = 10;

bool HasExtension(const QString& file, const char* extension) {
    return file.endsWith(QLatin1String(extension), Qt::CaseInsensitive);
}

// One import. The action of the batch in progress keeps it alive.
class Import : public std::enable_shared_from_this<Import> {
public:
    Import(Services& services, const TMailFolder& folder, QStringList files)
        : services_(services),
          folder_(folder.Handle()),
          folderName_(folder.GetDisplayName()),
          waiting_(std::move(files)),
          progress_(&services.window.Widget()) {}

    void StoreNextBatch() {
        const auto action = services_.actions.CreateStoreAction(folder_);
        QStringList batch;
        while (action && !waiting_.isEmpty() && action->messages.size() < kFilesPerBatch) {
            const QString name = waiting_.takeFirst();
            StoredFiles& files = HasExtension(name, ".esg") ? services_.files : plainFiles_;
            auto file = files.Open(name.toStdString(), platform::OpenMode::Read);
            if (!file) {
                Fail(name, file.error().text);
                continue;
            }
            if (const Status checked = CheckMessageFile(**file); !checked) {
                Fail(name, checked.error().text);
                continue;
            }
            const std::chrono::sys_seconds received = FindArrivalTime(**file);
            action->messages.push_back(
                {.raw = std::move(*file), .received = received, .withoutLocalFiles = true});
            batch += name;
        }
        if (batch.isEmpty()) return Finish();
        services_.actions.Run(
            action,
            [self = shared_from_this(), batch](const ActionResult& result) { self->Count(batch, result); },
            progress_.Updater());
    }

private:
    // The action counts the files from 1.
    void Count(const QStringList& batch, const ActionResult& result) {
        imported_ += result.done.size();
        for (const auto* problems : {&result.refused, &result.failed})
            for (const ActionResult::Problem& problem : *problems)
                Fail(batch.value(problem.number - 1), problem.reason);
        const TUser& account = folder_->Account();
        for (const MessageNumber place : result.done)
            PostLogEvent({.time = services_.clock.NowSeconds(),
                          .account = account.Number(),
                          .accountName = account.GetName(),
                          .text = FormatText(NamedText::MessageFileImportedLog,
                                             batch.value(place - 1).toStdString())});
        result.stopped || result.whole ? Finish() : StoreNextBatch();
    }

    void Fail(const QString& file, const std::string& reason) {
        failures_ += QFileInfo(file).fileName() + QStringLiteral(": ") + QString::fromStdString(reason);
    }

    void Finish() {
        progress_.Finish();
        const QString summary =
            Lng(NamedText::MessageFilesImported, folderName_, MessageCountText(imported_));
        services_.window.ShowStatus(summary);
        for (const QString& file : waiting_) failures_ += QFileInfo(file).fileName();
        if (failures_.isEmpty()) return;
        QStringList lines{summary, {}, Lng(NamedText::MessageFilesNotImported)};
        lines += failures_.mid(0, kMaxListedFailures);
        if (failures_.size() > kMaxListedFailures)
            lines += QStringLiteral("\u2026 (%1)").arg(CountText(failures_.size()));
        ShowMessage(&services_.window.Widget(), lines.join(u'\n'), PromptIcon::Warning);
    }

    Services& services_;
    const Ref<FolderHandle> folder_;
    const std::string folderName_;
    PlainFiles plainFiles_;
    QStringList waiting_, failures_;
    std::int64_t imported_ = 0;
    const TTaskExecProcessor progress_;
};

// Returns null, after telling the user, if the folder cannot take messages.
TMailFolder* TargetOf(Services& services, TMailFolder& folder) {
    if (!folder.IsVirtual()) return folder.IsRoot() ? folder.Tree().Inbox() : &folder;
    ShowMessage(&services.window.Widget(), Lng(NamedText::VirtualFolderImportNotSupported),
                PromptIcon::Error);
    return nullptr;
}

}

void ImportMessageFiles(Services& services, TMailFolder& folder, const QStringList& files) {
    if (const TMailFolder* target = TargetOf(services, folder))
        std::make_shared<Import>(services, *target, files)->StoreNextBatch();
}

void ChooseAndImportMessageFiles(Services& services, TMailFolder& folder) {
    const TMailFolder* target = TargetOf(services, folder);
    if (!target) return;
    services.selection.SelectFolder(target);
    const std::uint32_t number = target->Number();
    TOpenDialog dialog;
    dialog.title = Lng(Text::ImportMessages);
    dialog.filter = Lng(NamedText::MessageFilesFilter) + u'|' + Lng(Text::AllFiles);
    dialog.initialDir = QString::fromStdString(services.settings.Get<"Last import path">());
    dialog.allowMultiSelect = true;
    if (!dialog.Execute(&services.window.Widget())) return;
    services.settings.Set<"Last import path">(QFileInfo(dialog.fileName).path().toStdString());
    if (TMailFolder* chosen = services.store.FindFolderByNumber(number))
        ImportMessageFiles(services, *chosen, dialog.files);
}

void TakeDroppedFiles(Services& services, TMailFolder* folder, const QStringList& files) {
    if (!folder) folder = services.selection.Folder();
    const bool areMessages = std::ranges::all_of(
        files, [](const QString& file) { return HasExtension(file, ".eml") || HasExtension(file, ".msg"); });
    if (folder && areMessages) return ImportMessageFiles(services, *folder, files);

    ComposeRequest request;
    if (folder && !folder->Account().IsRoot()) request.account = folder->Account().Number();
    if (folder && !folder->IsRoot()) request.folder = folder->Number();
    for (const QString& file : files) request.files.emplace_back(file.toStdString());
    if (auto* editors = services.interfaces.Find<MessageEditors>()) editors->Compose(request);
}

}
