#include "editor/quickreply/QuickReplyFrame.h"

#include <QApplication>
#include <QBoxLayout>
#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QStyleOptionComboBox>
#include <QStylePainter>
#include <QTextBlock>
#include <QTextEdit>
#include <algorithm>
#include <utility>
#include <vector>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "core/Texts.h"
#include "editctl/spelling/ui/SpellCommands.h"
#include "editor/completion/Completion.h"
#include "editor/controls/EditDriver.h"
#include "editor/draft/Preparation.h"
#include "editor/quickreply/TextNames.h"
#include "html/parser/Entities.h"
#include "message/rfc822/AddressList.h"
#include "store/folders/AccountChoice.h"
#include "templates/HeaderValues.h"
#include "templates/makers/TemplateMakers.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/base/ReadableText.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/TypingGuard.h"
#include "ui/dialogs/Confirm.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Services.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::editor {

namespace {

constexpr std::chrono::milliseconds kLeaveDelay{100};
constexpr QRgb kQuoteColor = 0x800000;

// The driver trusts its HTML, so every character of the message is escaped.
std::string HtmlOfLines(const QString& text, const std::string& before = {}, const std::string& after = {}) {
    std::string html;
    for (const QString& line : QString(text).remove(u'\r').split(u'\n'))
        html += (html.empty() ? "" : "<br>") + before + html::HtmlEscape(line.toStdString(), true) + after;
    return html;
}

std::string QuotationOf(const QString& text, const QPalette& palette) {
    if (text.isEmpty()) return {};
    const std::string color = ReadableTextColor(kQuoteColor, palette).name().toStdString();
    return HtmlOfLines(text, "<font color=" + color + "><i>&gt; ", "</i></font>") + "<br><br>";
}

// Returns whether no mailing list is among the addresses of Reply-To. A list may be recognised only by being
// a recipient of the message, or its sender.
bool IsPrivateReplyTo(const TMsgContent& message, const std::string& replyTo) {
    // Lists also write their address into Sender, and so do newsletters, but these have no List-Owner.
    const bool isList = message.Headers().Has("List-Owner") || message.Headers().Has("List-Subscribe");
    const TRFCAddressList known(message.GetAddressText(AddressField::From) + ", " +
                                message.GetAddressText(AddressField::To) + ", " +
                                message.GetAddressText(AddressField::Cc) +
                                (isList ? ", " + message.GetAddressText(AddressField::Sender) : ""));
    const std::string listId = message.GetHeaderText("List-Id");
    return std::ranges::none_of(TRFCAddressList(replyTo), [&](const TRFCAddressItem& item) {
        std::string id = item.GetAddress(); // The id of dev@lists.org is "dev.lists.org".
        std::ranges::replace(id, '@', '.');
        return templates::IsListAddress(message, item.GetAddress()) ||
               FindNoCase(listId, "<" + id + ">") != std::string::npos ||
               std::ranges::any_of(known, [&](const TRFCAddressItem& other) {
                   return IsSameAddress(item.GetAddress(), other.GetAddress());
               });
    });
}

// Shortens the name before the address that gets the reply, and the address itself only if it is too long.
QString ElideName(const QString& recipient, const QFontMetrics& metrics, int width) {
    if (metrics.horizontalAdvance(recipient) <= width) return recipient;
    // Otherwise, the first person's name would appear before the last one's address.
    if (SplitAddressList(recipient.toStdString()).size() > 1)
        return metrics.elidedText(recipient, Qt::ElideRight, width);
    const qsizetype start = std::max(recipient.lastIndexOf(u'<'), qsizetype{0});
    const QString address = recipient.mid(start);
    const int room = width - metrics.horizontalAdvance(address);
    return (room > 0 ? metrics.elidedText(recipient.left(start), Qt::ElideRight, room) : QString()) +
           metrics.elidedText(address, Qt::ElideMiddle, width);
}

// Keeps the address in view, however long the name is.
class RecipientBox final : public QComboBox {
    void paintEvent(QPaintEvent*) override {
        QStyleOptionComboBox option;
        initStyleOption(&option);
        const QRect field =
            style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
        option.currentText = ElideName(option.currentText, fontMetrics(), field.width() - 4);
        QStylePainter painter(this);
        painter.drawComplexControl(QStyle::CC_ComboBox, option);
        painter.drawControl(QStyle::CE_ComboBoxLabel, option);
    }
};

}

TFrQreply::TFrQreply(Services& services, std::function<Original()> getOriginal, QWidget* parent)
    : QWidget(parent),
      services_(services),
      getOriginal_(std::move(getOriginal)),
      editCommands_(services.controller.Manager().CreateInstance("MEdit"_id)),
      frameCommands_(services.controller.Manager().CreateInstance("QuickReply"_id)),
      driver_(CreateEditDriver("html")),
      spelling_(std::make_unique<editctl::SpellCommands>(services, *editCommands_, *this)),
      sender_(MakeLiteralLabel({})),
      recipients_(new RecipientBox),
      header_(new TXTHeaderEditorItems),
      send_(new QPushButton(Lng(NamedText::QrpSend))),
      completion_(std::make_unique<TWAGHandlerBase>(services, *header_, services.store.Root())) {
    setObjectName("FrQreply");
    // The text field must stand out from the pane, also in a dark theme.
    setAutoFillBackground(true);
    setBackgroundRole(QPalette::Window);
    recipients_->setObjectName("cb_qReplyTo");
    KeepWheelFromControls(*recipients_);
    recipients_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    header_->setObjectName("xtHeader");
    header_->AddField({.name = "To", .caption = Lng(NamedText::QrpSendTo), .isAddrList = true});
    send_->setObjectName("bSend");
    send_->setDefault(true);
    sender_->setObjectName("lb_From");
    sender_->setForegroundRole(QPalette::PlaceholderText);
    sender_->hide();
    auto* label = new QLabel(Lng(NamedText::QrpSendTo));
    label->setObjectName("lb_To");
    label->setBuddy(recipients_);
    auto* row = new QHBoxLayout;
    row->addWidget(label);
    row->addWidget(recipients_, 1);
    row->addWidget(header_, 1);
    row->addWidget(send_);
    if (auto* field = qobject_cast<QAbstractScrollArea*>(&driver_->GetControl())) {
        field->setFrameShape(QFrame::StyledPanel);
        field->viewport()->installEventFilter(this);
    }
    auto* column = new QVBoxLayout(this);
    column->addWidget(&driver_->GetControl(), 1);
    column->addWidget(sender_);
    column->addLayout(row);
    header_->hide();

    driver_->TakeOnlyText();
    spelling_->SetTarget(driver_->Spelling());
    services.controller.ApplyLayoutCollection("QuickReply"_id, this,
                                              {editCommands_.get(), frameCommands_.get()});
    editCommands_->AddClient(this);
    frameCommands_->AddClient(this);
    connect(driver_.get(), &TEditDriver::BeforePopup, this, [this] {
        driver_->SetPopupMenu(services_.controller.PopupMenu(
            this, spelling_->PreparePopup() ? "TplEditSpellPopup"_id : "QuickReplyPopup"_id));
    });
    connect(send_, &QPushButton::clicked, this, [this] { Reply(true); });
    connect(driver_.get(), &TEditDriver::Changed, this, &TFrQreply::UpdateSend);
    driver_->GetControl().installEventFilter(this);
    connect(qApp, &QApplication::focusChanged, this, &TFrQreply::FocusChanged);
    leaveTimer_.setSingleShot(true);
    connect(&leaveTimer_, &QTimer::timeout, this, [this] {
        if (!HasUnsent()) SetActive(false);
    });
    SetActive(false);
}

TFrQreply::~TFrQreply() {
    qApp->disconnect(this);
    editCommands_->RemoveClient(this);
    frameCommands_->RemoveClient(this);
}

// Keeps a quotation readable after a change of the theme.
void TFrQreply::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    auto* editor = qobject_cast<QTextEdit*>(&driver_->GetControl());
    if (event->type() != QEvent::PaletteChange || !isActive_ || !editor) return;
    QTextCharFormat format;
    format.setForeground(ReadableTextColor(kQuoteColor, palette()));
    const bool wasModified = driver_->IsModified();
    for (QTextBlock block = editor->document()->begin(); block.isValid(); block = block.next()) {
        std::vector<std::pair<int, int>> quoted;
        for (auto part = block.begin(); !part.atEnd(); ++part)
            if (part.fragment().charFormat().foreground().style() != Qt::NoBrush)
                quoted.emplace_back(part.fragment().position(), part.fragment().length());
        for (const auto& [position, length] : quoted) {
            QTextCursor cursor(editor->document());
            cursor.setPosition(position);
            cursor.setPosition(position + length, QTextCursor::KeepAnchor);
            cursor.mergeCharFormat(format);
        }
    }
    if (!wasModified) driver_->SetUnmodified();
}

bool TFrQreply::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::KeyPress && TakeKey(*event)) return true;
    const bool isClick = event->type() == QEvent::MouseButtonPress;
    const bool isTyping =
        event->type() == QEvent::InputMethod ||
        (event->type() == QEvent::KeyPress && !static_cast<QKeyEvent*>(event)->text().isEmpty());
    if (!isActive_ && isTyping && ignoresTyping_) {
        if (event->type() == QEvent::KeyPress) QApplication::beep();
        return true;
    }
    // The field may have kept the focus while the list went on to another message.
    if (!isActive_ && (isClick || isTyping)) {
        SetActive(true);
        isActivatedByClick_ = isClick;
    }
    // The click that activates the frame was meant for the hint. It must not move the caret into the
    // quotation, where the reply would be taken for a part of it.
    return isClick && std::exchange(isActivatedByClick_, false);
}

bool TFrQreply::event(QEvent* event) {
    return (event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress) && TakeKey(*event)
               ? true
               : QWidget::event(event);
}

// Elsewhere in this window, the key that sends in the message editor opens an attachment, and the button's
// letter may open a menu.
bool TFrQreply::TakeKey(QEvent& event) {
    const auto& key = static_cast<const QKeyEvent&>(event);
    const bool isEnter = key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
    const bool sends = isEnter && (key.modifiers() & ~Qt::KeypadModifier) == Qt::ControlModifier;
    const QKeySequence letter = send_->shortcut(); // Empty if the translated caption has none.
    const bool isLetter = send_->isEnabled() && !letter.isEmpty() && letter == key.keyCombination();
    if (!sends && !isLetter) return false;
    event.accept();
    if (event.type() != QEvent::KeyPress) return true;
    TypingGuard::CommitComposition(); // These keys are no shortcuts, before which it happens by itself.
    if (send_->isEnabled()) Reply(true);
    return true;
}

// Nothing has the focus while another program is in front.
void TFrQreply::FocusChanged(QWidget* earlier, QWidget* focused) {
    const bool isInside = focused && isAncestorOf(focused);
    if (isInside) leaveTimer_.stop();
    // A window that is in front again returns the focus to the field, without the user having chosen it.
    const bool isChosen = earlier && earlier->window() == window();
    if (isInside && !isActive_ && (isChosen || !ignoresTyping_)) {
        SetActive(true);
        isActivatedByClick_ = QGuiApplication::mouseButtons() != Qt::NoButton;
        QMetaObject::invokeMethod(this, [this] { isActivatedByClick_ = false; }, Qt::QueuedConnection);
    }
    if (focused && !isInside && isActive_ && !focused->window()->isModal()) leaveTimer_.start(kLeaveDelay);
}

void TFrQreply::SetActive(bool active) {
    isActive_ = active;
    ignoresTyping_ = false;
    leaveTimer_.stop();
    original_ = active && getOriginal_ ? getOriginal_() : Original();
    // The hint is not checked.
    editCommands_->SetEnabled({"SpellAll"_id, "SpellFromCursor"_id}, active);
    driver_->Spelling().SetAutoSpell(active && editCommands_->GetBool("AutoSpell"_id));
    if (active)
        LoadPage(QuotationOf(original_.quotedText, palette()));
    else
        LoadPage("<font color=#808080><small><i>" + html::EscapeMarkup(GetLng(NamedText::QrpHint)));
    quotation_ = driver_->GetText().trimmed();
    UpdateSend();
    header_->setEnabled(active);
    header_->SetHeaderFieldText("To", {});
    ListRecipients();
    ShowSender();
    // The message was taken away while the reply was being written.
    if (!active && getOriginal_ && !getOriginal_().id) hide();
}

void TFrQreply::LoadPage(const std::string& html) {
    driver_->SetContent({{{"<body style=\"white-space: pre-wrap;\">" + html + "</body>", "text/html"}}, {}});
    // Only the text is sent, so unlike other HTML it is written in the theme's colours.
    driver_->GetControl().setPalette({});
    driver_->SetUnmodified();
    driver_->SetCaretOffset(isActive_ ? driver_->GetText().size() : 0);
}

bool TFrQreply::HasUnsent() const {
    const QString text = driver_->GetText().trimmed();
    return isActive_ && !text.isEmpty() && text != quotation_;
}

void TFrQreply::UpdateSend() { send_->setEnabled(HasUnsent()); }

TFrQreply::Unsent TFrQreply::TakeUnsent() {
    Unsent unsent{original_.id, driver_->GetText(), ChosenRecipient(), original_.content};
    SetActive(false);
    ignoresTyping_ = true;
    return unsent;
}

void TFrQreply::Resume(const Unsent& unsent) {
    SetActive(true);
    LoadPage(HtmlOfLines(unsent.text));
    UpdateSend();
    recipients_->setCurrentText(unsent.recipient); // If it isn't listed, the preset one stays.
}

QString TFrQreply::ChosenRecipient() const {
    return recipients_->currentData().toBool() ? QString() : recipients_->currentText();
}

void TFrQreply::ListRecipients() {
    recipients_->clear();
    if (!original_.content) return;
    const TMsgContent& content = *original_.content;
    const Ref<TUser> account = templates::FindAccountOf(services_.store.Accounts(), content).account;
    const Draft empty = PrepareMessage(account ? *account : services_.store.Root(), nullptr);
    Draft usual = empty, all = empty;
    PrepareReply(usual, content, ReplyTo::Usual);
    PrepareReply(all, content, ReplyTo::All);
    const std::string others = all.Get("CC");
    const std::string from = templates::CleanAddressList(content.GetAddressText(AddressField::From));
    const std::string replyTo = templates::CleanAddressList(content.GetAddressText(AddressField::ReplyTo));
    // A reply to one's own message goes to its recipients.
    const bool isOwn = content.isOurs ? !content.Headers().Has("Resent-From")
                                      : !from.empty() && IsSameAddress(ExtractAddress(from),
                                                                       ExtractAddress(empty.Get("From")));
    // The data marks the blind recipients. A reply goes to them as the original did, not to this text.
    if (const std::string blind = usual.Get("BCC"); isOwn && !blind.empty())
        recipients_->addItem(QString::fromStdString(blind), true);
    for (const std::string& line : {isOwn ? usual.Get("To") : "", from, replyTo,
                                    others.empty() ? others : all.Get("To") + ", " + others})
        if (const QString text = QString::fromStdString(line);
            !text.isEmpty() && recipients_->findText(text) < 0)
            recipients_->addItem(text);
    if (isOwn) return;
    // The sender may be an address that receives no mail, such as noreply@.
    if (!replyTo.empty() && IsPrivateReplyTo(content, replyTo))
        recipients_->setCurrentText(QString::fromStdString(replyTo));
}

// With one account there is nothing to tell apart.
void TFrQreply::ShowSender() {
    MailStore& store = services_.store;
    sender_->setVisible(original_.content && store.Accounts().All().size() > 1);
    if (sender_->isHidden()) return;
    const GuessedAccount found = templates::FindAccountOf(store.Accounts(), *original_.content);
    Draft draft;
    if (found.isClear)
        SetIdentity(draft, *found.account, FindSenderFolder(store, *found.account, original_.id.folder));
    sender_->setText(found.isClear ? Lng(NamedText::QrpSender, found.account->GetName(), draft.Get("From"))
                                   : Lng(NamedText::QrpSenderAsked));
}

void TFrQreply::Reply(bool sends) {
    header_->EndEdit();
    const bool hasHeader = header_->isVisibleTo(this);
    const QString recipient = hasHeader ? header_->GetHeaderFieldText("To").trimmed() : ChosenRecipient();
    const bool isToBlind = !hasHeader && recipients_->currentData().toBool();
    if (sends && recipient.isEmpty() && !isToBlind)
        return ShowMessage(this, Lng(Text::YouCannotLeaveTOField), PromptIcon::Warning);
    if (sends && !isToBlind && recipients_->findText(recipient) < 0 &&
        !AskToConfirm(this, FormatText(NamedText::QrpOtherAddress, recipient.toStdString()), Buttons::YesNo,
                      Answer::No))
        return;
    auto* replies = services_.interfaces.Find<QuickReplies>();
    if (!replies || !original_.id) return;
    if (!replies->QuickReplyTo(original_.id, driver_->GetText().toStdString(), recipient.toStdString(), sends,
                               original_.content.get()))
        return;
    if (QWidget* focused = focusWidget()) focused->clearFocus();
    // The user goes on to the next message.
    if (auto* list = window()->findChild<QWidget*>("XMLV"); list && list->isVisible()) list->setFocus();
    SetActive(false);
}

void TFrQreply::PropertyChanged(TProperty& command, NameId) {
    try {
        auto* preferences = services_.interfaces.Find<Preferences>();
        if (command.Id() == "QreplyEdit"_id)
            Reply(false);
        else if (command.Id() != "SetupQreply"_id)
            driver_->ExecuteCommand(command);
        else if (preferences)
            preferences->ExecuteGlobalPrefs(PreferencePage::Other, this);
    } catch (const std::exception& exception) {
        ReportCommandFailure(services_.controller.Manager().Names().NameOf(command.Id()), exception);
    }
}

}
