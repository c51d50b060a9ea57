#include <QBoxLayout>
#include <QDir>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QStandardPaths>
#include <algorithm>

#include "core/CountText.h"
#include "core/OneLine.h"
#include "core/platform/RequestQueue.h"
#include "message/content/AttachmentFiles.h"
#include "store/folders/MailStore.h"
#include "tools/AttachmentExtraction.h"
#include "tools/ui/TextNames.h"
#include "tools/ui/ToolDialogs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Services.h"
#include "viewer/attachments/AttachmentActions.h"

namespace mailer::tools {

namespace {

namespace fs = std::filesystem;
using namespace rows;

constexpr Property<std::string> kDirectory{1, "Directory"};
constexpr Property<std::int32_t> kClash{2, "Clash", static_cast<std::int32_t>(NameClash::Ask)};

constexpr PageRow kStart[] = {
    Bound(PageRow::Folder, "eDir", NamedText::ExtractInto, kDirectory),
    Heading("gOptions", NamedText::ExtractOptions),
    Radio("rbPrompt", NamedText::ExtractPrompt, kClash, static_cast<int>(NameClash::Ask)),
    Radio("rbIncrement", NamedText::ExtractNumber, kClash, static_cast<int>(NameClash::Number)),
    Radio("rbOverwrite", NamedText::ExtractOverwrite, kClash, static_cast<int>(NameClash::Overwrite)),
    Radio("rbSkip", NamedText::ExtractSkip, kClash, static_cast<int>(NameClash::Skip)),
};

std::string lastDirectory; // kept for this run

class TAttachmentExtractor final : public OkCancelDialog, private TEAInformer {
public:
    TAttachmentExtractor(Services& services, QWidget* owner, std::vector<MessageId> messages,
                         bool showOptions)
        : OkCancelDialog(owner, "AttachmentExtractor", Lng(NamedText::ExtractCaption)),
          services_(services),
          messages_(std::move(messages)),
          start_(new SettingsPage("Start", kStart, services.secrets)) {
        setAttribute(Qt::WA_DeleteOnClose);
        std::ranges::sort(messages_);
        if (lastDirectory.empty())
            lastDirectory = QStandardPaths::writableLocation(QStandardPaths::DownloadLocation).toStdString();
        choices_.Set(kDirectory, lastDirectory);
        start_->Fill(choices_);
        Add(start_);
        auto* column = new QVBoxLayout(process_);
        const std::pair<const char*, QWidget*> parts[] = {
            {"lExtracting", new QLabel(Lng(NamedText::ExtractingFile))},
            {"lbFile", file_},
            {"lbInfo", info_},
            {"pbProcess", bar_}};
        for (const auto& [name, widget] : parts) {
            widget->setObjectName(name);
            column->addWidget(widget);
        }
        for (QLabel* label : {file_, info_}) label->setWordWrap(true);
        Add(process_);
        process_->hide();
        setMinimumWidth(520);
        canAccept = [this] {
            start_->Store(choices_);
            const fs::path directory = choices_.Get(kDirectory);
            if (!directory.is_absolute())
                ShowMessage(this, Lng(NamedText::ExtractNeedsFolder), PromptIcon::Error);
            else if (const Status made = platform::MakeFolders(directory); !made)
                ShowError(this, made.error());
            else
                Start(static_cast<NameClash>(choices_.Get(kClash)));
            return false;
        };
        if (!showOptions) Start(NameClash::AlwaysAsk);
    }

private:
    void Start(NameClash clash) {
        lastDirectory = choices_.Get(kDirectory);
        std::vector<ExtractionSource> sources;
        for (const MessageId message : messages_) {
            const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
            if (!folder) continue;
            const bool isSameFolder = !sources.empty() && sources.back().folder == folder;
            sources.push_back({folder, message.number,
                               isSameFolder ? sources.back().help
                                            : ContentHelp{.files = std::make_shared<AttachmentFolders>(
                                                              services_.store.Accounts(), folder->Account(),
                                                              services_.dataFolder)}});
        }
        bar_->setMaximum(static_cast<int>(sources.size()));
        start_->hide();
        process_->show();
        OkButton().hide();
        CancelButton().setDefault(true);
        thread_ = platform::Thread("extraction", [=, this, directory = lastDirectory](std::stop_token stop) {
            stop_ = stop;
            const ExtractionResult result = ExtractAttachments(sources, directory, clash, *this, stop);
            QMetaObject::invokeMethod(this, [this, result] { Finish(result); });
        });
    }

    void Finish(const ExtractionResult& result) {
        if (!isVisible()) return;
        if (result.unreadable > 0 && !result.isAborted)
            ShowMessage(this,
                        QString::fromStdString(FormatText(NamedText::ExtractUnreadable, result.unreadable)),
                        PromptIcon::Warning);
        else if (result.attachments == 0 && !result.isAborted)
            ShowMessage(
                this, QString::fromStdString(FormatText(
                          messages_.size() == 1 ? NamedText::ExtractNothingInOne : NamedText::ExtractNothing,
                          FormatCount(messages_.size()))));
        close();
    }

    void BeginMessage(std::size_t index, const TMailMessage& message) override {
        const std::string line =
            FormatText(NamedText::ExtractMessage, message.SenderName(), message.Subject());
        QMetaObject::invokeMethod(this, [=, this] {
            bar_->setValue(static_cast<int>(index));
            info_->setText(QString::fromStdString(line).replace(u'\r', u'\n'));
        });
    }

    void BeginFile(const fs::path& file) override {
        QMetaObject::invokeMethod(this, [=, this] { file_->setText(QString::fromStdString(file.string())); });
    }

    Status CheckFile(const fs::path& file, const TUser& account) override {
        return attachments_ && attachments_->virusCheck ? attachments_->virusCheck(file, false, &account)
                                                        : Status();
    }

    Decision AskForName(const fs::path& file, const Error* failure) override {
        // The program may end between two questions, and could not be stopped within a loop on its main
        // thread.
        for (std::string text = failure ? failure->text : std::string();; text.clear()) {
            const auto ask = [=, this, alive = alive_] {
                return alive && isVisible() ? Ask(file, text) : Decision{};
            };
            const auto decision = services_.mainQueue.Call(ask, stop_);
            if (!decision) return {};
            if (*decision) return **decision;
        }
    }

    // Returns nothing if the user goes back from the last question.
    std::optional<Decision> Ask(const fs::path& file, const std::string& failure) {
        if (!failure.empty()) {
            const Answer answer = ShowConfirmation(this, {.text = GetLng(NamedText::ExtractOtherName),
                                                          .buttons = Buttons::YesSkipCancel,
                                                          .icon = PromptIcon::Warning,
                                                          .preset = Answer::Yes,
                                                          .details = failure});
            if (answer != Answer::Yes)
                return Decision{answer == Answer::No ? Decision::Skip : Decision::Abort};
        }
        const QFileInfo proposed(QString::fromStdString(file.string()));
        // The extension comes from the message, and the filter has a syntax of its own.
        const QString suffix = proposed.suffix();
        const bool hasType =
            !suffix.isEmpty() && std::ranges::all_of(suffix, [](QChar c) { return c.isLetterOrNumber(); });
        TSaveDialog dialog;
        dialog.title = Lng(NamedText::ExtractSaveAs);
        dialog.initialDir = proposed.path();
        dialog.fileName = proposed.fileName();
        const std::string extension = "." + suffix.toStdString();
        dialog.filter = hasType
                            ? QString::fromStdString(FormatText(
                                  NamedText::ExtractFilter, "." + suffix.toUpper().toStdString(), extension))
                            : Lng(NamedText::ExtractAllFiles);
        if (dialog.Execute(this)) return Decision{Decision::Save, dialog.fileName.toStdString()};
        const Answer answer = ShowConfirmation(
            this, {.text = FormatText(NamedText::ExtractAbortOrSkip, OnOneLine(file.filename().string())),
                   .buttons = Buttons::AbortSkipCancel,
                   .icon = PromptIcon::Question,
                   .preset = Answer::No});
        if (answer == Answer::Cancel) return std::nullopt;
        return Decision{answer == Answer::No ? Decision::Skip : Decision::Abort};
    }

    Services& services_;
    const viewer::AttachmentActions* const attachments_ =
        services_.interfaces.Find<viewer::AttachmentActions>();
    std::vector<MessageId> messages_;
    TDataContainer choices_;
    SettingsPage* const start_;
    QWidget* const process_ = new QWidget;
    QLabel *const file_ = MakeLiteralLabel({}), *const info_ = MakeLiteralLabel({});
    QProgressBar* const bar_ = new QProgressBar;
    const QPointer<QObject> alive_{this};
    std::stop_token stop_;    // used only by the thread
    platform::Thread thread_; // Last, because it uses the other members.
};

}

QWidget* OpenAttachmentExtractor(Services& services, QWidget* owner, std::vector<MessageId> messages,
                                 bool showOptions) {
    auto* window = new TAttachmentExtractor(services, owner, std::move(messages), showOptions);
    window->show();
    return window;
}

}
