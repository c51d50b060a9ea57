/*
 * Shows a QR code on its first page and offers a page of input fields for each kind of content.
 * Two tables, kPages and kRows, describe these pages, and AddPages builds the controls from them
 * and records them in fields_. Apply collects the fields of the current page, reports them through
 * onApplied, builds the payload and passes it to ShowPayload. That encodes it, updates the picture
 * and the size bar, and returns to the first page. The window size and the state of the cursor box
 * are loaded at the start and saved on closing.
 */
#include "cardfile/ui/QrDisplayForm.h"

#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QFormLayout>
#include <QGuiApplication>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMetaProperty>
#include <QPainter>
#include <QPlainTextEdit>
#include <QProgressBar>
#include <QPushButton>
#include <QTabBar>
#include <QTabWidget>
#include <QTimer>

#include "cardfile/qr/QrCode.h"
#include "cardfile/ui/Controls.h"
#include "ui/base/Glyphs.h"
#include "ui/base/OutsideText.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormPlacement.h"

namespace mailer::qr {

using namespace cardfile;

// Paints a code with sharp modules, or a placeholder.
class QrPicture final : public QWidget {
public:
    // Holds one pixel for each module, quiet zone included. A null image stands for no code.
    QImage code;

    // Returns the picture as large as this control allows, but never with less than a pixel for a module.
    QImage Square() const {
        // With a code 33 pixels wide, a control of 400 x 300 gives a side of 300 and one of 20 x
        // 20 gives 33. A null code has the width 0 and sets no lower limit, and the placeholder is
        // drawn instead.
        const int side = std::max(std::min(width(), height()), code.width());
        QImage square(side, side, QImage::Format_RGB32);
        QPainter painter(&square);
        Paint(painter, square.rect());
        return square;
    }

protected:
    void paintEvent(QPaintEvent*) override {
        QRect square(0, 0, std::min(width(), height()), std::min(width(), height()));
        square.moveCenter(rect().center());
        QPainter painter(this);
        Paint(painter, square);
    }

private:
    // Serves both the screen and the copied or saved picture, so they look alike.
    void Paint(QPainter& painter, const QRect& square) const {
        painter.fillRect(square, code.isNull() ? QColor(0xEEEEEE) : QColor(Qt::white));
        if (!code.isNull()) {
            // Modules of equal size scan more reliably.
            QRect modules = square;
            // The integer division gives whole pixels for a module: a square of 300 and a code of
            // 33 give 9, so the code is drawn 297 wide and the rest stays white. If the square is
            // smaller than the code, the code is shrunk to fit it.
            if (square.width() >= code.width())
                modules.setSize(code.size() * (square.width() / code.width()));
            modules.moveCenter(square.center());
            return painter.drawImage(modules, code);
        }
        QFont bold = font();
        bold.setBold(true);
        // A font needs a size of at least one pixel, and a square lower than 10 pixels would give
        // 0.
        bold.setPixelSize(std::max(1, square.height() / 10));
        painter.setFont(bold);
        painter.setPen(QColor(0xA9C4E1));
        painter.drawText(square, Qt::AlignCenter, Lng(NamedText::QrNoImage));
    }
};

namespace {

using enum PayloadKind;
using F = PayloadFields;

constexpr std::string_view kSection = "\\QRForm", kCursorKey = "QRCursorVisible";

// The pages after the first, which shows the code.
constexpr struct Page {
    // The order of this table is the order of the tabs and of the lines in the selector, shifted
    // by one for the code page: kPages[0] is tab 1. Apply and ShowPayload both count on this.
    PayloadKind kind;
    TextId caption;
} kPages[] = {
    {Source, NamedText::QrSource},
    {Url, NamedText::QrUrl},
    {PayloadKind::Text, NamedText::QrText},
    {Phone, NamedText::QrPhone},
    {Sms, NamedText::QrSms},
    {Bookmark, NamedText::QrBookmark},
    {Email, NamedText::QrEmail},
    {MailMessage, NamedText::QrSendEmail},
    {VCard, NamedText::QrVCard},
    {MeCard, NamedText::QrMeCard},
    {Location, NamedText::QrLocation},
    {Picture, NamedText::QrPicture},
    {Wifi, NamedText::QrWifi},
};

// One input field of a page, in the order in which the fields appear. Several pages can share a
// member of PayloadFields: a remembered phone number fills the fields of Phone, Sms, VCard and
// MeCard. Apply reads only the current page, so the copies do not overwrite each other.
constexpr struct Row {
    PayloadKind page;
    // ShowPayload looks up "eSource" by name as a text area, so that row has to keep its name and
    // hasLines.
    const char* name;
    TextId caption;
    std::string PayloadFields::* value;
    bool hasLines = false;
} kRows[] = {
    {Source, "eSource", NamedText::QrSourceLabel, &F::text, true},
    {Url, "eURL", NamedText::QrUrlLabel, &F::url},
    {PayloadKind::Text, "eText", NamedText::QrTextLabel, &F::text, true},
    {Phone, "ePhone", NamedText::QrPhoneLabel, &F::phone},
    {Sms, "eSmsPhone", NamedText::QrPhoneLabel, &F::phone},
    {Sms, "eSmsText", NamedText::QrMessageLabel, &F::text, true},
    {Bookmark, "eBookmarkTitle", NamedText::QrTitleLabel, &F::title},
    {Bookmark, "eBookmarkURL", NamedText::QrUrlLabel, &F::url},
    {Email, "eEmail", NamedText::QrEmailLabel, &F::email},
    {MailMessage, "eMailTo", NamedText::QrEmailLabel, &F::email},
    {MailMessage, "eMailSubject", NamedText::QrSubjectLabel, &F::subject},
    {MailMessage, "eMailContent", NamedText::QrContentLabel, &F::text, true},
    {VCard, "eCardFirstName", NamedText::QrFirstNameLabel, &F::firstName},
    {VCard, "eCardLastName", NamedText::QrLastNameLabel, &F::lastName},
    {VCard, "eCardPhone", NamedText::QrPhoneLabel, &F::phone},
    {VCard, "eCardEmail", NamedText::QrAddressOfCardLabel, &F::email},
    {VCard, "eCardOrganisation", NamedText::QrOrganisationLabel, &F::organisation},
    {VCard, "eCardURL", NamedText::QrWebSiteLabel, &F::url},
    {MeCard, "eMeFirstName", NamedText::QrFirstNameLabel, &F::firstName},
    {MeCard, "eMeLastName", NamedText::QrLastNameLabel, &F::lastName},
    {MeCard, "eMePhone", NamedText::QrPhoneLabel, &F::phone},
    {MeCard, "eMeVideoCall", NamedText::QrVideoCallLabel, &F::videoCall},
    {MeCard, "eMeEmail", NamedText::QrEmailLabel, &F::email},
    {MeCard, "eMeURL", NamedText::QrUrlLabel, &F::url},
    {MeCard, "eMeNote", NamedText::QrNoteLabel, &F::text},
    {MeCard, "eMeBirthday", NamedText::QrBirthdayLabel, &F::birthday},
    {MeCard, "eMeAddress", NamedText::QrAddressLabel, &F::address},
    {MeCard, "eMeDistrict", NamedText::QrDistrictLabel, &F::district},
    {MeCard, "eMeCity", NamedText::QrCityLabel, &F::city},
    {MeCard, "eMeZip", NamedText::QrZipLabel, &F::zip},
    {MeCard, "eMeCountry", NamedText::QrCountryLabel, &F::country},
    {Location, "eLocationName", NamedText::QrLocationLabel, &F::title},
    {Location, "eLatitude", NamedText::QrLatitudeLabel, &F::latitude},
    {Location, "eLongitude", NamedText::QrLongitudeLabel, &F::longitude},
    {Wifi, "eSSID", NamedText::QrSsidLabel, &F::ssid},
    {Wifi, "eWifiPassword", NamedText::QrPasswordLabel, &F::password},
    {Wifi, "cbNetworkType", NamedText::QrNetworkTypeLabel, &F::networkType},
};

// The "user" property is the text of an edit, a text area and a combo box alike.
QMetaProperty TextProperty(const QWidget& control) { return control.metaObject()->userProperty(); }

// An empty picture that keeps the captions of a list in one column.
QIcon NoGlyph(const QListWidget& list) {
    const int side = list.style()->pixelMetric(QStyle::PM_ListViewIconSize, nullptr, &list);
    QPixmap empty(side, side);
    empty.fill(Qt::transparent);
    return empty;
}

// A field is a text area if it has lines, a combo box if it holds the network type, and otherwise
// a line edit.
QWidget* MakeControl(const Row& row) {
    if (row.hasLines) {
        auto* edit = Named<TextMemo>(row.name);
        edit->setTabChangesFocus(true);
        return edit;
    }
    if (row.value != &F::networkType) return Named<QLineEdit>(row.name);
    auto* types = Named<QComboBox>(row.name);
    types->addItems({"WEP", "WPA"});
    // WPA is the choice when no type is remembered. The box is not editable, so a remembered text
    // that is not among its items changes nothing either.
    types->setCurrentIndex(1);
    return types;
}

}

TQRDisplayForm::TQRDisplayForm(const PayloadFields& remembered)
    : pages_(Named<QTabWidget>("Pages")),
      picture_(Named<QrPicture>("iQRCode")),
      versionBar_(Named<QProgressBar>("VersionBar")),
      showsCursor_(Named<QCheckBox>("cbShowCursor", Lng(NamedText::QrShowCursor))) {
    setObjectName("QRDisplayForm");
    setWindowTitle(Lng(NamedText::QrCaption));
    setAttribute(Qt::WA_DeleteOnClose);
    AddPages(remembered);

    // So many tabs do not fit into one line, so a list selects the page.
    auto* selector = Named<QListWidget>("lbPages");
    // Copies the captions of the tabs, so AddPages must have run before.
    for (int i = 0; i < pages_->count(); ++i)
        selector->addItem(new QListWidgetItem(NoGlyph(*selector), pages_->tabText(i)));
    selector->setSpacing(2);
    selector->setAccessibleName(windowTitle());
    selector->setFixedWidth(selector->sizeHintForColumn(0) + 48);
    // Done before the signals are connected, so it does not switch pages.
    selector->setCurrentRow(0);
    pages_->tabBar()->hide();

    // Zero stands for no code, as versions start at 1.
    versionBar_->setRange(0, TQRCode::kMaxVersion);
    versionBar_->setTextVisible(false);
    versionBar_->setFixedHeight(9);
    versionBar_->setToolTip(Lng(NamedText::QrSizeHint));
    QPushButton* apply = MakeButton("bApply", NamedText::QrApply, [this] { Apply(); });
    apply->setDefault(true);
    setLayout(
        Column({{Line({selector, {pages_, 1}}), 1},
                Line({new QLabel(Lng(NamedText::QrSize)), {versionBar_, 1}}),
                Line({MakeButton("bCopy", NamedText::QrCopy,
                                 [this] { QGuiApplication::clipboard()->setImage(picture_->Square()); }),
                      MakeButton("bSaveAs", NamedText::QrSaveAs, [this] { SaveAs(); }), showsCursor_, kGap,
                      apply, MakeButton("bClose", NamedText::QrClose, [this] { close(); })})}));
    // The form opens on the code page, where there is nothing to apply.
    apply->hide();

    // The list and the tabs follow each other, so a page change from code also moves the
    // selection. This does not go on for ever, because neither sends its signal when the index
    // stays the same.
    connect(selector, &QListWidget::currentRowChanged, pages_, &QTabWidget::setCurrentIndex);
    connect(pages_, &QTabWidget::currentChanged, this, [=](int page) {
        selector->setCurrentRow(page);
        apply->setVisible(page > 0);
    });
    picture_->setCursor(Qt::BlankCursor);
    connect(showsCursor_, &QCheckBox::toggled, this,
            [this](bool isShown) { picture_->setCursor(isShown ? Qt::ArrowCursor : Qt::BlankCursor); });
    resize(640, 540);
    // Comes last for two reasons: the default size above does not replace a stored one, and
    // setChecked reaches the cursor through the toggled signal connected before. Without a stored
    // value the box stays unchecked and the cursor hidden.
    LoadFormSizes(*this, kSection,
                  [this](FormIntegers& values) { showsCursor_->setChecked(values.Read(kCursorKey, 0) > 0); });
}

void TQRDisplayForm::AddPages(const PayloadFields& remembered) {
    auto* hint = new QLabel(Lng(NamedText::QrScanHint));
    hint->setAlignment(Qt::AlignCenter);
    pages_->addTab(Holder(Column({{picture_, 1}, hint})), Lng(NamedText::QrCode));
    picture_->setAccessibleName(pages_->tabText(0));
    for (const Page& page : kPages) {
        auto* form = new QFormLayout;
        pages_->addTab(Holder(form), Lng(page.caption));
        // No row of kRows belongs to this page, so its controls are made separately and Apply has
        // nothing to read from it.
        if (page.kind == Picture) AddPictureControls(*form);
        for (const Row& row : kRows) {
            if (row.page != page.kind) continue;
            QWidget* control = MakeControl(row);
            form->addRow(Lng(row.caption), control);
            // Apply uses this record to find the controls of a page and the member that each one
            // fills.
            fields_.push_back({row.page, row.value, control});
            const std::string& value = remembered.*row.value;
            if (!value.empty() || page.kind == Url)
                TextProperty(*control).write(control, value.empty() ? "http://" : ToQt(value));
        }
    }
}

void TQRDisplayForm::AddPictureControls(QFormLayout& form) {
    QLabel *preview = Named<QLabel>("iPicture"), *name = MakeNote("lPictureName", {});
    form.addRow(MakeNote("lPictureHint", Lng(NamedText::QrPictureHint)));
    form.addRow(Line({MakeButton("bOpenPicture", NamedText::QrOpenPicture,
                                 [=, this] {
                                     TOpenDialog dialog;
                                     dialog.filter = Lng(NamedText::QrPictureFilter);
                                     // Cancelling, or a file that cannot be read as a picture,
                                     // leaves the previous preview and name in place.
                                     if (!dialog.Execute(this)) return;
                                     const QPixmap picture(dialog.fileName);
                                     if (picture.isNull())
                                         return ShowMessage(
                                             this, Lng(mailer::Text::CannotOpenFile, dialog.fileName),
                                             PromptIcon::Error);
                                     // Large pictures are reduced to at most 300 pixels a side,
                                     // small ones are not enlarged. A picture of 600 x 200 gets
                                     // the box 300 x 200 and ends as 300 x 100, while one of 100 x
                                     // 80 stays as it is.
                                     preview->setPixmap(picture.scaled(picture.size().boundedTo({300, 300}),
                                                                       Qt::KeepAspectRatio));
                                     name->setText(dialog.fileName);
                                 }),
                      kGap}));
    form.addRow(name);
    form.addRow(preview);
}

// With the kind None the picture is cleared and the bar set to zero, but the payload is still
// encoded first and shown on the source page.
void TQRDisplayForm::ShowPayload(PayloadKind kind, const std::string& payload) {
    const Result<TQRCode> code = CreateQRCode(payload);
    // An error returns before anything is changed, so the previous code stays. The message waits
    // for the event loop, so the caller finishes first, and it is dropped if the form is destroyed
    // before.
    if (!code) return QTimer::singleShot(0, this, [this, error = code.error()] { ShowError(this, error); });
    const QrBitmap bitmap = code->ToBitmap(TQRCode::kQuietZone);
    // The image only refers to the bytes of the bitmap, which ends with this function, so it needs
    // a copy of its own. The length of a line is given because the lines are not padded to four
    // bytes, as QImage would otherwise assume.
    picture_->code = kind == None ? QImage()
                                  : QImage(bitmap.grey.data(), bitmap.side, bitmap.side, bitmap.side,
                                           QImage::Format_Grayscale8)
                                        .copy();
    picture_->update();
    ShowVersion(kind == None ? 0 : code->GetTypeNumber());
    // The source page receives the finished payload whatever page it came from, so the user can
    // adjust it there and apply it again.
    findChild<QPlainTextEdit*>("eSource")->setPlainText(ToQt(payload));
    pages_->setCurrentIndex(0);
    auto* selector = findChild<QListWidget*>("lbPages");
    // Marks the page that the shown code came from and clears the other marks. With None no page
    // is marked.
    for (int i = 0; i < std::ssize(kPages); ++i)
        selector->item(i + 1)->setIcon(kPages[i].kind == kind ? Glyph("view_barcode_qr")
                                                              : NoGlyph(*selector));
}

// The bar turns from green to red as the code grows: version 0 gives (0, 255, 0), half of
// kMaxVersion gives (128, 127, 0), and kMaxVersion gives (255, 0, 0). A version outside this range
// would give an invalid colour.
void TQRDisplayForm::ShowVersion(int version) {
    const int red = qRound(version * 255.0 / TQRCode::kMaxVersion);
    QPalette colours = versionBar_->palette();
    colours.setColor(QPalette::Highlight, QColor(red, 255 - red, 0));
    versionBar_->setPalette(colours);
    versionBar_->setValue(version);
}

void TQRDisplayForm::Apply() {
    if (pages_->currentIndex() == 0) return;
    // Tab 0 is the code page and has no entry in kPages, so tab 1 is kPages[0].
    const PayloadKind kind = kPages[pages_->currentIndex() - 1].kind;
    // A picture is only looked at, not encoded. The button comes back with the next change to a
    // page other than the first.
    if (kind == Picture) return findChild<QPushButton*>("bApply")->hide();
    PayloadFields values;
    // A text area reports LF, but the conventions want CR LF.
    for (const Field& field : fields_)
        if (field.page == kind)
            values.*field.value = WithCrLf(TextProperty(*field.control).read(field.control).toString());
    // The callback is optional. It gets the values before they are encoded, so it runs even if no
    // code can be made from them.
    if (onApplied) onApplied(kind, values);
    ShowPayload(kind, BuildPayload(kind, values));
}

// The format is given explicitly, so the file is a BMP whatever extension the user types.
void TQRDisplayForm::SaveAs() {
    TSaveDialog dialog;
    dialog.filter = Lng(NamedText::QrSaveFilter);
    dialog.defaultExtension = "bmp";
    dialog.fileName = "QRCode";
    if (dialog.Execute(this) && !picture_->Square().save(dialog.fileName, "BMP"))
        ShowMessage(this, Lng(mailer::Text::CannotWriteTheFile, dialog.fileName), PromptIcon::Error);
}

// Closing the window and the close button both end here through QDialog. The values are saved
// before the base class hides the form and lets it be deleted.
void TQRDisplayForm::done(int result) {
    SaveFormSizes(*this, kSection,
                  [this](FormIntegers& values) { values.Write(kCursorKey, showsCursor_->isChecked()); });
    QDialog::done(result);
}

}
