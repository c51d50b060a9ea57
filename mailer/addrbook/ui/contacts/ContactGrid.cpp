#include "addrbook/ui/contacts/ContactGrid.h"

#include <QDate>
#include <QKeyEvent>
#include <QLineEdit>
#include <QLocale>
#include <QMenu>
#include <algorithm>

#include "addrbook/formats/Dates.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/BookContext.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/SearchFolding.h"
#include "core/Unicode.h"
#include "ui/base/Glyphs.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/tree/InplaceEditor.h"

namespace mailer::addrbook {

namespace {

constexpr int kColumnOffset = 101; // A column's number is its field code plus this.

struct ColumnInfo {
    int code;
    TextId caption;
    int width = 0; // 0 for a column that is hidden at first
};
constexpr ColumnInfo kColumns[] = {
    {Field::DisplayName, Text::NameCaption, 200},
    {Field::Email, Text::EMail, 200},
    {Field::Company, Text::Company, 120},
    {Field::Groups, Text::Group, 110},
    {Field::Favourite, Text::Favourite, 40},
    {Field::Handle, Text::Handle},
    {Field::HomePhone, Text::Phone},
    {Field::Mobile, Text::Mobile},
    {Field::HomeFax, Text::Fax},
    {Field::HomeStreet, Text::Address},
    {Field::HomeCity, Text::City},
    {Field::HomeState, Text::State},
    {Field::HomeZip, Text::ZIP},
    {Field::HomeCountry, Text::Country},
    {Field::HomePage, Text::Homepage},
    {Field::JobTitle, Text::JobTitle},
    {Field::Department, Text::Department},
    {Field::Office, Text::Office},
    {Field::WorkPhone, Text::BPhone},
    {Field::WorkFax, Text::BFax},
    {Field::Pager, Text::Pager},
    {Field::WorkStreet, Text::BAddress},
    {Field::WorkCity, Text::BCity},
    {Field::WorkState, Text::BState},
    {Field::WorkZip, Text::BZIP},
    {Field::WorkCountry, Text::BCountry},
    {Field::WorkPage, Text::BHomepage},
    {Field::Birthday, Text::Birthday},
    {Field::NamePrefix, Text::NamePrefix},
    {Field::NameSuffix, Text::NameSuffix},
    {Field::Notes, Text::MemoCaption},
    {Field::HasTemplates, Text::PersTempl},
    {Field::Photo, Text::Photo},
    {Field::Certificate, Text::Cert},
};

// Returns nothing unless the field's column shows a check mark.
std::optional<bool> MarkOf(const TAddressItem& contact, int code) {
    switch (code) {
        case Field::Favourite:
            return contact.HasFlag(ContactFlag::Favourite);
        case Field::HasTemplates:
            return contact.HasFlag(ContactFlag::OwnTemplates);
        case Field::Photo:
            return contact.HasPhoto();
        case Field::Certificate:
            return contact.HasCertificate();
        default:
            return std::nullopt;
    }
}

std::string FieldOf(const Contact& contact, int code) {
    return contact.book ? contact.GetField(code) : contact->GetField(code);
}

std::optional<std::chrono::year_month_day> ParseTypedDate(const QString& text) {
    for (const auto format : {QLocale::LongFormat, QLocale::ShortFormat})
        if (const QDate date = QLocale().toDate(text, format); date.isValid())
            return std::chrono::year(date.year()) / date.month() / date.day();
    return ParseBirthday(text.toStdString());
}

// Offers other values for the text of a cell's editor. Its button and Alt+Down list them. The space bar,
// Ctrl+Enter and a double click take the next one.
class Alternatives final : public QObject {
public:
    Alternatives(QLineEdit& edit, const std::vector<std::string>& texts) : QObject(&edit), edit_(edit) {
        auto* menu = new QMenu(&edit);
        for (const std::string& text : texts) {
            texts_.append(ToQt(text));
            menu->addAction(LiteralCaption(texts_.back()), this, [this, i = texts_.size() - 1] { Take(i); });
        }
        QAction* open = edit.addAction(Glyph("arrow_down"), QLineEdit::TrailingPosition);
        open->setShortcut(QKeyCombination(Qt::ALT, Qt::Key_Down));
        connect(open, &QAction::triggered, menu,
                [&edit, menu] { menu->popup(edit.mapToGlobal(edit.rect().bottomLeft())); });
        // The list would take a key for its own Enter, which stores the text.
        auto* next = new QAction(&edit);
        next->setShortcuts(
            {QKeyCombination(Qt::CTRL, Qt::Key_Return), QKeyCombination(Qt::CTRL, Qt::Key_Enter)});
        next->setShortcutContext(Qt::WidgetShortcut);
        connect(next, &QAction::triggered, this, &Alternatives::TakeNext);
        connect(&edit, &QLineEdit::textEdited, this, [this] { isTyped_ = true; });
        edit.addAction(next);
        edit.installEventFilter(this);
    }

protected:
    bool eventFilter(QObject*, QEvent* event) override {
        const auto* key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event) : nullptr;
        const bool isSpace = key && key->key() == Qt::Key_Space && !key->modifiers();
        const bool isDoubleClick = event->type() == QEvent::MouseButtonDblClick &&
                                   static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton;
        return (isSpace || isDoubleClick) && TakeNext();
    }

private:
    // Returns false if the user has typed the text, which must stay.
    bool TakeNext() {
        // Undo selects the address that it brings back, which a space would then erase.
        const bool isKept = isTyped_ && edit_.selectedText() != edit_.text();
        const qsizetype present = isKept ? -1 : texts_.indexOf(edit_.text());
        if (present >= 0) Take((present + 1) % texts_.size());
        return present >= 0;
    }
    void Take(qsizetype index) {
        edit_.selectAll();
        edit_.insert(texts_[index]); // Unlike setText, this can be undone.
        isTyped_ = false;
    }

    QLineEdit& edit_;
    QStringList texts_;
    bool isTyped_ = false; // since an address was taken
};

}

QString FieldCaption(int code) {
    const auto* column = std::ranges::find(kColumns, code, &ColumnInfo::code);
    return Lng(column == std::end(kColumns) ? Text::EMail : column->caption);
}

QString BirthdayText(const TAddressItem& contact) {
    const auto day = contact.GetBirthday();
    if (!day) return {};
    return QLocale().toString(QDate(int(day->year()), unsigned(day->month()), unsigned(day->day())));
}

class TAddressBookGrid::FieldColumns final : public TXTVColumns {
public:
    explicit FieldColumns(TAddressBookGrid& grid) : grid_(grid) {}

    QString GetText(TreeNode, NodeData data, int columnId) const override {
        const Contact contact = grid_.EntryOf(data);
        const int code = columnId - kColumnOffset;
        if (!contact) return {};
        if (const auto mark = MarkOf(*contact.item, code)) return *mark ? FieldCaption(code) : QString();
        if (code == Field::Birthday) return BirthdayText(*contact.item);
        return ToQt(std::string(CutUtf8(FieldOf(contact, code), kMaxCellText))).simplified();
    }

    void GetCellLook(TreeNode, NodeData data, int columnId, TreeLook& look) const override {
        if (const Contact contact = grid_.EntryOf(data); contact && columnId == GetColumnKey(0))
            look.glyph = Glyph(GlyphNameOf(*contact.item), GlyphTone::Grey);
    }

    void DrawCell(QPainter& painter, const TreeCell& cell) const override {
        const Contact contact = grid_.EntryOf(cell.data);
        const auto mark = contact ? MarkOf(*contact.item, cell.columnId - kColumnOffset) : std::nullopt;
        if (!mark) return TXTVColumns::DrawCell(painter, cell);
        if (!*mark) return;
        QRect box(0, 0, kMarkSize, kMarkSize);
        box.moveCenter(cell.rect.center());
        const bool isHighlighted = cell.states.testFlags(xdsSelected | xdsFocusOn);
        Glyph(cell.columnId == Field::Favourite + kColumnOffset ? "rating" : "dialog_ok", GlyphTone::Grey)
            .paint(&painter, box, Qt::AlignCenter, isHighlighted ? QIcon::Selected : QIcon::Normal);
    }

    QString GetCaption(int columnId) const override { return FieldCaption(columnId - kColumnOffset); }
    QIcon GetCaptionGlyph(int columnId) const override {
        return columnId == Field::Favourite + kColumnOffset ? Glyph("rating", GlyphTone::Grey) : QIcon();
    }
    int DefaultWidth(int) const override { return 110; }

    std::unique_ptr<TXTInplaceEditor> GetEditor(QWidget& parent, TreeNode, NodeData data,
                                                int columnId) override {
        const Contact contact = grid_.EntryOf(data);
        const int code = columnId - kColumnOffset;
        if (!contact || !contact.book || MarkOf(*contact.item, code)) return nullptr;
        const QString text =
            code == Field::Birthday ? BirthdayText(*contact.item) : ToQt(contact.GetField(code));
        if (text.contains(u'\n') || text.contains(u'\r')) return nullptr; // One line cannot hold it.
        auto editor = std::make_unique<TXTInplaceTextEditor>(
            parent, text, std::bind_front(&TAddressBookGrid::StoreCellText, &grid_, contact, code));
        if (code == Field::Email && contact->Addresses().size() > 1)
            new Alternatives(static_cast<QLineEdit&>(editor->Widget()), contact->Addresses());
        return editor;
    }

private:
    static constexpr int kMarkSize = 16;
    static constexpr std::size_t kMaxCellText = 800;

    TAddressBookGrid& grid_;
};

TAddressBookGrid::TAddressBookGrid() {
    setObjectName("Grid");
    setAccessibleName(Lng(NamedText::AbContacts));
    SetColumns(std::make_unique<FieldColumns>(*this));
    SetOptions(xtoMultiSelect | xtoQuickSearch | xtoHeaderHotTrack | xtoHeaderClickSort | xtoMoveColumns);
    SetShowHeader(true);
    SetSearchAnywhere(true);
    SetEveryClickCounts(true);
    SetEditsRowByRow(true);
    for (const ColumnInfo& column : kColumns) Columns().AddColumn(column.code + kColumnOffset, column.width);
    Columns().SetStretchedColumn(Field::DisplayName + kColumnOffset, Field::Email + kColumnOffset);
    Columns().onSortChanged = [this](const std::vector<int>&) {
        Sort();
        ScrollToFocused();
    };
    SetSort(Field::DisplayName, false);
    connect(this, &TXTreeView::ItemClicked, this, [this](TreeNode node, int columnId, TreePart) {
        if (columnId == Field::Favourite + kColumnOffset) ToggleFavourite(Nodes().GetData(node));
    });
}

Contact TAddressBookGrid::EntryOf(NodeData data) const {
    const auto found = entries_.find(data.Key());
    return found == entries_.end() ? Contact() : found->second;
}

NodeData TAddressBookGrid::KeyOf(const BookPtr& book, EntryId id) {
    auto at = std::ranges::find(books_, book);
    if (at == books_.end()) at = books_.insert(at, book);
    return NodeData(std::uint64_t(at - books_.begin() + 1) << 32 | static_cast<std::uint32_t>(id));
}

void TAddressBookGrid::SetEntries(std::vector<Contact> contacts) {
    entries_.clear();
    entries_.reserve(contacts.size());
    for (Contact& contact : contacts) {
        const NodeData key = KeyOf(contact.book, contact->id);
        entries_[key.Key()] = std::move(contact);
    }
    Sort();
}

void TAddressBookGrid::Filter(const QString& text) {
    filter_ = FoldForSearch(Trim(text.toStdString()));
    ShowRows();
}

void TAddressBookGrid::SetSort(int code, bool descending) {
    Columns().SetSortOrder({(code + kColumnOffset) * (descending ? -1 : 1)});
}

void TAddressBookGrid::Sort() {
    struct Row {
        std::string key;
        const StoredContact* contact;
        std::uint64_t data;
    };
    const int code = std::abs(Columns().PrimarySortKey()) - kColumnOffset;
    std::vector<Row> rows;
    rows.reserve(entries_.size());
    for (const auto& [data, contact] : entries_) {
        const auto mark = MarkOf(*contact.item, code);
        std::string key = mark ? (*mark ? "1" : "0") : SortKey(FieldOf(contact, code));
        if (code != Field::DisplayName) key.append(1, '\0').append(SortKey(contact->DisplayName()));
        rows.push_back({std::move(key), contact.item.get(), data});
    }
    std::ranges::sort(rows, [](const Row& a, const Row& b) {
        int order = a.key.compare(b.key);
        if (order == 0) order = CompareText(a.contact->GetDefaultAddress(), b.contact->GetDefaultAddress());
        return order != 0 ? order < 0 : a.data < b.data;
    });
    if (Columns().PrimarySortKey() < 0) std::ranges::reverse(rows);
    order_.clear();
    for (const Row& row : rows) order_.emplace_back(row.data);
    ShowRows();
}

void TAddressBookGrid::ShowRows() {
    std::vector<NodeData> shown = order_;
    if (!filter_.empty())
        std::erase_if(shown, [&](NodeData data) {
            return entries_.at(data.Key()).item->searchText.find(filter_) == std::string::npos;
        });
    SetEmptyState(Glyph("view_pim_contacts", GlyphTone::Grey),
                  Lng(order_.empty() ? emptyText : NamedText::AbNoMatches));
    const int row = Nodes().NodeToRow(GetFocused());
    Nodes().AssignChildren(kNoNode, shown);
    if (Nodes().SelectedCount() == 0 && !shown.empty())
        Nodes().SelectRow(filter_.empty() ? std::max(row, 0) : 0, TXTVNodes::Select::SelectAndFocus);
    viewport()->update();
}

std::vector<Contact> TAddressBookGrid::GetSelected() const {
    std::vector<Contact> contacts;
    for (const TreeNode node : Nodes().GetSelected()) contacts.push_back(EntryOf(Nodes().GetData(node)));
    return contacts;
}

bool TAddressBookGrid::SelectEntry(const BookPtr& book, EntryId id) {
    const TreeNode node = Nodes().FindNodeByData(KeyOf(book, id));
    if (node) SelectNode(node);
    return node != kNoNode;
}

bool TAddressBookGrid::StoreCellText(const Contact& contact, int code, const QString& text) {
    const std::string typed = text.trimmed().toStdString();
    TAddressItem edited = *contact.item;
    if (code == Field::Birthday) {
        const auto date = ParseTypedDate(text.trimmed());
        if (!date && !typed.empty()) return Succeeded(this, Error(FormatText(NamedText::AbNotADate, typed)));
        edited.SetBirthday(date);
    } else if (code == Field::Groups) {
        return Succeeded(this, contact.book->Edit([&](BookEdit& edit) {
            const Status known = CheckGroupList(edit.Contents(), typed);
            if (known) edit.SetGroupsText(contact->id, typed);
            return known;
        }));
    } else {
        edited.SetField(code, typed);
        if (code == Field::DisplayName) edited.SetField(Field::DisplayStyle, "0");
    }
    if (!Succeeded(this, StatusOf(contact.book->Update(*contact.item, edited)))) return false;
    if (onEdited) onEdited(*contact.item, edited);
    return true;
}

void TAddressBookGrid::ToggleFavourite(NodeData data) {
    const Contact contact = EntryOf(data);
    if (!contact || !contact.book) return;
    TAddressItem edited = *contact.item;
    edited.SetFlag(ContactFlag::Favourite, !contact->HasFlag(ContactFlag::Favourite));
    Succeeded(this, StatusOf(contact.book->Update(*contact.item, edited)));
}

void TAddressBookGrid::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Space && event->modifiers() == Qt::ShiftModifier)
        return ToggleFavourite(GetFocusedData());
    TXTreeView::keyPressEvent(event);
}

void TAddressBookGrid::LoadLayout(FormIntegers& stored) {
    for (int position = 0; position < Columns().Count(); ++position) {
        const std::string number = std::to_string(position);
        const int from = Columns().FindColumn(stored.Read("Column" + number, 0));
        if (from < position) break;
        Columns().MoveColumn(from, position);
        Columns().SetWidth(position, stored.Read("Width" + number, Columns().GetWidth(position)));
    }
    if (const int key = stored.Read("Sort", 0); Columns().FindColumn(std::abs(key)) >= 0)
        Columns().SetSortOrder({key});
}

void TAddressBookGrid::SaveLayout(FormIntegers& stored) const {
    for (int position = 0; position < Columns().Count(); ++position) {
        stored.Write("Column" + std::to_string(position), Columns().GetColumnKey(position));
        stored.Write("Width" + std::to_string(position), Columns().GetWidth(position));
    }
    stored.Write("Sort", Columns().PrimarySortKey());
}

}
