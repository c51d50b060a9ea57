/*
 * Puts the questions about server folders to the user and turns the answers into tasks or local
 * removals. Creating and renaming share one dialog: each function narrows the list of parents,
 * shows the dialog, then builds a task from the typed name and the chosen index and returns it for
 * the caller to run. Folder names are shown decoded, while raw names serve for comparison. The
 * last function works on local folders alone: it finds the obsolete ones, asks once for the whole
 * set and removes them.
 */
#include "imap/ui/FolderDialogs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

#include "core/OneLine.h"
#include "core/UserPrompts.h"
#include "imap/folders/TreeSync.h"
#include "imap/ui/TextNames.h"
#include "message/charsets/ImapNames.h"
#include "store/folders/MailStore.h"
#include "ui/base/Counts.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::imap {

namespace {

// A dialog that asks for a name and a parent folder.
class NameDialog final : public QDialog {
public:
    // Fills the box in the order of `folders`, so an index in the box is also an index in the
    // caller's vector. Callers rely on this after Ask and must not change the vector once the
    // dialog exists. They also add the box to the form themselves, each at its own place.
    NameDialog(QWidget* owner, const char* objectName, TextId caption,
               const std::vector<ServerFolder>& folders, const std::string& rawParent)
        : QDialog(owner) {
        setObjectName(objectName);
        setWindowTitle(Lng(caption));
        name->setObjectName("eName");
        name->setMinimumWidth(280);
        parents->setObjectName("cbParent");
        parents->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        for (const ServerFolder& folder : folders)
            parents->addItem(folder.rawName.empty() ? Lng(NamedText::ImapRootChoice)
                                                    : QString::fromStdString(ImapUTF7Decode(folder.rawName)));
        const auto chosen = std::ranges::find(folders, rawParent, &ServerFolder::rawName);
        if (chosen != folders.end()) parents->setCurrentIndex(static_cast<int>(chosen - folders.begin()));
        form->addRow(Lng(NamedText::ImapNameLabel), name);
    }

    // Returns the name, which is empty if the user cancels.
    std::string Ask() {
        // The buttons are added here and not in the constructor, so that they come below the rows
        // the callers add in between. Ask therefore has to come last.
        auto* buttons = new QDialogButtonBox;
        QPushButton* ok = buttons->addButton(Lng(NamedText::ImapButtonOk), QDialogButtonBox::AcceptRole);
        ok->setObjectName("bOK");
        ok->setDefault(true);
        buttons->addButton(Lng(Text::Cancel), QDialogButtonBox::RejectRole)->setObjectName("bCancel");
        form->addRow(buttons);
        form->setSizeConstraint(QLayout::SetFixedSize);
        // A name of blanks is trimmed to nothing and keeps OK off, so an empty result can only
        // mean that the user cancelled.
        const auto enable = [=, this] { ok->setEnabled(!name->text().trimmed().isEmpty()); };
        // textChanged reports only changes, so the state for the initial text is worked out once
        // here.
        enable();
        connect(name, &QLineEdit::textChanged, this, enable);
        // With the delimiter "/", the name "a/b" shows an error and leaves the dialog open. An
        // empty delimiter needs its own test, because every string contains the empty string.
        connect(buttons, &QDialogButtonBox::accepted, this, [this] {
            // It would put the folder on another level.
            if (delimiter.empty() || !name->text().contains(QString::fromStdString(delimiter)))
                return accept();
            ShowError(this,
                      Error(ErrorKind::Invalid, FormatText(NamedText::ImapNameHasDelimiter, delimiter)));
            name->setFocus();
        });
        connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
        return exec() == Accepted ? name->text().trimmed().toStdString() : std::string();
    }

    QFormLayout* const form = new QFormLayout(this);
    QLineEdit* const name = new QLineEdit;
    QComboBox* const parents = new QComboBox;
    std::string delimiter; // The name must not contain it.
};

template <class Button>
Button* MakeChoice(const char* name, TextId caption, bool isChecked) {
    auto* button = new Button(Lng(caption));
    button->setObjectName(name);
    button->setChecked(isChecked);
    return button;
}

}

TreeTask AskToCreateFolder(QWidget* owner, const std::string& rawRoot, std::vector<ServerFolder> parents,
                           const std::string& rawParent) {
    // A folder without a delimiter can have no subfolders. Such entries must go before the dialog
    // is built, or its indexes would not match the vector.
    std::erase_if(parents, [](const ServerFolder& each) { return each.delimiter.empty(); });
    NameDialog dialog(owner, "NewImapFld", NamedText::ImapNewFolderCaption, parents, rawParent);
    // Also false if the wanted parent has just been dropped; the dialog then starts with the
    // choice for the root.
    const bool hasParent = std::ranges::count(parents, rawParent, &ServerFolder::rawName) != 0;
    auto* below = MakeChoice<QRadioButton>("rbSub", NamedText::ImapAsSubfolder, hasParent);
    auto* subscribe = MakeChoice<QCheckBox>("cbSubscribe", NamedText::ImapSubscribeToIt, true);
    dialog.form->addRow(MakeChoice<QRadioButton>("rbRoot", NamedText::ImapAtRoot, !hasParent));
    dialog.form->addRow(below);
    dialog.form->addRow(QString(), dialog.parents);
    dialog.form->addRow(subscribe);
    below->setEnabled(!parents.empty());
    // toggled is sent only on a change, so the initial state is set by hand.
    dialog.parents->setEnabled(hasParent);
    dialog.parents->setAccessibleName(below->text());
    QObject::connect(below, &QRadioButton::toggled, dialog.parents, &QWidget::setEnabled);
    if (!parents.empty()) dialog.delimiter = parents.front().delimiter;
    std::string name = dialog.Ask();
    if (name.empty()) return nullptr;
    if (!below->isChecked()) return MakeCreateFolderTask(rawRoot, {name, rawRoot, subscribe->isChecked()});
    const ServerFolder& parent = parents[static_cast<std::size_t>(dialog.parents->currentIndex())];
    // Builds the full path in decoded form: parent "Work", delimiter "/" and name "2020" give
    // "Work/2020". The field that holds the root in the other case therefore stays empty.
    name = ImapUTF7Decode(parent.rawName) + parent.delimiter + name;
    return MakeCreateFolderTask(rawRoot, {name, {}, subscribe->isChecked()});
}

TreeTask AskToRenameFolder(QWidget* owner, const std::string& rawRoot, std::vector<ServerFolder> parents,
                           ServerFolder folder) {
    // A folder cannot move into its own branch, so it is dropped with everything below it. The
    // added delimiters keep the match to whole levels: for "Work", both "Work/" and "Work/2020/"
    // start with "Work/", but "Workshop/" does not.
    std::erase_if(parents, [&](const ServerFolder& each) {
        return each.delimiter.empty() ||
               (each.rawName + each.delimiter).starts_with(folder.rawName + folder.delimiter);
    });
    // The empty entry stands for the top level: its name and delimiter add nothing to the new raw
    // name. It also means that the box is never empty, so the index read after Ask is valid even
    // on a cancel.
    parents.insert(parents.begin(), ServerFolder());
    const auto [rawParent, oldName] = SplitMailboxName(folder.rawName, folder.delimiter);
    NameDialog dialog(owner, "ImapFldRenamer", NamedText::ImapRenameCaption, parents, rawParent);
    dialog.form->addRow(Lng(NamedText::ImapParentLabel), dialog.parents);
    dialog.name->setText(QString::fromStdString(oldName));
    dialog.name->selectAll();
    dialog.delimiter = folder.delimiter;
    const std::string name = dialog.Ask();
    const ServerFolder& parent = parents[static_cast<std::size_t>(dialog.parents->currentIndex())];
    const std::string newRawName = parent.rawName + parent.delimiter + ImapUTF7Encode(name);
    return name.empty() || newRawName == folder.rawName
               ? nullptr
               : MakeRenameFolderTask(rawRoot, folder.rawName, newRawName);
}

Status OfferToRemoveObsoleteFolders(MailStore& store, const TUser& account, const FolderListing& listing,
                                    UserPrompts& prompts) {
    constexpr std::size_t kMaxNamed = 15;
    if (account.GetRemovalToken().stop_requested()) return {};
    // Numbers are kept instead of pointers because folders may vanish while the question is open.
    std::vector<std::uint32_t> numbers;
    std::vector<std::string> names;
    for (const TMailFolder* folder : FindObsoleteFolders(store.Folders(account), listing)) {
        numbers.push_back(folder->Number());
        if (names.size() < kMaxNamed) names.push_back(OnOneLine(folder->GetDisplayPath(), kMostPathBytes));
    }
    if (numbers.empty()) return {};
    // Of 20 folders, 15 are named and the last line counts the other 5. The count is taken before
    // that line is added to `names`.
    if (numbers.size() > kMaxNamed)
        names.push_back(FormatText(NamedText::ImapAndMore,
                                   CountText(std::ssize(numbers) - std::ssize(names)).toStdString()));
    const Prompt question{.text = GetLng(NamedText::ImapAskRemoveObsolete),
                          .buttons = Buttons::YesNo,
                          .icon = PromptIcon::Warning,
                          .preset = Answer::No,
                          .details = GetLng(NamedText::ImapObsoleteFolders) + "\n" + Join(names, "\n")};
    if (prompts.Ask(question) != Answer::Yes) return {};
    // A folder that has gone in the meantime is skipped. The first failure ends the loop, and the
    // folders after it are not tried.
    for (const std::uint32_t number : numbers)
        if (TMailFolder* folder = store.FindFolderByNumber(number))
            if (auto removed = folder->Tree().Remove(*folder); !removed) return removed;
    return {};
}

}
