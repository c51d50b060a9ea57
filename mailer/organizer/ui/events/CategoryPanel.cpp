#include "organizer/ui/events/CategoryPanel.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QTreeWidget>
#include <algorithm>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/events/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"

namespace mailer::organizer {

namespace {

using C = TEventCategory;

constexpr PageRow kRows[] = {
    rows::Edit("eName", NamedText::SchCategoryName, C::kName),
    rows::Edit("eHandle", NamedText::SchCategoryHandle, C::kHandle),
    rows::Bound(PageRow::Memo, "eMemo", NamedText::SchCategoryMemo, C::kMemo),
};

struct CommaKeyFilter final : QObject {
    bool eventFilter(QObject*, QEvent* event) override {
        return event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->text() == ",";
    }
};

bool HasHandle(const C& category, std::string_view handle) {
    return FoldCase(category.Get(C::kHandle)) == FoldCase(handle);
}

// Returns why the handle cannot be used, or an empty text.
QString CheckHandle(const C& category, const std::vector<C>& all) {
    const std::string handle = category.Get(C::kHandle);
    if (handle.empty()) return Lng(Text::YouCannotCreateACategoryWithout);
    for (const C& other : all)
        if (other.StorageId() != category.StorageId() && HasHandle(other, handle))
            return Lng(Text::ACategoryWithTheSame, other.Get(C::kName));
    return handle.find(',') == handle.npos ? QString() : Lng(Text::HandleNameCannotContainThe);
}

}

CategoryPanel::CategoryPanel(OrganizerContext& context)
    : ListPanel("clbCategory", NamedText::SchCategories, {NamedText::SchName}),
      context_(context),
      watcher_(context.categoriesChanged.Watch([this] { Fill(CheckedHandles()); })) {
    List().setHeaderHidden(true);
    const auto edit = [this] {
        if (const std::optional<C> category = Current()) Edit(*category);
    };
    AddButton("bNewCategory", NamedText::SchNew, Needs::Nothing, [this] { Edit({}); });
    AddButton("bEditCategory", NamedText::SchEditItem, Needs::OneRow, edit);
    AddButton("bDelCategory", NamedText::SchDeleteItem, Needs::OneRow, [this] { Delete(); });
    connect(&List(), &QTreeWidget::itemDoubleClicked, this, edit, Qt::QueuedConnection);
}

void CategoryPanel::Fill(const std::vector<std::string>& checkedHandles) {
    const std::optional<C> current = Current();
    List().clear();
    for (const C& category : context_.events.Categories()) {
        auto* item = new QTreeWidgetItem(&List(), {QString::fromStdString(category.Get(C::kName))});
        item->setData(0, Qt::UserRole, category.StorageId());
        const bool isChecked = std::ranges::any_of(checkedHandles, std::bind_front(HasHandle, category));
        item->setCheckState(0, isChecked ? Qt::Checked : Qt::Unchecked);
        if (current && current->StorageId() == category.StorageId()) List().setCurrentItem(item);
    }
    List().sortItems(0, Qt::AscendingOrder);
}

std::vector<std::string> CategoryPanel::CheckedHandles() const {
    const std::vector<C> all = context_.events.Categories();
    std::vector<std::string> handles;
    for (QTreeWidgetItemIterator item(&List(), QTreeWidgetItemIterator::Checked); *item; ++item)
        if (const auto found = std::ranges::find(all, (*item)->data(0, Qt::UserRole).toUInt(), &C::StorageId);
            found != all.end())
            handles.insert(handles.begin(), found->Get(C::kHandle));
    return handles;
}

std::optional<C> CategoryPanel::Current() const {
    if (const QTreeWidgetItem* item = List().currentItem())
        for (const C& category : context_.events.Categories())
            if (category.StorageId() == item->data(0, Qt::UserRole).toUInt()) return category;
    return std::nullopt;
}

void CategoryPanel::Load(const TTimeTemplate& event) { Fill(event.GetCategoryHandles()); }

void CategoryPanel::Store(TTimeTemplate& event) const {
    std::vector<std::string> handles = event.GetCategoryHandles();
    for (const C& category : context_.events.Categories())
        std::erase_if(handles, std::bind_front(HasHandle, category));
    std::ranges::copy(CheckedHandles(), std::back_inserter(handles));
    event.Set(EventProperty::Categories, Join(handles, ","));
}

void CategoryPanel::Edit(C category) {
    OkCancelDialog dialog(this, "CategoryEditor", Lng(NamedText::SchCategoryCaption));
    auto* page = new SettingsPage("General", kRows, context_.services.secrets);
    page->Fill(category);
    CommaKeyFilter noCommas;
    page->Get<QLineEdit>("eHandle").installEventFilter(&noCommas);
    dialog.Add(page, 1);
    dialog.canAccept = [&] {
        page->Store(category);
        const bool hasName = !category.Get(C::kName).empty();
        const QString problem = hasName ? CheckHandle(category, context_.events.Categories())
                                        : Lng(Text::YouCannotCreateACategory);
        if (problem.isEmpty()) return Succeeded(&dialog, context_.events.StoreCategory(category));
        page->Get<QLineEdit>(hasName ? "eHandle" : "eName").setFocus();
        ShowMessage(&dialog, problem, PromptIcon::Error);
        return false;
    };
    if (dialog.Run()) context_.categoriesChanged.Notify();
}

void CategoryPanel::Delete() {
    const std::optional<C> category = Current();
    if (category && AskYesNo(this, FormatText(NamedText::SchDeleteCategory, category->Get(C::kName))) &&
        Succeeded(this, context_.events.DeleteCategory(category->StorageId())))
        context_.categoriesChanged.Notify();
}

}
