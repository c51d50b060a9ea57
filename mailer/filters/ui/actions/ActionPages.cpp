#include "filters/ui/actions/ActionPages.h"

#include <QComboBox>
#include <QTimeEdit>
#include <algorithm>

#include "filters/ui/actions/TextNames.h"
#include "ui/pages/TextNames.h"

namespace mailer::filters {

namespace {

using enum PageRow::Kind;
namespace T = ::mailer::Text;
using Page = const TDialogController&;

constexpr PageRow BrowseButton(const char* name, const char* dependsOn = nullptr) {
    return {.kind = Button,
            .name = name,
            .caption = NamedText::PageBrowse,
            .sameLine = true,
            .dependsOn = dependsOn};
}

constexpr PageRow Box(const char* name, TextId caption, const char* dependsOn = nullptr) {
    return {.kind = Check, .name = name, .caption = caption, .dependsOn = dependsOn};
}

constexpr PageRow Option(const char* name, TextId caption, const char* dependsOn = nullptr) {
    return {.kind = Radio, .name = name, .caption = caption, .dependsOn = dependsOn};
}

constexpr PageRow Field(const char* name, TextId caption, const char* dependsOn = nullptr) {
    return {.kind = PageRow::Text, .name = name, .caption = caption, .dependsOn = dependsOn};
}

constexpr PageRow Title(const char* name, TextId caption) {
    return {.kind = Heading, .name = name, .caption = caption};
}

constexpr TextId kAutoCreate = NamedText::ActionAutoCreate, kDestination = NamedText::ActionDestination;

// Folders

constexpr PageRow kCopyRows[] = {Field("eFolder", kDestination), Box("cbFolderAutoCreate", kAutoCreate),
                                 Box("cbCopyRead", NamedText::ActionCopyRead)};

void ExchangeMove(Page page, StoreSettings& settings) {
    page.Text("eFolder", settings.folder);
    page.Bit("cbFolderAutoCreate", settings.options, StoreSettings::AutoFolder);
}

void ExchangeCopy(Page page, StoreSettings& settings) {
    ExchangeMove(page, settings);
    page.Bit("cbCopyRead", settings.options, StoreSettings::MarkRead);
}

constexpr PageRow kFormattedRows[] = {Field("eNewMsgFolder", NamedText::ActionCreateIn),
                                      BrowseButton("bNewMsgAddr"),
                                      Box("cbNewMsgAutoCreate", NamedText::ActionAutoCreateDestination),
                                      Box("cbNewMsgStripHeader", NamedText::ActionStripHeader),
                                      Box("cbNewMsgNoAttach", NamedText::ActionStripAttachments),
                                      Box("cbNewMsgRead", NamedText::ActionCreatedRead),
                                      Box("cbNewMsgPark", NamedText::ActionCreatedParked),
                                      Box("cbNewMsgFlag", NamedText::ActionCreatedFlagged)};

void ExchangeFormatted(Page page, StoreSettings& settings) {
    using enum StoreSettings::Option;
    page.Text("eTemplate", settings.templateText);
    page.Text("eNewMsgFolder", settings.folder);
    page.Bit("cbNewMsgAutoCreate", settings.options, AutoFolder);
    page.ClearBit("cbNewMsgStripHeader", settings.options, OriginalHeader);
    page.Bit("cbNewMsgNoAttach", settings.options, NoAttach);
    page.Bit("cbNewMsgRead", settings.options, MarkRead);
    page.Bit("cbNewMsgPark", settings.options, MarkParked);
    page.Bit("cbNewMsgFlag", settings.options, MarkFlagged);
    settings.options &= ~DeleteSource;
}

// Address books

constexpr TextId kFrom = NamedText::ActionFieldFrom, kReplyTo = NamedText::ActionFieldReplyTo,
                 kTo = NamedText::ActionFieldTo, kCc = NamedText::ActionFieldCc,
                 kBcc = NamedText::ActionFieldBcc;

constexpr PageRow kAddAddressRows[] = {Field("eAddGroups", NamedText::ActionAddToGroups),
                                       BrowseButton("bAddGroups"),
                                       Title("lAddFields", NamedText::ActionAddFields),
                                       Box("cbAddFrom", kFrom),
                                       Box("cbAddReplyTo", kReplyTo),
                                       Box("cbAddTo", kTo),
                                       Box("cbAddCC", kCc),
                                       Box("cbAddBCC", kBcc)};

constexpr PageRow kDeleteAddressRows[] = {
    Option("cbDelCompletely", NamedText::ActionDeleteCompletely),
    Option("cbDelFromGroups", NamedText::ActionDeleteFromGroups),
    Field("eDelGroups", NamedText::ActionGroups, "cbDelFromGroups"),
    BrowseButton("bDelGroups", "cbDelFromGroups"),
    Box("cbDelGroupsCompletely", NamedText::ActionDeleteUngrouped, "cbDelFromGroups"),
    Title("lDelFields", NamedText::ActionDeleteFields),
    Box("cbDelFrom", kFrom),
    Box("cbDelReplyTo", kReplyTo),
    Box("cbDelTo", kTo),
    Box("cbDelCC", kCc),
    Box("cbDelBCC", kBcc)};

void ExchangeBook(Page page, const std::string& verb, BookSettings& settings) {
    using enum BookSettings::Field;
    constexpr std::pair<const char*, unsigned> kFields[] = {
        {"From", From}, {"ReplyTo", ReplyTo}, {"To", To}, {"CC", Cc}, {"BCC", Bcc}};
    for (const auto& [name, bit] : kFields) page.Bit(("cb" + verb + name).c_str(), settings.fields, bit);
    page.Text(("e" + verb + "Groups").c_str(), settings.groups);
}

void ExchangeAddAddresses(Page page, BookSettings& settings) { ExchangeBook(page, "Add", settings); }

void ExchangeDeleteAddresses(Page page, BookSettings& settings) {
    ExchangeBook(page, "Del", settings);
    page.Radios({"cbDelCompletely", "cbDelFromGroups"}, settings.complete, {true, false});
    page.Flag("cbDelGroupsCompletely", settings.groupComplete);
}

// Messages

constexpr TextId kNoAttachments = NamedText::ActionNoAttachments;
constexpr PageRow kNewRows[] = {Field("eNewAddr", T::CreateANewMessageTo), BrowseButton("bNewAddr")};
constexpr PageRow kWirelessRows[] = {Field("eNewAddr", T::WirelessMessageLabel), BrowseButton("bNewAddr")};
constexpr PageRow kForwardRows[] = {Field("eFwdAddr", NamedText::ActionForwardTo), BrowseButton("bFwdAddr"),
                                    Box("cbFwdHeaders", NamedText::ActionForwardHeaders),
                                    Box("cbFwdNoAttach", kNoAttachments),
                                    Box("cbFwdMIME", NamedText::ActionForwardMime)};
constexpr PageRow kRedirectRows[] = {Field("eRedirectAddr", NamedText::ActionRedirectTo),
                                     BrowseButton("bRedirectAddr"),
                                     Box("cbRedirectNoAttach", kNoAttachments)};

template <class Settings>
void ExchangeTemplate(Page page, Settings& settings) {
    page.Text("eTemplate", settings.templateText);
}

void ExchangeNew(Page page, MailSettings& settings) {
    ExchangeTemplate(page, settings);
    page.Text("eNewAddr", settings.address);
}

void ExchangeForward(Page page, MailSettings& settings) {
    ExchangeTemplate(page, settings);
    page.Text("eFwdAddr", settings.address);
    page.Bit("cbFwdHeaders", settings.options, MailSettings::WithHeaders);
    page.Bit("cbFwdNoAttach", settings.options, MailSettings::NoAttach);
    page.Bit("cbFwdMIME", settings.options, MailSettings::Mime);
}

void ExchangeRedirect(Page page, MailSettings& settings) {
    page.Text("eRedirectAddr", settings.address);
    page.Bit("cbRedirectNoAttach", settings.options, MailSettings::NoAttach);
}

// Files and programs

constexpr TextId kOverwrite = NamedText::ActionOverwrite;
constexpr TextId kExportExists[] = {kOverwrite, NamedText::ActionAppend, NamedText::ActionIncrementThe};
constexpr PageRow kExportRows[] = {Field("eExportFile", NamedText::ActionExportTo),
                                   BrowseButton("bExportFile"),
                                   {.kind = Combo,
                                    .name = "cbExportExists",
                                    .caption = NamedText::ActionExportExists,
                                    .choices = kExportExists},
                                   Title("lExportFormat", NamedText::ActionExportFormat),
                                   Option("cbExportText", NamedText::ActionExportText),
                                   Box("cbExportHeaders", NamedText::ActionExportHeaders, "cbExportText"),
                                   {.kind = Button,
                                    .name = "bExportTpl",
                                    .caption = NamedText::ActionExportTemplate,
                                    .dependsOn = "cbExportText"},
                                   Option("cbExportRFC", NamedText::ActionExportRfc),
                                   Option("cbExportUNIX", NamedText::ActionExportUnix),
                                   Option("cbExport1866", NamedText::ActionExportCsv)};

void ExchangeExport(Page page, ExportSettings& settings) {
    using enum ExportSettings::Option;
    unsigned format = settings.options & (FormatText | FormatRfc822 | FormatUnix | FormatCsv);
    unsigned exists = settings.options & Increment ? Increment : settings.options & Overwrite;
    unsigned headers = settings.options & WithHeaders;
    page.Text("eExportFile", settings.file);
    page.Choice<unsigned>("cbExportExists", exists, {Overwrite, 0, Increment});
    page.Radios<unsigned>({"cbExportText", "cbExportRFC", "cbExportUNIX", "cbExport1866"}, format,
                          {FormatText, FormatRfc822, FormatUnix, FormatCsv});
    page.Bit("cbExportHeaders", headers, WithHeaders);
    if (!page.Shows()) settings.options = format | exists | headers;
}

constexpr PageRow kProgramRows[] = {Field("eCmdLine", NamedText::ActionCommandLine),
                                    BrowseButton("bExternal"),
                                    {.kind = Note, .name = "lRunNote", .caption = NamedText::ActionRunNote},
                                    Box("cbRunStdIn", NamedText::ActionRunStdIn),
                                    Box("cbRunWait", NamedText::ActionRunWait),
                                    Box("cbRunImport", NamedText::ActionRunImport, "cbRunWait"),
                                    {.kind = Note,
                                     .name = "lRunImport",
                                     .caption = NamedText::ActionRunImportNote,
                                     .dependsOn = "cbRunImport"},
                                    Field("eRunImportFolder", kDestination, "cbRunImport"),
                                    BrowseButton("bRunImportFolder", "cbRunImport"),
                                    Box("cbRunAutoFolder", kAutoCreate, "cbRunImport")};

void ExchangeProgram(Page page, ProgramSettings& settings) {
    using enum ProgramSettings::Option;
    page.Text("eCmdLine", settings.commandLine);
    page.Text("eRunImportFolder", settings.folder);
    page.Bit("cbRunWait", settings.options, Wait);
    page.Bit("cbRunImport", settings.options, ImportResult);
    page.Bit("cbRunAutoFolder", settings.options, AutoFolder);
    page.Bit("cbRunStdIn", settings.options, StdIn);
}

constexpr TextId kExtractExists[] = {NamedText::ActionIncrement, kOverwrite, NamedText::ActionIgnoreFile};
constexpr PageRow kExtractRows[] = {
    Field("eExtractDir", NamedText::ActionExtractTo),
    BrowseButton("bExtractDir"),
    Title("lExtractExists", NamedText::ActionExtractExists),
    {.kind = Combo, .name = "rgExtractExists", .caption = NamedText::ActionThen, .choices = kExtractExists},
    Title("lExtractMissing", NamedText::ActionExtractMissing),
    Option("cbAutoCreateExtPath", NamedText::ActionCreatePath),
    Option("cbExtDeepParent", NamedText::ActionDeepestParent),
    Option("cbForceExt", NamedText::ActionAlternativePath),
    Field("eAltExtDir", NamedText::ActionPath, "cbForceExt"),
    BrowseButton("bAltExtDir", "cbForceExt")};

void ExchangeExtract(Page page, ExtractSettings& settings) {
    using enum ExtractSettings::IfExists;
    using enum ExtractSettings::IfMissing;
    page.Text("eExtractDir", settings.directory);
    page.Text("eAltExtDir", settings.alternative);
    page.Choice("rgExtractExists", settings.ifExists, {Increment, Overwrite, Ignore});
    page.Radios({"cbAutoCreateExtPath", "cbExtDeepParent", "cbForceExt"}, settings.ifMissing,
                {Create, UseParent, UseAlternative});
}

constexpr TextId kSystemSounds[] = {NamedText::ActionSoundBeep,        NamedText::ActionSoundDefault,
                                    NamedText::ActionSoundExclamation, NamedText::ActionSoundWarning,
                                    NamedText::ActionSoundAsterisk,    NamedText::ActionSoundQuestion};
constexpr PageRow kSoundRows[] = {
    Option("rbWAV", NamedText::ActionPlayFile),
    Field("eSound", NamedText::ActionFile, "rbWAV"),
    BrowseButton("bSound", "rbWAV"),
    Option("rbSysSound", NamedText::ActionPlaySystem),
    {.kind = Combo,
     .name = "cbSysSound",
     .caption = NamedText::ActionSound,
     .choices = kSystemSounds,
     .dependsOn = "rbSysSound"},
    Box("cbSoundTime", NamedText::ActionSoundTime),
    {.kind = PageRow::TimeRange,
     .name = "eSoundTime",
     .caption = NamedText::ActionSoundFrom,
     .dependsOn = "cbSoundTime"},
    {.kind = Button, .name = "cbTestSound", .caption = NamedText::ActionTestSound}};

void ExchangeTime(Page page, const char* name, int& hour, int& minute) {
    auto& edit = page.Get<QTimeEdit>(name);
    const QTime stored = hour < 24 ? QTime(hour, minute) : QTime(23, 59); // A range may end at 24:00.
    if (page.Shows()) return edit.setTime(stored);
    if (edit.time() != stored) hour = edit.time().hour(), minute = edit.time().minute();
}

void ExchangeSound(Page page, SoundSettings& settings) {
    using enum SoundSettings::Option;
    unsigned source = settings.options & SystemSound, timed = settings.options & OnlyInRange;
    unsigned sound = settings.options & (Default | Exclamation | Warning | Asterisk | Question);
    page.Text("eSound", settings.file);
    page.Radios<unsigned>({"rbWAV", "rbSysSound"}, source, {0, SystemSound});
    page.Choice<unsigned>("cbSysSound", sound, {0, Default, Exclamation, Warning, Asterisk, Question});
    page.Bit("cbSoundTime", timed, OnlyInRange);
    ExchangeTime(page, "eSoundTime", settings.range.startHour, settings.range.startMinute);
    ExchangeTime(page, "eSoundTimeTo", settings.range.endHour, settings.range.endMinute);
    if (!page.Shows()) settings.options = source | timed | sound;
}

// Marks and parameters

constexpr PageRow kColourRows[] = {
    {.kind = Combo, .name = "cobColour", .caption = NamedText::ActionSelectColour}};

void ExchangeColour(Page page, ColourSettings& settings) {
    auto& box = page.Get<QComboBox>("cobColour");
    if (page.Shows()) return box.setCurrentIndex(std::max(0, box.findData(settings.key)));
    settings.key = box.currentData().toInt();
}

constexpr TextId kPriorities[] = {T::Low, T::Normal, T::High};
constexpr PageRow kPriorityRows[] = {
    {.kind = Combo, .name = "rgPriority", .caption = NamedText::ActionPriority, .choices = kPriorities}};

void ExchangePriority(Page page, PrioritySettings& settings) {
    page.Choice("rgPriority", settings.priority, {Priority::Low, Priority::Normal, Priority::High});
}

constexpr PageRow kParamRows[] = {Field("eParam", NamedText::ActionParamName),
                                  Field("eValue", NamedText::ActionParamValue)};

void ExchangeParam(Page page, ParamSettings& settings) {
    page.Text("eParam", settings.name);
    page.Text("eValue", settings.value);
}

constexpr PageRow kRemindRows[] = {
    {.kind = Combo, .name = "rgRemind", .caption = NamedText::ActionRemindAfter},
    {.kind = Button, .name = "bCustomize", .caption = NamedText::ActionCustomize}};

void ExchangeReminder(Page page, ReminderSettings& settings) { page.Index("rgRemind", settings.index); }

// Secure mail

constexpr PageRow kDecryptRows[] = {
    Box("cbVerifySignature", NamedText::ActionSkipUnsigned),
    Box("cbStoreDecrypted", NamedText::ActionStoreDecrypted),
    Option("rbReplaceDecrypted", NamedText::ActionReplaceOriginal, "cbStoreDecrypted"),
    Option("rbAddDecrypted", NamedText::ActionAddToOrigin, "cbStoreDecrypted"),
    Option("rbDecryptToFolder", NamedText::ActionAddToFolder, "cbStoreDecrypted"),
    Field("eDecryptFolder", kDestination, "rbDecryptToFolder"),
    BrowseButton("bBrowseDecryptFolder", "rbDecryptToFolder"),
    Box("cbAutoCreateDecryptFolder", kAutoCreate, "rbDecryptToFolder"),
    Box("cbDeleteDecryptOriginal", NamedText::ActionDeleteOriginal, "rbDecryptToFolder"),
    Title("lNonDecrypted", NamedText::ActionNotDecrypted),
    Box("cbIncludeNonEncrypted", NamedText::ActionIncludePlain),
    Box("cbMoveNonDecrypted", NamedText::ActionMoveUndecrypted),
    Field("eNonDecryptedFolder", kDestination, "cbMoveNonDecrypted"),
    BrowseButton("bBrowseNonDecryptedFolder", "cbMoveNonDecrypted"),
    Box("cbAutoCreateNonDecryptedFolder", kAutoCreate, "cbMoveNonDecrypted")};

void ExchangeDecrypt(Page page, DecryptSettings& settings) {
    using enum DecryptSettings::Option;
    using enum DecryptSettings::StoreMode;
    page.Bit("cbVerifySignature", settings.options, RequireSignature);
    page.Bit("cbStoreDecrypted", settings.options, StoreDecrypted);
    page.Radios({"rbReplaceDecrypted", "rbAddDecrypted", "rbDecryptToFolder"}, settings.storeMode,
                {Replace, SameFolder, OtherFolder});
    page.Text("eDecryptFolder", settings.folder);
    page.Bit("cbAutoCreateDecryptFolder", settings.options, AutoFolder);
    page.Bit("cbDeleteDecryptOriginal", settings.options, DeleteOriginal);
    page.Bit("cbIncludeNonEncrypted", settings.options, PlainIsUndecrypted);
    page.Bit("cbMoveNonDecrypted", settings.options, MoveUndecrypted);
    page.Text("eNonDecryptedFolder", settings.undecryptedFolder);
    page.Bit("cbAutoCreateNonDecryptedFolder", settings.options, AutoUndecryptedFolder);
}

constexpr PageRow kSignatureRows[] = {Field("eFileNameW", NamedText::ActionFile),
                                      BrowseButton("bFileName"),
                                      Option("cbSignature", NamedText::ActionAsSignature),
                                      Option("cbCertificate", NamedText::ActionAsCertificate),
                                      Option("cbTextEx", NamedText::ActionAsText),
                                      Option("cbXMLex", NamedText::ActionAsXml)};

void ExchangeSignature(Page page, SignatureSettings& settings) {
    using Format = SignatureSettings::Format;
    page.Text("eFileNameW", settings.file);
    page.Radios({"cbSignature", "cbCertificate", "cbTextEx", "cbXMLex"}, settings.format,
                {Format::Signature, Format::Certificate, Format::Text, Format::Xml});
}

template <class Settings>
Settings& SettingsFor(void (*)(Page, Settings&), ActionSettings& settings) {
    return std::get<Settings>(settings);
}

// Adapts an exchange function to the variant.
template <auto exchange>
void With(Page page, ActionSettings& settings) {
    exchange(page, SettingsFor(exchange, settings));
}

using A = ActionType;
constexpr ActionPage kPages[] = {
    {A::Move, T::MoveMessageToAFolder, "tsFolder", std::span(kCopyRows).first(2), With<ExchangeMove>},
    {A::Copy, T::CopyMessageToAFolder, "tsFolder", kCopyRows, With<ExchangeCopy>},
    {A::CreateFormatted, T::FormattedMessageAction, "tsNewFiltered", kFormattedRows, With<ExchangeFormatted>,
     true},
    {A::AddToBook, T::AddAddressesToAddressBook, "tsAddAddr", kAddAddressRows, With<ExchangeAddAddresses>},
    {A::DeleteFromBook, T::DeleteAddressesCaption, "tsDelAddr", kDeleteAddressRows,
     With<ExchangeDeleteAddresses>},
    {A::Print, T::PrintMessage, "tsReply", {}, With<ExchangeTemplate<PrintSettings>>, true},
    {A::SetMemo, T::MemoTemplate, "tsReply", {}, With<ExchangeTemplate<MemoSettings>>, true},
    {A::Reply, T::AutomaticReplyAction, "tsReply", {}, With<ExchangeTemplate<MailSettings>>, true},
    {A::ConfirmRead, T::ReadingConfirmationAction, "tsReply", {}, With<ExchangeTemplate<MailSettings>>, true},
    {A::CreateMessage, T::CreateNewMessageAction, "tsNew", kNewRows, With<ExchangeNew>, true},
    {A::SendWireless, T::SendAWirelessMessage, "tsNew", kWirelessRows, With<ExchangeNew>, true},
    {A::Forward, T::ForwardMessage, "tsForward", kForwardRows, With<ExchangeForward>, true},
    {A::Redirect, T::RedirectMessage, "tsRedirect", kRedirectRows, With<ExchangeRedirect>},
    {A::Export, T::ExportMessage, "tsExport", kExportRows, With<ExchangeExport>},
    {A::RunExternal, T::RunExternalProgram, "tsExternal", kProgramRows, With<ExchangeProgram>},
    {A::ExtractFiles, T::ExtractAttachmentsAction, "tsExtract", kExtractRows, With<ExchangeExtract>},
    {A::PlaySound, T::PlaySound, "tsSound", kSoundRows, With<ExchangeSound>},
    {A::SetColour, T::SetColour, "tsColour", kColourRows, With<ExchangeColour>},
    {A::SetPriority, T::SetPriority, "tsPriority", kPriorityRows, With<ExchangePriority>},
    {A::SetUserParam, T::SetUserParam, "tsUserParam", kParamRows, With<ExchangeParam>},
    {A::RemindLater, T::RemindLater, "tsRemindLater", kRemindRows, With<ExchangeReminder>},
    {A::Decrypt, NamedText::FilterDecryptActionDialogTitle, "tsDecrypt", kDecryptRows, With<ExchangeDecrypt>},
    {A::ExportSignature, NamedText::ActionSignatureTitle, "tsSignature", kSignatureRows,
     With<ExchangeSignature>},
};

}

const ActionPage* FindActionPage(ActionType type) {
    const auto found = std::ranges::find(kPages, type, &ActionPage::type);
    return found == std::end(kPages) ? nullptr : found;
}

}
