/*
 * Lets the user edit the stored value lists in memory and writes them back only when the dialog is
 * saved. A row of the grid stands for the entry with the same index, and the settings below the
 * grid belong to the current row. The settings and the sub-dialogs both work on a copy of a list
 * and hand it to Store, which keeps the entry, its state and its row in step. Save checks the
 * entries that are not deleted and rewrites the store from them.
 */
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPushButton>
#include <QTableWidget>

#include "cardfile/ListStore.h"
#include "cardfile/ui/Controls.h"
#include "cardfile/ui/ListDialogs.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/Services.h"

namespace mailer::cardfile {

namespace {

class Tfm_CfLists final : public OkCancelDialog {
public:
    Tfm_CfLists(Services& services, QWidget* owner, std::vector<TListData> lists)
        : OkCancelDialog(owner, "fm_CfLists", Lng(NamedText::CfLists)), services_(services) {
        OkButton().setText(Lng(NamedText::CfSave));
        canAccept = [this] { return Save(); };
        grid_->setAccessibleName(windowTitle());
        grid_->horizontalHeader()->setSectionResizeMode(0, QHeaderView::Stretch);
        Content().addLayout(
            Line({{grid_, 1},
                  Column(
                      {MakeButton("bNew", NamedText::CfNew, [this] { AddNew(); }),
                       MakeButton("bDelete", NamedText::CfDelete, [this] { ToggleDeleted(); }),
                       MakeButton(
                           "bStructure", NamedText::CfStructure,
                           [this] { Change([this](TListData& list) { EditListStructure(this, list); }); }),
                       MakeButton("bData", NamedText::CfData,
                                  [this] { Change([this](TListData& list) { EditListData(this, list); }); }),
                       MakeButton("bTest", NamedText::CfTest,
                                  [this] { Change([this](TListData& list) { TestList(this, list); }); }),
                       kGap})}),
            1);
        auto* form = new QFormLayout;
        form->addRow(Lng(Text::MailboxNameColumn), name_);
        form->addRow(Lng(Text::Scope), scope_);
        form->addRow(Lng(NamedText::CfInfo), info_);
        form->addRow(Lng(NamedText::CfKeyField), keyField_);
        form->addRow(QString(), readOnly_);
        Content().addLayout(form);

        // The rows are filled before currentCellChanged is connected, so ShowSettings first runs
        // when a cell is selected below.
        for (TListData& list : lists) entries_.push_back({std::move(list), State::Unchanged});
        for (int row = 0; row < std::ssize(entries_); ++row) ShowRow(row);
        connect(grid_, &QTableWidget::currentCellChanged, this, &Tfm_CfLists::ShowSettings);
        // These signals report only what the user does. ShowSettings fills the same controls from
        // code, and with textChanged or toggled it would store half-filled settings into the
        // entry.
        for (QLineEdit* edit : {name_, scope_, info_})
            connect(edit, &QLineEdit::textEdited, this, &Tfm_CfLists::StoreSettings);
        connect(readOnly_, &QCheckBox::clicked, this, &Tfm_CfLists::StoreSettings);
        connect(keyField_, &QComboBox::activated, this, &Tfm_CfLists::StoreSettings);
        // Current() needs at least one entry, so an empty store starts with a new list.
        entries_.empty() ? AddNew() : grid_->setCurrentCell(0, 0);
        resize(640, 460);
    }

protected:
    // A list is made in several steps, so Enter after its name does not save and close.
    void keyPressEvent(QKeyEvent* event) override {
        const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
        // Enter is dropped only while a line edit has the focus; otherwise it goes on to the base
        // class.
        if (!isEnter || !qobject_cast<QLineEdit*>(focusWidget())) OkCancelDialog::keyPressEvent(event);
    }

private:
    // The order matters: ShowRow uses the value minus one as an index into its captions. Deleted
    // is 3, so it takes caption 2. Unchanged has no caption.
    enum class State { Unchanged, Modified, New, Deleted, Undeleted };
    struct Entry {
        TListData list;
        State state;
    };

    // Without a current cell currentRow() is -1, which falls back to the first entry. The
    // reference does not outlive a growth of entries_.
    Entry& Current() { return entries_[std::max(0, grid_->currentRow())]; }

    void ShowRow(int row) {
        constexpr TextId kStates[] = {NamedText::CfModified, NamedText::CfStateNew, NamedText::CfStateDeleted,
                                      NamedText::CfStateUndeleted};
        const auto& [list, state] = entries_[row];
        SetRow(*grid_, row,
               {ToQt(list.key.name),
                state == State::Unchanged ? QString() : Lng(kStates[static_cast<int>(state) - 1]),
                ToQt(list.key.scope),
                Lng(list.isReadOnly ? NamedText::SFormsParamPresented : NamedText::SFormsParamAbsent)});
    }

    void ShowSettings() {
        const TListData& list = Current().list;
        name_->setText(ToQt(list.key.name));
        scope_->setText(ToQt(list.key.scope));
        info_->setText(ToQt(list.info));
        readOnly_->setChecked(list.isReadOnly);
        keyField_->clear();
        for (const ListField& field : list.fields) keyField_->addItem(ToQt(field.name));
        keyField_->setCurrentIndex(list.keyField);
    }

    // The list comes by value, so a caller may pass Current().list itself. Only Unchanged turns
    // into Modified, and only if something differs; New, Deleted and Undeleted stay as they are.
    void Store(TListData list) {
        Entry& entry = Current();
        if (list != entry.list && entry.state == State::Unchanged) entry.state = State::Modified;
        entry.list = std::move(list);
        ShowRow(static_cast<int>(&entry - entries_.data()));
    }

    // Starts from the stored list, so the parts without a control here survive. An empty key field
    // box has the index -1, which is stored as 0.
    void StoreSettings() {
        TListData list = Current().list;
        list.key = {name_->text().trimmed().toStdString(), scope_->text().trimmed().toStdString()};
        list.info = info_->text().toStdString();
        list.isReadOnly = readOnly_->isChecked();
        list.keyField = std::max(0, keyField_->currentIndex());
        Store(std::move(list));
    }

    // The dialogs change their list only after OK. After Cancel the copy still equals the entry,
    // so Store leaves the state alone and the result of the dialog is not needed. The settings are
    // shown again because a new structure can change the names in the key field box.
    void Change(const std::function<void(TListData&)>& edit) {
        TListData list = Current().list;
        edit(list);
        Store(std::move(list));
        ShowSettings();
    }

    void AddNew() {
        entries_.push_back({{.key = {"---", "default"}, .fields = {{"text"}}}, State::New});
        // The index of the new entry equals the old row count, so this adds the row that is
        // selected next.
        ShowRow(grid_->rowCount());
        grid_->setCurrentCell(grid_->rowCount() - 1, 0);
        name_->setFocus();
        name_->selectAll();
    }

    // Nothing is removed here, so a deletion can be taken back with the data intact. An unchanged
    // list goes to Deleted, then to Undeleted, and from there only between these two. Store gets
    // the same list just to redraw the row.
    void ToggleDeleted() {
        Current().state = Current().state == State::Deleted ? State::Undeleted : State::Deleted;
        Store(Current().list);
    }

    // Deleted entries are skipped before the check, so deleting one of two lists with the same key
    // settles the conflict. At the first bad list its row is selected, which also loads its
    // settings, and nothing is written.
    bool Save() {
        std::vector<TListData> kept;
        for (int row = 0; row < std::ssize(entries_); ++row) {
            const auto& [list, state] = entries_[row];
            if (state == State::Deleted) continue;
            // Such a list could not be loaded again, or would overwrite the other one.
            if (list.IsEmpty() || std::ranges::count(kept, list.key, &TListData::key) > 0) {
                grid_->setCurrentCell(row, 0);
                ShowMessage(this, Lng(NamedText::CfListNeedsName), PromptIcon::Error);
                name_->setFocus();
                return false;
            }
            kept.push_back(list);
        }
        return Succeeded(this, TListDataIO(services_.files, services_.dataFolder).Rewrite(kept));
    }

    Services& services_;
    // The index of an entry is also its row in the grid.
    std::vector<Entry> entries_; // Never empty.
    QTableWidget* const grid_ = MakeGrid(
        "sgLists", {Lng(Text::MailboxNameColumn), Lng(Text::Status), Lng(Text::Scope), Lng(Text::ReadOnly)},
        GridKind::ReadOnly);
    QLineEdit *const name_ = Named<QLineEdit>("eName"), *const scope_ = Named<QLineEdit>("eScope"),
                     *const info_ = Named<QLineEdit>("eInfo");
    QComboBox* const keyField_ = Named<QComboBox>("cbKeyField");
    QCheckBox* const readOnly_ = Named<QCheckBox>("cbReadOnly", Lng(NamedText::CfReadOnly));
};

}

// Save rewrites the store from the lists loaded here, so the dialog opens only if the status of
// the store is a success.
void ManageLists(Services& services, QWidget* owner) {
    const TListDataIO store(services.files, services.dataFolder);
    if (Succeeded(owner, store.GetStatus())) Tfm_CfLists(services, owner, store.LoadAll()).Run();
}

}
