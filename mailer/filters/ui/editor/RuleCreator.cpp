/*
 * Lets the user make a rule out of a message. CreateRuleFromMessage finds the message and the
 * account, fills the dialog with texts from the headers and runs it. On acceptance Save has
 * MakeRule turn the fields into conditions and actions, stores the rule in the chosen set and
 * leaves the result in `created`, which stays empty if the dialog is cancelled. The widgets are
 * reached by the names in kRows, so a name there must match its uses in the code.
 */
#include "filters/ui/editor/RuleCreator.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/OneLine.h"
#include "filters/editing/RuleTree.h"
#include "filters/ui/editor/TextNames.h"
#include "message/rfc822/AddressList.h"
#include "msglist/selector/FolderSelector.h"
#include "settings/preferences/PageSection.h"
#include "store/config/ColorGroups.h"
#include "store/folders/AccountChoice.h"
#include "store/folders/FolderIdList.h"
#include "store/msgbase/AddressLists.h"
#include "templates/HeaderValues.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Selection.h"
#include "ui/shell/Services.h"

namespace mailer::filters {

namespace {

using K = PageRow::Kind;

// Host rows must yield editable combo boxes, since Offer fills eName, eSender and eRece with
// choices; eSubj and eFolder are plain line edits. A dependsOn entry names the check box that
// governs the row.
constexpr PageRow kRows[] = {
    {.kind = K::Host, .name = "eName", .caption = NamedText::RuleName},
    {.kind = K::Note, .name = "lAccount", .caption = NamedText::CreatorAccount},
    {.kind = K::Combo, .name = "cbUse", .caption = NamedText::CreatorUseFor},
    {.kind = K::Check, .name = "cbOver", .caption = NamedText::CreatorOverride, .underField = true},
    {.kind = K::Check, .name = "cbCommon", .caption = NamedText::CreatorCommon, .underField = true},
    {.kind = K::Heading, .name = "lDetect", .caption = NamedText::CreatorDetectBy},
    {.kind = K::Check, .name = "cbSender", .caption = NamedText::CreatorSender},
    {.kind = K::Host, .name = "eSender", .sameLine = true, .dependsOn = "cbSender"},
    {.kind = K::Check, .name = "cbSubj", .caption = NamedText::CreatorSubject},
    {.kind = K::Text, .name = "eSubj", .sameLine = true, .dependsOn = "cbSubj"},
    {.kind = K::Check, .name = "cbRece", .caption = NamedText::CreatorRecipient},
    {.kind = K::Host, .name = "eRece", .sameLine = true, .dependsOn = "cbRece"},
    {.kind = K::Heading, .name = "lActions", .caption = NamedText::CreatorActions},
    {.kind = K::Check, .name = "cbMove", .caption = NamedText::CreatorMove},
    {.kind = K::Text, .name = "eFolder", .sameLine = true, .dependsOn = "cbMove"},
    {.kind = K::Button,
     .name = "bBrowse",
     .caption = NamedText::CreatorBrowse,
     .sameLine = true,
     .dependsOn = "cbMove"},
    {.kind = K::Check, .name = "cbFlag", .caption = NamedText::CreatorFlag},
    {.kind = K::Check, .name = "cbUnflag", .caption = NamedText::CreatorUnflag, .sameLine = true},
    {.kind = K::Check, .name = "cbPark", .caption = NamedText::CreatorPark},
    {.kind = K::Check, .name = "cbUnpark", .caption = NamedText::CreatorUnpark, .sameLine = true},
    {.kind = K::Check, .name = "cbSetColor", .caption = NamedText::CreatorColour},
    {.kind = K::Combo, .name = "cbColor", .sameLine = true, .dependsOn = "cbSetColor"},
    {.kind = K::Note, .name = "lMore", .caption = NamedText::CreatorMore}};

// The sender chooses this name, so it must not become a path, a macro or a standard folder's name.
std::string ProposeFolderName(const std::string& sender, const FolderTree& folders) {
    std::string name = sender;
    // For example, "Sales/EU 50%" becomes "Sales_EU 50_" before it is cleaned as a file name.
    std::ranges::replace_if(name, [](char c) { return c == '\\' || c == '/' || c == '%'; }, '_');
    // A blank name stays empty, which leaves the folder field empty and the dialog incomplete
    // until the user fills it.
    name = Trim(name).empty() ? std::string() : CleanFileName(name);
    const TMailFolder* existing = name.empty() ? nullptr : folders.FindByPath(name);
    // An ordinary folder of this name is proposed as it is, so mail from a known sender goes to
    // the folder already there. Only a folder that cannot be deleted is avoided, by adding an
    // underscore.
    return existing && !FolderTree::CanBeDeleted(*existing) ? name + "_" : name;
}

class TFilterCreator final : public OkCancelDialog {
public:
    TFilterCreator(Services& services, QWidget* owner, TUser& account);
    void FillFromMessage(const TMailMessage& message, const AddressLists& addresses);

    // Set only when Save has succeeded.
    std::optional<CreatedRule> created;

private:
    bool IsChecked(const char* box) const { return page_->Get<QCheckBox>(box).isChecked(); }
    QLineEdit& Edit(const char* name) const;
    void Offer(const char* name, const std::vector<std::string>& texts, std::size_t first);
    void Browse();
    Result<std::shared_ptr<TMessageFilter>> MakeRule(RuleSetKind set);
    bool Save();

    Services& services_;
    const Ref<TUser> account_;
    SettingsPage* const page_;
    // True only while the Edit button runs accept(), during which Save copies it into `created`.
    bool opensEditor_ = false;
};

TFilterCreator::TFilterCreator(Services& services, QWidget* owner, TUser& account)
    : OkCancelDialog(owner, "FilterCreator", Lng(NamedText::CreatorTitle)),
      services_(services),
      account_(&account),
      page_(new SettingsPage("pnFilter", kRows, services.secrets, this)) {
    page_->layout()->setContentsMargins({});
    auto& accountLine = page_->Get<QLabel>("lAccount");
    accountLine.setTextFormat(Qt::PlainText);
    accountLine.setText(Lng(NamedText::CreatorAccount, account.GetName()));
    page_->setMinimumWidth(fontMetrics().averageCharWidth() * 70);
    Add(page_);
    int captionWidth = 0;
    // These boxes start lines that hold further fields, so they all get the width of the widest
    // one to align what follows them.
    const auto aligned = {"cbSender", "cbSubj", "cbRece", "cbMove", "cbFlag", "cbPark"};
    for (const char* box : aligned)
        captionWidth = std::max(captionWidth, page_->Get<QWidget>(box).sizeHint().width());
    for (const char* box : aligned) page_->Get<QWidget>(box).setMinimumWidth(captionWidth);

    using enum RuleSetKind;
    for (const RuleSetKind set : {Incoming, Outgoing, Read, Replied})
        page_->Get<QComboBox>("cbUse").addItem(QString::fromStdString(GetRuleSetName(set)),
                                               static_cast<int>(set));
    auto& colours = page_->Get<QComboBox>("cbColor");
    // The first group is stored as 0 and not by its key, as in the editor's colour menu.
    for (const TColorGroup& group : services.store.ColorGroups().Groups())
        colours.addItem(QString::fromStdString(group.GetCaption()),
                        colours.count() ? static_cast<int>(group.GetKey()) : 0);
    for (const char* box : {"cbSender", "cbMove"}) page_->Get<QCheckBox>(box).setChecked(true);
    // Ticking one box of a pair clears the other. Clearing sends toggled(false), which does
    // nothing here, so the connections do not loop, and both boxes may be off.
    for (const auto& [one, other] : {std::pair("cbFlag", "cbUnflag"),
                                     {"cbUnflag", "cbFlag"},
                                     {"cbPark", "cbUnpark"},
                                     {"cbUnpark", "cbPark"}})
        connect(&page_->Get<QCheckBox>(one), &QCheckBox::toggled,
                [box = &page_->Get<QCheckBox>(other)](bool on) {
                    if (on) box->setChecked(false);
                });
    connect(&page_->Get<QPushButton>("bBrowse"), &QPushButton::clicked, this, &TFilterCreator::Browse);

    QPushButton& edit = AddButton("bEdit", Lng(NamedText::CreatorEdit), [this] {
        opensEditor_ = true;
        accept();
        // Reset in case Save refused and the dialog stayed open; a later OK would otherwise open
        // the editor.
        opensEditor_ = false;
    });
    preferences::AddHelpButton(*this, services);
    const auto update = [this, &edit] {
        // Moving needs a folder name that is not blank. Without moving, the dialog can be accepted
        // even if nothing else is ticked.
        const bool isComplete = !IsChecked("cbMove") || !Edit("eFolder").text().trimmed().isEmpty();
        OkButton().setEnabled(isComplete);
        edit.setEnabled(isComplete);
    };
    connect(page_, &SettingsPage::Changed, this, update);
    // Called once by hand, because the ticks set above came before the connection.
    update();
    canAccept = [this] { return Save(); };
}

// Works for both kinds of text row: an editable combo box gives its inner line edit, any other row
// must be a line edit itself.
QLineEdit& TFilterCreator::Edit(const char* name) const {
    const auto* box = page_->findChild<QComboBox*>(name);
    return box ? *box->lineEdit() : page_->Get<QLineEdit>(name);
}

// Fills a combo box with the texts, leaving out empty and repeated ones, and puts texts[first] in
// the field. `first` counts in `texts` and not in the box, whose positions shift when a text is
// left out, and it must be a valid index.
void TFilterCreator::Offer(const char* name, const std::vector<std::string>& texts, std::size_t first) {
    auto& box = page_->Get<QComboBox>(name);
    // Keeps a long list of recipients from widening the dialog.
    box.setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    for (const std::string& text : texts)
        if (const QString item = QString::fromStdString(text); !item.isEmpty() && box.findText(item) < 0)
            box.addItem(item);
    box.setEditText(QString::fromStdString(texts[first]));
}

void TFilterCreator::FillFromMessage(const TMailMessage& message, const AddressLists& addresses) {
    struct Texts {
        std::vector<std::string> full, bare;
    };
    const auto textsOf = [&](AddressListKind kind) {
        Texts texts;
        for (const TRFCAddressItem& item : TRFCAddressList(addresses[kind])) {
            const std::string name = item.GetDisplayName(), address = item.GetAddress();
            // An address without a name, or with itself as the name, is listed once and not as "a
            // <a>".
            texts.full.push_back(name.empty() || name == address ? address : name + " <" + address + ">");
            texts.bare.push_back(address);
        }
        return texts;
    };
    const Texts from = textsOf(AddressListKind::From), to = textsOf(AddressListKind::To);
    Offer("eName", {message.SenderName(), message.Subject(), message.RecipientNames()}, 0);
    // Index 2 is the first bare address, which is preset because it stays the same when the
    // sender's display name changes. It is empty if the message has no From address.
    Offer("eSender",
          {message.SenderName(), Join(from.full, ", "), from.bare.empty() ? "" : from.bare.front()}, 2);
    // A header never contains several bare addresses in a row, so each is offered alone.
    std::vector<std::string> recipients{message.RecipientNames(), Join(to.full, ", ")};
    recipients.insert(recipients.end(), to.bare.begin(), to.bare.end());
    // The names and the joined full addresses take 0 and 1, so the first bare address is at 2.
    // Without any address, the names at 0 are preset.
    Offer("eRece", recipients, to.bare.empty() ? 0 : 2);
    // The reply prefix is dropped, so "Re: Invoice" offers "Invoice", a text found in the first
    // message as well as in the replies.
    Edit("eSubj").setText(
        QString::fromStdString(std::string(templates::ParseRePrefix(message.Subject()).rest)));
    Edit("eFolder").setText(
        QString::fromStdString(ProposeFolderName(message.SenderName(), services_.store.Folders(*account_))));
}

void TFilterCreator::Browse() {
    // A folder of the rule's own account is shown by its relative path, one of another account by
    // its full path. The field keeps its text if no folder is chosen.
    if (const TMailFolder* folder = SelectFolder(this, services_.store, services_.selection.Folder()))
        Edit("eFolder").setText(QString::fromStdString(
            &folder->Account() == account_.get() ? folder->GetRelativePath() : folder->GetPath()));
}

// Builds the rule from the fields, and may ask a question and create the target folder on the way.
// The question comes first, so cancelling it leaves no new folder behind.
Result<std::shared_ptr<TMessageFilter>> TFilterCreator::MakeRule(RuleSetKind set) {
    auto rule = std::make_shared<TMessageFilter>();
    rule->name = Edit("eName").text().toStdString();
    rule->isActive = true;
    constexpr std::tuple<const char*, const char*, ConditionType> kDetectors[] = {
        {"cbSender", "eSender", ConditionType::Sender},
        {"cbSubj", "eSubj", ConditionType::Subject},
        {"cbRece", "eRece", ConditionType::Recipient}};
    TMsgComplexFilter condition;
    for (const auto& [box, field, type] : kDetectors)
        if (const QString text = Edit(field).text(); IsChecked(box) && !text.trimmed().isEmpty())
            condition.AddFilter(Connective::And, TBasicMsgFilter(type, {"0", text.toStdString()}));
    rule->SetFilterText(condition.GetText());

    // Must be the first action added, because the folder is filled in later through
    // actions.front().
    if (IsChecked("cbMove")) rule->actions.emplace_back(ActionType::Move);
    for (const auto& [box, type] : {std::pair("cbFlag", ActionType::Flag),
                                    {"cbUnflag", ActionType::Unflag},
                                    {"cbPark", ActionType::Park},
                                    {"cbUnpark", ActionType::Unpark}})
        if (IsChecked(box)) rule->actions.emplace_back(type);
    if (IsChecked("cbSetColor"))
        rule->actions.emplace_back(ActionType::SetColour,
                                   ColourSettings{page_->Get<QComboBox>("cbColor").currentData().toInt()});
    // For these two sets the rule is limited to the account's root folder and everything below it.
    if (set == RuleSetKind::Read || set == RuleSetKind::Replied) {
        TFolderIDList top;
        top.Add(services_.store.Folders(*account_).Root());
        rule->folders = top.GetText(services_.store);
        rule->folderFlags = TMessageFilter::OnlyListedFolders | TMessageFilter::WithSubfolders;
    }

    if (ActsOnEveryMessage(*rule, set)) {
        const Answer answer = AskAboutRuleWithoutCondition(this, rule->name);
        if (answer == Answer::Cancel) return Error(ErrorKind::Cancelled, {});
        // No does not stop the saving; the rule is stored as inactive.
        rule->isActive = answer == Answer::Yes;
    }
    if (IsChecked("cbMove")) {
        Result<std::string> path = Edit("eFolder").text().trimmed().toStdString();
        // Where this interface is present, it may change the path or fail. An error is kept in
        // `path` and passed on by the next statement.
        if (auto* mailboxes = services_.interfaces.Find<ServerMailboxes>())
            path = mailboxes->MakePath(*account_, *path, this);
        const auto folder = path ? services_.store.MakeFolder(*path, *account_) : path.error();
        if (!folder) return folder.error();
        if ((*folder)->IsVirtual())
            return Error(ErrorKind::Invalid, GetLng(Text::YouCantSelectVirtualFolder));
        // The path is taken from the folder itself and not from the typed text.
        rule->actions.front().settings = StoreSettings{(*folder)->GetPath()};
    }
    return rule;
}

// Returning false keeps the dialog open, so the user can correct the input after the error is
// shown.
bool TFilterCreator::Save() {
    const auto set = static_cast<RuleSetKind>(page_->Get<QComboBox>("cbUse").currentData().toInt());
    const auto rule = MakeRule(set);
    SortingOffices& offices = services_.interfaces.Get<SortingOffices>();
    const Ref<TUser> owner = IsChecked("cbCommon") ? Ref<TUser>(&services_.store.Root()) : account_;
    TMsgFilterList list = offices.GetFilterList(*owner, set);
    // Overriding puts the rule at the front of the list, ahead of the existing ones; otherwise it
    // goes to the end.
    if (rule && IsChecked("cbOver"))
        list.InsertSubtree(0, {{*rule}}, false);
    else if (rule)
        list.Add(*rule);
    // A failed rule ends here with its own error, so `*rule` is valid in the lines after this
    // block.
    if (const Status saved = rule ? offices.SetFilterList(*owner, set, list) : rule.error(); !saved) {
        ShowError(this, saved.error());
        return false;
    }
    // A shared rule runs only for the accounts that have taken it over.
    if (owner->IsRoot()) offices.TakeOverRule(*account_, (*rule)->uid);
    created = {owner, set, (*rule)->uid, opensEditor_};
    return true;
}

}

// Shared by the dialog here and by pasting in the editor. Yes means an active rule, No an inactive
// one and Cancel no rule at all. The name may come from a message or from pasted text, so it is
// put on one line to keep the question readable.
Answer AskAboutRuleWithoutCondition(QWidget* owner, const std::string& name) {
    return ShowConfirmation(owner, {.text = FormatText(NamedText::AskRuleWithoutCondition, OnOneLine(name)),
                                    .buttons = Buttons::YesNo,
                                    .icon = PromptIcon::Warning,
                                    .preset = Answer::No});
}

// Returns nothing if the folder or message no longer exists, if no account results, or if the
// dialog ends without saving.
std::optional<CreatedRule> CreateRuleFromMessage(Services& services, QWidget* owner, MessageId id) {
    const TMailFolder* folder = services.store.FindFolderByNumber(id.folder);
    if (!folder) return std::nullopt;
    auto base = folder->Handle()->OpenBase();
    const auto message = base->GetMessage(id.number);
    if (!message) return std::nullopt;
    // A common folder or a message file belongs to no account, so the rule is for the one that would reply.
    Ref<TUser> account(&folder->Account());
    if (account->IsRoot() || folder->IsTemporary()) {
        const AccountList& accounts = services.store.Accounts();
        const GuessedAccount guessed = GuessAccount(accounts, *folder->Handle(), **message);
        // A clear guess wins. An unclear one is used only for a folder without an account of its
        // own, while a temporary folder that has one keeps it. The user may still change the
        // proposal.
        account =
            ChooseAccount(accounts, guessed.isClear || account->IsRoot() ? guessed.account : account, true);
    }
    if (!account) return std::nullopt;
    TFilterCreator dialog(services, owner, *account);
    // If the address lists cannot be read, the dialog still opens, with just the names and the
    // subject to offer.
    dialog.FillFromMessage(**message, GetAddressLists(base.base, **message).ValueOr({}));
    dialog.Run();
    return dialog.created;
}

}
