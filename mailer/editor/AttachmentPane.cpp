#include "editor/AttachmentPane.h"

#include <QBuffer>
#include <QImage>
#include <QListWidget>
#include <QMimeDatabase>
#include <QPointer>
#include <QTimer>
#include <algorithm>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/OneLine.h"
#include "core/StoredFiles.h"
#include "core/tasks/RunInBackground.h"
#include "editor/CopyMessages.h"
#include "editor/EditorStoring.h"
#include "editor/MsgEditor.h"
#include "editor/TextNames.h"
#include "editor/draft/Originals.h"
#include "editor/html/Pictures.h"
#include "templates/makers/TemplateMakers.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/DraggedMessages.h"
#include "ui/shell/LastFolder.h"
#include "ui/widgets/DragAndDrop.h"
#include "viewer/ViewFrame.h"
#include "viewer/attachments/AttachmentActions.h"

namespace mailer::editor {

namespace {

constexpr int kSmallestDocked = 8, kSmallestFloating = 16, kFirstHeight = 64, kFirstWidth = 200;

constexpr struct {
    std::string_view name;
    Qt::DockWidgetArea area;
} kDocks[] = {{"mdkLeft", Qt::LeftDockWidgetArea},
              {"mdkRight", Qt::RightDockWidgetArea},
              {"mdkTop", Qt::TopDockWidgetArea},
              {"mdkBottom", Qt::BottomDockWidgetArea}};

constexpr struct {
    NameId command;
    TransferEncoding encoding;
    const char* caption;
} kEncodings[] = {{"AddMIME"_id, TransferEncoding::Base64, "MIME/Base64"},
                  {"AddQuoted"_id, TransferEncoding::QuotedPrintable, "MIME/Quoted-Printable"},
                  {"AddUUE"_id, TransferEncoding::Uuencode, "UUE"}};

bool IsAtSide(Qt::DockWidgetArea area) {
    return area == Qt::LeftDockWidgetArea || area == Qt::RightDockWidgetArea;
}

// Whether a control belongs to the view of a message that is or was encrypted.
bool ShowsDecryptedMail(QObject* control) {
    for (; control; control = control->parent())
        if (auto* frame = dynamic_cast<viewer::TMsgViewFrame*>(control))
            return frame->RequestFor({}).isDecrypted;
    return false;
}

}

const Command<AttachmentPane> AttachmentPane::kCommands[] = {
    {"AddFile"_id, &AttachmentPane::AddFiles},
    {"AddMIME"_id, &AttachmentPane::AddFiles},
    {"AddQuoted"_id, &AttachmentPane::AddFiles},
    {"AddUUE"_id, &AttachmentPane::AddFiles},
    {"AttachvCard"_id, &AttachmentPane::AddVCard, &AttachmentPane::CanAttachVCard},
    {"atDel"_id, &AttachmentPane::RemoveSelected, &AttachmentPane::HasSelection},
    {"atPrint"_id, &AttachmentPane::RunAttachmentAction, &AttachmentPane::HasSelection},
    {"atSave"_id, &AttachmentPane::RunAttachmentAction, &AttachmentPane::HasSelection},
    {"atView"_id, &AttachmentPane::RunAttachmentAction, &AttachmentPane::HasSelection},
};

AttachmentPane::AttachmentPane(TMsgEditor& editor)
    : QDockWidget(Lng(NamedText::EdAttachments), &editor),
      editor_(editor),
      list_(new QListWidget),
      runner_(*this, editor.Commands(), kCommands) {
    setObjectName(QStringLiteral("pdkAttach"));
    setFeatures(DockWidgetMovable | DockWidgetFloatable);
    list_->setObjectName(QStringLiteral("fList"));
    list_->setAccessibleName(windowTitle());
    list_->setFrameShape(QFrame::NoFrame);
    list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    list_->setTextElideMode(Qt::ElideMiddle);
    list_->setFlow(QListView::LeftToRight);
    list_->setWrapping(true);
    list_->setResizeMode(QListView::Adjust);
    list_->setSpacing(3);
    list_->setMinimumHeight(2 * fontMetrics().height());
    setWidget(list_);
    RestoreState();
    hide();

    connect(&editor, &TMsgEditor::DraftChanged, this, &AttachmentPane::RefreshAttachmentList);
    connect(list_, &QListWidget::itemSelectionChanged, this, [this] { runner_.UpdateEnabled(); });
    connect(list_, &QListWidget::itemActivated, this,
            [this] { editor_.Commands().FindProperty("atView"_id)->Fire(); });
}

void AttachmentPane::RestoreState() {
    const Settings& settings = editor_.GetServices().settings;
    const std::string name = settings.Get<"Editor/AttPane Dock">();
    const auto dock = std::ranges::find_if(kDocks, [&](const auto& each) { return each.name == name; });
    const QSize docked(settings.Get<"Editor/AttPane DockWidth">(),
                       settings.Get<"Editor/AttPane DockHeight">());
    const bool isDocked =
        dock != std::end(kDocks) && std::min(docked.width(), docked.height()) >= kSmallestDocked;
    const Qt::DockWidgetArea area = isDocked ? dock->area : Qt::BottomDockWidgetArea;
    editor_.addDockWidget(area, this);
    const QSize size = isDocked ? docked : QSize(kFirstWidth, kFirstHeight);
    editor_.resizeDocks({this}, {IsAtSide(area) ? size.width() : size.height()},
                        IsAtSide(area) ? Qt::Horizontal : Qt::Vertical);

    const QRect place(settings.Get<"Editor/AttPane FloatLeft">(), settings.Get<"Editor/AttPane FloatTop">(),
                      settings.Get<"Editor/AttPane FloatWidth">(),
                      settings.Get<"Editor/AttPane FloatHeight">());
    if (!name.empty() || std::min(place.width(), place.height()) < kSmallestFloating) return;
    setFloating(true);
    PlaceFormOnScreen(*this, place);
}

void AttachmentPane::SelectAll() { list_->selectAll(); }

void AttachmentPane::SaveAttachPaneState() {
    if (shown_.empty() || !testAttribute(Qt::WA_Resized)) return;
    Settings& settings = editor_.GetServices().settings;
    if (isFloating()) {
        settings.Set<"Editor/AttPane Dock">(std::string());
        settings.Set<"Editor/AttPane FloatLeft">(x());
        settings.Set<"Editor/AttPane FloatTop">(y());
        settings.Set<"Editor/AttPane FloatWidth">(width());
        settings.Set<"Editor/AttPane FloatHeight">(height());
        return;
    }
    for (const auto& dock : kDocks)
        if (dock.area == editor_.dockWidgetArea(this))
            settings.Set<"Editor/AttPane Dock">(std::string(dock.name));
    settings.Set<"Editor/AttPane DockWidth">(width());
    settings.Set<"Editor/AttPane DockHeight">(height());
}

void AttachmentPane::RefreshAttachmentList() {
    if (std::vector<DraftAttachment> present = editor_.GetDraft().attachments; present != shown_) {
        list_->clear();
        shown_ = std::move(present);
        for (const auto& [part, encoding] : shown_) {
            const QString name = QString::fromStdString(CleanFileName(part->fileName));
            const QMimeType type = QMimeDatabase().mimeTypeForName(QString::fromStdString(part->contentType));
            auto* item = new QListWidgetItem(
                QIcon::fromTheme(type.iconName(),
                                 QIcon::fromTheme(type.genericIconName(), Glyph("mail_attachment"))),
                QStringLiteral("%1 (%2)").arg(name, QString::fromStdString(part->GetSizeText())), list_);
            item->setToolTip(LiteralToolTip(name));
        }
        if (shown_.empty() && editor_.FocusedPane() == TMsgEditor::Pane::Attachments) editor_.Focus({});
        setVisible(!shown_.empty());
    }
    runner_.UpdateEnabled();
}

void AttachmentPane::AttachFiles(const std::vector<std::filesystem::path>& files,
                                 std::optional<TransferEncoding> encoding) {
    std::vector<std::string> failures;
    std::vector<Ref<TAttach>> opened;
    std::vector<DraftAttachment> similar;
    editor_.ChangeDraft([&](Draft& draft) {
        for (const std::filesystem::path& file : files) {
            Result<Ref<TAttach>> part = OpenAttachmentFile(file);
            if (!part) {
                failures.push_back(FormatText(Text::FailedToAttachFile, file.string(), part.error().text));
                continue;
            }
            (*part)->body = CopyWhenOpened((*part)->body);
            opened.push_back(*part);
            const bool isSimilar = std::ranges::any_of(draft.attachments, [&](const DraftAttachment& each) {
                return MayBeSameFile(*each.part, **part);
            });
            if (isSimilar)
                similar.push_back({*part, encoding});
            else
                draft.Attach({*part, encoding});
        }
    });
    CopyInBackground(opened);
    for (const DraftAttachment& file : similar) AttachIfNew(file);
    // The window may still be in preparation, or inside a drop.
    if (!failures.empty())
        QTimer::singleShot(0, this, [this, failures] { ShowError(&editor_, Error(Join(failures, "\n\n"))); });
}

void AttachmentPane::CopyInBackground(const std::vector<Ref<TAttach>>& files) {
    for (const Ref<TAttach>& file : files)
        RunInBackground(
            editor_.GetServices().executor,
            [body = file->body](std::stop_token) -> Status {
                const auto copied = body->Open();
                return copied ? Status() : copied.error();
            },
            [self = QPointer(this), file](const Status& copied) {
                // Storing the message fails with the same reason.
                if (copied || !self || self->editor_.IsFinished() ||
                    self->editor_.Storing().Session().IsBusy())
                    return;
                self->editor_.ChangeDraft([&](Draft& draft) {
                    std::erase_if(draft.attachments,
                                  [&](const DraftAttachment& each) { return each.part->body == file->body; });
                });
                ShowError(&self->editor_,
                          Error(FormatText(Text::FailedToAttachFile, file->fileName, copied.error().text)));
            });
}

void AttachmentPane::AttachIfNew(const DraftAttachment& file, std::vector<BodyRef> others) {
    for (const DraftAttachment& each : editor_.GetDraft().attachments) {
        const BodyRef& body = each.part->body;
        if (!body || !MayBeSameFile(*each.part, *file.part) ||
            std::ranges::find(others, body) != others.end())
            continue;
        others.push_back(body);
        ++loading_;
        RunInBackground(
            editor_.GetServices().executor,
            [body, added = file.part->body](std::stop_token) { return HaveSameContent(*body, *added); },
            [self = QPointer(this), file, others](const Result<bool>& isSame) {
                if (!self || self->editor_.IsFinished()) return;
                --self->loading_;
                if (!isSame || !*isSame) self->AttachIfNew(file, others);
            });
        return;
    }
    editor_.ChangeDraft([&](Draft& draft) { draft.Attach(file); });
}

void AttachmentPane::AttachMessages(const std::vector<MessageId>& messages, MessageCopy::Attachments files) {
    const QPointer self(this);
    if (!MayAttach(&editor_, messages.size()) || !self || editor_.IsFinished()) return;
    std::vector<OriginalRef> originals;
    for (const MessageId id : messages)
        originals.push_back({editor_.GetServices().store.FindHandle(id.folder), id.number});
    ++loading_;
    CopyMessages(&editor_, editor_.Context(), std::move(originals), files,
                 [self](Result<CopiedMessages> copies) {
                     if (!self || self->editor_.IsFinished()) return;
                     --self->loading_;
                     if (!copies) return ShowError(&self->editor_, copies.error());
                     self->editor_.ChangeDraft([&](Draft& draft) {
                         KeepSecretCopies(draft, *copies);
                         for (const Ref<TAttach>& part : copies->parts) {
                             part->fileName = std::to_string(draft.attachments.size() + 1) + ".eml";
                             draft.Attach({part});
                         }
                     });
                     WarnOfEncryptedCopies(&self->editor_, *copies);
                 });
}

void AttachmentPane::AttachPicture(const QMimeData& data) {
    const QByteArray png = data.data("image/png");
    const QImage picture = png.isEmpty() ? data.imageData().value<QImage>() : QImage();
    if (png.isEmpty() && picture.isNull()) return;
    ++loading_;
    RunInBackground(
        editor_.GetServices().executor,
        [png, picture](std::stop_token) -> Result<Picture> {
            QBuffer encoded;
            if (png.isEmpty()) picture.save(&encoded, "PNG");
            if (auto copy = PictureOfBytes(png.isEmpty() ? encoded.data() : png))
                return CompressPhoto(std::move(*copy));
            return Error(GetLng(NamedText::EdBadPicture));
        },
        [self = QPointer(this)](Result<Picture> copy) {
            if (!self || self->editor_.IsFinished()) return;
            --self->loading_;
            if (!copy) return ShowError(&self->editor_, copy.error());
            const auto part = MakeRef<TAttach>(BodyOfBytes(copy->bytes.toStdString()), Origin::ChosenFile);
            part->fileName = "picture" + ExtensionOf(*copy);
            part->contentType = copy->contentType;
            self->editor_.ChangeDraft([&](Draft& draft) { draft.Attach({part}); });
        });
}

bool AttachmentPane::CanAttachVCard(NameId) const {
    std::error_code ignored;
    return std::filesystem::exists(editor_.Account().GetFile(DataFiles::AccountCard), ignored) &&
           std::ranges::none_of(shown_, [](const DraftAttachment& each) {
               return EqualNoCase(each.part->fileName, templates::kOwnCardName) &&
                      each.part->contentType == templates::kOwnCardType;
           });
}

Ref<TAttach> AttachmentPane::AttachVCard() {
    if (!CanAttachVCard({})) return {};
    const Result<Ref<TAttach>> card = templates::MakeOwnCard(editor_.GetServices().files, editor_.Account());
    if (!card) TellUser(FormatText(Text::FailedToAttachFile, templates::kOwnCardName, card.error().text));
    if (!card || !*card) return {};
    ownCard_ = (*card)->body;
    editor_.ChangeDraft([&](Draft& draft) { draft.Attach({*card}); });
    return editor_.GetDraft().attachments.back().part;
}

void AttachmentPane::DetachVCard() {
    lacksCard_ = false;
    editor_.ChangeDraft([&](Draft& draft) {
        std::erase_if(draft.attachments, [&](const DraftAttachment& each) { return IsOwnCard(each); });
    });
}

void AttachmentPane::AcceptDrops(TDropTarget& target) {
    // The files of dragged messages are written only on request, so they are taken first.
    target.AddProcessor({[](const QMimeData& data) { return data.hasUrls(); },
                         [this](const Drop& drop) {
                             auto* list = dynamic_cast<DraggedMessages*>(drop.source);
                             if (list)
                                 list->Take([self = QPointer(this)](const std::vector<MessageId>& messages) {
                                     if (self && !self->editor_.IsFinished()) self->AttachMessages(messages);
                                 });
                             return list != nullptr;
                         }},
                        -10);
    target.AddProcessor(
        FilesProcessor([this, &target](const QStringList& names, const Drop& drop) {
            if (ShowsDecryptedMail(drop.source))
                editor_.ChangeDraft([](Draft& draft) { draft.quotesSecret = draft.options.encrypt = true; });
            // A picture that is dropped elsewhere in the window goes to the caret.
            const bool isOnText = &target == &editor_.Body().GetDropTarget();
            const QPoint place = isOnText ? drop.point : QPoint(-1, -1);
            std::vector<std::filesystem::path> files;
            for (const QString& name : names)
                if (names.size() > 1 || !editor_.Body().InsertPictureFile(name.toStdString(), place))
                    files.push_back(name.toStdString());
            AttachFiles(files);
        }),
        -5);
    // Spreadsheets add a picture to their text, and formatted text takes pictures in.
    target.AddProcessor({[this](const QMimeData& data) {
                             return data.hasImage() && !data.hasText() && !data.hasUrls() &&
                                    !editor_.Body().IsHtml();
                         },
                         [this](const Drop& drop) {
                             AttachPicture(drop.data);
                             return true;
                         }},
                        10);
    // Accepting a move would make the source delete what it has dragged. Text is left to the control.
    target.onGetDropEffect = [ofControl = target.onGetDropEffect](const Drop& drop) {
        if (drop.data.hasUrls()) return Qt::CopyAction;
        return ofControl ? ofControl(drop) : drop.action;
    };
}

void AttachmentPane::AddFiles(TProperty& command) {
    TOpenDialog dialog;
    dialog.title = Lng(Text::AddAFile);
    dialog.allowMultiSelect = true;
    std::optional<TransferEncoding> encoding;
    for (const auto& each : kEncodings) {
        if (each.command != command.Id()) continue;
        encoding = each.encoding;
        dialog.title += QStringLiteral(" (%1)").arg(QLatin1String(each.caption));
    }
    if (!ExecuteInLastFolder<"Last attach path">(editor_.GetServices().settings, dialog, &editor_)) return;
    std::vector<std::filesystem::path> files;
    for (const QString& name : dialog.files) files.push_back(name.toStdString());
    AttachFiles(files, encoding);
}

bool AttachmentPane::HasSelection(NameId) const { return !list_->selectedItems().isEmpty(); }

std::vector<Ref<TAttach>> AttachmentPane::Selected() const {
    std::vector<Ref<TAttach>> parts;
    for (int row = 0; row < list_->count(); ++row)
        if (list_->item(row)->isSelected()) parts.push_back(shown_[static_cast<std::size_t>(row)].part);
    return parts;
}

void AttachmentPane::RunAttachmentAction(TProperty& command) {
    using viewer::AttachAction;
    auto* actions = editor_.GetServices().interfaces.Find<viewer::AttachmentActions>();
    if (!actions) return;
    viewer::AttachmentRequest request{.message = {},
                                      .parts = Selected(),
                                      .isDecrypted = editor_.GetDraft().quotesSecret,
                                      .owner = &editor_};
    for (const DraftAttachment& each : shown_) request.allParts.push_back(each.part);
    actions->Run(command.Id() == "atSave"_id    ? AttachAction::Save
                 : command.Id() == "atPrint"_id ? AttachAction::Print
                                                : AttachAction::Open,
                 std::move(request));
}

void AttachmentPane::RemoveSelected(TProperty&) {
    for (const Ref<TAttach>& part : Selected()) {
        Prompt question;
        question.text = FormatText(NamedText::EdRemoveAttachment, OnOneLine(part->fileName));
        question.buttons = Buttons::YesNo;
        question.icon = PromptIcon::Question;
        question.preset = Answer::No;
        const Answer answer = ShowConfirmation(&editor_, question);
        if (answer == Answer::Cancel) return;
        if (answer == Answer::Yes)
            editor_.ChangeDraft([&](Draft& draft) { std::erase(draft.attachments, DraftAttachment{part}); });
    }
}

}
