/*
 * Shows the stored forms as a preferences page and lets the user add, edit and delete them. Rows
 * hold working copies: creating, editing and deleting change only the page until Commit writes the
 * modified rows and then deletes the removed links. Importing a file is the exception, as it
 * stores its form at once. AddFiles therefore has to bring the rows and the pending deletions into
 * line with the configuration.
 */
#include "cardfile/ui/FormsPage.h"

#include <QHeaderView>
#include <QPushButton>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "cardfile/ui/CardFileEditor.h"
#include "cardfile/ui/Controls.h"
#include "cardfile/ui/FormImport.h"
#include "cardfile/ui/FormSupport.h"
#include "cardfile/ui/ListDialogs.h"
#include "core/StoredFiles.h"
#include "store/config/ConfigDB.h"
#include "ui/base/EmptyPane.h"
#include "ui/controls/LayoutTree.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/shell/Services.h"

namespace mailer::cardfile {

namespace {

// A row with a working copy of its link.
struct FormItem final : QTreeWidgetItem {
    FormItem(QTreeWidget* list, std::uint32_t itsId, const TDataContainer& properties)
        : QTreeWidgetItem(list), id(itsId), link(properties) {
        // A row read from the configuration starts unmodified, so Commit skips it. A row that was
        // never stored starts modified, so Commit adds it even if nobody edits it again.
        link.SetModified(id == TStoredDC::kNotStored);
        Show();
    }

    void Show() {
        const auto yesOrNo = [this](const Property<bool>& flag) {
            return Lng(link.Get(flag) ? Text::Yes : Text::No);
        };
        const auto output = OutputType(link.Get(LinkProperty::Output));
        int column = 0;
        // The order of these texts must match the column titles given to MakeTree for list_.
        for (const QString& text :
             {ToQt(link.Get(TCardFileLink::kName)), ToQt(link.Get(LinkProperty::Issuer)),
              yesOrNo(LinkProperty::Signed), yesOrNo(LinkProperty::Encrypted),
              QString(output == OutputType::Rfc1866 ? "RFC-1866"
                      : output == OutputType::Xml   ? "XML"
                                                    : "HTML")})
            setText(column++, text);
    }

    // Is kNotStored for a created form until Commit has stored it.
    std::uint32_t id;
    TDataContainer link;
};

class FormsPage final : public PreferenceSection {
public:
    FormsPage(Services& services, bool allowsDesign) : services_(services) {
        list_->setAccessibleName(Lng(NamedText::CfFormsListName));
        list_->setRootIsDecorated(false);
        list_->header()->setStretchLastSection(false);
        for (int column = 0; column < list_->columnCount(); ++column)
            list_->header()->setSectionResizeMode(
                column, column < 2 ? QHeaderView::Stretch : QHeaderView::ResizeToContents);
        list_->setSortingEnabled(true);
        list_->sortByColumn(0, Qt::AscendingOrder);
        // The tree owns its items, so nothing here has to delete them.
        for (const TCardFileLink* link : services.config.All<TCardFileLink>())
            new FormItem(list_, link->StorageId(), *link);

        QBoxLayout* buttons =
            Line({MakeButton("bAddCF", NamedText::CfAddFiles, [this] { AddFiles(); }),
                  ForCurrent(MakeButton("bDelCF", NamedText::CfDelete, [this] { Delete(); }))});
        if (allowsDesign) {
            QPushButton* edit = ForCurrent(MakeButton("bEditCF", NamedText::CfEdit, [this] { Edit(); }));
            // Double-clicking goes through the button, and click() does nothing while that button
            // is disabled.
            QObject::connect(list_, &QTreeWidget::itemDoubleClicked, edit, &QPushButton::click);
            buttons->addWidget(edit);
            buttons->addWidget(MakeButton("bCreateCF", NamedText::CfCreate, [this] { Create(); }));
            buttons->addWidget(MakeButton("bListsForCF", NamedText::CfListsButton,
                                          [this] { ManageLists(services_, list_); }));
        }
        buttons->addStretch();
        page_ = Holder(Column({list_, buttons}));
        page_->setObjectName("tsCardfiles");
        page_->layout()->setContentsMargins({});
        CoverWhenEmpty(*list_, "view_list_text", Lng(NamedText::CfNoForms));
        // Comes after the buttons are connected, so that selecting the first row enables those
        // that need one. In an empty list topLevelItem returns null, and they stay disabled.
        list_->setCurrentItem(list_->topLevelItem(0));
    }

    QWidget* Widget() override { return page_; }

    // Stops at the first error. Rows before it are already written by then, while no link has been
    // deleted yet.
    Status Commit(TDataContainer&) override {
        for (FormItem* item : Items()) {
            if (!item->link.Modified()) continue;
            const Result<std::uint32_t> stored = StoreLink(services_, item->id, item->link);
            if (!stored) return stored.error();
            // Keeps the new id in the row. The row stays marked as modified, so a second Commit
            // writes it again, and with this id it updates the same link instead of adding a copy.
            item->id = *stored;
        }
        if (removed_.empty()) return {};
        const Status deleted = StatusOf(services_.config.DeleteAll(removed_));
        // StoreLink refreshes the menus after each write, but deletions do not pass through it.
        RefreshFormMenus(services_);
        return deleted;
    }

private:
    // The cast holds because this class puts only FormItem objects into list_. The result is null
    // if no row is current.
    FormItem* Current() const { return static_cast<FormItem*>(list_->currentItem()); }

    // Returns a separate vector, so a caller can delete rows while going through it, as AddFiles
    // does.
    std::vector<FormItem*> Items() const {
        std::vector<FormItem*> items;
        for (int i = 0; i < list_->topLevelItemCount(); ++i)
            items.push_back(static_cast<FormItem*>(list_->topLevelItem(i)));
        return items;
    }

    // Ties a button to the current row. Edit and Delete use Current() without a null check and
    // depend on this.
    QPushButton* ForCurrent(QPushButton* button) {
        button->setEnabled(false);
        QObject::connect(list_, &QTreeWidget::currentItemChanged, button,
                         [button](QTreeWidgetItem* item) { button->setEnabled(item); });
        return button;
    }

    void AddFiles() {
        TOpenDialog dialog;
        dialog.title = Lng(NamedText::CardFileBrowse);
        dialog.filter = Lng(NamedText::CardFileFilter);
        dialog.defaultExtension = "sbf";
        dialog.allowMultiSelect = true;
        if (!dialog.Execute(list_)) return;
        // Each file stands alone: one that can't be read or is cancelled is skipped, and the next
        // one follows.
        for (const QString& file : dialog.files) {
            const Result<std::string> text = PlainFiles().Read(file.toStdString());
            const auto id =
                Succeeded(list_, StatusOf(text)) ? ImportCardFile(services_, list_, *text) : std::nullopt;
            if (!id) continue;
            // The import may have replaced a form that was deleted on this page but is still in
            // the configuration. If form 7 is waiting in removed_ and the import returns 7,
            // leaving it there would make Commit delete the new form.
            std::erase(removed_, *id);
            // An older row for the same link goes, along with its unsaved edits. Otherwise Commit
            // could write that old copy over the imported form.
            for (FormItem* item : Items())
                if (item->id == *id) delete item;
            list_->setCurrentItem(new FormItem(list_, *id, *services_.config.FindById(*id)));
        }
    }

    void Create() {
        // The new form exists only as a row until Commit.
        if (TDataContainer link; EditCardFile(services_, list_, link))
            list_->setCurrentItem(new FormItem(list_, TStoredDC::kNotStored, link));
    }

    void Edit() {
        // The editor works directly on the row's copy, so after acceptance only the texts have to
        // be renewed.
        if (FormItem* item = Current(); EditCardFile(services_, list_, item->link)) item->Show();
    }

    void Delete() {
        if (!Confirm(list_, GetLng(NamedText::CfAskDelete), Buttons::YesNo)) return;
        // A form that was never stored leaves nothing to delete later. The id has to be read
        // before the row is destroyed.
        if (Current()->id != TStoredDC::kNotStored) removed_.push_back(Current()->id);
        delete Current();
    }

    Services& services_;
    QTreeWidget* const list_ =
        MakeTree("lvSubmissionForms",
                 {Lng(Text::MailboxNameColumn), Lng(NamedText::CfIssuerColumn), Lng(NamedText::CfSigned),
                  Lng(NamedText::CfEncrypted), Lng(NamedText::CfOutputColumn)});
    QWidget* page_;
    // Ids of stored links whose rows are gone. They stay in the configuration until Commit.
    std::vector<std::uint32_t> removed_;
};

}

std::unique_ptr<PreferenceSection> MakeFormsPage(Services& services, bool allowsDesign) {
    return std::make_unique<FormsPage>(services, allowsDesign);
}

}
