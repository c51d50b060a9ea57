#include "msglist/list/ListTabs.h"

#include <QMouseEvent>
#include <QPalette>
#include <QTabBar>
#include <algorithm>
#include <functional>

#include "core/Log.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "msglist/list/ListDialogs.h"
#include "msglist/list/MessageLists.h"
#include "msglist/list/QuickSearch.h"
#include "store/config/Settings.h"
#include "store/folders/FolderIdList.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/ReadableText.h"
#include "ui/shell/Selection.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::msglist {
namespace {

// Keeps the stored colour of each tab as its data, for a change of the theme.
class ColoredTabBar final : public QTabBar {
public:
    using QTabBar::QTabBar;

    std::function<void()> onCurrentPressed; // QTabBar reports only changes, or any button.

protected:
    void mousePressEvent(QMouseEvent* event) override {
        const bool isCurrent =
            event->button() == Qt::LeftButton && tabAt(event->position().toPoint()) == currentIndex();
        QTabBar::mousePressEvent(event);
        if (isCurrent) onCurrentPressed();
    }
    void changeEvent(QEvent* event) override {
        QTabBar::changeEvent(event);
        if (event->type() != QEvent::PaletteChange) return;
        for (int index = 0; index < count(); ++index)
            setTabTextColor(index, ReadableTextColor(tabData(index).value<QColor>(), palette()));
    }
};

}

std::string SearchTabCaption(std::string_view pattern, std::string_view text) {
    std::string caption;
    bool hasText = false;
    while (!pattern.empty()) {
        const std::string_view piece = pattern.substr(0, pattern.starts_with("%%") ? 2 : 1);
        hasText |= piece == "%";
        caption += piece == "%" ? text : piece;
        pattern.remove_prefix(piece.size());
    }
    return hasText ? caption : caption.append(text);
}

ListTabs::ListTabs(TMessageListFrame& frame) : frame_(frame) {
    auto* bar = new ColoredTabBar(&frame);
    bar->onCurrentPressed = [this] {
        if (selected_.kind == Tab::All) frame_.Model().RemoveFilterModes({FilterMode::Command});
    };
    bar_ = bar;
    bar_->setObjectName(QStringLiteral("MLVTabs"));
    bar_->setShape(QTabBar::RoundedSouth);
    bar_->setDocumentMode(true);
    bar_->setExpanding(false);
    bar_->setTabsClosable(true);
    bar_->setFocusPolicy(Qt::TabFocus);
    KeepWheelFromControls(*bar_);
    QObject::connect(bar_, &QTabBar::currentChanged, bar_,
                     [this](int index) { Choose([&] { Select(Tab(tabs_.at(index))); }); });
    QObject::connect(bar_, &QTabBar::tabCloseRequested, bar_,
                     [this](int index) { Choose([&] { Close(tabs_.at(index)); }); });
    RebuildTabs();
}

void ListTabs::Choose(const std::function<void()>& change) {
    const auto searches = [this] {
        return frame_.Model().GetQuickFilter().OfMode(FilterMode::SearchTab).size();
    };
    const std::size_t before = searches();
    change();
    if (searches() < before) frame_.Search().Reset();
}

Property<bool> ListTabs::RoleFlag() const {
    return frame_.Role() == ListRole::MainWindow   ? TabProperty::InMainWindow
           : frame_.Role() == ListRole::ListWindow ? TabProperty::InListWindow
                                                   : TabProperty::InFinder;
}

TMessageListTab* ListTabs::DefinitionOf(const Tab& tab) const {
    for (TMessageListTab* definition : frame_.GetServices().config.Tabs())
        if (tab.kind == Tab::Definition && definition->StorageId() == tab.id) return definition;
    return nullptr;
}

void ListTabs::RebuildTabs() {
    const Services& services = frame_.GetServices();
    const QSignalBlocker quiet(bar_);
    while (bar_->count() > 0) bar_->removeTab(0);
    tabs_.clear();
    const auto add = [this](Tab tab, const std::string& caption, std::int32_t colour) {
        const int index = bar_->addTab(LiteralCaption(QString::fromStdString(caption)));
        bar_->setTabData(index, ColorOfStored(colour));
        bar_->setTabTextColor(index, ReadableTextColor(ColorOfStored(colour), bar_->palette()));
        if (tab.kind == Tab::All || tab.kind == Tab::Information)
            for (const auto side : {QTabBar::LeftSide, QTabBar::RightSide}) {
                const std::unique_ptr<QWidget> closeButton(bar_->tabButton(index, side));
                bar_->setTabButton(index, side, nullptr);
            }
        tabs_.push_back(std::move(tab));
    };
    add({Tab::All}, GetLng(Text::All), kThemeColor);
    for (const TMessageListTab* definition : services.config.Tabs())
        if (definition->Get(RoleFlag()))
            add({Tab::Definition, definition->StorageId()}, definition->GetCaption(),
                definition->Get(TMessageListTab::kColorGroup));
    for (const std::string& text : searches_)
        add({Tab::Search, 0, text}, SearchTabCaption(services.settings.Get<"QuickSearchStyle">(), text),
            services.settings.Get<"QuickSearchTabColor">());
    add({Tab::Information}, GetLng(NamedText::InformationTab), kThemeColor);

    const auto at = std::ranges::find(tabs_, selected_);
    if (at == tabs_.end()) return SelectAll();
    bar_->setCurrentIndex(static_cast<int>(at - tabs_.begin()));
}

void ListTabs::SelectAll() { Select({}); }

void ListTabs::Select(const Tab& tab) {
    selected_ = tab;
    {
        const QSignalBlocker quiet(bar_);
        bar_->setCurrentIndex(static_cast<int>(std::ranges::find(tabs_, tab) - tabs_.begin()));
    }
    const TXTMessages::Fill fill(frame_.Model());
    const TMessageListTab* definition = DefinitionOf(tab);
    if (tab.kind == Tab::All) frame_.Model().RemoveFilterModes({FilterMode::Command});
    if (tab.kind != Tab::Information && !(definition && definition->Get(TabProperty::KeepsFilters)))
        frame_.Model().RemoveFilterModes({FilterMode::SearchTab, FilterMode::Tab});
    if (const auto searched = searchedLists_.find(tab.text); searched != searchedLists_.end())
        return Activate(searched->second.holder);
    const bool keepsList =
        definition && definition->Get(TMessageListTab::kFolderChoice) == int(TabFolders::Unchanged);
    Activate(keepsList ? frame_.Model().Holder() : nullptr);
}

void ListTabs::SourceChanged() {
    searchedLists_.clear();
    const TMessageListTab* definition = DefinitionOf(selected_);
    // A tab with folders of its own would hide the folder that the user has just chosen.
    if (definition && definition->Get(TMessageListTab::kFolderChoice) >= int(TabFolders::Listed))
        return SelectAll();
    const TXTMessages::Fill fill(frame_.Model());
    Activate();
}

void ListTabs::Activate(const TMLHolders::Holder& present) {
    const TMessageListTab* definition = DefinitionOf(selected_);
    const bool hasMode = definition && definition->Get(TMessageListTab::kShowsViewMode);
    frame_.View().SetTabMode(hasMode ? definition->Get(TMessageListTab::kViewMode) : std::string());
    if (selected_.kind == Tab::Search)
        frame_.Model().SetQuickFilter(
            TXTMLFilter::OfSubText(selected_.text, TXTMLFilter::InAll, FilterMode::SearchTab));
    std::vector<TXTMLFilter> filters;
    if (definition) filters = ParseQuickFilterText(definition->GetFlagsText(), FilterMode::Tab);
    if (const auto searched = searchedLists_.find(selected_.text); searched != searchedLists_.end())
        filters = searched->second.filters;
    for (TXTMLFilter& filter : filters) frame_.Model().SetQuickFilter(std::move(filter));
    frame_.ShowHolder(definition && !present ? HolderOf(*definition) : present);
    if (selected_.kind == Tab::Information) frame_.ShowInformation();
}

TMLHolders::Holder ListTabs::HolderOf(const TMessageListTab& definition) const {
    const MailStore& store = frame_.GetServices().store;
    const auto choice = TabFolders(definition.Get(TMessageListTab::kFolderChoice));
    if (choice < TabFolders::CurrentAndBelow || choice > TabFolders::ListedAndCurrent) return nullptr;
    const bool isListed = choice != TabFolders::CurrentAndBelow;
    TFolderIDList list(store, isListed ? definition.Get(TMessageListTab::kFolders) : std::string());
    TMailFolder* current = frame_.GetFolder();
    if (current && !isListed) list.Add(*current);
    std::vector<TMailFolder*> folders = !isListed || definition.Get(TabProperty::IncludeSubfolders)
                                            ? list.GetFoldersAndBelow(store)
                                            : list.GetFolders(store);
    if (current && choice == TabFolders::ListedAndCurrent && std::ranges::count(folders, current) == 0)
        folders.push_back(current);
    HolderSource source{.includeDeleted = frame_.BrowsesDeleted()};
    for (const TMailFolder* folder : folders) source.folders.push_back(folder->Number());
    return frame_.Lists().Holders().AcquireHolder(HolderKind::Union, source);
}

void ListTabs::SelectSearch(const std::string& text) {
    if (text.empty()) return SelectAll();
    if (std::ranges::count(searches_, text) == 0) {
        searches_.push_back(text);
        RebuildTabs();
    }
    SearchedList searched{.holder = frame_.ShowsSource() ? nullptr : frame_.Model().Holder()};
    // The information page shows no list, although the filters of the tab before stay.
    if (selected_.kind != Tab::Information)
        searched.filters = frame_.Model().GetQuickFilter().OfMode(FilterMode::Tab);
    searchedLists_[text] = std::move(searched);
    Select({Tab::Search, 0, text});
}

void ListTabs::Close(Tab tab) {
    if (TMessageListTab* definition = DefinitionOf(tab)) {
        definition->Set(RoleFlag(), false);
        Store(*definition);
    } else if (tab.kind == Tab::Search) {
        std::erase(searches_, tab.text);
        searchedLists_.erase(tab.text);
        RebuildTabs();
    }
}

void ListTabs::Store(TMessageListTab& definition) {
    if (const Status stored = frame_.GetServices().config.Write(definition); !stored)
        TellUser(stored.error().text);
    frame_.Lists().UpdateAllMessageLists(MessageLists::Update::Tabs);
}

void ListTabs::CreateTab(bool fromSearch) {
    TConfigDB& config = frame_.GetServices().config;
    const std::string text = fromSearch ? selected_.text : std::string();
    auto definition = std::make_unique<TMessageListTab>();
    for (const auto& flag : {TabProperty::InMainWindow, TabProperty::InListWindow, TabProperty::InFinder})
        definition->Set(flag, flag.number == RoleFlag().number);
    definition->Set(TMessageListTab::kFolderChoice, int(TabFolders::Current));
    definition->Set(TMessageListTab::kPosition, static_cast<int>(config.Tabs().size()));
    if (!text.empty()) {
        FilterChain chain;
        chain.Insert(TXTMLFilter::OfSubText(text, TXTMLFilter::InAll, FilterMode::Tab));
        const filters::TMsgComplexFilter condition = chain.ToCondition();
        const auto& first = condition.Members().front();
        // A single word needs no group of its own.
        const bool isPlain = condition.Members().size() == 1 && first.connective == filters::Connective::And;
        definition->Set(TMessageListTab::kHasFilter, true);
        definition->Set(TMessageListTab::kFilter,
                        isPlain ? std::get<filters::TMsgComplexFilter::Group>(first.test)->GetText()
                                : condition.GetText());
    }
    const std::string base = text.empty() ? GetLng(Text::Tab) : text;
    const auto isTaken = [&](const std::string& name) {
        return std::ranges::count(config.Tabs(), FoldCase(name),
                                  [](const auto* tab) { return FoldCase(tab->GetCaption()); });
    };
    std::string name = base;
    for (int number = 1; isTaken(name); ++number) name = base + " " + std::to_string(number);
    definition->Set(TMessageListTab::kCaption, name);

    auto* dialogs = frame_.GetServices().interfaces.Find<ListDialogs>();
    if (dialogs && !dialogs->EditTab(*definition, &frame_)) return;
    const Tab tab{Tab::Definition, config.Put(std::move(definition)).StorageId()};
    std::erase(searches_, text);
    frame_.Lists().UpdateAllMessageLists(MessageLists::Update::Tabs);
    if (std::ranges::count(tabs_, tab) > 0) Select(tab);
}

void ListTabs::EditTab() {
    const Tab tab = selected_;
    auto* dialogs = frame_.GetServices().interfaces.Find<ListDialogs>();
    if (!dialogs || !DefinitionOf(tab)) return;
    TMessageListTab copy;
    copy.AssignProperties(*DefinitionOf(tab));
    if (!dialogs->EditTab(copy, &frame_) || !DefinitionOf(tab)) return;
    DefinitionOf(tab)->AssignProperties(copy);
    Store(*DefinitionOf(tab));
    if (selected_ == tab) Select(tab);
}

}
