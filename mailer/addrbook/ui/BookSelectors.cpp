#include "addrbook/ui/BookSelectors.h"

#include <QHeaderView>
#include <QLabel>
#include <QTreeWidget>
#include <algorithm>

#include "addrbook/ui/TextNames.h"
#include "core/NameList.h"
#include "core/Unicode.h"
#include "ui/base/Lng.h"
#include "ui/controls/LayoutTree.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/tree/CheckListBox.h"

namespace mailer::addrbook {

std::optional<std::vector<BookPtr>> SelectBooks(QWidget* owner, const std::vector<BookPtr>& books,
                                                const std::vector<BookPtr>& checked) {
    OkCancelDialog dialog(owner, "BookSelector", Lng(NamedText::BookSelectorTitle));
    auto* list = new TXTVCheckListBox;
    list->setObjectName("lItems");
    for (const BookPtr& book : books)
        list->AddItem(QString::fromStdString(book->Name()), {}, std::ranges::count(checked, book) > 0);
    auto* label = new QLabel(Lng(NamedText::BookSelectorBooks));
    label->setBuddy(list);
    dialog.Add(label);
    dialog.Add(list, 1);
    dialog.AddButton("bSelectAll", Lng(NamedText::BookSelectorAll), [list] { list->CheckAll(true); });
    dialog.AddButton("bUnselectAll", Lng(NamedText::BookSelectorNone), [list] { list->CheckAll(false); });
    if (!dialog.Run()) return std::nullopt;
    std::vector<BookPtr> chosen;
    for (int line = 0; line < list->Count(); ++line)
        if (list->IsChecked(line)) chosen.push_back(books[line]);
    return chosen;
}

std::optional<std::string> SelectGroups(QWidget* owner, const std::vector<BookPtr>& books,
                                        const std::string& groups,
                                        const std::function<GroupPtr(QWidget* owner)>& createGroup) {
    enum Column { Name, Handle, Book };
    OkCancelDialog dialog(owner, "GroupSelector", Lng(NamedText::GroupSelectorTitle));
    QTreeWidget* list = MakeTree("lvGroups", {Lng(Text::NameCaption), Lng(NamedText::GroupSelectorHandle),
                                              Lng(NamedText::GroupSelectorBook)});
    list->setRootIsDecorated(false);
    list->setColumnHidden(Book, books.size() == 1);
    list->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    dialog.Add(list, 1);

    const auto addLine = [list](const TAddressGroup& group, const TAddressBook& book, bool checked) {
        auto* line = new QTreeWidgetItem(
            list, {QString::fromStdString(group.DisplayName()), QString::fromStdString(group.Handle()),
                   QString::fromStdString(book.Name())});
        line->setCheckState(Name, checked ? Qt::Checked : Qt::Unchecked);
        return line;
    };
    const std::vector<std::string> named = SplitNameList(FoldCase(groups), '+');
    const auto isNamed = [&](const TAddressGroup& group) {
        return std::ranges::any_of(named, [&](const std::string& name) {
            return name == FoldCase(group.Handle()) || name == FoldCase(group.DisplayName());
        });
    };
    for (const BookPtr& book : books) {
        const auto contents = book->Contents();
        for (const GroupPtr& group : contents->Groups()) addLine(*group, *book, isNamed(*group));
    }

    const auto checkAll = [list](Qt::CheckState state) {
        for (int i = 0; i < list->topLevelItemCount(); ++i) list->topLevelItem(i)->setCheckState(Name, state);
    };
    dialog.AddButton("bSelect", Lng(NamedText::BookSelectorAll), [&] { checkAll(Qt::Checked); });
    dialog.AddButton("bUnselect", Lng(NamedText::BookSelectorNone), [&] { checkAll(Qt::Unchecked); });
    if (createGroup && books.size() == 1)
        dialog.AddButton("bNew", Lng(NamedText::GroupSelectorNew), [&] {
            if (const GroupPtr group = createGroup(&dialog))
                list->setCurrentItem(addLine(*group, *books[0], true));
        });
    if (!dialog.Run()) return std::nullopt;
    std::vector<std::string> handles;
    for (int i = 0; i < list->topLevelItemCount(); ++i)
        if (const QTreeWidgetItem& line = *list->topLevelItem(i); line.checkState(Name) == Qt::Checked)
            if (std::string handle = line.text(line.text(Handle).isEmpty() ? Name : Handle).toStdString();
                std::ranges::count(handles, handle) == 0)
                handles.push_back(std::move(handle));
    return JoinNameList(handles, '+');
}

}
