#include "addrbook/ui/contacts/EntryEditor.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDateEdit>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QTabWidget>
#include <QUrl>
#include <algorithm>

#include "addrbook/Transfers.h"
#include "addrbook/ui/contacts/BookDialogs.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "core/Ascii.h"
#include "core/Log.h"
#include "core/OneLine.h"
#include "core/Unicode.h"
#include "message/rfc822/AddressList.h"
#include "settings/preferences/PageSection.h"
#include "store/config/Settings.h"
#include "ui/base/DateFields.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Services.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;

constexpr int kUserDefinedStyle = 0;

QString TextOf(const QWidget* control) {
    const auto* line = qobject_cast<const QLineEdit*>(control);
    return line ? line->text() : static_cast<const QPlainTextEdit*>(control)->toPlainText();
}

Result<std::string> BlobOf(const Blob& blob, const std::function<Result<std::string>()>& read) {
    if (blob.pending) return *blob.pending;
    return blob.id > 0 ? read() : std::string();
}

}

std::optional<QString> WebAddressOf(const QString& homePage) {
    static const QRegularExpression kStartsWithHost(R"(^[\w-]+(\.[\w-]+)+(:\d+)?([/?#]|$))",
                                                    QRegularExpression::UseUnicodePropertiesOption);
    const QString text = homePage.trimmed();
    const QUrl url(kStartsWithHost.match(text).hasMatch() ? "https://" + text : text);
    if (!url.isValid() || url.host().isEmpty() || (url.scheme() != "http" && url.scheme() != "https"))
        return std::nullopt;
    return url.toString(QUrl::FullyEncoded);
}

TAddressEditor::TAddressEditor(BookContext& context, QWidget* owner)
    : OkCancelDialog(owner, "AddressEditor", Lng(AbEditorCaption)),
      context_(context),
      baseCaption_(windowTitle()),
      pages_(Named<QTabWidget>("Book")) {
    Content().addWidget(pages_, 1);
    AddGeneralPage();
    AddPersonalPage();
    AddBusinessPage();
    templates_ = TemplatePage::AddAll(context.services, *pages_);
    certificates_ = new CertificatesPage(context.services, [this] { return ContactOfForm().ValueOr({}); });
    pages_->addTab(certificates_, Lng(AbCertificatesPage));
    AddOtherPage();
    pages_->setUsesScrollButtons(false);

    Content().addWidget(bookLine_ = new QWidget);
    auto* form = new QFormLayout(bookLine_);
    form->setContentsMargins({});
    form->addRow(Lng(AbBookLabel), bookCombo_ = Named<QComboBox>("cbABook"));

    for (const TextField& field : fields_)
        if (const int code = field.code; code == Field::NamePrefix || code == Field::NameSuffix ||
                                         (code >= Field::MiddleName && code <= Field::FirstName))
            connect(static_cast<QLineEdit*>(field.control), &QLineEdit::textChanged, this,
                    &TAddressEditor::ComposeName);
    connect(style_, &QComboBox::currentIndexChanged, this, &TAddressEditor::ComposeName);
    connect(displayName_, &QLineEdit::textEdited, this,
            [this] { style_->setCurrentIndex(kUserDefinedStyle); });
    connect(displayName_, &QLineEdit::textChanged, this, &TAddressEditor::UpdateCaption);
    preferences::AddHelpButton(*this, context.services);
    canAccept = [this] { return Save(); };
    unsavedQuestion = [this] { return Snapshot() == loadedSnapshot_ ? QString() : Lng(AbAskSaveContact); };
    watcher_ = context.contactsDeleted.Watch([this](const std::vector<Contact>& deleted) {
        const auto isMine = [this](const Contact& each) {
            return each.book == book_ && each->id == contact_.id;
        };
        if (std::ranges::any_of(deleted, isMine)) reject();
    });
    KeepWheelFromControls(*this);
    fields_.front().control->setFocus();
}

QLineEdit* TAddressEditor::MakeLine(const char* name, int code) {
    auto* line = Named<QLineEdit>(name);
    line->setMaxLength(INT_MAX);
    fields_.push_back({code, line});
    return line;
}

QWidget* TAddressEditor::MakeMemo(const char* name, int code) {
    auto* memo = Named<TextMemo>(name);
    memo->setTabChangesFocus(true);
    if (code == Field::Addresses) memo->setLineWrapMode(QPlainTextEdit::NoWrap);
    if (code != Field::Notes) memo->setFixedHeight(memo->fontMetrics().lineSpacing() * 4);
    fields_.push_back({code, memo});
    return memo;
}

void TAddressEditor::AddGeneralPage() {
    auto* page = Named<QWidget>("tsGeneral");
    auto* line = new QHBoxLayout(page);
    auto* form = new QFormLayout;
    line->addLayout(form, 1);
    form->addRow(Lng(AbFirstName), MakeLine("eFirstName", Field::FirstName));
    form->addRow(Lng(AbMiddleName), MakeLine("eMiddleName", Field::MiddleName));
    form->addRow(Lng(AbLastName), MakeLine("eLastName", Field::LastName));
    auto* addresses = static_cast<QPlainTextEdit*>(MakeMemo("eMail", Field::Addresses));
    form->addRow(Lng(AbAddresses), addresses);
    form->addRow(defaultAddress_ = MakeLiteralLabel({}));
    defaultAddress_->setObjectName("lDefaultAddress");
    connect(addresses, &QPlainTextEdit::textChanged, this, &TAddressEditor::ShowDefaultAddress);
    form->addRow(Lng(AbNickname), handle_ = MakeLine("eHandle", Field::Handle));
    form->addRow(Lng(AbDisplayNameAs), style_ = MakeCombo("cbPresentType", {AbStyle0, AbStyle1, AbStyle2,
                                                                            AbStyle3, AbStyle4, AbStyle5}));
    form->addRow(Lng(AbDisplayName), displayName_ = MakeLine("ePresent", Field::DisplayName));
    form->addRow(Lng(AbGender), gender_ = MakeCombo("cbSex", {AbUnspecified, AbMale, AbFemale}));
    groups_ = Named<QLineEdit>("eGroups");
    groupsButton_ = MakeButton("bGroups", AbEllipsis, [this] { ChooseGroups(); });
    groupsButton_->setAccessibleName(Lng(Text::Groups));
    AddRow(*form, AbGroups, groups_, groupsButton_);
    line->addWidget(photo_ = new PhotoBox(context_.services.settings));
    pages_->addTab(page, Lng(AbGeneralPage));
}

std::pair<QFormLayout*, QFormLayout*> TAddressEditor::AddTwoColumnPage(const char* name, TextId title) {
    auto* page = Named<QWidget>(name);
    auto* line = new QHBoxLayout(page);
    const std::pair forms(new QFormLayout, new QFormLayout);
    line->addLayout(forms.first, 1);
    line->addSpacing(fontMetrics().height());
    line->addLayout(forms.second, 1);
    pages_->addTab(page, Lng(title));
    return forms;
}

// The codes of city, state, postal code and country follow that of the street.
void TAddressEditor::AddLocation(QFormLayout& form, const std::string& prefix, int streetCode) {
    form.addRow(Lng(AbStreet), MakeMemo((prefix + "Addr").c_str(), streetCode));
    form.addRow(Lng(AbCity), MakeLine((prefix + "City").c_str(), streetCode + 1));
    form.addRow(Lng(AbState), MakeLine((prefix + "State").c_str(), streetCode + 2));
    form.addRow(Lng(AbZip), MakeLine((prefix + "ZIP").c_str(), streetCode + 3));
    form.addRow(Lng(AbCountry), MakeLine((prefix + "Country").c_str(), streetCode + 4));
}

void TAddressEditor::AddWebRow(QFormLayout& form, TextId caption, const char* name, const char* button,
                               int code) {
    QLineEdit* page = MakeLine(name, code);
    auto* label = new QLabel(Lng(caption));
    auto* line = new QHBoxLayout;
    label->setBuddy(page);
    form.addRow(label);
    form.addRow(line);
    line->addWidget(page, 1);
    line->addWidget(MakeButton(button, AbGo, [this, page] {
        if (const auto address = WebAddressOf(page->text()))
            OpenLink(context_.services, address->toStdString(), this);
        else if (!page->text().trimmed().isEmpty())
            ShowMessage(this, Lng(AbNotAWebAddress, page->text()), PromptIcon::Error);
    }));
}

void TAddressEditor::AddPersonalPage() {
    const auto [left, right] = AddTwoColumnPage("tsPersonal", AbPersonalPage);
    left->addRow(MakeHeading(AbHomeLocation));
    AddLocation(*left, "eHome", Field::HomeStreet);
    AddWebRow(*left, AbHomePage, "eHomePage", "bHomeWeb", Field::HomePage);
    right->addRow(MakeHeading(AbTelephoneNumbers));
    right->addRow(Lng(AbHomePhone), MakeLine("eHomePhone", Field::HomePhone));
    right->addRow(Lng(AbHomeFax), MakeLine("eHomeFax", Field::HomeFax));
    right->addRow(Lng(AbMobile), MakeLine("eHomeMobile", Field::Mobile));
    right->addRow(MakeHeading(AbPersonalInformation));
    right->addRow(Lng(AbNamePrefix), MakeLine("eNamePrefix", Field::NamePrefix));
    right->addRow(Lng(AbNameSuffix), MakeLine("eNameSuffix", Field::NameSuffix));
    hasBirthday_ = Named<QCheckBox>("cbBirthday", Lng(Text::Birthday));
    birthday_ = Named<QDateEdit>("meBirthday");
    birthday_->setAccessibleName(Lng(Text::Birthday));
    birthday_->setCalendarPopup(true);
    birthday_->setMinimumDate(QDate(100, 1, 1));
    birthday_->setDisplayFormat(WholeYearDateFormat());
    birthday_->setEnabled(false);
    connect(hasBirthday_, &QCheckBox::toggled, birthday_, &QWidget::setEnabled);
    right->addRow(hasBirthday_, birthday_);
}

void TAddressEditor::AddBusinessPage() {
    const auto [left, right] = AddTwoColumnPage("Business", AbBusinessPage);
    left->addRow(MakeHeading(AbCompanyLocation));
    AddLocation(*left, "eBus", Field::WorkStreet);
    AddWebRow(*left, AbWorkPage, "eBusPage", "bVisitBusPage", Field::WorkPage);
    right->addRow(MakeHeading(AbCompanyInformation));
    right->addRow(Lng(AbCompany), MakeLine("eCompany", Field::Company));
    right->addRow(Lng(AbJobTitle), MakeLine("eJobTitle", Field::JobTitle));
    right->addRow(Lng(AbDepartment), MakeLine("eBusDept", Field::Department));
    right->addRow(Lng(AbOffice), MakeLine("eBusOffice", Field::Office));
    right->addRow(Lng(AbWorkPhone), MakeLine("eBusPhone", Field::WorkPhone));
    right->addRow(Lng(AbWorkFax), MakeLine("eBusFax", Field::WorkFax));
    right->addRow(Lng(AbPager), MakeLine("eBusPager", Field::Pager));
}

void TAddressEditor::AddOtherPage() {
    auto* page = Named<QWidget>("tsMemo");
    auto* column = new QVBoxLayout(page);
    auto* label = new QLabel(Lng(Text::MemoCaption));
    QWidget* memo = MakeMemo("eMemo", Field::Notes);
    label->setBuddy(memo);
    column->addWidget(charset_ = new CharsetChoice);
    column->addWidget(label);
    column->addWidget(memo, 1);
    column->addWidget(favourite_ = Named<QCheckBox>("cbFavourite", Lng(AbIsFavourite)));
    column->addWidget(addSecondary_ = Named<QCheckBox>("cbAddSecondary", Lng(AbAddSecondary)));
    pages_->addTab(page, Lng(AbOtherPage));
}

void TAddressEditor::LoadEntry(TAddressItem contact, BookPtr book) {
    const QScopedValueRollback loading(isLoading_, true);
    contact_ = std::move(contact);
    book_ = std::move(book);
    books_ = context_.OrdinaryBooks();
    if (book_ && std::ranges::find(books_, book_) == books_.end()) books_.push_back(book_);
    bookCombo_->clear();
    FillBookCombo(*bookCombo_, books_, book_);

    for (TextField& field : fields_) {
        const QString text = ToQt(contact_.GetField(field.code));
        if (auto* line = qobject_cast<QLineEdit*>(field.control)) {
            line->setText(text);
            line->setCursorPosition(0);
        } else {
            static_cast<QPlainTextEdit*>(field.control)->setPlainText(text.trimmed());
        }
        field.shown = TextOf(field.control);
    }
    const int style = ParseInteger<int>(contact_.GetField(Field::DisplayStyle)).value_or(0);
    style_->setCurrentIndex(style < style_->count() ? style : kUserDefinedStyle);
    gender_->setCurrentIndex(int(contact_.GetGender()));
    loadedGroups_ = book_ ? book_->Contents()->GroupsText(contact_.id) : "";
    groups_->setText(ToQt(loadedGroups_));
    const auto day = contact_.GetBirthday();
    hasBirthday_->setChecked(day.has_value());
    birthday_->setDate(day ? QDate(int(day->year()), unsigned(day->month()), unsigned(day->day()))
                           : QDate::currentDate());
    for (TemplatePage* page : templates_) page->Load(contact_);
    charset_->Load(contact_.HasFlag(ContactFlag::OwnCharset), contact_.Text(Field::Charset));
    favourite_->setChecked(contact_.HasFlag(ContactFlag::Favourite));
    addSecondary_->setChecked(!contact_.HasFlag(ContactFlag::Option));
    loadedPhoto_ = BlobOf(contact_.photo, [&] { return book_->GetPhoto(contact_.id); });
    loadedCertificates_ = BlobOf(contact_.certificate, [&] { return book_->GetCertificate(contact_.id); });
    photo_->Load(loadedPhoto_);
    certificates_->Load(loadedCertificates_);
    loadedSnapshot_ = Snapshot();
    UpdateCaption();
    ShowDefaultAddress();
}

void TAddressEditor::LoadNew(const std::string& name, const std::string& address, BookPtr book,
                             const std::string& groups) {
    LoadEntry(TAddressItem(name, address), std::move(book));
    groups_->setText(ToQt(groups));
    loadedSnapshot_ = Snapshot();
}

void TAddressEditor::LoadDetached(TAddressItem contact, Store store) {
    storeDetached_ = std::move(store);
    LoadEntry(std::move(contact), nullptr);
    for (QWidget* control : std::initializer_list<QWidget*>{bookLine_, charset_, favourite_, addSecondary_})
        control->hide();
    for (QWidget* control : std::initializer_list<QWidget*>{groups_, groupsButton_, handle_})
        control->setEnabled(false);
    for (QWidget* page :
         std::initializer_list<QWidget*>{templates_[0], templates_[1], templates_[2], certificates_})
        pages_->setTabVisible(pages_->indexOf(page), false);
}

void TAddressEditor::ShowOwnCertificates(TUser& account, bool atOnce) {
    certificates_->LoadOwn(account);
    pages_->setTabVisible(pages_->indexOf(certificates_), true);
    if (atOnce) pages_->setCurrentWidget(certificates_);
}

void TAddressEditor::FillAddList(std::vector<TAddressItem> contacts, BookPtr book) {
    std::ranges::stable_sort(contacts, [](const TAddressItem& a, const TAddressItem& b) {
        return CompareText(a.DisplayName(), b.DisplayName()) < 0;
    });
    auto* entries = Named<QComboBox>("cbAdd");
    entries->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    for (TAddressItem& contact : contacts) {
        entries->addItem(ToQt(contact.GetQuotedNameAndAddress()));
        listed_.emplace_back(std::move(contact), book);
    }
    add_ = MakeButton("bAdd", AbAddToBook, [this] { add_->setEnabled(!Save()); });
    auto* form = new QFormLayout;
    Content().insertLayout(0, form);
    AddRow(*form, AbEntry, entries, add_);
    OkButton().hide();
    OkButton().setEnabled(false);
    CancelButton().setText(Lng(Text::Close));
    connect(entries, &QComboBox::currentIndexChanged, this, &TAddressEditor::ChooseListed);
    ChooseListed(0);
}

// What was typed into an entry that is not added yet is kept for when it is chosen again.
void TAddressEditor::ChooseListed(int index) {
    // One that was added is stored again, as there is no other button for that.
    if (listedIndex_ >= 0 && Stored() && Snapshot() != loadedSnapshot_ && !Save()) {
        auto* entries = findChild<QComboBox*>("cbAdd");
        const QSignalBlocker blocker(entries);
        entries->setCurrentIndex(listedIndex_);
        return;
    }
    if (listedIndex_ >= 0)
        listed_[listedIndex_] = {Stored() ? contact_ : ContactOfForm().ValueOr(contact_),
                                 Stored() ? book_ : TargetBook()};
    listedIndex_ = index;
    LoadEntry(listed_[index].first, listed_[index].second);
    add_->setEnabled(!Stored());
}

void TAddressEditor::reject() {
    if (listedIndex_ >= 0 && Stored() && !QuerySave()) return;
    OkCancelDialog::reject();
}

void TAddressEditor::SetBaseCaption(const QString& caption) {
    baseCaption_ = caption;
    UpdateCaption();
}

void TAddressEditor::UpdateCaption() {
    setWindowTitle(displayName_->text().isEmpty() ? baseCaption_
                                                  : baseCaption_ + " - " + displayName_->text());
}

// Of several addresses, only one gets the mail.
void TAddressEditor::ShowDefaultAddress() {
    TAddressItem edited = contact_;
    StoreTexts(edited);
    defaultAddress_->setVisible(edited.GetAddressCount() > 1);
    defaultAddress_->setText(Lng(AbDefaultAddress, edited.GetDefaultAddress()));
}

void TAddressEditor::ComposeName() {
    if (isLoading_ || style_->currentIndex() == kUserDefinedStyle) return;
    TAddressItem names = contact_;
    StoreTexts(names);
    // A Chinese name begins with the family name, without a space. It stays when the user divides it.
    const std::string &first = names.Text(Field::FirstName), &last = names.Text(Field::LastName);
    if (!first.empty() && !last.empty() && last + first == contact_.DisplayName()) {
        style_->setCurrentIndex(kUserDefinedStyle);
        return displayName_->setText(ToQt(contact_.DisplayName()));
    }
    const std::string name = ComposeDisplayName(names, style_->currentIndex());
    // A contact whose name parts are cleared, such as a company, keeps the name that it had.
    displayName_->setText(ToQt(name.empty() ? contact_.DisplayName() : name));
}

BookPtr TAddressEditor::TargetBook() const { return books_.at(bookCombo_->currentIndex()); }

Contact TAddressEditor::Stored() const {
    return book_ ? Contact{book_, book_->Contents()->FindItem(contact_.id)} : Contact();
}

void TAddressEditor::ChooseGroups() {
    if (const auto chosen = ChooseGroupsOf(context_, this, TargetBook(), groups_->text().toStdString()))
        groups_->setText(ToQt(*chosen));
}

void TAddressEditor::StoreTexts(TAddressItem& contact) const {
    contact.SetFlag(ContactFlag::NoNameSplitting, true);
    for (const TextField& field : fields_) {
        const QString text = TextOf(field.control);
        if (text == field.shown) continue;
        const QStringList lines = text.trimmed().split(u'\n');
        if (field.code == Field::Addresses) {
            TAddressItem typed(displayName_->text().toStdString(), {});
            // Users also put several addresses on one line.
            for (const QString& line : lines) typed.AddAddresses(line.toStdString());
            contact.SetField(field.code, Join(typed.Addresses(), "\r\n"));
        } else {
            contact.SetField(field.code, lines.join("\r\n").toStdString());
        }
    }
    contact.SetFlag(ContactFlag::NoNameSplitting, false);
}

Result<TAddressItem> TAddressEditor::ContactOfForm() const {
    TAddressItem contact = contact_;
    StoreTexts(contact);
    contact.SetFullName(contact.DisplayName());
    contact.SetField(Field::DisplayStyle, std::to_string(style_->currentIndex()));
    contact.SetGender(Gender{gender_->currentIndex()});
    // A stored text that is no date stays until the user enters one.
    if (const QDate date = birthday_->date(); hasBirthday_->isChecked())
        contact.SetBirthday(std::chrono::year(date.year()) / date.month() / date.day());
    else if (contact.GetBirthday())
        contact.SetBirthday({});
    for (int kind = 0; kind < std::ssize(templates_); ++kind) {
        templates_[kind]->StoreText(contact);
        contact.SetFlag(ContactFlag::OwnNewTemplate << kind, templates_[kind]->IsUsed());
    }
    contact.SetFlag(ContactFlag::OwnCharset, charset_->IsUsed());
    contact.SetField(Field::Charset, charset_->Name());
    contact.SetFlag(ContactFlag::Favourite, favourite_->isChecked());
    contact.SetFlag(ContactFlag::Option, !addSecondary_->isChecked());
    if (photo_->Changed()) contact.photo.pending = photo_->Changed();
    if (auto stored = certificates_->Store(contact); !stored) return stored.error();
    return contact;
}

// Returns everything that the form holds, for comparison.
std::vector<std::string> TAddressEditor::Snapshot() const {
    const TAddressItem contact = ContactOfForm().ValueOr({});
    std::vector<std::string> values{groups_->text().toStdString(), contact.GetField(Field::Birthday),
                                    contact.photo.pending.value_or("kept"),
                                    contact.certificate.pending.value_or("kept"), charset_->Name()};
    for (const TextField& field : fields_) values.push_back(TextOf(field.control).toStdString());
    for (const int choice : std::initializer_list<int>{style_->currentIndex(), gender_->currentIndex(),
                                                       bookCombo_->currentIndex(), charset_->IsUsed(),
                                                       favourite_->isChecked(), addSecondary_->isChecked()})
        values.push_back(std::to_string(choice));
    for (int kind = 0; kind < std::ssize(templates_); ++kind)
        values.push_back(templates_[kind]->IsUsed() ? "+" + contact.GetTemplate(TemplateKind{kind}) : "");
    return values;
}

bool TAddressEditor::QuerySave() {
    if (Snapshot() == loadedSnapshot_) return true;
    raise();
    const Answer answer = ShowConfirmation(this, {.text = GetLng(AbAskSaveContact),
                                                  .buttons = Buttons::YesNoCancel,
                                                  .icon = PromptIcon::Question,
                                                  .preset = Answer::Yes});
    if (answer == Answer::No) declinedSnapshot_ = Snapshot();
    return answer == Answer::Yes ? Save() : answer == Answer::No;
}

Status TAddressEditor::SaveSilently() {
    const std::vector<std::string> present = Snapshot();
    if (present == loadedSnapshot_ || present == declinedSnapshot_) return {};
    Result<TAddressItem> edited = ContactOfForm();
    if (!edited) return edited.error();
    if (storeDetached_) {
        Status stored = certificates_->StoreOwn();
        if (stored) stored = storeDetached_(*edited, false);
        if (stored) loadedSnapshot_ = present;
        return stored;
    }
    const BookPtr target = Stored() ? book_ : TargetBook();
    const auto contents = target->Contents();
    if (const EntryId owner = contents->FindByHandle(handle_->text().toStdString());
        owner != kNoEntry && owner != contact_.id)
        edited->SetField(Field::Handle, "");
    const std::string groups = groups_->text().toStdString();
    bool hasConflicts = false;
    const auto id = SaveInto(*target, std::move(*edited),
                             CheckGroupList(*contents, groups) ? groups : loadedGroups_, hasConflicts);
    if (!id) return id.error();
    if (const ContactPtr stored = target->Contents()->FindItem(*id)) LoadEntry(*stored, target);
    return {};
}

bool TAddressEditor::CheckForm(const TAddressBook& target) {
    const auto refuse = [&](QWidget* control, const std::string& text, PromptIcon icon) {
        ShowMessage(this, ToQt(text), icon);
        pages_->setCurrentIndex(0);
        control->setFocus();
        return false;
    };
    const auto contents = target.Contents();
    const std::string groups = groups_->text().toStdString();
    if (auto known = CheckGroupList(*contents, groups);
        !known && (&target != book_.get() || groups != loadedGroups_))
        return refuse(groups_, known.error().text, PromptIcon::Information);
    const EntryId owner = contents->FindByHandle(handle_->text().toStdString());
    if (owner != kNoEntry && (&target != book_.get() || owner != contact_.id))
        return refuse(handle_, GetLng(Text::DuplicateHandle), PromptIcon::Error);
    return true;
}

bool TAddressEditor::Save() {
    auto edited = ContactOfForm();
    if (!edited) return Succeeded(this, edited.error());
    if (storeDetached_)
        return Succeeded(this, certificates_->StoreOwn()) && Succeeded(this, storeDetached_(*edited, true));

    const BookPtr target = TargetBook();
    if (!CheckForm(*target)) return false;
    Contact original; // to be deleted once the new book has the contact
    if (target != book_ && Stored()) {
        const Answer answer = ShowConfirmation(
            this, {.text = FormatText(Text::DeleteTheOriginalEntryFrom, OnOneLine(book_->Name())),
                   .buttons = Buttons::YesNoCancel,
                   .icon = PromptIcon::Question,
                   .preset = Answer::Cancel});
        if (answer == Answer::Cancel) return false;
        if (answer == Answer::Yes) original = Stored();
    }
    const std::string name = edited->DisplayName();
    bool hasConflicts = false;
    const auto id = SaveInto(*target, std::move(*edited), groups_->text().toStdString(), hasConflicts);
    if (!id) {
        const Error& error = id.error();
        return Succeeded(this, Error(error.kind, FormatText(AbNotSaved, error.text), error.detail));
    }
    if (hasConflicts) ShowMessage(this, Lng(AbEditConflict, name), PromptIcon::Warning);
    if (const ContactPtr stored = target->Contents()->FindItem(*id)) LoadEntry(*stored, target);
    return !original || context_.Discard(this, {original});
}

Result<EntryId> TAddressEditor::SaveInto(TAddressBook& target, TAddressItem edited, const std::string& groups,
                                         bool& hasConflicts) {
    EntryId id = contact_.id;
    const Status done = target.Edit([&](BookEdit& edit) -> Status {
        if (&target == book_.get() && edit.Contents().FindItem(id)) {
            const auto updated = edit.Update(contact_, edited);
            if (!updated) return updated.error();
            hasConflicts = !updated->conflicts.empty();
            if (groups != loadedGroups_) edit.SetGroupsText(id, groups);
            return {};
        }
        for (const auto& [blob, loaded] : {std::pair(&edited.photo, &loadedPhoto_),
                                           std::pair(&edited.certificate, &loadedCertificates_)}) {
            if (!blob->pending && !*loaded) return loaded->error();
            if (!blob->pending) blob->pending = **loaded;
        }
        edited.modified = edit.Now();
        const auto added = edit.AddItem(edited);
        if (added) edit.SetGroupsText(id = *added, groups);
        return StatusOf(added);
    });
    if (!done) return done.error();
    if (Stored()) context_.RenewRecentRecipients(contact_, edited);
    return id;
}

Contact EditOrAddContact(BookContext& context, QWidget* owner, std::string_view addressText, BookPtr book) {
    TAddressEditor editor(context, owner);
    if (const Contact known = context.books.FindItemByAddress(addressText)) {
        editor.LoadEntry(*known.item, known.book);
    } else {
        const TRFCAddressItem item = TRFCAddressList(addressText)[0];
        const std::string name = item.GetDisplayName(),
                          address = item.domain.empty() ? "" : item.GetAddress();
        editor.LoadNew(name.empty() || name == address ? item.localPart : name, address, std::move(book));
    }
    editor.Run();
    return editor.Stored();
}

}
