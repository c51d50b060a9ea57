#include "addrbook/ui/contacts/EntryPages.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTabWidget>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "addrbook/ui/contacts/CertificateTools.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/OneLine.h"
#include "core/StoredFiles.h"
#include "message/charsets/Charset.h"
#include "store/accounts/Account.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Photos.h"
#include "ui/base/Pictures.h"
#include "ui/shell/LastFolder.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;

}

std::array<TemplatePage*, 3> TemplatePage::AddAll(Services& services, QTabWidget& book) {
    constexpr struct {
        const char *page, *check;
        TextId title, caption;
    } kPages[] = {{"tsTemplate", "cbTemplate", AbNewMessagePage, AbUseNewTemplate},
                  {"tsReply", "cbReply", Text::ReplyTemplateColumn, AbUseReplyTemplate},
                  {"tsForward", "cbForward", Text::ForwardTemplateColumn, AbUseForwardTemplate}};
    std::array<TemplatePage*, 3> pages;
    for (int i = 0; i < std::ssize(pages); ++i) {
        pages[i] = new TemplatePage(services, TemplateKind{i}, kPages[i].check, Lng(kPages[i].caption));
        pages[i]->setObjectName(kPages[i].page);
        book.addTab(pages[i], Lng(kPages[i].title));
    }
    return pages;
}

TemplatePage::TemplatePage(Services& services, TemplateKind kind, const char* checkName,
                           const QString& caption)
    : services_(services), kind_(kind), used_(Named<QCheckBox>(checkName, caption)) {
    auto* column = new QVBoxLayout(this);
    column->addWidget(used_);
    column->addStretch();
    connect(used_, &QCheckBox::toggled, this, &TemplatePage::UpdateFrame);
}

void TemplatePage::Show(bool isUsed, std::string text) {
    text_ = std::move(text);
    if (frame_) frame_->SetText(text_);
    used_->setChecked(isUsed);
}

void TemplatePage::UpdateFrame() {
    if (!frame_ && IsUsed() && isVisible()) {
        frame_ = Named<templates::TFr_Template>("TplFrame", services_, this);
        frame_->SetAccount(services_.selection.Account());
        frame_->SetText(text_);
        static_cast<QVBoxLayout*>(layout())->insertWidget(1, frame_, 1);
        setTabOrder(used_, frame_);
    }
    if (frame_) frame_->setVisible(IsUsed());
}

bool TemplatePage::IsUsed() const { return used_->isChecked(); }

std::optional<std::string> TemplatePage::ChangedText() const {
    if (!frame_ || !frame_->IsModified()) return std::nullopt;
    std::string text = frame_->GetText();
    return text.erase(text.find_last_not_of("\r\n") + 1);
}

CharsetChoice::CharsetChoice()
    : used_(Named<QCheckBox>("cbCharset", Lng(AbAlwaysUseCharset))), names_(Named<QComboBox>("eCharset")) {
    auto* line = new QHBoxLayout(this);
    line->setContentsMargins({});
    line->addWidget(used_);
    line->addWidget(names_, 1);
    names_->setAccessibleName(used_->text().remove(u'&'));
    names_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    for (const Charset* charset : AllCharsets())
        if (!charset->Name().empty()) names_->addItem(ToQt(charset->DisplayText()), ToQt(charset->Name()));
    names_->setEnabled(false);
    connect(used_, &QCheckBox::toggled, this, [this](bool isOn) {
        names_->setEnabled(isOn);
        if (isOn && names_->currentIndex() < 0) names_->setCurrentIndex(0);
    });
}

void CharsetChoice::Load(bool isUsed, const std::string& name) {
    used_->setChecked(isUsed);
    if (!name.empty() && names_->findData(ToQt(name)) < 0) names_->addItem(ToQt(name), ToQt(name));
    names_->setCurrentIndex(names_->findData(ToQt(name)));
}

bool CharsetChoice::IsUsed() const { return used_->isChecked(); }
std::string CharsetChoice::Name() const { return names_->currentData().toString().toStdString(); }

PhotoBox::PhotoBox(Settings& settings) : settings_(settings), picture_(MakeNote("Photo", {})) {
    setObjectName("gPhoto");
    picture_->setAccessibleName(Lng(Text::Photo));
    picture_->setFrameShape(QFrame::StyledPanel);
    picture_->setAlignment(Qt::AlignCenter);
    picture_->setFixedSize(kPhotoBox.grownBy(picture_->contentsMargins()));
    clear_ = MakeButton("mpClearPhoto", AbClearPhoto, [this] {
        if (Confirm(this, GetLng(Text::AreYouSureYouWish), Buttons::YesNo)) Show(changed_.emplace());
    });
    clear_->setShortcut(QKeyCombination(Qt::CTRL | Qt::ALT, Qt::Key_C));
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(picture_);
    column->addWidget(MakeButton("bChangePhoto", AbChangePhoto, [this] { Change(); }));
    column->addWidget(clear_);
    column->addStretch();
}

void PhotoBox::Load(const Result<std::string>& photo) {
    changed_.reset();
    Show(photo ? *photo : "?");
}

void PhotoBox::Show(const std::string& photo) {
    constexpr int kGlyphSize = 64;
    clear_->setEnabled(!photo.empty());
    if (photo.empty())
        picture_->setPixmap(Glyph("acUnspec", GlyphTone::Grey).pixmap(kGlyphSize));
    else if (const auto image = DecodePicture(QByteArray::fromStdString(photo), kPhotoBox))
        picture_->setPixmap(QPixmap::fromImage(*image));
    else
        picture_->setText(Lng(AbPhotoUnreadable));
}

void PhotoBox::Change() {
    TOpenDialog dialog;
    dialog.title = Lng(Text::LoadPhoto);
    dialog.filter = Lng(Text::PictureFilesJpgJpegGif);
    if (!ExecuteInLastFolder<"Last photo path">(settings_, dialog, this)) return;
    Succeeded(this, LoadFile(dialog.fileName));
}

Status PhotoBox::LoadFile(const QString& path) {
    auto photo = PlainFiles().Read(path.toStdString());
    if (!photo) return photo.error();
    const auto image = DecodePicture(QByteArray::fromStdString(*photo), kPhotoBox * 4);
    if (!image) return Error(ErrorKind::Invalid, GetLng(Text::UnknownGraphicsFileFormat), image.error().text);
    if (image->size() != kPhotoBox || !photo->starts_with("\xFF\xD8")) photo = MakeContactPhoto(*image);
    if (photo) Show(changed_.emplace(*photo));
    return StatusOf(photo);
}

CertificatesPage::CertificatesPage(Services& services, std::function<TAddressItem()> form)
    : tools_(services.interfaces.Find<CertificateTools>()),
      form_(std::move(form)),
      account_(services.selection.Account()),
      list_(Named<QTreeWidget>("CertList")),
      problem_(MakeNote("lProblem", {})) {
    setObjectName("tsCert");
    list_->setAccessibleName(Lng(AbCertificatesPage));
    list_->setHeaderLabels({Lng(AbIssuedTo), Lng(AbIssuedBy), Lng(AbExpires), Lng(AbRoot)});
    list_->setRootIsDecorated(false);
    list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    for (int column : {0, 1}) list_->setColumnWidth(column, 180);
    auto* column = new QVBoxLayout(this);
    auto* line = new QHBoxLayout;
    column->addWidget(problem_);
    column->addWidget(list_, 1);
    column->addLayout(line);
    line->addWidget(import_ = MakeButton("bImport", AbImportButton, [this] { Import(); }));
    line->addWidget(view_ = MakeButton("bView", AbViewButton,
                                       [this] { tools_->View(this, *store_, Selected().front()); }));
    line->addWidget(generate_ = MakeButton("bGenerate", NamedText::AbGenerateButton, [this] { Generate(); }));
    line->addWidget(resetSigners_ = MakeButton("bResetSigners", NamedText::AbResetSignersButton,
                                               [this] { tools_->ResetSigners(this, *account_); }));
    line->addWidget(token_ = MakeButton("nEditToken", NamedText::AbTokenButton, [this] { UseToken(); }));
    line->addWidget(request_ = MakeButton("bRequest", NamedText::AbRequestButton, [this] {
                        tools_->Request(this, *store_, Selected().front(), *account_);
                    }));
    line->addWidget(export_ = MakeButton("bExport", AbExportButton,
                                         [this] { tools_->Export(this, *store_, Selected()); }));
    line->addWidget(delete_ = MakeButton("bDelete", AbDeleteButton, [this] { Delete(); }));
    line->addStretch();
    connect(list_, &QTreeWidget::itemSelectionChanged, this, &CertificatesPage::UpdateButtons);
    connect(list_, &QTreeWidget::itemDoubleClicked, view_, &QPushButton::click);
}

void CertificatesPage::Load(const Result<std::string>& store) {
    store_ = !store ? std::nullopt : store->empty() ? CertificateStore() : CertificateStore::Read(*store);
    isChanged_ = false;
    problem_->setText(store ? Lng(AbStoreUnreadable) : ToQt(store.error().text));
    problem_->setVisible(!store_);
    ShowList();
}

void CertificatesPage::LoadOwn(TUser& account) {
    account_ = Ref(&account);
    isOwn_ = true;
    const Result<CertificateStore> own = tools_ ? tools_->ReadOwn(account) : Error(GetLng(AbStoreUnreadable));
    store_ = own ? std::optional(*own) : std::nullopt;
    problem_->setText(own || own.error().text.empty() ? Lng(AbStoreUnreadable) : ToQt(own.error().text));
    problem_->setVisible(!own);
    ShowList();
}

Status CertificatesPage::StoreOwn() const {
    return isOwn_ && isChanged_ ? tools_->StoreOwn(*account_, *store_) : Status();
}

Status CertificatesPage::Store(TAddressItem& contact) const {
    return isOwn_ || !isChanged_ || store_->AssignTo(contact) ? Status() : Error(GetLng(AbStoreUnwritable));
}

void CertificatesPage::ShowList() {
    list_->clear();
    for (std::size_t i = 0; store_ && i < store_->certificates.size(); ++i) {
        const CertificateSummary summary = store_->Summarize(i);
        auto* row = new QTreeWidgetItem(
            list_, {ToQt(summary.subject), ToQt(summary.issuer),
                    ToQt(FormatLocalTime(summary.expires, DateStyle::Medium, DateStyle::None)),
                    summary.isRoot ? Lng(AbRoot) : QString()});
        row->setIcon(0, Glyph(summary.hasKey ? "CertWithPrivateKey" : "CertSmallNormal"));
    }
    UpdateButtons();
}

std::vector<std::size_t> CertificatesPage::Selected() const {
    std::vector<std::size_t> rows;
    for (int i = 0; i < list_->topLevelItemCount(); ++i)
        if (list_->topLevelItem(i)->isSelected()) rows.push_back(i);
    return rows;
}

void CertificatesPage::UpdateButtons() {
    const std::vector<std::size_t> rows = Selected();
    const bool hasAccount = tools_ && account_;
    import_->setEnabled(tools_ && store_);
    for (QPushButton* button : {generate_, token_}) button->setEnabled(hasAccount && store_);
    resetSigners_->setEnabled(hasAccount);
    request_->setEnabled(hasAccount && !rows.empty() && tools_->CanRequest(*store_, rows.front(), *account_));
    for (QPushButton* button : {view_, export_}) button->setEnabled(tools_ && !rows.empty());
    delete_->setEnabled(!rows.empty());
}

void CertificatesPage::Add(const CertificateStore& added) {
    store_->Merge(added);
    isChanged_ = true;
    ShowList();
    if (added.certificates.empty()) return;
    const auto row =
        std::ranges::find(store_->certificates, added.certificates.front()) - store_->certificates.begin();
    list_->setCurrentItem(list_->topLevelItem(static_cast<int>(row)));
}

void CertificatesPage::Import() {
    if (const std::optional<CertificateStore> added = tools_->Import(this)) Add(*added);
}

// The private key stays with the account, where it is used.
void CertificatesPage::Generate() {
    const std::optional<CertificateStore> made = tools_->Generate(this, form_(), *account_);
    if (!made) return;
    store_->certificates.insert(store_->certificates.begin(), made->certificates.front());
    Add(isOwn_ ? *made : CertificateStore{made->certificates, {}});
}

void CertificatesPage::UseToken() {
    if (const std::optional<CertificateStore> found = tools_->UseToken(this, *store_, *account_)) Add(*found);
}

void CertificatesPage::Delete() {
    std::vector<std::size_t> rows = Selected();
    std::vector<std::string> names;
    for (const std::size_t row : rows) {
        // A key on a token stays there, unless the user agrees to another question.
        const CertificateSummary summary = store_->WithoutReferences().Summarize(row);
        const std::string subject = OnOneLine(summary.subject);
        names.push_back(summary.hasKey ? FormatText(AbWithPrivateKey, subject) : subject);
    }
    if (!Confirm(this, GetLng(isOwn_ ? NamedText::AbAskDeleteOwnCertificates : AbAskDeleteCertificates),
                 Buttons::OkCancel, Join(names, "\n")))
        return;
    for (; !rows.empty(); rows.pop_back()) {
        if (tools_ && !tools_->MayRemove(this, *store_, rows.back())) break;
        store_->Remove(rows.back());
    }
    isChanged_ = true;
    ShowList();
}

}
