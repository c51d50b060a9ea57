/*
 * Shows the tabbed dialog that edits a submission form and puts the result into a link's
 * properties. EditCardFile loads the stored text into a card, runs the dialog, and compares the
 * collected card with a snapshot taken before the user's first edit, so that just a real change is
 * rendered and copied to the link. HTML runs from the source box or a loaded file through ShowHtml
 * into the card, the preview and the parameters page. StoreCardFile gathers the remaining controls
 * and has to run before the card is compared, rendered or sent.
 */
#include "cardfile/ui/CardFileEditor.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>
#include <QShortcut>
#include <QSplitter>
#include <QTabWidget>
#include <QTimer>

#include "cardfile/ListStore.h"
#include "cardfile/ui/Controls.h"
#include "cardfile/ui/FormSupport.h"
#include "cardfile/ui/ParametersPage.h"
#include "core/Ascii.h"
#include "core/StoredFiles.h"
#include "editor/EditorFeature.h"
#include "editor/EditorTemplates.h"
#include "editor/MsgEditor.h"
#include "editor/draft/Preparation.h"
#include "html/view/ViewerCss.h"
#include "message/charsets/Charset.h"
#include "message/rfc822/AddressList.h"
#include "settings/account/CharsetCombo.h"
#include "store/folders/AccountChoice.h"
#include "store/folders/MailStore.h"
#include "templates/HeaderValues.h"
#include "ui/base/TextMemo.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/Services.h"

namespace mailer::cardfile {

namespace {

// Tab moves on to the next control instead of entering a tab character, so the keyboard can leave
// the box.
QPlainTextEdit* MakeMemo(const char* name, const std::string& text) {
    auto* memo = Named<TextMemo>(name, ToQt(text));
    memo->setTabChangesFocus(true);
    return memo;
}

// The check boxes and radio buttons write straight into `card_`; the other controls are read by
// StoreCardFile.
class TCardFileEditor final : public OkCancelDialog {
public:
    // The member initialisers at the end of the class create the main controls; the page methods
    // called here fill, connect and arrange them. SetHtml has to come after the pages, when the
    // source box is connected and the preview is in place.
    TCardFileEditor(Services& services, QWidget* owner, const LoadedCardFile& loaded, bool isReadOnly)
        : OkCancelDialog(owner, "CardFileEditor", Lng(NamedText::CfEditorCaption)),
          services_(services),
          account_(CurrentAccount(services)),
          card_(loaded.card) {
        Add(MakeSecurityPanel(loaded.signatures));
        Add(pages_, 1);
        pages_->addTab(MakeFormPage(!loaded.signatures.empty()), Lng(NamedText::CfForm));
        pages_->addTab(parameters_, Lng(NamedText::CfParameters));
        pages_->addTab(MakeOptionsPage(), Lng(NamedText::CfOptions));
        pages_->addTab(MakeTemplatePage(), Lng(NamedText::CfTemplate));
        pages_->addTab(MakeDistributionPage(), Lng(NamedText::CfDistributions));
        // A read-only form can still be opened and looked through, but it can be neither sent nor
        // accepted with OK.
        AddButton("bSend", Lng(NamedText::CfSendForm), [this] { SendForm(); }).setEnabled(!isReadOnly);
        OkButton().setEnabled(!isReadOnly);
        resize(820, 620);
        // The argument is a copy, which ShowHtml moves back into the same field of card_.
        // Parameters found in the form are detected here as well, so the snapshot in EditCardFile
        // already contains them and they do not count as a change.
        SetHtml(card_.rawHtml);
        name_->setFocus();
    }

    // Returns a reference to card_, which the next edit or call changes; whoever needs a fixed
    // state, such as the snapshot in EditCardFile or the card to send, copies it.
    const TCardFile& StoreCardFile() {
        // A source edit may still be waiting for sourceTimer_. Taking it first also refreshes the
        // parameters page, which is read further down.
        TakeSource();
        card_.name = name_->text().trimmed().toStdString();
        card_.issuer = issuer_->currentText().trimmed().toStdString();
        card_.variableScope = scope_->text().trimmed().toStdString();
        // The order of attached_ is kept, so attaching the same lists in another order gives a
        // different key text.
        card_.lists = FormatListKeys(attached_);
        card_.templateText = WithCrLf(template_->toPlainText());
        card_.SetParameters(parameters_->Parameters());
        // The box holds one entry per line, while the card keeps a single comma-separated list.
        // The lines "x", "" and " y " become "x, y".
        QStringList readers;
        for (const QString& line : readers_->toPlainText().split(u'\n'))
            if (!line.trimmed().isEmpty()) readers += line.trimmed();
        card_.readers = readers.join(", ").toStdString();
        // The sets are rebuilt from the rows of the list box. One row is one set, even if it holds
        // several addresses, and blank rows are dropped.
        card_.allowedRecipients.clear();
        for (int i = 0; i < recipients_->count(); ++i)
            if (const QString text = recipients_->item(i)->text().trimmed(); !text.isEmpty())
                card_.allowedRecipients.push_back(text.toStdString());
        return card_;
    }

    // A form needs a name that is more than white space. The page is switched before the focus is
    // set because a control on a hidden tab cannot take it; index 0 is the form page, which the
    // constructor adds first.
    bool Validate() {
        if (!name_->text().trimmed().isEmpty()) return true;
        ShowMessage(this, Lng(NamedText::CardFileNameEmpty), PromptIcon::Error);
        pages_->setCurrentIndex(0);
        name_->setFocus();
        return false;
    }

    // Returns the card file's message, or shows why there is none.
    std::optional<std::string> Render(const TCardFile& card) {
        const MakerHelp& engines = services_.interfaces.Get<templates::TemplateHelp>().maker;
        std::optional<std::string> text;
        // The text leaves the callback through the captured variable, but is returned only if the
        // whole run succeeded. A missing account becomes an ordinary error here, so a caller that
        // receives a text may rely on account_ not being null.
        const Status done = RunWithProgress(this, NamedText::CfSaving, [&](const WorkControl& work) {
            const Result<std::string> rendered = account_ ? card.RenderText(*account_, engines, work.stop)
                                                          : Error(GetLng(NamedText::CfNoAccount));
            if (rendered) text = *rendered;
            return StatusOf(rendered);
        });
        return Succeeded(this, done) ? text : std::nullopt;
    }

private:
    QCheckBox* MakeCheck(const char* name, TextId caption, bool& value) {
        auto* box = Named<QCheckBox>(name, Lng(caption));
        // The state is set before the signal is connected, so building the box does not write to
        // the card. The captured reference has to outlive the box, which is why callers pass
        // fields of card_.
        box->setChecked(value);
        connect(box, &QCheckBox::toggled, this, [&value](bool isOn) { value = isOn; });
        return box;
    }

    // The stored value changes only when the user clicks, so that one which the buttons cannot show is kept.
    template <class Value>
    QWidget* MakeChoice(const char* name, Value& value, bool isSecond, std::pair<TextId, Value> first,
                        std::pair<TextId, Value> second) {
        // The pair gets a parent widget of its own through Holder. Radio buttons exclude each
        // other within one parent, so the two choices on the options page stay independent.
        QBoxLayout* line = Line({});
        line->setContentsMargins({});
        for (const auto* choice : {&first, &second}) {
            auto* button = new QRadioButton(Lng(choice->first));
            // The comparison yields 0 or 1, so "rbFormat" gives the object names "rbFormat0" and
            // "rbFormat1".
            button->setObjectName(name + QString::number(choice == &second));
            line->addWidget(button);
            button->setChecked(isSecond == (choice == &second));
            // Unlike toggled, clicked is not emitted by setChecked, so showing the initial state
            // writes nothing. The value is copied into the callback because the pairs are gone
            // once this method returns.
            connect(button, &QRadioButton::clicked, this,
                    [&value, chosen = choice->second] { value = chosen; });
        }
        line->addStretch();
        return Holder(line);
    }

    QWidget* MakeFormPage(bool isSigned) {
        name_->setText(ToQt(card_.name));
        issuer_->setEditable(true);
        // The current account's sender is preselected. An issuer stored in the card then replaces
        // it as free text, which may match none of the entries.
        for (const SenderChoice& choice : GetSenderChoices(services_.store.Accounts())) {
            issuer_->addItem(ToQt(choice.text));
            if (choice.account == account_) issuer_->setCurrentIndex(issuer_->count() - 1);
        }
        if (!card_.issuer.empty()) issuer_->setEditText(ToQt(card_.issuer));
        auto* form = new QFormLayout;
        form->addRow(Lng(NamedText::CfName), name_);
        form->addRow(Lng(NamedText::CfIssuer), issuer_);

        Protection& protection = card_.protection;
        QCheckBox* smime = MakeCheck("cbFormSMIME", NamedText::CfUseSmime, protection.smime);
        QCheckBox* sign = MakeCheck("cbSignForm", NamedText::CfSignForm, protection.sign);
        QCheckBox* encrypt = MakeCheck("cbEncryptForm", NamedText::CfEncryptForm, protection.encrypt);
        // Signing and encrypting need S/MIME or OpenPGP. Without either, both boxes are cleared,
        // and their own toggled handlers carry that into the card. With a form that is already
        // signed, the sign box stays disabled even if an engine is chosen.
        const auto enable = [=, &protection] {
            const bool hasEngine = protection.smime || protection.openPgp;
            for (QCheckBox* box : {sign, encrypt}) {
                box->setEnabled(hasEngine && !(isSigned && box == sign));
                if (!hasEngine) box->setChecked(false);
            }
        };
        // Qt calls slots in the order of their connection. MakeCheck connected first, so
        // protection.smime already has its new value when enable reads it.
        connect(smime, &QCheckBox::toggled, this, enable);
        smime->setEnabled(!isSigned);
        // The initial state has to be applied by hand, since no toggled signal has been handled so
        // far.
        enable();

        auto* split = new QSplitter(Qt::Vertical);
        split->addWidget(view_);
        split->addWidget(source_);
        split->setSizes({300, 160});
        source_->setPlaceholderText(Lng(NamedText::CfSourceHint));
        source_->setAccessibleName(source_->placeholderText());
        // Each change of the text restarts the single-shot timer, so the form is parsed again
        // after a pause of 400 ms in typing and not at every key.
        sourceTimer_.setSingleShot(true);
        sourceTimer_.setInterval(400);
        // Text set by SetHtml starts the timer too, but TakeSource then finds the document
        // unmodified and does nothing.
        connect(source_, &QPlainTextEdit::textChanged, &sourceTimer_, qOverload<>(&QTimer::start));
        connect(&sourceTimer_, &QTimer::timeout, this, &TCardFileEditor::TakeSource);
        return Holder(Column({form,
                              Line({smime, sign, encrypt, kGap,
                                    MakeButton("bLoadHTML", NamedText::CfLoadHtml, [this] { LoadHtml(); })}),
                              {split, 1}}));
    }

    QWidget* MakeOptionsPage() {
        // These are the settings for the form's output. They are separate from card_.protection,
        // which belongs to the form itself and is edited on the form page.
        Protection& output = card_.outputProtection;
        QCheckBox* internal = MakeCheck("cbInternal", NamedText::CfInternalOnly, card_.isInternalOnly);
        internal->setToolTip(Lng(NamedText::CfInternalHint));
        auto* charsets = Named<QComboBox>("cbCharset");
        FillCharsetCombo(*charsets, services_.settings, card_.charset);
        // The activated signal comes from a choice by the user, so filling the combo box leaves
        // the stored charset as it was.
        connect(charsets, &QComboBox::activated, this,
                [this, charsets] { card_.charset = ChosenCharset(*charsets); });
        // The scope has to be filled in before MakeListChooser runs, because the available lists
        // are selected by it.
        scope_->setText(ToQt(card_.variableScope));

        auto* form = new QFormLayout;
        form->addRow(Line({MakeCheck("cbSignOutput", NamedText::CfSignOutput, output.sign),
                           MakeCheck("cbEncryptOutput", NamedText::CfEncryptOutput, output.encrypt),
                           MakeCheck("cbOutputSMIME", NamedText::CfUseSmime, output.smime), kGap}));
        form->addRow(Line(
            {MakeCheck("cbConfirm", NamedText::CfConfirmReceipt, card_.confirmsReceipt), internal, kGap}));
        form->addRow(
            Lng(NamedText::CfOutputFormat),
            MakeChoice("rbFormat", card_.outputType, card_.outputType == OutputType::Xml,
                       {NamedText::CfRfc1866, OutputType::Rfc1866}, {NamedText::CfXml, OutputType::Xml}));
        // The stored type has more values than there are buttons. With AttachForm::Always the
        // second button is shown as chosen, and the card keeps Always until the user clicks one of
        // the two, which stores DefaultNo or DefaultYes.
        form->addRow(Lng(NamedText::CfAttachForm), MakeChoice("rbAttach", card_.attachForm,
                                                              card_.attachForm == AttachForm::DefaultYes ||
                                                                  card_.attachForm == AttachForm::Always,
                                                              {NamedText::CfNever, AttachForm::DefaultNo},
                                                              {NamedText::CfAlways, AttachForm::DefaultYes}));
        form->addRow(Lng(NamedText::CfUseCharset), charsets);
        form->addRow(Lng(NamedText::CfVariableScope), scope_);
        return Holder(
            Column({form,
                    MakeHeading(NamedText::CfAddressSets),
                    {MakeAddressSets(), 1},
                    MakeCheck("cbEditRecipients", NamedText::CfEditRecipients, card_.editsRecipients),
                    MakeHeading(NamedText::CfAttachLists),
                    {MakeListChooser(), 1}}));
    }

    QLayout* MakeAddressSets() {
        for (const std::string& addresses : card_.allowedRecipients) recipients_->addItem(ToQt(addresses));
        // Handles both adding, with a null item, and editing. The new row is created after the
        // picker has returned a usable text, so cancelling or picking nothing leaves the list
        // unchanged.
        const auto pick = [this](QListWidgetItem* item) {
            const auto picked =
                PickAddresses(services_, this, account_.get(), item ? item->text().toStdString() : "");
            if (!picked || Trim(*picked).empty()) return;
            if (!item) item = new QListWidgetItem(recipients_);
            item->setText(ToQt(*picked).trimmed());
            // Making the row current also enables the edit and delete buttons through
            // currentRowChanged.
            recipients_->setCurrentItem(item);
        };
        QPushButton* add = MakeButton("bAddSet", NamedText::CfAddSet, [pick] { pick(nullptr); });
        QPushButton* edit =
            MakeButton("bEditSet", NamedText::CfEditSet, [this, pick] { pick(recipients_->currentItem()); });
        // Deleting a QListWidgetItem takes it out of its list, and deleting null does nothing.
        QPushButton* remove =
            MakeButton("bDeleteSet", NamedText::CfDeleteSet, [this] { delete recipients_->currentItem(); });
        // The keys click the buttons instead of calling the actions, so a disabled button also
        // blocks its key. WidgetShortcut limits them to the time when the list itself has the
        // focus; elsewhere in the dialog Return and Delete keep their usual meaning.
        for (const auto& [key, button] : {std::pair(Qt::Key_Insert, add),
                                          {Qt::Key_Return, edit},
                                          {Qt::Key_Enter, edit},
                                          {Qt::Key_Delete, remove}})
            connect(new QShortcut(key, recipients_, nullptr, nullptr, Qt::WidgetShortcut),
                    &QShortcut::activated, button, &QPushButton::click);
        connect(recipients_, &QListWidget::itemDoubleClicked, edit, &QPushButton::click);
        // Row -1 means that there is no current row, as at the start or after the last set is
        // deleted.
        for (QPushButton* button : {edit, remove}) {
            button->setEnabled(false);
            connect(recipients_, &QListWidget::currentRowChanged, button,
                    [button](int row) { button->setEnabled(row >= 0); });
        }
        return Line({{recipients_, 1}, Column({add, edit, remove, kGap})});
    }

    QLayout* MakeListChooser() {
        attachedBox_->setAccessibleName(Lng(NamedText::CfAttachedLists));
        availableBox_->setAccessibleName(Lng(NamedText::CfAvailableLists));
        // A negative row stands for all.
        const auto attach = [this](int row) {
            for (int i = 0; i < std::ssize(available_); ++i)
                if (row < 0 || i == row) attached_.push_back(available_[i]);
            FillPresentLists();
        };
        const auto detach = [this](int row) {
            if (row < 0) attached_.clear();
            // The upper bound covers an empty list, where the button passes row 0.
            if (row >= 0 && row < std::ssize(attached_)) attached_.erase(attached_.begin() + row);
            FillPresentLists();
        };
        // Without a current row Qt reports -1, which attach would take as all lists. The lower
        // bound of 0 turns that into the first row; if nothing is available, the loop in attach
        // then finds no match.
        QPushButton* attachOne = MakeButton("bAttachOne", NamedText::CfAttachOne, [this, attach] {
            attach(std::max(0, availableBox_->currentRow()));
        });
        QPushButton* detachOne = MakeButton("bDetachOne", NamedText::CfDetachOne, [this, detach] {
            detach(std::max(0, attachedBox_->currentRow()));
        });
        // Attaching clears both boxes and so destroys the item that was double-clicked. The queued
        // connection delays this until the view has finished handling the event.
        connect(availableBox_, &QListWidget::itemDoubleClicked, attachOne, &QPushButton::click,
                Qt::QueuedConnection);
        connect(attachedBox_, &QListWidget::itemDoubleClicked, detachOne, &QPushButton::click,
                Qt::QueuedConnection);
        // Typing in the scope field offers other lists at once. Lists that are already attached
        // stay attached, whatever their scope.
        connect(scope_, &QLineEdit::textChanged, this, &TCardFileEditor::FillPresentLists);
        FillPresentLists();
        return Line({{Column({new QLabel(attachedBox_->accessibleName()), attachedBox_}), 1},
                     Column({kGap, MakeButton("bAttachAll", NamedText::CfAttachAll, [attach] { attach(-1); }),
                             attachOne, detachOne,
                             MakeButton("bDetachAll", NamedText::CfDetachAll, [detach] { detach(-1); })}),
                     {Column({new QLabel(availableBox_->accessibleName()), availableBox_}), 1}});
    }

    // Reads the index again and refills both boxes. An empty scope field stands for "default". A
    // list is offered if it belongs to the scope and is not attached yet: with scope "default" and
    // lists A and B there, attaching A leaves B.
    void FillPresentLists() {
        const std::string scope =
            scope_->text().trimmed().isEmpty() ? "default" : scope_->text().trimmed().toStdString();
        available_ = lists_.GetListIndex();
        std::erase_if(available_, [&](const ListKey& key) {
            // The key is compared with one of the same name in the wanted scope, so the scopes are
            // matched by ListKey's own equality.
            return key != ListKey{key.name, scope} || std::ranges::count(attached_, key) > 0;
        });
        // Row n of a box shows entry n of its vector. The attach and detach buttons depend on
        // this, so both vectors are shown again after each change.
        for (const auto& [box, keys] : {std::pair(attachedBox_, &attached_), {availableBox_, &available_}}) {
            box->clear();
            for (const ListKey& key : *keys) box->addItem(ToQt(key.Caption()));
        }
    }

    QWidget* MakeTemplatePage() {
        return Holder(Column({MakeCheck("cbUseTemplate", NamedText::CfUseTemplate, card_.usesTemplate),
                              {template_, 1},
                              MakeNote("lTemplateHelp", Lng(NamedText::CfTemplateHelp))}));
    }

    QWidget* MakeDistributionPage() {
        // Picked addresses are appended one per line, the layout that StoreCardFile reads. A
        // cancelled picker gives an empty list and adds nothing.
        const auto pick = [this] {
            for (const std::string& address :
                 SplitAddressList(PickAddresses(services_, this, account_.get(), {}).value_or("")))
                readers_->appendPlainText(ToQt(address));
        };
        readers_->setAccessibleName(Lng(NamedText::CfRecipients));
        return Holder(Column({MakeHeading(NamedText::CfRecipients),
                              {readers_, 1},
                              Line({MakeButton("bAddReaders", NamedText::CfAddReaders, pick), kGap})}));
    }

    void LoadHtml() {
        TOpenDialog dialog;
        dialog.title = Lng(NamedText::CardFileLoadForm);
        dialog.filter = Lng(NamedText::CfHtmlFilter);
        dialog.defaultExtension = "html";
        if (!dialog.Execute(this)) return;
        const Result<std::string> raw = PlainFiles().Read(dialog.fileName.toStdString());
        // Bytes that declare their own charset are kept as they are. Others are decoded with the
        // default charset first, since nothing in them would tell how to read them later.
        if (Succeeded(this, StatusOf(raw)))
            SetHtml(DeclaresCharset(*raw) ? *raw : DefaultCharset().Decode(*raw));
    }

    // The form has to be shown first, because the view's charset is then used to decode the raw
    // bytes for the source box. Clearing the modified flag marks the text as already taken.
    void SetHtml(std::string rawHtml) {
        ShowHtml(std::move(rawHtml));
        source_->setPlainText(ToQt(view_->GetCharset().Decode(card_.rawHtml)));
        source_->document()->setModified(false);
    }

    // Keeps card_, the preview and the parameters page on the same HTML. The source box is left
    // alone, so the cursor does not jump while the user types.
    void ShowHtml(std::string rawHtml) {
        card_.rawHtml = std::move(rawHtml);
        ShowForm(*view_, card_.rawHtml);
        parameters_->DetectParameters(view_->GetInputValues());
    }

    void TakeSource() {
        // The modified flag tells edits by the user from text set by SetHtml. Without this test,
        // merely opening a form would replace its raw bytes with re-encoded text.
        if (!source_->document()->isModified()) return;
        source_->document()->setModified(false);
        const std::string text = WithCrLf(source_->toPlainText());
        ShowHtml(text);
        // The charset is known only after the text has been parsed, hence a possible second pass.
        // If the form declares ISO-8859-1, an "é" typed as the two UTF-8 bytes C3 A9 has to become
        // the single byte E9. A form whose encoded text equals the UTF-8 text needs no second
        // pass.
        if (const Charset* declared = view_->GetDocCharset(); declared && declared->EncodeLossy(text) != text)
            ShowHtml(declared->EncodeLossy(text));
    }

    void SendForm() {
        auto* editors = services_.interfaces.Find<editor::EditorFeature>();
        if (!editors || !Validate() || !Succeeded(this, lists_.GetStatus())) return;
        // This is a copy, so the list contents added below do not get into card_. The edited form
        // refers to its lists by key, while the sent one carries their data.
        TCardFile card = StoreCardFile();
        std::vector<TListData> lists;
        for (const ListKey& key : attached_) lists.push_back(lists_.LoadList(key));
        card.listsData = EncodeTransferText(lists);
        const std::optional<std::string> text = Render(card);
        if (!text) return;

        // Render has succeeded, so account_ is not null here.
        editor::Draft draft = editor::PrepareMessage(*account_, nullptr);
        // Groups of the address book are kept. A file of addresses is not, since the form may be a received
        // one.
        std::vector<std::string> groups = SplitAddressList(card.readers);
        // What remains are the entries whose address part is LIST, in any case; they are handed to
        // CleanAddressList as the ones to keep.
        std::erase_if(groups,
                      [](const std::string& entry) { return !EqualNoCase(ExtractAddress(entry), "LIST"); });
        draft.Set("To", templates::CleanAddressList(card.readers, Join(groups, ", ")), true);
        draft.options.sign = card.protection.sign;
        draft.options.encrypt = card.protection.encrypt;
        draft.options.useSmime = card.protection.smime;
        draft.options.usePgp = card.protection.openPgp;
        const Ref<TAttach> form = MakeRef<TAttach>(BodyOfBytes(*text), Origin::ChosenFile);
        form->fileName = kFormFileName;
        form->contentType = kFormContentType;
        draft.Attach({form});
        editor::TMsgEditor& window =
            *editors->OpenMessageEditor(std::move(draft), editor::EditorOpenKind::NewMessage).window;
        // The template is applied and the modality set before Present, because Qt applies a
        // changed modality when a window is next shown.
        window.Templates().ApplyTemplate({});
        // This dialog would block any other window.
        window.setWindowModality(Qt::ApplicationModal);
        editors->Present(window);
    }

    Services& services_;
    const Ref<TUser> account_;
    // Declared before attached_ and the controls, several of which are initialised from it.
    TCardFile card_;
    const TListDataIO lists_{services_.files, services_.dataFolder};
    std::vector<ListKey> attached_ = ParseListKeys(card_.lists), available_;

    QTabWidget* const pages_ = Named<QTabWidget>("pcPages");
    QLineEdit *const name_ = Named<QLineEdit>("eName"), *const scope_ = Named<QLineEdit>("eVarScope");
    QComboBox* const issuer_ = Named<QComboBox>("cbIssuer");
    html::TViewerCss* const view_ = MakeFormView();
    QPlainTextEdit* const source_ = MakeMemo("eSource", {});
    QPlainTextEdit* const template_ = MakeMemo("eTemplate", card_.templateText);
    QPlainTextEdit* const readers_ = MakeMemo("eReaders", Join(SplitAddressList(card_.readers), "\n"));
    ParametersPage* const parameters_ = new ParametersPage(card_.parameters);
    QListWidget* const recipients_ = Named<QListWidget>("lbAddressSets");
    QListWidget *const attachedBox_ = Named<QListWidget>("lbAttachedLists"), *const availableBox_ =
                                                                                 Named<QListWidget>(
                                                                                     "lbPresentLists");
    QTimer sourceTimer_;
};

}

// Returns false after a failed load, a cancelled dialog or an acceptance without changes.
bool EditCardFile(Services& services, QWidget* owner, TDataContainer& link) {
    const std::string stored = link.Get(LinkProperty::Text);
    // A link without text starts from an empty card and skips OpenCardFile.
    Result<LoadedCardFile> loaded =
        stored.empty() ? LoadedCardFile() : OpenCardFile(services, owner, stored, CurrentAccount(services));
    if (!Succeeded(owner, StatusOf(loaded))) return false;
    // The link's name property replaces the name that came with the stored text.
    loaded->card.name = link.Get(TCardFileLink::kName);

    TCardFileEditor editor(services, owner, *loaded, link.Get(LinkProperty::ReadOnly));
    // The snapshot is read back from the controls and not taken from the loaded card. Trimming,
    // line ends and defaults such as the preselected issuer are thus in both sides of the
    // comparison and do not look like edits.
    const TCardFile before = editor.StoreCardFile();
    bool isChanged = false;
    editor.canAccept = [&] {
        if (!editor.Validate()) return false;
        const TCardFile& card = editor.StoreCardFile();
        // An unchanged form keeps its text, and with it its author's signature.
        if (card == before) return true;
        const std::optional<std::string> text = editor.Render(card);
        if (text) card.CopyToLink(link, *text);
        // If rendering fails, the acceptance is refused and the link is left as it was.
        return isChanged = text.has_value();
    };
    editor.Run();
    // This applies to forms created here; an existing link keeps the value it has.
    if (isChanged && stored.empty()) link.Set(LinkProperty::Trusted, true);
    return isChanged;
}

}
