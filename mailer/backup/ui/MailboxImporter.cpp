/*
 * Imports mailboxes, and if wanted contacts, of other mail programs into one account, as a dialog
 * with pages. Next picks a processor, Search lets it fill `found_`, and AddMailboxes shows the
 * result as a tree. StartImport hands the checked mailboxes to Import, after which OfferContacts
 * may start one more run before ShowReport ends the sequence. Searching and importing go through
 * RunOnThread, which runs one piece of work at a time and continues on the main thread when it is
 * done. The members that both threads use have no lock: they rely on the main thread leaving them
 * alone during a run, except for what the worker asks it to do.
 */
#include "backup/ui/MailboxImporter.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QDialog>
#include <QDir>
#include <QKeyEvent>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QStackedWidget>
#include <QTimer>
#include <algorithm>

#include "addrbook/AddressBooks.h"
#include "addrbook/Import.h"
#include "backup/import/Processors.h"
#include "backup/ui/Controls.h"
#include "backup/ui/TextNames.h"
#include "core/Ascii.h"
#include "core/platform/CallBorrowing.h"
#include "core/platform/Thread.h"
#include "msglist/selector/FolderSelector.h"
#include "msglist/selector/TextNames.h"
#include "store/actions/MailActions.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Services.h"

namespace mailer::backup {
namespace {

// The bar shows thousandths, because QProgressBar takes int values while positions in a mailbox
// have 64 bits.
constexpr int kBarSteps = 1000;

// Returns a name that a folder can have.
std::string FolderNameOf(std::string name) {
    // A backslash separates the levels of a path, so "a\b" becomes "a/b" rather than two folders.
    // Control characters become spaces; the cast keeps bytes above 127 from looking negative and
    // being taken for such.
    for (char& c : name) c = c == '\\' ? '/' : static_cast<unsigned char>(c) < ' ' ? ' ' : c;
    // A name of nothing but spaces or control characters becomes "_", since a path needs a name at
    // each level.
    return Trim(name).empty() ? "_" : std::string(Trim(name));
}

class TMailboxImporter final : public QDialog {
public:
    TMailboxImporter(Services& services, Ref<TUser> account, QWidget* owner);
    // The running work uses the members, so the thread is given up while they still exist.
    ~TMailboxImporter() override { thread_ = {}; }

    void reject() override;

protected:
    // In the tree of mailboxes, "*" expands or collapses one row, and all rows only with Ctrl.
    bool eventFilter(QObject*, QEvent* event) override;

private:
    // The values are indexes into `book_`, so the constructor must add the pages in this order.
    enum Page { kMailer, kSearch, kMailbox, kConfirm, kFinished };
    // Also the ids of the radio buttons in AskForDestination.
    enum Destination { kCreate, kInbox, kChoose };
    // `source` points into `found_`, so these entries must be gone before `found_` is replaced.
    struct Mailbox {
        TreeNode node;
        const TImportFolder* source;
        std::string path;
    };

    void Show(Page page);
    void Next();
    // Runs `work` on the thread, and then `done` on the main thread.
    void RunOnThread(std::function<void(std::stop_token)> work, std::function<void()> done);
    void Search(const std::filesystem::path& place);
    void AskForPlace(const std::filesystem::path& tried);
    void AddMailboxes(const ImportFolders& folders, TreeNode parent, const std::string& path);
    void StartImport();
    void Import(const std::vector<Mailbox>& mailboxes, std::stop_token stop);
    Result<TMailFolder*> MakeFolder(const std::string& path);
    Ref<FolderHandle> FindDestination(const std::string& path);
    bool AskForDestination(const std::string& path);
    void OfferContacts();
    void ShowReport(const std::string& more = {});

    Services& services_;
    const Ref<TUser> account_;
    // Set by Next. Search and AskForPlace depend on it.
    const TMailboxImportProcessor* processor_ = nullptr;
    std::vector<Mailbox> mailboxes_;
    // With `noPrompt_`, FindDestination follows `lastChoice_` without asking. `isCancelled_`
    // belongs to the main thread: reject sets it, each run clears it at its start, and the step
    // after the run reads it.
    bool noPrompt_ = false, isCancelled_ = false;
    Destination lastChoice_ = kCreate;
    // While the thread runs, only it, and what it has the main thread do, uses these.
    std::vector<std::string> targets_; // The folders that have received mail, as shown to the user.
    FoundMailboxes found_;
    ImportReport report_;
    // In units of kBarSteps. The importing thread writes it and the timer reads it, hence the
    // atomic.
    std::atomic<int> position_ = 0;

    QStackedWidget* book_;
    QButtonGroup clients_;
    QLabel *info_, *box_;
    TMLVGrid* boxes_;
    QCheckBox* prompt_;
    QProgressBar *bar_, *allBar_;
    QPlainTextEdit* reportText_;
    QPushButton *back_, *next_, *cancel_;
    QTimer timer_;
    platform::Thread thread_;
};

TMailboxImporter::TMailboxImporter(Services& services, Ref<TUser> account, QWidget* owner)
    : QDialog(owner), services_(services), account_(std::move(account)) {
    setObjectName("MailboxImporter");
    setWindowTitle(Lng(NamedText::ImporterCaption));
    auto* layout = new QVBoxLayout(this);
    book_ = Add<QStackedWidget>(layout, "Book");
    const auto addPage = [this](const char* name, const QString& text) {
        QVBoxLayout* page = NewPage(name);
        book_->addWidget(page->parentWidget());
        AddText(page, "lText", text);
        return page;
    };

    QVBoxLayout* page = addPage("Mailer", Lng(NamedText::ImporterChooseClient));
    // The id of each button is the index of its processor, which is how Next finds it again.
    for (int index = 0; const TMailboxImportProcessor& processor : ImportProcessors()) {
        const std::string name = "bClient" + std::to_string(index);
        // A single ampersand in a button's caption would mark a shortcut key and not be shown.
        clients_.addButton(Add<QRadioButton>(page, name.c_str(), Lng(processor.name).replace(u'&', "&&")),
                           index++);
    }
    // One button is checked from the start, so checkedId() in Next has a valid id.
    clients_.button(0)->setChecked(true);
    page->addStretch();

    page = addPage("Client search", Lng(NamedText::ImporterPleaseWait));
    info_ = AddText(page, "lInfo");
    page->addStretch();

    page = addPage("Mailbox", Lng(NamedText::ImporterSelectBoxes));
    boxes_ = Add<TMLVGrid>(page, "lBoxes");
    boxes_->setAccessibleName(Lng(NamedText::ImporterSelectBoxes));
    boxes_->SetRightArrowMovesDown(true);
    boxes_->installEventFilter(this);
    page->setStretchFactor(boxes_, 1);
    QHBoxLayout* row = AddRow(page);
    prompt_ = Add<QCheckBox>(row, "cbPrompt", Lng(NamedText::ImporterPrompt));
    row->addStretch();
    AddButton(row, "bSelectAll", Lng(NamedText::BackupSelectAll),
              [this] { boxes_->Nodes().SetCheckedTree(kNoNode, true); });
    AddButton(row, "bDeAll", Lng(NamedText::BackupDeselectAll),
              [this] { boxes_->Nodes().SetCheckedTree(kNoNode, false); });

    page = addPage("Confirm", Lng(NamedText::ImporterInProgress));
    box_ = AddText(page, "lBox");
    bar_ = Add<QProgressBar>(page, "pBar");
    bar_->setMaximum(kBarSteps);
    AddText(page, "lAll", Lng(NamedText::ImporterOverall));
    allBar_ = Add<QProgressBar>(page, "AllBar");
    page->addStretch();

    page = addPage("Finished", Lng(NamedText::ImporterFinished));
    reportText_ = Add<QPlainTextEdit>(page, "mReport");
    reportText_->setReadOnly(true);
    reportText_->setAccessibleName(Lng(NamedText::ImporterFinished));

    row = AddRow(layout);
    row->addStretch();
    back_ = AddButton(row, "bBack", Lng(NamedText::ImporterBack), [this] { Show(kMailer); });
    next_ = AddButton(row, "bNext", {}, [this] { Next(); });
    // AddButton turns auto-default off, so the button for Enter has to be named here.
    next_->setDefault(true);
    cancel_ = AddButton(row, "bCancel", Lng(NamedText::ImporterCancel), [this] { reject(); });
    // Polling keeps the worker from sending the main thread an event for each step of progress.
    connect(&timer_, &QTimer::timeout, this, [this] { bar_->setValue(position_); });
    resize(620, 460);
    Show(kMailer);
}

// Sets up the buttons for a page. Back leads to the choice of the program, from the tree as well
// as from the report. Next is off on the two pages shown while a thread works. Cancel is off
// during a search, because that work does not look at its stop token.
void TMailboxImporter::Show(Page page) {
    book_->setCurrentIndex(page);
    back_->setEnabled(page == kMailbox || page == kFinished);
    next_->setEnabled(page != kSearch && page != kConfirm);
    next_->setText(Lng(page == kFinished ? Text::Close : Text::Next));
    cancel_->setEnabled(page != kFinished && page != kSearch);
    page == kConfirm ? timer_.start(200) : timer_.stop();
}

// Also called for Esc and for closing the window. While the thread runs the dialog stays open and
// only asks it to stop; the step that follows the run decides what to show.
void TMailboxImporter::reject() {
    if (!thread_.Running()) return QDialog::reject();
    isCancelled_ = true;
    cancel_->setEnabled(false);
    thread_.RequestStop();
}

bool TMailboxImporter::eventFilter(QObject*, QEvent* event) {
    const auto* key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event) : nullptr;
    if (!key || key->key() != Qt::Key_Asterisk) return false;
    TXTVNodes& nodes = boxes_->Nodes();
    const TreeNode focused = boxes_->GetFocused();
    if (key->modifiers() & Qt::ControlModifier)
        nodes.Expand(kNoNode);
    else if (focused)
        nodes.IsExpanded(focused) ? nodes.Collapse(focused) : nodes.Expand(focused);
    // The key counts as handled even if no row has the focus, so the tree never acts on it itself.
    return true;
}

void TMailboxImporter::Next() {
    if (book_->currentIndex() == kFinished) return accept();
    if (book_->currentIndex() == kMailbox) return StartImport();
    // Only the first page gets here, because Show disables the button while a thread works.
    processor_ = &ImportProcessors()[clients_.checkedId()];
    info_->setText(Lng(Text::RetrievingMailboxInformationOfPlease, GetLng(processor_->name)));
    Search({});
}

void TMailboxImporter::RunOnThread(std::function<void(std::stop_token)> work, std::function<void()> done) {
    isCancelled_ = false;
    // Both functions are copied into the thread's own, so they outlive this call.
    thread_ = platform::Thread("import", [=, this, alive = QPointer<QObject>(this)](std::stop_token stop) {
        try {
            work(std::move(stop));
        } catch (const std::exception& exception) {
            platform::ReportUncaught("MBoxCvt", &exception);
            // An exception ends the work but not the sequence: it becomes a problem in the report,
            // and `done` still runs.
            report_.AddProblem(exception.what());
        }
        services_.mainQueue.Post([=, this] {
            // The dialog may have been destroyed before the queue gets to this call. The pointer
            // is tested on the main thread, where the dialog is destroyed too.
            if (!alive) return;
            // Must come before `done`, which may start the next run in `thread_`, as OfferContacts
            // does.
            thread_.Join();
            done();
        });
    });
}

// An empty place means the usual ones.
void TMailboxImporter::Search(const std::filesystem::path& place) {
    Show(kSearch);
    // The tree and the mailboxes go first, because the latter point into `found_`.
    boxes_->Clear();
    mailboxes_.clear();
    found_ = {};
    RunOnThread(
        [this, place, home = QDir::homePath().toStdString()](std::stop_token) {
            if (place.empty())
                found_ = processor_->FindMailboxes(home);
            else
                processor_->read(place, found_);
        },
        [this, place] {
            // Esc still reaches reject during a search, although the button is off. What was found
            // is then ignored.
            if (isCancelled_) return Show(kMailer);
            // AskForPlace searches again in the place the user picks, so this goes round until
            // something is found or the user gives up.
            if (found_.folders.empty()) return AskForPlace(place);
            AddMailboxes(found_.folders, kNoNode, {});
            Show(kMailbox);
            boxes_->setFocus();
        });
}

void TMailboxImporter::AskForPlace(const std::filesystem::path& tried) {
    // Whoever cancels one of the questions below is left on the first page.
    Show(kMailer);
    // After the search of the usual places the user is asked for a place at once. Only a place
    // that the user picked is first reported as having nothing.
    if (!tried.empty() && ShowConfirmation(this, {.text = FormatText(processor_->notFound, tried.string()),
                                                  .buttons = Buttons::OkCancel,
                                                  .icon = PromptIcon::Error}) != Answer::Ok)
        return;
    QString place;
    // A processor without file masks reads a folder, the others a file.
    if (processor_->fileMasks.empty()) {
        place = BrowseForFolder(Lng(processor_->title) + QStringLiteral(" \u2013 ") + Lng(processor_->prompt),
                                {}, this);
    } else {
        TOpenDialog dialog;
        dialog.title = Lng(processor_->prompt);
        dialog.filter = Lng(processor_->title) + u'|' +
                        QString::fromStdString(std::string(processor_->fileMasks)) + u'|' +
                        Lng(Text::AllFiles);
        if (dialog.Execute(this)) place = dialog.fileName;
    }
    if (!place.isEmpty()) Search(place.toStdString());
}

void TMailboxImporter::AddMailboxes(const ImportFolders& folders, TreeNode parent, const std::string& path) {
    for (const TImportFolder& folder : folders) {
        const std::string name = FolderNameOf(folder.name);
        // A folder without an import function only groups its children, so it gets no check box
        // and no entry in `mailboxes_`.
        const TreeNode node = boxes_->AddNode(parent, name, bool(folder.import));
        // Paths start with a backslash, because the top level is called with an empty one: B
        // within A is "\A\B".
        if (folder.import) mailboxes_.push_back({node, &folder, path + "\\" + name});
        AddMailboxes(folder.children, node, path + "\\" + name);
    }
}

void TMailboxImporter::StartImport() {
    // The checks are read here, on the main thread, and the worker gets its own copy of the
    // result.
    std::vector<Mailbox> checked = mailboxes_;
    std::erase_if(checked, [&](const Mailbox& mailbox) { return !boxes_->Nodes().IsChecked(mailbox.node); });
    if (checked.empty()) return ShowMessage(this, Lng(Text::NoBoxesSelectedToBe), PromptIcon::Error);
    // Without prompting, `lastChoice_` below decides, so missing folders are simply created.
    noPrompt_ = !prompt_->isChecked();
    lastChoice_ = kCreate;
    report_ = {};
    targets_.clear();
    allBar_->setRange(0, int(checked.size()));
    Show(kConfirm);
    RunOnThread([this, checked](std::stop_token stop) { Import(checked, std::move(stop)); },
                [this] { OfferContacts(); });
}

// Runs on the worker thread. Each mailbox first gets its folder from the main thread and is then
// read here through a sink.
void TMailboxImporter::Import(const std::vector<Mailbox>& mailboxes, std::stop_token stop) {
    for (int index = 0; const Mailbox& mailbox : mailboxes) {
        // Changes widgets and may open dialogs, so it has to run on the main thread.
        const auto begin = [&] {
            box_->setText(Lng(NamedText::ImporterProcessing) + QString::fromStdString(mailbox.source->name));
            // Counts the mailboxes that are behind us: with three of them the bar shows 0, 1 and
            // 2.
            allBar_->setValue(index++);
            return FindDestination(mailbox.path);
        };
        const auto folder = CallBorrowing(services_.mainQueue, begin, stop);
        // There are two levels of failure. No result at all, or a stop request, ends the import as
        // cancelled; a null folder inside the result skips just this mailbox.
        if (!folder || stop.stop_requested()) return report_.AddProblem(GetLng(NamedText::ImporterCancelled));
        if (!*folder) continue;
        ImportSink sink(services_.actions, *folder, mailbox.path, report_, stop);
        sink.onProgress = [this](std::uint64_t position, std::uint64_t maximum) {
            // Multiplying first keeps the fraction: 500 of 2000 gives 250. The lower limit of 1
            // avoids a division by zero for an empty mailbox.
            position_ = int(position * kBarSteps / std::max<std::uint64_t>(maximum, 1));
        };
        // If Run returns false, the remaining mailboxes are not tried either.
        if (!sink.Run(mailbox.source->import)) return;
    }
}

// In an account on a server, the folder is made there.
Result<TMailFolder*> TMailboxImporter::MakeFolder(const std::string& path) {
    auto* mailboxes = services_.interfaces.Find<ServerMailboxes>();
    // The local folder is made from the path that MakePath returns, not from the one asked for. If
    // there is no ServerMailboxes, the path is used as it is.
    const Result<std::string> made = mailboxes ? mailboxes->MakePath(*account_, path, this) : path;
    return made ? services_.store.MakeFolder(*made, *account_) : made.error();
}

// Returns null for a mailbox that is to be skipped.
Ref<FolderHandle> TMailboxImporter::FindDestination(const std::string& path) {
    // Called by Import but run on the main thread. A folder that already has the path is used
    // without a question. Otherwise the loop goes on until there is a folder or the mailbox is
    // skipped.
    MailStore& store = services_.store;
    const auto skip = [&](const std::string& reason) {
        report_.AddProblem(path + ": " + reason);
        return nullptr;
    };
    const std::string notChosen = GetLng(NamedText::ImporterNoDestination);
    // The account can be removed while the import runs, so this is tested for each mailbox.
    if (account_->GetRemovalToken().stop_requested()) return skip(notChosen);
    TMailFolder* folder = store.Folders(*account_).FindByPath(path);
    while (!folder) {
        if (!noPrompt_ && !AskForDestination(path)) return skip(notChosen);
        if (lastChoice_ == kChoose) {
            folder = SelectFolder(this, store, store.Folders(*account_).Inbox());
            // Back to the question if the user closes the folder selector. With "apply to all"
            // still in force, the loop would open the selector again and again with no way out.
            if (!folder) noPrompt_ = false;
            continue;
        }
        // An empty path is passed for kInbox.
        const auto made = MakeFolder(lastChoice_ == kCreate ? path : "");
        if (!made) return skip(made.error().text);
        folder = *made;
    }
    if (folder->IsVirtual()) return skip(GetLng(NamedText::VirtualFolderImportNotSupported));
    // Another program's unsent mail must not leave with the next delivery unseen.
    if (folder->GetStandardFolder() == StandardFolder::Outbox && lastChoice_ != kChoose) {
        const auto made = MakeFolder(GetLng(NamedText::ImporterOutboxName));
        if (!made) return skip(made.error().text);
        folder = *made;
    }
    std::string shown = folder->GetDisplayName();
    // Builds the text from the inside out: B within A is shown as "A > B", with the account's name
    // in front unless it is the root account.
    for (const TMailFolder* above = folder->Parent(); above && !above->IsRoot(); above = above->Parent())
        shown = above->GetDisplayName() + " > " + shown;
    if (!folder->Account().IsRoot()) shown = folder->Account().GetName() + " > " + shown;
    // Several mailboxes may end up in one folder, which is listed once.
    if (std::ranges::find(targets_, shown) == targets_.end()) targets_.push_back(shown);
    return folder->Handle();
}

// Returns false on cancel and then leaves the last choice and the prompting unchanged. The last
// choice is offered again as the default.
bool TMailboxImporter::AskForDestination(const std::string& path) {
    OkCancelDialog dialog(this, "Folder_Query", Lng(NamedText::ImporterNoDestination));
    QVBoxLayout* layout = &dialog.Content();
    AddText(layout, "lText", Lng(NamedText::ImporterAskDestination, path));
    QButtonGroup choices;
    choices.addButton(Add<QRadioButton>(layout, "rbCreate", Lng(NamedText::ImporterCreateFolder)), kCreate);
    choices.addButton(Add<QRadioButton>(layout, "rbInbox", Lng(NamedText::ImporterUseInbox)), kInbox);
    choices.addButton(Add<QRadioButton>(layout, "rbChoose", Lng(NamedText::ImporterChooseFolder)), kChoose);
    choices.button(lastChoice_)->setChecked(true);
    const auto* toAll = Add<QCheckBox>(layout, "cbAll", Lng(NamedText::ImporterApplyToAll));
    if (!dialog.Run()) return false;
    lastChoice_ = Destination(choices.checkedId());
    noPrompt_ = toAll->isChecked();
    return true;
}

void TMailboxImporter::OfferContacts() {
    auto* books = services_.interfaces.Find<addrbook::AddressBooks>();
    // The question comes last, so it is asked only if the import was not cancelled, there are
    // address books and some store has contacts. In all other cases the report follows directly.
    if (isCancelled_ || !books || std::ranges::none_of(found_.outlookStores, &TMyMsOutlook::HasContacts) ||
        !AskToConfirm(this, GetLng(Text::DoYouWishToImport), Buttons::OkCancel, Answer::Ok))
        return ShowReport();
    // Carries the result from the worker to the step after it. It is shared because this function
    // has returned long before either of them ends.
    const auto text = std::make_shared<std::string>();
    RunOnThread(
        [this, books, text](std::stop_token stop) {
            std::vector<addrbook::TAddressItem> contacts;
            for (const TMyMsOutlook& store : found_.outlookStores)
                std::ranges::move(store.ReadContacts(), std::back_inserter(contacts));
            // The progress function returns false once a stop is requested.
            const auto report =
                addrbook::ImportContacts(std::move(contacts), *books->ResolveAddressBook(account_.get()),
                                         {.progress = [&](std::size_t) { return !stop.stop_requested(); }});
            *text = "\n\n" + (report ? report->ToText() : report.error().text);
        },
        [this, text] { ShowReport(*text); });
}

void TMailboxImporter::ShowReport(const std::string& more) {
    constexpr std::size_t kMaxTargets = 20;
    std::string places;
    // The loop goes one step past the limit to add the ellipsis: 20 folders are all listed, while
    // 25 give 20 names and the ellipsis.
    for (std::size_t i = 0; i < targets_.size() && i <= kMaxTargets; ++i)
        places += "\n    " + (i < kMaxTargets ? targets_[i] : "\u2026");
    if (!places.empty()) places = "\n\n" + GetLng(NamedText::ImporterPlaces) + places;
    reportText_->setPlainText(
        QString::fromStdString(report_.ToText(ImportReport::kMaxProblems) + places + more));
    Show(kFinished);
    // The button now reads Close, so the keyboard can end the dialog at once.
    next_->setFocus();
}

}

void ExecuteMailboxImporter(Services& services, Ref<TUser> account, QWidget* owner) {
    // exec() returns only when the dialog has closed, so the temporary object lives as long as it
    // is needed.
    TMailboxImporter(services, std::move(account), owner).exec();
}

}
