#include "addrbook/ui/contacts/EntryPages.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QFontDatabase>
#include <QHeaderView>
#include <QInputDialog>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTabWidget>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "addrbook/ui/contacts/TextNames.h"
#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/StoredFiles.h"
#include "crypto/Hash.h"
#include "message/charsets/Charset.h"
#include "store/accounts/Account.h"
#include "templates/ui/TemplateFrame.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Photos.h"
#include "ui/base/Pictures.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;

// Returns the DER of every block of a PEM file, or the bytes themselves if there is no block.
std::vector<std::string> DerBlocks(const std::string& bytes) {
    std::vector<std::string> blocks;
    std::optional<std::string> encoded;
    for (std::string_view line : SplitLines(bytes)) {
        if (line.starts_with("-----BEGIN "))
            encoded.emplace();
        else if (encoded && line.starts_with("-----END "))
            blocks.push_back(crypto::BytesOfBase64(*std::exchange(encoded, {})).value_or(""));
        else if (encoded)
            *encoded += Trim(line);
    }
    return blocks.empty() ? std::vector{bytes} : blocks;
}

std::string PemOf(std::string_view certificate) {
    constexpr std::size_t kBytesPerLine = 48;
    std::string text = "-----BEGIN CERTIFICATE-----\n";
    for (std::size_t at = 0; at < certificate.size(); at += kBytesPerLine)
        text += crypto::Base64(certificate.substr(at, kBytesPerLine)) + "\n";
    return text + "-----END CERTIFICATE-----\n";
}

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

PhotoBox::PhotoBox() : picture_(MakeNote("Photo", {})) {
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
    static QString lastFolder;
    TOpenDialog dialog;
    dialog.title = Lng(Text::LoadPhoto);
    dialog.filter = Lng(Text::PictureFilesJpgJpegGif);
    dialog.initialDir = lastFolder;
    if (!dialog.Execute(this)) return;
    lastFolder = QFileInfo(dialog.fileName).path();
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

CertificatesPage::CertificatesPage()
    : list_(Named<QTreeWidget>("CertList")), problem_(MakeNote("lProblem", {})) {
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
    line->addWidget(view_ = MakeButton("bView", AbViewButton, [this] { View(); }));
    line->addWidget(export_ = MakeButton("bExport", AbExportButton, [this] { Export(); }));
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

Status CertificatesPage::Store(TAddressItem& contact) const {
    return !isChanged_ || store_->AssignTo(contact) ? Status() : Error(GetLng(AbStoreUnwritable));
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
    import_->setEnabled(store_.has_value());
    for (QPushButton* button : {view_, export_, delete_}) button->setEnabled(!Selected().empty());
}

void CertificatesPage::Import() {
    TOpenDialog dialog;
    dialog.filter = Lng(AbCertificateFilter);
    if (!dialog.Execute(this)) return;
    const auto bytes = PlainFiles().Read(dialog.fileName.toStdString());
    if (!Succeeded(this, StatusOf(bytes))) return;
    const bool mayHavePassword =
        QStringList{"p12", "pfx"}.contains(QFileInfo(dialog.fileName).suffix().toLower());
    bool isRead = false;
    for (const std::string& block : DerBlocks(*bytes)) {
        auto added = CertificateStore::Read(block);
        if (!added && mayHavePassword) {
            bool isGiven = false;
            const QString password = QInputDialog::getText(this, window()->windowTitle(), Lng(AbFilePassword),
                                                           QLineEdit::Password, {}, &isGiven);
            if (!isGiven) return;
            added = CertificateStore::Read(block, password.toStdString());
        }
        if (!added) continue;
        store_->Merge(*added);
        isRead = isChanged_ = true;
    }
    if (!isRead) Succeeded(this, Error(GetLng(AbNoCertificateInFile)));
    ShowList();
    list_->setCurrentItem(list_->topLevelItem(list_->topLevelItemCount() - 1));
}

// Private keys stay in the book.
void CertificatesPage::Export() {
    TSaveDialog dialog;
    dialog.filter = Lng(AbPemFilter);
    if (!dialog.Execute(this)) return;
    std::string text;
    for (const std::size_t row : Selected()) text += PemOf(store_->certificates[row]);
    Succeeded(this, PlainFiles().Replace(dialog.fileName.toStdString(), text, platform::Previous::Drop));
}

void CertificatesPage::View() {
    OkCancelDialog dialog(this, "CertificateView", Lng(AbCertificatesPage));
    auto* text = Named<QPlainTextEdit>("eText", ToQt(store_->Summarize(Selected().front()).details));
    text->setReadOnly(true);
    text->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    dialog.Content().addWidget(text);
    dialog.CancelButton().hide();
    dialog.resize(720, 520);
    dialog.exec();
}

void CertificatesPage::Delete() {
    std::vector<std::size_t> rows = Selected();
    std::vector<std::string> names;
    for (const std::size_t row : rows) {
        const CertificateSummary summary = store_->Summarize(row);
        names.push_back(summary.hasKey ? FormatText(AbWithPrivateKey, summary.subject) : summary.subject);
    }
    if (!Confirm(this, FormatText(AbAskDeleteCertificates, Join(names, "\r")))) return;
    for (; !rows.empty(); rows.pop_back()) store_->Remove(rows.back());
    isChanged_ = true;
    ShowList();
}

}
