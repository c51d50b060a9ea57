/*
 * Builds two preference pages, each with an editable list above rows that are bound to settings.
 * The page of view modes works on the configuration directly: an action is stored at once, and the
 * list is then filled again from the configuration. The page of tabs changes its own items and
 * stores them in Commit, after which Applied tells the message lists. Both pages find an entry by
 * its row number, so the order of rows must match that of idents_ or of tabs_.items.
 */
#include <QTreeWidget>
#include <algorithm>

#include "msglist/list/ListTabs.h"
#include "msglist/list/MessageLists.h"
#include "msglist/model/FolderViews.h"
#include "msglist/model/ViewModes.h"
#include "msglist/selector/FolderSelector.h"
#include "msglist/setup/TabSetup.h"
#include "msglist/setup/ViewModeSetup.h"
#include "settings/preferences/ItemList.h"
#include "settings/preferences/pages/ConfigList.h"
#include "settings/preferences/pages/Pages.h"
#include "store/folders/MailStore.h"
#include "ui/controls/GuiController.h"
#include "ui/definitions/PropertyManager.h"
#include "ui/dialogs/MessageBoxes.h"

// The pages View Modes and Tabs.
namespace mailer::preferences {
namespace {

using namespace rows;
using msglist::MessageLists;

// Without a registered MessageLists there is nothing to update, and the call does nothing.
void UpdateLists(Services& services, MessageLists::Update what) {
    if (auto* lists = services.interfaces.Find<MessageLists>()) lists->UpdateAllMessageLists(what);
}

constexpr PageRow kModeRows[] = {
    Plain(PageRow::Custom, "pnModes"),
    Plain(PageRow::Note, "lAtOnce", NamedText::PgChangesThisList),
    Heading("rgVMSaveMode", NamedText::PgWhenViewMode),
    Radio("rbVMAsk", NamedText::PgAskConfirmationFor, kSetting<"VMSaveMode">, 0),
    Radio("rbVMIgnore", NamedText::PgIgnoreChanges, kSetting<"VMSaveMode">, 1),
    Radio("rbVMSave", NamedText::PgSaveLabel, kSetting<"VMSaveMode">, 2),
};

class ViewModesPage final : public PageSection {
public:
    explicit ViewModesPage(Services& services) : PageSection(services, "tsViewModes", kModeRows) {
        list_->AddAction(
            {"btnAddVM", NamedText::PgNew, Qt::Key_Insert, [this](int) { New(config_.DefaultViewMode()); }});
        list_->AddAction({"btnDuplicate",
                          NamedText::PgNewFrom,
                          {},
                          [this](int row) { New(ModeAt(row)); },
                          ItemList::AnyRow});
        list_->AddAction({"btnEditVM", NamedText::PgEditLabel, Qt::Key_Return,
                          [this](int row) { Edit(ModeAt(row)); }, ItemList::AnyRow});
        list_->AddAction({"btnDeleteVM", NamedText::PgDelete, Qt::Key_Delete,
                          [this](int row) { Delete(row); },
                          [this](int row) { return idents_[row] != TViewMode::kDefaultIdent; }});
        list_->AddAction(
            {"btnUseBy", NamedText::PgUseBy, {}, [this](int row) { UseBy(idents_[row]); }, ItemList::AnyRow});
        // These triggers work only on items with the flag Qt::ItemIsEditable, which
        // FillViewModeList gives to all modes but the default one.
        list_->View().setEditTriggers(QAbstractItemView::EditKeyPressed | QAbstractItemView::SelectedClicked);
        // Queued, because renaming replaces the row that reports the change.
        connect(&list_->View(), &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem* item) {
            // Ident and text are captured now, because the item and its row number may be gone
            // when the queued call runs. With `this` as context, Qt drops the call if the page is
            // destroyed first.
            QMetaObject::invokeMethod(
                this,
                [this, ident = idents_[list_->View().indexOfTopLevelItem(item)],
                 name = item->text(0).trimmed()] { Rename(ident, name.toStdString()); },
                Qt::QueuedConnection);
        });
        FillViewModeList({});
    }

private:
    // The mode belongs to config_. If the ident of the row is no longer known there, the default
    // mode stands in, so that the callers have a mode to work with.
    TViewMode& ModeAt(int row) const {
        TViewMode* mode = config_.FindViewModeByIdent(idents_[row]);
        return mode ? *mode : config_.DefaultViewMode();
    }

    // Fills idents_ and the rows in one pass over the sorted modes, so that row n shows the mode
    // of idents_[n].
    void FillViewModeList(const std::string& selected) {
        std::vector<TViewMode*> modes = config_.ViewModes();
        std::ranges::sort(modes,
                          [](const auto* a, const auto* b) { return msglist::CompareForList(*a, *b); });
        std::vector<QStringList> rows;
        idents_.clear();
        for (const TViewMode* mode : modes) {
            rows.push_back({ToQt(mode->GetCaption())});
            idents_.push_back(mode->Get(TViewMode::kIdent));
        }
        // With the idents A, B and C, selecting B gives row 1. An ident that is not in the list
        // keeps the row that was current before.
        const auto found = std::ranges::find(idents_, selected);
        list_->SetRows(rows, found == idents_.end() ? list_->Current() : int(found - idents_.begin()));
        // Setting flags makes the tree report itemChanged. Unblocked, each filling would queue a
        // renaming of every editable row, and each renaming would fill the list again.
        const QSignalBlocker quiet(list_->View());
        for (int row = 0; row < std::ssize(idents_); ++row)
            if (idents_[row] != TViewMode::kDefaultIdent)
                list_->Row(row).setFlags(list_->Row(row).flags() | Qt::ItemIsEditable);
    }

    // Called after a change of the configuration, whether or not it could be stored. The error
    // comes last, when the list behind the message already shows what the configuration holds.
    void Changed(const std::string& selected, const Status& stored = {}) {
        FillViewModeList(selected);
        services_.controller.Manager().RefreshDynamic("QueryViewModes"_id);
        if (!stored) ShowError(page_, stored.error());
    }

    // The copy joins the configuration only after OK, so Cancel leaves nothing to undo. Its
    // proposed name ends in the present number of modes: with five modes, in 5.
    void New(const TViewMode& model) {
        auto mode = config_.NewViewModeFrom(
            model, GetLng(Text::Viewmode) + std::to_string(config_.ViewModes().size()));
        if (!msglist::EditViewMode(services_, page_, *mode)) return;
        // Read before the move below, which gives the mode away.
        const std::string ident = mode->Get(TViewMode::kIdent);
        const auto added = config_.Add(std::move(mode));
        Changed(ident, added ? Status() : ConfigStatus(added.error()));
    }

    void Edit(TViewMode& mode) {
        if (msglist::EditStoredViewMode(services_, page_, mode)) Changed(mode.Get(TViewMode::kIdent));
    }

    // Takes an ident and not a mode, because the mode may have been deleted while the call was
    // queued. An empty name is refused by filling the list again, which brings the old caption
    // back.
    void Rename(const std::string& ident, const std::string& name) {
        TViewMode* mode = config_.FindViewModeByIdent(ident);
        if (!mode || name.empty()) return FillViewModeList(ident);
        mode->Remove(TViewMode::kCaptionText.number);
        mode->Set(TViewMode::kName, name);
        Changed(ident, ConfigStatus(config_.Write(*mode)));
    }

    // The message lists are updated before the page fills its own list, and also if the deletion
    // failed.
    void Delete(int row) {
        const TViewMode* mode = config_.FindViewModeByIdent(idents_[row]);
        const auto deleted = config_.DeleteAll({mode ? mode->StorageId() : TStoredDC::kNotStored});
        UpdateLists(services_, MessageLists::Update::ViewModes);
        Changed({}, deleted ? Status() : ConfigStatus(deleted.error()));
    }

    // `ident` is taken by value on purpose: the caller passes an element of idents_, which
    // FillViewModeList clears before it looks for the ident to select.
    void UseBy(const std::string ident) {
        const auto choice = SelectFolders(page_, services_.store,
                                          {.caption = Lng(Text::UseBy),
                                           .flags = sfViewModeColumn | sfMarkByViewMode | sfNoNewButton,
                                           .checked = std::vector<TMailFolder*>(),
                                           .viewMode = ident});
        const TViewMode* mode = config_.FindViewModeByIdent(ident);
        if (!choice || !mode) return;
        Status stored;
        // The first failure ends the storing, here and for the accounts below. Folders set before
        // it keep the new mode, so the lists are updated in any case.
        for (TMailFolder* folder : choice->checked)
            if (stored) stored = msglist::SetNamedViewMode(*folder, mode);
        // Later folders follow the account.
        for (const TMailFolder* root : choice->accounts)
            if (stored) stored = msglist::SetAccountViewMode(root->Account(), *mode);
        UpdateLists(services_, MessageLists::Update::ViewModes);
        Changed(ident, stored);
    }

    TConfigDB& config_ = services_.config;
    ItemList* const list_ = Put("pnModes", new ItemList("lvModes", {NamedText::PgViewModes}));
    // Row n of the list is the mode with the ident at n. Changes only in FillViewModeList.
    std::vector<std::string> idents_;
};

constexpr PageRow kTabRows[] = {
    Plain(PageRow::Custom, "pnTabs"),
    Heading("lQuickSearch", NamedText::PgQuickSearchTabs),
    Bound(PageRow::Color, "clQSTab", NamedText::PgColour, kSetting<"QuickSearchTabColor">),
    Edit("eQSText", NamedText::PgTextStyling, kSetting<"QuickSearchStyle">),
    UnderField(Plain(PageRow::Note, "lQSText", NamedText::PgUseSignFor)),
};

class TabsPage final : public PageSection {
public:
    explicit TabsPage(Services& services) : PageSection(services, "tsTabs", kTabRows) {
        list_->AddAction({"btnNewTab", NamedText::PgNew, Qt::Key_Insert, [this](int) { New(); }});
        list_->AddAction(
            {"btnEditTab", NamedText::PgEditLabel, Qt::Key_Return,
             [this](int row) {
                 // Edits the item in place. The pointers are fetched for each call, since adding
                 // and deleting change the items.
                 if (msglist::EditMessageListTab(services_, page_, tabs_.items[row], tabs_.Pointers()))
                     Show(row);
             },
             ItemList::AnyRow});
        list_->AddAction({"btnDelTab", NamedText::PgDelete, Qt::Key_Delete,
                          [this](int row) {
                              // The row number stays and now means the next tab: after deleting
                              // row 1 of three, the former row 2 is selected.
                              tabs_.items.erase(tabs_.items.begin() + row);
                              Show(row);
                          },
                          ItemList::AnyRow});
        list_->AddMoveActions("bTabUp", NamedText::PgMoveUpLabel, "bTabDown", NamedText::PgMoveDownLabel,
                              [this](int from, int to) {
                                  std::swap(tabs_.items[from], tabs_.items[to]);
                                  Show(to);
                              });
        Show(0);
    }

    // Writes the bound rows into `settings` first and then stores the tabs, whose status alone is
    // the result.
    Status Commit(TDataContainer& settings) override {
        std::ignore = PageSection::Commit(settings);
        return tabs_.Store(TMessageListTab::kPosition);
    }

    void Applied() override {
        if (changedSettings_ || tabs_.IsChanged()) UpdateLists(services_, MessageLists::Update::Tabs);
    }

private:
    void Show(int selected) {
        std::vector<QStringList> rows;
        for (const TMessageListTab& tab : tabs_.items) rows.push_back({ToQt(tab.GetCaption())});
        list_->SetRows(rows, selected);
    }

    // Takes the lowest free number: if the text is "Tab" and there are "Tab 1" and "Tab 3", the
    // name is "Tab 2". The loop ends because the number of tabs is finite.
    std::string UniqueTabName() const {
        for (int number = 1;; ++number)
            if (const std::string name = GetLng(Text::Tab) + " " + std::to_string(number);
                std::ranges::count(tabs_.items, name, &TMessageListTab::GetCaption) == 0)
                return name;
    }

    // The tab stays a local object until OK and enters the items only then.
    void New() {
        TMessageListTab tab;
        tab.Set(TMessageListTab::kCaption, UniqueTabName());
        tab.Set(TMessageListTab::kFolderChoice, int(msglist::TabFolders::Current));
        if (!msglist::EditMessageListTab(services_, page_, tab, tabs_.Pointers())) return;
        tabs_.items.push_back(tab);
        Show(int(tabs_.items.size()));
    }

    ConfigList<TMessageListTab> tabs_{services_.config, services_.config.Tabs()};
    ItemList* const list_ = Put("pnTabs", new ItemList("clbTabs", {NamedText::PgTabs}));
};

}

Section MakeViewModesPage(Session& session) { return std::make_unique<ViewModesPage>(session.services); }
Section MakeTabsPage(Session& session) { return std::make_unique<TabsPage>(session.services); }

}
