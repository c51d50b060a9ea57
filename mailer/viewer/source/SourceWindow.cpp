/*
 * Shows the stored bytes of a message in a text window, from which they can be searched, copied,
 * saved and printed. The constructor sets up the editor and the commands, then starts a read on a
 * worker thread, whose result fills rawText_ and the editor. Printing works from rawText_, while
 * saving goes back to the message and so is not bound by the display limit. The window takes its
 * font and colours from the settings through SourceStyles, and printing takes them through
 * FontOf() and ColorsOf(). RestorePlace() and closeEvent() read and write the window's place under
 * the same settings.
 */
#include "viewer/source/SourceWindow.h"

#include <QApplication>
#include <QClipboard>
#include <QFontDatabase>
#include <QLabel>
#include <QStatusBar>

#include "core/LocalTime.h"
#include "core/Unicode.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/Searcher.h"
#include "editctl/view/PlainEd.h"
#include "message/content/AttachmentFiles.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/LastFolder.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Printing.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Services.h"
#include "viewer/source/TextNames.h"
#include "viewer/text/MessageSource.h"

namespace mailer::viewer {
namespace {

// Saving always writes the whole message.
constexpr std::uint64_t kMaxShown = 16 * 1024 * 1024;
// Limits the subject alone; the rest of the title comes on top.
constexpr std::size_t kMaxTitle = 200;

// Presents a whole message as the body of an attachment, so that the code that saves attachments
// can write it. It holds its own message object and needs nothing from the window.
class StoredBytes final : public BodySource {
public:
    explicit StoredBytes(TRFCMessage message) : message_(std::move(message)) {}
    Result<std::unique_ptr<InputStream>> Open() const override { return message_.Raw(); }
    Size GetSize() const override { return {message_.Size(), true}; }

private:
    const TRFCMessage message_;
};

// The settings count the colours from 1 and the enum from 0, so Header, which is 1, is read from
// "Color #2". Callers take an invalid colour to mean that the user has chosen none.
QColor OwnColorOf(const Settings& settings, SourceColor color) {
    return ColorOfStored(settings.Get<"Source Viewer/Color #%d">(int(color) + 1));
}

// Each entry is the user's colour or else the built-in one, so a page to be printed has no gaps in
// its colours.
SourceColors ColorsOf(const Settings& settings) {
    SourceColors colors;
    for (int index = 0; index < std::ssize(colors); ++index) {
        const QColor own = OwnColorOf(settings, SourceColor(index));
        const QColor color = own.isValid() ? own : BuiltInSourceColor(SourceColor(index));
        colors[index] = html::MakeColor(color.red(), color.green(), color.blue());
    }
    return colors;
}

// Starts from the system's fixed-width font, which stays in use as far as the name is empty or the
// size is not positive.
QFont FontOf(const Settings& settings) {
    QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    if (const std::string name = settings.Get<"Source Viewer/FontName">(); !name.empty())
        font.setFamilies({QString::fromStdString(name)});
    if (const int size = settings.Get<"Source Viewer/FontSize">(); size > 0) font.setPointSize(size);
    return font;
}

// One font for all text, in the colours of the generic profile unless the user has chosen others.
class SourceStyles final : public editctl::TStdStyleProvider {
public:
    // Keeps a reference, so the settings must outlive the provider.
    explicit SourceStyles(const Settings& settings) : settings_(settings) {}

    // The settings are read again on each call, so a changed font or colour counts from the next
    // call on. The order matters: the loop replaces the font of each style, so the bold for header
    // names has to be set after it. Colours are replaced only where the user has chosen one.
    editctl::TextLook GetLook(const QWidget& control) const override {
        using editctl::TextStyle;
        editctl::TextLook look = editctl::GetViewStyleProvider()->GetLook(control);
        for (editctl::TStdStyleRec& style : look.styles) style.font = FontOf(settings_);
        look[TextStyle::HeaderName].font.setBold(true);
        for (const auto& [style, color] : {std::pair(TextStyle::HeaderName, SourceColor::Header),
                                           {TextStyle::HeaderValue, SourceColor::HeaderText},
                                           {TextStyle::Text, SourceColor::PlainText}})
            if (const QColor own = OwnColorOf(settings_, color); own.isValid()) look[style].color = own;
        if (const QColor own = OwnColorOf(settings_, SourceColor::Background); own.isValid())
            look.background = own;
        return look;
    }

private:
    const Settings& settings_;
};

}

// In the order of SourceColor: MimeHeader, which is 4, gives 0x006060. A new enum value needs an
// entry here. The values have no alpha part, which QColor ignores in a QRgb anyway.
QColor BuiltInSourceColor(SourceColor color) {
    constexpr QRgb kColors[] = {0xFFFFFF, 0x000080, 0x000000, 0x000000, 0x006060,
                                0x404040, 0x707070, 0xA00000, 0x007000};
    return kColors[int(color)];
}

// Asks the generic profile rather than SourceStyles, so the user's own choices do not affect the
// result.
QColor ShownSourceColor(SourceColor color, const QWidget& control) {
    using editctl::TextStyle;
    const editctl::TextLook look = editctl::GetViewStyleProvider()->GetLook(control);
    switch (color) {
        case SourceColor::Background:
            return look.background;
        case SourceColor::Header:
            return look[TextStyle::HeaderName].color;
        case SourceColor::HeaderText:
            return look[TextStyle::HeaderValue].color;
        case SourceColor::PlainText:
            return look[TextStyle::Text].color;
        default: // only printed
            // The built-in colours go with a white page. One such as 0x404040 would hardly stand
            // out on a dark palette, so the text colour takes its place there.
            return IsDark(control.palette()) ? look[TextStyle::Text].color : BuiltInSourceColor(color);
    }
}

// The optional third member tells whether the command can be used at the moment. For Copy and the
// link commands the answer depends on the selection and the link, so the constructor has
// UpdateEnabled() called whenever the caret or the selection changes.
const Command<TMsgSrcView> TMsgSrcView::kCommands[] = {
    {"Preferences"_id, &TMsgSrcView::EditPreferences, &TMsgSrcView::MayEditPreferences},
    {"Save"_id, &TMsgSrcView::Save},
    {"Print"_id, &TMsgSrcView::Print},
    {"Close"_id, &TMsgSrcView::Close},
    {"Copy"_id, &TMsgSrcView::Copy, &TMsgSrcView::HasSelection},
    {"SelectAll"_id, &TMsgSrcView::SelectAll},
    {"Find"_id, &TMsgSrcView::Find},
    {"FindNext"_id, &TMsgSrcView::FindNext},
    {"OpenLink"_id, &TMsgSrcView::OpenLink, &TMsgSrcView::HasLink},
    {"CopyLink"_id, &TMsgSrcView::CopyLink, &TMsgSrcView::HasLink},
};

// Takes what it needs from `content` before it returns. A message in a folder is its own origin;
// one without a folder takes `outer`. runner_ refers to commands_, so commands_ must stay declared
// before it.
TMsgSrcView::TMsgSrcView(Services& services, const TMsgContent& content, MessageId outer)
    : services_(services),
      message_(content.message),
      origin_(content.folder ? MessageId{content.folder->FolderNumber(), content.record.number} : outer),
      editor_(new editctl::TPlainEdW),
      commands_(services.controller.Manager().CreateInstance("SourceView"_id)),
      runner_(*this, *commands_, kCommands) {
    setObjectName("MsgSrcView");
    setAttribute(Qt::WA_DeleteOnClose);
    const std::string subject(CutUtf8(content.GetHeaderText("Subject"), kMaxTitle));
    setWindowTitle(Lng(NamedText::SrcViewTitle, GetLng(Text::MessageSource), subject));
    editor_->setObjectName("Ed");
    editor_->setAccessibleName(Lng(Text::MessageSource));
    editor_->UseEmailText().SetDetectHeaders(true);
    editor_->SetStyleProvider(std::make_shared<SourceStyles>(services.settings));
    editor_->SetWordWrap(true);
    editctl::ApplyViewerPreferences(*editor_);
    setCentralWidget(editor_);
    auto* searcher = new editctl::TWMESearcher(*editor_, "SearchText", "ReplaceText");
    // The folder is looked up on each request, as it may be gone by then. In that case there is no
    // history.
    searcher->getHistory = [this] {
        const TMailFolder* folder = services_.store.FindFolderByNumber(origin_.folder);
        return folder ? services_.store.History(folder->Account()) : nullptr;
    };
    const std::string size = FormatByteSize(message_.Size());
    // A message of exactly kMaxShown bytes is shown whole and gets the plain size. One byte more,
    // and the panel names both sizes.
    statusBar()->addWidget(new QLabel(message_.Size() > kMaxShown
                                          ? Lng(NamedText::SrcViewCut, size, FormatByteSize(kMaxShown))
                                          : Lng(NamedText::SrcViewSizePanel, size)));

    connect(editor_, &editctl::TPlainEdW::CaretMoved, this, [this] { runner_.UpdateEnabled(); });
    connect(editor_, &editctl::TPlainEdW::SelectionChanged, this, [this] { runner_.UpdateEnabled(); });
    connect(editor_, &editctl::TPlainEdW::LinkClicked, this,
            [this](const QString& link) { mailer::OpenLink(services_, link.toStdString(), this, origin_); });
    services.controller.ApplyLayoutCollection("SourceView"_id, this, {commands_.get()});
    runner_.UpdateEnabled();
    RestorePlace();

    // Runs on the worker thread, so it captures a message object of its own and not the window. It
    // reads no more than the first kMaxShown bytes.
    const auto read = [message = message_] { return ReadAll(*message.Raw(0, kMaxShown)); };
    RunInBackground(services.executor, this, read, [this](Result<std::string> raw) {
        if (!raw) return ShowError(this, raw.error());
        // The undecoded bytes are kept for printing, as the editor gets decoded text. After a
        // failed read they stay empty.
        rawText_ = std::move(*raw);
        editor_->SetText(QString::fromStdString(TextOfBytes(rawText_)));
    });
}

// The editor reports to this window while it is destroyed.
TMsgSrcView::~TMsgSrcView() { editor_->disconnect(this); }

// A stored size with a side of zero or less is replaced by 820 x 640. The size is then cut to the
// screen: 1000 x 900 becomes 1000 x 800 where 800 is the available height. The position is used
// only if the user wants it remembered and one has been stored. Maximising comes last, so the
// normal size is already set beneath it.
void TMsgSrcView::RestorePlace() {
    const Settings& settings = services_.settings;
    const QRect place(settings.Get<"Source Viewer/Left">(), settings.Get<"Source Viewer/Top">(), 0, 0);
    const QSize size(settings.Get<"Source Viewer/Width">(), settings.Get<"Source Viewer/Height">());
    resize((size.isEmpty() ? QSize(820, 640) : size).boundedTo(screen()->availableSize()));
    if (settings.Get<"Source Viewer/RememberPos">() && place.left() != setting_tables::kUnset)
        PlaceFormOnScreen(*this, place);
    if (settings.Get<"Source Viewer/Zoomed">()) setWindowState(Qt::WindowMaximized);
}

void TMsgSrcView::closeEvent(QCloseEvent*) {
    Settings& settings = services_.settings;
    const QRect place = PlaceOfForm(*this);
    settings.Set<"Source Viewer/Width">(place.width());
    settings.Set<"Source Viewer/Height">(place.height());
    settings.Set<"Source Viewer/Zoomed">(isMaximized());
    // The size is stored in any case. Without the option, the corner stored earlier stays as it
    // was.
    if (!settings.Get<"Source Viewer/RememberPos">()) return;
    settings.Set<"Source Viewer/Left">(place.left());
    settings.Set<"Source Viewer/Top">(place.top());
}

// A selection goes before a link, so any selected text can be opened or copied as an address.
// HasLink() follows the same rule.
QString TMsgSrcView::Link() const {
    return editor_->HasSelection() ? editor_->GetSelText() : editor_->GetLinkAt(false);
}

bool TMsgSrcView::HasSelection(NameId) const { return editor_->HasSelection(); }

// Writes the message itself and not the shown text, so a message above kMaxShown is saved in full.
// Nothing happens if the user cancels the dialog.
void TMsgSrcView::Save(TProperty&) {
    TSaveDialog dialog;
    dialog.title = Lng(Text::SaveMessageAs);
    dialog.defaultExtension = "eml";
    if (!ExecuteInLastFolder<"Last save path">(services_.settings, dialog, this)) return;
    const auto save = [body = std::make_shared<StoredBytes>(message_), file = dialog.fileName.toStdString()] {
        return SaveAttachmentAs(*MakeRef<TAttach>(body, Origin::Received), file);
    };
    // The task belongs to the application and not to the window, so a failure is still reported
    // after the window has been closed. The QPointer is null by then, and the error is shown
    // without an owner.
    RunInBackground(services_.executor, qApp, save, [owner = QPointer(this)](const Status& saved) {
        if (!saved) ShowError(owner, saved.error());
    });
}

// Prints the bytes that were read for the window, so a message that is cut there is cut on paper
// too. The font goes in as a style rule ahead of the page: Courier at 10 points gives the family
// "Courier" with monospace as a fallback, and 10pt. Without a DocumentPrinter the command does
// nothing.
void TMsgSrcView::Print(TProperty&) {
    const QFont font = FontOf(services_.settings);
    const QString style =
        QStringLiteral("<style>body {font-family: \"%1\", monospace; font-size: %2pt}</style>")
            .arg(font.family().toHtmlEscaped(), QString::number(font.pointSize()));
    if (auto* printer = services_.interfaces.Find<DocumentPrinter>())
        printer->PrintHtml(style.toStdString() + SourceToHtml(rawText_, ColorsOf(services_.settings)),
                           origin_.folder, DocumentPrinter::Mode::Print, this);
}

bool TMsgSrcView::MayEditPreferences(NameId) const { return MayOpenPreferences(services_.interfaces); }
void TMsgSrcView::EditPreferences(TProperty&) {
    OpenPreferences(services_.interfaces, PreferencePage::SourceViewer, this);
}
void TMsgSrcView::Copy(TProperty&) { editor_->CopyToClipboard(); }

void TMsgSrcView::SelectAll(TProperty&) { editor_->SelectAll(); }

void TMsgSrcView::Find(TProperty&) { editor_->ExecCommand("StartSearch"); }

// Without a search text there is nothing to repeat, so the search is started instead. A search
// that merely finds no match is not an error and shows no message here.
void TMsgSrcView::FindNext(TProperty& command) {
    if (editor_->Search().Query().text.empty()) return Find(command);
    if (const Result<bool> found = editor_->Search().FindMatch(editctl::FindStep::Next); !found)
        ShowError(this, found.error());
}

// The qualified name is needed because the member of the same name hides the free function.
void TMsgSrcView::OpenLink(TProperty&) { mailer::OpenLink(services_, Link().toStdString(), this, origin_); }

void TMsgSrcView::CopyLink(TProperty&) { QApplication::clipboard()->setText(Link()); }

}
