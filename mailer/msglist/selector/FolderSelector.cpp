/*
 * Runs a modal dialog around a FolderView and turns what the user picks into a FolderChoice.
 * SelectFolders() builds the dialog, waits in exec() and reads the result before deleting it. The
 * request's flags act through two tests: IsFolderListed() decides which rows appear,
 * IsFolderChoosable() which of them may be the answer or get a check box. Whether the request has
 * a `checked` list settles at the start whether rows carry boxes, and that changes what Enter and
 * an activated row do and how the result is gathered.
 */
#include "msglist/selector/FolderSelector.h"

#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QPointer>
#include <QPushButton>
#include <QVBoxLayout>

#include "msglist/selector/FolderView.h"
#include "msglist/selector/TextNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FormPlacement.h"

namespace mailer {

namespace {

constexpr QSize kFirstSize(460, 520);
constexpr char kFormName[] = "FolderSelector";

NewFolderDialog newFolderDialog;

bool IsKind5(const TMailFolder& folder) {
    return !folder.IsImap() && !folder.IsVirtual() &&
           !folder.Account().Get(AccountProperty::FolderIconKind).empty();
}

class TFolderSelector final : public QDialog {
public:
    TFolderSelector(QWidget* owner, MailStore& store, const FolderRequest& request);

    FolderChoice Choice() const;
    // OK, Enter in the tree and an activated row all come through here, so none of them closes the
    // dialog while a required folder is missing.
    void accept() override {
        if (CanAccept()) QDialog::accept();
    }

protected:
    // Where one folder is chosen, Enter chooses it. The tree would open or close a folder that has others
    // below.
    bool eventFilter(QObject*, QEvent* event) override {
        const int key = event->type() == QEvent::KeyPress ? static_cast<QKeyEvent*>(event)->key() : 0;
        if (checkMode_ || (key != Qt::Key_Return && key != Qt::Key_Enter)) return false;
        // Enter is swallowed even if accept() refuses, or the tree would still toggle the row.
        accept();
        return true;
    }

private:
    bool Has(FolderSelectorFlag flag) const { return flags_ & flag; }
    void FillTree(const FolderRequest& request);
    void AddButtons();
    TMailFolder* ChosenFolder() const;
    bool CanAccept() const { return !Has(sfRequireFolder) || ChosenFolder(); }
    void CheckEach(const std::function<bool(const TMailFolder&)>& checked);

    const std::uint32_t flags_;
    const bool checkMode_;
    bool toClipboard_ = false;
    FolderView* tree_;
    QCheckBox* subfolders_;
};

TFolderSelector::TFolderSelector(QWidget* owner, MailStore& store, const FolderRequest& request)
    : QDialog(owner),
      flags_(request.flags),
      checkMode_(request.checked.has_value()),
      tree_(new FolderView(store)),
      subfolders_(new QCheckBox(Lng(NamedText::SelectFolderSubfolders))) {
    setObjectName(kFormName);
    setWindowTitle(request.caption.isEmpty() ? Lng(NamedText::SelectFolderCaption) : request.caption);
    auto* column = new QVBoxLayout(this);
    column->addWidget(tree_);
    column->addWidget(subfolders_);
    subfolders_->setObjectName("cbSubfolders");
    subfolders_->setChecked(request.subfolders);
    subfolders_->setVisible(Has(sfSubfoldersBox));
    // Filled before the buttons are made, because AddButtons() ends by setting their state from
    // the current folder.
    FillTree(request);
    AddButtons();
    connect(tree_, &TXTreeView::ItemActivated, this, [this] {
        if (!checkMode_) accept();
    });
    tree_->installEventFilter(this);
    tree_->setFocus();
    resize(kFirstSize);
    LoadFormSizes(*this, kFormName);
    connect(this, &QDialog::finished, this, [this] { SaveFormSizes(*this, kFormName); });
}

void TFolderSelector::FillTree(const FolderRequest& request) {
    tree_->Columns().AddColumn(FolderColumn::Name);
    if (Has(sfViewModeColumn)) tree_->Columns().AddColumn(FolderColumn::ViewMode);
    tree_->SetShowHeader(Has(sfViewModeColumn));

    FolderView::TreeOptions options{.expandAsStored = Has(sfExpandAsTree)};
    const Ref<TUser> only(Has(sfOneAccount) && request.initial ? &request.initial->Account() : nullptr);
    // The tree keeps this test and runs it again when the store changes, so it holds copies of the
    // flags and the account. A null `only` sets no limit on accounts.
    options.isListed = [flags = flags_, only](const TMailFolder& folder) {
        return (!only || &folder.Account() == only.get()) && IsFolderListed(folder, flags);
    };
    if (checkMode_)
        options.hasCheckBox = [flags = flags_](const TMailFolder& folder) {
            return IsFolderChoosable(folder, flags);
        };
    tree_->ShowTree(std::move(options));

    if (checkMode_) {
        CheckEach([&](const TMailFolder& folder) {
            // sfCheckAll wins over sfMarkByViewMode, and either one makes the given list
            // irrelevant.
            if (Has(sfCheckAll)) return true;
            if (Has(sfMarkByViewMode))
                return !request.viewMode.empty() && ViewModeNameOf(folder) == request.viewMode;
            return std::ranges::find(*request.checked, &folder) != request.checked->end();
        });
        if (!Has(sfCheckAll)) tree_->Nodes().ExpandToChecked();
        // An account's box stands for its folders.
        connect(tree_, &TXTreeView::ItemChecked, this, [this](TreeNode node, bool checked) {
            // This handler is connected after the initial marks, so those can't spread from an
            // account to its folders.
            const TMailFolder* folder = tree_->FolderAt(node);
            if (folder && folder->IsRoot()) tree_->Nodes().SetCheckedTree(node, checked);
        });
    }
    if (request.initial) tree_->SelectFolder(*request.initial);
}

// Asks the test about each row that has a box; rows without one, such as folders that aren't
// choosable, are left alone. The callback returns true to keep the walk going.
void TFolderSelector::CheckEach(const std::function<bool(const TMailFolder&)>& checked) {
    TXTVNodes& nodes = tree_->Nodes();
    const TreeUpdate update(nodes);
    nodes.ForEachNode([&](TreeNode node) {
        const TMailFolder* folder = tree_->FolderAt(node);
        if (folder && nodes.HasCheckBox(node)) nodes.SetChecked(node, checked(*folder));
        return true;
    });
}

void TFolderSelector::AddButtons() {
    auto* box = new QDialogButtonBox;
    const auto add = [&](const char* name, TextId caption, QDialogButtonBox::ButtonRole role, auto action) {
        QPushButton* button = box->addButton(Lng(caption), role);
        button->setObjectName(name);
        // Without this, a focused button would become the default one and take Enter from OK.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, action);
        return button;
    };
    QPushButton* ok = add("bOK", Text::OkButton, QDialogButtonBox::AcceptRole, [this] { accept(); });
    ok->setDefault(true);
    add("bCancel", Text::Cancel, QDialogButtonBox::RejectRole, [this] { reject(); });
    QPushButton* create = nullptr;
    if (newFolderDialog && !Has(sfNoNewButton))
        create = add("bNew", NamedText::SelectFolderNew, QDialogButtonBox::ResetRole, [this] {
            TMailFolder* parent = tree_->Current();
            // newFolderDialog may run its own event loop, during which the tree can be destroyed
            // together with this dialog.
            const QPointer alive(tree_);
            const TMailFolder* made = parent ? newFolderDialog(this, *parent) : nullptr;
            if (!alive) return;
            if (made) tree_->SelectFolder(*made);
            tree_->setFocus();
        });
    if (checkMode_) {
        add("bSelectAll", NamedText::SelectFolderAll, QDialogButtonBox::ResetRole,
            [this] { CheckEach([](const TMailFolder&) { return true; }); });
        add("bUnselectAll", NamedText::SelectFolderNone, QDialogButtonBox::ResetRole,
            [this] { CheckEach([](const TMailFolder&) { return false; }); });
    }
    if (Has(sfClipboardButton)) {
        QPushButton* button =
            add("bClipboard", NamedText::SelectFolderClipboard, QDialogButtonBox::ActionRole, [this] {
                // Set before closing, since Choice() reads it after exec() returns.
                // QDialog::accept() skips CanAccept(), so this button also works with no choosable
                // folder, and the choice's folder may then be null.
                toClipboard_ = true;
                QDialog::accept();
            });
        button->setToolTip(Lng(NamedText::SelectFolderClipboardHint));
        button->setShortcut(QKeySequence(Qt::CTRL | Qt::Key_Insert));
    }
    layout()->addWidget(box);

    const auto update = [this, ok, create] {
        ok->setEnabled(CanAccept());
        const TMailFolder* parent = tree_->Current();
        if (create) create->setEnabled(parent && parent->Account().IsAccessible());
    };
    connect(tree_, &TXTreeView::SelectionChanged, this, update);
    // The selection was made before the connection, so the first state has to be set by hand.
    update();
}

TMailFolder* TFolderSelector::ChosenFolder() const {
    TMailFolder* folder = tree_->Current();
    // The flags are then tested on the Inbox and not on the account: with sfImapOnly, a selected
    // account whose Inbox isn't IMAP yields null.
    if (folder && folder->IsRoot() && !Has(sfAccountAsRoot)) folder = folder->Tree().Inbox();
    return folder && IsFolderChoosable(*folder, flags_) ? folder : nullptr;
}

FolderChoice TFolderSelector::Choice() const {
    FolderChoice choice{
        .folder = ChosenFolder(), .subfolders = subfolders_->isChecked(), .toClipboard = toClipboard_};
    if (!checkMode_) return choice;
    const TXTVNodes& nodes = tree_->Nodes();
    // `all` starts true only under sfAllAsNil, and the first empty box clears it, which also ends
    // the walk. If it survives, both lists stay empty.
    choice.all = Has(sfAllAsNil);
    nodes.ForEachNode([&](TreeNode node) {
        if (nodes.HasCheckBox(node) && !nodes.IsChecked(node)) choice.all = false;
        return choice.all;
    });
    if (choice.all) return choice;
    choice.checked = tree_->CheckedFolders();
    nodes.ForEachNode([&](TreeNode node) {
        TMailFolder* folder = nodes.IsChecked(node) ? tree_->FolderAt(node) : nullptr;
        if (folder && folder->IsRoot()) choice.accounts.push_back(folder);
        return true;
    });
    if (choice.checked.empty() && Has(sfRequireFolder) && choice.folder) choice.checked = {choice.folder};
    return choice;
}

}

bool IsFolderChoosable(const TMailFolder& folder, std::uint32_t flags) {
    if (folder.IsRoot()) return true;
    // Collects the flags that would rule this folder out. A folder that is IMAP, not virtual, not
    // in the root account and not kind 5 gives 0x4 | 0x40 = 0x44; flags of 0x5 share bit 0x4 with
    // that, so it can't be chosen.
    const std::uint32_t excluding =
        (folder.IsImap() ? sfNoImap : sfImapOnly) | (folder.IsVirtual() ? sfNoVirtual : sfVirtualOnly) |
        (folder.Account().IsRoot() ? +sfNoSharedFolders : 0u) | (IsKind5(folder) ? +sfNoKind5 : 0u);
    return !(flags & excluding);
}

// Hides less than IsFolderChoosable() refuses: with sfNoImap an IMAP folder keeps its row but
// can't be chosen. In turn, sfNoOutbox is tested here alone.
bool IsFolderListed(const TMailFolder& folder, std::uint32_t flags) {
    if (flags & sfNoKind5 && IsKind5(folder)) return false;
    if (folder.IsRoot()) return !(flags & sfAccessibleOnly) || folder.Account().IsAccessible();
    if (flags & sfNoOutbox && folder.GetStandardFolder() == StandardFolder::Outbox) return false;
    return !(flags & sfNoVirtual && folder.IsVirtual());
}

void SetNewFolderDialog(NewFolderDialog dialog) { newFolderDialog = std::move(dialog); }

std::optional<FolderChoice> SelectFolders(QWidget* owner, MailStore& store, const FolderRequest& request) {
    const QPointer<TFolderSelector> dialog = new TFolderSelector(owner, store, request);
    const bool accepted = dialog->exec() == QDialog::Accepted;
    if (!dialog) return std::nullopt; // The owner was closed meanwhile.
    // Owns the dialog from here on. The result is built before this goes out of scope, so Choice()
    // still has a live tree.
    const std::unique_ptr<TFolderSelector> finished(dialog);
    return accepted ? std::optional(dialog->Choice()) : std::nullopt;
}

TMailFolder* SelectFolder(QWidget* owner, MailStore& store, const TMailFolder* initial,
                          const QString& caption) {
    // The default flags hold sfRequireFolder, so an accepted dialog has a folder and null means
    // cancel.
    const auto choice = SelectFolders(owner, store, {.initial = initial, .caption = caption});
    return choice ? choice->folder : nullptr;
}

}
