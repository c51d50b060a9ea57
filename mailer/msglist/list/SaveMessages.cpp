#include "msglist/list/SaveMessages.h"

#include <QFileInfo>
#include <QPointer>
#include <algorithm>

#include "core/Ascii.h"
#include "core/Log.h"
#include "core/OneLine.h"
#include "core/tasks/TaskExecutor.h"
#include "msglist/list/MessageExport.h"
#include "msglist/list/MessageFiles.h"
#include "msglist/list/TextNames.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "templates/TemplateHelp.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {
namespace {

using Format = ExportTarget::Format;

// In the order of the dialog's file types.
constexpr struct FileType {
    Format format;
    const char* extension;
} kFileTypes[] = {{Format::Message, "msg"}, {Format::Mailbox, "mbox"}, {Format::Text, "txt"},
                  {Format::Message, "eml"}, {Format::Html, "html"},    {Format::Text, "txt"}};
constexpr int kMailboxType = 2;

// Returns the file type, counted from 1. An extension that the user has typed takes precedence over the type
// that is chosen in the dialog, which may only be the last one used.
int TypeOf(const QString& fileName, int chosenType) {
    const QString extension = QFileInfo(fileName).suffix().toLower();
    if (extension == QLatin1String("mbx")) return kMailboxType;
    if (extension == QLatin1String(kFileTypes[chosenType - 1].extension)) return chosenType;
    const auto* const known = std::ranges::find_if(
        kFileTypes, [&](const FileType& type) { return extension == QLatin1String(type.extension); });
    return known == std::end(kFileTypes) ? chosenType : static_cast<int>(known - kFileTypes) + 1;
}

// What follows a dot may be part of the name, as in "plan v1.2".
bool LacksExtension(const QString& fileName, bool isAnyTypeChosen) {
    const QString extension = QFileInfo(fileName).suffix().toLower();
    if (isAnyTypeChosen || extension.isEmpty()) return extension.isEmpty();
    return extension != QLatin1String("mbx") && std::ranges::none_of(kFileTypes, [&](const FileType& type) {
               return extension == QLatin1String(type.extension);
           });
}

Answer AskAboutFile(QWidget* owner, TextId text, const QString& file) {
    Prompt question;
    question.text = FormatText(text, OnOneLine(file.toStdString(), kMostPathBytes));
    question.buttons = Buttons::YesNoCancel;
    question.icon = PromptIcon::Warning;
    question.preset = Answer::No;
    return ShowConfirmation(owner, question);
}

std::optional<ExportTarget> ChooseFile(Services& services, MessageId first, bool isSingle, SaveMode mode,
                                       QWidget* owner) {
    constexpr int kTypeCount = std::size(kFileTypes);
    TSaveDialog dialog;
    dialog.title = Lng(Text::SaveMessageAs);
    dialog.filter = Lng(Text::EMailMessagesMsgMsg);
    dialog.filterIndex = std::clamp(services.settings.Get<"Last Msg Save Filter">(), 1, kTypeCount);
    if (mode == SaveMode::Mailbox) {
        dialog.filter = dialog.filter.section(u'|', 2 * kMailboxType - 2, 2 * kMailboxType - 1);
        dialog.filterIndex = 1;
    }
    dialog.confirmsOverwrite = false;
    dialog.initialDir = QString::fromStdString(services.settings.Get<"Last save path">());
    if (const Ref<FolderHandle> folder = services.store.FindHandle(first.folder); folder && isSingle)
        if (const auto message = folder->OpenBase()->GetMessage(first.number))
            dialog.fileName =
                QString::fromStdString(ReplaceAll(FileStemOfSubject((*message)->Subject()), ".", "_"));

    for (const QPointer<QWidget> window = owner; window && dialog.Execute(owner);) {
        const int index = mode == SaveMode::Mailbox
                              ? kMailboxType
                              : TypeOf(dialog.fileName, std::clamp(dialog.filterIndex, 1, kTypeCount));
        if (mode == SaveMode::Ask) services.settings.Set<"Last Msg Save Filter">(index);
        dialog.initialDir = QFileInfo(dialog.fileName).absolutePath();
        services.settings.Set<"Last save path">(dialog.initialDir.toStdString());
        const FileType& type = kFileTypes[index - 1];
        if (LacksExtension(dialog.fileName, mode != SaveMode::Mailbox && dialog.filterIndex == kTypeCount))
            dialog.fileName += u'.' + QLatin1String(type.extension);
        ExportTarget target{type.format, dialog.fileName.toStdString()};
        if (!QFileInfo::exists(dialog.fileName)) return target;

        Answer answer = AskAboutFile(owner, Text::TheFileAlreadyExistsDo, dialog.fileName);
        target.appends = answer == Answer::No && type.format != Format::Message;
        if (target.appends) answer = AskAboutFile(owner, Text::DoYouWishToAppend, dialog.fileName);
        if (answer != Answer::No) return answer == Answer::Yes ? std::optional(target) : std::nullopt;
    }
    return std::nullopt;
}

std::optional<ExportTarget> ChooseDirectory(Settings& settings, SaveMode mode, QWidget* owner) {
    const QString last = QString::fromStdString(settings.Get<"Last export path">());
    const QString directory = BrowseForFolder(Lng(Text::ExportMessagesTo), last, owner);
    if (directory.isEmpty()) return std::nullopt;
    settings.Set<"Last export path">(directory.toStdString());
    return ExportTarget{Format::NumberedFiles, directory.toStdString(), false,
                        mode == SaveMode::MsgFiles ? ".msg" : ".eml"};
}

void Report(const TStdMsgExportAction& action) {
    if (!action.GetStatus()) return ShowError(ActiveOwner(), action.GetStatus().error());
    if (!action.Skipped().empty())
        ShowMessage(ActiveOwner(), QString::fromStdString(DescribeSkipped(action.Skipped())),
                    PromptIcon::Warning);
}

void Start(Services& services, std::vector<MessageId> messages, ExportTarget target) {
    const auto action = std::make_shared<TStdMsgExportAction>(
        services.store, services.interfaces.Find<templates::TemplateHelp>(), std::move(messages),
        std::move(target));
    // The main window owns the progress window, so that closing a list does not cancel the export.
    TProgressForm* form = CreateProgressForm(&services.window.Widget(), Lng(Text::ExportingMessages),
                                             Lng(Text::ExportingMessages), 0, TProgressForm::Cancel::Allowed);
    form->ShowLater();
    services.executor.Execute({action}, form->Updater(), [action, form = QPointer(form)] {
        if (form) form->Finish();
        Report(*action);
    });
}

}

void SaveMessages(Services& services, std::vector<MessageId> messages, SaveMode mode, QWidget* owner) {
    const QPointer<QWidget> window = owner;
    for (auto next = messages.begin(); next != messages.end() && window;) {
        const bool isSingle = next + 1 == messages.end() || next != messages.begin();
        const std::optional<ExportTarget> target = mode == SaveMode::MsgFiles || mode == SaveMode::EmlFiles
                                                       ? ChooseDirectory(services.settings, mode, owner)
                                                       : ChooseFile(services, *next, isSingle, mode, owner);
        if (!target) return;
        const auto end = target->format == Format::Message ? next + 1 : messages.end();
        Start(services, {next, end}, *target);
        next = end;
    }
}

}
