#include "viewer/HeaderPane.h"

#include <QApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPainter>
#include <QRegularExpression>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>
#include <algorithm>
#include <set>

#include "addrbook/AddressBooks.h"
#include "core/MailAddress.h"
#include "core/OneLine.h"
#include "core/Unicode.h"
#include "message/charsets/HeaderText.h"
#include "message/content/Secrecy.h"
#include "message/rfc822/LocalFiles.h"
#include "store/config/ConfigDB.h"
#include "store/config/MessageDate.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "store/msgbase/AddressLists.h"
#include "ui/base/Colors.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/InterfaceLanguage.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/headergrid/HeaderViewerItems.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/RunInBackground.h"
#include "viewer/Security.h"
#include "viewer/TextNames.h"
#include "viewer/ViewFrame.h"
#include "viewer/pictures/SmileySets.h"

namespace mailer::viewer {
namespace {

// Limits for hostile headers. The source window shows the rest.
constexpr std::size_t kMaxRowsOfName = 8, kMaxFirstValue = 32 * 1024, kMaxFurtherValue = 2048, kMaxSites = 20;
constexpr int kLeastFieldChars = 30; // beside the date
constexpr int kUsualFieldChars = 50; // beside the button for pictures, which can be elsewhere
constexpr int kLowPaneLines = 13;    // three header fields, the button for pictures, and as much text
constexpr int kButtonIcon = 22, kMinPhoto = 48, kMaxPhoto = 96, kMaxFittedPhoto = 200;

// Dates look as in the message lists, but are always complete.
std::string DateText(std::chrono::sys_seconds time, const Settings& settings) {
    TDataContainer format = settings.Copy();
    format.Set(kSetting<"DTOnlyTimeForTodaysMsg">, false);
    format.Set(kSetting<"DTUseCustomWeekMsg">, false);
    format.Set(kSetting<"DTDontShowTime">, false);
    return MessageDateFormat(format, InterfaceLanguage()).Format(time, time);
}

// A long name would push the address out of sight.
std::string AddressText(std::string_view raw, const Charset* unlabelled) {
    TRFCAddressList list(raw);
    for (TRFCAddressItem& each : list) {
        const std::string name = each.name.empty() ? "" : each.GetDisplayName(unlabelled);
        if (name.size() > kMostNameBytes) each.SetDisplayName(OnOneLine(WithSingleSpaces(name)));
    }
    return list.ToText(unlabelled);
}

std::vector<std::string> ValuesOf(const TMsgContent& content, const TRFCHeader& item,
                                  const Settings& settings) {
    const HeaderFields fields = content.Headers();
    const std::string name = item.Get(TRFCHeader::kName);
    if (EqualNoCase(name, "Received")) {
        if (!content.record.received) return {};
        return {DateText(TimeOf(content.record.received), settings)};
    }
    if (EqualNoCase(name, "X-Message-Tags") && !content.tags.empty()) return {content.tags};
    std::vector<std::string> values;
    for (std::size_t i = 0; i < fields.Count() && values.size() < kMaxRowsOfName; ++i) {
        if (!EqualNoCase(fields.Name(i), name)) continue;
        const std::size_t limit = values.empty() ? kMaxFirstValue : kMaxFurtherValue;
        const std::string raw = UnfoldHeader(fields.RawValue(i).substr(0, limit));
        std::string text = item.Get(TRFCHeader::kAddressList) ? AddressText(raw, content.GetCharset()) : "";
        if (text.empty()) text = DecodeHeaderText(raw, content.GetCharset());
        if (const auto date = EqualNoCase(name, "Date") ? ParseRFCDate(raw) : std::nullopt)
            text = DateText(date->time, settings) + "  (" + text + ")";
        values.push_back(fields.RawValue(i).size() > limit ? text + " …" : text);
    }
    return values;
}

// Returns the place after the row of the last recipients.
auto FindRecipientsEnd(std::vector<TXHeaderField>& rows) {
    const auto isRecipient = [](const TXHeaderField& row) {
        return std::ranges::any_of(
            std::initializer_list<const char*>{"From", "To", "Cc", "Bcc"},
            [&](const char* name) { return row.name.compare(name, Qt::CaseInsensitive) == 0; });
    };
    return std::find_if(rows.rbegin(), rows.rend(), isRecipient).base();
}

// Adds who redirected the message and to whom, below the original recipients.
void AddRedirection(const TMsgContent& content, const std::set<std::string_view, LessNoCase>& wanted,
                    std::vector<TXHeaderField>& rows) {
    if (!wanted.contains("To")) return;
    auto place = FindRecipientsEnd(rows);
    for (const auto& [name, caption] : {std::pair("Resent-From", NamedText::ViewerRedirectedBy),
                                        {"Resent-To", NamedText::ViewerRedirectedTo},
                                        {"Resent-Cc", NamedText::ViewerRedirectedCc}}) {
        const std::string raw = UnfoldHeader(content.Headers().Value(name).substr(0, kMaxFirstValue));
        const std::string text = TRFCAddressList(raw).ToText(content.GetCharset());
        if (text.empty() || wanted.contains(name)) continue;
        place = rows.insert(place, {.name = name,
                                    .caption = Lng(caption),
                                    .text = QString::fromStdString(text),
                                    .isAddrList = true}) +
                1;
    }
}

// Adds those who got a sent message as members of an address list. Its header names only the list.
void AddListMembers(const TMsgContent& content, const std::set<std::string_view, LessNoCase>& wanted,
                    std::vector<TXHeaderField>& rows) {
    if (!content.isOurs || !content.folder || !wanted.contains("To")) return;
    std::set<std::string, LessAddress> named;
    bool hasList = false;
    for (const char* name : {"To", "Cc", "Bcc", "Resent-To", "Resent-Cc", "Resent-Bcc"})
        for (const TRFCAddressItem& item : TRFCAddressList(content.Headers().Value(name))) {
            named.insert(item.GetAddress());
            hasList |= IsLocalRecipient(item);
        }
    const auto entry =
        hasList ? content.folder->OpenBase()->GetMessage(content.record.number) : Ref<TMailMessage>();
    if (!entry || !*entry) return;
    TRFCAddressList members(GetIndexedRecipients(**entry));
    for (std::size_t i = members.size(); i-- > 0;)
        if (named.contains(members[i].GetAddress())) members.Delete(i);
    if (members.empty()) return;
    rows.insert(FindRecipientsEnd(rows), {.name = "X-List-Members",
                                          .caption = Lng(NamedText::ViewerListMembers),
                                          .text = QString::fromStdString(members.ToText()),
                                          .isAddrList = true});
}

QToolButton* MakeButton(const char* name, const QIcon& glyph, const QString& text) {
    auto* button = new QToolButton;
    button->setObjectName(name);
    button->setAutoRaise(true);
    button->setIcon(glyph);
    button->setIconSize({kButtonIcon, kButtonIcon});
    button->setText(text);
    button->setToolTip(text);
    return button;
}

QImage DecodeOrNull(const std::string& bytes) {
    return bytes.empty() ? QImage() : DecodeMailPicture(QByteArray::fromStdString(bytes)).ValueOr({}).pixels;
}

QImage PhotoOf(addrbook::AddressBooks& books, const std::string& address) {
    for (const addrbook::Contact& contact : books.FindItemByAddressInBook(address))
        if (const QImage photo = DecodeOrNull(contact.book->GetPhoto(contact->id).ValueOr({}));
            !photo.isNull())
            return photo;
    return {};
}

}

std::vector<TXHeaderField> HeaderRowsOf(const TMsgContent& content, const Services& services,
                                        std::string_view names) {
    const std::vector<std::string_view> listed = Split(names, ':');
    const std::set<std::string_view, LessNoCase> wanted(listed.begin(), listed.end());
    std::vector<TXHeaderField> rows;
    for (const TRFCHeader* item : services.config.HeaderFields()) {
        const std::string name = item->Get(TRFCHeader::kName);
        if (!wanted.contains(name)) continue;
        const std::size_t first = rows.size();
        for (const std::string& value : ValuesOf(content, *item, services.settings))
            rows.push_back(
                {.name = QString::fromStdString(name),
                 .caption = QString::fromStdString(item->GetCaption()),
                 .text = QString::fromStdString(value),
                 .kind = item->Get(TRFCHeader::kKind),
                 .isAddrList = item->Get(TRFCHeader::kAddressList) && !EqualNoCase(name, "X-Message-Tags"),
                 .scroll = item->Get(TRFCHeader::kScroll)});
        if (rows.size() > first && EqualNoCase(name, "From") && !wanted.contains("Organization")) {
            // The sender chooses this text, so it must not be able to pass for a further address.
            std::string organization(CutUtf8(content.GetHeaderText("Organization"), 200));
            std::erase_if(organization, [](char c) { return c == '(' || c == ')' || c == '\\'; });
            if (!organization.empty()) rows[first].note = QString::fromStdString("  (" + organization + ")");
        }
    }
    AddListMembers(content, wanted, rows);
    AddRedirection(content, wanted, rows);
    return rows;
}

HeaderPane::HeaderPane(TMsgViewFrame& frame)
    : frame_(frame),
      environment_(frame.Environment()),
      grid_(new TXTHeaderViewerItems),
      pictures_(MakeButton("pnImgDwnload", Glyph("viewimage"), {})),
      attachments_(MakeButton("bAttach", Glyph("bAttach"), Lng(Text::Attachments))),
      security_(MakeButton("bSecurity", {}, Lng(NamedText::ViewerSecurity))),
      photo_(MakeButton("xImage", {}, Lng(NamedText::ViewerEditSender))),
      line_(new QHBoxLayout),
      nextLine_(new QHBoxLayout),
      date_(MakeLiteralLabel({})),
      size_(new QLabel),
      securityLine_(MakeLiteralLabel({})),
      pictureMenu_(new QMenu(this)),
      securityMenu_(new QMenu(this)),
      picturesWatcher_(environment_.pictures.changed.Watch([this] { RefreshPictureButton(); })) {
    setObjectName("pnHeader");
    grid_->setObjectName("xtAddr");
    date_->setObjectName("lDate");
    date_->setContentsMargins(8, 8, 8, 0);
    date_->setForegroundRole(QPalette::WindowText); // Otherwise it follows the background of the pane.
    size_->setObjectName("eSize");
    size_->setToolTip(Lng(NamedText::ViewerPartSize));
    size_->setContentsMargins(4, 8, 8, 0);
    pictureMenu_->setObjectName("BlockedPicturesMenu");
    securityMenu_->setObjectName("pSecurity");
    pictures_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    pictures_->setPopupMode(QToolButton::MenuButtonPopup);
    pictures_->setAutoRaise(false);
    pictures_->setIconSize({16, 16});
    pictures_->setMenu(pictureMenu_);

    // Above the header fields, no text of the message can imitate it.
    securityLine_->setObjectName("lSecurity");
    securityLine_->setWordWrap(true);
    securityLine_->setContentsMargins(8, 6, 8, 6);
    securityLine_->setBackgroundRole(QPalette::Window);
    securityLine_->setAutoFillBackground(true);
    securityLine_->hide();
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(securityLine_);
    column->addLayout(line_);
    column->addLayout(nextLine_);
    nextLine_->setContentsMargins(8, 0, 8, 6);
    nextLine_->addStretch();
    line_->setSpacing(0);
    line_->addWidget(grid_, 1);
    line_->addStretch();
    for (QWidget* control :
         std::initializer_list<QWidget*>{pictures_, attachments_, security_, size_, photo_}) {
        line_->addWidget(control, 0, Qt::AlignVCenter);
        control->hide();
    }
    line_->addWidget(date_, 0, Qt::AlignTop);
    line_->addSpacing(6);
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    frame_.installEventFilter(this);

    connect(pictureMenu_, &QMenu::aboutToShow, this, &HeaderPane::FillPictureMenu);
    connect(pictures_, &QToolButton::clicked, this,
            [this] { environment_.pictures.Downloads().AllowAndDownload(frame_.BlockedPictures()); });
    connect(attachments_, &QToolButton::clicked, this, [this] {
        frame_.Popup("ViewFrame_AttachButtonPopup"_id)
            .popup(attachments_->mapToGlobal(attachments_->rect().bottomLeft()));
    });
    connect(security_, &QToolButton::clicked, this, &HeaderPane::ClickSecurity);
    security_->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(security_, &QWidget::customContextMenuRequested, this,
            [this](QPoint point) { securityMenu_->popup(security_->mapToGlobal(point)); });
    connect(photo_, &QToolButton::clicked, this, [this] {
        const TRFCAddressItem sender = frame_.Content()->Headers().Author();
        auto* contacts = environment_.services.interfaces.Find<ContactWindows>();
        if (contacts && !sender.domain.empty())
            contacts->AddAddresses(this, frame_.Account(),
                                   sender.GetFullText(frame_.Content()->GetCharset()));
    });
}

void HeaderPane::ShowMessage() {
    ++revision_;
    photo_->hide();
    ShowFields();
    if (frame_.Content() && frame_.Layout().showsHeaders) FindSenderPicture();
    attachments_->setVisible(frame_.Layout().attachViewMode == AttachViewMode::Button && frame_.HasFiles());
    size_->setVisible(frame_.Content() && frame_.Layout().showsSize);
    UpdateVisible();
}

void HeaderPane::ShowFields() {
    FillHeaderGrid();
    ShowDate();
}

void HeaderPane::ShowPart(std::uint64_t size) {
    size_->setText(CountText(static_cast<std::int64_t>(size)));
    BuildSecurityPane();
    RefreshPictureButton();
}

void HeaderPane::UpdateVisible() {
    const std::initializer_list<const QWidget*> contents{grid_, pictures_, attachments_, security_,
                                                         securityLine_};
    setVisible(!std::ranges::all_of(contents, &QWidget::isHidden));
}

void HeaderPane::FillHeaderGrid() {
    const Settings& settings = environment_.services.settings;
    QFont font;
    if (const std::string name = settings.Get<"Font Header">(); !name.empty())
        font.setFamily(QString::fromStdString(name));
    if (const int size = settings.Get<"Font Header Size">(); size > 0) font.setPointSize(size);
    const bool isShown = frame_.Content() && frame_.Layout().showsHeaders;
    grid_->BeginItemsUpdate();
    grid_->Clear();
    grid_->setFont(font);
    grid_->Columns().LoadColors(settings);
    if (isShown)
        for (TXHeaderField& row :
             HeaderRowsOf(*frame_.Content(), environment_.services, frame_.Layout().headerNames))
            grid_->AddField(std::move(row));
    grid_->EndItemsUpdate();
    grid_->setVisible(isShown);
}

// The date is beside the header fields, unless the user has chosen it as one of them.
void HeaderPane::ShowDate() {
    const std::vector<std::string_view> fields = Split(frame_.Layout().headerNames, ':');
    const bool isField = std::ranges::any_of(fields, [](std::string_view name) {
        return EqualNoCase(name, "Date") || EqualNoCase(name, "Received");
    });
    const auto date = frame_.Content() && frame_.Layout().showsHeaders && !isField
                          ? frame_.Content()->Headers().Date()
                          : std::nullopt;
    date_->setText(date ? QString::fromStdString(DateText(date->time, environment_.services.settings))
                        : QString());
    date_->setFont(grid_->font());
    ColorDate();
    FitControls();
}

// In a narrow pane, or with a large font, the header fields need the whole width. In a pane that is also low,
// a line of its own would push them together, so the button for pictures loses its text instead, and then the
// date gives way.
void HeaderPane::FitControls() {
    const QFontMetrics font = grid_->fontMetrics();
    const int dateWidth = date_->text().isEmpty() ? 0 : date_->sizeHint().width();
    bool fitsDate = dateWidth + kLeastFieldChars * font.averageCharWidth() <= width();
    pictures_->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    const int besideButton = width() - kUsualFieldChars * font.averageCharWidth();
    const bool isNarrow = pictures_->sizeHint().width() + (fitsDate ? dateWidth : 0) > besideButton;
    // The height of the fields depends on where the button is, so it must not decide about that.
    const bool isLow = frame_.height() < kLowPaneLines * font.lineSpacing();
    if (isNarrow && isLow && !pictures_->isHidden()) {
        pictures_->setToolButtonStyle(Qt::ToolButtonIconOnly);
        fitsDate = pictures_->sizeHint().width() + dateWidth <= besideButton;
    }
    date_->setVisible(fitsDate && dateWidth > 0);
    QHBoxLayout* const place = isNarrow && !isLow ? nextLine_ : line_;
    if (place->indexOf(pictures_) >= 0) return;
    (place == line_ ? nextLine_ : line_)->removeWidget(pictures_);
    place->insertWidget(place == line_ ? place->indexOf(attachments_) : 0, pictures_, 0, Qt::AlignVCenter);
}

void HeaderPane::ColorDate() {
    QPalette colors;
    colors.setColor(QPalette::WindowText, grid_->Columns().GetColor(HeaderColor::NameText));
    date_->setPalette(colors);
}

void HeaderPane::FindSenderPicture() {
    const Services& services = environment_.services;
    if (!services.settings.Get<"Show header photo">()) return;
    const HeaderFields fields = frame_.Content()->Headers();
    std::string name;
    for (const char* header : {"X-Rogue", "X-Jox-photo", "Resent-X-Rogue"})
        if (name.empty()) name = fields.Value(header);
    const auto find = [name, smileys = environment_.Smileys(), sender = fields.Author(),
                       books = services.interfaces.Find<addrbook::AddressBooks>(),
                       prefersBook = services.settings.Get<"Prefer AB Photo">()] {
        const TTextToImageDescr* entry = smileys->List().Find(name);
        const QImage named = entry && entry->isSenderPicture
                                 ? DecodeOrNull(smileys->ReadPicture(*entry).value_or(""))
                                 : QImage();
        if (!books || sender.domain.empty() || (!named.isNull() && !prefersBook)) return named;
        const QImage photo = PhotoOf(*books, sender.GetAddress());
        return photo.isNull() ? named : photo;
    };
    RunInBackground(services.executor, this, find, [this, revision = revision_](const Result<QImage>& found) {
        if (!found || found->isNull()) return;
        // The picture follows the height of the header fields, which have to be laid out first.
        QTimer::singleShot(0, this, [this, revision, picture = *found] {
            if (revision == revision_) ShowSenderPicture(picture);
        });
    });
}

void HeaderPane::ShowSenderPicture(const QImage& picture) {
    int height = std::clamp(grid_->sizeHint().height() - 8, kMinPhoto, kMaxPhoto);
    if (environment_.services.settings.Get<"Fit header to photo">())
        height = std::clamp(picture.height(), height, kMaxFittedPhoto);
    const QSize size = picture.size().scaled(3 * height, height, Qt::KeepAspectRatio);
    photo_->setIcon(QPixmap::fromImage(
        picture.scaled(size * devicePixelRatioF(), Qt::KeepAspectRatio, Qt::SmoothTransformation)));
    photo_->setIconSize(size);
    photo_->show();
}

void HeaderPane::BuildSecurityPane() {
    // One of the entries may be running.
    for (QAction* action : securityMenu_->actions()) {
        securityMenu_->removeAction(action);
        if (action->menu()) action->menu()->deleteLater();
        if (action->parent() == securityMenu_) action->deleteLater();
    }
    securityMenu_->setDefaultAction(nullptr);
    const std::vector<Ref<TMailSecurityObject>> objects = frame_.SecurityObjects();
    if (const auto* engines = environment_.services.interfaces.Find<SecurityEngines>();
        engines && engines->addMenuItems)
        for (const Ref<TMailSecurityObject>& object : objects)
            engines->addMenuItems(object, frame_, *securityMenu_);

    const QList<QAction*> items = securityMenu_->actions();
    if (!items.empty()) {
        security_->setIcon(SecurityIconOf(objects));
        const QString caption = items[0]->text().replace(QRegularExpression("&(.)"), "\\1");
        const QString hint = items.size() == 1 ? caption : Lng(NamedText::ViewerSecurity);
        security_->setToolTip(LiteralToolTip(hint));
        security_->setAccessibleDescription(hint);
        const QAction* decrypts = securityMenu_->defaultAction();
        security_->setText(decrypts ? decrypts->text() : Lng(NamedText::ViewerSecurity));
        security_->setToolButtonStyle(decrypts ? Qt::ToolButtonTextBesideIcon : Qt::ToolButtonIconOnly);
    }
    security_->setVisible(!items.empty());
    ShowSecurityLine(frame_.Content() ? SecurityObjectsOf(*frame_.Content()) : objects);
    UpdateVisible();
}

// Only drafts in the Outbox open in the editor. Other programs leave theirs in the server's own folder.
bool HeaderPane::IsDraftElsewhere() const {
    const Ref<TMsgContent>& content = frame_.Content();
    const TMailFolder* folder =
        content && content->folder
            ? environment_.services.store.FindFolderByNumber(content->folder->FolderNumber())
            : nullptr;
    return folder && folder->GetSpecialUse() == SpecialUse::Drafts &&
           folder->GetStandardFolder() != StandardFolder::Outbox;
}

void HeaderPane::ShowSecurityLine(const std::vector<Ref<TMailSecurityObject>>& objects) {
    constexpr qsizetype kMaxLines = 4;
    constexpr double kTint = 0.18;
    QStringList lines;
    for (const Ref<TMailSecurityObject>& object : objects)
        if (const std::string text = object->GetStatusText(); !text.empty())
            lines.append(QString::fromStdString(text));
    lines.removeDuplicates();
    lines = lines.mid(0, kMaxLines);
    if (const Ref<TAttach> part = frame_.ActivePart();
        part && part->IsHtml() && mailer::IntegrityOf(*part) == Integrity::Missing)
        lines.append(Lng(NamedText::ViewerUncheckedHtml));
    if (IsDraftElsewhere()) lines.append(Lng(NamedText::ViewerDraftElsewhere));
    securityLine_->setText(lines.join(u'\n'));
    securityLine_->setVisible(!lines.empty());

    const std::vector<std::string_view> glyphs = SecurityGlyphsOf(objects);
    const auto shows = [&](std::string_view name) { return std::ranges::count(glyphs, name) > 0; };
    const bool isSigned = std::ranges::any_of(objects, &TMailSecurityObject::IsSigned);
    QColor tint = shows("ovrValid")     ? Qt::darkGreen
                  : shows("ovrInvalid") ? Qt::red
                  : isSigned            ? Qt::yellow
                                        : Qt::gray;
    tint.setAlphaF(kTint);
    QPalette colors;
    colors.setColor(QPalette::Window, tint);
    securityLine_->setPalette(colors);
}

void HeaderPane::ClickSecurity() {
    const QList<QAction*> items = securityMenu_->actions();
    if (QAction* only = items.size() == 1 ? items[0] : securityMenu_->defaultAction()) return only->trigger();
    securityMenu_->popup(security_->mapToGlobal(security_->rect().bottomLeft()));
}

void HeaderPane::RefreshPictureButton() {
    const std::size_t count = frame_.BlockedPictures().size();
    pictures_->setText(count == 1 ? Lng(NamedText::ViewerBlockedOne)
                                  : Lng(NamedText::ViewerBlockedMany, CountText(count)));
    pictures_->setToolTip(pictures_->text());
    pictures_->setVisible(count > 0);
    FitControls();
    UpdateVisible();
}

void HeaderPane::FillPictureMenu() {
    pictureMenu_->clear();
    const auto offer = [this](TextId caption, TImgDlRule rule) {
        pictureMenu_->addAction(LiteralCaption(Lng(caption, rule.pattern)), this, [this, rule] {
            std::vector<TImgDlRule>& rules = environment_.pictures.Downloads().Rules().rules;
            if (!std::ranges::count(rules, rule)) rules.push_back(rule);
            environment_.pictures.StoreRules(this, &rule);
        });
    };
    if (const std::string& sender = frame_.Context().sender; !sender.empty())
        offer(NamedText::ViewerAllowSender,
              {TImgDlRule::Source::Email, TImgDlRule::Condition::Equal, sender});
    std::set<std::string> sites;
    for (const std::string& url : frame_.BlockedPictures())
        if (sites.size() < kMaxSites) sites.insert(SiteOf(url));
    for (const std::string& site : sites) offer(NamedText::ViewerAllowSite, {.pattern = site});
    pictureMenu_->addSeparator();
    pictureMenu_->addActions(frame_.Popup("ViewFrame_ImagesPopup"_id).actions());
}

void HeaderPane::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    // The grid, which supplies the colour, gets its new palette after this event.
    if (event->type() == QEvent::PaletteChange) QTimer::singleShot(0, this, &HeaderPane::ColorDate);
}

bool HeaderPane::eventFilter(QObject* watched, QEvent* event) {
    if (watched == &frame_ && event->type() == QEvent::Resize) FitControls();
    return QWidget::eventFilter(watched, event);
}

void HeaderPane::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    FitControls();
}

void HeaderPane::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(rect(), grid_->Columns().GetColor(HeaderColor::ValueBackground));
    painter.fillRect(0, height() - 1, width(), 1, grid_->Columns().GetColor(HeaderColor::Separator));
}

}
