/*
 * Turns the links of an event into rows that can be edited, and back into text with one link to a
 * line. Each row keeps its link under Qt::UserRole of column 0, and GetLinks, copying and editing
 * read it from there, not from the visible cells. Pasting, the file dialog, the prompt for a URL
 * and the address picker produce the same kind of text and hand it to AddLinks. A document panel
 * that is hidden when SetLinks is called keeps the text in unlisted_ until showEvent makes the
 * rows.
 */
#include "organizer/ui/events/LinkPanels.h"

#include <QClipboard>
#include <QDateTime>
#include <QFileInfo>
#include <QGuiApplication>
#include <QInputDialog>
#include <QMenu>
#include <QPushButton>
#include <QTreeWidget>
#include <utility>

#include "core/Ascii.h"
#include "message/rfc822/AddressList.h"
#include "message/text/Url.h"
#include "organizer/ui/Controls.h"
#include "organizer/ui/events/TextNames.h"
#include "ui/base/Clipboard.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/AddressWindows.h"

namespace mailer::organizer {

namespace {

QString Qs(std::string_view text) { return QString::fromUtf8(text.data(), std::ssize(text)); }

// Works for both kinds of row: DocumentItem answers this role from link_, and the rows of persons
// get the value in AddLinks.
std::string LinkOf(const QTreeWidgetItem& item) {
    return item.data(0, Qt::UserRole).toByteArray().toStdString();
}

// Returns the texts of DocumentItem's cells.
QStringList DescribeDocument(const std::string& link) {
    const auto url = ParseURL(link);
    // A line without a colon gets no name here, so the last line of this function shows the line
    // itself instead.
    const QString name = link.find(':') == link.npos ? QString() : Qs(url->GetDisplayText()).trimmed();
    QString date, size;
    // The cast gives null for links that are not files. Date and size stay empty for those, and
    // also for a path that is missing or is a directory.
    if (const auto* file = dynamic_cast<const TURLFile*>(url.get()))
        if (const QFileInfo info(file->path); info.isFile()) {
            date = QLocale().toString(info.lastModified(), QLocale::ShortFormat);
            size = QLocale().toString(info.size());
        }
    // The order must match DocumentItem::Cell, because data() uses those values as indexes into
    // this list.
    return {name.isEmpty() ? Qs(link) : name, date, size, Qs(link)};
}

}

// The link is copied, but columns is only a view. The array behind it must outlive the item, which
// is why AddLinks passes a static one.
DocumentItem::DocumentItem(std::string_view link, std::span<const Cell> columns)
    : link_(link.data(), std::ssize(link)), columns_(columns) {}

QList<QTreeWidgetItem*> DocumentItem::MakeItems(std::string_view links, std::span<const Cell> columns) {
    QList<QTreeWidgetItem*> items;
    for (const std::string_view line : SplitLines(links))
        if (!Trim(line).empty()) items.push_back(new DocumentItem(line, columns));
    return items;
}

// Qt::UserRole returns the link for whatever column is asked, without making the texts. Reading
// all links of a long list therefore touches no file.
QVariant DocumentItem::data(int column, int role) const {
    if (role == Qt::UserRole) return link_;
    // A negative column turns into a huge unsigned number, so this one comparison rejects both
    // ends of the range.
    if (role != Qt::DisplayRole || std::size_t(column) >= columns_.size())
        return QTreeWidgetItem::data(column, role);
    // DescribeDocument returns four texts for any link, so an empty list can only mean that they
    // have not been made. Once made they are kept, and a later change of the file does not show in
    // this item.
    if (cells_.isEmpty()) cells_ = DescribeDocument(link_.toStdString());
    return cells_[columns_[std::size_t(column)]];
}

// One line can give several rows: a mailto link with two addresses in "to" and one in "cc" gives
// three. Each of them gets a new link of its own with just the name and the address, so that it
// can be edited or deleted alone.
std::vector<LinkRow> DescribePersons(std::string_view links) {
    std::vector<LinkRow> rows;
    for (const std::string_view line : SplitLines(links)) {
        const auto url = ParseURL(line);
        if (const auto* entry = dynamic_cast<const TURLAddrBook*>(url.get())) {
            // The line is kept as it came; only the shown name falls back to the group when the
            // entry has no name.
            rows.push_back({std::string(line),
                            {Qs(entry->name.empty() ? entry->group : entry->name), Qs(entry->address)}});
        } else if (const auto* mail = dynamic_cast<const TURLMailTo*>(url.get())) {
            for (const std::string& list : {mail->to, mail->cc, mail->bcc})
                for (const TRFCAddressItem& address : TRFCAddressList(list)) {
                    TURLAddrBook person;
                    person.name = address.GetDisplayName();
                    person.address = address.GetAddress();
                    rows.push_back({person.GetURL(), {Qs(person.name), Qs(person.address)}});
                }
        } else if (!Trim(line).empty()) {
            rows.push_back({std::string(line), {Qs(line), {}}});
        }
    }
    return rows;
}

LinkPanel::LinkPanel(Services& services, Kind kind)
    : ListPanel(kind == Kind::Documents ? "lvDocs" : "lvAddrs",
                kind == Kind::Documents ? NamedText::SchDocuments : NamedText::SchPersons, {}),
      services_(services),
      kind_(kind) {
    const bool isDocuments = kind == Kind::Documents;
    List().setSelectionMode(QAbstractItemView::ExtendedSelection);
    List().setUniformRowHeights(true); // Otherwise every row is measured.
    // The commands of the kind come first, because the menu of "bAddDoc" copies the actions that
    // the list has at that moment. Added earlier, the commands for editing and deleting would
    // appear in that menu too.
    isDocuments ? AddDocumentCommands() : AddPersonCommands();
    const auto edit = [this] { Edit(); };
    const auto remove = [this] { DeleteSelectedRows(List()); };
    AddListSeparator(List());
    AddCommand("mEditLink", NamedText::SchEditItem, {Qt::Key_Return}, Needs::OneRow, edit);
    AddCommand("mDeleteLink", NamedText::SchDeleteItem, {Qt::Key_Delete}, Needs::Rows, remove);
    AddButton(isDocuments ? "bOpenDoc" : "bEditAddr", NamedText::SchEdit, Needs::OneRow, edit);
    AddButton(isDocuments ? "bDelDoc" : "bDelAddr", NamedText::SchDelete, Needs::Rows, remove);
    connect(&List(), &QTreeWidget::itemDoubleClicked, this, edit);
}

void LinkPanel::AddDocumentCommands() {
    List().setHeaderLabels({Lng(NamedText::SchDocument), Lng(NamedText::SchDate), Lng(NamedText::SchSize),
                            Lng(NamedText::SchUrl)});
    AddCommand("mAddFile", NamedText::SchAddFile, {Qt::Key_Insert}, Needs::Nothing, [this] {
        AddLinks(ChooseFiles(NamedText::SchAddFiles, {}));
        List().setFocus();
    });
    AddCommand("mAddURL", NamedText::SchAddUrl, {Qt::ALT | Qt::Key_Insert}, Needs::Nothing,
               [this] { AddLinks(AskForUrl("http://")); });
    AddCommand("mAddMsgs", NamedText::SchAddMessages, {}, Needs::Nothing,
               [this] { ShowMessage(this, Lng(NamedText::SchHowToAddMessages)); });
    AddCommand("mPasteURL", NamedText::SchPasteUrl, QKeySequence::keyBindings(QKeySequence::Paste),
               Needs::Nothing, [this] { Paste(); });
    auto* menu = new QMenu(this);
    menu->addActions(List().actions());
    AddButton("bAddDoc", NamedText::SchAdd, Needs::Nothing, {}).setMenu(menu);
}

void LinkPanel::AddPersonCommands() {
    List().setHeaderLabels({Lng(NamedText::SchName), Lng(NamedText::SchEMail)});
    const auto add = [this] {
        // Without a registered picker the command does nothing.
        if (auto* picker = services_.interfaces.Find<AddressPicker>())
            AddLinks(picker->SelectAddressLinks(this));
    };
    const auto copy = [this] { QGuiApplication::clipboard()->setText(Qs(GetLinks(true))); };
    AddButton("bAddAddr", NamedText::SchAdd, Needs::Nothing, add);
    AddCommand("mAddABLink", NamedText::SchAddAsk, {Qt::Key_Insert}, Needs::Nothing, add);
    AddListSeparator(List());
    AddCommand("mCopyABLink", NamedText::SchCopyItem, QKeySequence::keyBindings(QKeySequence::Copy),
               Needs::Rows, copy);
    // Copying must come first, since it reads the selected rows that the next step deletes.
    AddCommand("mCutABLink", NamedText::SchCutItem, QKeySequence::keyBindings(QKeySequence::Cut), Needs::Rows,
               [this, copy] {
                   copy();
                   DeleteSelectedRows(List());
               });
    AddCommand("mPasteABLink", NamedText::SchPasteUrls, QKeySequence::keyBindings(QKeySequence::Paste),
               Needs::Nothing, [this] { Paste(); });
}

// Replaces the whole content. The waiting text is cleared along with the rows, or the next
// showEvent would add links of the previous call.
void LinkPanel::SetLinks(std::string_view links) {
    List().clear();
    unlisted_.clear();
    if (isVisible() || kind_ == Kind::Persons) return AddLinks(links);
    // Blank lines are dropped and the rest is joined as GetLinks does it, so the caller gets the
    // same form whether or not the panel was ever shown.
    for (const std::string_view line : SplitLines(links))
        if (!Trim(line).empty()) unlisted_.append(unlisted_.empty() ? "" : "\r\n").append(line);
}

// The exchange empties unlisted_ as it hands the text over. A panel that is hidden and shown again
// therefore adds nothing twice, and GetLinks reads the rows from now on.
void LinkPanel::showEvent(QShowEvent*) { AddLinks(std::exchange(unlisted_, {})); }

// While text is waiting there are no rows that could be selected, so it is returned whole. Panels
// of persons never have waiting text, and their copy command is the one here that asks for
// selected rows.
std::string LinkPanel::GetLinks(bool onlySelected) const {
    if (!unlisted_.empty()) return unlisted_;
    std::vector<std::string> links;
    for (QTreeWidgetItemIterator item(&List()); *item; ++item)
        if (!onlySelected || (*item)->isSelected()) links.push_back(LinkOf(**item));
    return Join(links, "\r\n");
}

// Adds to the rows that are there and keeps the order of the links: two links inserted at row 3
// become rows 3 and 4.
void LinkPanel::AddLinks(std::string_view links, int row) {
    static constexpr DocumentItem::Cell kColumns[] = {DocumentItem::Name, DocumentItem::Date,
                                                      DocumentItem::Size, DocumentItem::Url};
    QList<QTreeWidgetItem*> items;
    if (kind_ == Kind::Documents)
        items = DocumentItem::MakeItems(links, kColumns);
    else
        for (const LinkRow& link : DescribePersons(links)) {
            items.push_back(new QTreeWidgetItem(link.cells));
            items.back()->setData(0, Qt::UserRole, QByteArray::fromStdString(link.link));
        }
    List().insertTopLevelItems(row < 0 ? List().topLevelItemCount() : row, items);
}

// Lines of the clipboard that are no links of the right kind are left out.
void LinkPanel::Paste() {
    const std::string text = ReadClipboardText().toStdString();
    std::string links;
    // Documents accept any line with a colon, persons only the two schemes, in upper or lower
    // case. Without this test, DescribePersons would make a row of every pasted line of plain
    // text.
    for (const std::string_view line : SplitLines(text))
        if (kind_ == Kind::Documents ? line.find(':') != line.npos
                                     : StartsWithNoCase(line, "mailto:") || StartsWithNoCase(line, "kvaddr:"))
            links += std::string(line) + '\n';
    AddLinks(links);
}

// An empty present means that files are added, and several may be chosen. Otherwise one file
// replaces another, so the dialog starts with the old name and allows a single choice. Cancelling
// returns an empty text.
std::string LinkPanel::ChooseFiles(TextId title, const QString& present) {
    TOpenDialog dialog;
    dialog.title = Lng(title);
    dialog.fileName = QFileInfo(present).fileName();
    dialog.allowMultiSelect = present.isEmpty();
    if (!dialog.Execute(this)) return {};
    std::string links;
    for (const QString& name : dialog.files) {
        TURLFile link;
        link.path = name.toStdString();
        links += link.GetURL() + "\n";
    }
    return links;
}

// Returns an empty text if the user cancels or leaves the preset as it is. Edit takes that as no
// change.
std::string LinkPanel::AskForUrl(const QString& preset) {
    const QString url = QInputDialog::getText(this, Lng(NamedText::SchEditUrl), Lng(NamedText::SchNewUrl),
                                              QLineEdit::Normal, preset);
    return url == preset ? "" : url.trimmed().toStdString();
}

// The type of the link decides how it is edited: a file in the file dialog, an address book entry
// in the contact window, anything else as plain text. The result replaces the row at the same
// place.
void LinkPanel::Edit() {
    QTreeWidgetItem* item = List().selectedItems().value(0);
    if (!item) return;
    const std::string link = LinkOf(*item);
    const auto url = ParseURL(link);
    const auto* file = dynamic_cast<const TURLFile*>(url.get());
    const std::string edited = file ? ChooseFiles(NamedText::SchChangeFile, Qs(file->path.native()))
                               : dynamic_cast<const TURLAddrBook*>(url.get())
                                   ? services_.interfaces.Get<ContactWindows>().EditLinkedContact(this, link)
                                   : AskForUrl(Qs(link));
    if (edited.empty()) return;
    // The row must be read before the item is deleted, which also takes it out of the list. The
    // item is gone after that, so the new one is found by its row.
    const int row = List().indexOfTopLevelItem(item);
    delete item;
    AddLinks(edited, row);
    List().setCurrentItem(List().topLevelItem(row));
}

}
