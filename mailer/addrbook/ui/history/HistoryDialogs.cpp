/*
 * Builds the modal dialogs that edit, prune and extend the address history, and the preferences
 * page that controls how it is collected. The dialogs that change the history do their writing
 * inside `canAccept`, so a failed write is reported while the dialog is still open and the input
 * is not lost. The dialog that asks for new addresses writes nothing and leaves storing to its
 * caller. The page is laid out from a table of rows; what has no property in that table, the
 * accounts and the folders to scan, is held by the page itself and saved in its own `Commit`.
 */
#include "addrbook/ui/history/HistoryDialogs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>

#include "addrbook/history/MailHistory.h"
#include "addrbook/ui/forms/Forms.h"
#include "addrbook/ui/history/HistoryScanner.h"
#include "addrbook/ui/history/TextNames.h"
#include "msglist/selector/FolderSelector.h"
#include "settings/preferences/PageSection.h"
#include "store/config/Settings.h"
#include "store/folders/FolderIdList.h"
#include "store/folders/MailStore.h"
#include "ui/base/TextMemo.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/AddressWindows.h"
#include "ui/shell/Services.h"

namespace mailer::addrbook {

namespace {

using namespace NamedText;

// Edits the do-not-track list as one plain text. The document's modified flag decides both whether
// OK has to write and whether Cancel has to ask.
class TDontTrackEditor final : public OkCancelDialog {
public:
    TDontTrackEditor(QWidget* owner, TMailHistory& history, const std::string& text)
        : OkCancelDialog(owner, "DontTrackEditor", Lng(AhDontTrackCaption)),
          text_(Named<TextMemo>("eText", ToQt(text))) {
        text_->setAccessibleName(windowTitle());
        text_->setTabChangesFocus(true);
        Content().addWidget(text_, 1);
        Content().addWidget(MakeNote("lNote", Lng(Text::EachAddressShouldBePlaced)));
        // An untouched text is accepted without a write, because `||` stops at the first test. The
        // editor separates lines with a bare line feed, so each one is turned into CR LF before
        // writing: "a\nb" is stored as "a\r\nb".
        canAccept = [this, &history] {
            return !text_->document()->isModified() ||
                   Succeeded(this, history.WriteDoNotTrack(
                                       text_->toPlainText().replace(u'\n', "\r\n").toStdString()));
        };
        resize(560, 460);
    }

    // Qt routes Escape and the window's close button through here as well, so the question covers
    // every ordinary way to drop a changed text.
    void reject() override {
        if (!text_->document()->isModified() || Confirm(this, GetLng(Text::TheTextWasChangedDo)))
            OkCancelDialog::reject();
    }

private:
    QPlainTextEdit* const text_;
};

constexpr TextId kUnits[] = {AhDays, AhWeeks, AhMonths, AhEntries};

using enum PageRow::Kind;
// The names double as keys: `HistoryPage` finds its labels, buttons and the account panel by these
// strings, and `dependsOn` refers to another row's name. A rename has to be made in all of these
// places.
constexpr PageRow kSettingRows[] = {
    {.kind = Heading, .name = "lCollect", .caption = AhCollectHeading},
    {.kind = Check,
     .name = "cbTrackIn",
     .caption = AhIncomingMail,
     .property = PropertyInfo(kSetting<"AddressHistoryTrackIn">)},
    {.kind = Check,
     .name = "cbTrackOut",
     .caption = AhOutgoingMail,
     .property = PropertyInfo(kSetting<"AddressHistoryTrackOut">)},
    {.kind = Note, .name = "lbTrackUsers", .caption = AhTheseAccounts},
    {.kind = Custom, .name = "pnUsers"},
    {.kind = Button, .name = "bAHSelectAll", .caption = AhSelectAllAccounts},
    {.kind = Button, .name = "bAHUnselectAll", .caption = AhDeselectAllAccounts, .sameLine = true},
    {.kind = Button, .name = "bDontTrack", .caption = AhEditDontTrack},
    {.kind = Button, .name = "bScanAddrHistory", .caption = AhScanMore, .sameLine = true},
    {.kind = Check,
     .name = "cbLimitAddrHistory",
     .caption = AhLimitBy,
     .property = PropertyInfo(kSetting<"LimitTrackAddressHistory">)},
    {.kind = Number,
     .name = "eLimitAddrHistory",
     .property = PropertyInfo(kSetting<"AddressHistoryLimit">),
     .sameLine = true,
     .low = 0,
     .high = 100'000,
     .dependsOn = "cbLimitAddrHistory"},
    {.kind = Combo,
     .name = "cbLimitAHunits",
     .property = PropertyInfo(kSetting<"AddressHistoryLimitUnits">),
     .sameLine = true,
     .choices = kUnits,
     .dependsOn = "cbLimitAddrHistory"},
    {.kind = Check,
     .name = "cbPurgeAddrHistoryOnExit",
     .caption = AhPurgeOnExit,
     .property = PropertyInfo(kSetting<"AddressHistoryPurgeOnExit">),
     .dependsOn = "cbLimitAddrHistory"},
    {.kind = Heading, .name = "lMessages", .caption = AhMessagesHeading},
    {.kind = Check,
     .name = "cbAddrScanFolders",
     .caption = AhAutoScan,
     .property = PropertyInfo(kSetting<"AddressHistoryAutoScan">)},
    {.kind = Value, .name = "eAddrScanFolders", .caption = AhFoldersToScan},
    {.kind = Button, .name = "bBrowseAddrScan", .caption = AhChange, .sameLine = true},
    {.kind = Check,
     .name = "cbAddrScanSubfolders",
     .caption = AhSubfolders,
     .property = PropertyInfo(kSetting<"AddressScanSubFolders">)},
};

// Turns a stored folder list into the text of the label. A list that yields no folders reads as
// all folders, up to 8 are named one by one, and from 9 on only the count is shown.
QString FoldersText(const MailStore& store, const std::string& list) {
    const std::vector<TMailFolder*> folders = TFolderIDList(store, list).GetFolders(store);
    if (folders.empty()) return Lng(Text::AllFolders);
    constexpr std::size_t kMaxNamed = 8;
    if (folders.size() > kMaxNamed) return Lng(AhFolderCount, folders.size());
    QStringList names;
    for (const TMailFolder* folder : folders) names += ToQt(folder->GetDisplayName());
    return names.join(", ");
}

// Holds the chosen folders in `folders_` until `Commit`, so leaving the preferences without saving
// keeps the stored folder setting as it was.
class HistoryPage final : public preferences::PageSection {
public:
    HistoryPage(Services& services, TMailHistory& history)
        : PageSection(services, "tsAddrHistory", kSettingRows) {
        // Ignoring the height hint keeps a long list of accounts from stretching the page, and the
        // minimum of six text lines keeps it usable when space is short.
        accounts_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
        accounts_->setMinimumHeight(accounts_->fontMetrics().height() * 6);
        Get<QLabel>("eAddrScanFolders").setWordWrap(true);
        ShowFolders();
        OnClick("bAHSelectAll", [this] { accounts_->CheckAll(true); });
        OnClick("bAHUnselectAll", [this] { accounts_->CheckAll(false); });
        // The references captured here and below stand for the objects passed to the constructor,
        // not for its parameters, so the handlers remain valid after it returns as long as those
        // objects live.
        OnClick("bDontTrack", [&] { EditDoNotTrackList(page_, history); });
        OnClick("bScanAddrHistory", [&] {
            TAddrHistoryScanner(services, history, page_, TAddrHistoryScanner::Purpose::Scan).exec();
        });
        OnClick("bBrowseAddrScan", [this] { ChooseFolders(); });
    }

    // The accounts and the folder list have no property in the row table, so they are saved here
    // before the base class commits the rows that do.
    Status Commit(TDataContainer& settings) override {
        accounts_->Store();
        preferences::SetIfChanged(settings, kSetting<"AddressScanFolders">, folders_);
        return PageSection::Commit(settings);
    }

private:
    void ShowFolders() { Get<QLabel>("eAddrScanFolders").setText(FoldersText(services_.store, folders_)); }

    // Opens the selector on the pending `folders_` rather than on the stored setting, so a second
    // visit starts from the first one's choice. Cancelling leaves the pending list alone.
    void ChooseFolders() {
        MailStore& store = services_.store;
        const auto choice = SelectFolders(page_, store,
                                          {.flags = sfNoVirtual | sfAllAsNil | sfNoNewButton,
                                           .checked = TFolderIDList(store, folders_).GetFolders(store)});
        if (!choice) return;
        TFolderIDList list;
        for (const TMailFolder* folder : choice->checked) list.Add(*folder);
        folders_ = list.GetText(store);
        ShowFolders();
    }

    // Both members are initialised after the base class has received the rows and before the
    // constructor's body, which already uses them to size the list and to fill the label.
    CollectingAccounts* const accounts_ =
        Put("pnUsers", new CollectingAccounts(services_.store, "lTrackUsers", false));
    std::string folders_ = services_.settings.Get<"AddressScanFolders">();
};

}

// Removes first and extends the do-not-track list second; if the removal fails, no line is added
// and the dialog stays open.
void RemoveFromHistory(QWidget* owner, TMailHistory& history, const std::string& address) {
    OkCancelDialog dialog(owner, "AddrHistoryDeleter", Lng(AhRemoveCaption));
    auto* text = Named<QLineEdit>("eText", ToQt(address));
    auto* addsLine = Named<QCheckBox>("cbAddDontTrack", Lng(AhAddDontTrack));
    auto* removesExact = Named<QCheckBox>("cbRemoveExact", Lng(AhRemoveExact));
    auto* removesMatches = Named<QCheckBox>("cbRemoveMatches", Lng(AhRemoveMatches));
    QComboBox* maskType = MakeCombo("cbMaskType", {AhExactMatch, AhSubstring, AhStart, AhEnd});
    auto* form = new QFormLayout;
    dialog.Content().addLayout(form);
    form->addRow(MakeNote("lQuery", Lng(AhAskRemove)));
    form->addRow(text);
    form->addRow(Lng(AhMatchAs), maskType);
    for (QCheckBox* check : {addsLine, removesExact, removesMatches}) form->addRow(check);
    text->setAccessibleName(Lng(Text::EMail));
    removesExact->setChecked(true);
    // The two boxes exclude each other, but unlike radio buttons both can be off, which allows
    // adding a line without removing anything. `clicked` is not emitted by `setChecked`, so the
    // handlers do not set each other off. The pointer is copied into the lambda because the pair
    // it comes from is gone after the loop.
    for (const auto& [one, other] :
         {std::pair(removesExact, removesMatches), std::pair(removesMatches, removesExact)})
        QObject::connect(one, &QCheckBox::clicked, other, [other = other] { other->setChecked(false); });
    dialog.canAccept = [&] {
        const std::string pattern = text->text().trimmed().toStdString();
        // The position in the combo is used directly as the enum value, so the order of its items
        // has to match that of `MaskType`.
        const MaskType type{maskType->currentIndex()};
        Status done;
        // The mask type governs the removal only when matches are to be removed; an exact removal
        // uses `Equals` whatever the combo says. The added line takes the combo's type in both
        // cases. With the text "ann", the type `AhStart` and exact removal, only "ann" itself is
        // removed, but the new line covers what starts with "ann".
        if (removesExact->isChecked() || removesMatches->isChecked())
            done = StatusOf(
                history.RemoveMatching(removesExact->isChecked() ? MaskType::Equals : type, pattern));
        if (done && addsLine->isChecked()) done = history.AddToDoNotTrack(type, pattern);
        return Succeeded(&dialog, done);
    };
    dialog.exec();
}

// Returns nullopt when the dialog is cancelled or the field is blank. Otherwise the text comes
// back as typed, neither trimmed nor split into addresses.
std::optional<std::string> AskForHistoryAddresses(Services& services, QWidget* owner) {
    OkCancelDialog dialog(owner, "AddrHistoryAdder", Lng(AhAddCaption));
    auto* addresses = Named<QLineEdit>("eAddr");
    auto* form = new QFormLayout;
    dialog.Content().addLayout(form);
    AddRow(*form, AhAddressesToAdd, addresses, MakeButton("bBrowse", AhBrowse, [&] {
        // The picker edits this copy in place, and the field is replaced only if it reports
        // success. Without a registered picker the button does nothing.
        std::string text = addresses->text().toStdString();
        auto* picker = services.interfaces.Find<AddressPicker>();
        if (picker && picker->SelectAddresses(&dialog, nullptr, {&text, 1})) addresses->setText(ToQt(text));
    }));
    dialog.setMinimumWidth(540);
    if (dialog.exec() != QDialog::Accepted || addresses->text().trimmed().isEmpty()) return std::nullopt;
    return addresses->text().toStdString();
}

// A failed read is reported and the editor is not opened, so an empty text cannot be saved over a
// list that could not be read.
void EditDoNotTrackList(QWidget* owner, TMailHistory& history) {
    const auto text = history.ReadDoNotTrack();
    if (Succeeded(owner, StatusOf(text))) TDontTrackEditor(owner, history, *text).exec();
}

std::unique_ptr<PreferenceSection> MakeHistoryPage(Services& services, TMailHistory& history) {
    return std::make_unique<HistoryPage>(services, history);
}

}
