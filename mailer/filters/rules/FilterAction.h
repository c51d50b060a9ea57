#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "core/base/TextId.h"
#include "filters/conditions/MsgSource.h"

// The actions of rules as plain data. RuleText.h reads and writes them; filters/run performs them.
namespace mailer::filters {

// In the order of the editor's catalogue. What is stored is the keyword.
enum class ActionType {
    ActionList,
    MarkRead,
    ToggleRead,
    MarkUnread,
    Park,
    Unpark,
    ToggleParked,
    Flag,
    Unflag,
    ToggleFlagged,
    DeleteFromServer,
    SetColour,
    Delete,
    SetPriority,
    Print,
    AddToBook,
    DeleteFromBook,
    SendWireless,
    CreateMessage,
    Reply,
    ConfirmRead,
    Forward,
    Redirect,
    Export,
    CreateFormatted,
    Move,
    Copy,
    RunExternal,
    ExtractFiles,
    Plugin,
    PlaySound,
    SetUserParam,
    SetMemo,
    RemindLater,
    CreateEvent,
    Decrypt,
    ExportSignature,
    SetTags,
    AddTags,
    ClearTags,
    ClearAllTags,
};

// How the messages that a rule makes are sent.
enum class SendMode { ByAccount, Now, Queue };

// Folders are named by their account-qualified path, or by a path inside the message's account.

struct ColourSettings {
    std::int32_t key = 0;
};

struct PrioritySettings {
    Priority priority = Priority::Normal;
};

struct PrintSettings {
    std::string templateText; // empty: the template of the global print settings
};

struct BookSettings {
    enum Field : unsigned { From = 1, ReplyTo = 2, To = 4, Cc = 8, Bcc = 16 };
    unsigned fields = 0;
    std::string groups;
    bool complete = false;      // delete the contact, not only its membership of the groups
    bool groupComplete = false; // delete the contact once it is in no group
};

// For the actions that make a message to be sent.
struct MailSettings {
    enum Option : unsigned { WithHeaders = 1, NoAttach = 2, Mime = 4 };
    std::string address;
    std::string templateText;
    unsigned options = 0;
};

struct ExportSettings {
    enum Option : unsigned {
        WithHeaders = 1,
        Overwrite = 2,
        Increment = 4, // with neither of the two, an existing file is appended to
        FormatText = 8,
        FormatRfc822 = 16,
        FormatUnix = 32,
        FormatCsv = 64,
    };
    std::string file; // may contain macros
    std::string templateText;
    unsigned options = 0;
};

// For Move, Copy and CreateFormatted.
struct StoreSettings {
    enum Option : unsigned {
        MarkRead = 1,
        DeleteSource = 2,
        NoAttach = 4,
        OriginalHeader = 8,
        AutoFolder = 16,
        MarkParked = 32,
        MarkFlagged = 64,
    };
    std::string folder;
    unsigned options = 0;
    std::string templateText;
};

struct ProgramSettings {
    enum Option : unsigned { Hidden = 1, Wait = 2, ImportResult = 4, AutoFolder = 8, StdIn = 16 };
    std::string commandLine; // "%1" is a file with the message
    unsigned options = 0;
    std::string folder; // for the imported output
};

struct ExtractSettings {
    enum class IfExists { Increment, Overwrite, Ignore, Append };
    enum class IfMissing { Create, UseParent, UseAlternative };
    std::string directory; // may contain macros
    IfExists ifExists = IfExists::Increment;
    std::string alternative;
    IfMissing ifMissing = IfMissing::Create;
};

struct PluginSettings {
    std::string name;
    std::string data; // belongs to the plug-in
};

struct TimeRange {
    int startHour = 0, startMinute = 0, endHour = 0, endMinute = 0;
};

struct SoundSettings {
    enum Option : unsigned {
        SystemSound = 1,
        OnlyInRange = 2,
        Default = 4,
        Exclamation = 8,
        Warning = 16,
        Asterisk = 32,
        Question = 64,
        Beep = 128,
    };
    std::string file;
    unsigned options = 0;
    TimeRange range;
};

struct ParamSettings {
    std::string name;
    std::string value; // may contain macros
};

struct MemoSettings {
    std::string templateText;
};

struct ReminderSettings {
    std::int32_t index = 0; // into the list of reminder kinds
    std::string linkAction; // the text form of the scheduler's open-link action; empty for its defaults
};

struct EventSettings {
    std::string event; // the stream form of the scheduler's event template
};

struct DecryptSettings {
    enum Option : unsigned {
        RequireSignature = 1,
        StoreDecrypted = 2,
        AutoFolder = 4,
        DeleteOriginal = 8,
        PlainIsUndecrypted = 16,
        MoveUndecrypted = 32,
        AutoUndecryptedFolder = 64,
        SetUserParam = 128, // stored, but without effect
    };
    enum class StoreMode { Replace, SameFolder, OtherFolder };
    unsigned options = 0;
    StoreMode storeMode = StoreMode::SameFolder;
    std::string folder;
    std::string undecryptedFolder;
};

struct SignatureSettings {
    enum class Format { None, Signature, Certificate, Text, Xml };
    std::string file;
    Format format = Format::None;
};

struct TagSettings {
    std::string tags;
};

struct TFilterActionList;
using NestedActions = std::shared_ptr<const TFilterActionList>;

using ActionSettings =
    std::variant<std::monostate, NestedActions, ColourSettings, PrioritySettings, PrintSettings, BookSettings,
                 MailSettings, ExportSettings, StoreSettings, ProgramSettings, ExtractSettings,
                 PluginSettings, SoundSettings, ParamSettings, MemoSettings, ReminderSettings, EventSettings,
                 DecryptSettings, SignatureSettings, TagSettings>;

struct TFilterAction {
    // With the settings of a new action of that type.
    TFilterAction(ActionType itsType);
    // The settings must be of the class that the type uses.
    TFilterAction(ActionType itsType, ActionSettings itsSettings)
        : type(itsType), settings(std::move(itsSettings)) {}

    template <class Settings>
    const Settings& As() const {
        return std::get<Settings>(settings);
    }

    ActionType type;
    ActionSettings settings;
};

struct FilterActionKind {
    ActionType type;
    std::string_view keyword;
    TextId caption;
    ActionSettings (*makeSettings)();
    bool isEditable = true;
};

// All kinds, in the order of ActionType.
std::span<const FilterActionKind> FilterActionClasses();
const FilterActionKind& KindOf(ActionType type);

// Supplies the names that descriptions show. Functions that are not set fall back to the stored values.
struct ActionNames {
    const SourceContext& context;
    std::function<std::string(std::string_view path)> getFolderDisplayPath;
    std::function<std::string(std::int32_t index)> getReminderCaption;
};

// One line for the editor and for test runs.
std::string GetDescription(const TFilterAction& action, const ActionNames& names);

}
