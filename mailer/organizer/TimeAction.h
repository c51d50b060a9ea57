#pragma once

#include <functional>
#include <memory>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "core/DataContainer.h"
#include "core/base/Result.h"
#include "core/base/TextId.h"

namespace mailer::organizer {

// The numbers are stored.
enum class ActionKind : std::int32_t {
    Zero = 0,
    AppStart = 1,
    CheckMail = 2,
    NewMsg = 3,
    OpenLink = 4,
    SendFile = 5,
    Maintenance = 6,
    Refilter = 8,
    Backup = 9,
    ReplyMsg = 10,
    SendMsgs = 12,
    AnalyzeMsgs = 13,
};

// An action as events and the clipboard hold it. The kind may be one that this version does not know.
struct StoredAction {
    ActionKind kind = ActionKind::Zero;
    std::string properties = {};

    // Convert to and from the line "kind,properties". A kind that is not a number reads as -1.
    static StoredAction FromLine(std::string_view line);
    std::string ToLine() const;

    bool operator==(const StoredAction&) const = default;
};

// What the actions of one list share while they run.
struct ActionRun {
    std::stop_token stop = {}; // The program is exiting. Every wait must end on it.
    bool skipRest = false;     // Set this to skip the remaining actions of the list.
};

// One step that an event runs when it starts or ends. Its settings are properties, with ids from 2 to 502.
// Used by one thread at a time.
class TTimeAction : public TDataContainer {
public:
    // These come from the event.
    static constexpr Property<std::string> kDescription{503, "Description"};
    static constexpr Property<std::string> kLinkedDocuments{504, "LinkedDocuments"}; // one link per line
    static constexpr Property<std::string> kLinkedPersons{505, "LinkedPersons"};
    // This action and the following ones wait until the user confirms the event's reminder.
    static constexpr Property<bool> kConfirmNotify{506, "ConfirmNotify"};

    virtual ActionKind GetKind() const = 0;
    virtual TextId GetCaption() const = 0;
    // Returns the properties that are stored, in the order in which they are written.
    virtual std::span<const PropertyInfo> GetPropertyTable() const { return {}; }
    // Does the work, on an executor thread. An error is shown to the user, and the list continues.
    virtual Status Execute(ActionRun& run) = 0;
    // Called after a folder or an account ("\\\\Name") has got another path, which is empty if it was
    // deleted. Returns true if the settings have changed.
    virtual bool FollowPath(std::string_view /*oldPath*/, std::string_view /*newPath*/) { return false; }
    // Returns what lists show beside the caption, without secrets: what the action works on.
    virtual std::string GetDisplayText() const { return {}; }

    // Convert to and from "Name:value;Name:value". Properties that the text does not name keep their values.
    std::string GetPropertiesText() const;
    void SetPropertiesText(std::string_view text);
    StoredAction ToStored() const { return {GetKind(), GetPropertiesText()}; }
};

using ActionList = std::vector<std::unique_ptr<TTimeAction>>;

// Does nothing. Menus show a separator in its place.
class TZeroAction : public TTimeAction {
public:
    ActionKind GetKind() const override { return ActionKind::Zero; }
    TextId GetCaption() const override { return {}; }
    Status Execute(ActionRun&) override { return {}; }
};

// The kinds of action that the program has. It is filled at start-up and then read from any thread.
class ActionClasses {
public:
    // Returns a new action with its default settings.
    using Factory = std::function<std::unique_ptr<TTimeAction>()>;
    void Register(Factory factory);

    // Returns the kinds that the menus offer, in their order.
    std::vector<ActionKind> Kinds() const;
    // These return null for a kind that is not registered.
    std::unique_ptr<TTimeAction> CreateActionByKind(ActionKind kind) const;
    std::unique_ptr<TTimeAction> Create(const StoredAction& stored) const;

private:
    std::vector<std::pair<ActionKind, Factory>> factories_;
};

// Replaces the name if the change of path, as FollowPath gets it, is that this account was renamed. Returns
// true if it did.
bool FollowAccountName(std::string& name, std::string_view oldPath, std::string_view newPath);

std::string QuoteActionValue(std::string_view value);
std::string UnquoteActionValue(std::string_view text);

}
