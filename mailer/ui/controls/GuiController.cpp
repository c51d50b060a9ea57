#include "ui/controls/GuiController.h"

#include <QApplication>
#include <QMenu>
#include <QToolBar>
#include <QWidget>
#include <algorithm>

#include "ui/controls/CustomizeWindow.h"
#include "ui/controls/MenuNavigator.h"
#include "ui/controls/WindowLayouts.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {
namespace {

constexpr int kSaveDelay = 2000; // ms after the last change
constexpr int kRebuildRetry = 100;

// Under Wayland, Qt reports a mouse button as pressed from a drag until the next click. That alone is
// therefore no reason to wait.
bool IsToolBarPressed() {
    if (QWidget::mouseGrabber()) return true; // It is being dragged out of its dock.
    return QApplication::mouseButtons() &&
           std::ranges::any_of(QApplication::allWidgets(), [](const QWidget* each) {
               return qobject_cast<const QToolBar*>(each) && each->underMouse();
           });
}

}

TGUIController::TGUIController(TPropertyManager& manager, std::function<bool()> store)
    : manager_(manager), store_(std::move(store)) {
    for (QTimer* timer : {&saveTimer_, &rebuildTimer_}) timer->setSingleShot(true);
    saveTimer_.setInterval(kSaveDelay);
    connect(&saveTimer_, &QTimer::timeout, this, &TGUIController::Save);
    // Building dozens of windows in one go would stall the program for a second. The one that the user sees
    // comes first.
    connect(&rebuildTimer_, &QTimer::timeout, this, [this] {
        // A menu would close, a button that is being clicked would do nothing, and a toolbar that is being
        // dragged would leave its window in disorder.
        if (IsToolBarPressed() || QApplication::activePopupWidget())
            return rebuildTimer_.start(kRebuildRetry);
        std::vector<QPointer<WindowLayouts>> outdated = windows_;
        std::erase_if(outdated, [](const auto& layouts) { return !layouts || !layouts->IsOutdated(); });
        if (outdated.empty()) return;
        const QWidget* next = ActiveOwner();
        const auto isNext = [&next](const auto& layouts) { return layouts->Window()->window() == next; };
        if (std::ranges::none_of(outdated, isNext)) next = outdated.front()->Window()->window();
        for (const auto& layouts : outdated)
            if (layouts && isNext(layouts)) layouts->Build();
        rebuildTimer_.start(0);
    });
}

TGUIController::~TGUIController() {
    SaveIfPending();
    for (const auto& layouts : std::vector(windows_))
        if (layouts) ReleaseLayoutCollection(layouts->Id(), layouts->Window());
}

void TGUIController::ApplyLayoutCollection(NameId layoutCollection, QWidget* window,
                                           std::vector<TPropertyCollection*> collections) {
    std::erase_if(windows_, [](const auto& layouts) { return !layouts; });
    for (const auto& layouts : windows_)
        if (layouts->Window() == window && layouts->Id() == layoutCollection) return;
    if (!manager_.FindLayoutCollection(layoutCollection)) return;
    windows_.push_back(new WindowLayouts(*this, layoutCollection, window, std::move(collections)));
    SetMenuNavigatorOffered(navigatorOffered_);
    windows_.back()->Build();
}

void TGUIController::ReleaseLayoutCollection(NameId layoutCollection, QWidget* window) {
    for (const auto& layouts : std::vector(windows_)) {
        if (!layouts || layouts->Window() != window || layouts->Id() != layoutCollection) continue;
        layouts->Clear();
        delete layouts;
    }
}

QMenu* TGUIController::PopupMenu(const QWidget* window, NameId layout) const {
    for (const auto& layouts : windows_)
        if (layouts && layouts->Window() == window)
            if (QMenu* menu = layouts->PopupMenu(layout)) return menu;
    return nullptr;
}

std::vector<WindowLayouts*> TGUIController::LayoutsIn(const QWidget& window) const {
    std::vector<WindowLayouts*> found;
    for (const auto& layouts : windows_)
        if (layouts && window.isAncestorOf(layouts->Window())) found.push_back(layouts);
    std::ranges::stable_partition(found,
                                  [&](const WindowLayouts* layouts) { return layouts->Window() == &window; });
    return found;
}

void TGUIController::SetMenuNavigatorOffered(bool offered) {
    navigatorOffered_ = offered;
    for (const auto& layouts : windows_)
        if (layouts)
            for (TPropertyCollection* collection : layouts->Collections())
                collection->SetVisible({kMenuNavigatorCommand}, offered);
}

void TGUIController::RequestRebuild() {
    for (const auto& layouts : windows_)
        if (layouts) layouts->SetOutdated();
    rebuildTimer_.start(0);
}

void TGUIController::ScheduleSave() {
    isChanged_ = true;
    saveTimer_.start();
}

void TGUIController::Save() { isChanged_ = store_ && !store_(); }

void TGUIController::SaveIfPending() {
    saveTimer_.stop();
    if (isChanged_) Save();
}

void TGUIController::Customize(QWidget* window, NameId layout) {
    if (!customizeEnabled_) return;
    for (const auto& layouts : windows_)
        if (layouts && !layouts->IsOutdated()) layouts->RecordPlaces();
    // The dialog is on the heap because the window may be destroyed while it is open.
    const QPointer<CustomizeWindow> dialog = new CustomizeWindow(*this, window, layout);
    dialog->exec();
    delete dialog;
}

}
