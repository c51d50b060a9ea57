#include "addrbook/ui/contacts/BookTree.h"

#include <QVBoxLayout>
#include <algorithm>

#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Unicode.h"
#include "ui/base/Glyphs.h"

namespace mailer::addrbook {

namespace {

// A group whose parent is missing, or whose chain of parents is a cycle, is shown at the top.
EntryId ShownParent(const BookContents& contents, const TAddressGroup& group) {
    const std::vector<GroupPtr> ancestors = contents.Ancestors(group);
    return ancestors.empty() || contents.FindGroup(ancestors.back()->parent) ? kNoEntry : group.parent;
}

}

class BookTree::NameColumn final : public TXTVColumns {
public:
    explicit NameColumn(const BookTree& tree) : tree_(tree) {}

    QString GetText(TreeNode, NodeData data, int) const override {
        const BookPlace place = tree_.PlaceOf(data);
        if (!place.book) return {};
        const GroupPtr group = place.book->Contents()->FindGroup(place.group);
        return ToQt(!group                         ? place.book->Name()
                    : group->DisplayName().empty() ? group->Handle()
                                                   : group->DisplayName());
    }

    void GetCellLook(TreeNode, NodeData data, int, TreeLook& look) const override {
        const BookPlace place = tree_.PlaceOf(data);
        if (!place.book) return;
        const auto contents = place.book->Contents();
        look.glyph = Glyph(place.group != kNoEntry                 ? "AddrBookGroup"
                           : contents->properties.IsDeletedItems() ? "user_trash"
                           : contents->properties.directory.inUse  ? "network_server"
                                                                   : "view_pim_contacts",
                           GlyphTone::Grey);
    }

    bool AllowDblClickExpand() const override { return false; }

private:
    const BookTree& tree_;
};

BookTree::BookTree() {
    setObjectName("xtBooks");
    setAccessibleName(Lng(NamedText::AbBooksAndGroups));
    SetColumns(std::make_unique<NameColumn>(*this));
    SetOptions(xtoQuickSearch | xtoDrawTreeLines);
    SetShowHeader(false);
    Columns().AddColumn(1);
    Columns().SetStretchedColumn(1);
}

NodeData BookTree::KeyOf(const BookPlace& place) {
    auto at = std::ranges::find(books_, place.book);
    if (at == books_.end()) at = books_.insert(at, place.book);
    return NodeData(std::uint64_t(at - books_.begin() + 1) << 32 | static_cast<std::uint32_t>(place.group));
}

BookPlace BookTree::PlaceOf(NodeData data) const {
    if (!data) return {};
    return {books_[(data.Key() >> 32) - 1], static_cast<EntryId>(data.Key())};
}

bool BookTree::Select(const BookPlace& place) {
    const TreeNode node = Nodes().FindNodeByData(KeyOf(place));
    if (node) SelectNode(node);
    return node != kNoNode;
}

void BookTree::FillBookTree(const std::vector<BookPtr>& books, bool withGroups) {
    const BookPlace selected = Current();
    {
        const TreeUpdate update(Nodes());
        std::vector<NodeData> keys;
        for (const BookPtr& book : books) keys.push_back(KeyOf({book}));
        Nodes().AssignChildren(kNoNode, keys);
        for (TreeNode node = Nodes().GetFirstChild(kNoNode); node && withGroups;
             node = Nodes().GetNextSibling(node)) {
            const auto contents = PlaceOf(Nodes().GetData(node)).book->Contents();
            std::vector<GroupPtr> groups = contents->Groups();
            std::ranges::stable_sort(groups, [](const GroupPtr& a, const GroupPtr& b) {
                return CompareText(a->DisplayName(), b->DisplayName()) < 0;
            });
            FillGroups(node, *contents, groups);
        }
    }
    if ((!selected.book || Current() != selected) && !Select(selected) && !Select({selected.book}) &&
        !books.empty())
        Select({books[0]});
    viewport()->update();
}

void BookTree::FillGroups(TreeNode node, const BookContents& contents, const std::vector<GroupPtr>& sorted) {
    const BookPlace place = PlaceOf(Nodes().GetData(node));
    const bool hadChildren = Nodes().HasChildren(node);
    std::vector<NodeData> keys;
    for (const GroupPtr& group : sorted)
        if ((place.group == kNoEntry || group->parent == place.group) &&
            ShownParent(contents, *group) == place.group)
            keys.push_back(KeyOf({place.book, group->id}));
    Nodes().AssignChildren(node, keys);
    if (!hadChildren && !keys.empty()) Nodes().Expand(node);
    for (TreeNode child = Nodes().GetFirstChild(node); child; child = Nodes().GetNextSibling(child))
        FillGroups(child, contents, sorted);
}

BookPlace AskForPlace(BookContext& context, QWidget* owner, TextId caption, bool withGroups) {
    OkCancelDialog dialog(owner, "BookPlaceSelector", Lng(caption));
    dialog.setWindowTitle(Lng(caption).remove(u'&'));
    auto* tree = new BookTree;
    dialog.Content().addWidget(tree);
    tree->FillBookTree(context.OrdinaryBooks(), withGroups);
    tree->setFocus();
    QObject::connect(tree, &TXTreeView::ItemActivated, &dialog, &QDialog::accept);
    dialog.resize(360, 380);
    return dialog.exec() == QDialog::Accepted ? tree->Current() : BookPlace();
}

}
