#include "viewer/print/PrintFeature.h"

#include <QAbstractButton>
#include <QBuffer>
#include <QLineEdit>
#include <QPrintDialog>

#include "core/CountText.h"
#include "core/DataFiles.h"
#include "core/Unicode.h"
#include "filters/run/SortingOffices.h"
#include "html/view/CupsJob.h"
#include "html/view/TextNames.h"
#include "store/config/BackupSources.h"
#include "store/config/Confirmations.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/shell/MainWindow.h"
#include "viewer/downloads/PictureResolver.h"
#include "viewer/parts/PartViewers.h"
#include "viewer/print/PrintPreview.h"
#include "viewer/print/PrintSetup.h"
#include "viewer/print/TextNames.h"

namespace mailer::viewer {
namespace {

namespace P = PrintProperty;

constexpr std::size_t kMaxNamePart = 80;

std::string MessageName(std::string_view subject, std::string_view sender) {
    return FormatText(NamedText::PrintedMessageName, CutUtf8(subject, kMaxNamePart),
                      CutUtf8(sender, kMaxNamePart));
}

void SetContent(TPrintMsgData& job, const TMsgContent& content) {
    job.load = LoaderOfCopies(content);
    job.getName = [name = MessageName(content.GetHeaderText("Subject"),
                                      content.GetAddressText(AddressField::From))] { return name; };
}

void SetStoredMessage(TPrintMsgData& job, const Ref<FolderHandle>& folder, MessageNumber number,
                      const TMsgContentLoader& loader) {
    job.load = [=]() -> Result<Ref<TMsgContent>> {
        if (!folder) return Error(ErrorKind::NotFound, GetLng(NamedText::PrintFolderGone));
        return loader.LoadFromFolder(*folder, number);
    };
    job.getName = [=] {
        const Ref<TMailMessage> message =
            folder ? folder->OpenBase()->GetMessage(number).ValueOr({}) : nullptr;
        return message
                   ? MessageName(message->Subject(), message->SenderName())
                   : FormatText(NamedText::PrintedMessageNumber, number, folder ? folder->DisplayName() : "");
    };
}

// Paper is white in every theme.
QPalette PaperPalette() {
    QPalette palette(Qt::white, Qt::white);
    palette.setColor(QPalette::Link, Qt::blue);
    return palette;
}

}

TMsgPrinter::TMsgPrinter(Services& services)
    : services_(services),
      viewers_(services.interfaces.Get<ViewerEnvironment>()),
      global_(services.files, services.dataFolder),
      context_{services.interfaces.Get<templates::TemplateHelp>()},
      queue_(context_, services.mainQueue, services.window.Widget()) {
    context_.readCachedPicture = [this](const std::string& address, std::stop_token stop) {
        const auto read = [&pictures = viewers_.pictures, address] {
            return ResolvePicture(address, {PictureOrigin::Offline},
                                  [&]() -> TDLManager& { return pictures.Downloads(); });
        };
        return services_.mainQueue.Call(read, std::move(stop)).value_or(std::nullopt);
    };
    offers_ = {services.interfaces.Provide<MessagePrinter>(*this),
               services.interfaces.Provide<DocumentPrinter>(*this),
               services.interfaces.Provide<FramePrinter>(*this), services.interfaces.Provide(global_)};
    if (auto* backup = services.interfaces.Find<BackupSources>())
        offers_.push_back(backup->Add(
            {.accepts = [](std::string_view name) { return EqualNoCase(name, DataFiles::Print.plain); },
             .restore = [this](const BackupEntry& entry) { return global_.Restore(entry.bytes); }}));

    services.interfaces.Get<filters::RuleServices>().printer = this;
    services.interfaces.Get<filters::SortingOffices>().TextContext().getPrintTemplate = [this] {
        return global_.Get().GetTemplate();
    };
}

TMsgPrinter::~TMsgPrinter() {
    services_.interfaces.Get<filters::RuleServices>().printer = nullptr;
    services_.interfaces.Get<filters::SortingOffices>().TextContext().getPrintTemplate = nullptr;
}

bool TMsgPrinter::PrepareExit(bool) {
    queue_.WaitUntilIdle();
    return true;
}

// ---- Settings

TMsgPrintControl TMsgPrinter::GetPrintControl(std::uint32_t number) {
    const TMailFolder* folder = services_.store.FindFolderByNumber(number);
    return folder && folder->Get(FolderProperty::OwnPrintSettings) ? TMsgPrintControl::OfFolder(*folder)
                                                                   : global_.Get();
}

Status TMsgPrinter::SetPrintControl(std::uint32_t number, const TMsgPrintControl& settings) {
    TMailFolder* folder = services_.store.FindFolderByNumber(number);
    if (!folder || !folder->Get(FolderProperty::OwnPrintSettings)) return global_.Set(settings);
    settings.CopyTo(*folder);
    return folder->Save();
}

bool TMsgPrinter::RunPrintSetup(std::uint32_t folder, QWidget* owner, bool showsTemplate) {
    TMsgPrintSetup dialog(services_, printer_, GetPrintControl(folder), showsTemplate, owner);
    if (!dialog.Run()) return false;
    if (const Status saved = SetPrintControl(folder, dialog.GetSettings()); !saved)
        ShowError(owner, saved.error());
    return true;
}

bool TMsgPrinter::EditOwnPrintSettings(TDataContainer& folderSettings, QWidget* owner) {
    TMsgPrintSetup dialog(services_, printer_, TMsgPrintControl::OfFolder(folderSettings), true, owner);
    if (!dialog.Run()) return false;
    dialog.GetSettings().CopyTo(folderSettings);
    return true;
}

// ---- Jobs

void TMsgPrinter::TakeSettings(TPrintMsgData& job) {
    job.settings = GetPrintControl(job.folder);
    job.options.profiles = CopyProfiles(services_.settings, services_.config, PaperPalette());
    for (const ViewOptions::Profile& profile : job.options.profiles)
        job.styles[profile.id] = GetDocumentStyle(services_.settings, services_.config, profile.id);
}

TPrintMsgData TMsgPrinter::JobFor(std::uint32_t folder) {
    TPrintMsgData job{.folder = folder, .isDecrypted = viewers_.attachments.HoldsDecryptedMail(folder)};
    job.options.content = ContentOptions::ForViewer(services_.settings);
    job.options.integrity = viewers_.attachments.IntegrityOfFolder(folder);
    TakeSettings(job);
    return job;
}

TPrintMsgData TMsgPrinter::JobForDocument(const TMsgContent& content, std::uint32_t folder, TextId name) {
    TPrintMsgData job = JobFor(folder);
    job.load = LoaderOfCopies(content);
    job.getName = [name] { return GetLng(name); };
    job.hasHeaderBlock = false;
    return job;
}

TPrintMsgData TMsgPrinter::JobForFrame(TMsgViewFrame& frame) {
    TPrintMsgData job = JobFor(frame.Folder());
    SetContent(job, *frame.Content());
    const std::vector<Ref<TAttach>>& parts = frame.Content()->Parts();
    if (const auto shown = std::ranges::find(parts, frame.ActivePart()); shown != parts.end())
        job.partNumber = shown - parts.begin() + 1;
    job.includeHeaders = frame.Layout().showsHeaderBlock;
    job.selection = frame.GetSelection().value_or(TMsgTextSelection()).text;
    job.profile = frame.CurrentProfile();
    job.isDecrypted = frame.RequestFor({}).isDecrypted;
    job.options.integrity = frame.InheritedIntegrity();
    return job;
}

// The message that the owner's window shows is printed with the part that is on display. A preview has only
// this one, or else the first.
std::vector<TPrintMsgData> TMsgPrinter::JobsFor(std::vector<MessageId> messages, const QWidget* owner,
                                                Mode mode) {
    TMsgViewFrame* shown = nullptr;
    for (TMsgViewFrame* frame : viewers_.frames)
        if (!shown && owner && frame->window() == owner->window() &&
            std::ranges::count(messages, frame->ShownMessage()) > 0)
            shown = frame;
    if (mode == Mode::Preview && !messages.empty())
        messages = {shown ? shown->ShownMessage() : messages.front()};

    std::vector<TPrintMsgData> jobs;
    std::map<std::uint32_t, TPrintMsgData> byFolder;
    for (const MessageId message : messages) {
        if (shown && message == shown->ShownMessage()) {
            jobs.push_back(JobForFrame(*shown));
            continue;
        }
        if (!byFolder.contains(message.folder)) byFolder[message.folder] = JobFor(message.folder);
        TPrintMsgData& job = jobs.emplace_back(byFolder[message.folder]);
        const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
        SetStoredMessage(
            job, folder, message.number,
            TMsgContentLoader(job.options.content, viewers_.HelpFor(folder ? &folder->Account() : nullptr)));
        job.includeHeaders = shown && shown->Layout().showsHeaderBlock;
    }
    return jobs;
}

// ---- Commands

void TMsgPrinter::Print(const std::vector<MessageId>& messages, QWidget* owner) {
    if (messages.size() > 1 &&
        !Confirmations(services_.config, services_.prompts)
             .Confirm(Confirmation::PrintSeveral, Buttons::OkCancel, {FormatCount(messages.size())}))
        return;
    Run(JobsFor(messages, owner, Mode::Print), Mode::Print, owner);
}

void TMsgPrinter::Preview(const std::vector<MessageId>& messages, QWidget* owner) {
    Run(JobsFor(messages, owner, Mode::Preview), Mode::Preview, owner);
}

void TMsgPrinter::PrintShown(TMsgViewFrame& frame, Mode mode) {
    if (frame.Content()) Run({JobForFrame(frame)}, mode, frame.window());
}

void TMsgPrinter::PrintText(std::string text, std::string selection, std::uint32_t profile, Mode mode,
                            QWidget* owner) {
    TPrintMsgData job =
        JobForDocument(*ContentOfBytes(std::move(text), "text/plain"), 0, NamedText::PrintedText);
    job.selection = std::move(selection);
    job.profile = profile;
    Run({job}, mode, owner);
}

void TMsgPrinter::PrintPicture(const QImage& picture, Mode mode, QWidget* owner) {
    TPrintMsgData job = JobForDocument(TMsgContent(), 0, NamedText::PrintedPicture);
    job.load = [picture]() -> Result<Ref<TMsgContent>> {
        QBuffer file;
        // A JPEG file keeps a large photograph within the size limit of pictures.
        constexpr qsizetype kMaxLosslessBytes = 24 * 1024 * 1024;
        const bool isLarge = picture.sizeInBytes() > kMaxLosslessBytes;
        picture.save(&file, isLarge ? "JPEG" : "PNG", isLarge ? 92 : -1);
        return ContentOfBytes(file.data().toStdString(), isLarge ? "image/jpeg" : "image/png");
    };
    if (!picture.isNull()) Run({job}, mode, owner);
}

void TMsgPrinter::PrintHtml(std::string html, std::uint32_t folder, Mode mode, QWidget* owner) {
    Run({JobForDocument(*ContentOfBytes(std::move(html), "text/html"), folder, NamedText::PrintedText)}, mode,
        owner);
}

// Called on the thread that runs the rule.
Status TMsgPrinter::Print(const TMsgContent& message, const std::string& templateText) {
    TPrintMsgData source{.folder = message.folder ? message.folder->FolderNumber() : 0};
    SetContent(source, message);
    const auto enqueue = [this, source, templateText]() -> Status {
        TPrintMsgData job = JobFor(source.folder);
        job.load = source.load;
        job.getName = source.getName;
        job.settings.SetTemplate(templateText.empty() ? global_.Get().GetTemplate() : templateText);
        if (queue_.JoinAutomaticBatch(job)) return {};
        std::shared_ptr<QPrinter> printer = printer_.CreateSilentPrinter();
        if (!printer) return Error(ErrorKind::NotFound, GetLng(NamedText::PrinterNotAvailable));
        queue_.Enqueue({std::move(printer), {std::move(job)}, true});
        return {};
    };
    return services_.mainQueue.Call(enqueue).value_or(Error(ErrorKind::Cancelled, {}));
}

void TMsgPrinter::Run(std::vector<TPrintMsgData> jobs, Mode mode, QWidget* owner) {
    if (jobs.empty()) return;
    if (mode == Mode::Print) return AskAndEnqueue(std::move(jobs), owner);

    TfmPrnPreview::Handlers handlers;
    handlers.print = [this](TPrintMsgData job, QWidget* preview) {
        AskAndEnqueue({std::move(job)}, preview);
    };
    handlers.storeMargins = [this](const TPrintMsgData& job, QWidget* preview) {
        TMsgPrintControl settings = GetPrintControl(job.folder);
        settings.CopyRangeFrom(job.settings, P::MarginBottom.number, P::MarginTop.number, 0);
        if (const Status saved = SetPrintControl(job.folder, settings); !saved)
            ShowError(preview, saved.error());
    };
    handlers.pageSetup = [this](TPrintMsgData& job, QWidget* preview) {
        if (!RunPrintSetup(job.folder, preview, job.hasHeaderBlock)) return false;
        TakeSettings(job);
        return true;
    };
    TfmPrnPreview preview(std::move(jobs.front()), context_, services_.mainQueue, printer_, handlers, owner);
    RunLocalDialog(preview);
}

// The page range and the selection apply to the first job.
void TMsgPrinter::AskAndEnqueue(std::vector<TPrintMsgData> jobs, QWidget* owner) {
    TPrintMsgData& first = jobs.front();
    const std::shared_ptr<QPrinter> printer = printer_.CreatePrinter();
    if (!first.pages.isEmpty()) {
        printer->setPrintRange(QPrinter::PageRange);
        printer->setPageRanges(first.pages);
    }
    QPrintDialog dialog(printer.get(), owner);
    dialog.setObjectName("dPrint");
    html::ProposePrintFile(dialog);
    dialog.setOption(QAbstractPrintDialog::PrintSelection, !first.selection.empty());
    // Qt 6.4 validates the printer's ranges instead of the typed ones, and would refuse every list of pages.
    auto* typed = dialog.findChild<QLineEdit*>("pagesLineEdit");
    if (typed)
        QObject::connect(typed, &QLineEdit::textChanged, &dialog, [printer](const QString& text) {
            printer->setPageRanges(QPageRanges::fromString(text));
        });
    if (!RunLocalDialog(dialog)) return;
    printer_.Remember(*printer);
    html::ClearServerPageRange(*printer);

    // Qt 6.8 forgets the typed list when it prints to a file.
    const auto* byList = dialog.findChild<QAbstractButton*>("pagesRadioButton");
    if (typed && byList && byList->isChecked())
        first.pages = QPageRanges::fromString(typed->text());
    else
        first.pages = printer->printRange() == QPrinter::PageRange ? printer->pageRanges() : QPageRanges();
    if (printer->printRange() == QPrinter::Selection) {
        first.load = LoaderOfCopies(*ContentOfBytes(first.selection, "text/plain"));
        first.hasHeaderBlock = false;
    }
    queue_.Enqueue({printer, std::move(jobs)});
}

}
