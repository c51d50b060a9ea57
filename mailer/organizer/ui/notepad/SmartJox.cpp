/*
 * Builds the notepad window from a page of pads and a page of tasks, which share one instance of
 * the "SmartPad" commands that the window owns. Turning to the tasks saves the pads first. Closing
 * runs PrepareToClose(), which stores sizes, languages and text, and isSaved_ carries its result
 * from SaveAndClose() to closeEvent(), so that the user is not asked twice.
 */
#include "organizer/ui/notepad/SmartJox.h"

#include <QApplication>
#include <QCloseEvent>
#include <QPointer>
#include <QScreen>
#include <QTabWidget>
#include <QTimer>

#include "editctl/view/PlainEd.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/notepad/PadStatusBar.h"
#include "organizer/ui/notepad/TaskPage.h"
#include "organizer/ui/notepad/TextNames.h"
#include "ui/base/Desktop.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/Preferences.h"

namespace mailer::organizer {

namespace {

constexpr std::string_view kPlacement = "\\SmartPad";

}

const Command<TSmartJox> TSmartJox::kCommands[] = {
    {"Exit"_id, &TSmartJox::Close},
    {"spAlwaysOnTop"_id, &TSmartJox::SetOption},
    {"spShowInTaskbar"_id, &TSmartJox::SetOption},
    {"mePrefs"_id, &TSmartJox::OpenPreferences, &TSmartJox::HasPreferences},
    {"EditViewerProfiles"_id, &TSmartJox::OpenPreferences, &TSmartJox::HasPreferences},
};

TSmartJox::TSmartJox(OrganizerContext& context)
    : context_(context),
      settings_(context.services.files, context.services.dataFolder),
      commands_(context.services.controller.Manager().CreateInstance("SmartPad"_id)),
      book_(new QTabWidget),
      pads_(new PadPage(context.services, settings_, *commands_)),
      tasks_(new TaskPage(context, *commands_)),
      text_(std::make_unique<PadCommands>(context.services, *pads_, *commands_, *this)),
      runner_(*this, *commands_, kCommands) {
    setObjectName("SmartJox");
    setWindowTitle(Lng(NamedText::PadCaption));
    setAttribute(Qt::WA_DeleteOnClose);
    book_->setObjectName("Book");
    book_->setTabPosition(QTabWidget::West);
    book_->setDocumentMode(true);
    book_->addTab(pads_, Glyph("view_pim_notes"), Lng(NamedText::PadNotepad));
    book_->addTab(tasks_, Glyph("view_calendar"), Lng(NamedText::PadScheduler));
    setCentralWidget(book_);
    connect(book_, &QTabWidget::currentChanged, this, &TSmartJox::PageChanged);

    // The time tag alone is no change: closing the window without typing writes nothing.
    editctl::TPlainEdW& editor = pads_->Editor();
    editor.Caret().GoTo(editor.Lines().End(), editctl::MoveMode::Plain);
    text_->InsertTimeTag();
    editor.SetTextChanged(false);
    setStatusBar(new PadStatusBar(context.services, *pads_, *text_, *commands_));

    context.services.controller.ApplyLayoutCollection("SmartPad"_id, this, {commands_.get()});
    runner_.UpdateEnabled();
    commands_->SetVisible({"spAlwaysOnTop"_id}, WindowsMayChoosePlace());
    ShowOptions();
    // Set before the stored sizes are loaded, so it serves as the default.
    resize(QSize(1240, 680).boundedTo(screen()->availableSize())); // The list of tasks has wide columns.
    LoadFormSizes(*this, kPlacement);
    // Waits for the event loop, when the constructor has returned. With pads_ as the context, Qt
    // drops the call if the page is destroyed first.
    QTimer::singleShot(0, pads_, [this] { pads_->OfferLeftOverCopies(); });
}

// The parts use the collection and the settings.
TSmartJox::~TSmartJox() {
    // Left to Qt, the children would go only after the members they refer to. The order here
    // follows their use: the status bar needs text_ and the page, and text_ needs the page.
    // Disconnecting first keeps PageChanged() from running while the book loses its pages.
    book_->disconnect(this);
    delete statusBar();
    text_.reset();
    delete book_;
}

void TSmartJox::Present(Page page) {
    if (QWidget* modal = QApplication::activeModalWidget(); modal && modal != this) {
        // A dialog that belongs to this window blocks it and has to be answered first, so the
        // dialog is brought forward instead.
        for (const QWidget* owner = modal; owner; owner = owner->parentWidget())
            if (owner == this) return modal->activateWindow();
        // Qt applies a new modality only when a window is shown again, hence hide() before and
        // show() below. Being modal itself, the window can take input although another dialog is
        // open.
        hide();
        setWindowModality(Qt::ApplicationModal);
    }
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    book_->setCurrentIndex(int(page));
    // setCurrentIndex() emits nothing if the page is already current, so the title, focus and
    // commands are updated here in any case.
    PageChanged();
    raise();
    activateWindow();
    PassKeysTo(*this);
}

void TSmartJox::PageChanged() {
    // If saving fails, going back to the pads emits currentChanged, and that nested call does the
    // remaining steps for the notepad page.
    if (book_->currentWidget() == tasks_ && !pads_->Save()) return book_->setCurrentWidget(pads_);
    setWindowTitle(book_->tabText(book_->currentIndex()) + " - " + Lng(NamedText::PadCaption));
    statusBar()->setVisible(book_->currentWidget() == pads_);
    book_->currentWidget()->setFocus();
    text_->Update();
}

void TSmartJox::ShowOptions() {
    commands_->SetBool("spShowInTaskbar"_id, settings_.showsInTaskbar, &runner_);
    commands_->SetBool("spAlwaysOnTop"_id, settings_.staysOnTop, &runner_);
    Qt::WindowFlags flags = settings_.showsInTaskbar ? Qt::Window : Qt::Tool;
    flags.setFlag(Qt::WindowStaysOnTopHint, settings_.staysOnTop);
    // setWindowFlags() hides the window, so it is called only for a real change, and a visible
    // window is shown again afterwards. The mask leaves out other hints that Qt may have added.
    if ((windowFlags() & (Qt::WindowType_Mask | Qt::WindowStaysOnTopHint)) == flags) return;
    const bool wasVisible = isVisible();
    setWindowFlags(flags);
    if (wasVisible) show();
}

Status TSmartJox::ApplySmartPadOptions(bool showsInTaskbar, bool staysOnTop) {
    // The options take effect before they are stored, so they hold for this window even if Store()
    // fails.
    settings_.showsInTaskbar = showsInTaskbar;
    settings_.staysOnTop = staysOnTop;
    ShowOptions();
    return settings_.Store();
}

void TSmartJox::SetOption(TProperty&) {
    // Either command passes on both options, since they are applied and stored together.
    Succeeded(this, ApplySmartPadOptions(commands_->GetBool("spShowInTaskbar"_id),
                                         commands_->GetBool("spAlwaysOnTop"_id)));
}

bool TSmartJox::HasPreferences(NameId) const { return MayOpenPreferences(context_.services.interfaces); }

void TSmartJox::OpenPreferences(TProperty& command) {
    const QPointer alive(this); // The window may be closed before the dialog returns.
    mailer::OpenPreferences(context_.services.interfaces, PreferencePageOf(command.Id()), this);
    if (alive) commands_->RefreshDynamic("PadProfiles"_id);
}

bool TSmartJox::PrepareToClose(bool mayAsk) {
    SaveFormSizes(*this, kPlacement);
    text_->StoreLanguages();
    if (mayAsk) return pads_->SaveOrAbandon();
    // Without questions the result is always true, whatever Save() returns.
    pads_->Save(false);
    return true;
}

bool TSmartJox::SaveAndClose() {
    // Set before close(), whose closeEvent() then accepts at once. While a question is open this
    // returns false and leaves the window as it is.
    isSaved_ = !pads_->IsAsking() && PrepareToClose(true);
    return isSaved_ && close();
}

void TSmartJox::closeEvent(QCloseEvent* event) {
    event->setAccepted(isSaved_ || (!pads_->IsAsking() && PrepareToClose(true)));
}

}
