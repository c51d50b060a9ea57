/*
 * Opens a form, lets the user fill it in, and turns the values into a message that is put into the
 * Outbox and sent. ShowCardFileSubmitter finds the link and the account, loads the card and any
 * data file, settles the trust, and then runs the dialog or first tries to submit without showing
 * it. The dialog and its caller share one Submission. Events of the form view lead to Recalculate;
 * on submitting, Check collects the values, Build prepares the message, ConfirmSending asks, and
 * only then is it stored. Preview takes the same way, but loads the message into a viewer instead
 * of storing it.
 */
#include "cardfile/ui/Submitter.h"

#include <QAction>
#include <QComboBox>
#include <QFileInfo>
#include <QFormLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QTabWidget>
#include <QTableWidget>
#include <QTimer>

#include "cardfile/ListStore.h"
#include "cardfile/Submission.h"
#include "cardfile/ui/Controls.h"
#include "cardfile/ui/FormSupport.h"
#include "cardfile/ui/ListDialogs.h"
#include "core/OneLine.h"
#include "core/Unicode.h"
#include "editor/dialogs/Questions.h"
#include "editor/draft/Draft.h"
#include "html/view/ViewerCss.h"
#include "message/content/ContentLoader.h"
#include "net/ui/MailService.h"
#include "store/config/ConfigDB.h"
#include "store/folders/AccountChoice.h"
#include "store/folders/MailStore.h"
#include "ui/base/Glyphs.h"
#include "ui/base/OutsideText.h"
#include "ui/controls/GuiController.h"
#include "ui/definitions/PropertyManager.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/Services.h"
#include "ui/widgets/WheelGuard.h"
#include "viewer/ViewFrame.h"
#include "viewer/ViewerEnvironment.h"

namespace mailer::cardfile {

namespace {

constexpr std::string_view kSection = "CardFileSubmiter";
// These are tab positions, so they must match the order in which the constructor adds the pages.
constexpr int kFormPage = 0, kPreviewPage = 1;

Error Cancelled() { return Error(ErrorKind::Cancelled, {}); }

// Returns a heading above the entries, which are indented and never cut.
std::string Listed(const std::string& heading, const auto& entries) {
    // With the heading "Files:" and the entry "a.txt" the result is "Files:", a line break, four
    // spaces and "a.txt". Each entry is forced onto one line, so that a line break inside it
    // cannot look like another entry.
    std::string text = heading;
    for (const auto& entry : entries) text += "\n    " + WholeOnOneLine(std::string(entry));
    return text;
}

// Sends one message of the Outbox, and leaves the others queued.
void SendNow(Services& services, TUser& account, MessageNumber number) {
    // This runs from the main queue, after Submit has returned, so the account may have been
    // removed meanwhile. In that case, or without a mail service, nothing is started here.
    auto* mail = services.interfaces.Find<MailService>();
    if (!mail || !services.store.Accounts().FindByNumber(account.Number())) return;
    // If nothing can be started, SendQueued tells the user that the account has no server.
    if (!mail->Transfer().Send(account, {number})) mail->Rounds().SendQueued(account);
}

// card_ and submission_ refer to objects of the caller, which must outlive the window. The
// controls are created by the member initializers, so the constructor's body can already use them.
class TCardFileSubmiter final : public OkCancelDialog {
public:
    TCardFileSubmiter(Services& services, QWidget* owner, const LoadedCardFile& loaded,
                      Submission& submission)
        : OkCancelDialog(owner, "CardFileSubmiter", Lng(NamedText::CfSubmitCaption)),
          services_(services),
          help_(services.interfaces.Get<templates::TemplateHelp>()),
          card_(loaded.card),
          submission_(submission) {
        Content().addLayout(MakeTopPanel());
        Add(MakeSecurityPanel(loaded.signatures));
        pages_->addTab(view_, Lng(NamedText::CfForm));
        // The preview page starts as an empty holder. Its viewer is created at the first
        // successful preview.
        pages_->addTab(Holder(Column({})), Lng(NamedText::CfPreview));
        // A card for internal use makes no message to preview. Hiding the tab rather than leaving
        // it out keeps the page numbers valid.
        pages_->setTabVisible(kPreviewPage, !card_.isInternalOnly);
        // The queued connection lets the tab widget finish its switch before Preview opens
        // progress windows or questions, or switches back to the form. Connecting after the tabs
        // are added also avoids a call for the first one.
        connect(
            pages_, &QTabWidget::currentChanged, this,
            [this](int page) { page == kPreviewPage ? Preview() : view_->setFocus(); }, Qt::QueuedConnection);
        Add(pages_, 1);
        errors_->horizontalHeader()->setStretchLastSection(true);
        // The limit is six row heights with the header included. With rows of 30 pixels the grid
        // gets at most 180 and scrolls beyond that.
        errors_->setMaximumHeight(6 * errors_->verticalHeader()->defaultSectionSize());
        Add(errors_);
        errors_->hide();
        AddListChooser();
        KeepWheelFromControls(*this);

        OkButton().setText(Lng(NamedText::CfSubmit));
        // The argument false marks a run with the user present, for which ConfirmSending also asks
        // about attached files.
        canAccept = [this] { return Submit(false); };
        resize(720, 620);
        // This comes after resize, so that stored sizes take precedence over the default.
        LoadFormSizes(*this, kSection);
        OpenForm();
    }

    // A field reports its last change when it loses the focus, which happens after the members are gone.
    ~TCardFileSubmiter() override { view_->formEvents = {}; }

    // Returns true once the message is stored. Otherwise the user has been told why, and the values remain.
    bool Submit(bool isUnattended) {
        // The steps depend on each other: Build needs the checked context, ConfirmSending reads
        // the headers and files that Build produced, and the file is made after the user has
        // agreed.
        const std::optional<TSubmissionContext> context = Check();
        // A card for internal use is finished here. Check has already saved its variables, so
        // success needs no message.
        if (!context || card_.isInternalOnly) return context.has_value();
        TCardFileOutMaker maker(submission_.account, help_, card_, *context, submission_.isTrusted);
        if (!Build(maker) || !ConfirmSending(maker, *context, isUnattended)) return false;
        // The account is taken from the maker after Build. The reference is copied into the queued
        // call below, which can run when this window is gone.
        const Ref<TUser> account(&maker.Account());
        std::optional<MessageNumber> number;
        const Status done =
            RunWithProgress(this, NamedText::CfSubmitCaption, [&](const WorkControl& work) -> Status {
                const Result<std::shared_ptr<ByteFile>> message = maker.MakeFile();
                if (!message) return message.error();
                // A stop requested while the file was made ends the work before anything reaches
                // the Outbox.
                if (work.stop.stop_requested()) return Cancelled();
                const Result<MessageNumber> stored =
                    PutSubmissionIntoOutbox(help_, account, *message, maker.messageOptions, work.stop);
                // The number is set only when storing succeeded, and so tells a stored message
                // from a failed or cancelled run.
                if (stored) number = *stored;
                return StatusOf(stored);
            });
        // The number decides, not the status. Once the message is stored the result is true, even
        // if the run reports something else; otherwise the user might submit it a second time.
        if (!number) return Succeeded(this, done);
        // A message with a delay just stays in the Outbox. Otherwise sending is posted, with no
        // reference to this window in the call.
        if (maker.messageOptions.delay.empty())
            services_.mainQueue.Post(
                [&services = services_, account, number] { SendNow(services, *account, *number); });
        return true;
    }

    void reject() override {
        // When the user answers No, the window stays open with its values.
        if (Confirm(this, GetLng(NamedText::CfAskClose), Buttons::YesNo)) OkCancelDialog::reject();
    }

    void done(int result) override {
        // QDialog passes both accepting and rejecting through done, so the sizes are saved either
        // way.
        SaveFormSizes(*this, kSection);
        OkCancelDialog::done(result);
    }

protected:
    // Enter presses only a button that has the focus. The default button would send an unfinished form.
    void keyPressEvent(QKeyEvent* event) override {
        if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
            OkCancelDialog::keyPressEvent(event);
    }

private:
    // Both boxes are filled from the same choices, one row per choice, so an index means the same
    // choice in the two of them.
    QLayout* MakeTopPanel() {
        auto *senders = Named<QComboBox>("cbFrom"), *accounts = Named<QComboBox>("cbAccount");
        const std::vector<SenderChoice> choices = GetSenderChoices(services_.store.Accounts());
        for (const SenderChoice& choice : choices) {
            senders->addItem(ToQt(choice.text));
            accounts->addItem(ToQt(choice.account->GetName()));
        }
        for (QComboBox* box : {senders, accounts}) {
            // The first choice of the account is selected. If it has none, the index equals the
            // number of choices, for example 3 of 0 to 2, which Qt treats as no selection.
            box->setCurrentIndex(static_cast<int>(
                std::ranges::find(choices, submission_.account, &SenderChoice::account) - choices.begin()));
            // The signal activated comes from the user and not from setCurrentIndex, so the two
            // boxes can set each other without a loop.
            connect(box, &QComboBox::activated, this, [=, this](int index) {
                senders->setCurrentIndex(index);
                accounts->setCurrentIndex(index);
                submission_.account = choices[index].account;
                // Going back to the form leaves no preview on view that was made for the previous
                // account.
                pages_->setCurrentIndex(kFormPage);
            });
        }
        // Without allowed recipients the box has to be editable, since its list would offer
        // nothing to choose.
        recipients_->setEditable(card_.editsRecipients || card_.allowedRecipients.empty());
        // With this policy long addresses do not widen the window.
        recipients_->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        for (const std::string& addresses : card_.allowedRecipients) recipients_->addItem(ToQt(addresses));

        auto* form = new QFormLayout;
        form->addRow(Lng(NamedText::CfIssuer), MakeNote("lIssuer", ToQt(card_.issuer)));
        form->addRow(Lng(NamedText::CfRecipient), recipients_);
        form->addRow(Lng(NamedText::CfPresentAs), senders);
        form->addRow(Lng(NamedText::CfAccount), accounts);
        return form;
    }

    TListDataIO Lists() const { return TListDataIO(services_.files, services_.dataFolder); }

    void AddListChooser() {
        std::vector<ListKey> keys = ParseListKeys(card_.lists);
        // Lists that are empty or read-only are not offered for editing. If none is left, the box
        // and its caption are not created at all.
        std::erase_if(keys, [store = Lists()](const ListKey& key) {
            const TListData list = store.LoadList(key);
            return list.IsEmpty() || list.isReadOnly;
        });
        if (keys.empty()) return;
        auto* box = Named<QComboBox>("cbLists");
        for (const ListKey& key : keys) box->addItem(ToQt(key.name));
        connect(box, &QComboBox::activated, this, [this, keys](int index) {
            // The list is loaded again for each choice, so that edits saved earlier in this window
            // are included. The index fits because the handler holds the filtered keys from which
            // the box was filled.
            TListData list = Lists().LoadList(keys[index]);
            EditListData(this, list,
                         [this](const TListData& edited) { return Lists().WriteLists({&edited, 1}); });
        });
        auto* caption = new QLabel(Lng(NamedText::CfAttachedLists));
        caption->setBuddy(box);
        Content().addLayout(Line({caption, box, kGap}));
    }

    void OpenForm() {
        // The handlers are set before ShowForm, so that the fields can ask for their initial
        // values while the form is built.
        html::FormEvents& events = view_->formEvents;
        events.onReadInputValue = [this](const std::string& name) {
            return submission_.GetInitialValue(name);
        };
        events.onInpValChange = [this](const auto&) { Recalculate(); };
        events.onGetValue = [this](const std::string& kind, const std::string& value, const std::string&) {
            return ButtonClicked(kind, value);
        };
        events.onShowList = [this](const std::string& text, auto deliver) {
            ListButtonClicked(text, std::move(deliver));
        };
        events.onSubmit = [this](const html::FormSubmission& submission) {
            // pressed_ points to the event's own data and must not outlive it. click works
            // synchronously, so Submit and Recalculate see the button, and the rollback then
            // resets the pointer even if Submit fails.
            const QScopedValueRollback pressing(pressed_, &submission);
            OkButton().click();
        };
        ShowForm(*view_, card_.rawHtml);
        // This fills the calculated fields before the user has changed anything.
        Recalculate();

        // Only chosen files are attached, so each field for one needs a way to choose it.
        for (QLineEdit* edit : view_->findChildren<QLineEdit*>()) {
            // The object name of a field is the name of its parameter. Fields that match no
            // parameter, or one that is not a file name, get no button.
            const TCardFileParam* parameter = card_.FindParameter(edit->objectName().toStdString());
            if (!parameter || parameter->type != TCardFileParam::Type::FileName) continue;
            QAction* choose =
                edit->addAction(Glyph("document_open", GlyphTone::Grey), QLineEdit::TrailingPosition);
            choose->setText(Lng(NamedText::CfChooseFile));
            choose->setShortcut(Qt::Key_F4);
            // F4 works just in the field that has the focus. With a wider context the same key on
            // several file fields would be ambiguous.
            choose->setShortcutContext(Qt::WidgetShortcut);
            // ButtonClicked returns the old text if the dialog is cancelled, so the field then
            // keeps its value.
            connect(choose, &QAction::triggered, this,
                    [this, edit] { edit->setText(ToQt(ButtonClicked("File", edit->text().toStdString()))); });
        }
        view_->setFocus();
    }

    // Returns the fields with the calculated ones brought up to date, as they also are in the form.
    FormValues Recalculate(FormValues* memos = nullptr) {
        FormValues fields;
        for (const html::FormValue& control : view_->GetInputValues()) {
            // starts_with gives 0 or 1, which serves as the offset: "&Name" becomes "Name", and
            // "Name" stays as it is.
            fields.Set(std::string_view(control.name).substr(control.name.starts_with('&')), control.value);
            // The memos are recorded by name alone. Their text is in the returned fields.
            if (memos && control.type == "FormatInpMemo") memos->Set(control.name, {});
        }
        // The window's own button must not choose between "Accept" and "Decline".
        if (const auto button = pressed_ ? pressed_->button : view_->GetOnlySubmitButton())
            fields.Set(button->name, button->value);
        // The button's value must be in the fields by now, so that calculations can use it.
        // Afterwards only calculated parameters are written back to the form, and what the user
        // typed elsewhere is left alone.
        submission_.Recalculate(fields);
        for (const TCardFileParam& parameter : card_.parameters)
            if (parameter.isCalculated) view_->SetInputValue(parameter.name, fields.Get(parameter.name));
        return fields;
    }

    std::string ButtonClicked(const std::string& kind, const std::string& value) {
        // If the user cancels, or the kind is unknown, the value comes back unchanged, so callers
        // can assign the result without a check.
        if (EqualNoCase(kind, "List") || EqualNoCase(kind, "AddresBook"))
            return PickAddresses(services_, this, submission_.account.get(), value).value_or(value);
        if (!EqualNoCase(kind, "File")) return value;
        TOpenDialog dialog;
        dialog.filter = Lng(NamedText::CfAllFiles);
        if (!value.empty()) dialog.initialDir = QFileInfo(ToQt(value)).path();
        if (!dialog.Execute(this)) return value;
        // Choosing a file here is what allows it to be attached. A path that was just typed does
        // not pass this call.
        submission_.AllowFile(dialog.fileName.toStdString());
        return dialog.fileName.toStdString();
    }

    void ListButtonClicked(std::string_view text, std::function<void(const std::string&)> deliver) {
        // CutToken takes the part before the comma and leaves the rest in text: "Towns,Code" gives
        // the name "Towns" and the target "Code".
        const std::string name(CutToken(text, ','));
        const auto list = std::make_shared<TListData>(
            Lists().LoadList({name, card_.variableScope.empty() ? "default" : card_.variableScope}));
        // An empty list opens no picker, and deliver is not called.
        if (list->IsEmpty()) return;
        // The callback can run after this method has returned. It therefore shares ownership of
        // the list and holds its own copy of the target, where a view could dangle.
        ShowListPicker(view_, list, [list, deliver, target = std::string(text)](std::size_t row) {
            deliver(NbspToken(list->KeyOfRow(row)) + list->RowText(row, target));
        });
    }

    // Returns the context only if there are no problems and the variables were saved. Submit and
    // Preview both start here, so a preview saves the variables too.
    std::optional<TSubmissionContext> Check() {
        FormValues memos;
        const FormValues fields = Recalculate(&memos);
        auto [context, problems] = submission_.Collect(fields, memos);
        // The variables are saved before the problems are looked at, so this happens even when the
        // form is still incomplete.
        const bool isSaved = Succeeded(this, submission_.SaveVariables(context));
        // The rows of the previous check are removed first, or problems already solved would
        // remain listed.
        errors_->setRowCount(0);
        for (const auto& [parameter, text] : problems)
            SetRow(*errors_, errors_->rowCount(), {ToQt(parameter), ToQt(text)});
        errors_->setVisible(!problems.empty());
        if (problems.empty()) {
            view_->HighlightInput({}, {});
            return isSaved ? std::optional(std::move(context)) : std::nullopt;
        }
        // The form has to be in front for the highlight to be seen. It marks the first problem,
        // while the grid lists them all.
        pages_->setCurrentIndex(kFormPage);
        view_->HighlightInput(problems.front().parameter, Qt::yellow);
        return std::nullopt;
    }

    bool Build(TCardFileOutMaker& maker) {
        // The recipient is read while the lambda is created, so the work itself does not touch a
        // control.
        return Succeeded(this, RunWithProgress(this, NamedText::CfSubmitCaption,
                                               [&, to = recipients_->currentText().toStdString()](
                                                   const WorkControl&) { return maker.Build(to); }));
    }

    // Shows what the window does not: the files, and recipients other than the ones entered.
    bool ConfirmSending(const TCardFileOutMaker& maker, const TSubmissionContext& context,
                        bool isUnattended) {
        // Drafts are used to compare the recipients as parsed, not the texts of the headers. If
        // one person was entered and the form adds a second as BCC, the sets differ.
        editor::Draft made, shown;
        for (const char* field : {"To", "CC", "BCC"}) made.Set(field, maker.GetHeader(field), true);
        shown.Set("To", recipients_->currentText().toStdString(), true);
        const bool hasOtherRecipients = made.Recipients() != shown.Recipients();
        // An unattended run asks about other recipients unless the form is trusted, and does not
        // ask about attachments. An attended run asks about either, trusted or not.
        const bool asks = isUnattended ? hasOtherRecipients && !submission_.isTrusted
                                       : hasOtherRecipients || !maker.attachedFiles.empty();
        // Files that were left out lead to the question in both kinds of run, because the message
        // would lack something the form named.
        if (asks || !context.unchosenFiles.empty()) {
            std::string details = Listed(GetLng(NamedText::CfRecipients) + ":", made.Recipients());
            if (!maker.attachedFiles.empty())
                details += "\n\n" + Listed(GetLng(NamedText::CfFilesAttached), maker.attachedFiles);
            if (!context.unchosenFiles.empty())
                details += "\n\n" + Listed(GetLng(NamedText::CfFilesLeftOut), context.unchosenFiles);
            if (!Confirm(this, GetLng(NamedText::CfAskSend), Buttons::YesNo, details)) return false;
        }
        // This is a second, separate question. It is skipped if the message is encrypted or the
        // account does not want to be asked.
        return maker.options.encrypt || !maker.Account().Get(AccountProperty::ConfirmUnencrypted) ||
               editor::ConfirmUnencryptedSend(this, made.Recipients());
    }

    void Preview() {
        auto* environment = services_.interfaces.Find<viewer::ViewerEnvironment>();
        const std::optional<TSubmissionContext> context = Check();
        // Each failure leads back to the form, so the preview page does not stay in front with an
        // outdated or empty view.
        if (!context || !environment) return pages_->setCurrentIndex(kFormPage);
        TCardFileOutMaker maker(submission_.account, help_, card_, *context, submission_.isTrusted);
        const TMsgContentLoader loader(ContentOptions::ForViewer(services_.settings),
                                       environment->HelpFor(nullptr));
        Ref<TMsgContent> content;
        const auto load = [&](const WorkControl&) -> Status {
            const Result<std::shared_ptr<ByteFile>> file = maker.MakeFile();
            // A failure to make the file is passed on as the result of parsing, so load has one
            // status to return.
            const Result<TRFCMessage> message = file ? ParseRFCMessage(*file) : file.error();
            if (message) content = loader.LoadFromMessage(*message);
            return StatusOf(message);
        };
        // Build has to succeed before load runs, because load makes the file from what Build
        // prepared.
        if (!Build(maker) || !Succeeded(this, RunWithProgress(this, NamedText::CfPreview, load)))
            return pages_->setCurrentIndex(kFormPage);

        // The viewer is created once and then reused. The two command collections must exist
        // first, since its constructor takes them by reference.
        if (!preview_) {
            listCommands_ = services_.controller.Manager().CreateInstance("MsgCtl"_id);
            viewerCommands_ = services_.controller.Manager().CreateInstance("ViewFrame"_id);
            preview_ = std::make_unique<viewer::TMsgViewFrame>(*environment, viewer::Place::Dialog,
                                                               *listCommands_, *viewerCommands_);
            preview_->ShowOnly();
            pages_->widget(kPreviewPage)->layout()->setContentsMargins({});
            pages_->widget(kPreviewPage)->layout()->addWidget(preview_.get());
        }
        content->account = submission_.account;
        preview_->LoadMessage(content, 0);
    }

    Services& services_;
    const templates::TemplateHelp& help_;
    const TCardFile& card_;
    Submission& submission_;
    QComboBox* const recipients_ = Named<QComboBox>("cbRecipient");
    QTabWidget* const pages_ = Named<QTabWidget>("pcPages");
    html::TViewerCss* const view_ = MakeFormView();
    const html::FormSubmission* pressed_ = nullptr; // Set while a button of the form submits it.
    QTableWidget* const errors_ =
        MakeGrid("fm_Errtxt", {Lng(Text::MailboxNameColumn), Lng(NamedText::CfErrors)}, GridKind::ReadOnly);
    // These are declared before preview_, so they are destroyed after the viewer that was given
    // references to them.
    std::unique_ptr<TPropertyCollection> listCommands_, viewerCommands_;
    // The layout also makes the viewer a child of the page, but this pointer deletes it first,
    // while the members are destroyed. Qt then removes it from its parent, so it is not deleted
    // twice.
    std::unique_ptr<viewer::TMsgViewFrame> preview_;
};

// A link id in the command takes precedence, and the name is then ignored. Names are compared
// without regard to case, and the first match wins. The result is null if nothing matches.
const TCardFileLink* FindLink(const Services& services, const TSubmitCardFileCommand& command) {
    for (const TCardFileLink* link : services.config.All<TCardFileLink>())
        if (command.link ? link->StorageId() == command.link
                         : FoldCase(link->Get(TCardFileLink::kName)) == FoldCase(command.formName))
            return link;
    return nullptr;
}

// Asks whether a received form may use private data, if it wants to.
bool AskForTrust(Services& services, QWidget* owner, const Submission& submission, std::uint32_t id,
                 TDataContainer link) {
    constexpr std::size_t kMaxListed = 20;
    const std::set<std::string> all = submission.FindPrivateUses();
    // A form that uses nothing private causes no question and remains untrusted.
    if (all.empty()) return false;
    std::vector<std::string> uses;
    for (const std::string& each : all)
        if (uses.size() < kMaxListed) uses.push_back(OnOneLine(each));
    // The ellipsis shows that the list was cut: of 25 uses, 20 are listed and followed by it.
    if (uses.size() < all.size()) uses.emplace_back("…");
    bool remembers = false;
    const Prompt question{
        .text = GetLng(NamedText::CfAskTrust),
        .buttons = Buttons::YesNo,
        .icon = PromptIcon::Warning,
        .preset = Answer::No,
        .checkText = GetLng(NamedText::CfAlwaysTrust),
        .details =
            Listed(FormatText(NamedText::CfFormWants, OnOneLine(link.Get(TCardFileLink::kName))), uses)};
    // The preset is No, and any answer but Yes refuses the trust.
    if (ShowConfirmation(owner, question, &remembers) != Answer::Yes) return false;
    link.Set(LinkProperty::Trusted, true);
    // Without the tick the link is not stored, and the trust holds for this submission. If storing
    // fails, the user is told, but the answer still counts.
    if (remembers) Succeeded(owner, StatusOf(StoreLink(services, id, link)));
    return true;
}

}

Status ShowCardFileSubmitter(Services& services, QWidget* owner, const TSubmitCardFileCommand& command) {
    const TCardFileLink* found = FindLink(services, command);
    if (!found)
        return Error(ErrorKind::NotFound, FormatText(NamedText::CfFormNotFound, UpperCase(command.formName)));
    // The id and the data are taken here, so the later steps, which may store the link, do not
    // depend on the pointer.
    const std::uint32_t id = found->StorageId();
    const TDataContainer link = *found;
    const Ref<TUser> account = ChooseAccount(
        services.store.Accounts(), command.account ? command.account : CurrentAccount(services), true);
    if (!account) return Error(ErrorKind::NotFound, GetLng(NamedText::CfNoAccount));

    // The data file is deleted only after it was read, so that a failure does not lose the values.
    const Result<LoadedCardFile> loaded =
        OpenCardFile(services, owner, link.Get(LinkProperty::Text), account);
    if (!loaded) return loaded.error();
    // The submission refers to the loaded card and the window to both. Their order of declaration
    // ensures that the window is destroyed first.
    Submission submission(loaded->card, services.interfaces.Get<templates::TemplateHelp>(), account);
    if (!command.dataFile.empty())
        if (Status read = submission.LoadDataFile(command.dataFile); !read) return read;
    if (std::error_code ignored; command.deletesDataFile) std::filesystem::remove(command.dataFile, ignored);

    // A stored trust skips the question. The answer is needed before the next step, which reads
    // the context message for a trusted form only.
    submission.isTrusted =
        link.Get(LinkProperty::Trusted) || AskForTrust(services, owner, submission, id, link);
    // The message is loaded just for default templates, so a card without them does not wait for
    // it.
    const bool hasTemplates = std::ranges::any_of(
        loaded->card.parameters, [](const auto& each) { return !each.defaultTemplate.empty(); });
    if (const Ref<FolderHandle> folder = services.store.FindHandle(command.context.folder);
        folder && submission.isTrusted && hasTemplates) {
        const Status read = RunWithProgress(owner, NamedText::CfOpening, [&](const WorkControl&) {
            const Result<Ref<TMsgContent>> content = TMsgContentLoader(ContentOptions::PlainText())
                                                         .LoadFromFolder(*folder, command.context.number);
            if (content) submission.contextMessage = *content;
            return StatusOf(content);
        });
        // A failure is shown but does not end the command. The form then opens without a context
        // message.
        Succeeded(owner, read);
    }

    TCardFileSubmiter window(services, owner, *loaded, submission);
    // If submitting at once fails, Run shows the same window with its values and listed problems,
    // so that the user can correct them. Success in either way skips the Cancelled result.
    return (command.submitsAtOnce && window.Submit(true)) || window.Run() ? Status() : Cancelled();
}

}
