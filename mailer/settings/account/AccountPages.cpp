#include "settings/account/AccountPages.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QLineEdit>
#include <QSpinBox>

#include "addrbook/AddressBooks.h"
#include "core/FileNames.h"
#include "settings/account/TextNames.h"
#include "store/sounds/Sounds.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/Rows.h"
#include "ui/shell/AddressWindows.h"

namespace mailer {

namespace fs = std::filesystem;
using namespace AccountProperty;
using namespace rows;

namespace {

constexpr PageRow kGeneral[] = {
    Edit("eName", NamedText::AcctName, Name),
    Heading("lFrom", NamedText::AcctSender),
    Edit("eFromName", NamedText::AcctFromName, FromName),
    Edit("eFromAddr", NamedText::AcctFromAddress, FromAddress),
    Edit("eOrg", NamedText::AcctOrganisation, Organization),
    UnderField(Button("bvCard", NamedText::AcctEditPersonalCard)),
    SameLine(Button("bEditCertificates", NamedText::AcctEditCertificates)),
    Heading("lReply", NamedText::AcctRepliesGo),
    Edit("eReplyName", NamedText::AcctReplyName, ReplyName),
    Edit("eReplyAddr", NamedText::AcctReplyAddress, ReplyAddress),
    Heading("lOther", NamedText::AcctOther),
    Plain(PageRow::Combo, "cbAddrBook", NamedText::AcctDefaultAddressBook),
    Edit("edVFolderTempl", NamedText::AcctVirtualFolderName, VirtualFolderTemplate),
    Check("cbDefMailTo", NamedText::AcctThisAccountDefault, DefaultAccount),
};

bool CheckGeneral(const AccountDraft& draft, SettingsPage& page) {
    const std::string name = draft.settings.Get(Name);
    if (name.empty()) {
        page.Get<QWidget>("eName").setFocus();
        return false;
    }
    if (!page.Get<QLineEdit>("edVFolderTempl").text().contains("%Name", Qt::CaseInsensitive))
        return Refuse(
            page, "edVFolderTempl",
            Lng(Text::InvalidTemplate) + "\n\n" + Lng(Text::VirtualFolderNameTemplateMust, "%Name"));
    if (!draft.IsChanged(Name)) return true;
    if (const auto other = draft.store.Accounts().FindUser(name); other && other != draft.account)
        return Refuse(page, "eName", Lng(Text::ThereIsAnAccountWith, other->GetName()));
    const bool isValid = IsValidFileName(name) && !name.starts_with('.') && !name.ends_with('.');
    return isValid || Refuse(page, "eName", Lng(Text::YouMustSpecifyAValid));
}

PageHooks SetUpGeneral(PageContext& context, SettingsPage& page) {
    AccountDraft& draft = context.draft;
    auto& box = page.Get<QComboBox>("cbAddrBook");
    box.addItem(Lng(Text::Default), QString());
    if (auto* books = context.interfaces.Find<addrbook::AddressBooks>()) {
        const std::string stored = draft.settings.Get(AddressBookId);
        const auto current = stored.empty() ? nullptr : books->FindBook(stored);
        for (const auto& book : books->Books()) {
            box.addItem(QString::fromStdString(book->Name()), QString::fromStdString(book->Id()));
            if (book == current) box.setCurrentIndex(box.count() - 1);
        }
    }
    QObject::connect(&box, &QComboBox::currentIndexChanged, &page, [&] {
        draft.Set(AddressBookId, box.currentData().toString().toStdString());
        draft.Set(OldAddressBookName, {});
    });

    auto* contacts = context.interfaces.Find<ContactWindows>();
    page.SetShown("bvCard", contacts != nullptr);
    const auto editCard = [&, contacts](bool startsWithCertificates) {
        const auto text = [&](const char* name) { return page.Get<QLineEdit>(name).text().toStdString(); };
        contacts->EditAccountCard(&page, *draft.account, text("eFromName"), text("eFromAddr"), text("eOrg"),
                                  startsWithCertificates);
    };
    OnClick(page, "bvCard", [editCard] { editCard(false); });
    OnClick(page, "bEditCertificates", [editCard] { editCard(true); });

    page.SetEnabled("eName", !context.isRestricted);
    page.SetShown("cbDefMailTo", !context.isRestricted);
    for (const char* name :
         {"eFromName", "eFromAddr", "eOrg", "bvCard", "bEditCertificates", "eReplyName", "eReplyAddr"})
        page.SetEnabled(name, !context.isTransportLocked);
    return {.check = [&] { return CheckGeneral(draft, page); }};
}

constexpr TextId kPeriodUnits[] = {NamedText::AcctMinutes, NamedText::AcctSeconds};
constexpr PageRow kMarkRead = Check("cbMarkRead", NamedText::AcctMarkReadAfter, MarkReadAfterDelay),
                  kReadTime = Beside("cbMarkRead", Number("eReadTime", {}, MarkReadDelay, {0, 10'000'000},
                                                          NamedText::AcctSec)),
                  kMarkReadOpen = Check("cbMarkReadOpen", NamedText::AcctMarkReadWhenOpened, MarkReadOnOpen),
                  kEmptyTrash = Check("cbEmptyTrash", NamedText::AcctEmptyTrashFolder, EmptyTrashOnExit),
                  kCompress = Check("cbCompressFolders", NamedText::AcctCompactAllFolders, CompressOnExit);

constexpr PageRow kRootOptions[] = {kMarkRead, kReadTime, kMarkReadOpen, kEmptyTrash, kCompress};
constexpr PageRow kOptions[] = {
    Heading("lChecking", NamedText::AcctChecking),
    Check("cbCheck", NamedText::AcctCheckMailboxAt, CheckAtStartup),
    Check("cbAutoCheck", NamedText::AcctPeriodicalCheckingEach, PeriodicCheck),
    Beside("cbAutoCheck", Number("eCheck", {}, {1, 60'000})),
    Beside("cbAutoCheck", {.kind = PageRow::Combo, .name = "cbPeriodTime", .choices = kPeriodUnits}),
    Check("cbIgnoreAll", NamedText::AcctIgnoreCheckAll, SkipInCheckAll),
    Check("cbCheckLocked", NamedText::AcctAllowSendFetch, CheckWhenLocked),
    Heading("lFolders", NamedText::AcctFoldersAndLog),
    kMarkRead,
    kReadTime,
    kMarkReadOpen,
    kEmptyTrash,
    kCompress,
    Number("eMaxLog", NamedText::AcctMaximumLogFile, LogSizeLimit, {0, 1'000'000'000}, NamedText::AcctKBytes),
    SameLine(Check("cbVerboseLog", NamedText::AcctVerboseLog, VerboseLog)),
    Heading("lSending", NamedText::AcctSending),
    Check("cbCfmImmSend", NamedText::AcctConfirmImmediateSending, ConfirmImmediateSend),
    CheckNot("cbUsePGP", NamedText::AcctEnableOpenpgp, NoOpenPgp),
    CheckNot("cbUseSMIME", NamedText::AcctEnableSMime, NoSmime),
    Check("cbSignCompleted", NamedText::AcctSignWhenCompleted, SignCompleted),
    Check("cbEncryptCompleted", NamedText::AcctEncryptWhenCompleted, EncryptCompleted),
    Check("cbCfmUnencrSend", NamedText::AcctConfirmUnencryptedSending, ConfirmUnencrypted),
};

PageHooks SetUpRootOptions(PageContext&, SettingsPage& page) {
    QCheckBox *delayed = &page.Get<QCheckBox>("cbMarkRead"), *opened = &page.Get<QCheckBox>("cbMarkReadOpen");
    for (const auto& [one, other] : {std::pair(delayed, opened), std::pair(opened, delayed)})
        QObject::connect(one, &QCheckBox::toggled, other, [box = other](bool on) {
            if (on) box->setChecked(false);
        });
    return {};
}

PageHooks SetUpOptions(PageContext& context, SettingsPage& page) {
    constexpr int kUsualPeriod = 10;
    SetUpRootOptions(context, page);
    AccountDraft& draft = context.draft;
    auto& amount = page.Get<QSpinBox>("eCheck");
    auto& unit = page.Get<QComboBox>("cbPeriodTime");
    const auto chosen = [&] { return unit.currentIndex() == 1 ? -amount.value() : amount.value(); };
    const std::int32_t period = draft.settings.Get(CheckPeriod);
    amount.setValue(period == 0 ? kUsualPeriod : int(std::abs(std::int64_t(period))));
    unit.setCurrentIndex(period < 0);
    // A period of 0 would never check, so it is replaced once periodical checking is on.
    return {.store = [&, chosen, period, shown = chosen()] {
        const bool neverChecks = period == 0 && page.Get<QCheckBox>("cbAutoCheck").isChecked();
        if (chosen() != shown || neverChecks || draft.IsChanged(CheckPeriod))
            draft.Set(CheckPeriod, chosen());
    }};
}

constexpr PageRow kFiles[] = {
    Plain(PageRow::Text, "eHomeDir", NamedText::AcctHomeDirectory),
    SameLine(Button("bHomeDir", NamedText::AcctBrowse)),
    SameLine(Button("bClearHome", NamedText::AcctClear)),
    Check("cbSplitSize", NamedText::AcctByDefaultSplit, OfferSplit),
    Number("eSplitSize", NamedText::AcctSuggestedSplitSize, SplitSize, {0, 9'000'000},
           NamedText::AcctKilobytes),
};

PageHooks SetUpFiles(PageContext& context, SettingsPage& page) {
    AccountDraft& draft = context.draft;
    page.Get<QLineEdit>("eHomeDir").setReadOnly(true);
    const auto choose = [&](const fs::path& home) {
        draft.home = home;
        page.Get<QLineEdit>("eHomeDir")
            .setText(home.empty() ? Lng(Text::Default) : QString::fromStdString(home.string()));
    };
    choose(draft.home);
    OnClick(page, "bClearHome", [choose] { choose({}); });
    OnClick(page, "bHomeDir", [&, choose] {
        const QString start = QString::fromStdString(draft.account->GetHomeDir().string());
        const QString chosen = BrowseForFolder(Lng(Text::ChooseDirectory), start, &page);
        if (!chosen.isEmpty()) choose(chosen.toStdString());
    });
    return {};
}

constexpr PageRow kSound[] = {
    Check("cbSound", NamedText::AcctPlaySoundWhen, PlaySound),
    Under("cbSound", {.kind = PageRow::File,
                      .name = "eSound",
                      .caption = NamedText::AcctFile,
                      .property = PropertyInfo(SoundFile),
                      .filter = Text::SoundFilesWavWavAll}),
    Under("cbSound", UnderField(Button("bTestSound", NamedText::AcctTestNow))),
    Under("cbSound", Bound(PageRow::TimeRange, "eInterval", NamedText::AcctAllowSoundOnly, SoundTimeRange)),
};

PageHooks SetUpSound(PageContext&, SettingsPage& page) {
    // Replacing the thread stops the sound that it plays.
    OnClick(page, "bTestSound", [&page, player = std::make_shared<platform::Thread>()] {
        const fs::path file = page.Get<QLineEdit>("eSound").text().trimmed().toStdString();
        *player = {};
        if (!file.empty())
            *player =
                platform::Thread("sound test", [file](std::stop_token stop) { PlayOnDesktop(file, stop); });
    });
    return {};
}

constexpr PageRow kMemo[] = {Heading("lMemo", Text::Memo), Bound(PageRow::Memo, "eMemo", {}, Memo)};

}

void OnClick(SettingsPage& page, const char* button, std::function<void()> action) {
    QObject::connect(&page.Get<QAbstractButton>(button), &QAbstractButton::clicked, &page, std::move(action));
}

bool Refuse(SettingsPage& page, const char* control, const QString& text) {
    page.Get<QWidget>(control).setFocus();
    ShowMessage(&page, text, PromptIcon::Warning);
    return false;
}

std::vector<AccountPage> GetAccountPages(const PageContext& context) {
    using enum AccountEditor::Page;
    std::vector<AccountPage> pages;
    const auto append = [&](const std::vector<AccountPage>& more) {
        pages.insert(pages.end(), more.begin(), more.end());
    };
    const bool isRoot = context.draft.account->IsRoot();
    const bool hasTransport = !isRoot && !context.isTransportLocked;
    if (!isRoot)
        pages.push_back({.name = "tsGeneral",
                         .title = Text::General,
                         .glyph = "user_identity",
                         .rows = kGeneral,
                         .setUp = SetUpGeneral,
                         .id = General});
    if (hasTransport) {
        append(GetTransportPages(context));
        append(GetManagementPages(context));
    }
    pages.push_back({.name = isRoot ? "tsRootOptions" : "tsOptions",
                     .title = Text::Options,
                     .glyph = "configure",
                     .rows = isRoot ? std::span<const PageRow>(kRootOptions) : kOptions,
                     .setUp = isRoot ? SetUpRootOptions : SetUpOptions,
                     .id = Options});
    if (!isRoot && !context.isRestricted)
        pages.push_back({.name = "tsFiles",
                         .title = Text::FilesDirectories,
                         .glyph = "document_open_folder",
                         .rows = kFiles,
                         .setUp = SetUpFiles});
    append(GetTemplatePages());
    if (hasTransport)
        pages.push_back({.name = "tsSound",
                         .title = Text::Sound,
                         .glyph = "audio_volume_high",
                         .rows = kSound,
                         .setUp = SetUpSound});
    pages.push_back({.name = "tsMemo", .title = Text::Memo, .glyph = "note", .rows = kMemo});
    return pages;
}

}
