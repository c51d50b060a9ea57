#include "editor/dialogs/Redirector.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QShortcut>
#include <QTabBar>
#include <set>

#include "core/tasks/RunInBackground.h"
#include "editor/dialogs/Questions.h"
#include "editor/dialogs/TextNames.h"
#include "editor/draft/Preparation.h"
#include "message/content/Secrecy.h"
#include "store/config/ConfigDB.h"
#include "store/folders/AccountChoice.h"
#include "ui/base/Clipboard.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/UserTasks.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer::editor {

namespace {

using templates::StoreMode;

constexpr std::string_view kSection = "\\MsgRedirector";
constexpr int kLongestTab = 40;
constexpr int kSenderRole = Qt::UserRole + 1; // the address that the list shows with an account

}

const Command<TMsgRedirector> TMsgRedirector::kCommands[] = {
    {"AddrFavs"_id, &TMsgRedirector::EditField},         {"HdrEditCopy"_id, &TMsgRedirector::EditField},
    {"HdrEditCut"_id, &TMsgRedirector::EditField},       {"HdrEditPaste"_id, &TMsgRedirector::EditField},
    {"HdrEditSelectAll"_id, &TMsgRedirector::EditField}, {"HdrEditUndo"_id, &TMsgRedirector::EditField},
};

TMsgRedirector::TMsgRedirector(Services& services, const templates::TemplateHelp& help, TUser& account,
                               const std::vector<MessageId>& messages, ContentHelp loading)
    : services_(services),
      help_(help),
      loading_(std::move(loading)),
      header_(new TXTHeaderEditorItems),
      accounts_(new QComboBox),
      tabs_(new QTabBar),
      progressText_(MakeLiteralLabel({})),
      progress_(new QProgressBar),
      completion_(services, *header_, account),
      selection_(services.store),
      commands_(services.controller.Manager().CreateInstance("MRedirect"_id)),
      runner_(*this, *commands_, kCommands) {
    setObjectName(QStringLiteral("MsgRedirector"));
    setAttribute(Qt::WA_DeleteOnClose);
    setAttribute(Qt::WA_QuitOnClose, false);
    header_->setObjectName(QStringLiteral("xtHeader"));
    accounts_->setObjectName(QStringLiteral("cbUser"));
    KeepWheelFromControls(*accounts_);
    tabs_->setObjectName(QStringLiteral("mTabs"));
    progressText_->setObjectName(QStringLiteral("lbProgress"));
    progress_->setObjectName(QStringLiteral("pbProgress"));
    progressText_->setWordWrap(true);
    tabs_->setExpanding(false);
    tabs_->setAutoHide(true);
    header_->Columns().LoadColors(services.settings);
    for (const char* name : {"To", "CC", "BCC"}) {
        const TRFCHeader* field = services.config.FindHeaderItem(name);
        header_->AddField({.name = QLatin1String(name),
                           .caption = QString::fromStdString(field ? field->GetCaption() : name),
                           .isAddrList = true});
    }

    auto* layout = new QVBoxLayout(this);
    auto* form = new QFormLayout;
    form->addRow(Lng(NamedText::EdRedirectAccount), accounts_);
    layout->addLayout(form);
    layout->addWidget(header_);
    layout->addWidget(tabs_);
    services.controller.ApplyLayoutCollection("MRedirect"_id, this, {commands_.get()});
    if (auto* viewers = services.interfaces.Find<MessageViewers>()) {
        listCommands_ = services.controller.Manager().CreateInstance("MsgCtl"_id);
        viewerCommands_ = services.controller.Manager().CreateInstance("ViewFrame"_id);
        viewer_ = viewers->CreateView(ViewerPlace::Dialog, selection_, *listCommands_, *viewerCommands_);
        viewer_->ShowOnly();
        layout->addWidget(&viewer_->Widget(), 1);
    } else {
        layout->addStretch();
    }
    layout->addWidget(progressText_);
    layout->addWidget(progress_);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Cancel);
    // No button is the default one: Enter in the list of accounts must neither send nor close the window.
    buttons->button(QDialogButtonBox::Cancel)->setAutoDefault(false);
    layout->addWidget(buttons);
    const auto addButton = [&](const char* name, TextId caption, StoreMode mode) {
        QPushButton* button =
            starters_.emplace_back(buttons->addButton(Lng(caption), QDialogButtonBox::ActionRole));
        button->setObjectName(QLatin1String(name));
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, [this, mode] { Start(mode); });
    };
    addButton("bSend", NamedText::EdRedirectSend, StoreMode::SendNow);
    addButton("bQueue", NamedText::EdRedirectQueue, StoreMode::Queue);
    addButton("bDraft", NamedText::EdRedirectDraft, StoreMode::Park);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    new QShortcut(Qt::CTRL | Qt::Key_Return, this,
                  [this] { header_->IsEdited() ? header_->EndEdit() : starters_.front()->click(); });

    AddRedirectMessages(messages);
    FillAccounts(account);
    connect(tabs_, &QTabBar::currentChanged, this, &TMsgRedirector::ShowMessage);
    connect(accounts_, &QComboBox::currentIndexChanged, this, [this] {
        if (const Ref<TUser> chosen = Account()) completion_.SetUser(*chosen);
    });
    ShowMessage();
    SetWorking(false);
    resize(720, viewer_ ? 540 : 0);
    LoadFormSizes(*this, kSection);
    header_->FocusField(QStringLiteral("To"));
}

TMsgRedirector::~TMsgRedirector() = default;

void TMsgRedirector::done(int result) {
    SaveFormSizes(*this, kSection);
    QDialog::done(result);
}

void TMsgRedirector::keyPressEvent(QKeyEvent* event) {
    if (event->key() == Qt::Key_Escape && header_->IsEdited()) return header_->EndEdit(true);
    QDialog::keyPressEvent(event);
}

Ref<TMailMessage> TMsgRedirector::Read(MessageId message) const {
    const Ref<FolderHandle> folder = services_.store.FindHandle(message.folder);
    return folder ? folder->OpenBase()->GetMessage(message.number).ValueOr({}) : Ref<TMailMessage>();
}

void TMsgRedirector::AddRedirectMessages(const std::vector<MessageId>& messages) {
    std::set<MessageId> known;
    for (const MessageId id : messages) {
        const Ref<TMailMessage> message = Read(id);
        if (!message || !known.insert(id).second) continue;
        messages_.push_back(id);
        const QString subject = QString::fromStdString(message->Subject());
        tabs_->addTab(
            LiteralCaption(QStringLiteral("%1 - ").arg(messages_.size()) + subject.left(kLongestTab)));
        setWindowTitle(messages_.size() == 1 ? Lng(NamedText::EdRedirectOne, message->SenderName(), subject)
                                             : Lng(NamedText::EdRedirectSeveral, messages_.size()));
    }
    progress_->setRange(0, static_cast<int>(messages_.size()));
    progress_->setValue(0);
}

// The address of a common folder applies only to the account that the messages were sent to.
void TMsgRedirector::FillAccounts(const TUser& chosen) {
    MailStore& store = services_.store;
    const TMailFolder* first =
        messages_.empty() ? nullptr : store.FindFolderByNumber(messages_.front().folder);
    for (const Ref<TUser>& account : store.Accounts().All()) {
        if (!account->IsAccessible()) continue;
        const bool isChosen = account.get() == &chosen;
        const bool isOfFolder = first && (&first->Account() == account.get() || isChosen);
        Draft draft;
        SetIdentity(draft, *account, FindSenderFolder(store, *account, isOfFolder ? first->Number() : 0));
        const std::string sender = draft.Get("From");
        accounts_->addItem(QString::fromStdString(account->GetName() + " (" + sender + ")"),
                           account->Number());
        accounts_->setItemData(accounts_->count() - 1, QString::fromStdString(sender), kSenderRole);
        if (isChosen) accounts_->setCurrentIndex(accounts_->count() - 1);
    }
}

Ref<TUser> TMsgRedirector::Account() const {
    return services_.store.Accounts().FindByNumber(accounts_->currentData().toUInt());
}

void TMsgRedirector::ShowMessage() {
    const auto position = static_cast<std::size_t>(tabs_->currentIndex());
    if (position >= messages_.size()) return;
    const MessageId id = messages_[position];
    selection_.SelectFolder(services_.store.FindFolderByNumber(id.folder));
    selection_.SetMessages(id, 1, [id] { return std::vector{id}; });
}

void TMsgRedirector::SetWorking(bool isWorking) {
    for (QPushButton* button : starters_) button->setEnabled(!isWorking);
    header_->setEnabled(!isWorking);
    accounts_->setEnabled(!isWorking);
    progressText_->setVisible(isWorking);
    progress_->setVisible(isWorking && progress_->maximum() > 1);
}

void TMsgRedirector::Start(StoreMode mode) {
    header_->EndEdit();
    if (std::ranges::all_of(header_->Fields(),
                            [](const TXHeaderField& field) { return field.text.trimmed().isEmpty(); })) {
        ShowError(this, Error(GetLng(NamedText::EdRedirectNeedsAddress)));
        header_->FocusField(QStringLiteral("To"));
        return;
    }
    std::vector<std::string> incomplete;
    for (const TXHeaderField& field : header_->Fields())
        std::ranges::move(FindIncompleteAddresses(field.text.toStdString()), std::back_inserter(incomplete));
    if (!ConfirmIncompleteAddresses(this, incomplete)) return;
    completion_.RememberHeaderHistory();
    SetWorking(true);

    std::vector<OriginalRef> originals;
    for (const MessageId id : messages_)
        originals.push_back({services_.store.FindHandle(id.folder), id.number});
    // One run for all messages, so that the exit waits for the last one.
    const auto run = RunInBackground(
        services_.executor,
        [self = QPointer(this), mode, originals, loader = TMsgContentLoader({}, loading_),
         &queue = services_.mainQueue, &help = help_](std::stop_token stop) -> Status {
            const Error cancelled(ErrorKind::Cancelled, {});
            std::size_t encrypted = 0;
            for (const OriginalRef& each : originals) {
                if (!each.folder || stop.stop_requested()) continue;
                const auto content = loader.LoadFromFolder(*each.folder, each.number);
                encrypted += content && FindUndecrypted(**content);
            }
            const auto confirm = [self, encrypted] {
                return self && !self->isHidden() && self->ConfirmEncrypted(encrypted);
            };
            if (!queue.Call(confirm, stop).value_or(false)) return cancelled;
            for (;;) {
                const std::optional<Result<Step>> next = queue.Call(
                    [self, mode, cancelled] { return self ? self->PrepareNext(mode) : cancelled; }, stop);
                if (!next) return cancelled;
                if (!*next) return next->error();
                const auto& [maker, original] = **next;
                if (!maker) return {};
                if (Status passed = PassOn(help, *maker, original, stop); !passed) return passed;
                queue.Post([self] {
                    if (self) self->RemoveFirst();
                });
            }
        },
        [self = QPointer(this), &interfaces = services_.interfaces](const Status& passed) {
            if (auto* tasks = interfaces.Find<UserTasks>()) tasks->RunEnded();
            const bool isOpen = self && !self->isHidden();
            if (isOpen) passed ? self->accept() : self->SetWorking(false);
            if (!passed) ShowError(isOpen ? self.data() : ActiveOwner(), passed.error());
        });
    if (auto* tasks = services_.interfaces.Find<UserTasks>())
        tasks->Add(GetLng(NamedText::EdRedirecting), run);
}

bool TMsgRedirector::ConfirmEncrypted(std::size_t count) {
    return count == 0 ||
           AskToConfirm(this, FormatText(NamedText::EdRedirectEncrypted, count), Buttons::YesNo, Answer::No);
}

Result<TMsgRedirector::Step> TMsgRedirector::PrepareNext(StoreMode mode) {
    if (isHidden()) return Error(ErrorKind::Cancelled, {});
    if (messages_.empty()) return Step();
    const OriginalRef original{services_.store.FindHandle(messages_.front().folder),
                               messages_.front().number};
    const Ref<TMailMessage> message = Read(messages_.front());
    if (!message || !Account()) return Error(GetLng(NamedText::EdRedirectGone));
    progressText_->setText(Lng(NamedText::EdRedirectProgress, message->SenderName(), message->Subject()));

    const auto maker = std::make_shared<templates::TAutoRedirectMaker>(help_, SourceOf(help_, original));
    const auto field = [&](const char* name) {
        return header_->GetHeaderFieldText(QLatin1String(name)).trimmed().toStdString();
    };
    maker->account = Account();
    maker->from = accounts_->currentData(kSenderRole).toString().toStdString();
    maker->to = field("To");
    maker->cc = field("CC");
    maker->bcc = field("BCC");
    maker->recipientsEnteredByUser = true;
    maker->storeMode = mode;
    // An exit that the user has cancelled may have interrupted the last one.
    if (lastMaker_) maker->keptFile = lastMaker_->keptFile;
    lastMaker_ = maker;
    return Step{maker, original};
}

void TMsgRedirector::RemoveFirst() {
    messages_.erase(messages_.begin());
    tabs_->removeTab(0);
    progress_->setValue(progress_->value() + 1);
}

void TMsgRedirector::EditField(TProperty& command) {
    TXTRichTextEditor* field = header_->Editor();
    if (!field) return;
    switch (command.Id()) {
        case "HdrEditCopy"_id:
            return field->copy();
        case "HdrEditCut"_id:
            return field->cut();
        case "HdrEditPaste"_id:
            if (ReadClipboard()) field->paste();
            return;
        case "HdrEditSelectAll"_id:
            return field->selectAll();
        case "HdrEditUndo"_id:
            return field->undo();
        default:
            return completion_.AppendFavourite(command.GetInt());
    }
}

}
