#include "tools/ui/properties/FolderPages.h"

#include <algorithm>
#include <array>

#include "imap/folders/ImapFolder.h"
#include "tools/VirtualFolder.h"
#include "tools/ui/properties/TextNames.h"
#include "ui/pages/Rows.h"

namespace mailer::tools {

namespace {

using namespace rows;
namespace F = FolderProperty;
namespace A = AccountProperty;

constexpr TextId kQuickReply[] = {NamedText::FldDefault, NamedText::FldShow, NamedText::FldHide};
constexpr PageRow kGeneral[] = {
    Plain(PageRow::Text, "eName", NamedText::FldName),
    Plain(PageRow::Text, "eParent", NamedText::FldParent),
    SameLine(Button("bBrowseParent", NamedText::FldBrowse)),
    Plain(PageRow::Combo, "cobColumnsType", NamedText::FldColumns),
    UnderField(Button("btnEditVM", NamedText::FldEditViewMode)),
    SameLine(Button("btnDistribute", NamedText::FldCopyTo)),
    Plain(PageRow::Combo, "cobDefCharset", NamedText::FldCharset),
    Combo("cb_ShowQReply", NamedText::FldQuickReply, F::QuickReply, kQuickReply),
    UnderField(Check("cbOKTicker", NamedText::FldTicker, F::ShowInTicker)),
    UnderField(Check("cbUsePrnCtl", NamedText::FldOwnPrinting, F::OwnPrintSettings)),
    Beside("cbUsePrnCtl", Button("bPrintSettings", NamedText::FldPrintSettings)),
    UnderField(Button("bWatch", NamedText::FldWatchedBy)),
};

constexpr Range kLimits{0, 100'000};
constexpr PageRow kLimitRows[] = {
    Heading("lLimits", NamedText::FldLimits),
    Check("cbKeepMsgs", NamedText::FldKeepMessages, F::KeepMessages),
    Beside("cbKeepMsgs", Number("eMaxMsgs", {}, F::MaxMessages, kLimits)),
    Check("cbKeepDays", NamedText::FldKeepDays, F::KeepDays),
    Beside("cbKeepDays", Number("eMaxDays", {}, F::MaxDays, kLimits, NamedText::FldDays)),
    Heading("lOnExit", NamedText::FldOnExit),
    Check("cbPurge", NamedText::FldPurge, F::PurgeInMaintenance),
    Check("cbCompress", NamedText::FldCompact, F::CompressInMaintenance),
};
template <std::size_t N>
constexpr auto WithLimits(const PageRow (&first)[N], auto... last) {
    std::array<PageRow, N + std::size(kLimitRows) + sizeof...(last)> all{};
    [[maybe_unused]] auto next = std::ranges::copy(kLimitRows, std::ranges::copy(first, all.begin()).out).out;
    ((*next++ = last), ...);
    return all;
}
constexpr auto kAdditional = WithLimits({
    Plain(PageRow::Text, "eHomeDir", NamedText::FldDirectory),
    SameLine(Button("bHomeDir", NamedText::FldBrowse)),
    SameLine(Button("bClearHome", NamedText::FldClear)),
    UnderField(Plain(PageRow::Value, "lHomeDir")),
});
constexpr auto kImap = WithLimits(
    {
        Plain(PageRow::Value, "eImapName", NamedText::FldImapName),
        Plain(PageRow::Value, "eBaseName", NamedText::FldCacheFile),
        UnderField(Button("bFlushImap", NamedText::FldClearCacheNow)),
    },
    Check("cbImapFlushCached", NamedText::FldClearCacheOnExit, imap::ImapProperty::ClearCacheOnExit));

constexpr TextId kDownloadModes[] = {NamedText::FldDownloadInherit, NamedText::FldDownloadOwn,
                                     NamedText::FldDownloadSubTree};
constexpr TextId kDownloadKinds[] = {NamedText::FldHeaderOnly, NamedText::FldHeaderAndText,
                                     NamedText::FldEntireMessage};
constexpr PageRow UnlessInherited(PageRow row) {
    row.when = static_cast<std::int32_t>(imap::DownloadMode::Inherit);
    return Unless("cobDownloadMode", row);
}
constexpr PageRow kDownload[] = {
    Combo("cobDownloadMode", NamedText::FldDownloadMode, imap::ImapProperty::DownloadMode, kDownloadModes),
    UnlessInherited(
        Combo("cobUnseen", NamedText::FldUnread, imap::ImapProperty::DownloadUnread, kDownloadKinds)),
    UnlessInherited(Combo("cobSeen", NamedText::FldRead, imap::ImapProperty::DownloadRead, kDownloadKinds)),
    UnlessInherited(
        Check("cbDwnOnTimer", NamedText::FldOnTimer, imap::ImapProperty::DownloadOnPeriodicCheck)),
    UnlessInherited(Check("cbDwnOnManual", NamedText::FldOnCommand, imap::ImapProperty::DownloadOnUserCheck)),
};

constexpr PageRow Fast(const char* name, TextId caption) { return Plain(PageRow::Check, name, caption); }
constexpr PageRow kFilter[] = {
    Fast("cbFastSearch", NamedText::FldFastSearch),
    Under("cbFastSearch", Fast("cbUnread", NamedText::FldFastUnread)),
    Beside("cbFastSearch", Fast("cbParked", NamedText::FldFastParked)),
    Beside("cbFastSearch", Fast("cbFlagged", NamedText::FldFastFlagged)),
    Beside("cbFastSearch", Fast("cbNotReplied", NamedText::FldFastNotReplied)),
    Beside("cbFastSearch", Fast("cbAttach", NamedText::FldFastAttachments)),
    Check("cbUseFilter", NamedText::FldUseFilter, VirtualProperty::UseCondition),
    Under("cbUseFilter", Plain(PageRow::Custom, "pnFilter")),
    Check("cbAutoSync", NamedText::FldAutoRefresh, VirtualProperty::AutoRefresh),
    Check("cbSaveState", NamedText::FldStoreState, VirtualProperty::StoreState),
    Check("cbUseCounters", NamedText::FldCountInParent, VirtualProperty::CountInParent),
};

constexpr PageRow kTemplates[] = {Plain(PageRow::Note, "lTemplates", NamedText::FldTemplatesNote)};
constexpr PageRow kTemplate[] = {Plain(PageRow::Custom, "pnTemplate")};
constexpr TextId kConfirmationActions[] = {NamedText::FldPutInOutbox, NamedText::FldSendImmediately,
                                           NamedText::FldEdit, NamedText::FldIgnore};
constexpr PageRow kConfirmation[] = {
    kTemplate[0],
    Check("cbRCR", NamedText::FldOwnConfirmation, F::OwnConfirmation),
    Under("cbRCR", Combo("rgRCRaction", NamedText::FldAction, F::ConfirmationAction, kConfirmationActions)),
    Under("cbRCR", Check("cbRCRPrompt", NamedText::FldPrompt, F::AskBeforeConfirmation)),
};
constexpr TemplateProperties kNewText{F::NewMessageTemplate, F::OldNewMessageTemplate, A::NewMessageTemplate},
    kReplyText{F::ReplyTemplate, F::OldReplyTemplate, A::ReplyTemplate},
    kForwardText{F::ForwardTemplate, F::OldForwardTemplate, A::ForwardTemplate},
    kConfirmationText{F::ConfirmationTemplate, F::OldConfirmationTemplate, A::ConfirmationTemplate};

constexpr TextId kSoundModes[] = {NamedText::FldAccountSound, NamedText::FldOwnSound, NamedText::FldNoSound};
constexpr PageRow kSound[] = {
    {.kind = PageRow::Combo, .name = "cbSound", .caption = NamedText::FldSound, .choices = kSoundModes},
    Under("cbSound", {.kind = PageRow::File,
                      .name = "eSound",
                      .caption = NamedText::FldSoundFile,
                      .property = PropertyInfo(F::SoundFile),
                      .filter = Text::SoundFilesWavWavAll}),
    Under("cbSound", UnderField(Button("bTestSound", NamedText::FldTestSound))),
    Under("cbSound", Plain(PageRow::Check, "cbOwnTime", NamedText::FldOwnTime)),
    Under("cbOwnTime", Bound(PageRow::TimeRange, "eInterval", NamedText::FldInterval, F::SoundTimes)),
};

constexpr PageRow kIdentity[] = {
    Bound(PageRow::Host, "eFromName", NamedText::FldFromName, F::FromName),
    Bound(PageRow::Host, "eFromAddr", NamedText::FldFromAddress, F::FromAddress),
    Bound(PageRow::Host, "eOrg", NamedText::FldOrganization, F::Organization),
    Bound(PageRow::Host, "eReplyName", NamedText::FldReplyName, F::ReplyName),
    Bound(PageRow::Host, "eReplyAddr", NamedText::FldReplyAddress, F::ReplyAddress),
};

constexpr PageRow Own(PageRow row) { return Under("cbFolderDel", row); }
constexpr PageRow kDeletion[] = {
    Check("cbFolderDel", NamedText::FldOwnDeletion, F::OwnDeletion),
    Own(Heading("lNormal", NamedText::FldNormalDeletion)),
    Own(Radio("rbDelTrash", NamedText::FldToTrash, F::DeleteMode, 0)),
    Own(Radio("rbDelMark", NamedText::FldMarkDeleted, F::DeleteMode, 1)),
    Own(Radio("rbDelFolder", NamedText::FldToFolder, F::DeleteMode, 2)),
    Beside("rbDelFolder", Edit("eDelFolder", {}, F::DeleteFolderPath)),
    Beside("rbDelFolder", Button("bDelFolder", NamedText::FldBrowse)),
    Own(Heading("lAlternative", NamedText::FldAlternativeDeletion)),
    Own(Radio("rbAltDelTrash", NamedText::FldToTrash, F::AltDeleteMode, 0)),
    Own(Radio("rbAltDelMark", NamedText::FldMarkDeleted, F::AltDeleteMode, 1)),
    Own(Radio("rbAltDelFolder", NamedText::FldToFolder, F::AltDeleteMode, 2)),
    Beside("rbAltDelFolder", Edit("eAltDelFolder", {}, F::AltDeleteFolderPath)),
    Beside("rbAltDelFolder", Button("bAltDelFolder", NamedText::FldBrowse)),
    Own(Check("cbAltPurge", NamedText::FldAlternativePurge, F::AltDeletePurge)),
    Own(Check("cbCompressEmpty", NamedText::FldCompactEmptied, F::CompressAfterEmpty)),
};

constexpr PageRow kMemo[] = {Bound(PageRow::Memo, "eMemo", {}, F::Memo)};

}

std::vector<FolderPage> GetFolderPages(FolderKind kind, bool isStandard) {
    std::vector<FolderPage> pages{{"tsGeneral", NamedText::FldGeneralPage, "folder", kGeneral}};
    if (kind == FolderKind::Filter)
        pages.push_back({"tsFilter", NamedText::FldFilterPage, "view_filter", kFilter});
    if (kind == FolderKind::Local)
        pages.push_back({"tsAdditional", NamedText::FldAdditionalPage, "configure", kAdditional});
    if (kind == FolderKind::Imap) {
        pages.push_back({"tsImap", NamedText::FldImapPage, "network_server", kImap});
        pages.push_back({"tsDownload", NamedText::FldDownloadPage, "download", kDownload, true});
    }
    if (isStandard || kind == FolderKind::Filter || kind == FolderKind::Chat) return pages;
    pages.insert(pages.end(), {{"tsTemplates", Text::Templates, "document_new_from_template", kTemplates},
                               {"tsNewMsg", Text::NewMessage, "mail_message_new", kTemplate, true, &kNewText},
                               {"tsReply", Text::Reply, "mail_reply_sender", kTemplate, true, &kReplyText},
                               {"tsForward", Text::Forward, "mail_forward", kTemplate, true, &kForwardText},
                               {"tsConfirm", NamedText::FldConfirmationPage, "mail_mark_read", kConfirmation,
                                true, &kConfirmationText},
                               {"tsSound", Text::Sound, "audio_volume_high", kSound},
                               {"tsIdentity", NamedText::FldIdentityPage, "user_identity", kIdentity},
                               {"tsDeletion", NamedText::FldDeletionPage, "edit_delete", kDeletion},
                               {"tsMemo", Text::Memo, "note", kMemo}});
    return pages;
}

void FillInherited(TDataContainer& settings, const TUser& account) {
    const auto take = [&](const auto& own, const auto& ofAccount) {
        settings.Set(own, account.Get(ofAccount));
    };
    for (const IdentityField& field : kIdentityFields)
        if (settings.Get(field.own).empty()) take(field.own, field.ofAccount);
    if (!settings.Get(F::OwnConfirmation)) {
        take(F::ConfirmationAction, A::ReadingConfirmationAction);
        take(F::AskBeforeConfirmation, A::AskBeforeReadingConfirmation);
    }
    if (settings.Get(F::OwnDeletion)) return;
    take(F::DeleteMode, A::DeleteMode);
    take(F::DeleteFolderPath, A::DeleteFolderPath);
    take(F::AltDeleteMode, A::AltDeleteMode);
    take(F::AltDeleteFolderPath, A::AltDeleteFolderPath);
    take(F::AltDeletePurge, A::AltDeletePurge);
    take(F::CompressAfterEmpty, A::CompressAfterEmptyTrash);
}

void ClearInherited(TMailFolder& folder, const TUser& filledFrom) {
    for (const IdentityField& field : kIdentityFields) {
        const std::string own = folder.Get(field.own);
        if (own == filledFrom.Get(field.ofAccount) || own == folder.Account().Get(field.ofAccount))
            folder.Set(field.own, {});
    }
}

}
