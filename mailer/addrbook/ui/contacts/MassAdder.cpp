#include "addrbook/ui/contacts/MassAdder.h"

#include <QMenu>
#include <QPushButton>
#include <QVBoxLayout>
#include <map>

#include "addrbook/ui/contacts/BookDialogs.h"
#include "addrbook/ui/contacts/EntryEditor.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "core/Unicode.h"
#include "ui/base/OutsideText.h"
#include "ui/tree/XTreeView.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;

constexpr int kName = 112, kAddress = 113, kBook = 114, kGroups = 115;

}

std::string TABMassAdder::Row::Cell(int column) const {
    return column == kName ? name : column == kAddress ? address : column == kGroups ? groups : book->Name();
}

class TABMassAdder::TXTAddrAddColumns final : public TXTVColumns {
public:
    QString GetText(TreeNode, NodeData data, int columnId) const override {
        return ToQt(data.To<Row>()->Cell(columnId));
    }
};

TABMassAdder::TABMassAdder(BookContext& context, QWidget* owner, const std::vector<NameAndAddress>& addresses,
                           const BookPtr& defaultBook)
    : OkCancelDialog(owner, "ABMassAdder", Lng(AbMassAdderCaption)),
      context_(context),
      view_(Named<TXTreeView>("xtList")) {
    view_->setAccessibleName(Lng(Text::Addresses));
    view_->SetColumns(std::make_unique<TXTAddrAddColumns>());
    view_->SetOptions(xtoMultiSelect | xtoQuickSearch | xtoHeaderHotTrack | xtoHeaderClickSort);
    view_->SetShowHeader(true);
    view_->SetCheckboxes(true);
    TXTVColumns& columns = view_->Columns();
    columns.AddColumn(kName, 150, Lng(Text::ContactNameColumn));
    columns.AddColumn(kAddress, 190, Lng(Text::EMailAddress));
    columns.AddColumn(kGroups, 110, Lng(Text::Groups));
    columns.AddColumn(kBook, 160, Lng(Text::AddressBookColumn));
    columns.SetStretchedColumn(kAddress, kName);
    {
        TXTVNodes& nodes = view_->Nodes();
        const TreeUpdate update(nodes);
        for (const auto& [name, address] : addresses) {
            const Contact known = context.books.FindItemByAddress(address);
            Row& row = rows_.emplace_back(Row{name, address, known ? known.GetField(Field::Groups) : "",
                                              known ? known.book : defaultBook, known});
            const TreeNode node = nodes.AddChild(kNoNode, &row);
            nodes.SetHasCheckBox(node, true);
            nodes.SetChecked(node, !known);
        }
    }
    columns.onSortChanged = [this](const std::vector<int>&) { Sort(); };
    columns.SetSortOrder({kName});

    auto* line = new QHBoxLayout;
    auto* beside = new QVBoxLayout;
    Content().addLayout(line);
    line->addWidget(view_, 1);
    line->addLayout(beside);
    AddButtons(*beside);
    view_->SelectNode(view_->Nodes().RowToNode(0));
    view_->setFocus();
    canAccept = [this] { return AddChecked(); };
    resize(840, 440);
}

void TABMassAdder::AddButtons(QBoxLayout& beside) {
    QPushButton* group = MakeButton("bGroup", AbGroupsButton, [this] { ChooseGroups(); });
    QPushButton* book = MakeButton("bBook", AbBookButton, [] {});
    QPushButton* edit = MakeButton("bEdit", AbEditButton, [this] {
        for (Row* row : Selected()) Edit(*row);
    });
    book->setMenu(Named<QMenu>("mBooks", book));
    for (const BookPtr& each : context_.OrdinaryBooks())
        book->menu()->addAction(LiteralCaption(ToQt(each->Name())), this, [this, each] { SetBook(each); });
    for (QPushButton* button : {group, book, edit}) {
        beside.addWidget(button);
        connect(view_, &TXTreeView::SelectionChanged, button,
                [this, button] { button->setEnabled(view_->Nodes().SelectedCount() > 0); });
    }
    connect(view_, &TXTreeView::ItemActivated, edit, &QPushButton::click);
    beside.addStretch();
    beside.addWidget(
        MakeButton("bSelectAll", AbSelectAll, [this] { view_->Nodes().SetCheckedTree(kNoNode, true); }));
    beside.addWidget(
        MakeButton("bUnselectAll", AbDeselectAll, [this] { view_->Nodes().SetCheckedTree(kNoNode, false); }));
}

std::vector<TABMassAdder::Row*> TABMassAdder::Selected() const {
    std::vector<Row*> rows;
    for (const TreeNode node : view_->Nodes().GetSelected())
        rows.push_back(view_->Nodes().GetData(node).To<Row>());
    return rows;
}

void TABMassAdder::Sort() {
    const int key = view_->Columns().PrimarySortKey();
    view_->Nodes().SortChildren(kNoNode, false, [key](NodeData first, NodeData second) {
        const Row &a = *first.To<Row>(), &b = *second.To<Row>();
        const int order = CompareText(a.Cell(std::abs(key)), b.Cell(std::abs(key)));
        return order != 0 ? (order < 0) == (key > 0) : CompareText(a.name, b.name) < 0;
    });
}

void TABMassAdder::SetBook(const BookPtr& book) {
    for (Row* row : Selected()) {
        if (std::exchange(row->book, book) == book) continue;
        // The groups will replace those of a contact that the book already has.
        const std::vector<ContactPtr> known = book->Contents()->FindByAddress(row->address);
        row->groups = known.empty() ? "" : Contact{book, known[0]}.GetField(Field::Groups);
    }
    view_->viewport()->update();
}

// Groups belong to one book, so the rows go to the book whose groups were chosen.
void TABMassAdder::ChooseGroups() {
    if (Selected().empty()) return;
    const BookPtr book = Selected().front()->book;
    const auto groups = ChooseGroupsOf(context_, this, book, Selected().front()->groups);
    if (!groups) return;
    SetBook(book);
    for (Row* row : Selected()) row->groups = *groups;
}

void TABMassAdder::Edit(Row& row) {
    if (row.editor) return row.editor->activateWindow();
    auto* editor = new TAddressEditor(context_, nullptr);
    const auto known =
        row.existing ? row.existing.book->Contents()->FindByAddress(row.address) : std::vector<ContactPtr>();
    if (known.empty())
        editor->LoadNew(row.name, row.address, row.book, row.groups);
    else
        editor->LoadEntry(*known[0], row.existing.book);
    row.editor = editor;
    connect(editor, &QDialog::accepted, this,
            [this, &row] { view_->Nodes().DeleteNode(view_->Nodes().FindNodeByData(&row)); });
    context_.Show(editor);
}

bool TABMassAdder::AddChecked() {
    std::map<BookPtr, std::vector<Row*>> byBook;
    for (const NodeData data : view_->Nodes().GetCheckedList())
        byBook[data.To<Row>()->book].push_back(data.To<Row>());
    for (const auto& [book, rows] : byBook) {
        const Status done = book->Edit([&rows = rows](BookEdit& edit) -> Status {
            for (const Row* row : rows) {
                const std::vector<ContactPtr> known = edit.Contents().FindByAddress(row->address);
                const auto id =
                    known.empty() ? edit.AddItem(TAddressItem(row->name, row->address)) : known[0]->id;
                if (!id) return id.error();
                edit.SetGroupsText(*id, row->groups);
            }
            return {};
        });
        if (!done)
            return Succeeded(this,
                             Error(done.error().kind,
                                   FormatText(Text::CouldNotAddAddressEntry, rows[0]->name, rows[0]->address),
                                   done.error().text));
        for (const Row* row : rows)
            if (row->editor) row->editor->reject();
    }
    return true;
}

}
