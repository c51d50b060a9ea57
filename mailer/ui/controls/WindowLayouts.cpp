#include "ui/controls/WindowLayouts.h"

#include <QAbstractScrollArea>
#include <QEvent>
#include <QLabel>
#include <QLayout>
#include <QMainWindow>
#include <QMenuBar>
#include <QToolBar>
#include <QToolButton>
#include <QWidgetAction>
#include <algorithm>
#include <set>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/Skin.h"
#include "ui/controls/Accelerators.h"
#include "ui/controls/CommandAtFocus.h"
#include "ui/controls/MenuNavigator.h"
#include "ui/controls/TextNames.h"
#include "ui/controls/WindowInput.h"

namespace mailer {
namespace {

// A disabled button swallows the request for a context menu. This passes it on to the button's toolbar.
class DisabledButtonFilter final : public QObject {
public:
    explicit DisabledButtonFilter(QToolBar& bar) : QObject(&bar) { bar.installEventFilter(this); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::ChildAdded && watched == parent())
            static_cast<QChildEvent*>(event)->child()->installEventFilter(this);
        if (event->type() != QEvent::ContextMenu || static_cast<QWidget*>(watched)->isEnabled()) return false;
        event->ignore();
        return true;
    }
};

// Shows the captions of a toolbar only while they leave space for the controls at its end, such as the quick
// search, which would otherwise disappear first.
class CaptionsByWidth final : public QObject {
public:
    explicit CaptionsByWidth(QToolBar& bar) : QObject(&bar) { bar.installEventFilter(this); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::Resize) return false;
        auto& bar = *static_cast<QToolBar*>(watched);
        bar.setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        if (bar.orientation() == Qt::Horizontal && bar.sizeHint().width() > bar.width())
            bar.setToolButtonStyle(Qt::ToolButtonIconOnly);
        return false;
    }
};

// Returns whether the menu, at any depth, has something to choose. A submenu's own visibility does not count,
// because it may have been hidden while it was empty.
bool HasEntries(const QMenu& menu) {
    const auto actions = menu.actions();
    return std::any_of(actions.begin(), actions.end(), [](const QAction* action) {
        if (action->isSeparator()) return false;
        return action->menu() ? HasEntries(*action->menu()) : action->isVisible();
    });
}

// Collects the shortcuts that the nodes themselves declare.
void CollectShortcuts(const std::vector<LayoutNode>& nodes,
                      std::set<std::pair<NameId, std::string>>& shortcuts) {
    for (const LayoutNode& node : nodes) {
        for (const std::string& shortcut : node.attributes.shortcuts)
            shortcuts.emplace(node.reference.item, shortcut);
        CollectShortcuts(node.children, shortcuts);
    }
}

// A key for a command that deletes messages works only in the controls that show them. Elsewhere in the
// window, the user would delete mail without looking at it, and the control with the focus would never get
// the key.
constexpr char kMessageList[] = "XMLV";
// The viewer's other parts, such as the attachments and the quick reply, have something else to delete.
constexpr const char* kViewerParts[] = {"VistaBanner", "pnHeader", "pnView"};

constexpr struct DeletingCommand {
    NameId id;
    std::optional<PropertyValue> value = {}; // Only with this value does the command delete.
    bool worksInViewer = true;
} kDeletingCommands[] = {
    {"MessageDelete"_id},
    {"MessageAltDelete"_id},
    {"ThreadAction"_id, 2},
    {"DelMoveNextMsg"_id, {}, false},
};

const DeletingCommand* FindDeletingCommand(const BoundItem& item) {
    const auto* found = std::ranges::find_if(kDeletingCommands, [&](const DeletingCommand& each) {
        return each.id == item.property.item &&
               (!each.value || each.value == item.with || each.value == item.attributes.value);
    });
    return found == std::end(kDeletingCommands) ? nullptr : found;
}

// Many users double-click on every button. The second click would delete the next message, which they have
// not seen, or mark it as junk, or open a second editor.
class DoubleClickFilter final : public QObject {
public:
    explicit DoubleClickFilter(QWidget& button) : QObject(&button) { button.installEventFilter(this); }

    static bool IsFor(const BoundItem& item) {
        constexpr NameId kOthers[] = {"MarkSpam"_id, "CreateMessage"_id, "MessageAction"_id};
        return FindDeletingCommand(item) || std::ranges::count(kOthers, item.property.item) > 0;
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() != QEvent::MouseButtonDblClick) return false;
        ReturnToOpened();
        return true;
    }
};

constexpr char kSpace[] = "space"; // the object name of a toolbar's stretchable gap

// Dynamic properties of actions.
constexpr char kClicked[] = "clicked";         // true if a submenu's button also runs a command
constexpr char kCaption[] = "caption";         // the text before it got an accelerator
constexpr char kAccelerated[] = "accelerated"; // the text afterwards

void AccelerateActions(const QList<QAction*>& actions) {
    QStringList captions, keys;
    QList<QAction*> named;
    for (QAction* action : actions) {
        if (!action->isVisible() || action->isSeparator() || action->text().isEmpty()) continue;
        // The text was replaced since the last time.
        if (action->property(kAccelerated).toString() != action->text())
            action->setProperty(kCaption, action->text());
        const QStringList parts = action->property(kCaption).toString().split(u'\t');
        captions += parts.front();
        keys += parts.size() > 1 ? u'\t' + parts.back() : QString();
        named += action;
    }
    const QStringList accelerated = AssignAccelerators(captions);
    for (int i = 0; i < named.size(); ++i) {
        named[i]->setText(accelerated[i] + keys[i]);
        named[i]->setProperty(kAccelerated, named[i]->text());
    }
}

}

const Command<WindowLayouts> WindowLayouts::kCommands[] = {
    {kMenuNavigatorCommand, &WindowLayouts::ShowNavigator}};

void WindowLayouts::ShowNavigator(TProperty&) { ShowMenuNavigator(controller_, *window_->window()); }

WindowLayouts::WindowLayouts(TGUIController& controller, NameId id, QWidget* window,
                             std::vector<TPropertyCollection*> collections)
    : QObject(window),
      controller_(controller),
      id_(id),
      window_(window),
      collections_(std::move(collections)),
      docks_(*window, [this](const TLayoutCollection::Entry& entry) {
          controller_.Manager().Place(id_, entry);
          controller_.ScheduleSave();
      }) {
    for (TPropertyCollection* collection : collections_) {
        collection->AddClient(this);
        if (collection->FindProperty(kMenuNavigatorCommand))
            navigatorCommands_.push_back(
                std::make_unique<CommandRunner<WindowLayouts>>(*this, *collection, kCommands));
    }
    tidyTimer_.setSingleShot(true);
    connect(&tidyTimer_, &QTimer::timeout, this, &WindowLayouts::Tidy);
}

// Menus and bars are children of the window, which deletes them.
WindowLayouts::~WindowLayouts() {
    controller_.Shortcuts().Remove(this);
    for (PropertyItem* item : items_)
        if (item) item->Detach();
    for (TPropertyCollection* collection : collections_) collection->RemoveClient(this);
    for (TPropertyCollection* collection : shared_) collection->RemoveClient(this);
}

void WindowLayouts::Clear() {
    controller_.Shortcuts().Remove(this);
    for (PropertyItem* item : items_)
        if (item) item->Detach();
    for (const auto& [control, parent] : std::exchange(captured_, {})) {
        if (!control) continue;
        control->setParent(parent ? parent.data() : window_);
        control->hide();
    }
    docks_.Clear();
    items_.clear();
    submenus_.clear();
    popups_.clear();
    userKeys_.clear();
    toolBarsMenu_ = nullptr;
    menuBar_ = nullptr;
    for (QWidget* widget : std::exchange(created_, {})) {
        if (!widget) continue;
        widget->setObjectName(QString());
        widget->hide();
        DeleteAfterMenuCommand(widget);
    }
}

void WindowLayouts::Build() {
    isOutdated_ = false;
    // A captured control loses the focus on its way from the old bar to the new one.
    const QPointer<QWidget> focused = window_->window()->focusWidget();
    Clear();
    const auto collection = controller_.Manager().FindLayoutCollection(id_);
    if (!collection) return;
    toolBarsMenu_ = NewMenu();
    toolBarsMenu_->setObjectName("TOOLBAR_MENU");
    toolBarsMenu_->setTitle(Lng(Text::Toolbars));
    // A dock that the user has emptied must remain a target.
    if (const auto builtIn = controller_.Manager().FindLayoutCollection(id_, false))
        for (const TLayoutCollection::Entry& entry : builtIn->entries)
            if (entry.type == LayoutType::ToolBar) docks_.AddDock(BarPlacement::Parse(entry.placement).dock);
    BuildUserShortcuts(*collection);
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
                if (QWidget* scope = placement.dock.empty() ? window_ : FindControl(*window_, placement.dock))
                    BuildShortcuts(layout->nodes, scope);
                break;
            default:
                break;
        }
    }
    docks_.Arrange();
    Tidy();
    if (focused && focused->isVisible() && focused != window_->window()->focusWidget()) focused->setFocus();
    toolBarsMenu_->addSeparator();
    QAction* customise =
        toolBarsMenu_->addAction(Glyph("configure_toolbars"), Lng(NamedText::MCustomiseToolbar), this,
                                 [this] { controller_.Customize(window_, contextLayout_); });
    customise->setObjectName("Customise");
    customise->setEnabled(controller_.IsCustomizeEnabled());
    // The menu hides before it runs the chosen entry.
    connect(toolBarsMenu_, &QMenu::aboutToHide, this,
            [this] { QTimer::singleShot(0, this, [this] { contextLayout_ = 0; }); });
}

QMenuBar* WindowLayouts::MenuBar() const { return menuBar_; }

QString WindowLayouts::NameOf(NameId id) const {
    return QString::fromStdString(controller_.Manager().Names().NameOf(id));
}

TProperty* WindowLayouts::FindProperty(const ItemReference& reference) {
    for (TPropertyCollection* collection : collections_)
        if (collection->Id() == reference.collection) return collection->FindProperty(reference.item);
    TPropertyCollection* shared = controller_.Manager().FindSharedInstance(reference.collection);
    if (!shared) return nullptr;
    if (std::ranges::count(shared_, shared) == 0) {
        shared->AddClient(this);
        shared_.push_back(shared);
    }
    return shared->FindProperty(reference.item);
}

QMenu* WindowLayouts::NewMenu() {
    auto* menu = MakeItemMenu(window_);
    created_.push_back(menu);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] { BeforeShow(menu); });
    return menu;
}

void WindowLayouts::BeforeShow(QMenu* menu) {
    // The palette of a colour and the groups of a list belong to their items, which hide them.
    const auto isOwn = [&](const QMenu* submenu) {
        return std::any_of(created_.begin(), created_.end(),
                           [&](const QPointer<QWidget>& each) { return each == submenu; });
    };
    for (QAction* action : menu->actions())
        if (QMenu* submenu = action->menu(); submenu && submenu != toolBarsMenu_ && isOwn(submenu)) {
            const auto follows = std::find_if(submenus_.begin(), submenus_.end(),
                                              [&](const auto& entry) { return entry.first == submenu; });
            const bool allowed = follows == submenus_.end() || follows->second->IsVisible();
            action->setVisible(allowed && HasEntries(*submenu));
        }
    AccelerateActions(menu->actions());
}

void WindowLayouts::OfferToolBarsMenu(QWidget* bar, NameId layout) {
    bar->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(bar, &QWidget::customContextMenuRequested, toolBarsMenu_,
            [this, bar, layout](const QPoint& point) {
                contextLayout_ = layout;
                if (toolBarsMenu_) toolBarsMenu_->popup(bar->mapToGlobal(point));
            });
}

void WindowLayouts::BuildMenuBar(const TPropertyLayout& layout, const BarPlacement& placement) {
    auto* bar = new QMenuBar(window_);
    const QWidget* dock = FindControl(*window_, placement.dock);
    if (auto* main = qobject_cast<QMainWindow*>(window_))
        main->setMenuBar(bar);
    else if (QLayout* host = dock && dock->layout() ? dock->layout() : window_->layout())
        host->setMenuBar(bar);
    bar->setObjectName(NameOf(layout.id));
    OfferToolBarsMenu(bar, layout.id);
    created_.push_back(bar);
    AddNodes(bar, BarKind::Menu, layout.nodes);
    BuildShortcuts(layout.nodes, window_);
    menuBar_ = bar;
}

void WindowLayouts::BuildToolBar(const TPropertyLayout& layout, TLayoutCollection::Entry entry) {
    const UserChanges& options = controller_.Manager().User();
    BarPlacement placement = BarPlacement::Parse(entry.placement);
    // Without a menu bar only toolbars offer the list of toolbars, so the first one always stays.
    const bool stays = !menuBar_ && std::ranges::none_of(created_, [](const QPointer<QWidget>& widget) {
        return qobject_cast<QToolBar*>(widget);
    });
    if (stays && std::exchange(placement.hidden, false)) entry.placement = placement.ToText();
    auto* bar = new QToolBar(QString::fromStdString(layout.caption.Get()), window_);
    bar->setObjectName(NameOf(layout.id));
    const bool isSmall = placement.smallGlyphs || options.simpleToolbarIcons;
    bar->setIconSize(GetSkinParser()
                         .DeclaredSize(isSmall ? "MenuIcons" : "ToolbarIcons")
                         .value_or(isSmall ? QSize(16, 16) : QSize(22, 22)));
    bar->setToolButtonStyle(options.toolbarCaptions ? Qt::ToolButtonTextUnderIcon
                                                    : Qt::ToolButtonTextBesideIcon);
    OfferToolBarsMenu(bar, layout.id);
    new DisabledButtonFilter(*bar);
    created_.push_back(bar);
    docks_.Add(bar, entry);
    AddNodes(bar, BarKind::ToolBar, layout.nodes);
    if (!options.toolbarCaptions && bar->findChild<QWidget*>(QLatin1String(kSpace)))
        new CaptionsByWidth(*bar);
    if (options.toolbarCaptions)
        for (QAction* action : bar->actions()) action->setPriority(QAction::NormalPriority);
    BuildShortcuts(layout.nodes, window_);
    if (!stays) toolBarsMenu_->addAction(bar->toggleViewAction());
}

void WindowLayouts::BuildPopupMenu(const TPropertyLayout& layout, const std::string& controlName) {
    Popup& popup = popups_[layout.id];
    if (!popup.menu) {
        popup.menu = NewMenu();
        popup.menu->setObjectName(NameOf(layout.id) + "Popup");
        popup.menu->setTitle(QString::fromStdString(layout.caption.Get()));
        AddNodes(popup.menu, BarKind::Menu, layout.nodes);
    }
    QWidget* control = FindControl(*window_, controlName);
    if (!control) return;
    if (!popup.control) popup.control = control;
    BuildShortcuts(layout.nodes, control);
    control->setContextMenuPolicy(Qt::CustomContextMenu);
    const auto* area = qobject_cast<QAbstractScrollArea*>(control);
    connect(control, &QWidget::customContextMenuRequested, popup.menu,
            [menu = popup.menu, origin = area ? area->viewport() : control](const QPoint& point) {
                menu->popup(origin->mapToGlobal(point));
            });
}

QMenu* WindowLayouts::PopupMenu(NameId layout) const {
    const auto found = popups_.find(layout);
    return found == popups_.end() ? nullptr : found->second.menu;
}

// The first command with a key gets it. The user's assignments therefore come before the built-in ones.
void WindowLayouts::BuildUserShortcuts(const TLayoutCollection& collection) {
    const TPropertyManager& manager = controller_.Manager();
    for (const TLayoutCollection::Entry& entry : collection.entries) {
        const auto layout = manager.GetLayout(entry.layout);
        const std::string control = BarPlacement::Parse(entry.placement).dock;
        const bool isBar = entry.type == LayoutType::MenuBar || entry.type == LayoutType::ToolBar;
        const bool isPopup = entry.type == LayoutType::PopupMenu;
        QWidget* scope = isBar || (control.empty() && !isPopup) ? window_ : FindControl(*window_, control);
        if (!layout || !scope) continue;
        const bool isOwn = layout->context == TPropertyManager::kUserContext;
        if (!isOwn && !manager.User().edits.contains(entry.layout)) continue;
        std::set<std::pair<NameId, std::string>> builtIn;
        if (!isOwn) CollectShortcuts(manager.GetLayout(entry.layout, false)->nodes, builtIn);
        BuildShortcuts(layout->nodes, scope, &builtIn);
    }
}

bool WindowLayouts::IsTakenByUser(const QWidget& control, const QKeySequence& key) const {
    return std::ranges::any_of(userKeys_, [&](const auto& taken) {
        return taken.second == key && (taken.first == window_ || taken.first == &control);
    });
}

void WindowLayouts::BuildShortcuts(const std::vector<LayoutNode>& nodes, QWidget* scope,
                                   const std::set<std::pair<NameId, std::string>>* except) {
    for (const LayoutNode& node : nodes) {
        BuildShortcuts(node.children, scope, except);
        auto item = controller_.Manager().Bind(node);
        TProperty* property = item ? FindProperty(item->property) : nullptr;
        if (!property) continue;
        const auto add = [&](const std::string& shortcut) {
            if (except && except->contains({node.reference.item, shortcut})) return;
            const QKeySequence key = KeyOf(shortcut);
            const auto run = [this, item = *item] {
                TProperty* wanted = FindProperty(item.property);
                if (!wanted) return false;
                wanted = CommandAtFocus(controller_, *wanted);
                if (!wanted) return true;
                if (!wanted->IsEnabled() || !wanted->IsVisible()) return false;
                Activate(*wanted, item);
                return true;
            };
            const DeletingCommand* deleting = FindDeletingCommand(*item);
            if (!deleting) {
                if (except) userKeys_.emplace_back(scope, key);
                return controller_.Shortcuts().Add(scope, key, this, run);
            }
            const auto addTo = [&](const char* name) {
                QWidget* control = FindControl(*window_, name);
                if (!control) return;
                control->setProperty(kDeletesMessages, true);
                controller_.Shortcuts().Add(control, key, this, [this, control, key, run] {
                    return !IsTakenByUser(*control, key) &&
                           (AreDeletingKeysHeld() || IsKeyForClosedWindow() || IsKeyRepeated() || run());
                });
            };
            addTo(kMessageList);
            if (deleting->worksInViewer) std::ranges::for_each(kViewerParts, addTo);
        };
        for (const std::string& shortcut : except ? node.attributes.shortcuts : item->attributes.shortcuts)
            add(shortcut);
        // The values of a selection can have shortcuts too. The menu shows only the last one of each.
        if (except || item->attributes.value || item->with) continue;
        for (const SelectionList::Entry& entry :
             property->Collection().Definition().ListOf(property->Definition()).entries) {
            item->attributes.value = entry.value;
            if (!entry.query && !entry.attributes.shortcuts.empty()) add(entry.attributes.shortcuts.back());
        }
    }
}

void WindowLayouts::AddNodes(QWidget* bar, BarKind kind, const std::vector<LayoutNode>& nodes) {
    const TPropertyManager& manager = controller_.Manager();
    for (const LayoutNode& node : nodes) {
        const qsizetype before = bar->actions().size();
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
            if (!item) {
                AddMissing(*bar, node);
            } else if (!item->control.empty()) {
                AddControl(bar, *item);
            } else if (node.kind != LayoutNode::Kind::Item) {
                AddSubmenu(bar, kind, node, *item);
            } else if (TProperty* property = FindProperty(item->property)) {
                PropertyItem* shown = PropertyItem::Add(bar, kind, *property, *item);
                if (!shown) continue;
                shown->setObjectName(NameOf(node.reference.item));
                items_.push_back(shown);
                shown->ShowValue();
                shown->ShowState();
            }
            // Nothing has been added if the command belongs to another window.
            const bool isAdded = bar->actions().size() > before;
            if (kind == BarKind::ToolBar && isAdded && item && DoubleClickFilter::IsFor(*item))
                new DoubleClickFilter(*static_cast<QToolBar*>(bar)->widgetForAction(bar->actions().back()));
        }
    }
}

// Shows the user that a customised bar contains a command that no longer exists.
void WindowLayouts::AddMissing(QWidget& bar, const LayoutNode& node) {
    auto* action = new QAction(LiteralCaption("** " + NameOf(node.reference.item) + " **"), &bar);
    action->setEnabled(false);
    bar.addAction(action);
}

void WindowLayouts::AddSubmenu(QWidget* bar, BarKind kind, const LayoutNode& node, const BoundItem& item) {
    const TIdentCache& names = controller_.Manager().Names();
    QMenu* menu = NewMenu();
    menu->setObjectName(NameOf(node.reference.item));
    TProperty* property = FindProperty(item.property);
    const bool clicks = property && node.kind == LayoutNode::Kind::Combo;
    // A menu entry cannot both run and open, so the command becomes the submenu's first entry.
    if (clicks && kind == BarKind::Menu) {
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

// The bar owns only a holder, so that Clear() can give the control back before the bar is deleted.
void WindowLayouts::AddControl(QWidget* bar, const BoundItem& item) {
    QWidget* control = FindControl(*window_, item.control);
    if (!control) control = FindControl(*window_->window(), item.control);
    if (!control || control->isAncestorOf(bar)) return;
    if (std::ranges::none_of(captured_,
                             [&](const CapturedControl& known) { return known.control == control; }))
        captured_.push_back({control, control->parentWidget()});
    auto* holder = new QWidget;
    holder->setSizePolicy(control->sizePolicy());
    auto* line = new QHBoxLayout(holder);
    line->setContentsMargins(2, 0, 2, 0);
    if (const std::string caption = item.attributes.tag.Caption(); !caption.empty()) {
        QLabel* label = MakeLiteralLabel(QString::fromStdString(caption));
        label->setBuddy(control);
        // Spare width must not come between the label and its control.
        label->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
        line->addWidget(label);
    }
    line->addWidget(control);
    control->show();
    auto* action = new QWidgetAction(bar);
    action->setDefaultWidget(holder);
    action->setVisible(!item.attributes.hidden);
    bar->addAction(action);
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
        if (change == StateChange::Refresh) item->ShowValue();
        item->ShowState();
    }
}

void WindowLayouts::CollectionDestroyed(TPropertyCollection& collection) {
    std::erase(collections_, &collection);
    std::erase(shared_, &collection);
    std::erase_if(submenus_, [&](const auto& entry) { return &entry.second->Collection() == &collection; });
    std::erase_if(items_, [&](PropertyItem* item) {
        if (!item) return true;
        if (&item->Property()->Collection() != &collection) return false;
        item->Detach();
        return true;
    });
}

void WindowLayouts::Tidy() {
    if (menuBar_) {
        for (QAction* action : menuBar_->actions())
            if (action->menu()) action->setVisible(HasEntries(*action->menu()));
        AccelerateActions(menuBar_->actions());
    }
    for (QWidget* widget : created_)
        if (auto* bar = qobject_cast<QToolBar*>(widget)) TidyBar(*bar);
}

// Hides empty submenus, separators that separate nothing, and the bar itself if nothing is left.
void WindowLayouts::TidyBar(QToolBar& bar) {
    QAction* line = nullptr; // a separator that is shown once a visible item follows
    bool hasBefore = false, isEmpty = true;
    for (QAction* action : bar.actions()) {
        const QWidget* widget = bar.widgetForAction(action);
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
            isEmpty = false;
        }
    }
    bar.toggleViewAction()->setVisible(!isEmpty);
    docks_.SetEmpty(&bar, isEmpty);
}

}
