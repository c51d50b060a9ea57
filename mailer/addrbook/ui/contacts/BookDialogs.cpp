#include "addrbook/ui/contacts/BookDialogs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTabWidget>
#include <algorithm>

#include "addrbook/ui/BookSelectors.h"
#include "addrbook/ui/contacts/EntryPages.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Unicode.h"
#include "ui/base/TextMemo.h"
#include "ui/tree/CheckListBox.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;

QLineEdit* AddLine(QFormLayout& form, TextId caption, const char* name, const std::string& text) {
    auto* line = Named<QLineEdit>(name, ToQt(text));
    form.addRow(Lng(caption), line);
    return line;
}

QCheckBox* AddCheck(QFormLayout& form, TextId caption, const char* name, bool isChecked) {
    auto* check = Named<QCheckBox>(name, Lng(caption));
    check->setChecked(isChecked);
    form.addRow(check);
    return check;
}

TXSpinEdit* AddNumber(QFormLayout& form, TextId caption, const char* name, int value, int high) {
    auto* number = Named<TXSpinEdit>(name);
    number->SetLimits(0, high);
    number->setValue(value);
    form.addRow(Lng(caption), number);
    return number;
}

// Adds a form that is indented, and enabled only while the box is checked.
QFormLayout& AddDependentForm(QFormLayout& outer, QCheckBox* check) {
    auto* part = new QWidget;
    auto* form = new QFormLayout(part);
    form->setContentsMargins(part->fontMetrics().height(), 0, 0, 0);
    outer.addRow(part);
    part->setEnabled(check->isChecked());
    QObject::connect(check, &QCheckBox::toggled, part, &QWidget::setEnabled);
    return *form;
}

std::string TextOf(const QLineEdit* line) { return line->text().trimmed().toStdString(); }

// Lists every contact of the book, the members first.
TXTVCheckListBox* MakeMemberList(const BookContents& contents, const TAddressGroup& group) {
    std::vector<std::tuple<bool, std::string, const StoredContact*>> rows;
    for (const ContactPtr& contact : contents.Contacts())
        rows.emplace_back(!group.HasMember(contact->id), SortKey(contact->DisplayName()), contact.get());
    std::ranges::sort(rows);
    auto* list = Named<TXTVCheckListBox>("lMembers");
    list->setAccessibleName(Lng(AbMembersPage));
    const TreeUpdate update(list->Nodes());
    for (const auto& [isOutside, key, contact] : rows)
        list->AddItem(ToQt(contact->GetQuotedNameAndAddress()), NodeData(std::uint64_t(contact->id) + 1),
                      !isOutside);
    return list;
}

QComboBox* MakeParentList(const BookContents& contents, const TAddressGroup& group) {
    auto* parents = Named<QComboBox>("cbParent");
    parents->addItem(Lng(AbNoParent), kNoEntry);
    const std::vector<GroupPtr> below = contents.CollectSubgroups(group.id);
    for (const GroupPtr& other : contents.Groups())
        if (std::ranges::find(below, other) == below.end())
            parents->addItem(ToQt(contents.GetPath(*other)), other->id);
    parents->setCurrentIndex(std::max(parents->findData(group.parent), 0));
    return parents;
}

}

BookPtr EditBook(BookContext& context, QWidget* owner, BookPtr book) {
    constexpr int kMaxTimeout = 3600, kMaxHits = 10'000;
    const TBookControl before = book ? book->Contents()->properties : TBookControl();
    const DirectorySettings& shown = before.directory;
    OkCancelDialog dialog(owner, "AddressBookProperties", Lng(book ? AbBookCaption : AbNewBookCaption));
    auto& form = *new QFormLayout;
    dialog.Content().addLayout(&form);
    QLineEdit* name = AddLine(form, AbNameLabel, "eName", before.name);
    QLineEdit* notes = AddLine(form, AbNotesLabel, "eNotes", before.notes);
    if (book) form.addRow(Lng(AbFileLabel), MakeNote("lFile", ToQt(book->FileName().string())));

    QCheckBox* inUse = AddCheck(form, AbIsDirectory, "cbLDAP", shown.inUse);
    QFormLayout& server = AddDependentForm(form, inUse);
    QLineEdit* host = AddLine(server, AbServer, "eHost", shown.host);
    TXSpinEdit* port = AddNumber(server, AbPort, "ePort", shown.port, UINT16_MAX);
    QComboBox* security = MakeCombo("cbSecurity", {AbSecurityPlain, AbSecurityStartTls, AbSecurityTls});
    security->setCurrentIndex(shown.host.empty() ? int(DirectorySecurity::StartTls) : int(shown.security));
    server.addRow(Lng(AbSecurity), security);
    QLineEdit* base = AddLine(server, AbSearchBase, "eBase", shown.base);
    TXSpinEdit* limit = AddNumber(server, AbResultLimit, "eLimit", shown.resultLimit, kMaxHits);
    TXSpinEdit* timeout = AddNumber(server, AbTimeout, "eTimeout", shown.timeoutSeconds, kMaxTimeout);
    QCheckBox* login = AddCheck(server, AbNeedsLogin, "cbLogin", shown.login);
    QFormLayout& account = AddDependentForm(server, login);
    QLineEdit* user = AddLine(account, AbUserName, "eUser", shown.user);
    QLineEdit* password = AddLine(account, AbPassword, "ePassword", shown.password);
    password->setEchoMode(QLineEdit::Password);
    QCheckBox* plain = AddCheck(account, AbAllowPlainPassword, "cbPlainPassword", shown.allowPlainPassword);
    name->setFocus();

    dialog.canAccept = [&] {
        TBookControl properties = before;
        properties.name = TextOf(name);
        properties.notes = TextOf(notes);
        properties.directory = {.inUse = inUse->isChecked(),
                                .host = TextOf(host),
                                .port = port->Value(),
                                .security = DirectorySecurity{security->currentIndex()},
                                .login = login->isChecked(),
                                .user = TextOf(user),
                                .password = password->text().toStdString(),
                                .allowPlainPassword = plain->isChecked(),
                                .base = TextOf(base),
                                .resultLimit = limit->Value(),
                                .timeoutSeconds = timeout->Value(),
                                .unicode = shown.unicode};
        if (properties.name.empty()) return Succeeded(&dialog, Error(GetLng(AbNameMissing)));
        if (const BookPtr other = context.books.FindBook(properties.name);
            other && other != book && properties.name != before.name)
            return Succeeded(&dialog, Error(FormatText(AbBookNameTaken, properties.name)));
        if (book)
            return Succeeded(&dialog, book->Edit([&](BookEdit& edit) {
                edit.SetProperties(properties);
                return Status();
            }));
        auto made = context.books.CreateBook(properties);
        if (made) book = *made;
        return Succeeded(&dialog, StatusOf(made));
    };
    dialog.setMinimumWidth(520);
    return dialog.exec() == QDialog::Accepted ? book : nullptr;
}

GroupPtr EditGroup(BookContext& context, QWidget* owner, const BookPtr& book, const TAddressGroup& group) {
    const auto contents = book->Contents();
    OkCancelDialog dialog(owner, "AddressGroupEditor",
                          Lng(group.id == kNoEntry ? AbNewGroupCaption : AbGroupCaption));
    auto* pages = Named<QTabWidget>("Book");
    auto* general = Named<QWidget>("tsGeneral");
    auto& form = *new QFormLayout(general);
    dialog.Content().addWidget(pages);
    pages->addTab(general, Lng(AbGeneralPage));
    QLineEdit* name = AddLine(form, AbNameLabel, "eName", group.DisplayName());
    QLineEdit* handle = AddLine(form, AbDistinctiveName, "eHandle", group.Handle());
    QComboBox* parent = MakeParentList(*contents, group);
    form.addRow(Lng(AbParentGroup), parent);
    auto* notes = Named<TextMemo>("eMemo", ToQt(group.GetField(GroupField::Notes)));
    notes->setTabChangesFocus(true);
    form.addRow(Lng(AbNotesLabel), notes);
    auto* charset = new CharsetChoice;
    charset->Load(group.HasFlag(GroupFlag::OwnCharset), group.GetField(GroupField::Charset));
    form.addRow(charset);
    QCheckBox* favourite =
        AddCheck(form, AbGroupIsFavourite, "cbFavourite", group.HasFlag(GroupFlag::Favourite));
    TXTVCheckListBox* members = MakeMemberList(*contents, group);
    pages->addTab(members, Lng(AbMembersPage));
    const auto templates = TemplatePage::AddAll(context.services, *pages);
    for (TemplatePage* page : templates) page->Load(group);
    QObject::connect(name, &QLineEdit::textChanged, handle, [=](const QString& text) {
        handle->setPlaceholderText(text.isEmpty() ? text
                                                  : ToQt(contents->MakeUniqueHandle(text.toStdString())));
    });
    name->setFocus();

    EntryId id = group.id;
    const auto fill = [&](TAddressGroup edited) {
        edited.SetField(GroupField::DisplayName, TextOf(name));
        if (!TextOf(handle).empty()) edited.SetField(GroupField::Handle, TextOf(handle));
        if (notes->document()->isModified())
            edited.SetField(GroupField::Notes, notes->toPlainText().replace(u'\n', "\r\n").toStdString());
        edited.SetField(GroupField::Charset, charset->Name());
        edited.parent = parent->currentData().toInt();
        edited.flags &= ~(GroupFlag::OwnTemplates | GroupFlag::OwnCharset | GroupFlag::Favourite);
        if (charset->IsUsed()) edited.flags |= GroupFlag::OwnCharset;
        if (favourite->isChecked()) edited.flags |= GroupFlag::Favourite;
        for (int kind = 0; kind < std::ssize(templates); ++kind) {
            templates[kind]->StoreText(edited);
            if (templates[kind]->IsUsed()) edited.flags |= GroupFlag::OwnNewTemplate << kind;
        }
        std::vector<EntryId> ids;
        for (const NodeData data : members->GetCheckedObjects())
            ids.push_back(static_cast<EntryId>(data.Key() - 1));
        edited.SetMembers(std::move(ids));
        return edited;
    };
    dialog.canAccept = [&] {
        if (TextOf(name).empty()) return Succeeded(&dialog, Error(GetLng(AbNameMissing)));
        if (TextOf(handle) != group.Handle() && !IsValidGroupHandle(TextOf(handle)))
            return Succeeded(&dialog, Error(GetLng(Text::InvalidGroupDistinctiveName)));
        return Succeeded(&dialog, book->Edit([&](BookEdit& edit) -> Status {
            if (group.id != kNoEntry) return StatusOf(edit.Update(group, fill(group)));
            const auto made = edit.CreateGroup(TextOf(name), TextOf(handle));
            if (!made) return made.error();
            const GroupPtr empty = edit.Contents().FindGroup(id = *made);
            return StatusOf(edit.Update(*empty, fill(*empty)));
        }));
    };
    dialog.resize(620, 440);
    return dialog.exec() == QDialog::Accepted ? book->Contents()->FindGroup(id) : nullptr;
}

std::optional<std::string> ChooseGroupsOf(BookContext& context, QWidget* owner, const BookPtr& book,
                                          const std::string& groups) {
    return SelectGroups(owner, {book}, groups,
                        [&](QWidget* selector) { return EditGroup(context, selector, book, {}); });
}

}
