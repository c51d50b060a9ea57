/*
 * Edits one account through a draft: a tree lists the pages, and each page is built and filled
 * from the draft when it is first shown. accept() stores and checks the pages, settles a new home
 * folder and the mail of a former server, and then applies the draft. Copying mail or files runs
 * in the background and calls accept() again when done; copies_, oldMailCopies_ and
 * isOldMailSettled_ tell that next pass what is finished. Whichever way the dialog closes, done()
 * drops copies of mail that were not used and remembers the window size and the page.
 */
#include "settings/account/UserDialog.h"

#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QStackedWidget>
#include <QTimer>
#include <QTreeWidget>
#include <QTreeWidgetItemIterator>

#include "imap/folders/LostMail.h"
#include "net/jobs/ConnectionCentre.h"
#include "net/ui/MailService.h"
#include "settings/account/OldMailCopies.h"
#include "settings/account/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "store/config/Settings.h"
#include "ui/base/Counts.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/ChoiceQuestion.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/NarrowPage.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/dialogs/TaskExecProcessor.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/TextNames.h"
#include "ui/shell/MoveAhead.h"
#include "ui/shell/RunInBackground.h"
#include "ui/shell/Services.h"
#include "ui/shell/UserRights.h"
#include "ui/widgets/WheelGuard.h"

namespace mailer {

namespace {

constexpr std::string_view kFormSection = "\\AccountEditor";

// Aborts the account's jobs and waits for them. Returns false if the user gives up.
bool EndJobs(ConnectionCentre& connections, const TUser& account, QWidget* owner) {
    // Returns true once none of the account's jobs is running. The loop walks over a copy, so a
    // change to the list of jobs during Disconnect cannot disturb it.
    const auto abortAll = [&] {
        bool ended = true;
        for (const auto& job : std::vector(connections.Jobs())) {
            if (job->Account() != account.Number() || job->HasEnded()) continue;
            connections.Disconnect(*job, DisconnectKind::Abort);
            ended = ended && job->HasEnded();
        }
        return ended;
    };
    if (abortAll()) return true;
    auto* form = CreateProgressForm(owner, {}, Lng(NamedText::AcctClosingConnectionsAccount), 0,
                                    TProgressForm::Cancel::Allowed);
    bool ended = false;
    QTimer retry;
    // Every 50 ms the abort is repeated, which also catches jobs begun in the meantime. Cancelling
    // takes effect at the next tick; if the jobs have ended by that tick, the result is still
    // true.
    QObject::connect(&retry, &QTimer::timeout, form, [&] {
        ended = abortAll();
        if (ended || form->IsCancelled()) form->Finish();
    });
    retry.start(50);
    form->exec();
    return ended;
}

}

TUserDialog::TUserDialog(Environment environment, TUser& account, QWidget* owner)
    : QDialog(owner),
      environment_(std::move(environment)),
      draft_(environment_.store, Ref<TUser>(&account)),
      context_{.draft = draft_,
               .program = environment_.settings,
               .interfaces = environment_.interfaces,
               .isRestricted = IsRestricted(environment_.interfaces, Restriction::User),
               .isTransportLocked = IsRestricted(environment_.interfaces, Restriction::Transport),
               .services = environment_.services},
      tree_(new QTreeWidget(this)),
      book_(new QStackedWidget(this)) {
    setObjectName("TUserDialog");
    setWindowTitle(account.IsRoot() ? Lng(Text::CommonFoldersPreferences)
                                    : Lng(NamedText::AcctAccountProperties, account.GetName()));
    tree_->setObjectName("lTabs");
    tree_->setAccessibleName(Lng(NamedText::AcctPages));
    tree_->setHeaderHidden(true);
    tree_->installEventFilter(this);
    book_->setObjectName("Book");
    auto* grid = new QGridLayout(this);
    grid->addWidget(tree_, 0, 0);
    grid->addWidget(book_, 0, 1);
    QDialogButtonBox* buttons = MakeOkCancel(*this);
    if (Services* services = environment_.services) {
        QPushButton* help = buttons->addButton(Lng(NamedText::PageHelp), QDialogButtonBox::HelpRole);
        help->setObjectName("bHelp");
        help->setShortcut(QKeySequence::HelpContents);
        connect(help, &QPushButton::clicked, this, [services] { preferences::ShowHelp(*services); });
    }
    grid->addWidget(buttons, 1, 0, 1, 2);
    grid->setColumnStretch(1, 1);
    setMinimumSize(673, 520);
    resize(840, 600);
    // Comes after the default size, so that a remembered size can replace it.
    LoadFormSizes(*this, kFormSection);

    // A page calls this from its own click handler, and the rebuild deletes that page, so the work
    // waits until the handler has returned. Typed values are stored before the pages go, and
    // FillTree then asks for the pages that suit the changed draft.
    context_.rebuild = [this] {
        book_->setEnabled(false); // A dialog opened from a page must not lose it.
        QTimer::singleShot(0, this, [this] {
            book_->setEnabled(true);
            StorePages();
            RemovePages();
            FillTree();
            ShowPage(AccountEditor::Page::Transport);
        });
    };
    // A node without an entry is ignored. RemovePages relies on this: it empties entries_ before
    // it clears the tree, so signals sent while clearing find nothing to show.
    connect(tree_, &QTreeWidget::currentItemChanged, this, [this](QTreeWidgetItem* node) {
        if (const auto entry = std::ranges::find(entries_, node, &Entry::node); entry != entries_.end())
            Show(*entry);
    });
    connect(new QShortcut(Qt::CTRL | Qt::Key_Tab, this), &QShortcut::activated, this, [this] { Step(1); });
    connect(new QShortcut(Qt::CTRL | Qt::SHIFT | Qt::Key_Tab, this), &QShortcut::activated, this,
            [this] { Step(-1); });
    FillTree();
    const auto last = static_cast<std::size_t>(environment_.settings.Get<"Editor/Account options Index">());
    // The number of pages can differ between accounts. A remembered index of 9 with seven entries
    // opens the first page, and so does a negative one, which becomes huge in the cast.
    Show(entries_[last < entries_.size() ? last : 0]);
    tree_->setFocus();
}

// The pages refer to the draft, so they go first.
TUserDialog::~TUserDialog() { RemovePages(); }

void TUserDialog::RemovePages() {
    // Deleting the scroll area also deletes the page in it and takes both out of the book. For
    // pages that were not built the pointer is null, which delete accepts.
    for (const Entry& entry : std::exchange(entries_, {})) delete entry.area;
    tree_->clear();
}

void TUserDialog::FillTree() {
    for (const AccountPage& page : GetAccountPages(context_)) entries_.push_back({page});
    for (const FeaturePage& page : environment_.featurePages)
        entries_.push_back({{.name = "",
                             .title = page.title,
                             .glyph = "configure",
                             .rows = {},
                             .parentTitle = page.parentTitle},
                            &page});

    const int rowHeight = fontMetrics().height() + 8;
    for (Entry& entry : entries_) {
        // Parents are matched by their displayed title among entries that already have a node, so
        // a parent must precede its children. An entry whose parent is not found goes to the top
        // level.
        const auto parent = std::ranges::find_if(entries_, [&](const Entry& other) {
            return other.node && entry.info.parentTitle &&
                   Lng(other.info.title) == Lng(entry.info.parentTitle);
        });
        entry.node =
            parent == entries_.end() ? new QTreeWidgetItem(tree_) : new QTreeWidgetItem(parent->node);
        entry.node->setText(0, Lng(entry.info.title));
        entry.node->setIcon(0, Glyph(entry.info.glyph));
        // Two row heights are added to the text for the icon and some space. With a font height of
        // 16 a row is 24 high, and a text 100 wide asks for 148.
        entry.node->setSizeHint(
            0, {fontMetrics().horizontalAdvance(entry.node->text(0)) + 2 * rowHeight, rowHeight});
        if (entry.node->parent() && parent->info.id == AccountEditor::Page::Templates)
            parent->node->setExpanded(true);
    }
    int width = 0;
    for (const Entry& entry : entries_) width = std::max(width, entry.node->sizeHint(0).width());
    tree_->setFixedWidth(width + 2 * tree_->indentation());
}

// Does its work once per entry. Fill comes before the set-up functions, because they adjust fields
// that already hold values, such as the password that SetUpTransport may empty. The area owns the
// page, and the book owns the area.
void TUserDialog::Build(Entry& entry) {
    if (entry.page) return;
    entry.page = entry.feature
                     ? entry.feature->make()
                     : new SettingsPage(entry.info.name, entry.info.rows, draft_.store.Context().secrets);
    entry.page->Fill(draft_.settings);
    if (entry.info.setUp) entry.hooks = entry.info.setUp(context_, *entry.page);
    if (entry.feature && entry.feature->setUpForAccount)
        entry.feature->setUpForAccount(*entry.page, *draft_.account, draft_.settings);
    KeepWheelFromControls(*entry.page);
    entry.area = new QScrollArea;
    entry.area->setFrameShape(QFrame::NoFrame);
    entry.area->setFocusPolicy(Qt::NoFocus);
    entry.area->setWidgetResizable(true);
    entry.area->setWidget(entry.page);
    book_->addWidget(entry.area);

    // The window grows for long texts as far as the screen allows; then they are broken.
    const QRect desk = screen()->availableGeometry();
    layout()->activate();
    // Suppose the dialog is 840 wide, the book 640, the frame 10, the scroll bar 16 and the screen
    // 1920. Then 200 lie around the book, and the page may take 1920 - 10 - 200 - 16 = 1694. A
    // page that needs 700 raises the minimum width to 200 + 716 = 916.
    const int around = width() - book_->width(), frame = frameGeometry().width() - width();
    const int scrollBar = entry.area->verticalScrollBar()->sizeHint().width();
    NarrowPage(*entry.page, desk.width() - frame - around - scrollBar);
    const int wanted = entry.page->minimumSizeHint().width() + scrollBar;
    setMinimumWidth(std::max(minimumWidth(), std::min(around + wanted, desk.width() - frame)));
    // QRect::right() is the last column inside, hence the 1: with columns 0 to 1919 and a frame
    // 926 wide, the window moves to 994. A window wider than the screen keeps its left edge
    // visible.
    if (isVisible() && frameGeometry().right() > desk.right())
        move(std::max(desk.left(), desk.right() + 1 - frameGeometry().width()), y());
}

void TUserDialog::Show(Entry& entry) {
    Build(entry);
    book_->setCurrentWidget(entry.area);
    // If the item changes, the tree's signal calls Show again for the same entry. That inner call
    // finds the page built and the item current, so it goes no deeper.
    tree_->setCurrentItem(entry.node);

    // Tab leads from the tree through the page to the buttons.
    QWidget* previous = tree_;
    QList<QWidget*> controls = entry.page->findChildren<QWidget*>();
    controls += findChild<QDialogButtonBox*>()->findChildren<QWidget*>();
    // Links each control to the one before it: tree and A, then A and B. Controls with a focus
    // proxy or in another window are left out. The chain is made at each showing, since the page
    // between tree and buttons differs.
    for (QWidget* control : controls)
        if (control->focusPolicy() & Qt::TabFocus && !control->focusProxy() && control->window() == this)
            setTabOrder(std::exchange(previous, control), control);
}

void TUserDialog::ShowPage(AccountEditor::Page id) {
    for (Entry& entry : entries_) {
        // Last stands for no page, so it shows nothing even if entries carry that id.
        if (id == AccountEditor::Page::Last || entry.info.id != id) continue;
        Show(entry);
        if (id == AccountEditor::Page::Options) entry.page->Get<QCheckBox>("cbUsePGP").setFocus();
    }
}

SettingsPage* TUserDialog::ShowPage(std::string_view name) {
    // Pages of features have an empty name, so an empty name must not match. A page that is found
    // has been built by the time it is returned.
    const auto entry = std::ranges::find_if(
        entries_, [&](const Entry& each) { return !name.empty() && each.info.name == name; });
    if (entry == entries_.end()) return nullptr;
    Show(*entry);
    return entry->page;
}

// Moves through the nodes in tree order, children included, and wraps round: with five nodes, a
// step back from 0 gives (0 - 1 + 5) % 5 = 4. The tree's signal then shows the page.
void TUserDialog::Step(int direction) {
    QList<QTreeWidgetItem*> nodes;
    for (QTreeWidgetItemIterator node(tree_); *node; ++node) nodes += *node;
    tree_->setCurrentItem(
        nodes[(nodes.indexOf(tree_->currentItem()) + direction + nodes.size()) % nodes.size()]);
}

// Enter in the tree moves into the page instead of closing the dialog.
bool TUserDialog::eventFilter(QObject* watched, QEvent* event) {
    if (watched == tree_ && event->type() == QEvent::KeyPress)
        if (const int key = static_cast<QKeyEvent*>(event)->key();
            key == Qt::Key_Return || key == Qt::Key_Enter) {
            focusNextChild();
            return true;
        }
    return QDialog::eventFilter(watched, event);
}

// The two lists run in parallel; if their lengths differ, nothing is changed and the text is
// empty. New values are put into the fields, not into the draft, so they take effect only when the
// pages are stored.
QString TUserDialog::MarkChangedProperties(const QStringList& names, const QStringList& values) {
    constexpr struct {
        const char *name, *page, *field;
        TextId caption;
    } kFields[] = {
        {"FromName", "tsGeneral", "eFromName", NamedText::AcctFromName},
        {"FromAddress", "tsGeneral", "eFromAddr", NamedText::AcctFromAddress},
        {"ReplyName", "tsGeneral", "eReplyName", NamedText::AcctReplyName},
        {"ReplyAddress", "tsGeneral", "eReplyAddr", NamedText::AcctReplyAddress},
        {"ReceiveUser", "tsTransport", "ePopUser", NamedText::AcctUser},
        {"ReceivePass", "tsTransport", "ePopPsw", NamedText::AcctPassword},
    };
    if (names.size() != values.size()) return {};
    QStringList captions(names.size());
    for (qsizetype i = 0; i < names.size(); ++i)
        for (const auto& each : kFields) {
            // Showing the page also builds it, so its fields exist. An Exchange account has no
            // page named tsTransport; the result is null then, and the property is skipped.
            SettingsPage* page =
                names[i].compare(each.name, Qt::CaseInsensitive) == 0 ? ShowPage(each.page) : nullptr;
            if (!page || !page->Get<QLineEdit>(each.field).isEnabled()) continue;
            auto& field = page->Get<QLineEdit>(each.field);
            QPalette marked = field.palette();
            for (const auto role : {QPalette::Text, QPalette::WindowText}) marked.setColor(role, Qt::red);
            field.setText(values[i]);
            field.setPalette(marked);
            for (QLabel* label : page->findChildren<QLabel*>())
                if (label->buddy() == &field) label->setPalette(marked);
            captions[i] = Lng(each.caption).remove(u'&');
        }
    return Lng(NamedText::AcctFollowingPropertiesHave) + captions.join(", ");
}

void TUserDialog::StorePages() {
    for (const Entry& entry : entries_) {
        // The hook runs after the page's own Store, so it can rely on the bound values being in
        // the draft and has the last word.
        if (entry.page) entry.page->Store(draft_.settings);
        if (entry.hooks.store) entry.hooks.store();
    }
}

// A page that was never shown holds no change, so it cannot prevent the correction of another one.
bool TUserDialog::CheckPages() {
    QTreeWidgetItem* const shown = tree_->currentItem();
    for (Entry& entry : entries_) {
        if (!entry.page) continue;
        // Each built page is brought to the front before its check, so that a failing one stays in
        // view for the correction. The former page returns only if all checks pass.
        Show(entry);
        if (!entry.page->Check() || (entry.hooks.check && !entry.hooks.check())) return false;
    }
    tree_->setCurrentItem(shown);
    return true;
}

bool TUserDialog::CheckNewHome(const std::filesystem::path& target) {
    if (const Status free = draft_.CheckHome(target); !free) {
        ShowPage("tsFiles");
        ShowError(this, free.error());
        return false;
    }
    std::error_code missing;
    // A folder that does not exist yet sets the error code and passes without a question. A folder
    // with content needs a Yes, and No is the preset answer.
    if (!std::filesystem::is_empty(target, missing) && !missing) {
        const Prompt question{.text = FormatText(Text::DirectoryIsNotEmptyDo, target.string()),
                              .buttons = Buttons::YesNo,
                              .icon = PromptIcon::Question,
                              .preset = Answer::No};
        if (ShowConfirmation(this, question) != Answer::Yes) return false;
    }
    return true;
}

bool TUserDialog::SettleOldMail() {
    // The protocol is taken from the account, not from the draft, because the mail in question
    // belongs to the server that the account has had so far.
    if (isOldMailSettled_ || !environment_.services || draft_.account->GetProtocol() != MailProtocol::Imap ||
        !draft_.ChangesServer())
        return true;
    std::int64_t count = 0;
    for (const TMailFolder* folder : environment_.store.Folders(*draft_.account).All())
        if (folder->IsImap()) count += folder->GetCounts().total;
    if (count == 0) return true;
    const std::optional<int> choice =
        AskWithChoices(this, {.name = "OldServerMail",
                              .caption = windowTitle(),
                              .text = Lng(NamedText::AcctOtherServer, MessageCountText(count)),
                              .icon = PromptIcon::Warning,
                              .choices = {Lng(NamedText::AcctKeepOldMail, draft_.account->GetName()),
                                          Lng(NamedText::AcctForgetOldMail)}});
    if (!choice) return false;
    // Returning false stops this pass of accept(); CopyOldMail starts another one when the copies
    // are complete. The other choice settles the matter at once and leaves oldMailCopies_ empty.
    if (*choice == 0) {
        CopyOldMail();
        return false;
    }
    return isOldMailSettled_ = true;
}

// Copies the old server's mail into common folders, and then goes on with accept().
void TUserDialog::CopyOldMail() {
    Services& services = *environment_.services;
    MailCheckers& checkers = services.interfaces.Get<MailService>().Checkers();
    const auto begun = OldMailCopies::Begin(services.store, checkers, *draft_.account);
    if (!begun) return ShowError(this, begun.error());
    setEnabled(false); // This would also disable a progress window that exists already.
    const TTaskExecProcessor progress(this);
    // The copying calls this to ask whether to go on although messages are left. The progress
    // window is closed through the main queue first; Finish is called again at the end of the
    // work.
    const auto confirm = [progress, &services](std::size_t left, const std::string& problem) {
        services.mainQueue.Post([progress] { progress.Finish(); });
        const QString count = MessageCountText(static_cast<std::int64_t>(left));
        return services.prompts.Ask({.text = Lng(NamedText::AcctOldMailLeft, count).toStdString(),
                                     .buttons = Buttons::YesNo,
                                     .icon = PromptIcon::Warning,
                                     .preset = Answer::No,
                                     .details = problem}) == Answer::Yes;
    };
    const auto work = [copies = *begun, &actions = services.actions, updater = progress.Updater(),
                       confirm](std::stop_token stop) {
        return copies->Make(actions, updater, confirm, std::move(stop));
    };
    RunInBackground(services.executor, this, work, [this, copies = *begun, progress](const Status& made) {
        progress.Finish();
        // Must precede accept(), which may call reject(), and reject() does nothing while the
        // dialog is disabled.
        setEnabled(true);
        if (!made) {
            copies->RemoveFolders();
            return ShowError(this, made.error());
        }
        oldMailCopies_ = copies;
        isOldMailSettled_ = true;
        accept();
    });
}

// If the account keeps its server after all, the next attempt would double the mail.
void TUserDialog::DropOldMailCopies() {
    // Taking the pointer out makes a second call harmless. The mail is deleted in the background
    // and the folders after it; neither step refers to the dialog, so both can run after it has
    // closed.
    const auto copies = std::exchange(oldMailCopies_, {});
    if (!copies) return;
    RunInBackground(
        environment_.services->executor,
        [copies, &actions = environment_.services->actions] { copies->Delete(actions); },
        [copies](const Status&) { copies->RemoveFolders(); });
}

// Copies the account's large files, and then goes on with accept(). Returns false if there are none.
bool TUserDialog::CopyFilesTo(const std::filesystem::path& home) {
    if (!environment_.services) return false;
    return CopyAhead(*environment_.services, this, FilesToMove(environment_.store, *draft_.account, home),
                     [this](std::shared_ptr<CopiesAhead> made) {
                         // Has to be set before the call, because accept() takes it as its first
                         // step and would otherwise copy again.
                         copies_ = std::move(made);
                         accept();
                     });
}

void TUserDialog::accept() {
    // File copies count for this pass alone: if a later step stops it, the next OK checks the
    // target and copies again. The local pointer keeps them until the function returns.
    const std::shared_ptr<CopiesAhead> copies = std::exchange(copies_, {});
    if (draft_.account->GetRemovalToken().stop_requested()) return reject();
    // The questions about home and server below are put to the draft, so the typed values must be
    // in it first.
    StorePages();
    if (!CheckPages()) return;
    const std::optional<std::filesystem::path> target = draft_.NewHome();
    if (target && !copies && !CheckNewHome(*target)) return;
    if (!SettleOldMail()) return;
    if (target && !copies && CopyFilesTo(*target)) return;
    // Jobs are ended after the questions and the copying, so a pass that stops earlier leaves the
    // connections alone.
    if (target && !EndJobs(environment_.connections, *draft_.account, this)) return;
    // Both are read before Apply, which can bring the account level with the draft. Asking
    // ChangesServer again afterwards shows whether the account took the new server, even if Apply
    // reports an error. If it did, oldMailCopies_ is emptied and done() has no mail to delete.
    const bool needsRestart = draft_.NeedsRestart(), changesServer = draft_.ChangesServer();
    if (changesServer) draft_.account->Set(imap::kHasOldMailCopies, oldMailCopies_ != nullptr);
    QApplication::setOverrideCursor(Qt::WaitCursor);
    const Status applied = draft_.Apply();
    QApplication::restoreOverrideCursor();
    // The account may have its new server although the settings could not be saved.
    if (changesServer && oldMailCopies_ && !draft_.ChangesServer())
        std::exchange(oldMailCopies_, {})->RemoveFolders();
    if (!applied) return ShowError(this, applied.error());
    if (needsRestart)
        ShowMessage(this, Lng(Text::Information) + "\n\n" + Lng(NamedText::UserChangesNeedRestart));
    QDialog::accept();
}

// The close button works even while the dialog waits for its copies.
void TUserDialog::reject() {
    if (isEnabled()) QDialog::reject();
}

void TUserDialog::done(int result) {
    DropOldMailCopies();
    SaveFormSizes(*this, kFormSection);
    // The position in entries_ is saved, not the one in the tree, because the constructor uses it
    // as an index into entries_. Without a current item the old value stays.
    const auto shown = std::ranges::find(entries_, tree_->currentItem(), &Entry::node);
    if (shown != entries_.end())
        environment_.settings.Set<"Editor/Account options Index">(
            static_cast<std::int32_t>(shown - entries_.begin()));
    QDialog::done(result);
}

}
