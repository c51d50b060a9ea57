/*
 * Keeps one table of the kinds of actions and turns an action into a line of text for the user.
 * The table is indexed by ActionType and supplies the keyword, the caption and the default
 * settings, which the constructor of TFilterAction fetches through KindOf. The class of settings
 * that a row makes has to be the one that GetDescription asks As for, because std::get throws for
 * another. GetDescription mostly fills a pattern with stored values, and falls back to the caption
 * of the kind where it has no text of its own.
 */
#include "filters/rules/FilterAction.h"

#include "core/Texts.h"
#include "filters/rules/MessageFilter.h"

namespace mailer::filters {

namespace {

using enum ActionType;

// Wraps default settings in the variant, so that the rows can hold function pointers of one
// signature whatever class they make.
template <class Settings>
ActionSettings New() {
    return Settings{};
}

constexpr auto kNone = New<std::monostate>;

// A trailing false clears isEditable, which is true otherwise. The keyword is the stored form, so
// changing one cuts off the rules that already use it. ActionList has a maker of its own because
// New would leave a null pointer, which GetDescription would dereference.
constexpr FilterActionKind kKinds[] = {
    {ActionList, "beginActionList", NamedText::ActActionSetMenu,
     []() -> ActionSettings { return std::make_shared<const TFilterActionList>(); }},
    {MarkRead, "MarkRead", Text::MarkTheMessageAsRead, kNone, false},
    {ToggleRead, "ToggleRead", Text::ToggleMessageReadFlag, kNone, false},
    {MarkUnread, "MarkUnread", Text::MarkTheMessageAsUnread, kNone, false},
    {Park, "Park", Text::MarkTheMessageAsParked, kNone, false},
    {Unpark, "Unpark", Text::MarkTheMessageAsUnparked, kNone, false},
    {ToggleParked, "ToggleParked", Text::ToggleMessageParkedFlag, kNone, false},
    {Flag, "Flag", Text::MarkTheMessageAsFlagged, kNone, false},
    {Unflag, "Unflag", Text::MarkTheMessageAsUnflagged, kNone, false},
    {ToggleFlagged, "ToggleFlagged", Text::ToggleMessageFlag, kNone, false},
    {DeleteFromServer, "DeleteFromServer", Text::DeleteTheMessageFromServer, kNone, false},
    {SetColour, "SetColour", Text::SetMessageColour, New<ColourSettings>},
    {Delete, "Delete", Text::DeleteTheMessage, kNone, false},
    {SetPriority, "Priority", Text::SetMessagePriority, New<PrioritySettings>},
    {Print, "Print", Text::PrintTheMessage, New<PrintSettings>},
    {AddToBook, "AddToAddressBook", Text::CaptureAddresses, New<BookSettings>},
    {DeleteFromBook, "DeleteFromAddressBook", Text::DeleteAddressesFromAddressBook, New<BookSettings>},
    {SendWireless, "SendWirelessMessage", Text::SendWirelessMessage, New<MailSettings>},
    {CreateMessage, "CreateMessage", Text::CreateNewMessage, New<MailSettings>},
    {Reply, "Reply", Text::SendAutomaticReply, New<MailSettings>},
    {ConfirmRead, "ConfirmRead", Text::CreateReadingConfirmation, New<MailSettings>},
    {Forward, "Forward", Text::ForwardTheMessage, New<MailSettings>},
    {Redirect, "Redirect", Text::RedirectTheMessage, New<MailSettings>},
    {Export, "ExportMessage", Text::ExportTheMessage, New<ExportSettings>},
    {CreateFormatted, "CreateFormatted", Text::CreateAFormattedMessage, New<StoreSettings>},
    {Move, "MoveMessage", Text::MoveTheMessageToA, New<StoreSettings>},
    {Copy, "CopyMessage", Text::CopyTheMessageToA, New<StoreSettings>},
    {RunExternal, "RunExternal", Text::RunExternalAction, New<ProgramSettings>},
    {ExtractFiles, "ExtractFiles", Text::ExtractAttachments, New<ExtractSettings>},
    {Plugin, "Plugin", Text::ExecuteAPlugIn, New<PluginSettings>},
    {PlaySound, "PlaySound", Text::PlayASound, New<SoundSettings>},
    {SetUserParam, "UserParam", Text::SetUserParamAction, New<ParamSettings>},
    {SetMemo, "SetMemo", Text::SetMemo, New<MemoSettings>},
    {RemindLater, "RemindLater", NamedText::ActRemindMenu, New<ReminderSettings>},
    {CreateEvent, "CreateEvent", NamedText::ActScheduleMenu, New<EventSettings>},
    {Decrypt, "decrypt", NamedText::FilterDecryptActionMenuText, New<DecryptSettings>},
    {ExportSignature, "ExportSignature", NamedText::FltActExtractSignature, New<SignatureSettings>},
    {SetTags, "SetTags", Text::SetTags, New<TagSettings>},
    {AddTags, "AddTags", Text::AddTags, New<TagSettings>},
    {ClearTags, "ClearTags", Text::ClearTags, New<TagSettings>},
    {ClearAllTags, "ClearAllTags", Text::ClearAllTags, New<TagSettings>, false},
};

// KindOf indexes the table by type without a search, so a row out of place would give an action
// the keyword and settings of another. The build stops in that case.
static_assert([] {
    for (std::size_t i = 0; i < std::size(kKinds); ++i)
        if (kKinds[i].type != static_cast<ActionType>(i)) return false;
    // Catches rows missing at the end, which the loop cannot notice. A type added after
    // ClearAllTags has to take its place here.
    return std::end(kKinds)[-1].type == ClearAllTags;
}());

// Names the chosen fields in bit order: fields 5 is From and To, joined with a comma. The text
// with groups is used when groups holds more than blanks.
std::string DescribeBookChange(const BookSettings& book, TextId withoutGroups, TextId withGroups) {
    // Same order as the bits of BookSettings::Field.
    constexpr TextId kFields[] = {Text::From, Text::ReplyTo, Text::To, Text::CC, Text::BCC};
    std::vector<std::string> fields;
    for (std::size_t bit = 0; bit < std::size(kFields); ++bit)
        if (book.fields >> bit & 1) fields.push_back(GetLng(kFields[bit]));
    return FormatText(Trim(book.groups).empty() ? withoutGroups : withGroups, Join(fields, ", "),
                      book.groups);
}

// The first match wins when several format bits are set: 48 is FormatUnix and FormatRfc822
// together and gives the Unix text. FormatText and no format at all both end at the plain text.
TextId ExportDescription(unsigned options) {
    if (options & ExportSettings::FormatUnix) return Text::ExportMessageIntoUnixMailbox;
    if (options & ExportSettings::FormatRfc822) return Text::ExportMessageToTheRFC;
    if (options & ExportSettings::FormatCsv) return Text::ExportToHtmlFile;
    return Text::ExportMessageToThePlain;
}

}

// makeSettings runs anew for each action made this way, so a new action list gets its own empty
// list object.
TFilterAction::TFilterAction(ActionType itsType) : type(itsType), settings(KindOf(itsType).makeSettings()) {}

// The span views a constant table that lives as long as the program, so callers may keep it.
std::span<const FilterActionKind> FilterActionClasses() { return kKinds; }

// The type is used directly as an index, so it must be one of the enumerators.
const FilterActionKind& KindOf(ActionType type) { return kKinds[static_cast<std::size_t>(type)]; }

std::string GetDescription(const TFilterAction& action, const ActionNames& names) {
    // This helper and the next two each read one class of settings, so they fit only the types
    // whose row makes that class.
    const auto withAddress = [&](TextId text) { return FormatText(text, action.As<MailSettings>().address); };
    const auto withTags = [&](TextId text) { return FormatText(text, action.As<TagSettings>().tags); };
    const auto withFolder = [&](TextId text) {
        const std::string& path = action.As<StoreSettings>().folder;
        return FormatText(text, names.getFolderDisplayPath ? names.getFolderDisplayPath(path) : path);
    };
    switch (action.type) {
        case ActionList:
            // The pointer must not be null; a list without actions still needs a list object.
            return FormatText(NamedText::ActActionSetDisplay, action.As<NestedActions>()->name);
        case SetColour:
            return FormatText(Text::SetColourGroupTo,
                              names.context.GetColourGroupCaption(action.As<ColourSettings>().key));
        case SetPriority: {
            // Same order as kPriorityWords in ActionText.cpp, as both are indexed by the number of
            // the priority.
            constexpr TextId kNames[] = {Text::Normal, Text::High, Text::Low};
            return FormatText(Text::SetMessagePriorityTo,
                              GetLng(kNames[static_cast<int>(action.As<PrioritySettings>().priority)]));
        }
        case AddToBook:
            return DescribeBookChange(action.As<BookSettings>(), Text::AddAddressesFromToAddress,
                                      Text::AddAddressesFromToGroups);
        case DeleteFromBook:
            return DescribeBookChange(action.As<BookSettings>(), Text::DeleteAddressesFromFromAddress,
                                      Text::DeleteAddressesFromFromGroups);
        case SendWireless:
            return withAddress(Text::SendAWirelessMessageTo);
        case CreateMessage:
            return withAddress(Text::CreateANewMessageFor);
        case Reply:
            return GetLng(Text::CreateAutomaticReply);
        case Forward:
            return withAddress(Text::ForwardTheMessageTo);
        case Redirect:
            return withAddress(Text::RedirectTo);
        case Export:
            // The format bits pick the text, and the file is passed as stored, with its macros
            // unexpanded.
            return FormatText(ExportDescription(action.As<ExportSettings>().options),
                              action.As<ExportSettings>().file);
        case CreateFormatted:
            return withFolder(Text::CreateAFormattedMessageIn);
        case Move:
            return withFolder(Text::MoveToTheFolder);
        case Copy:
            return withFolder(Text::CopyToTheFolder);
        case RunExternal:
            return FormatText(Text::Execute, action.As<ProgramSettings>().commandLine);
        case ExtractFiles:
            return FormatText(Text::ExtractFilesTo, action.As<ExtractSettings>().directory);
        case Plugin:
            return FormatText(Text::ExecuteThePlugIn, action.As<PluginSettings>().name);
        case SetUserParam:
            return FormatText(Text::Set, action.As<ParamSettings>().name, action.As<ParamSettings>().value);
        case RemindLater:
            // Leaves the switch for the caption when no function is set, since calling an empty
            // std::function throws.
            if (!names.getReminderCaption) break;
            return FormatText(NamedText::ActRemindDisplay,
                              names.getReminderCaption(action.As<ReminderSettings>().index));
        case CreateEvent:
            return GetLng(NamedText::ActScheduleDisplay);
        case Decrypt:
            return GetLng(NamedText::FilterDecryptActionDisplay);
        case ExportSignature:
            return FormatText(Text::ExportSMIMESignatureOr, action.As<SignatureSettings>().file);
        case SetTags:
            return withTags(NamedText::FmtSetTags);
        case AddTags:
            return withTags(NamedText::FmtAddTags);
        case ClearTags:
            return withTags(NamedText::FmtClearTags);
        case ClearAllTags:
            return GetLng(NamedText::FmtClearAllTags);
        // Reached by kinds without settings, such as MarkRead, and by some that have settings but
        // no text of their own here, such as Print and PlaySound.
        default:
            break;
    }
    return GetLng(KindOf(action.type).caption);
}

}
