/*
 * Shows what a template produces for a test message, beside the window in which it is edited.
 * Preview stores the text, account and profile, and Refresh runs them through a new
 * TPreviewTemplate and then fills the text or HTML view, the headers, the files and the options
 * page from it. The test message is the focused one at first, or one that the user drops on the
 * window; LoadTestMessage reads it in the background and refreshes when it arrives. A change of
 * mode or recipients refreshes too.
 */
#include "templates/ui/TemplatePreviewer.h"

#include <QComboBox>
#include <QDropEvent>
#include <QFileIconProvider>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPointer>
#include <QScreen>
#include <QSplitter>
#include <QStackedWidget>
#include <QTabWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "core/tasks/RunInBackground.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/view/PlainEd.h"
#include "html/view/ViewerCss.h"
#include "message/content/ContentLoader.h"
#include "store/config/ConfigDB.h"
#include "store/config/Settings.h"
#include "templates/HtmlLinks.h"
#include "templates/ui/PreviewOptions.h"
#include "templates/ui/PreviewTemplate.h"
#include "templates/ui/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/headergrid/HeaderViewerItems.h"
#include "ui/shell/DraggedMessages.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"
#include "viewer/parts/PartViewers.h"

namespace mailer::templates {
namespace {

// Returns a place on the side of the editor that has more space, so that both can be seen.
QRect PlaceBeside(const QWidget& editor) {
    constexpr int kGap = 16, kButtonsHeight = 48; // of the dialog that the editor is in
    const QRect screen = editor.screen()->availableGeometry(),
                taken(editor.mapToGlobal(QPoint()), editor.size());
    const int left = taken.left() - screen.left(), right = screen.right() - taken.right();
    // With a screen from 0 to 1919 and an editor from 200 to 1099, there are 200 pixels on the
    // left and 820 on the right. The width is then 820 - 16 = 804, limited to 660, and x is 1099 +
    // 16 = 1115. If neither side has room for 480 pixels, the window is kept on the screen and
    // covers a part of the editor.
    const QSize size(std::clamp(std::max(left, right) - kGap, 480, 660), 480);
    const int x = left > right ? std::max(screen.left(), taken.left() - kGap - size.width())
                               : std::min(screen.right() - size.width(), taken.right() + kGap);
    // With the editor's bottom at 900, the top is 900 - 480 - 48 = 372, but never above the
    // screen's.
    return {QPoint(x, std::max(screen.top(), taken.bottom() - size.height() - kButtonsHeight)), size};
}

}

TTemplatePreviewer::TTemplatePreviewer(Services& services, QWidget* owner)
    : QDialog(owner, Qt::Tool), services_(services) {
    setObjectName("TemplatePreviewer");
    // Set before the pages are created, since CreateMessagePage takes the title as an accessible
    // name.
    setWindowTitle(Lng(NamedText::TplPreviewTitle));
    setAcceptDrops(true);

    auto* book = new QTabWidget;
    book->setObjectName("Book");
    book->addTab(CreateMessagePage(), Lng(NamedText::TplMessagePage));
    options_ = new PreviewOptions(services);
    book->addTab(options_, Lng(Text::Options));

    effects_ = MakeLiteralLabel({});
    effects_->setObjectName("lbEffects");
    effects_->setWordWrap(true);
    testMessage_ = MakeLiteralLabel(Lng(NamedText::TplDropMessage));
    testMessage_->setObjectName("lbDropCaption");
    // A long subject must not widen the window, so the width of the text is ignored.
    testMessage_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    testMessage_->setWordWrap(true);
    QFont bold = testMessage_->font();
    bold.setBold(true);
    testMessage_->setFont(bold);
    mode_ = new QComboBox;
    mode_->setObjectName("cbMode");
    // In the order of TPreviewTemplate::Mode.
    mode_->addItems({Lng(Text::Reply), Lng(NamedText::TplModeNew), Lng(Text::Forward)});
    // Connected after the modes are added, so that filling the box causes no call. The recipients
    // can be typed only for a new message; they start hidden, which fits the first mode, Reply.
    connect(mode_, &QComboBox::currentIndexChanged, this, [this](int mode) {
        recipients_->setVisible(static_cast<TPreviewTemplate::Mode>(mode) ==
                                TPreviewTemplate::Mode::NewMessage);
        Refresh();
    });
    auto* modeLabel = new QLabel(Lng(NamedText::TplMode));
    modeLabel->setBuddy(mode_);

    auto* bottom = new QHBoxLayout;
    bottom->addWidget(testMessage_, 1);
    bottom->addWidget(modeLabel);
    bottom->addWidget(mode_);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(book, 1);
    layout->addWidget(effects_);
    layout->addLayout(bottom);

    const Settings& settings = services.settings;
    // Without a stored width and height the rectangle is empty, and the window goes beside its
    // owner. The owner must not be null then.
    const QRect place(settings.Get<"TemplatePreviewX">(), settings.Get<"TemplatePreviewY">(),
                      settings.Get<"TemplatePreviewSizeX">(), settings.Get<"TemplatePreviewSizeY">());
    PlaceFormOnScreen(*this, place.isEmpty() ? PlaceBeside(*owner) : place);
}

QWidget* TTemplatePreviewer::CreateMessagePage() {
    headers_ = new TXTHeaderViewerItems;
    headers_->setObjectName("xtHeader");
    plainView_ = new editctl::TPlainEdW;
    plainView_->setObjectName("eText");
    plainView_->setAccessibleName(windowTitle());
    plainView_->setFrameShape(QFrame::NoFrame);
    plainView_->UseEmailText().SetDetectSignature(true);
    editctl::ApplyViewerPreferences(*plainView_);
    plainView_->SetWordWrap(true);
    // The text view could take drops itself. With this off for it and its viewport, dragged
    // messages reach the dialog.
    plainView_->setAcceptDrops(false);
    plainView_->viewport()->setAcceptDrops(false);
    views_ = new QStackedWidget;
    views_->addWidget(plainView_);
    files_ = new QListWidget;
    files_->setObjectName("lvFiles");
    files_->setAccessibleName(Lng(Text::Attachment));
    files_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    files_->setTextElideMode(Qt::ElideMiddle);

    auto* splitter = new QSplitter(Qt::Vertical);
    splitter->setChildrenCollapsible(false);
    splitter->addWidget(views_);
    splitter->addWidget(files_);
    splitter->setStretchFactor(0, 1);
    const int filesHeight = services_.settings.Get<"TemplatePreviewAttachHeight">();
    // Extra height goes to the text through the stretch factor. A stored height of 0 counts as
    // none and gives the files 100.
    splitter->setSizes({400, filesHeight > 0 ? filesHeight : 100});
    auto* page = new QWidget;
    page->setObjectName("tsMessage");
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    recipients_ = new QWidget;
    recipients_->hide();
    auto* form = new QFormLayout(recipients_);
    for (auto [name, caption, field] :
         {std::tuple("eTo", Text::To, &to_), std::tuple("eCc", Text::CC, &cc_)}) {
        *field = new QLineEdit;
        (*field)->setObjectName(name);
        form->addRow(Lng(caption), *field);
        connect(*field, &QLineEdit::textChanged, this, [this] { Refresh(); });
    }
    layout->addWidget(recipients_);
    layout->addWidget(headers_);
    layout->addWidget(splitter, 1);
    return page;
}

void TTemplatePreviewer::Preview(const std::string& text, const Ref<TUser>& account,
                                 std::uint32_t viewerProfile) {
    // Nothing runs if all three values are the same. Before the first call text_ is unset, which
    // differs even from an empty template.
    if (text_ == text && account_ == account && profile_ == viewerProfile) return;
    text_ = text;
    account_ = account;
    profile_ = viewerProfile;
    Refresh();
}

void TTemplatePreviewer::LoadTestMessage(MessageId message) {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    if (!folder) return;
    // Remembers the latest request. If message A is slow and B is dropped meanwhile, the result of
    // A no longer matches and is ignored below.
    wantedMessage_ = message;
    ContentHelp help;
    if (const auto* remote = services_.interfaces.Find<std::shared_ptr<const RemoteParts>>())
        help.remote = *remote;
    // The task gets its own copies and does not touch the dialog, which may be destroyed while the
    // message loads.
    RunInBackground(
        services_.executor,
        [folder, message, help](std::stop_token) {
            return TMsgContentLoader({.keepBoth = true}, help).LoadFromFolder(*folder, message.number);
        },
        [self = QPointer(this), message](Result<Ref<TMsgContent>> content) {
            if (!self || self->wantedMessage_ != message) return;
            // After a failure, the label shows the error, and the preview keeps the earlier test
            // message.
            if (!content) return self->testMessage_->setText(QString::fromStdString(content.error().text));
            self->original_ = *content;
            self->testMessage_->setText(
                Lng(NamedText::TplTestMessage, (*content)->GetHeaderText("Subject")).simplified());
            self->testMessage_->setToolTip(Lng(NamedText::TplDropMessage));
            self->Refresh();
        });
}

void TTemplatePreviewer::Refresh() {
    const auto* help = services_.interfaces.Find<TemplateHelp>();
    if (!text_ || !help) return;
    TPreviewTemplate processor(*help, account_, original_,
                               static_cast<TPreviewTemplate::Mode>(mode_->currentIndex()));
    // isHidden() tells only whether the fields themselves were hidden. isVisible() would also be
    // false while the options page is in front, and the typed recipients would be left out.
    if (!recipients_->isHidden()) {
        processor.SetHeader("To", to_->text().toStdString());
        processor.SetHeader("Cc", cc_->text().toStdString());
    }
    // Must run after the headers are set and before all that follows, which reads the format,
    // headers, files and effects it leaves in the processor.
    const std::string text = processor.Process(*text_);
    if (processor.IsHtml()) {
        ShowHtml(text, processor);
    } else {
        // Setting the text may scroll the view, so the top line is put back and the view stays in
        // place while the user types.
        const int topLine = plainView_->View().TopLine();
        plainView_->SetStyleProvider(editctl::GetViewStyleProvider(profile_));
        plainView_->SetText(QString::fromStdString(text));
        plainView_->View().SetTopLine(topLine);
        views_->setCurrentWidget(plainView_);
    }
    ShowHeaders(processor);
    FillFiles(processor);
    options_->Show(processor);

    // The others are misspelled, or only plug-ins and filters know them.
    QStringList skipped, unknown, notes;
    for (const std::string& macro : processor.SkippedEffects())
        (macro == "SETCLIPBOARD" ? skipped : unknown) += QString::fromStdString('%' + macro);
    if (!unknown.isEmpty()) notes += Lng(NamedText::TplUnknownMacros, unknown.join(", "));
    if (!skipped.isEmpty()) notes += Lng(NamedText::TplSkippedEffects, skipped.join(", "));
    effects_->setText(notes.join(u'\n'));
    effects_->setVisible(!notes.isEmpty());
}

void TTemplatePreviewer::ShowHeaders(const TPreviewTemplate& processor) {
    std::string names = services_.settings.Get<"TemplatePreviewHeaders">();
    if (Trim(names).empty()) names = "FROM\nTO\nCC\nSubject";
    // The lines are views into `names`, which must therefore outlive `shown` unchanged.
    const std::vector<std::string_view> lines = SplitLines(names);
    const std::set<std::string_view, LessNoCase> shown(lines.begin(), lines.end());
    headers_->BeginItemsUpdate();
    headers_->Clear();
    // The order is that of the configured header fields and not of the setting. A name in the
    // setting without such a field shows nothing, and case does not matter.
    for (const TRFCHeader* field : services_.config.HeaderFields())
        if (const std::string name = field->Get(TRFCHeader::kName); shown.contains(name))
            headers_->AddField({.name = QString::fromStdString(name),
                                .caption = QString::fromStdString(field->GetCaption()),
                                .text = QString::fromStdString(processor.GetHeader(name)),
                                .isAddrList = field->Get(TRFCHeader::kAddressList),
                                .scroll = field->Get(TRFCHeader::kScroll)});
    headers_->EndItemsUpdate();
}

void TTemplatePreviewer::ShowHtml(const std::string& text, const TPreviewTemplate& processor) {
    if (!htmlView_) {
        htmlView_ = new html::TViewerCss;
        htmlView_->setObjectName("HtmlView");
        htmlView_->setAccessibleName(windowTitle());
        htmlView_->setFrameShape(QFrame::NoFrame);
        htmlView_->SetUserCharSetStr("utf-8");
        htmlView_->SetCopyShortcut(true);
        views_->addWidget(htmlView_);
    }
    // Only the files that the template itself names are read.
    EmbeddedHtml page = EmbedPictures(text, processor.GetOwnLinks(), original_.get());
    // The handler shares ownership of this collection, so the pictures exist as long as the view
    // may ask for them.
    const auto pictures = MakeRef<TMsgContent>();
    for (const Ref<TAttach>& picture : page.pictures) pictures->Add(picture);
    htmlView_->SetImageRequestHandler([pictures](std::string_view address) -> std::optional<std::string> {
        const TAttach* picture = pictures->FindByCID(address);
        if (!picture) return std::nullopt;
        const Result<std::unique_ptr<InputStream>> input = picture->Open();
        if (!input) return std::nullopt;
        // A picture that opens but cannot be read gives an empty string, whereas an unknown
        // address gives no value.
        return ReadAll(**input, TAttach::kMaxText).ValueOr({});
    });
    // The profile and the picture handler are set before the text, so that loading already uses
    // them.
    viewer::ApplyViewerProfile(*htmlView_, services_.settings, services_.config, profile_);
    htmlView_->LoadFromText(std::move(page.html));
    views_->setCurrentWidget(htmlView_);
}

void TTemplatePreviewer::FillFiles(const TPreviewTemplate& processor) {
    files_->clear();
    const auto add = [this](const QIcon& icon, const QString& text) {
        new QListWidgetItem(icon, text, files_);
    };
    if (processor.state.options.attachVCard) add(Glyph("view_pim_contacts"), Lng(NamedText::TplOwnVCard));
    for (const auto& [name, card] : processor.state.options.cards)
        add(Glyph("view_pim_contacts"), Lng(NamedText::TplNamedVCard, name));
    const QFileIconProvider icons;
    for (const TemplateAttachment& attachment : processor.state.attachments) {
        const QFileInfo file(attachment.file);
        add(icons.icon(file), file.filePath());
    }
    for (const std::string& name : processor.missingFiles)
        add(icons.icon(QFileIconProvider::File), Lng(NamedText::TplFileNotFound, name));
    files_->setVisible(files_->count() > 0);
}

void TTemplatePreviewer::showEvent(QShowEvent* event) {
    QDialog::showEvent(event);
    // Keeps a message that is already loaded, such as a dropped one, when the window is shown
    // again.
    if (!original_) LoadTestMessage(services_.selection.FocusedMessage());
}

void TTemplatePreviewer::hideEvent(QHideEvent* event) {
    const QRect place = PlaceOfForm(*this);
    services_.settings.Set<"TemplatePreviewX">(place.x());
    services_.settings.Set<"TemplatePreviewY">(place.y());
    services_.settings.Set<"TemplatePreviewSizeX">(place.width());
    services_.settings.Set<"TemplatePreviewSizeY">(place.height());
    // While the list is hidden, its height says nothing about the user's choice, so the stored one
    // stays.
    if (!files_->isHidden()) services_.settings.Set<"TemplatePreviewAttachHeight">(files_->height());
    QDialog::hideEvent(event);
}

void TTemplatePreviewer::dragEnterEvent(QDragEnterEvent* event) {
    // The source is null for a drag from another program, so the cast refuses files and texts from
    // outside as well as other drags from inside.
    if (!dynamic_cast<DraggedMessages*>(event->source())) return;
    // A copy action tells the source that the messages stay where they are.
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

void TTemplatePreviewer::dropEvent(QDropEvent* event) {
    const auto* source = dynamic_cast<DraggedMessages*>(event->source());
    const std::vector<MessageId> messages = source ? source->Messages() : std::vector<MessageId>();
    if (messages.empty()) return;
    event->setDropAction(Qt::CopyAction);
    event->accept();
    // Only one test message is used, so the first of several is taken.
    LoadTestMessage(messages.front());
}

}
