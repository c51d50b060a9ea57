#include "ui/controls/CustomizeWindow.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QHeaderView>
#include <QInputDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QSignalBlocker>
#include <QTabWidget>
#include <QToolButton>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/controls/CommandTree.h"
#include "ui/controls/ImageChooser.h"
#include "ui/controls/ShortcutEditor.h"
#include "ui/controls/TextNames.h"
#include "ui/controls/WindowLayouts.h"
#include "ui/definitions/Placement.h"
#include "ui/dialogs/FormPlacement.h"

namespace mailer {
namespace {

constexpr int kBar = Qt::UserRole; // number in bars_

const char* GlyphOf(NameId layoutType) {
    switch (layoutType) {
        case LayoutType::MenuBar:
            return "application_menu";
        case LayoutType::ToolBar:
            return "configure_toolbars";
        case LayoutType::PopupMenu:
            return "view_list_text";
        default:
            return "configure_shortcuts";
    }
}

QString Plain(const std::string& caption) { return QString::fromStdString(caption).remove(u'&'); }

QTreeWidget* MakeTree(const char* name, const QStringList& columns) {
    auto* tree = new QTreeWidget;
    tree->setObjectName(QString::fromLatin1(name));
    tree->setHeaderLabels(columns);
    tree->setUniformRowHeights(true);
    return tree;
}

// The identifier of a toolbar that the user named: letters and digits stay, the rest becomes its number.
std::string NameFor(std::string_view collection, const QString& caption) {
    std::string name(collection);
    name += '_';
    for (const QChar c : caption) {
        const bool keeps = c.unicode() < 128 && (c.isLetterOrNumber() || c == u'_');
        name += keeps ? std::string(1, static_cast<char>(c.unicode())) : std::to_string(c.unicode());
    }
    return name;
}

}

CustomizeWindow::CustomizeWindow(TGUIController& controller, QWidget* window, NameId layout)
    : QDialog(window), controller_(controller), manager_(controller.Manager()), target_(window) {
    setObjectName(QStringLiteral("frmCustomizer2"));
    setWindowTitle(Lng(Text::CustomiseUI));
    auto* tabs = new QTabWidget;
    tabs->addTab(MakeArrangePage(), Lng(NamedText::CstArrange));
    tabs->addTab(MakeOptionsPage(), Lng(NamedText::CstOptions));
    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    auto* all = new QVBoxLayout(this);
    all->addWidget(tabs);
    all->addWidget(buttons);
    resize(960, 620);
    LoadFormSizes(*this, "\\Customizer2");

    FillBars(layout);
}

QWidget* CustomizeWindow::MakeArrangePage() {
    barTree_ = MakeTree("xtvContainer", {Lng(NamedText::CstArrange)});
    commands_ = new CommandTree(manager_, Collections());
    layoutTree_ = MakeTree("xtvLayout", {Lng(NamedText::CstLayout), Lng(NamedText::CstShortcuts)});
    layoutTree_->header()->setSectionResizeMode(0, QHeaderView::Stretch);
    layoutTree_->header()->setStretchLastSection(false);
    layoutTree_->installEventFilter(this);
    imageSize_ = new QComboBox;
    imageSize_->setObjectName(QStringLiteral("cbToolbarImageSize"));
    imageSize_->addItems({Lng(NamedText::CstToolbarIcons), Lng(NamedText::CstMenuIcons)});

    const auto button = [&](TextId text, auto action) {
        auto* made = new QPushButton(Lng(text));
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, action);
        return made;
    };
    deleteBar_ = button(NamedText::CstDeleteToolbar, [this] { DeleteToolBar(); });
    restore_ = button(NamedText::CstRestore, [this] { Restore(); });
    rename_ = button(NamedText::CstRename, [this] { Rename(); });
    image_ = button(NamedText::CstImage, [this] { ChooseImage(); });
    shortcuts_ = button(NamedText::CstEditShortcuts, [this] { EditShortcuts(); });
    hidden_ = new QCheckBox(Lng(NamedText::CstHidden));
    hidden_->setObjectName(QStringLiteral("cbHidden"));

    auto* bars = new QVBoxLayout;
    bars->addWidget(barTree_);
    bars->addWidget(imageSize_);
    bars->addWidget(button(NamedText::CstNewToolbar, [this] { NewToolBar(); }));
    bars->addWidget(deleteBar_);
    bars->addWidget(restore_);
    auto* itemButtons = new QHBoxLayout;
    for (QWidget* widget : {static_cast<QWidget*>(rename_), static_cast<QWidget*>(image_),
                            static_cast<QWidget*>(shortcuts_), static_cast<QWidget*>(hidden_)})
        itemButtons->addWidget(widget);
    auto* layout = new QVBoxLayout;
    layout->addWidget(layoutTree_);
    layout->addLayout(itemButtons);

    auto* page = new QWidget;
    auto* columns = new QHBoxLayout(page);
    columns->addLayout(bars, 3);
    columns->addWidget(commands_, 4);
    columns->addWidget(MakeButtons());
    columns->addLayout(layout, 5);

    connect(barTree_, &QTreeWidget::currentItemChanged, this, [this] { FillLayout({}); });
    connect(layoutTree_, &QTreeWidget::currentItemChanged, this, [this] { UpdateButtons(); });
    connect(commands_, &CommandTree::Changed, this, [this] { UpdateButtons(); });
    connect(commands_, &CommandTree::Chosen, insert_, [this] { insert_->click(); });
    connect(layoutTree_, &QTreeWidget::itemDoubleClicked, this, [this] { EditShortcuts(); });
    connect(imageSize_, &QComboBox::activated, this, [this](int index) { SetSmallGlyphs(index == 1); });
    connect(hidden_, &QCheckBox::clicked, this,
            [this](bool hidden) { Change([hidden](ItemAttributes& item) { item.hidden = hidden; }); });
    return page;
}

QWidget* CustomizeWindow::MakeButtons() {
    auto* column = new QWidget;
    auto* layout = new QVBoxLayout(column);
    layout->addStretch();
    const auto add = [&](const char* name, const char* glyph, TextId tip, auto action) {
        auto* button = new QToolButton;
        button->setObjectName(QString::fromLatin1(name));
        button->setIcon(Glyph(glyph));
        button->setIconSize({22, 22});
        button->setToolTip(Lng(tip));
        button->setAccessibleName(Lng(tip));
        connect(button, &QToolButton::clicked, this, action);
        layout->addWidget(button);
        return button;
    };
    insert_ = add("bInsertItem", "bRight", NamedText::CstInsert, [this] {
        const auto command = commands_->Current();
        if (!command) return;
        LayoutNode node;
        node.reference = *command;
        Insert(std::move(node));
    });
    remove_ = add("bRemoveItem", "bLeft", NamedText::CstRemove, [this] {
        LayoutEditor* editor = CurrentEditor();
        const NodePath place = CurrentPlace();
        if (!editor || place.empty()) return;
        editor->Delete(place);
        FillLayout(place);
    });
    separator_ = add("bInsertSepItem", "iAddHrLine", NamedText::CstSeparator, [this] {
        LayoutNode node;
        node.kind = LayoutNode::Kind::Separator;
        Insert(std::move(node));
    });
    submenu_ = add("btInsertContainer", "bNewCustFolder", NamedText::CstSubmenu, [this] { InsertSubmenu(); });
    const auto move = [this](int distance) {
        if (LayoutEditor* editor = CurrentEditor(); editor && !CurrentPlace().empty())
            FillLayout(editor->Move(CurrentPlace(), distance));
    };
    up_ = add("btMoveUp", "bUp", NamedText::CstMoveUp, [move] { move(-1); });
    down_ = add("btMoveDown", "bDown", NamedText::CstMoveDown, [move] { move(1); });
    layout->addStretch();
    return column;
}

QWidget* CustomizeWindow::MakeOptionsPage() {
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    const auto add = [&](const char* name, TextId text, bool checked) {
        auto* box = new QCheckBox(Lng(text));
        box->setObjectName(QString::fromLatin1(name));
        box->setChecked(checked);
        layout->addWidget(box);
        return box;
    };
    const UserChanges& user = manager_.User();
    captions_ = add("cbShowButtonCaptions", NamedText::CstShowCaptions, user.toolbarCaptions);
    menuIcons_ = add("cbForceToolbarMenuIcons", NamedText::CstMenuIconsEverywhere, user.simpleToolbarIcons);
    simpleShortcuts_ =
        add("cbSimpleShortcutAssign", NamedText::CstSimpleShortcuts, user.simpleShortcutAssign);
    layout->addStretch();
    return page;
}

void CustomizeWindow::FillBars(NameId focused) {
    {
        const QSignalBlocker quiet(barTree_);
        barTree_->clear();
        bars_.clear();
        for (const auto& layouts : controller_.Windows()) {
            if (!layouts || (layouts->Window() != target_ && !target_->isAncestorOf(layouts->Window())))
                continue;
            const auto collection = manager_.FindLayoutCollection(layouts->Id());
            if (!collection) continue;
            const std::string caption = collection->caption.Get();
            auto* root = new QTreeWidgetItem(
                barTree_, {Plain(caption.empty() ? manager_.Names().NameOf(layouts->Id()) : caption)});
            root->setData(0, kBar, -1);
            for (const TLayoutCollection::Entry& entry : collection->entries) {
                const auto layout = manager_.GetLayout(entry.layout);
                if (!layout) continue;
                const std::string name = layout->caption.Get();
                auto* item = new QTreeWidgetItem(
                    root, {Plain(name.empty() ? manager_.Names().NameOf(entry.layout) : name)});
                item->setIcon(0, Glyph(GlyphOf(entry.type)));
                item->setData(0, kBar, static_cast<int>(bars_.size()));
                bars_.push_back({layouts->Id(), entry});
                if (!barTree_->currentItem() || entry.layout == focused) barTree_->setCurrentItem(item);
            }
        }
        barTree_->expandAll();
    }
    FillLayout({});
}

std::vector<const CollectionDefinition*> CustomizeWindow::Collections() const {
    std::vector<const CollectionDefinition*> collections;
    for (const auto& layouts : controller_.Windows())
        if (layouts && (layouts->Window() == target_ || target_->isAncestorOf(layouts->Window())))
            for (const TPropertyCollection* collection : layouts->Collections())
                if (std::find(collections.begin(), collections.end(), &collection->Definition()) ==
                    collections.end())
                    collections.push_back(&collection->Definition());
    return collections;
}

CustomizeWindow::Bar* CustomizeWindow::CurrentBar() {
    const QTreeWidgetItem* item = barTree_->currentItem();
    const int index = item ? item->data(0, kBar).toInt() : -1;
    return index < 0 ? nullptr : &bars_[static_cast<std::size_t>(index)];
}

LayoutEditor* CustomizeWindow::CurrentEditor() {
    const Bar* bar = CurrentBar();
    if (!bar) return nullptr;
    return &editors_.try_emplace(bar->entry.layout, manager_, bar->entry.layout).first->second;
}

NodePath CustomizeWindow::CurrentPlace() const {
    NodePath place;
    for (QTreeWidgetItem* item = layoutTree_->currentItem(); item; item = item->parent()) {
        const int index =
            item->parent() ? item->parent()->indexOfChild(item) : layoutTree_->indexOfTopLevelItem(item);
        place.insert(place.begin(), static_cast<std::size_t>(index));
    }
    return place;
}

LayoutNode* CustomizeWindow::CurrentNode() {
    LayoutEditor* editor = CurrentEditor();
    const NodePath place = CurrentPlace();
    return editor && !place.empty() ? &editor->Layout().At(place) : nullptr;
}

void CustomizeWindow::AddNodes(QTreeWidgetItem* parent, const std::vector<LayoutNode>& nodes) {
    for (const LayoutNode& node : nodes) {
        auto* item = new QTreeWidgetItem(parent);
        if (node.IsMark() || node.kind == LayoutNode::Kind::System) {
            const auto text =
                node.kind == LayoutNode::Kind::Tab ? NamedText::CstSpace : NamedText::CstSeparatorItem;
            item->setText(0, node.IsMark() ? QStringLiteral("\u2014\u2014 %1 \u2014\u2014").arg(Lng(text))
                                           : u'[' + Lng(Text::Toolbars) + u']');
            continue;
        }
        const auto bound = manager_.Bind(node);
        const std::string caption = bound ? bound->attributes.tag.Caption() : std::string();
        item->setText(0, Plain(caption.empty() ? manager_.Names().NameOf(node.reference.item) : caption));
        if (bound) {
            item->setIcon(0, Glyph(bound->attributes.tag.image, manager_.Names()));
            QStringList keys;
            for (const std::string& shortcut : bound->attributes.shortcuts)
                keys += KeyOf(shortcut).toString(QKeySequence::NativeText);
            item->setText(1, keys.join(QStringLiteral(", ")));
            if (bound->attributes.hidden) item->setForeground(0, palette().placeholderText());
        }
        AddNodes(item, node.children);
    }
}

void CustomizeWindow::FillLayout(const NodePath& focused) {
    {
        const QSignalBlocker quiet(layoutTree_);
        layoutTree_->clear();
        if (LayoutEditor* editor = CurrentEditor())
            AddNodes(layoutTree_->invisibleRootItem(), editor->Layout().nodes);
        QTreeWidgetItem* item = nullptr;
        for (const std::size_t index : focused) {
            QTreeWidgetItem* parent = item ? item : layoutTree_->invisibleRootItem();
            if (!parent->childCount()) break;
            item = parent->child(std::min(static_cast<int>(index), parent->childCount() - 1));
        }
        if (item) layoutTree_->setCurrentItem(item);
    }
    UpdateButtons();
}

void CustomizeWindow::UpdateButtons() {
    const Bar* bar = CurrentBar();
    LayoutEditor* editor = CurrentEditor();
    const LayoutNode* node = CurrentNode();
    const NodePath place = CurrentPlace();
    insert_->setEnabled(editor && commands_->Current());
    separator_->setEnabled(editor);
    submenu_->setEnabled(editor);
    remove_->setEnabled(node);
    up_->setEnabled(node && place.back() > 0);
    down_->setEnabled(node && place.back() + 1 < editor->Layout().SiblingsOf(place).size());
    const bool isItem = node && !node->IsMark() && node->kind != LayoutNode::Kind::System;
    for (QWidget* widget :
         {static_cast<QWidget*>(rename_), static_cast<QWidget*>(image_), static_cast<QWidget*>(shortcuts_)})
        widget->setEnabled(isItem);
    hidden_->setEnabled(isItem && node->kind == LayoutNode::Kind::Item);
    hidden_->setChecked(isItem && node->attributes.hidden);
    deleteBar_->setEnabled(editor && editor->IsOwn());
    restore_->setEnabled(editor && !editor->IsOwn());
    const bool isToolBar = bar && bar->entry.type == LayoutType::ToolBar;
    imageSize_->setEnabled(isToolBar);
    imageSize_->setCurrentIndex(isToolBar && !BarPlacement::Parse(bar->entry.placement).smallGlyphs ? 0 : 1);
}

void CustomizeWindow::Insert(LayoutNode node) {
    LayoutEditor* editor = CurrentEditor();
    if (!editor) return;
    const LayoutNode* current = CurrentNode();
    const bool into = current && (current->kind == LayoutNode::Kind::Container) && current->children.empty();
    const NodePath place = into ? editor->InsertInto(CurrentPlace(), std::move(node))
                                : editor->InsertAfter(CurrentPlace(), std::move(node));
    FillLayout(place);
}

void CustomizeWindow::InsertSubmenu() {
    const QString caption =
        QInputDialog::getText(this, Lng(Text::CustomiseUI), Lng(Text::EnterContainerCaption)).trimmed();
    if (caption.isEmpty()) return;
    LayoutNode node;
    node.kind = LayoutNode::Kind::Container;
    node.reference.item = manager_.Names().NewUserName();
    node.attributes.tag.caption = {GuiText::Kind::Literal, caption.toStdString()};
    Insert(std::move(node));
}

void CustomizeWindow::Change(const std::function<void(ItemAttributes&)>& change) {
    const LayoutNode* node = CurrentNode();
    if (!node) return;
    const NodePath place = CurrentPlace();
    ItemAttributes attributes = node->attributes;
    change(attributes);
    CurrentEditor()->SetAttributes(place, attributes);
    FillLayout(place);
}

void CustomizeWindow::Rename() {
    const LayoutNode* node = CurrentNode();
    const auto bound = node ? manager_.Bind(*node) : std::nullopt;
    if (!bound) return;
    bool accepted = false;
    const QString caption =
        QInputDialog::getText(this, Lng(Text::CustomiseUI), Lng(NamedText::CstCaption), QLineEdit::Normal,
                              QString::fromStdString(bound->attributes.tag.MenuCaption()), &accepted);
    if (!accepted || caption.trimmed().isEmpty()) return;
    Change([&](ItemAttributes& item) {
        item.tag.caption = {GuiText::Kind::Literal, caption.toStdString()};
        item.tag.menuCaption = item.tag.caption;
    });
}

void CustomizeWindow::ChooseImage() {
    const LayoutNode* node = CurrentNode();
    if (!node) return;
    const auto image = SelectImage(this, node->attributes.tag.image, manager_.Names());
    if (image) Change([&](ItemAttributes& item) { item.tag.image = *image; });
}

void CustomizeWindow::EditShortcuts(const QKeySequence& proposed) {
    const LayoutNode* node = CurrentNode();
    const auto bound = node && !node->IsMark() ? manager_.Bind(*node) : std::nullopt;
    if (!bound) return;
    ShortcutEditor editor(this, bound->attributes.shortcuts, proposed,
                          [&](const QKeySequence& key) { return OwnerOf(key, bound->property); });
    if (editor.exec() != QDialog::Accepted) return;
    Change([&](ItemAttributes& item) {
        item.shortcuts = editor.Shortcuts();
        item.noShortcut = item.shortcuts.empty();
    });
}

// Looks at everything the window shows, changes that are not applied yet among it.
QString CustomizeWindow::OwnerOf(const QKeySequence& key, const ItemReference& except) {
    QString owner;
    const std::function<void(const std::vector<LayoutNode>&)> search = [&](const auto& nodes) {
        for (const LayoutNode& node : nodes) {
            search(node.children);
            const auto item = node.IsMark() ? std::nullopt : manager_.Bind(node);
            if (!item || item->property == except) continue;
            for (const std::string& shortcut : item->attributes.shortcuts)
                if (KeyOf(shortcut) == key) owner = Plain(item->attributes.tag.Caption());
        }
    };
    for (const Bar& bar : bars_) {
        const auto edited = editors_.find(bar.entry.layout);
        if (edited != editors_.end())
            search(edited->second.Layout().nodes);
        else if (const auto layout = manager_.GetLayout(bar.entry.layout))
            search(layout->nodes);
    }
    return owner;
}

void CustomizeWindow::NewToolBar() {
    if (bars_.empty()) return;
    bool accepted = false;
    const QString caption = QInputDialog::getText(this, Lng(Text::CustomiseUI), Lng(Text::ToolbarName),
                                                  QLineEdit::Normal, Lng(Text::NewToolbar), &accepted)
                                .trimmed();
    if (!accepted || caption.isEmpty()) return;
    const NameId collection = bars_.front().layoutCollection;
    const std::string wanted = NameFor(manager_.Names().NameOf(collection), caption);
    std::string name = wanted;
    for (int i = 1; editors_.contains(KeywordHash(name)) || manager_.GetLayout(KeywordHash(name)); ++i)
        name = wanted + std::to_string(i);
    const NameId id = manager_.Names().RegisterName(name);
    editors_.try_emplace(id, id, GuiText{GuiText::Kind::Literal, caption.toStdString()});
    auto* item = new QTreeWidgetItem(barTree_->topLevelItem(0), {caption});
    item->setData(0, kBar, static_cast<int>(bars_.size()));
    BarPlacement placement;
    placement.dock = "TopDock";
    placement.row = 100; // below the others
    bars_.push_back({collection, {LayoutType::ToolBar, id, placement.ToText()}});
    barTree_->setCurrentItem(item);
}

void CustomizeWindow::DeleteToolBar() {
    const Bar* bar = CurrentBar();
    if (!bar || QMessageBox::question(this, windowTitle(), Lng(NamedText::QDeleteLayout)) != QMessageBox::Yes)
        return;
    editors_.erase(bar->entry.layout);
    deleted_.push_back(*bar);
    delete barTree_->currentItem();
}

void CustomizeWindow::Restore() {
    LayoutEditor* editor = CurrentEditor();
    if (!editor ||
        QMessageBox::question(this, windowTitle(), Lng(NamedText::QResetLayout)) != QMessageBox::Yes)
        return;
    editor->Reset();
    FillLayout({});
}

void CustomizeWindow::SetSmallGlyphs(bool small) {
    Bar* bar = CurrentBar();
    if (!bar) return;
    BarPlacement placement = BarPlacement::Parse(bar->entry.placement);
    placement.smallGlyphs = small;
    bar->entry.placement = placement.ToText();
}

bool CustomizeWindow::HasChanges() const {
    const UserChanges& user = manager_.User();
    if (!deleted_.empty() || captions_->isChecked() != user.toolbarCaptions ||
        menuIcons_->isChecked() != user.simpleToolbarIcons ||
        simpleShortcuts_->isChecked() != user.simpleShortcutAssign)
        return true;
    return std::any_of(editors_.begin(), editors_.end(),
                       [](const auto& entry) { return entry.second.IsChanged(); });
}

void CustomizeWindow::done(int result) {
    SaveFormSizes(*this, "\\Customizer2");
    QDialog::done(result);
}

void CustomizeWindow::accept() {
    UserChanges& user = manager_.User();
    for (const Bar& bar : deleted_) {
        user.layouts.erase(bar.entry.layout);
        if (const auto placements = user.placements.find(bar.layoutCollection);
            placements != user.placements.end())
            std::erase_if(placements->second.entries,
                          [&](const auto& entry) { return entry.layout == bar.entry.layout; });
    }
    for (const auto& [id, editor] : editors_)
        if (editor.IsChanged()) editor.StoreIn(manager_);
    for (const Bar& bar : bars_) {
        const auto stored = manager_.FindLayoutCollection(bar.layoutCollection);
        const auto* before = stored ? stored->Find(bar.entry.type, bar.entry.layout) : nullptr;
        const bool isDeleted = std::any_of(deleted_.begin(), deleted_.end(), [&](const Bar& other) {
            return other.entry.layout == bar.entry.layout;
        });
        if (bar.entry.type == LayoutType::ToolBar && !isDeleted &&
            (!before || before->placement != bar.entry.placement))
            manager_.Place(bar.layoutCollection, bar.entry);
    }
    user.toolbarCaptions = captions_->isChecked();
    user.simpleToolbarIcons = menuIcons_->isChecked();
    user.simpleShortcutAssign = simpleShortcuts_->isChecked();
    controller_.ScheduleSave();
    controller_.RequestRebuild();
    QDialog::accept();
}

void CustomizeWindow::reject() {
    if (!HasChanges()) return QDialog::reject();
    const auto answer = QMessageBox::question(
        this, windowTitle(), Lng(NamedText::QUnsavedChanges) + u'\n' + Lng(NamedText::QApply),
        QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel);
    if (answer == QMessageBox::Yes) return accept();
    if (answer == QMessageBox::No) QDialog::reject();
}

bool CustomizeWindow::eventFilter(QObject* watched, QEvent* event) {
    if (watched != layoutTree_ || event->type() != QEvent::KeyPress) return false;
    const auto* pressed = static_cast<QKeyEvent*>(event);
    if (pressed->key() == Qt::Key_Return || pressed->key() == Qt::Key_Enter) {
        EditShortcuts();
        return true;
    }
    const bool isKey = pressed->key() != Qt::Key_Shift && pressed->key() != Qt::Key_Control &&
                       pressed->key() != Qt::Key_Alt && pressed->key() != Qt::Key_Escape &&
                       pressed->key() != Qt::Key_Tab && pressed->key() != Qt::Key_Backtab;
    if (!isKey || !simpleShortcuts_->isChecked()) return false;
    EditShortcuts(QKeySequence(pressed->keyCombination()));
    return true;
}

}
