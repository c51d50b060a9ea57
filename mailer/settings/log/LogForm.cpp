/*
 * Shows the log of one account, read backwards in blocks from its end and extended as new lines
 * arrive. The raw bytes loaded so far stay in lines_, and the text control shows what TextToShow()
 * makes of them, so the filter for marked lines can change without reading them again.
 * LoadAccountLog() has to be called before the commands are used, since they work on its account
 * and reader; it calls ShowLines() for the first block, after which LoadEarlier() adds older text
 * in front and Append() newer text behind.
 */
#include "settings/log/LogForm.h"

#include <QCloseEvent>
#include <QPainter>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QVBoxLayout>

#include "core/Unicode.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/SearchFrame.h"
#include "settings/log/TextNames.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/OpenLink.h"

namespace mailer {

namespace {

// Size of the first block, and the least that LoadEarlier() asks for.
constexpr std::size_t kFirstBytes = 256 * 1024;
// This much is loaded for a search, and for the marked lines, which may be rare.
constexpr std::size_t kScannedBytes = 4 * 1024 * 1024;
// A glyph starts 20 pixels left of the text and is 16 wide, which leaves 4 pixels between them.
constexpr int kMarginWidth = 20, kGlyphSize = 16;

// Returns null for the first character of an ordinary line.
const char* GlyphOfMark(char16_t mark) {
    constexpr std::pair<char16_t, const char*> kMarks[] = {
        {'!', "logError"}, {'<', "logUp"}, {'>', "logDown"}, {'?', "logInfo"}};
    for (const auto& [character, glyph] : kMarks)
        if (character == mark) return glyph;
    return nullptr;
}

// The text control with the glyphs of marked lines in its margin.
class LogText final : public editctl::TPlainEdW {
public:
    LogText() { View().SetMargins({kMarginWidth + 4, 4, 4, 4}); }

protected:
    void paintEvent(QPaintEvent* event) override {
        TPlainEdW::paintEvent(event);
        QPainter painter(viewport());
        const int end = std::min(Lines().GetLineCount(), View().TopLine() + View().RowsInPage() + 2);
        for (int line = View().TopLine(); line < end; ++line) {
            const auto text = Lines().GetLine(line);
            const char* glyph = text.empty() ? nullptr : GlyphOfMark(text.front());
            if (const auto origin = glyph ? View().LineOrigin(line) : std::nullopt)
                Glyph(glyph).paint(&painter, origin->x() - kMarginWidth, origin->y(), kGlyphSize, kGlyphSize);
        }
    }
};

}

// The three search commands share one handler, which passes the command's id on to the search bar.
const Command<TLogForm> TLogForm::kCommands[] = {
    {"Clear"_id, &TLogForm::Clear},
    {"Close"_id, &TLogForm::Close},
    {"Copy"_id, &TLogForm::Copy, &TLogForm::CanCopy},
    {"Find"_id, &TLogForm::Search},
    {"FindNext"_id, &TLogForm::Search},
    {"FindPrevious"_id, &TLogForm::Search},
    {"Highlights"_id, &TLogForm::Highlights},
    {"SelectAll"_id, &TLogForm::SelectAll},
};

TLogForm::TLogForm(Services& services)
    : services_(services),
      commands_(services.controller.Manager().CreateInstance("Log_Property"_id)),
      runner_(*this, *commands_, kCommands),
      text_(new LogText),
      search_(new editctl::TSearchFrame),
      earlier_(new QPushButton(Lng(NamedText::LogShowEarlier))) {
    setObjectName("TLogForm");
    // Otherwise an open log window would keep the application running after its other windows have
    // closed.
    setAttribute(Qt::WA_QuitOnClose, false);
    text_->setObjectName("eLog");
    text_->SetStyleProvider(editctl::GetViewStyleProvider());
    text_->SetReadOnly(true);
    search_->setObjectName("frmSearch");
    search_->SetEditor(text_);
    earlier_->setObjectName("bEarlier");
    earlier_->setFlat(true);
    setCentralWidget(new QWidget);
    auto* all = new QVBoxLayout(centralWidget());
    all->setContentsMargins({});
    all->setSpacing(0);
    all->addWidget(search_);
    all->addWidget(earlier_);
    all->addWidget(text_, 1);
    search_->hide();

    const Settings& settings = services.settings;
    resize(960, 560);
    const QRect place(settings.Get<"Log Left">(), settings.Get<"Log Top">(),
                      std::clamp(settings.Get<"Log width">(), 0, QWIDGETSIZE_MAX),
                      std::clamp(settings.Get<"Log height">(), 0, QWIDGETSIZE_MAX));
    // A stored width of 0 means that no place was saved yet, and the default size stays.
    // Maximizing comes after the placement, so that the window has a normal size to return to.
    if (settings.Get<"Log width">() > 0) PlaceFormOnScreen(*this, place);
    if (settings.Get<"Log Maximized">()) setWindowState(Qt::WindowMaximized);
    services.controller.ApplyLayoutCollection("Log_Layout"_id, this, {commands_.get()});

    connect(earlier_, &QPushButton::clicked, this, &TLogForm::LoadMore);
    connect(text_, &editctl::TPlainEdW::SelectionChanged, this, [this] { runner_.UpdateEnabled(); });
    connect(text_, &editctl::TPlainEdW::LinkClicked, this,
            [this](const QString& link) { OpenLink(services_, link.toStdString(), this); });
    // Scrolling to the top reads on, as long as that is quick. Beyond it the user has the button.
    connect(text_->verticalScrollBar(), &QScrollBar::valueChanged, this, [this](int position) {
        // Loading sets the text and so moves the scroll bar itself, which isLoading_ keeps from
        // starting another load. A selection also holds it back, as new text would replace it. The
        // call is queued so that the text does not change while the scroll bar is still reporting
        // its move.
        if (position == 0 && !isLoading_ && lines_.size() < kScannedBytes && !text_->HasSelection())
            QMetaObject::invokeMethod(this, &TLogForm::LoadMore, Qt::QueuedConnection);
    });
    runner_.UpdateEnabled();
    text_->setFocus();
}

TLogForm::~TLogForm() {
    // The child widgets are destroyed after the members of this class, so a late signal from them
    // would reach a handler whose members are gone.
    text_->disconnect(this);
    text_->verticalScrollBar()->disconnect(this);
    // A window that was closed has stored its place in closeEvent() and is no longer visible here.
    if (isVisible()) StorePlace();
}

void TLogForm::LoadAccountLog(Ref<TUser> account) {
    account_ = std::move(account);
    setWindowTitle(Lng(Text::AccountLog) + QString::fromStdString(account_->GetName()));
    text_->setAccessibleName(windowTitle());
    search_->SetHistory(services_.store.History(*account_));
    commands_->SetBool("Highlights"_id, account_->Get(AccountProperty::LogWindowOption), &runner_);
    lines_.clear();
    // New lines take the way over the main queue and may arrive late. Each call raises
    // generation_, so after a change from one account (say 1) to another (2), lines still queued
    // with 1 are dropped; the QPointer covers a form that is gone.
    const auto reader = services_.store.Log().Follow(account_->Number(),
                                                     [queue = &services_.mainQueue, self = QPointer(this),
                                                      generation = ++generation_](const std::string& lines) {
                                                         queue->Post([self, generation, lines] {
                                                             if (self && self->generation_ == generation)
                                                                 self->Append(lines);
                                                         });
                                                     });
    // Without a reader, ShowLines() still runs and removes the text of the previous account before
    // the error appears.
    reader_ = reader ? *reader : nullptr;
    ShowLines();
    if (!reader) ShowError(this, reader.error());
}

QString TLogForm::TextToShow(std::string_view lines) const {
    const bool markedOnly = commands_->GetBool("Highlights"_id);
    std::string text;
    while (!lines.empty()) {
        // Takes one line with its line break. For "ab\ncd" this gives "ab\n" first; then find()
        // fails, the minimum is size() - 1, and the rest "cd" is taken whole. The first character
        // decides about the mark, so the input has to begin at the start of a line.
        const std::string_view line = lines.substr(0, std::min(lines.find('\n'), lines.size() - 1) + 1);
        if (!markedOnly || GlyphOfMark(char16_t(line.front()))) text += TextOfBytes(line);
        lines.remove_prefix(line.size());
    }
    return QString::fromStdString(text);
}

void TLogForm::ShowLines() {
    const QScopedValueRollback loading(isLoading_, true);
    const std::size_t wanted = commands_->GetBool("Highlights"_id) ? kScannedBytes : kFirstBytes;
    if (reader_ && lines_.size() < wanted) {
        // Asks only for what is lacking: with 256 KB loaded, turning on the filter reads another
        // 3840 KB. Turning it off reads nothing, as enough is there.
        const auto read = reader_->ReadEarlier(wanted - lines_.size());
        if (read) lines_.insert(0, *read);
    }
    earlier_->setVisible(reader_ && !reader_->IsAtStart()); // After an error, the button reports it.
    text_->SetText(TextToShow(lines_));
    text_->Caret().SetPosition({text_->Lines().GetLineCount() - 1, 0});
    text_->View().ScrollTo(text_->Caret().Position());
}

void TLogForm::LoadEarlier(std::size_t bytes) {
    if (!reader_ || reader_->IsAtStart()) return;
    const auto read = reader_->ReadEarlier(std::max(bytes, kFirstBytes));
    if (!read) return ShowError(this, read.error());
    const QScopedValueRollback loading(isLoading_, true);
    lines_.insert(0, *read);
    earlier_->setVisible(!reader_->IsAtStart());
    // Both numbers must be taken before the text is replaced. The growth in lines then moves caret
    // and view: with 100 lines before and 350 after, everything shifts by 250 and the same text
    // stays in sight. Counting in the control also holds when the filter hides lines.
    const int count = text_->Lines().GetLineCount(), top = text_->View().TopLine();
    editctl::TextPos caret = text_->Caret().Position();
    text_->SetText(TextToShow(lines_));
    const int added = text_->Lines().GetLineCount() - count;
    caret.line += added;
    text_->Caret().MoveTo(caret, editctl::MoveMode::Plain);
    text_->View().SetTopLine(top + added);
}

void TLogForm::Append(const std::string& lines) {
    // Lines that the filter hides are kept too, so that they appear when it is turned off.
    lines_ += lines;
    text_->AppendText(TextToShow(lines));
}

bool TLogForm::CanCopy(NameId) const { return text_->HasSelection(); }
void TLogForm::Copy(TProperty&) { text_->CopyToClipboard(); }
void TLogForm::SelectAll(TProperty&) { text_->SelectAll(); }

void TLogForm::Search(TProperty& command) {
    // Reads up to the scan limit before the first search, so that it covers more than the part on
    // show. Once less than a first block is lacking, later searches read nothing more.
    if (lines_.size() + kFirstBytes < kScannedBytes) LoadEarlier(kScannedBytes - lines_.size());
    search_->HandleCommand(command.Id());
}

void TLogForm::Highlights(TProperty& only) {
    // The choice is stored with the account, and LoadAccountLog() restores it from there.
    account_->Set(AccountProperty::LogWindowOption, only.GetBool());
    ShowLines();
}

void TLogForm::Clear(TProperty&) {
    // The form can be closed or given another account while the question is open. The account to
    // clear is therefore fixed beforehand, and the form is checked before it is used again.
    const Ref<TUser> account = account_;
    const QPointer self(this);
    const Prompt question{.text = GetLng(Text::OKToClearEntireLog),
                          .buttons = Buttons::OkCancel,
                          .icon = PromptIcon::Question,
                          .preset = Answer::Cancel};
    if (ShowConfirmation(this, question) != Answer::Ok || !self) return;
    if (const Status cleared = services_.store.Log().Clear(account->Number()); !cleared)
        return ShowError(this, cleared.error());
    // Starts over with an empty buffer and a new generation, so lines queued before the clearing
    // do not come back.
    LoadAccountLog(account_);
}

void TLogForm::StorePlace() {
    Settings& settings = services_.settings;
    const QRect place = PlaceOfForm(*this);
    settings.Set<"Log Left">(place.x());
    settings.Set<"Log Top">(place.y());
    settings.Set<"Log width">(place.width());
    settings.Set<"Log height">(place.height());
    settings.Set<"Log Maximized">(isMaximized());
}

void TLogForm::closeEvent(QCloseEvent* event) {
    // Has to happen while the window is still visible, as the destructor stores nothing for a
    // hidden one.
    StorePlace();
    event->accept();
}

}
