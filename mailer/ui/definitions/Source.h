#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/base/Result.h"
#include "ui/definitions/Layout.h"

// The definition language, as values. A source declares commands and settings ("property collection"), the
// menus, toolbars and shortcuts that show them ("property layout"), which of those a window has ("layout
// collection"), and changes to layouts of another source ("update property layout").
namespace mailer {

enum class ValueKind { Undefined, Boolean, Integer, String, Select, MultiSelect, Trigger, Font, Color };

// Whether clients are notified when a property is set to the value that it already has. Never stands for a
// command without a state: clients are always notified, and menus show no check mark.
enum class ChangeMode { OnChange, Always, Never };

// Names in the place of values: `with crc32("MsgReply")` yields the keyword hash, never a negative number.
using PropertyValue = std::int64_t;

// The values that a "select" property offers: written ones, and queries that the program answers.
struct SelectionList {
    struct Entry {
        NameId query = 0; // 0 for a written value
        PropertyValue value = 0;
        ItemAttributes attributes;
        bool operator==(const Entry&) const = default;
    };
    std::vector<Entry> entries;
};

struct PropertyDefinition {
    NameId id = 0;
    ValueKind kind = ValueKind::Undefined;
    ChangeMode changeMode = ChangeMode::OnChange;
    TGuiTag tag;
    std::vector<NameId> groups;
    NameId listId = 0; // the collection's named list, otherwise `list`
    SelectionList list;
    std::variant<std::monostate, bool, PropertyValue, std::string> defaultValue;
};

struct ItemDefinition {
    NameId id = 0;
    ItemAttributes attributes;
    NameId property = 0;
    NameId subValue = 0;               // "Name", "Size", "Bold", "Italic", "Underline", "StrikeOut" of a font
    std::optional<PropertyValue> with; // the value that a click sets
    std::string control;               // this control of the window is shown there instead
};

struct CollectionDefinition {
    NameId id = 0;
    std::size_t begin = 0, end = 0; // The place of the statement in its source.
    GuiText caption;
    std::vector<PropertyDefinition> properties;
    std::map<NameId, SelectionList> lists;
    std::map<NameId, ItemDefinition> items;
    std::vector<NameId> rejected; // properties that revert to their old value after clients were notified

    const PropertyDefinition* FindProperty(NameId property) const;
    const ItemDefinition* FindItem(NameId item) const;
    const SelectionList& ListOf(const PropertyDefinition& property) const;
};

struct PropertyGroup {
    NameId id = 0;
    GuiText caption;
};

// "user context": an option of the whole program.
struct UserOption {
    NameId key = 0;
    std::string value;
};

// "include": the statements of that source follow, up to an entry without a name.
struct SourceInclude {
    std::string name;
};

// All statements of a source and the ones it includes, in their order.
using DefinitionStatement = std::variant<CollectionDefinition, TPropertyLayout, TLayoutCollection,
                                         TPropertyLayoutMod, PropertyGroup, UserOption, SourceInclude>;

// Returns the text of a source by the name in its "include", or nothing.
using SourceReader = std::function<std::optional<std::string>(std::string_view name)>;

// Reads a source with everything that it includes. The names go into `names`. A syntax error anywhere returns
// an error, and nothing else; what can be passed over (a missing include, a stray character) becomes a line
// in `messages`. Both contain the source, the line and what is wrong.
Result<std::vector<DefinitionStatement>> ParseDefinitions(std::string_view rootName,
                                                          const SourceReader& readSource, TIdentCache& names,
                                                          std::vector<std::string>& messages);

}
