#include "msglist/list/MemoWindow.h"

#include <QCloseEvent>
#include <QDeadlineTimer>
#include <QPlainTextEdit>
#include <QPointer>
#include <QThread>
#include <QTimer>
#include <QWindow>

#include "core/Ascii.h"
#include "core/Log.h"
#include "msglist/list/TextNames.h"
#include "store/actions/MailActions.h"
#include "store/config/Settings.h"
#include "ui/base/Colors.h"
#include "ui/base/Desktop.h"
#include "ui/base/Lng.h"
#include "ui/base/ReadableText.h"
#include "ui/base/TextMemo.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/Services.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/FontDialog.h"

namespace mailer::msglist {
namespace {

constexpr int kMaxNameInCaption = 200;
constexpr int kTitleButtonsWidth = 110; // with the icon; about the same on all desktops

}

const Command<TMsgMemoEditor> TMsgMemoEditor::kCommands[] = {
    {"Cancel"_id, &TMsgMemoEditor::RemoveMemo, &TMsgMemoEditor::HasMessage},
    {"ClipboardTextEvent"_id, &TMsgMemoEditor::Edit, &TMsgMemoEditor::HasMessage},
    {"Close"_id, &TMsgMemoEditor::Close},
    {"EditorEvent"_id, &TMsgMemoEditor::Edit},
    {"Save"_id, &TMsgMemoEditor::Save, &TMsgMemoEditor::HasMessage},
    {"SelectedTextEvent"_id, &TMsgMemoEditor::Edit, &TMsgMemoEditor::HasMessage},
    {"StayOnTop"_id, &TMsgMemoEditor::ToggleStayOnTop},
};

TMsgMemoEditor::TMsgMemoEditor(Services& services)
    : services_(services),
      commands_(services.controller.Manager().CreateInstance("MemoEditor"_id)),
      memo_(new TextMemo),
      runner_(*this, *commands_, kCommands) {
    setObjectName(QStringLiteral("MsgMemoEditor"));
    setAttribute(Qt::WA_QuitOnClose, false);
    setWindowFlag(Qt::Tool);
    memo_->setObjectName(QStringLiteral("eMemo"));
    memo_->setAccessibleName(Lng(Text::MemoColumn));
    memo_->setFrameShape(QFrame::NoFrame);
    setCentralWidget(memo_);
    setFocusProxy(memo_);
    services.controller.ApplyLayoutCollection("MemoEditor"_id, this, {commands_.get()});
    commands_->SetVisible({"StayOnTop"_id}, WindowsMayChoosePlace());
    LoadSettings();
    Load();
}

TMsgMemoEditor::~TMsgMemoEditor() { services_.controller.ReleaseLayoutCollection("MemoEditor"_id, this); }

void TMsgMemoEditor::LoadSettings() {
    const Settings& settings = services_.settings;
    const FontChoice font{QString::fromStdString(settings.Get<"Memo Viewer/Font">()),
                          settings.Get<"Memo Viewer/Font Size">(),
                          static_cast<std::uint8_t>(settings.Get<"Memo Viewer/Font Style">())};
    if (!font.name.isEmpty() && font.size > 0) {
        memo_->setFont(font.AppliedTo(memo_->font()));
        ShowFontColor();
    }
    commands_->SetBool("StayOnTop"_id, settings.Get<"Memo Viewer/StayOnTop">(), &runner_);
    ApplyStayOnTop();
    const int width = settings.Get<"Memo Viewer/Window Width">(),
              height = settings.Get<"Memo Viewer/Window Height">();
    const int left = settings.Get<"Memo Viewer/Window Left">(),
              top = settings.Get<"Memo Viewer/Window Top">();
    resize(560, 260);
    if (width > 0 && height > 0 && width <= QWIDGETSIZE_MAX && height <= QWIDGETSIZE_MAX &&
        left != setting_tables::kUnset && top != setting_tables::kUnset)
        PlaceFormOnScreen(*this, {left, top, width, height});
}

void TMsgMemoEditor::StoreSettings() const {
    Settings& settings = services_.settings;
    if (memo_->testAttribute(Qt::WA_SetFont)) {
        const FontChoice font = FontChoice::Of(memo_->font());
        settings.Set<"Memo Viewer/Font">(font.name.toStdString());
        settings.Set<"Memo Viewer/Font Size">(font.size);
        settings.Set<"Memo Viewer/Font Style">(font.style);
    }
    settings.Set<"Memo Viewer/StayOnTop">(commands_->GetBool("StayOnTop"_id));
    const QRect place = PlaceOfForm(*this);
    settings.Set<"Memo Viewer/Window Left">(place.x());
    settings.Set<"Memo Viewer/Window Top">(place.y());
    settings.Set<"Memo Viewer/Window Width">(place.width());
    settings.Set<"Memo Viewer/Window Height">(place.height());
}

bool TMsgMemoEditor::Ask(TextId question) {
    Prompt prompt;
    prompt.text = GetLng(question);
    prompt.buttons = Buttons::YesNo;
    prompt.icon = PromptIcon::Question;
    prompt.preset = question == TextId(Text::OKToClearMemo) ? Answer::No : Answer::Yes;
    isAsking_ = true;
    const Answer answer = ShowConfirmation(this, prompt);
    isAsking_ = false;
    // Closing the question about changes must not lose them.
    return answer == Answer::Yes || (answer == Answer::Cancel && prompt.preset == Answer::Yes);
}

void TMsgMemoEditor::SetMessage(MessageId message) {
    wanted_ = message;
    if (message == message_ || isAsking_) return;
    if (message_ && memo_->document()->isModified() && saving_ != TextToStore() &&
        Ask(Text::MemoTextHasBeenModified))
        Save();
    message_ = wanted_;
    Load();
}

void TMsgMemoEditor::Load() {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message_.folder);
    const Ref<TMailMessage> message =
        folder ? folder->OpenBase()->GetMessage(message_.number).ValueOr({}) : nullptr;
    if (!message) message_ = {};
    tracked_ = services_.actions.Tracker()->Track({message_.folder, message_.number});
    saving_.reset();
    memo_->setPlainText(message ? QString::fromStdString(message->Memo()) : QString());
    memo_->setReadOnly(!HasMessage({}));
    const auto name = [](const std::string& text) {
        return QString::fromStdString(text).left(kMaxNameInCaption);
    };
    sender_ = message ? name(message->SenderName()) : QString();
    recipients_ = message ? name(message->RecipientNames()) : QString();
    ShowCaption();
    runner_.UpdateEnabled();
}

// A title bar cuts what does not fit, often both names, so they are shortened here.
void TMsgMemoEditor::ShowCaption() {
    if (!message_) return setWindowTitle(Lng(Text::MemoViewerEditor));
    QFont bold = font();
    bold.setBold(true);
    const QFontMetrics metrics(bold);
    const int space = width() - kTitleButtonsWidth -
                      metrics.horizontalAdvance(Lng(Text::MemoOfTheMessageFrom, QString(), QString()));
    const auto shorten = [&](const QString& name, const QString& other) {
        const int rest = space - metrics.horizontalAdvance(other);
        return metrics.elidedText(name, Qt::ElideRight, std::max(rest, space / 2));
    };
    setWindowTitle(
        Lng(Text::MemoOfTheMessageFrom, shorten(sender_, recipients_), shorten(recipients_, sender_)));
}

void TMsgMemoEditor::resizeEvent(QResizeEvent* event) {
    QMainWindow::resizeEvent(event);
    ShowCaption();
}

// Keeps the memo above the main window, in which the user goes from message to message. If that owned it, its
// shortcuts would also run here.
void TMsgMemoEditor::showEvent(QShowEvent* event) {
    const QWidget& main = services_.window.Widget();
    if (!event->spontaneous())
        windowHandle()->setTransientParent(main.isVisible() ? main.windowHandle() : nullptr);
    QMainWindow::showEvent(event);
}

// The memo of an opened message file would be lost with its temporary copy.
bool TMsgMemoEditor::HasMessage(NameId) const {
    const TMailFolder* folder = services_.store.FindFolderByNumber(message_.folder);
    return folder && !folder->IsTemporary();
}

std::string TMsgMemoEditor::TextToStore() const {
    std::string text = memo_->toPlainText().toStdString();
    while (text.ends_with('\n')) text.pop_back();
    return ReplaceAll(std::move(text), "\n", "\r\n");
}

void TMsgMemoEditor::Save() {
    const std::string text = TextToStore();
    saving_ = text;
    lastSave_ = services_.actions.ChangeTracked(
        tracked_, {.memo = text}, [window = QPointer(this), message = message_, text](const Status& saved) {
            const bool isShown = window && window->message_ == message;
            if (isShown && window->saving_ == text) window->saving_.reset();
            if (isShown && saved && window->TextToStore() == text)
                window->memo_->document()->setModified(false);
            // If the window has moved on, the report is the only place where the text still exists.
            if (!saved) TellUser(saved.error().text + "\n\n" + FormatText(NamedText::ListMemoNotSaved, text));
        });
}

void TMsgMemoEditor::FinishSaving() {
    if (message_ && memo_->document()->isModified()) Save();
    const QDeadlineTimer limit(std::chrono::seconds(3));
    while (lastSave_ && !lastSave_->Finished() && !limit.hasExpired()) QThread::msleep(5);
}

void TMsgMemoEditor::RemoveMemo(TProperty&) {
    if (message_ && Ask(Text::OKToClearMemo)) {
        memo_->selectAll();
        memo_->textCursor().removeSelectedText();
        Save();
    }
    SetMessage(wanted_);
}

void TMsgMemoEditor::Close(TProperty&) { QTimer::singleShot(0, this, &QWidget::close); }

void TMsgMemoEditor::closeEvent(QCloseEvent* event) {
    SetMessage({});
    StoreSettings();
    event->accept();
    if (onClosed) onClosed();
}

void TMsgMemoEditor::ApplyStayOnTop() {
    const bool wasVisible = isVisible();
    setWindowFlag(Qt::WindowStaysOnTopHint, commands_->GetBool("StayOnTop"_id));
    if (wasVisible) show();
}

void TMsgMemoEditor::ToggleStayOnTop(TProperty&) {
    StoreSettings();
    ApplyStayOnTop();
}

void TMsgMemoEditor::Edit(TProperty& event) {
    const auto what = NameId(event.GetInt());
    if (what == "selectall"_id || what == "clear"_id) memo_->selectAll();
    if (HasMessage({}) && (what == "clear"_id || what == "delete"_id))
        memo_->textCursor().removeSelectedText();
    if (what == "undo"_id) memo_->undo();
    if (what == "cut"_id) memo_->cut();
    if (what == "copy"_id) memo_->copy();
    if (what == "paste"_id) memo_->paste();
    if (what == "setfont"_id) ChooseMemoFont();
}

void TMsgMemoEditor::changeEvent(QEvent* event) {
    QMainWindow::changeEvent(event);
    if (event->type() == QEvent::PaletteChange) ShowFontColor();
}

// Returns an invalid colour for the theme's. So does black, which is stored by default.
QColor TMsgMemoEditor::FontColor() const {
    const QColor color = ColorOfStored(services_.settings.Get<"Memo Viewer/Font Color">());
    return color == Qt::black ? QColor() : color;
}

void TMsgMemoEditor::ShowFontColor() {
    QPalette colors;
    if (const QColor color = FontColor(); color.isValid())
        colors.setColor(QPalette::Text, ReadableTextColor(color, palette()));
    memo_->setPalette(colors);
}

void TMsgMemoEditor::ChooseMemoFont() {
    QFont font = memo_->font();
    QColor color = FontColor();
    if (!ChooseFont(this, font, &color)) return;
    memo_->setFont(font);
    services_.settings.Set<"Memo Viewer/Font Color">(StoredColorOf(color));
    ShowFontColor();
    StoreSettings();
}

}
