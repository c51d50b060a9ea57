/*
 * Shows the blocked pictures as a two-level tree above the list of download rules, and runs the
 * commands on both. The tree is rebuilt from the download manager when the pictures report a
 * change or the grouping changes, so its commands act on the manager and leave the rows alone. The
 * rule rows mirror the rule list by position, so code that adds, removes or moves a rule refills
 * them through ShowRules(). An edit or a deletion is stored at once; toggles, moves and the filter
 * mode are stored at the latest when the dialog closes.
 */
#include "viewer/remote/ManagerDialog.h"

#include <QActionGroup>
#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QSplitter>
#include <QTreeWidget>
#include <map>
#include <span>

#include "html/hints/HtmlHints.h"
#include "ui/base/ActionsMenu.h"
#include "ui/base/EmptyPane.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/LayoutTree.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/Services.h"
#include "viewer/remote/RuleDialog.h"
#include "viewer/remote/TextNames.h"

namespace mailer::viewer {
namespace {

constexpr std::string_view kSection = "\\ImgUrlMngV1";
constexpr int kRulesHeight = 220;
// The position in this list is the stored grouping number and must agree with Grouping and with
// the keys in BuildUrlTree().
constexpr TextId kGroupings[] = {Text::URL, Text::PictureRuleSubject, Text::PictureRuleFolder,
                                 Text::PictureRuleSender};
// The position is cast to and from TImgRulesMngr::Mode, so the order must be that of the enum.
constexpr TextId kModes[] = {NamedText::DlDenyAll, NamedText::DlAllowAll, NamedText::DlDenyUnknown};

QComboBox* AddChoice(QBoxLayout& column, const char* name, TextId caption, std::span<const TextId> entries) {
    auto* combo = new QComboBox;
    combo->setObjectName(name);
    for (const TextId entry : entries) combo->addItem(Lng(entry));
    auto* label = new QLabel(Lng(caption));
    label->setBuddy(combo);
    column.addWidget(label);
    column.addWidget(combo);
    return combo;
}

// Returns a submenu whose radio items follow the list.
QAction* MakeChoiceMenu(QComboBox& combo, TextId caption) {
    auto* menu = new QMenu(Lng(caption).remove(u':'), &combo);
    auto* group = new QActionGroup(menu);
    for (int index = 0; index < combo.count(); ++index) {
        QAction* item =
            menu->addAction(combo.itemText(index), &combo, [&combo, index] { combo.setCurrentIndex(index); });
        group->addAction(item)->setCheckable(true);
    }
    // The combo box holds the state, and an item is checked only as the menu opens; the group is
    // exclusive, so this unchecks the former one. The combo box must have a current entry, since
    // an index of -1 would read outside the list.
    QObject::connect(menu, &QMenu::aboutToShow, &combo,
                     [&combo, group] { group->actions()[combo.currentIndex()]->setChecked(true); });
    return menu->menuAction();
}

QWidget* MakePane(QTreeWidget* list, QBoxLayout* buttons) {
    auto* pane = new QWidget;
    auto* line = new QHBoxLayout(pane);
    line->setContentsMargins(0, 0, 0, 0);
    line->addWidget(list, 1);
    line->addLayout(buttons);
    OfferActionsInMenu(*list);
    list->setHeaderHidden(false);
    return pane;
}

}

Tfm_DwnldUrlMngr::Tfm_DwnldUrlMngr(RemotePictures& pictures, QWidget* owner)
    : QDialog(owner),
      pictures_(pictures),
      downloads_(pictures.Downloads()),
      pending_(MakeTree("xtvUnresolved", {})),
      rules_(MakeTree("xtvRules", {})),
      showsRules_(new QCheckBox(Lng(NamedText::DlShowRules))),
      splitter_(new QSplitter(Qt::Vertical)) {
    setObjectName("fm_DwnldUrlMngr");
    setWindowTitle(Lng(NamedText::DlManager));
    splitter_->setChildrenCollapsible(false);
    splitter_->addWidget(MakePendingPane());
    splitter_->addWidget(MakeRulePane());
    showsRules_->setObjectName("cbShowRules");
    showsRules_->setChecked(true);
    connect(showsRules_, &QCheckBox::toggled, splitter_->widget(1), &QWidget::setVisible);
    auto* close = new QDialogButtonBox(QDialogButtonBox::Close);
    connect(close, &QDialogButtonBox::rejected, this, &QDialog::reject);

    auto* bottom = new QHBoxLayout;
    bottom->addWidget(showsRules_);
    bottom->addWidget(close);
    auto* lines = new QVBoxLayout(this);
    lines->addWidget(splitter_, 1);
    lines->addLayout(bottom);

    resize(820, 600);
    LoadFormSizes(*this, kSection, [this](FormIntegers& stored) {
        // A stored number outside the list becomes its nearest end. Changing the index already
        // builds the tree, but an unchanged index emits no signal, hence the BuildUrlTree() call
        // after this block.
        grouping_->setCurrentIndex(std::clamp<int>(stored.Read("sorting", 0), 0, std::size(kGroupings) - 1));
        showsRules_->setChecked(stored.Read("showrules", 1) != 0);
        const int rulesHeight = stored.Read("rulesheight", kRulesHeight);
        // With a dialog height of 600 and the default of 220 this asks for 380 and 220; QSplitter
        // scales them to the room it has.
        splitter_->setSizes({height() - rulesHeight, rulesHeight});
    });
    BuildUrlTree();
    ShowRules(0);
    if (auto* hints = pictures.GetServices().interfaces.Find<html::HtmlHints>()) AttachHints(*hints);
    watcher_ = pictures.changed.Watch([this] { BuildUrlTree(); });
}

QWidget* Tfm_DwnldUrlMngr::MakePendingPane() {
    pending_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    pending_->setColumnCount(2);
    pending_->setColumnWidth(0, 260);
    pending_->setAccessibleName(Lng(NamedText::DlBlocked));
    CoverWhenEmpty(*pending_, "viewimage", Lng(NamedText::DlNothingBlocked));
    auto* buttons = new QVBoxLayout;
    const auto hasSelection = [this] { return !pending_->selectedItems().empty(); };
    const auto hasAny = [this] { return !downloads_.Blocked().empty(); };
    AddCommand(
        buttons, *pending_, "bCreateRule", Lng(NamedText::DlCreateRule), [this] { CreateRuleFromNode(); },
        [] { return true; });
    AddCommand(
        buttons, *pending_, "bDownload", Lng(NamedText::DlDownload),
        [this] { downloads_.AllowAndDownload(SelectedUrls()); }, hasSelection);
    AddCommand(
        buttons, *pending_, "bRemove", Lng(NamedText::DlRemove),
        [this] { downloads_.ForgetWaiting(SelectedUrls()); }, hasSelection);
    AddCommand(
        buttons, *pending_, "bDownloadAll", Lng(NamedText::DlDownloadAll), [this] { downloads_.AllowAll(); },
        hasAny);
    AddCommand(
        buttons, *pending_, "bClearList", Lng(NamedText::DlClearList), [this] { downloads_.ClearBlocked(); },
        hasAny);
    // Without a button layout this appears in the menu alone. Group rows have no parent and no
    // address, so it is offered for picture rows.
    AddCommand(
        nullptr, *pending_, "CopyUrl", Lng(NamedText::DlCopyUrl),
        [this] { QApplication::clipboard()->setText(pending_->currentItem()->text(kUrlColumn)); },
        [this] { return pending_->currentItem() && pending_->currentItem()->parent(); });
    buttons->addStretch();
    grouping_ = AddChoice(*buttons, "cb_groupby", NamedText::DlSortedBy, kGroupings);
    connect(grouping_, &QComboBox::currentIndexChanged, this, &Tfm_DwnldUrlMngr::BuildUrlTree);
    // Goes in front of the last action, so this must come after the CopyUrl command is added.
    pending_->insertAction(pending_->actions().back(), MakeChoiceMenu(*grouping_, NamedText::DlSortedBy));
    connect(pending_, &QTreeWidget::itemSelectionChanged, this, &Tfm_DwnldUrlMngr::UpdateEnabled);
    return MakePane(pending_, buttons);
}

QWidget* Tfm_DwnldUrlMngr::MakeRulePane() {
    rules_->setRootIsDecorated(false);
    rules_->setAccessibleName(Lng(NamedText::DlRules));
    rules_->setHeaderLabels({Lng(Text::Enable), Lng(Text::AF), Lng(Text::Source), Lng(Text::Condition),
                             Lng(Text::PictureRuleTextColumn)});
    auto* buttons = new QVBoxLayout;
    const auto hasRule = [this] { return CurrentRule() >= 0; };
    // Needs a current rule: the command is disabled without one, and a double click has made its
    // row current.
    const auto edit = [this] { EditRule(Rules()[CurrentRule()], CurrentRule()); };
    AddCommand(
        buttons, *rules_, "bNew", Lng(NamedText::DlNew), [this] { EditRule({}, std::nullopt); },
        [] { return true; });
    AddCommand(buttons, *rules_, "bEdit", Lng(NamedText::DlEdit), edit, hasRule);
    AddCommand(buttons, *rules_, "bDelete", Lng(Text::Delete), [this] { DeleteRule(); }, hasRule);
    AddCommand(
        buttons, *rules_, "bMoveUp", Lng(NamedText::DlMoveUp), [this] { MoveRule(-1); },
        [this] { return CurrentRule() > 0; });
    AddCommand(
        buttons, *rules_, "bMoveDown", Lng(NamedText::DlMoveDown), [this] { MoveRule(1); },
        [this] { return CurrentRule() >= 0 && CurrentRule() + 1 < std::ssize(Rules()); });
    buttons->addStretch();
    // A mode that the list does not offer shows no entry, and stays unless the user chooses one.
    mode_ = AddChoice(*buttons, "cb_mainrule", NamedText::DlFilterType, kModes);
    mode_->setCurrentIndex(static_cast<int>(downloads_.Rules().mode));
    connect(rules_, &QTreeWidget::currentItemChanged, this, &Tfm_DwnldUrlMngr::UpdateEnabled);
    connect(rules_, &QTreeWidget::itemDoubleClicked, this, edit);
    // The check box in column 0 switches the rule on or off. The row's position is the rule's
    // index, and a later StoreRules() saves the change.
    connect(rules_, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem* row) {
        Rules()[rules_->indexOfTopLevelItem(row)].enabled = row->checkState(0) == Qt::Checked;
    });
    return MakePane(rules_, buttons);
}

// The action is the command itself: the button triggers it and follows its enabled state. As a
// disabled action ignores trigger(), `run` relies on what `isEnabled` found at the last
// UpdateEnabled().
void Tfm_DwnldUrlMngr::AddCommand(QBoxLayout* buttons, QTreeWidget& list, const char* name,
                                  const QString& caption, std::function<void()> run,
                                  std::function<bool()> isEnabled) {
    QAction* action = list.addAction(caption);
    connect(action, &QAction::triggered, this, std::move(run));
    commands_.emplace_back(action, std::move(isEnabled));
    if (!buttons) return;
    auto* button = new QPushButton(caption);
    button->setObjectName(name);
    // Otherwise Enter in the dialog could press one of these buttons.
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, action, &QAction::trigger);
    connect(action, &QAction::enabledChanged, button, &QWidget::setEnabled);
    buttons->addWidget(button);
}

void Tfm_DwnldUrlMngr::UpdateEnabled() {
    for (const auto& [action, isEnabled] : commands_) action->setEnabled(isEnabled());
}

// Groups the blocked pictures by the chosen key. A picture can have several contexts: with two
// senders it appears under both when grouped by sender, but once when grouped by site, where
// emplace() keeps the first context.
void Tfm_DwnldUrlMngr::BuildUrlTree() {
    const int grouping = grouping_->currentIndex();
    std::map<std::string, std::map<std::string, PictureContext>> groups;
    for (const auto& [url, contexts] : downloads_.Blocked())
        for (const PictureContext& context : contexts) {
            const std::string keys[] = {SiteOf(url), context.subject, context.folder, context.sender};
            groups[keys[grouping]].emplace(url, context);
        }
    // Clearing resets the model, which is the signal AttachHints() uses to hide a visible page.
    pending_->clear();
    pending_->setHeaderLabels({Lng(kGroupings[grouping]), Lng(Text::Path)});
    for (const auto& [caption, urls] : groups) {
        auto* group = new QTreeWidgetItem(pending_, {QString::fromStdString(caption)});
        for (const auto& [url, context] : urls) {
            const QString address = QString::fromStdString(url);
            // The name is the last part of the path without the query: "/img/a.png?w=90" gives
            // "a.png", and a path ending in a slash gives an empty name.
            auto* node = new QTreeWidgetItem(group, {address.section(u'?', 0, 0).section(u'/', -1), address});
            const QString hint = LiteralToolTip(
                Lng(NamedText::DlPictureHint, url, context.folder, context.sender, context.subject));
            // PendingHint() reads these by position: folder, sender, subject.
            node->setData(
                0, Qt::UserRole,
                QStringList{QString::fromStdString(context.folder), QString::fromStdString(context.sender),
                            QString::fromStdString(context.subject)});
            node->setToolTip(0, hint);
            node->setToolTip(kUrlColumn, hint);
        }
    }
    pending_->expandAll();
    UpdateEnabled();
}

// A selected group stands for all its pictures. Groups are created with at least one picture, so a
// row without children is a picture and has a parent. An address shown under two selected groups
// is returned twice.
std::vector<std::string> Tfm_DwnldUrlMngr::SelectedUrls() const {
    std::vector<std::string> urls;
    for (QTreeWidgetItemIterator node(pending_, QTreeWidgetItemIterator::NoChildren); *node; ++node)
        if ((*node)->isSelected() || (*node)->parent()->isSelected())
            urls.push_back((*node)->text(kUrlColumn).toStdString());
    return urls;
}

// Proposes a rule from the current row and lets the user edit it. A picture gives its exact
// address. A site group gives a rule for addresses that begin with the site, and a folder or
// sender group gives that name, compared for equality. A subject group gives an address rule with
// no pattern filled in, as the subject is not used for one.
void Tfm_DwnldUrlMngr::CreateRuleFromNode() {
    using Source = TImgDlRule::Source;
    const QTreeWidgetItem* node = pending_->currentItem();
    TImgDlRule rule{.condition = TImgDlRule::Condition::Equal};
    if (node && node->parent()) {
        rule.pattern = node->text(kUrlColumn).toStdString();
    } else if (node) {
        const auto grouping = static_cast<Grouping>(grouping_->currentIndex());
        rule.source = grouping == Grouping::Folder   ? Source::Folder
                      : grouping == Grouping::Sender ? Source::Email
                                                     : Source::Url;
        if (rule.source == Source::Url) rule.condition = TImgDlRule::Condition::Begin;
        if (grouping != Grouping::Subject) rule.pattern = node->text(0).toStdString();
    }
    EditRule(rule, std::nullopt);
}

int Tfm_DwnldUrlMngr::CurrentRule() const { return rules_->indexOfTopLevelItem(rules_->currentItem()); }

// Refills the rows from the rules and makes the one at `current` current, or the last if that is
// gone: after index 4 of five rules is deleted, four rows remain and min(4, 3) picks 3. An empty
// list gives -1, hence no current row.
void Tfm_DwnldUrlMngr::ShowRules(int current) {
    // Keeps rows under construction from reaching the itemChanged handler. It also mutes
    // currentItemChanged, hence the UpdateEnabled() at the end.
    const QSignalBlocker quiet(rules_);
    rules_->clear();
    for (const TImgDlRule& rule : Rules()) {
        auto* row = new QTreeWidgetItem(rules_, {{},
                                                 Lng(rule.allow ? Text::Allow : Text::Forbid),
                                                 CaptionOf(rule.source),
                                                 CaptionOf(rule.condition),
                                                 QString::fromStdString(rule.pattern)});
        row->setCheckState(0, rule.enabled ? Qt::Checked : Qt::Unchecked);
        row->setIcon(1, Glyph(rule.allow ? "ovrValid" : "ovrInvalid"));
    }
    rules_->setCurrentItem(rules_->topLevelItem(std::min(current, rules_->topLevelItemCount() - 1)));
    UpdateEnabled();
}

// `proposal` may refer to an element of Rules(), so it is used only before the list is changed.
void Tfm_DwnldUrlMngr::EditRule(const TImgDlRule& proposal, std::optional<int> index) {
    std::vector<std::string> examples;
    for (const auto& [url, contexts] : downloads_.Blocked()) examples.push_back(url);
    TfmDownloadRule dialog(proposal, examples, this);
    if (dialog.exec() != Accepted) return;
    const TImgDlRule rule = dialog.GetRule();
    (index ? Rules()[*index] : Rules().emplace_back()) = rule;
    ShowRules(index.value_or(std::ssize(Rules()) - 1));
    pictures_.StoreRules(this, &rule);
}

void Tfm_DwnldUrlMngr::DeleteRule() {
    const int index = CurrentRule();
    // A reference into the list, so it must not be used after erase().
    const TImgDlRule& rule = Rules()[index];
    const QStringList words{Lng(Text::Delete), CaptionOf(rule.source), CaptionOf(rule.condition),
                            QString::fromStdString(rule.pattern)};
    if (ShowConfirmation(this, {.text = words.join(u' ').toStdString(),
                                .buttons = Buttons::OkCancel,
                                .icon = PromptIcon::Question,
                                .preset = Answer::Cancel}) != Answer::Ok)
        return;
    Rules().erase(Rules().begin() + index);
    ShowRules(index);
    pictures_.StoreRules(this);
}

// The caller makes sure that both positions exist. The new order is not saved here but by the next
// StoreRules(), at the latest in done().
void Tfm_DwnldUrlMngr::MoveRule(int by) {
    const int index = CurrentRule();
    std::swap(Rules()[index], Rules()[index + by]);
    ShowRules(index + by);
}

// The Close button arrives here through reject(), so closing the dialog that way stores the
// changes rather than dropping them.
void Tfm_DwnldUrlMngr::done(int result) {
    // The mode is set before StoreRules(), which rechecks the waiting pictures and then saves.
    if (mode_->currentIndex() >= 0)
        downloads_.Rules().mode = static_cast<TImgRulesMngr::Mode>(mode_->currentIndex());
    pictures_.StoreRules(this);
    SaveFormSizes(*this, kSection, [this](FormIntegers& stored) {
        stored.Write("sorting", grouping_->currentIndex());
        stored.Write("showrules", showsRules_->isChecked() ? splitter_->sizes()[0] : 0);
        // A hidden pane has size 0, which would replace the last useful height.
        if (showsRules_->isChecked()) stored.Write("rulesheight", splitter_->sizes()[1]);
    });
    QDialog::done(result);
}

}
