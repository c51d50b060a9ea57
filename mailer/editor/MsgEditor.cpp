#include "editor/MsgEditor.h"

#include <QAccessible>
#include <QApplication>
#include <QCloseEvent>
#include <QLabel>
#include <QMenuBar>
#include <QSplitter>
#include <QTimer>
#include <QVBoxLayout>
#include <QWindow>
#include <algorithm>
#include <chrono>
#include <set>

#include "core/Ascii.h"
#include "core/Log.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/Searcher.h"
#include "editctl/spelling/ui/SpellCommands.h"
#include "editctl/view/PlainEd.h"
#include "editor/AttachmentPane.h"
#include "editor/EditorStatusBar.h"
#include "editor/EditorStoring.h"
#include "editor/EditorTemplates.h"
#include "editor/OptionCommands.h"
#include "editor/TextCommands.h"
#include "editor/TextNames.h"
#include "editor/completion/Completion.h"
#include "editor/controls/TextFiles.h"
#include "editor/draft/Preparation.h"
#include "message/rfc822/HeaderName.h"
#include "store/config/ConfigDB.h"
#include "store/folders/AccountChoice.h"
#include "templates/makers/TemplateMakers.h"
#include "ui/base/Desktop.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/controls/TypingGuard.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/headergrid/HeaderEditorItems.h"
#include "ui/headergrid/RichTextEditor.h"
#include "ui/shell/AccountSelector.h"
#include "ui/shell/OpenLink.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/DragAndDrop.h"

namespace mailer::editor {

namespace {

constexpr QSize kFirstSize(913, 585), kSmallestSize(364, 190);
constexpr int kLongestTitle = 1000, kLongestNotice = 500, kSmallestOriginal = 10, kFirstOriginalHeight = 140;
constexpr std::string_view kTagsField = "X-Message-Tags";
constexpr std::chrono::milliseconds kFocusTime(250); // until the desktop has chosen the next window

// The user may correct the account's sender while the message is being written.
class SenderFollower : public QObject {
public:
    explicit SenderFollower(TMsgEditor& editor)
        : QObject(&editor),
          editor_(editor),
          watcher_(editor.GetServices().store.Changes().Watch([this](const FolderChange& change) {
              if (change.settings) Follow();
          })) {
        connect(&editor, &TMsgEditor::DraftChanged, this, [this] {
            if (identity_.account.get() != &editor_.Account()) identity_ = Present();
        });
        connect(&editor, &TMsgEditor::Edited, this, [this] {
            if (isBehind_) Follow();
        });
        identity_ = Present();
    }

private:
    Draft Present() const {
        Draft draft;
        SetIdentity(draft, editor_.Account(), nullptr);
        return draft;
    }

    void Follow() {
        Draft present = Present();
        if (editor_.IsFinished() || present.fields == identity_.fields) return;
        EditorStoring& storing = editor_.Storing();
        const bool wasModified = storing.IsModified();
        // A queued message that the user only looks at would become a draft. It follows with the first edit.
        isBehind_ = !wasModified && storing.Session().IsWaiting();
        if (isBehind_) return;
        const Draft before = std::exchange(identity_, std::move(present));
        editor_.ChangeDraft([&](Draft& draft) {
            for (const DraftField& field : before.fields)
                if (draft.Get(field.name) == field.text)
                    draft.Set(field.name, identity_.Get(field.name), field.isAddresses);
        });
        if (!wasModified && !storing.Session().StoredCopy().folder) storing.TakeSavedState();
    }

    TMsgEditor& editor_;
    Draft identity_;
    bool isBehind_ = false;
    EventWatcher watcher_;
};

bool IsRecipientField(std::string_view name) {
    return EqualNoCase(name, "To") || EqualNoCase(name, "CC") || EqualNoCase(name, "BCC");
}

}

std::vector<DraftField> OfferedFields(const TConfigDB& config) {
    std::vector<DraftField> fields;
    for (const TRFCHeader* header : config.HeaderFields()) {
        const std::string name = header->Get(TRFCHeader::kName);
        if (header->Get(TRFCHeader::kOffered) && IsValidHeaderName(name))
            fields.push_back(
                {name, {}, header->Get(TRFCHeader::kAddressList) && !EqualNoCase(name, kTagsField)});
    }
    return fields;
}

QStringList VisibleFieldNames(const Settings& settings) {
    std::string names = settings.Get<"Editor/Headers">();
    if (Trim(names).empty()) names = "TO:CC:SUBJECT";
    return QString::fromStdString(names).toUpper().split(u':', Qt::SkipEmptyParts);
}

TMsgEditor::TMsgEditor(const EditorContext& context, Draft draft)
    : context_(context),
      commands_(context.services.controller.Manager().CreateInstance("MEdit"_id)),
      draft_(std::move(draft)),
      account_(MakeLiteralLabel({})),
      notice_(MakeLiteralLabel({})),
      header_(new TXTHeaderEditorItems),
      splitter_(new QSplitter(Qt::Vertical)) {
    Services& services = GetServices();
    setObjectName(QStringLiteral("MsgEditor"));
    setAttribute(Qt::WA_QuitOnClose, false);
    setWindowIcon(Glyph("mail_message_new"));
    setMinimumSize(kSmallestSize);
    header_->setObjectName(QStringLiteral("xtHeader"));
    splitter_->setObjectName(QStringLiteral("Split2"));
    splitter_->setChildrenCollapsible(false);
    auto* layout = new QVBoxLayout(new QWidget(this));
    layout->setContentsMargins({});
    layout->setSpacing(0);
    account_->setObjectName(QStringLiteral("lAccount"));
    account_->setContentsMargins(8, 6, 8, 0);
    account_->setForegroundRole(QPalette::PlaceholderText);
    notice_->setObjectName(QStringLiteral("lNotice"));
    notice_->setMargin(8);
    notice_->setWordWrap(true);
    notice_->setFocusPolicy(Qt::TabFocus);
    notice_->setAutoFillBackground(true);
    notice_->setBackgroundRole(QPalette::ToolTipBase);
    notice_->setForegroundRole(QPalette::ToolTipText);
    notice_->hide();
    layout->addWidget(notice_);
    layout->addWidget(account_);
    layout->addWidget(header_);
    layout->addWidget(splitter_, 1);
    setCentralWidget(layout->parentWidget());

    completion_ = std::make_unique<TWAGHandlerBase>(services, *header_, Account());
    completion_->onAccountChosen = [this](const TUser& chosen) {
        commands_->SetInt("ActiveAccount"_id, chosen.Number());
    };
    AddHeaderFields();
    ShowFields(std::exchange(draft_.fields, {}));
    attachmentPane_ = new AttachmentPane(*this);
    attachmentPane_->AcceptDrops(*new TDropTarget(*this));
    spelling_ = std::make_unique<editctl::SpellCommands>(services, *commands_, *this);
    SetEditControl(
        CreateEditControl(static_cast<EditorKind>(services.settings.Get<"Editor/Format">()), *this));
    templates_ = std::make_unique<EditorTemplates>(*this);
    storing_ = std::make_unique<EditorStoring>(*this);
    textCommands_ = std::make_unique<TextCommands>(*this);
    optionCommands_ = std::make_unique<OptionCommands>(*this);
    storing_->checksBeforeSending.push_back([this] { return ConfirmAccount(); });
    SetUpSpelling();
    setStatusBar(new EditorStatusBar(*this));

    connect(header_, &TXTHeaderEditorItems::FieldChanged, this, [this] {
        ShowTitle();
        emit Edited();
        emit StateChanged();
    });
    connect(header_, &TXTHeaderEditorItems::SelectionChanged, this, &TMsgEditor::StateChanged);
    connect(header_, &TXTHeaderEditorItems::FocusPassed, this,
            [this](bool forwards) { FocusNextPane(Pane::Header, !forwards); });
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
        if (!now || now->window() != this) return;
        // On Wayland, an open menu also has the focus, and the menu bar gets it from there.
        if (!qobject_cast<QMenuBar*>(now)) focusedBeforeMenu_ = now;
        emit StateChanged();
    });
    // With one account there is nothing to tell apart.
    connect(this, &TMsgEditor::DraftChanged, account_, [this] {
        account_->setText(Lng(NamedText::EdSendingAccount, Account().GetName(), SenderOf(Account())));
        account_->setVisible(GetServices().store.Accounts().All().size() > 1);
    });
    settingsWatcher_ = services.settingsChanged.Watch([this] { ApplySettings(); });
    pathWatcher_ = services.store.WatchPaths([this](std::string_view, std::string_view newPath) {
        // The name of a renamed account is on display.
        if (newPath == "\\\\" + Account().GetName()) emit DraftChanged();
        if (newPath.empty() && !isFinished_) LeaveDeletedAccount();
    });
    new SenderFollower(*this);
    ApplySettings();
    emit BodyReplaced();
    emit DraftChanged();
    emit StateChanged();
    services.controller.ApplyLayoutCollection("MEdit"_id, this, {commands_.get()});
    RestorePlacement();
    ShowTitle();
}

// The panes emit signals while they are destroyed, which is after the members.
TMsgEditor::~TMsgEditor() {
    blockSignals(true);
    qApp->disconnect(this);
    header_->disconnect(this);
    body_->disconnect(this);
}

void TMsgEditor::SetUpSpelling() {
    connect(spelling_.get(), &editctl::SpellCommands::Changed, this, &TMsgEditor::StateChanged);
    storing_->checksBeforeSending.push_back(
        [this] { return !commands_->GetBool("CheckComplete"_id) || spelling_->CheckBeforeSending(); });
}

void TMsgEditor::ApplySettings() {
    const Settings& settings = GetServices().settings;
    header_->Columns().LoadColors(settings);
    header_->setFont(
        FontChoice{QString::fromStdString(settings.Get<"Font Header">()), settings.Get<"Font Header Size">()}
            .AppliedTo(font()));
    AddHeaderFields(); // The user may have defined new ones.
    for (const TRFCHeader* field : GetServices().config.HeaderFields())
        header_->SetCaption(QString::fromStdString(field->Get(TRFCHeader::kName)),
                            QString::fromStdString(field->GetCaption()));
}

void TMsgEditor::AddHeaderFields() {
    static std::set<std::string> reported;
    for (const TRFCHeader* header : GetServices().config.HeaderFields())
        if (const std::string name = header->Get(TRFCHeader::kName);
            header->Get(TRFCHeader::kOffered) && !IsValidHeaderName(name) && reported.insert(name).second)
            TellUser(FormatText(NamedText::EdBadHeaderName, name));
    std::vector<DraftField> missing = OfferedFields(GetServices().config);
    for (const TXHeaderField& present : header_->Fields())
        std::erase_if(missing, [name = present.name.toStdString()](const DraftField& field) {
            return EqualNoCase(field.name, name);
        });
    if (missing.empty()) return;
    const QStringList visible = VisibleFieldNames(GetServices().settings);
    header_->BeginItemsUpdate();
    for (const DraftField& field : missing)
        header_->AddField(
            {.name = QString::fromStdString(field.name),
             .caption = QString::fromStdString(GetServices().config.FindHeaderItem(field.name)->GetCaption()),
             .isAddrList = field.isAddresses,
             .visible = visible.contains(QString::fromStdString(field.name).toUpper()),
             // After the subject, people go on with the text, and what they type must not end up in the tags.
             .isPassedByTab = EqualNoCase(field.name, kTagsField)});
    header_->EndItemsUpdate();
}

void TMsgEditor::ShowFields(const std::vector<DraftField>& fields) {
    for (const DraftField& field : fields) {
        const QString name = QString::fromStdString(field.name), text = QString::fromStdString(field.text);
        if (header_->GetHeaderFieldText(name) == text) continue;
        if (header_->FindField(name))
            header_->SetHeaderFieldText(name, text);
        else
            header_->AddField(
                {.name = name, .caption = name + u':', .text = text, .isAddrList = field.isAddresses});
        // The user must see who gets the message, any sender other than the account's, and the tags that are
        // sent with it.
        const bool isOtherSender = EqualNoCase(field.name, "From") && field.text != SenderOf(Account());
        if (!text.isEmpty() &&
            (IsRecipientField(field.name) || isOtherSender || EqualNoCase(field.name, kTagsField)))
            header_->ShowField(name, true);
    }
}

QString TMsgEditor::GetField(const char* name) const {
    return header_->GetHeaderFieldText(QLatin1String(name)).trimmed();
}

Draft TMsgEditor::GetDraft() const {
    Draft draft = draft_;
    for (const TXHeaderField& field : header_->Fields())
        draft.fields.push_back({field.name.toStdString(), field.text.toStdString(), field.isAddrList});
    return draft;
}

void TMsgEditor::ChangeDraft(const std::function<void(Draft&)>& change) {
    Draft draft = GetDraft();
    change(draft);
    const std::vector<DraftField> fields = std::exchange(draft.fields, {});
    draft_ = std::move(draft);
    completion_->SetUser(Account());
    ShowFields(fields);
    emit DraftChanged();
    emit Edited();
}

void TMsgEditor::SetAccount(TUser& account) {
    if (std::exchange(draft_.needsAccount, false)) ShowNotice({});
    if (&account == &Account()) return;
    const Ref<TUser> earlier(&Account());
    const auto earlierCard = templates::MakeOwnCard(GetServices().files, Account()).ValueOr({});
    ChangeDraft([&](Draft& draft) {
        SetIdentity(draft, account, nullptr);
        ApplySecurityDefaults(draft);
        ApplyCharsetDefault(draft);
    });
    // The card names the sender. Its file is gone if the account has been deleted.
    const auto isEarlierCard = [&](const DraftAttachment& each) {
        return attachmentPane_->IsOwnCard(each) ||
               (earlierCard && each.part->fileName == earlierCard->fileName &&
                HaveSameContent(*each.part->body, *earlierCard->body).ValueOr(false));
    };
    const bool hadCard = std::ranges::any_of(draft_.attachments, isEarlierCard);
    if (hadCard) ChangeDraft([&](Draft& draft) { std::erase_if(draft.attachments, isEarlierCard); });
    attachmentPane_->ReplaceVCard(hadCard);
    templates_->AccountChanged(*earlier);
    // "Undo" in the field "From" would bring back the earlier sender without its account.
    if (const TXHeaderField* field = header_->FocusedField();
        field && field->name.compare(u"From", Qt::CaseInsensitive) == 0)
        header_->Editor()->document()->clearUndoRedoStacks();
    emit StateChanged();
}

bool TMsgEditor::ConfirmAccount() {
    if (!draft_.needsAccount) return true;
    Activate();
    const Ref<TUser> chosen = SelectUser(this, GetServices().store, &Account(), false);
    if (chosen && !isFinished_) SetAccount(*chosen);
    return chosen != nullptr;
}

// The message could be neither stored nor sent for an account that is gone. The other one keeps it until the
// user chooses.
void TMsgEditor::LeaveDeletedAccount() {
    storing_->ForgetDeletedCopy();
    const AccountList& accounts = GetServices().store.Accounts();
    if (accounts.FindByNumber(Account().Number())) return;
    const std::string gone = Account().GetName();
    const Ref<TUser> other = ChooseAccount(accounts, nullptr, true);
    if (!other) return;
    SetAccount(*other);
    AskForAccount();
    ShowNotice(Lng(NamedText::EdAccountGone, gone));
}

// What is written to an address in this message is sent from the same account.
void TMsgEditor::FollowLink(const QString& link) {
    const MailStore& store = GetServices().store;
    const bool isThere = store.Accounts().FindByNumber(Account().Number()) != nullptr;
    const TMailFolder* inbox = isThere ? store.Folders(Account()).Inbox() : nullptr;
    OpenLink(GetServices(), link.toStdString(), this, {inbox ? inbox->Number() : 0, 0});
}

std::shared_ptr<TInputHistory> TMsgEditor::GetHistory() const {
    return GetServices().store.History(Account());
}

void TMsgEditor::SetEditControl(std::shared_ptr<TEditCtl> control) {
    const bool hadFocus = body_ && FocusedPane() == Pane::Body;
    if (body_) {
        earlierRevisions_ = GetRevision() + 1;
        control->TakeContentFrom(*body_);
        body_->disconnect(this);
    }
    QWidget& widget = control->GetControl();
    splitter_->addWidget(&widget);
    splitter_->setStretchFactor(splitter_->indexOf(&widget), 1);
    widget.setAccessibleName(Lng(NamedText::EdBody));
    control->SetViewProfile(profile_);
    attachmentPane_->AcceptDrops(control->GetDropTarget());
    body_.swap(control);
    spelling_->SetTarget(body_->Spelling(), body_);
    if (hadFocus) widget.setFocus();
    if (control.use_count() > 1) control->GetControl().setParent(nullptr); // One of its commands still runs.

    connect(body_.get(), &TEditCtl::Changed, this, &TMsgEditor::Edited);
    connect(body_.get(), &TEditCtl::Changed, this, &TMsgEditor::StateChanged);
    connect(body_.get(), &TEditCtl::StateChanged, this, &TMsgEditor::StateChanged);
    connect(body_.get(), &TEditCtl::BackTabPressed, this, [this] { FocusNextPane(Pane::Body, true); });
    connect(body_.get(), &TEditCtl::BeforePopup, this, [this] {
        emit StateChanged();
        const NameId popup = spelling_->PreparePopup() ? "MEdit_MisspelledPopup"_id : "MEdit_TextPopup"_id;
        body_->SetPopupMenu(GetServices().controller.PopupMenu(this, popup));
    });
    connect(body_.get(), &TEditCtl::LinkClicked, this, &TMsgEditor::FollowLink);
}

void TMsgEditor::ChangeEditorType(EditorKind kind) {
    std::unique_ptr<TEditCtl> control = CreateEditControl(kind, *this);
    if (control->Kind() == body_->Kind()) return;
    const bool wasUntouched = templates_->IsBodyUntouched(), wasModified = storing_->IsModified();
    templates_->KindChanges(kind);
    SetEditControl(std::move(control));
    emit BodyReplaced();
    if (wasUntouched) templates_->ApplyAgain();
    if (!body_->IsHtml() && !inlinePictures_.empty())
        ChangeDraft([&](Draft& draft) {
            for (DraftAttachment& picture : std::exchange(inlinePictures_, {}))
                draft.Attach(std::move(picture));
        });
    DetachInlinePictures();
    // The format alone is nothing that the user has written. A stored copy gets it with the next save.
    if (!wasModified && !storing_->Session().StoredCopy().folder) storing_->TakeSavedState();
    emit StateChanged();
    emit Edited();
}

void TMsgEditor::DetachInlinePictures() {
    const auto isInline = [&](const DraftAttachment& each) { return body_->IsInlinePicture(*each.part); };
    if (std::ranges::none_of(draft_.attachments, isInline)) return;
    std::ranges::copy_if(draft_.attachments, std::back_inserter(inlinePictures_), isInline);
    ChangeDraft([&](Draft& draft) { std::erase_if(draft.attachments, isInline); });
}

void TMsgEditor::SetViewProfile(std::uint32_t profile) {
    profile_ = profile;
    body_->SetViewProfile(profile);
    if (original_) original_->SetStyleProvider(editctl::GetViewStyleProvider(profile));
}

void TMsgEditor::SetOriginalText(const QString& text) {
    using editctl::TPlainEdW;
    if (!original_) {
        original_ = new TPlainEdW;
        original_->setObjectName(QStringLiteral("pnOMsgAligner"));
        original_->setAccessibleName(Lng(NamedText::EdOriginal));
        original_->setFrameShape(QFrame::NoFrame);
        original_->UseEmailText();
        original_->SetStyleProvider(editctl::GetViewStyleProvider(profile_));
        editctl::ApplyViewerPreferences(*original_);
        original_->SetWordWrap(true);
        AttachTextFiler(*original_);
        auto* searcher = new editctl::TWMESearcher(*original_, "SearchText", "ReplaceText");
        searcher->getHistory = [this] { return GetHistory(); };
        splitter_->insertWidget(0, original_);

        connect(original_, &TPlainEdW::SelectionChanged, this, &TMsgEditor::StateChanged);
        connect(original_, &TPlainEdW::CaretMoved, this, &TMsgEditor::StateChanged);
        connect(original_, &TPlainEdW::BeforePopup, this, [this] {
            original_->SetPopupMenu(GetServices().controller.PopupMenu(this, "MEdit_TextPopup"_id));
        });
        connect(original_, &TPlainEdW::LinkClicked, this, &TMsgEditor::FollowLink);
    }
    original_->SetText(text);
    ShowOriginalText(GetServices().settings.Get<"Editor/Show original text">());
    emit DraftChanged();
}

void TMsgEditor::ShowOriginalText(bool shown) {
    if (!original_) return;
    original_->setVisible(shown);
    const int stored = GetServices().settings.Get<"Editor/OrgTextHeight">();
    const int wanted = std::min(stored > kSmallestOriginal ? stored : kFirstOriginalHeight, height() / 2);
    if (shown) splitter_->setSizes({wanted, height() - wanted});
}

TMsgEditor::Pane TMsgEditor::FocusedPane() const {
    QWidget* focused = focusWidget();
    // The commands of the menus are for the pane from which they were opened.
    if (qobject_cast<QMenuBar*>(focused)) focused = focusedBeforeMenu_;
    if (focused && header_->isAncestorOf(focused)) return Pane::Header;
    if (focused && original_ && original_->isAncestorOf(focused)) return Pane::Original;
    return focused && attachmentPane_->isAncestorOf(focused) ? Pane::Attachments : Pane::Body;
}

// Qt would follow the order in which the panes were made.
bool TMsgEditor::focusNextPrevChild(bool next) {
    const Pane pane = FocusedPane();
    if (pane != Pane::Original && pane != Pane::Attachments) return QMainWindow::focusNextPrevChild(next);
    FocusNextPane(pane, !next);
    return true;
}

void TMsgEditor::Focus(const QString& field) {
    if (field.isEmpty() || !header_->FocusField(field)) body_->GetControl().setFocus();
}

void TMsgEditor::FocusNextPane(Pane from, bool backwards) {
    QWidget* const panes[] = {header_, original_, &body_->GetControl(), attachmentPane_->widget()};
    constexpr int kCount = std::size(panes);
    for (int step = 1; step <= kCount; ++step) {
        QWidget* pane = panes[(static_cast<int>(from) + kCount + (backwards ? -step : step)) % kCount];
        if (pane && pane->isVisible())
            return pane->setFocus(backwards ? Qt::BacktabFocusReason : Qt::TabFocusReason);
    }
}

void TMsgEditor::ShowTitle() {
    const QString caption = Lng(NamedText::EdCaption), to = GetField("To").left(kLongestTitle);
    // Qt reads "[*]" as a placeholder.
    setWindowTitle(to.isEmpty() ? caption
                                : QString(caption + QStringLiteral(" -> ") + to)
                                      .replace(QStringLiteral("[*]"), QStringLiteral("[*][*]")));
}

void TMsgEditor::Activate() {
    setWindowState(windowState() & ~Qt::WindowMinimized);
    show();
    raise();
    activateWindow();
}

void TMsgEditor::ShowNotice(const QString& text) {
    notice_->setText(text.size() > kLongestNotice ? text.left(kLongestNotice) + u'…' : text);
    notice_->setToolTip(text.size() > kLongestNotice ? LiteralToolTip(text) : QString());
    notice_->setVisible(!text.isEmpty());
    if (text.isEmpty()) return;
    notice_->setAccessibleName(text);
    QAccessibleEvent alert(notice_, QAccessible::Alert);
    QAccessible::updateAccessibility(&alert);
}

namespace {

// Returns the editor that has the focus, also if one of its dialogs has it.
TMsgEditor* EditorInUse() {
    QWidget* window = QApplication::activeWindow();
    while (window && !qobject_cast<TMsgEditor*>(window)) window = window->parentWidget();
    return static_cast<TMsgEditor*>(window);
}

}

void TMsgEditor::ComeBack(bool awaitsFocus) {
    // If this window has only just been hidden, no other one has the focus yet. The user would seem to have
    // left the program, and would see this window in front while the keys go to the next one.
    if (awaitsFocus && isHidden() && !QApplication::activeWindow())
        return QTimer::singleShot(kFocusTime, this, [this] {
            if (isHidden() && !isFinished_) ComeBack(false);
        });
    // The user may be about to write to somebody else, and must not do so in this message.
    const bool isBack = isHidden();
    if (isBack && !notice_->isHidden()) notice_->setFocus();
    const auto activate = [this, isBack] {
        Activate();
        if (isBack) TypingGuard::KeepKeysFrom(*windowHandle());
    };
    TMsgEditor* used = EditorInUse();
    const bool isUsedElsewhere =
        !QApplication::activeWindow() || TypingGuard::IsTypingElsewhere(windowHandle());
    if (used == this || (!used && !isUsedElsewhere)) return activate();
    if (WindowsMayChoosePlace() || !used) {
        ShowWithoutFocus(*this);
        if (isBack) TypingGuard::KeepKeysFrom(*windowHandle());
        if (QWidget* active = QApplication::activeWindow(); used && active) {
            used->raise();
            // Some window managers, such as IceWM, give the focus to each new window, even if it is behind.
            TakeFocusBack(*active);
        }
        return QApplication::alert(this);
    }
    // A Wayland desktop would put this window in front, so it waits until the other one is left.
    const bool hasFailed = storing_->Session().GetState() == DraftSession::State::Failed;
    used->ShowNotice(Lng(hasFailed ? NamedText::EdOtherNotSent : NamedText::EdOtherReady, GetSubject()));
    auto* wait = new QObject(this);
    connect(qApp, &QGuiApplication::focusWindowChanged, wait, [this, wait, activate, other = QPointer(used)] {
        const bool isTyping = TypingGuard::IsTypingElsewhere(windowHandle());
        if (other && other->isVisible() && (!QApplication::activeWindow() || EditorInUse() || isTyping))
            return;
        wait->deleteLater();
        if (!isFinished_) activate();
    });
}

void TMsgEditor::closeEvent(QCloseEvent* event) {
    event->setAccepted(isFinished_);
    if (!isFinished_) storing_->RequestClose();
}

void TMsgEditor::Finish() {
    if (std::exchange(isFinished_, true)) return;
    SavePlacement();
    // What a template has chosen is for this message only.
    if (!templates_->HasChosenLanguages())
        GetServices().settings.Set<"Editor/Languages">(spelling_->GetLanguages());
    if (storing_->KeepsMessage()) completion_->RememberHeaderHistory(draft_.namedAfterSender);
    storing_->Detach();
    hide();
    attachmentPane_->hide();
    emit Finished();
}

void TMsgEditor::RestorePlacement() {
    const Settings& settings = GetServices().settings;
    const QRect place(settings.Get<"Editor/Left">(), settings.Get<"Editor/Top">(), 1, 1);
    const QSize size(settings.Get<"Editor/Width">(), settings.Get<"Editor/Height">());
    const bool isSized =
        !size.isEmpty() && size.width() <= QWIDGETSIZE_MAX && size.height() <= QWIDGETSIZE_MAX;
    resize((isSized ? size : kFirstSize).boundedTo(screen()->availableSize()));
    const bool isPlaced = place.x() != setting_tables::kUnset && place.y() != setting_tables::kUnset;
    commands_->SetBool("StorePos"_id, isPlaced);
    if (isPlaced) PlaceFormOnScreen(*this, {place.topLeft(), this->size()});
    if (settings.Get<"Editor/Maximized">()) setWindowState(Qt::WindowMaximized);
}

void TMsgEditor::SavePlacement() {
    Settings& settings = GetServices().settings;
    const QRect place = PlaceOfForm(*this);
    const bool keepsPosition = commands_->GetBool("StorePos"_id);
    settings.Set<"Editor/Maximized">(isMaximized());
    settings.Set<"Editor/Width">(place.width());
    settings.Set<"Editor/Height">(place.height());
    settings.Set<"Editor/Left">(keepsPosition ? place.x() : setting_tables::kUnset);
    settings.Set<"Editor/Top">(keepsPosition ? place.y() : setting_tables::kUnset);
    if (original_ && !original_->isHidden()) settings.Set<"Editor/OrgTextHeight">(original_->height());
    attachmentPane_->SaveAttachPaneState();
}

}
