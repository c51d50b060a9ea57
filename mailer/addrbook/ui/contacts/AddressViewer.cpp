#include "addrbook/ui/contacts/AddressViewer.h"

#include <QComboBox>
#include <QLineEdit>

#include "addrbook/ui/contacts/ContactPage.h"
#include "addrbook/ui/contacts/EntryEditor.h"
#include "addrbook/ui/contacts/TextNames.h"
#include "store/config/Settings.h"
#include "ui/base/Colors.h"
#include "ui/base/Desktop.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/shell/Services.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/FontDialog.h"

namespace mailer::addrbook {

namespace {

constexpr NameId kViewerCollection = "AddressViewer"_id;
constexpr int kSmallestFontSize = 5;

}

const Command<TAddressViewer> TAddressViewer::kCommands[] = {
    {"AlwaysOnTop"_id, &TAddressViewer::SetOnTop}, {"ChangeFont"_id, &TAddressViewer::ChangeFont},
    {"Close"_id, &TAddressViewer::Close},          {"Edit"_id, &TAddressViewer::Edit},
    {"Print"_id, &TAddressViewer::Print},          {"Search"_id, &TAddressViewer::Search},
};

TAddressViewer::TAddressViewer(BookContext& context, QWidget* owner)
    : QMainWindow(owner, Qt::Tool),
      context_(context),
      commands_(context.services.controller.Manager().CreateInstance(kViewerCollection)),
      runner_(new CommandRunner<TAddressViewer>(*this, *commands_, kCommands)),
      addresses_(Named<QComboBox>("cbAddr", this)),
      page_(new ContactPage) {
    using namespace std::chrono_literals;
    setObjectName("AddressViewer");
    setWindowTitle(Lng(NamedText::AbViewerCaption));
    setAttribute(Qt::WA_ShowWithoutActivating);
    setMinimumSize(300, 120);
    setCentralWidget(page_);
    addresses_->setAccessibleName(Lng(Text::Addresses));
    addresses_->setEditable(true);
    addresses_->setInsertPolicy(QComboBox::NoInsert);
    addresses_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    addresses_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    addresses_->setMinimumContentsLength(16);
    typingTimer_.setSingleShot(true);
    typingTimer_.callOnTimeout([this] { ShowAddress(); });
    connect(addresses_, &QComboBox::editTextChanged, &typingTimer_, [this] { typingTimer_.start(500ms); });
    connect(addresses_, &QComboBox::activated, &typingTimer_, [this] { ShowAddress(); });
    connect(addresses_->lineEdit(), &QLineEdit::returnPressed, &typingTimer_, [this] { ShowAddress(); });
    watcher_ = context.changed.Watch([this] { ShowAddress(); });
    context.services.controller.ApplyLayoutCollection(kViewerCollection, this, {commands_.get()});

    const Settings& settings = context.services.settings;
    const QRect place(settings.Get<"Address viewer/Window Left">(),
                      settings.Get<"Address viewer/Window Top">(), 0, 0);
    const QSize size(settings.Get<"Address viewer/Window Width">(),
                     settings.Get<"Address viewer/Window Height">());
    resize(440, 320);
    if (size.isValid()) PlaceFormOnScreen(*this, QRect(place.topLeft(), size));
    ApplySettings();
}

TAddressViewer::~TAddressViewer() {
    Settings& settings = context_.services.settings;
    const QRect place = PlaceOfForm(*this);
    settings.Set<"Address viewer/Window Left">(place.left());
    settings.Set<"Address viewer/Window Top">(place.top());
    settings.Set<"Address viewer/Window Width">(place.width());
    settings.Set<"Address viewer/Window Height">(place.height());
    context_.services.controller.ReleaseLayoutCollection(kViewerCollection, this);
}

void TAddressViewer::closeEvent(QCloseEvent*) {
    if (onClosed) onClosed();
}

void TAddressViewer::ApplySettings() {
    const Settings& settings = context_.services.settings;
    const bool isOnTop = settings.Get<"Address viewer/On Top">(), wasVisible = isVisible();
    commands_->SetBool("AlwaysOnTop"_id, isOnTop, runner_.get());
    commands_->SetVisible({"AlwaysOnTop"_id}, WindowsMayChoosePlace());
    setWindowFlag(Qt::WindowStaysOnTopHint, isOnTop);
    if (wasVisible) show();
    const int size = settings.Get<"Address viewer/Font size">();
    const FontChoice font{ToQt(settings.Get<"Address viewer/Font">()), size >= kSmallestFontSize ? size : 0,
                          static_cast<std::uint8_t>(settings.Get<"Address viewer/Font style">())};
    page_->viewStyle.font = font.AppliedTo(page_->viewStyle.font);
    // Black follows the theme, so that the page stays readable in a dark one.
    const QColor color = ColorOfStored(settings.Get<"Address viewer/Font color">());
    page_->textColor = font.size > 0 && color != Qt::black ? color : QColor();
    ShowAddress();
}

void TAddressViewer::ShowAddresses(const std::vector<std::string>& addresses) {
    addresses_->clear();
    for (const std::string& address : addresses) addresses_->addItem(ToQt(address));
    addresses_->lineEdit()->setCursorPosition(0);
    ShowAddress();
}

void TAddressViewer::ShowAddress() {
    typingTimer_.stop();
    const std::string text = addresses_->currentText().trimmed().toStdString();
    Contact contact = context_.books.FindItemByAddress(text);
    if (!contact && !text.empty()) {
        const NameAndAddress parts = ExtractAddrInfo(text);
        TAddressItem unknown;
        unknown.SetField(Field::FirstName, parts.name);
        unknown.AddAddress(parts.address);
        contact.item = std::make_shared<StoredContact>(std::move(unknown));
    }
    commands_->SetEnabled({"Edit"_id, "Print"_id}, bool(contact));
    page_->ShowContact(std::move(contact));
}

void TAddressViewer::Print(TProperty&) { page_->PrintPage(); }

void TAddressViewer::Edit(TProperty&) {
    EditOrAddContact(context_, this, addresses_->currentText().toStdString(), context_.books.DefaultBook());
}

void TAddressViewer::SetOnTop(TProperty& isOn) {
    context_.services.settings.Set<"Address viewer/On Top">(isOn.GetBool());
    ApplySettings();
}

void TAddressViewer::ChangeFont(TProperty&) {
    QFont font = page_->viewStyle.font;
    QColor color = page_->textColor;
    if (!ChooseFont(this, font, &color)) return;
    const FontChoice chosen = FontChoice::Of(font);
    Settings& settings = context_.services.settings;
    settings.Set<"Address viewer/Font">(chosen.name.toStdString());
    settings.Set<"Address viewer/Font size">(chosen.size);
    settings.Set<"Address viewer/Font style">(chosen.style);
    settings.Set<"Address viewer/Font color">(StoredColorOf(color));
    ApplySettings();
}

}
