#include "ui/controls/WindowLayouts.h"

#include <QEvent>
#include <QLabel>
#include <QLayout>
#include <QMainWindow>
#include <QMenuBar>
#include <QToolBar>
#include <QToolButton>
#include <algorithm>

#include "core/Ascii.h"
#include "core/Log.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/Accelerators.h"
#include "ui/controls/TextNames.h"

namespace mailer {
namespace {

constexpr int kPlacesDelay = 400; // ms after a bar moved; dragging moves it many times

constexpr std::pair<const char*, Qt::ToolBarArea> kDocks[] = {{"TopDock", Qt::TopToolBarArea},
                                                              {"LeftDock", Qt::LeftToolBarArea},
                                                              {"RightDock", Qt::RightToolBarArea},
                                                              {"BottomDock", Qt::BottomToolBarArea}};

Qt::ToolBarArea AreaOf(const std::string& dock) {
    for (const auto& [name, area] : kDocks)
        if (dock == name) return area;
    return Qt::NoToolBarArea;
}

std::string DockOf(Qt::ToolBarArea area) {
    for (const auto& [name, known] : kDocks)
        if (area == known) return name;
    return {};
}

// A submenu without anything to choose is not worth opening, however deep it goes. What a submenu shows is
// decided by its entries, since it may have been hidden while it had none.
bool HasEntries(const QMenu& menu) {
    const auto actions = menu.actions();
    return std::any_of(actions.begin(), actions.end(), [](const QAction* action) {
        if (action->isSeparator()) return false;
        return action->menu() ? HasEntries(*action->menu()) : action->isVisible();
    });
}

constexpr char kSpace[] = "space";     // the name of a part of a toolbar that shows nothing
constexpr char kClicked[] = "clicked"; // marks a submenu's action that does something itself

// Captions as they were before they got accelerators.
constexpr char kCaption[] = "caption";

void AccelerateActions(const QList<QAction*>& actions) {
    QStringList captions, keys;
    QList<QAction*> named;
    for (QAction* action : actions) {
        if (!action->isVisible() || action->isSeparator() || action->text().isEmpty()) continue;
        // Somebody gave it another text since.
        if (action->property("accelerated").toString() != action->text())
            action->setProperty(kCaption, action->text());
        const QStringList parts = action->property(kCaption).toString().split(u'\t');
        captions += parts.front();
        keys += parts.size() > 1 ? u'\t' + parts.back() : QString();
        named += action;
    }
    const QStringList accelerated = AssignAccelerators(captions);
    for (int i = 0; i < named.size(); ++i) {
        named[i]->setText(accelerated[i] + keys[i]);
        named[i]->setProperty("accelerated", named[i]->text());
    }
}

}

WindowLayouts::WindowLayouts(TGUIController& controller, NameId id, QWidget* window,
                             std::vector<TPropertyCollection*> collections)
    : QObject(window),
      controller_(controller),
      id_(id),
      window_(window),
      collections_(std::move(collections)) {
    for (TPropertyCollection* collection : collections_) collection->AddClient(this);
    placesTimer_.setSingleShot(true);
    placesTimer_.setInterval(kPlacesDelay);
    connect(&placesTimer_, &QTimer::timeout, this, &WindowLayouts::RecordPlaces);
    tidyTimer_.setSingleShot(true);
    connect(&tidyTimer_, &QTimer::timeout, this, &WindowLayouts::Tidy);
}

// The window goes too, and its widgets with it.
WindowLayouts::~WindowLayouts() {
    controller_.Shortcuts().Remove(this);
    for (PropertyItem* item : items_)
        if (item) item->Detach();
    for (TPropertyCollection* collection : collections_) collection->RemoveClient(this);
}

void WindowLayouts::Clear() {
    controller_.Shortcuts().Remove(this);
    for (PropertyItem* item : items_)
        if (item) item->Detach();
    for (const Bar& bar : bars_)
        if (bar.widget) bar.widget->removeEventFilter(this);
    items_.clear();
    submenus_.clear();
    popups_.clear();
    bars_.clear();
    toolBarsMenu_ = nullptr;
    placesKnown_ = false;
    for (QWidget* widget : created_) {
        if (!widget) continue;
        if (auto* bar = qobject_cast<QToolBar*>(widget))
            if (auto* main = qobject_cast<QMainWindow*>(window_)) main->removeToolBar(bar);
        widget->hide();
        widget->deleteLater(); // a command of theirs may be running
    }
    created_.clear();
}

void WindowLayouts::Build() {
    Clear();
    const auto collection = controller_.Manager().FindLayoutCollection(id_);
    if (!collection) return;
    BuildToolBarsMenu();
    for (const TLayoutCollection::Entry& entry : collection->entries) {
        const auto layout = controller_.Manager().GetLayout(entry.layout);
        if (!layout) continue;
        const BarPlacement placement = BarPlacement::Parse(entry.placement);
        switch (entry.type) {
            case LayoutType::MenuBar:
                BuildMenuBar(*layout, placement);
                break;
            case LayoutType::ToolBar:
                BuildToolBar(*layout, entry);
                break;
            case LayoutType::PopupMenu:
                BuildPopupMenu(*layout, placement.dock);
                break;
            case LayoutType::Shortcuts:
            case LayoutType::GlobalShortcuts:
                if (QWidget* scope = placement.dock.empty() ? window_ : FindControl(placement.dock))
                    BuildShortcuts(layout->nodes, scope);
                break;
            default:
                break;
        }
    }
    PutBarsInPlace();
    Tidy();
    auto* separator = new QAction(toolBarsMenu_);
    separator->setSeparator(true);
    toolBarsMenu_->addAction(separator);
    toolBarsMenu_->addAction(Glyph("configure_toolbars"), Lng(NamedText::MCustomiseToolbar), this,
                             [this] { controller_.Customize(window_); });
}

TProperty* WindowLayouts::FindProperty(const ItemReference& reference) const {
    for (TPropertyCollection* collection : collections_)
        if (collection->Id() == reference.collection) return collection->FindProperty(reference.item);
    return nullptr;
}

QWidget* WindowLayouts::FindControl(const std::string& path) const {
    QWidget* control = window_;
    for (const std::string_view name : Split(path, '.')) {
        const QString wanted = QString::fromUtf8(name.data(), static_cast<qsizetype>(name.size()));
        control = control->objectName() == wanted ? control : control->findChild<QWidget*>(wanted);
        if (!control) return nullptr;
    }
    return path.empty() ? nullptr : control;
}

QMenu* WindowLayouts::NewMenu() {
    auto* menu = new QMenu(window_);
    created_.push_back(menu);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] { BeforeShow(menu); });
    return menu;
}

void WindowLayouts::BeforeShow(QMenu* menu) {
    for (QAction* action : menu->actions())
        if (QMenu* submenu = action->menu(); submenu && submenu != toolBarsMenu_) {
            const auto follows = std::find_if(submenus_.begin(), submenus_.end(),
                                              [&](const auto& entry) { return entry.first == submenu; });
            const bool allowed = follows == submenus_.end() || follows->second->IsVisible();
            action->setVisible(allowed && HasEntries(*submenu));
        }
    AccelerateActions(menu->actions());
}

void WindowLayouts::BuildToolBarsMenu() {
    toolBarsMenu_ = NewMenu();
    toolBarsMenu_->setObjectName(QStringLiteral("TOOLBAR_MENU"));
    toolBarsMenu_->setTitle(Lng(Text::Toolbars));
}

QMenuBar* WindowLayouts::MenuBarOf(const BarPlacement& placement) {
    if (auto* main = qobject_cast<QMainWindow*>(window_)) {
        auto* bar = new QMenuBar(main);
        main->setMenuBar(bar);
        return bar;
    }
    auto* bar = new QMenuBar(window_);
    QWidget* dock = FindControl(placement.dock);
    QLayout* layout = dock && dock->layout() ? dock->layout() : window_->layout();
    if (layout) layout->setMenuBar(bar);
    return bar;
}

void WindowLayouts::BuildMenuBar(const TPropertyLayout& layout, const BarPlacement& placement) {
    QMenuBar* bar = MenuBarOf(placement);
    bar->setObjectName(QString::fromStdString(controller_.Manager().Names().NameOf(layout.id)));
    created_.push_back(bar);
    AddNodes(bar, BarKind::Menu, layout.nodes);
    BuildShortcuts(layout.nodes, window_);
    menuBar_ = bar;
}

void WindowLayouts::BuildToolBar(const TPropertyLayout& layout, const TLayoutCollection::Entry& entry) {
    const UserChanges& options = controller_.Manager().User();
    const BarPlacement placement = BarPlacement::Parse(entry.placement);
    auto* bar = new QToolBar(QString::fromStdString(layout.caption.Get()), window_);
    bar->setObjectName(QString::fromStdString(controller_.Manager().Names().NameOf(layout.id)));
    const int size = placement.smallGlyphs || options.simpleToolbarIcons ? 16 : 22;
    bar->setIconSize({size, size});
    bar->setToolButtonStyle(options.toolbarCaptions ? Qt::ToolButtonTextUnderIcon
                                                    : Qt::ToolButtonTextBesideIcon);
    bar->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(bar, &QWidget::customContextMenuRequested, this,
            [this, bar](const QPoint& point) { toolBarsMenu_->popup(bar->mapToGlobal(point)); });
    created_.push_back(bar);
    bars_.push_back({bar, entry, placement});
    AddNodes(bar, BarKind::ToolBar, layout.nodes);
    if (options.toolbarCaptions)
        for (QAction* action : bar->actions()) action->setPriority(QAction::NormalPriority);
    BuildShortcuts(layout.nodes, window_);
    toolBarsMenu_->addAction(bar->toggleViewAction());
}

void WindowLayouts::BuildPopupMenu(const TPropertyLayout& layout, const std::string& controlName) {
    QMenu*& menu = popups_[layout.id];
    if (!menu) {
        menu = NewMenu();
        menu->setObjectName(
            QString::fromStdString(controller_.Manager().Names().NameOf(layout.id) + "Popup"));
        AddNodes(menu, BarKind::Menu, layout.nodes);
    }
    QWidget* control = FindControl(controlName);
    if (!control) return;
    BuildShortcuts(layout.nodes, control);
    control->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(control, &QWidget::customContextMenuRequested, menu,
            [menu = menu, control](const QPoint& point) { menu->popup(control->mapToGlobal(point)); });
}

QMenu* WindowLayouts::PopupMenu(NameId layout) const {
    const auto found = popups_.find(layout);
    return found == popups_.end() ? nullptr : found->second;
}

void WindowLayouts::BuildShortcuts(const std::vector<LayoutNode>& nodes, QWidget* scope) {
    for (const LayoutNode& node : nodes) {
        BuildShortcuts(node.children, scope);
        const auto item = controller_.Manager().Bind(node);
        TProperty* property = item ? FindProperty(item->property) : nullptr;
        if (!property || !controller_.Manager().IsBuilt(node.reference)) continue;
        for (const std::string& shortcut : item->attributes.shortcuts)
            controller_.Shortcuts().Add(scope, KeyOf(shortcut), this, [this, item = *item] {
                TProperty* wanted = FindProperty(item.property);
                if (!wanted || !wanted->IsEnabled() || !wanted->IsVisible()) return false;
                Activate(*wanted, item);
                return true;
            });
    }
}

void WindowLayouts::AddNodes(QWidget* bar, BarKind kind, const std::vector<LayoutNode>& nodes) {
    const TPropertyManager& manager = controller_.Manager();
    for (const LayoutNode& node : nodes) {
        if (node.kind == LayoutNode::Kind::Separator) {
            auto* separator = new QAction(bar);
            separator->setSeparator(true);
            bar->addAction(separator);
        } else if (node.kind == LayoutNode::Kind::Tab && kind == BarKind::ToolBar) {
            auto* space = new QWidget;
            space->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
            space->setObjectName(QLatin1String(kSpace));
            static_cast<QToolBar*>(bar)->addWidget(space);
        } else if (node.kind == LayoutNode::Kind::System) {
            if (node.reference.item == "TOOLBAR_MENU"_id) bar->addAction(toolBarsMenu_->menuAction());
        } else if (!node.IsMark()) {
            const auto item = manager.Bind(node);
            if (!item) continue;
            if (!item->control.empty()) {
                AddControl(bar, *item);
            } else if (node.kind != LayoutNode::Kind::Item) {
                AddSubmenu(bar, kind, node, *item);
            } else if (TProperty* property = FindProperty(item->property)) {
                PropertyItem* shown = PropertyItem::Add(bar, kind, *property, *item);
                if (!shown) continue;
                shown->setObjectName(QString::fromStdString(manager.Names().NameOf(node.reference.item)));
                items_.push_back(shown);
                shown->ShowValue();
                shown->ShowState();
            }
        }
    }
}

void WindowLayouts::AddSubmenu(QWidget* bar, BarKind kind, const LayoutNode& node, const BoundItem& item) {
    const TIdentCache& names = controller_.Manager().Names();
    QMenu* menu = NewMenu();
    menu->setObjectName(QString::fromStdString(names.NameOf(node.reference.item)));
    TProperty* property = FindProperty(item.property);
    const bool clicks = property && node.kind == LayoutNode::Kind::Combo;
    if (clicks && kind == BarKind::Menu) { // a menu can't be clicked and opened, so the command stands inside
        LayoutNode own = node;
        own.kind = LayoutNode::Kind::Item;
        own.children.clear();
        own.attributes.isDefault = true;
        AddNodes(menu, kind, {own});
    }
    DressAction(*menu->menuAction(), item.attributes, kind, names);
    AddNodes(menu, BarKind::Menu, node.children);
    bar->addAction(menu->menuAction());
    menu->menuAction()->setVisible(!item.attributes.hidden);
    menu->menuAction()->setProperty(kClicked, clicks && kind == BarKind::ToolBar);
    if (property) {
        submenus_.emplace_back(menu, property);
        ShowState(menu, *property);
    }
    if (FindProperty(item.attributes.popupTrigger))
        connect(menu, &QMenu::aboutToShow, this, [this, reference = item.attributes.popupTrigger] {
            if (TProperty* trigger = FindProperty(reference)) trigger->Fire();
        });
    auto* toolBar = qobject_cast<QToolBar*>(bar);
    auto* button =
        toolBar ? qobject_cast<QToolButton*>(toolBar->widgetForAction(menu->menuAction())) : nullptr;
    if (!button) return;
    button->setPopupMode(clicks ? QToolButton::MenuButtonPopup : QToolButton::InstantPopup);
    if (clicks)
        connect(menu->menuAction(), &QAction::triggered, this, [this, item] {
            if (TProperty* clicked = FindProperty(item.property)) Activate(*clicked, item);
        });
}

// The window keeps the control; a bar that is built anew takes it again.
void WindowLayouts::AddControl(QWidget* bar, const BoundItem& item) {
    auto* toolBar = qobject_cast<QToolBar*>(bar);
    QWidget* control = FindControl(item.control);
    if (!toolBar || !control) return;
    const std::string caption = item.attributes.tag.Caption();
    if (!caption.empty()) toolBar->addWidget(new QLabel(QString::fromStdString(caption)));
    toolBar->addWidget(control);
    control->show();
}

void WindowLayouts::ShowState(QMenu* menu, const TProperty& property) {
    menu->menuAction()->setEnabled(property.IsEnabled());
    const bool isClicked = menu->menuAction()->property(kClicked).toBool();
    menu->menuAction()->setVisible(property.IsVisible() && (isClicked || HasEntries(*menu)));
}

void WindowLayouts::PropertyChanged(TProperty& property, NameId) {
    for (PropertyItem* item : std::vector(items_))
        if (item && item->Property() == &property) item->ShowValue();
}

void WindowLayouts::PropertyStateChanged(TProperty& property, StateChange change) {
    if (change == StateChange::Visible || change == StateChange::List) tidyTimer_.start(0);
    for (const auto& [menu, followed] : submenus_)
        if (followed == &property) ShowState(menu, property);
    for (PropertyItem* item : std::vector(items_)) {
        if (!item || item->Property() != &property) continue;
        if (change == StateChange::List || change == StateChange::Refresh) item->ShowList();
        if (change == StateChange::TextSelection) item->ShowTextSelection();
        if (change == StateChange::Refresh) item->ShowValue();
        item->ShowState();
    }
}

void WindowLayouts::CollectionDestroyed(TPropertyCollection& collection) {
    std::erase(collections_, &collection);
    std::erase_if(submenus_, [&](const auto& entry) { return &entry.second->Collection() == &collection; });
    std::erase_if(items_, [&](PropertyItem* item) {
        if (!item) return true;
        if (&item->Property()->Collection() != &collection) return false;
        item->Detach();
        return true;
    });
}

void WindowLayouts::PutBarsInPlace() {
    std::vector<Bar*> order;
    for (Bar& bar : bars_)
        if (bar.widget) order.push_back(&bar);
    std::stable_sort(order.begin(), order.end(), [](const Bar* a, const Bar* b) {
        return std::pair(a->placement.row, a->placement.position) <
               std::pair(b->placement.row, b->placement.position);
    });
    auto* main = qobject_cast<QMainWindow*>(window_);
    std::map<Qt::ToolBarArea, int> rows;
    for (Bar* bar : order) {
        const BarPlacement& placement = bar->placement;
        Qt::ToolBarArea area = AreaOf(placement.dock);
        QWidget* dock = area == Qt::NoToolBarArea || !main ? FindControl(placement.dock) : nullptr;
        if (dock && dock->layout()) {
            dock->layout()->addWidget(bar->widget);
        } else if (main) {
            const bool floats = placement.floating || area == Qt::NoToolBarArea;
            if (area == Qt::NoToolBarArea) area = Qt::TopToolBarArea;
            if (!floats && rows.contains(area) && rows[area] != placement.row) main->addToolBarBreak(area);
            if (!floats) rows[area] = placement.row;
            main->addToolBar(area, bar->widget);
            if (floats) {
                bar->widget->setWindowFlags(Qt::Tool | Qt::FramelessWindowHint);
                bar->widget->move(placement.left, placement.top);
            }
            bar->widget->installEventFilter(this);
        }
        bar->widget->setVisible(!placement.hidden);
    }
    placesTimer_.start();
}

void WindowLayouts::Tidy() {
    if (menuBar_) {
        for (QAction* action : menuBar_->actions())
            if (action->menu()) action->setVisible(HasEntries(*action->menu()));
        AccelerateActions(menuBar_->actions());
    }
    for (Bar& bar : bars_)
        if (bar.widget) TidyBar(bar);
}

// A bar shows no submenu without entries and no line beside nothing. One without anything to show stays away,
// whether the user wants to see it or not.
void WindowLayouts::TidyBar(Bar& bar) {
    QAction* line = nullptr; // waits for something to stand behind it
    bool hasBefore = false;
    const bool wasEmpty = std::exchange(bar.isEmpty, true);
    for (QAction* action : bar.widget->actions()) {
        const QWidget* widget = bar.widget->widgetForAction(action);
        if (action->isSeparator()) {
            action->setVisible(false);
            line = hasBefore ? action : nullptr;
        } else if (widget && widget->objectName() == QLatin1String(kSpace)) {
            line = nullptr;
            hasBefore = false;
        } else {
            const auto* button = qobject_cast<const QToolButton*>(widget);
            const bool onlyOpens = button && button->popupMode() == QToolButton::InstantPopup;
            if (action->menu() && onlyOpens) action->setVisible(HasEntries(*action->menu()));
            if (!action->isVisible()) continue;
            if (line) line->setVisible(true);
            line = nullptr;
            hasBefore = true;
            bar.isEmpty = false;
        }
    }
    bar.widget->toggleViewAction()->setVisible(!bar.isEmpty);
    if (bar.isEmpty != wasEmpty) bar.widget->setVisible(!bar.isEmpty && !bar.placement.hidden);
}

bool WindowLayouts::eventFilter(QObject*, QEvent* event) {
    switch (event->type()) {
        case QEvent::Move:
        case QEvent::ParentChange:
        case QEvent::ShowToParent:
        case QEvent::HideToParent:
            placesTimer_.start();
            break;
        default:
            break;
    }
    return false;
}

// Where the bars are now. Rows and positions are counted, not measured, so that they hold at any scale; a bar
// that is hidden keeps its own.
void WindowLayouts::RecordPlaces() {
    auto* main = qobject_cast<QMainWindow*>(window_);
    if (!main || !main->isVisible()) return;
    std::erase_if(bars_, [](const Bar& bar) { return !bar.widget; });
    std::vector<BarPlacement> places;
    for (const Bar& bar : bars_) {
        BarPlacement place = bar.placement;
        if (!bar.isEmpty) place.hidden = bar.widget->isHidden();
        place.floating = bar.widget->isFloating();
        if (const std::string dock = DockOf(main->toolBarArea(bar.widget)); !dock.empty()) place.dock = dock;
        if (place.floating) {
            place.left = bar.widget->x();
            place.top = bar.widget->y();
        } else if (!bar.widget->isHidden()) {
            const bool upright = bar.widget->orientation() == Qt::Vertical;
            const auto rowAndPosition = [&](const QWidget* widget) {
                return upright ? std::pair(widget->x(), widget->y()) : std::pair(widget->y(), widget->x());
            };
            const auto own = rowAndPosition(bar.widget);
            std::vector<int> rows;
            place.position = 0;
            for (const Bar& other : bars_) {
                if (other.widget->isHidden() || other.widget->isFloating() ||
                    main->toolBarArea(other.widget) != main->toolBarArea(bar.widget))
                    continue;
                const auto theirs = rowAndPosition(other.widget);
                if (theirs.first < own.first &&
                    std::find(rows.begin(), rows.end(), theirs.first) == rows.end())
                    rows.push_back(theirs.first);
                if (theirs.first == own.first && theirs.second < own.second) ++place.position;
            }
            place.row = static_cast<int>(rows.size());
        }
        places.push_back(place);
    }
    bool changed = false;
    for (std::size_t i = 0; i < bars_.size(); ++i) {
        const bool moved = placesKnown_ && !(bars_[i].placement == places[i]);
        bars_[i].placement = places[i];
        if (!moved) continue;
        bars_[i].entry.placement = places[i].ToText();
        controller_.Manager().Place(id_, bars_[i].entry);
        changed = true;
    }
    placesKnown_ = true;
    if (changed) controller_.ScheduleSave();
}

}
