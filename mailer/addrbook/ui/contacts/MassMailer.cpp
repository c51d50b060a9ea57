#include "addrbook/ui/contacts/MassMailer.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSplitter>
#include <QVBoxLayout>
#include <algorithm>
#include <set>

#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/Unicode.h"
#include "html/text/HtmlToText.h"
#include "message/rfc822/LocalFiles.h"
#include "store/folders/MailStore.h"
#include "templates/makers/AutoMaker.h"
#include "templates/ui/PreviewTemplate.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/base/Counts.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"
#include "ui/shell/TemplateWindows.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::addrbook {

using namespace NamedText;

std::vector<std::string> PersonsIn(AddressBooks& books, const TUser* account,
                                   const std::vector<std::string>& recipients) {
    std::vector<std::string> persons;
    std::set<std::string> known;
    const auto add = [&](const std::string& text) {
        for (const TRFCAddressItem& item : TRFCAddressList(text))
            if (!item.domain.empty() && known.insert(AddressMatchKey(item.GetAddress())).second)
                persons.push_back(item.GetFullText());
    };
    for (const std::string& text : recipients)
        for (const TRFCAddressItem& item : TRFCAddressList(text))
            if (IsLocalRecipient(item) && EqualNoCase(item.localPart, "list"))
                std::ranges::for_each(books.ExpandAddressBookList(item.GetDisplayName(), account), add);
            else
                add(item.GetFullText());
    return persons;
}

TMassMailer::TMassMailer(BookContext& context, QWidget* owner, const std::vector<std::string>& recipients,
                         std::vector<std::string> withoutAddress)
    : OkCancelDialog(owner, "MassMailer", Lng(AbMassMailing)),
      context_(context),
      withoutAddress_(std::move(withoutAddress)),
      accounts_(Named<QComboBox>("cbUser")),
      template_(Named<QComboBox>("cbTemplate")),
      subject_(Named<QLineEdit>("eSubject")),
      count_(MakeNote("lCount", {})),
      list_(Named<QListWidget>("lvPersons")),
      preview_(Named<QPlainTextEdit>("ePreview")) {
    Services& services = context.services;
    const Ref<TUser> current = services.selection.Account();
    for (const Ref<TUser>& account : services.store.Accounts().All()) {
        if (!account->IsAccessible()) continue;
        accounts_->addItem(ToQt(account->GetName()));
        if (account == current) accounts_->setCurrentIndex(accounts_->count() - 1);
    }
    auto* form = new QFormLayout;
    form->addRow(Lng(AbMassFrom), accounts_);
    edit_ = MakeButton("bEditTpl", AbMassEditTemplate, [this] { EditTemplate(); });
    AddRow(*form, AbMassTemplate, template_, edit_);
    form->addRow(Lng(AbMassSubject), subject_);
    Content().addLayout(form);

    auto* line = new QHBoxLayout;
    line->addWidget(count_, 1);
    line->addWidget(MakeButton("bRecipients", AbMassRecipients, [this] { ChooseRecipients(); }));
    Content().addLayout(line);
    list_->setSpacing(2);
    list_->setAccessibleName(Lng(AbMassRecipients).remove(u'&'));
    preview_->setReadOnly(true);
    preview_->setAccessibleName(Lng(AbMassPreview));
    auto* parts = new QSplitter;
    parts->setChildrenCollapsible(false);
    parts->addWidget(list_);
    parts->addWidget(preview_);
    parts->setSizes({260, 460});
    Content().addWidget(parts, 1);
    OkButton().setText(Lng(AbMassCreate));

    persons_ = PersonsIn(context.books, Account().get(), recipients);
    ListTemplates({});
    ShowPersons();
    connect(accounts_, &QComboBox::activated, this, [this] { ListTemplates(ChosenKey()); });
    connect(template_, &QComboBox::currentIndexChanged, this, &TMassMailer::ShowPreview);
    connect(subject_, &QLineEdit::textChanged, this, &TMassMailer::ShowPreview);
    connect(list_, &QListWidget::currentRowChanged, this, &TMassMailer::ShowPreview);
    if (auto* windows = services.interfaces.Find<QuickTemplateWindows>())
        watcher_ = windows->changed.Watch([this] { ListTemplates(ChosenKey()); });
    KeepWheelFromControls(*this);
    canAccept = [this] { return MakeMessages(); };
    resize(760, 540);
    template_->setFocus();
}

Ref<TUser> TMassMailer::Account() const {
    return context_.services.store.Accounts().FindUser(accounts_->currentText().toStdString());
}

TMassMailer::TemplateKey TMassMailer::ChosenKey() const {
    const auto index = std::size_t(template_->currentIndex());
    return index < templates_.size() ? templates_[index] : TemplateKey();
}

TQTemplate* TMassMailer::FindTemplate(const TemplateKey& key) const {
    const MailStore& store = context_.services.store;
    const Ref<TUser> owner = key.account ? store.Accounts().FindByNumber(key.account) : Ref(&store.Root());
    return owner && !key.handle.empty() ? store.QuickTemplates(*owner).Find(key.handle) : nullptr;
}

// The account's own templates come first, then the common ones, then what other accounts share.
void TMassMailer::ListTemplates(const TemplateKey& chosen) {
    const MailStore& store = context_.services.store;
    const Ref<TUser> account = Account();
    const QSignalBlocker quiet(template_);
    template_->clear();
    templates_.clear();
    const auto add = [&](const TUser& owner, bool onlyShared) {
        for (const TQTemplate* quick : store.QuickTemplates(owner).Templates()) {
            if (!quick->Get(TQTemplate::kForNew) || (onlyShared && !quick->Get(TQTemplate::kShared)))
                continue;
            const std::string handle = quick->Get(TQTemplate::kHandle);
            templates_.push_back({owner.IsRoot() ? 0 : owner.Number(), handle});
            template_->addItem(ToQt(quick->Get(TQTemplate::kName) + " (" + handle + ")"));
            if (templates_.back().account == chosen.account && handle == chosen.handle)
                template_->setCurrentIndex(template_->count() - 1);
        }
    };
    if (account) add(*account, false);
    add(store.Root(), false);
    for (const Ref<TUser>& other : store.Accounts().All())
        if (other != account && other->IsAvailable()) add(*other, true);
    edit_->setText(Lng(templates_.empty() ? AbMassNewTemplate : AbMassEditTemplate));
    ShowPreview();
}

void TMassMailer::ShowPersons() {
    const QSignalBlocker quiet(list_);
    list_->clear();
    for (const std::string& person : persons_) list_->addItem(ToQt(person));
    list_->setCurrentRow(0);
    QString text =
        persons_.size() == 1 ? Lng(AbMassOneMessage) : Lng(AbMassMessages, CountText(std::ssize(persons_)));
    if (!withoutAddress_.empty()) text += u'\n' + Lng(AbMassWithoutAddress, Join(withoutAddress_, ", "));
    count_->setText(text);
    ShowPreview();
}

void TMassMailer::ShowPreview() {
    const TQTemplate* quick = FindTemplate(ChosenKey());
    const auto row = std::size_t(list_->currentRow());
    OkButton().setEnabled(quick && Account() && !persons_.empty());
    if (!quick || row >= persons_.size())
        return preview_->setPlainText(quick ? QString() : Lng(AbMassNoTemplates));
    templates::TPreviewTemplate processor(context_.services.interfaces.Get<templates::TemplateHelp>(),
                                          Account(), nullptr, templates::TPreviewTemplate::Mode::NewMessage);
    processor.SetHeader("To", persons_[row]);
    processor.SetHeader("Subject", subject_->text().toStdString());
    const std::string text = processor.Process(quick->Get(TQTemplate::kText));
    // The template may have chosen another account.
    preview_->setPlainText(Lng(AbMassPreviewHeaders, processor.GetHeader("From"), processor.GetHeader("To"),
                               processor.GetHeader("Subject")) +
                           "\n\n" + ToQt(processor.IsHtml() ? html::HtmlToPlainText(text) : text));
}

void TMassMailer::ChooseRecipients() {
    auto* picker = context_.services.interfaces.Find<AddressPicker>();
    std::string list = Join(persons_, ", ");
    if (!picker || !picker->SelectAddresses(this, Account().get(), {&list, 1})) return;
    persons_ = PersonsIn(context_.books, Account().get(), {list});
    withoutAddress_.clear();
    ShowPersons();
}

void TMassMailer::EditTemplate() {
    const TemplateKey key = ChosenKey();
    const TQTemplate* quick = FindTemplate(key);
    auto* windows = context_.services.interfaces.Find<QuickTemplateWindows>();
    if (!quick) {
        if (windows && Account()) windows->EditQuickTemplates(*Account(), this);
        return;
    }
    const auto text =
        templates::EditTemplate(context_.services, this, Account(), quick->Get(TQTemplate::kText));
    TQTemplate* present = text ? FindTemplate(key) : nullptr;
    if (!present) return;
    TQTemplate edited = *present;
    edited.Set(TQTemplate::kText, *text);
    const MailStore& store = context_.services.store;
    const Ref<TUser> owner = key.account ? store.Accounts().FindByNumber(key.account) : Ref(&store.Root());
    if (!Succeeded(this, store.QuickTemplates(*owner).Change(*present, edited))) return;
    if (windows) windows->QuickTemplatesChanged();
    ShowPreview();
}

// Returns whether the dialog may close. What was made before an error or Cancel stays in the Outbox, and the
// dialog keeps the other persons.
bool TMassMailer::MakeMessages() {
    const TQTemplate* quick = FindTemplate(ChosenKey());
    const Ref<TUser> account = Account();
    if (!quick || !account) return false;
    const auto& help = context_.services.interfaces.Get<templates::TemplateHelp>();
    const std::string text = quick->Get(TQTemplate::kText), subject = subject_->text().toStdString();
    std::size_t made = 0;
    const Status done = RunWithProgress(this, AbMassMailing, [&](const WorkControl& control) -> Status {
        for (const std::string& person : persons_) {
            if (control.stop.stop_requested()) return Error(ErrorKind::Cancelled, {});
            control.showStatus(FormatText(AbMassProgress, made + 1, persons_.size(), person));
            templates::TMsgAutoMaker maker(help);
            maker.account = account;
            maker.storeMode = templates::StoreMode::Queue;
            maker.templateText = text;
            maker.to = person;
            maker.subject = subject;
            if (const auto stored = maker.Run(control.stop); !stored) return stored.error();
            ++made;
        }
        return {};
    });
    if (done) {
        ShowMessage(this, made == 1 ? Lng(AbMassOneMade) : Lng(AbMassMade, CountText(std::ssize(persons_))));
        return true;
    }
    const std::string failed = persons_[made];
    const QString counts = Lng(AbMassStopped, CountText(std::int64_t(made)), CountText(std::ssize(persons_)));
    persons_.erase(persons_.begin(), persons_.begin() + std::ptrdiff_t(made));
    ShowPersons();
    if (done.error().kind == ErrorKind::Cancelled)
        ShowMessage(this, counts);
    else
        ShowError(this,
                  Error(done.error().kind,
                        FormatText(AbMassFailed, failed, done.error().text) + "\n" + counts.toStdString(),
                        done.error().detail));
    return false;
}

}
