/*
 * Adds a received card file to the configuration, together with the lists that came with it.
 * ImportCardFile reads the message, and on success opens a window that shows the form and asks for
 * a name. Accepting that window checks the name, settles conflicts with stored lists, writes the
 * lists and then stores the link. The window keeps references to the loaded card and the raw
 * message, so both have to outlive it. Its public id is how the result gets back to the caller.
 */
#include "cardfile/ui/FormImport.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "cardfile/ListStore.h"
#include "cardfile/ui/Controls.h"
#include "cardfile/ui/FormSupport.h"
#include "core/OneLine.h"
#include "html/view/ViewerCss.h"
#include "store/accounts/Account.h"
#include "store/config/ConfigDB.h"
#include "ui/dialogs/ChoiceQuestion.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/Services.h"

namespace mailer::cardfile {

namespace {

// Returns the lists to write, after asking about each stored one that would change; nothing if cancelled.
std::optional<std::vector<TListData>> ChooseLists(QWidget* owner, const TListDataIO& store,
                                                  const std::vector<TListData>& received) {
    // The result of AskWithChoices is compared with these values, so their order must be that of
    // the choices passed below.
    enum Choice { KeepBoth, Replace, KeepStored };
    std::vector<TListData> lists;
    for (const TListData& list : received) {
        // A list that is not stored yet, or is stored with the same content, goes straight into
        // the result without a question.
        TListData stored = store.LoadList(list.key);
        if (!stored.IsEmpty() && stored != list) {
            // Forms find a list by its name, so the stored one is the one that is renamed.
            const std::string name = stored.key.name;
            // The first test always fails, because the key is still that of the stored list, so at
            // least one number is tried. If "Cities" is stored and the message brings both
            // "Cities" and "Cities (2)", the stored one becomes "Cities (3)".
            for (int number = 2; !store.LoadList(stored.key).IsEmpty() ||
                                 std::ranges::count(received, stored.key, &TListData::key);
                 ++number)
                stored.key.name = name + " (" + std::to_string(number) + ')';
            // Qt takes a single & in a button's text as the mark of a shortcut key. Doubling it
            // shows a list name such as "A & B" as it is.
            const std::optional<int> choice = AskWithChoices(
                owner,
                {.name = "ListQuestion",
                 .caption = owner->windowTitle(),
                 .text = Lng(NamedText::CfListExists, OnOneLine(list.key.Caption())),
                 .choices = {Lng(NamedText::CfKeepBothLists, OnOneLine(stored.key.name)).replace(u'&', "&&"),
                             Lng(NamedText::CfReplaceList), Lng(NamedText::CfKeepMyList)}});
            // Cancelling one question drops the whole selection, including answers already given.
            // An empty vector is different: it means that there is nothing to write.
            if (!choice) return std::nullopt;
            if (*choice == KeepStored) continue;
            // With KeepBoth, two lists are written: the stored one under its new name and then the
            // received one under the old name.
            if (*choice == KeepBoth) lists.push_back(std::move(stored));
        }
        lists.push_back(list);
    }
    return lists;
}

// card_ is declared before lists_ because lists_ is decoded from it during initialisation.
class Tfm_OpenAttachCardfile final : public OkCancelDialog {
public:
    Tfm_OpenAttachCardfile(Services& services, QWidget* owner, const LoadedCardFile& loaded,
                           const std::string& text)
        : OkCancelDialog(owner, "fm_OpenAttachCardfile", Lng(NamedText::CfNewCardFile)),
          services_(services),
          card_(loaded.card),
          text_(text),
          lists_(DecodeTransferText(card_.listsData)) {
        OkButton().setText(Lng(NamedText::CfAddForm));
        canAccept = [this] { return AddCardFile(); };
        html::TViewerCss* view = MakeFormView();
        Add(MakeSecurityPanel(loaded.signatures));
        Add(MakeNote("lFillIn", Lng(NamedText::CfFillInLater)));
        Add(view, 1);
        auto* form = new QFormLayout;
        form->addRow(Lng(NamedText::CfName), name_);
        form->addRow(QString(), overwrite_);
        QStringList captions;
        for (const TListData& list : lists_) captions += ToQt(list.key.Caption());
        // At most ten captions are shown. With twelve lists there are ten lines and then an
        // ellipsis.
        if (!lists_.empty())
            form->addRow(
                Lng(NamedText::CfAttachedLists),
                MakeNote("lLists", captions.mid(0, 10).join(u'\n') + (captions.size() > 10 ? "\n…" : "")));
        Content().addLayout(form);

        name_->setText(ToQt(card_.name));
        // While overwriting is checked the name is locked, so it goes on naming the form to be
        // replaced. Unchecking frees it for another name.
        connect(overwrite_, &QCheckBox::toggled, name_, &QWidget::setDisabled);
        connect(name_, &QLineEdit::textEdited, this, [this] { overwrite_->setVisible(FindExisting()); });
        // textEdited reports typing only, not the setText above, so the first state is set here.
        // The box is in the window's layout by now; shown without a parent, it would become a
        // window of its own.
        overwrite_->setVisible(FindExisting());
        overwrite_->setChecked(FindExisting());
        resize(680, 560);
        // The form has to be loaded before the loop below, which disables just those child widgets
        // that exist at that moment.
        ShowForm(*view, card_.rawHtml);
        // What is entered here would go nowhere.
        for (auto* field : view->viewport()->findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
            field->setEnabled(false);
    }

    // Stays kNotStored until AddCardFile has stored the link.
    std::uint32_t id = TStoredDC::kNotStored;

private:
    std::string Name() const { return WholeOnOneLine(name_->text().trimmed().toStdString()); }

    // Compares whole names exactly, so "Order" and "order" are two forms. The search is repeated
    // at each call because the name can change between calls.
    const TCardFileLink* FindExisting() const {
        for (const TCardFileLink* link : services_.config.All<TCardFileLink>())
            if (link->Get(TCardFileLink::kName) == Name()) return link;
        return nullptr;
    }

    // Returning false refuses the acceptance. The lists are written before the link, so if the
    // user cancels a question or a list can't be written, the configuration is left as it was.
    bool AddCardFile() {
        if (Name().empty() || (FindExisting() && !overwrite_->isChecked())) {
            ShowMessage(this,
                        Name().empty() ? Lng(NamedText::CardFileNameEmpty) : Lng(NamedText::CfNameTaken),
                        PromptIcon::Error);
            name_->setFocus();
            return false;
        }
        TListDataIO store(services_.files, services_.dataFolder);
        const auto lists = ChooseLists(this, store, lists_);
        if (!lists || (!lists->empty() && !Succeeded(this, store.WriteLists(*lists)))) return false;

        // The text is kept as it came, with its signature. Trust in a replaced form is not inherited.
        TDataContainer link;
        card_.CopyToLink(link, text_);
        // Set after CopyToLink, so the name from the window wins over one that the copy may have
        // put there.
        link.Set(TCardFileLink::kName, Name());
        link.Set(LinkProperty::ReadOnly, card_.isReadOnly);
        // With an existing form its id is passed on and that link is overwritten. Otherwise id is
        // still kNotStored and a new link is added.
        const Result<std::uint32_t> stored =
            StoreLink(services_, FindExisting() ? FindExisting()->StorageId() : id, link);
        if (stored) id = *stored;
        return Succeeded(this, StatusOf(stored));
    }

    Services& services_;
    const TCardFile& card_;
    const std::string& text_;
    const std::vector<TListData> lists_;
    QLineEdit* const name_ = Named<QLineEdit>("eName");
    QCheckBox* const overwrite_ = Named<QCheckBox>("cbOverwrite", Lng(NamedText::CfOverwrite));
};

}

std::optional<std::uint32_t> ImportCardFile(Services& services, QWidget* owner,
                                            const std::string& rawMessage) {
    // OpenCardFile takes its own copy of the message, so rawMessage is still whole when the dialog
    // stores it in the link.
    const Result<LoadedCardFile> loaded = OpenCardFile(services, owner, rawMessage, CurrentAccount(services));
    if (!Succeeded(owner, StatusOf(loaded))) return std::nullopt;
    Tfm_OpenAttachCardfile dialog(services, owner, *loaded, rawMessage);
    if (!dialog.Run()) return std::nullopt;
    return dialog.id;
}

}
