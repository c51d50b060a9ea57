// The pages under "Mail management".
#include <QAbstractButton>
#include <QComboBox>
#include <QLabel>
#include <QSpinBox>

#include "imap/folders/ImapFolder.h"
#include "imap/folders/TextNames.h"
#include "message/charsets/ImapNames.h"
#include "settings/account/AccountPages.h"
#include "settings/account/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/pages/ProposeLimit.h"
#include "ui/pages/Rows.h"

namespace mailer {

using namespace AccountProperty;
using namespace rows;

namespace {

constexpr TextId kBodyEncodings[] = {NamedText::AcctNoEncodingAs, NamedText::AcctQuotedPrintableSemi,
                                     NamedText::AcctBase64NonReadable};
constexpr TextId kHeaderEncodings[] = {NamedText::AcctAuto, NamedText::AcctQuotedPrintable,
                                       NamedText::AcctBase64, NamedText::Acct8BitQuoted,
                                       NamedText::Acct8BitNo};
constexpr PageRow kEncodingHeading = Heading("lEncoding", NamedText::AcctEncoding8Bit),
                  kBodyEncoding =
                      Combo("cb8bits", NamedText::AcctInMessageText, BodyEncoding, kBodyEncodings),
                  kHeaderEncoding = Combo("cb8BitHeaders", NamedText::AcctInMessageHeaders, HeaderEncoding,
                                          kHeaderEncodings),
                  kAscii = Check("cbDontForceAscii", NamedText::AcctUseUserDefined, DoNotForceAscii),
                  kDelete = Radio("cbDelete", NamedText::AcctDeleteReceivedMessages, DeleteFromServer, 1),
                  kLeave = Radio("cbLeave", NamedText::AcctLeaveMessagesOn, DeleteFromServer, 0);

constexpr PageRow kPop3[] = {
    Heading("lServer", NamedText::AcctMessagesOnServer),
    kDelete,
    kLeave,
    Under("cbLeave", Check("cbDelTrash", NamedText::AcctDeleteMessageFrom, DeleteTrashFromServer)),
    Under("cbLeave", Check("cbMaxDays", NamedText::AcctKeepMessagesOn, LeaveForDays)),
    Beside("cbMaxDays", Number("eMaxDays", {}, LeaveDays, {0, 3650}, NamedText::AcctDays)),
    Check("cbLimit", NamedText::AcctReceiveHeaderOnly, LimitMessageSize),
    Beside("cbLimit", Number("eSize", {}, SizeLimit, {0, 10'000'000}, NamedText::AcctKilobytes)),
    Under("cbLimit", Check("cbDelLargeMsgs", NamedText::AcctDeleteLargeMessages, DeleteLargeMessages)),
    Heading("lDispatcher", NamedText::PcPopMgr),
    Check("cbAutoDispatch", NamedText::AcctInvokeAutomaticallyAt, AutoDispatch),
    Under("cbAutoDispatch", Check("cbDspAll", NamedText::AcctShowAllMessages, DispatchAll)),
    Number("eTopLines", NamedText::AcctMessageBodyLines, PreviewLines, {0, 10'000}),
    kEncodingHeading,
    kBodyEncoding,
    kHeaderEncoding,
    kAscii,
};
PageHooks SetUpPop3(PageContext&, SettingsPage& page) {
    ProposeLimit(page, "cbMaxDays", "eMaxDays", 14);
    ProposeLimit(page, "cbLimit", "eSize", 1024);
    return {};
}

constexpr PageRow kExchange[] = {kDelete, kLeave, kEncodingHeading, kBodyEncoding, kHeaderEncoding, kAscii};

constexpr TextId kIdleUnits[] = {NamedText::AcctSeconds, NamedText::AcctMinutes, NamedText::AcctHours};
constexpr PageRow kImap[] = {
    Heading("lMailboxes", NamedText::AcctFoldersOnServer),
    Plain(PageRow::Host, "eIMAProot", NamedText::AcctRootFolder),
    Check("cbIMAPOutbox", NamedText::AcctOutbox, ImapServerOutbox),
    Beside("cbIMAPOutbox", Plain(PageRow::Host, "eImapOutbox")),
    Check("cbIMAPSent", NamedText::AcctSentMail, ImapServerSent),
    Beside("cbIMAPSent", Plain(PageRow::Host, "eImapSent")),
    Check("cbImapTrash", NamedText::AcctTrash, ImapServerTrash),
    Beside("cbImapTrash", Plain(PageRow::Host, "eImapTrash")),
    Heading("lConnect", NamedText::AcctConnectServer),
    Radio("rbJoxStart", NamedText::AcctWhenVeloraStarts, ImapConnectMode, 1),
    Radio("rbAccountSelected", NamedText::AcctWhenAccountSelected, ImapConnectMode, 2),
    Radio("rbLoadMsgContent", NamedText::AcctLoadContentsMessage, ImapConnectMode, 3),
    Radio("rbExplicitConnect", NamedText::AcctOnlyWhenUser, ImapConnectMode, 4),
    Check("cbIMAPAutoDisconnect", NamedText::AcctWhenInactiveDisconnect, ImapAutoDisconnect),
    Beside("cbIMAPAutoDisconnect", Number("eIMAPdcTime", {}, ImapIdleTime, {1, 10'000'000})),
    Beside("cbIMAPAutoDisconnect", Combo("cbIMAPdcInterval", {}, ImapIdleTimeUnit, kIdleUnits)),
    kEncodingHeading,
    kBodyEncoding,
    kHeaderEncoding,
    kAscii,
};

struct SpecialMailbox {
    const char *check, *field, *usualName;
    const Property<bool>& used;
    const Property<std::string>& path;
};
constexpr SpecialMailbox kSpecialMailboxes[] = {
    {"cbIMAPOutbox", "eImapOutbox", "Outbox", ImapServerOutbox, ImapOutboxPath},
    {"cbIMAPSent", "eImapSent", "Sent mail", ImapServerSent, ImapSentPath},
    {"cbImapTrash", "eImapTrash", "Trash", ImapServerTrash, ImapTrashPath},
};

QStringList ServerMailboxNames(const AccountDraft& draft) {
    QStringList names;
    FolderTree& tree = draft.store.Folders(*draft.account);
    for (const TMailFolder* folder : tree.All())
        if (const std::string name = folder->Get(FolderProperty::ImapName);
            !name.empty() && folder != tree.Inbox())
            names += QString::fromStdString(ImapUTF7Decode(name));
    names.sort(Qt::CaseInsensitive);
    return names;
}

bool CheckMailbox(PageContext& context, SettingsPage& page, const SpecialMailbox& mailbox) {
    const AccountDraft& draft = context.draft;
    if (!draft.settings.Get(mailbox.used)) return true;
    const std::string name = ImapUTF7Decode(draft.settings.Get(mailbox.path));
    if (name.empty()) {
        page.Get<QComboBox>(mailbox.field).setCurrentText(mailbox.usualName);
        return Refuse(page, mailbox.field, Lng(Text::YouShouldSpecifyTheIMAP));
    }
    auto* server = context.interfaces.Find<ServerMailboxes>();
    if (!server || (!draft.IsChanged(mailbox.used) && !draft.IsChanged(mailbox.path))) return true;
    const Result<std::string> made = server->EnsureMailbox(*draft.account, name, &page);
    if (made) {
        context.draft.Set(mailbox.path, *made);
        page.Get<QComboBox>(mailbox.field).setCurrentText(QString::fromStdString(ImapUTF7Decode(*made)));
        return true;
    }
    if (made.error().kind == ErrorKind::Cancelled) return false;
    return Refuse(page, mailbox.field, Lng(Text::CouldNotOperateWithThe, name, made.error().text));
}

// Mail that waits in the present Outbox would not be sent from another one.
bool CheckOutbox(PageContext& context, SettingsPage& page) {
    const AccountDraft& draft = context.draft;
    const bool moves = draft.IsChanged(ImapServerOutbox) ||
                       (draft.settings.Get(ImapServerOutbox) && draft.IsChanged(ImapOutboxPath));
    const TMailFolder* outbox = moves ? draft.store.Folders(*draft.account).Outbox() : nullptr;
    return !outbox || outbox->Handle()->GetCounts().total == 0 ||
           Refuse(page, "cbIMAPOutbox", Lng(NamedText::ImapOutboxStays, draft.account->GetName()));
}

PageHooks SetUpImap(PageContext& context, SettingsPage& page) {
    AccountDraft& draft = context.draft;
    const QStringList names = ServerMailboxNames(draft);
    const auto bind = [&](const char* field, const Property<std::string>& path) {
        auto& box = page.Get<QComboBox>(field);
        box.setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        box.addItems(names);
        box.setCurrentText(QString::fromStdString(ImapUTF7Decode(draft.settings.Get(path))));
        QObject::connect(&box, &QComboBox::currentTextChanged, &page, [&draft, &path](const QString& text) {
            draft.Set(path, ImapUTF7Encode(text.trimmed().toStdString()));
        });
    };
    bind("eIMAProot", ImapRoot);
    // The check boxes are as wide as the captions, so that all fields line up.
    int width = 0;
    for (const QLabel* label : page.findChildren<QLabel*>())
        if (label->buddy()) width = std::max(width, label->sizeHint().width());
    for (const SpecialMailbox& mailbox : kSpecialMailboxes) {
        bind(mailbox.field, mailbox.path);
        width = std::max(width, page.Get<QWidget>(mailbox.check).sizeHint().width());
    }
    for (const SpecialMailbox& mailbox : kSpecialMailboxes)
        page.Get<QWidget>(mailbox.check).setMinimumWidth(width);
    QObject::connect(&page.Get<QAbstractButton>("cbIMAPAutoDisconnect"), &QAbstractButton::toggled, &page,
                     [&time = page.Get<QSpinBox>("eIMAPdcTime"),
                      &unit = page.Get<QComboBox>("cbIMAPdcInterval")](bool on) {
                         // No time has been chosen yet.
                         if (!on || time.value() > 1 || unit.currentIndex() > 0) return;
                         time.setValue(10);
                         unit.setCurrentIndex(1); // minutes
                     });
    if (const int mode = draft.settings.Get(ImapConnectMode); mode < 1 || mode > 4)
        page.Get<QAbstractButton>("rbLoadMsgContent").setChecked(true);
    return {.check = [&] {
        return CheckOutbox(context, page) && std::ranges::all_of(kSpecialMailboxes, [&](const auto& each) {
                   return CheckMailbox(context, page, each);
               });
    }};
}

constexpr TextId kRefreshUnits[] = {NamedText::AcctSeconds, NamedText::AcctMinutes};
constexpr TextId kDownloads[] = {NamedText::AcctGetOnlyMessage, NamedText::AcctGetMessageHeader,
                                 NamedText::AcctGetEntireMessage};
constexpr PageRow kFineTune[] = {
    Check("cbRefreshCounters", NamedText::AcctWhenOnLine, ImapRefreshCountersOnConnect),
    Beside("cbRefreshCounters", Number("eRefresh", {}, ImapRefreshInterval, {1, 1'000'000'000})),
    Beside("cbRefreshCounters", Combo("cbRefreshType", {}, ImapRefreshUnit, kRefreshUnits)),
    Check("cbGetTextOnly", NamedText::AcctWhenBrowsingMessages, ImapTextPartsOnly),
    Under("cbGetTextOnly", Check("cbFullSmaller", NamedText::AcctExceptMessagesSmaller, ImapFetchSmallWhole)),
    Beside("cbFullSmaller",
           Number("eFullSmaller", {}, ImapWholeSizeLimit, {1, 999'999'999}, NamedText::AcctKilobytes)),
    Check("cbMultiPort", NamedText::AcctAllowUp, ImapSeveralConnections),
    Beside("cbMultiPort", Number("eMultiPort", {}, ImapConnectionCount, {1, 99}, NamedText::AcctConnections)),
    Check("cbDontUseFilters", NamedText::AcctNoFilters, NoImapSortingOffices),
    Check("cbDontUseIdleCmd", NamedText::AcctDoNotUseIdle, ImapNoIdle),
    Unless("cbDontUseIdleCmd", Check("cbResendIdleCmd", NamedText::AcctReSendIdle, ImapResendIdle)),
    Check("cbUpdateSubscription", NamedText::AcctUpdateSubscriptionOn, ImapUpdateSubscription),
    Heading("lDownload", NamedText::AcctDownloadInAdvance),
    Combo("cobUnseen", NamedText::AcctUnreadMessages, imap::ImapProperty::DownloadUnread, kDownloads),
    Combo("cobSeen", NamedText::AcctReadMessages, imap::ImapProperty::DownloadRead, kDownloads),
    Check("cbDwnOnTimer", NamedText::AcctDownloadDuringPeriodical,
          imap::ImapProperty::DownloadOnPeriodicCheck),
    Check("cbDwnOnManual", NamedText::AcctDownloadOnReceive, imap::ImapProperty::DownloadOnUserCheck),
};

constexpr std::int32_t kToTrash = 0, kMarkOnly = 1, kToFolder = 2;
constexpr PageRow kDeletion[] = {
    Heading("lNormal", NamedText::AcctNormalDeletionDelete),
    Radio("rbDelTrash", NamedText::AcctMoveMessagesTrash, AccountProperty::DeleteMode, kToTrash),
    Radio("rbDelMark", NamedText::AcctMarkAsDeleted, AccountProperty::DeleteMode, kMarkOnly),
    Radio("rbDelFolder", NamedText::AcctMoveSpecifiedFolder, AccountProperty::DeleteMode, kToFolder),
    Beside("rbDelFolder", Plain(PageRow::Combo, "eDelFolder")),
    Heading("lAlternative", NamedText::AcctAlternativeDeletionShift),
    Radio("rbAltDelTrash", NamedText::AcctMoveMessagesTrash, AltDeleteMode, kToTrash),
    Radio("rbAltDelMark", NamedText::AcctMarkAsDeleted, AltDeleteMode, kMarkOnly),
    Radio("rbAltDelFolder", NamedText::AcctMoveSpecifiedFolder, AltDeleteMode, kToFolder),
    Beside("rbAltDelFolder", Plain(PageRow::Combo, "eAltDelFolder")),
    Heading("lOther", NamedText::AcctOther),
    Check("cbAltPurge", NamedText::AcctUseAlternativeDeletion, AltDeletePurge),
    Check("cbCompressEmpty", NamedText::AcctCompactEmptiedFolders, CompressAfterEmptyTrash),
    Check("cbPurgeUnread", NamedText::AcctPurgeUnreadMessages, PurgeUnread),
    CheckNot("cbDelMarkRead", NamedText::AcctMarkDeletedMessages, KeepDeletedUnread),
};

struct DeletionFolder {
    const char* field;
    const Property<std::int32_t>& mode;
    const Property<std::string>& path;
    TextId missing;
};
constexpr DeletionFolder kDeletionFolders[] = {
    {"eDelFolder", AccountProperty::DeleteMode, DeleteFolderPath, Text::AValidNameShouldBeSpecified},
    {"eAltDelFolder", AltDeleteMode, AltDeleteFolderPath, Text::AValidNameShouldBe},
};

PageHooks SetUpDeletion(PageContext& context, SettingsPage& page) {
    AccountDraft& draft = context.draft;
    const FolderTree& tree = draft.store.Folders(*draft.account);
    for (const DeletionFolder& each : kDeletionFolders) {
        auto& box = page.Get<QComboBox>(each.field);
        box.setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        box.setMinimumContentsLength(24);
        for (const TMailFolder* folder : tree.All())
            if (!folder->IsRoot() && folder->HasMessageBase())
                box.addItem(QString::fromStdString(folder->GetPath()));
        const TMailFolder* chosen = tree.FindFolder(draft.settings.Get(each.path));
        box.setCurrentIndex(chosen ? box.findText(QString::fromStdString(chosen->GetPath())) : -1);
        QObject::connect(&box, &QComboBox::currentTextChanged, &page,
                         [&](const QString& path) { draft.Set(each.path, path.toStdString()); });
    }
    return {.check = [&] {
        return std::ranges::all_of(kDeletionFolders, [&](const DeletionFolder& each) {
            const TMailFolder* folder =
                draft.store.Folders(*draft.account).FindFolder(draft.settings.Get(each.path));
            return draft.settings.Get(each.mode) != kToFolder || (folder && !folder->IsRoot()) ||
                   Refuse(page, each.field, Lng(each.missing));
        });
    }};
}

}

std::vector<AccountPage> GetManagementPages(const PageContext& context) {
    const MailProtocol protocol = context.draft.GetProtocol();
    std::vector<AccountPage> pages = {
        {.name = "tsMsgManagement",
         .title = Text::MailManagement,
         .glyph = "mail_folder_inbox",
         .rows = kPop3,
         .setUp = SetUpPop3,
         .id = AccountEditor::Page::MailManagement},
        {"tsDeletion", Text::Deletion, "edit_delete", kDeletion, SetUpDeletion, Text::MailManagement},
    };
    if (protocol == MailProtocol::Exchange) {
        pages[0].rows = kExchange;
        pages[0].setUp = nullptr;
    }
    if (protocol == MailProtocol::Imap) {
        pages[0].rows = kImap;
        pages[0].setUp = SetUpImap;
        pages.push_back(
            {"tsIMAPTune", Text::IMAPFineTune, "network_server", kFineTune, nullptr, Text::MailManagement});
    }
    return pages;
}

}
