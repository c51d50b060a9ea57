#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "ui/definitions/Identifiers.h"

// The definitions of menus, toolbars and shortcuts: plain values, which the windows read and the
// user's changes edit.
namespace mailer {

struct GuiText {
    enum class Kind { NotSet, Literal, Named, Language };
    Kind kind = Kind::NotSet;
    std::string text; // the text itself, or its name in the language tables

    bool IsSet() const { return kind != Kind::NotSet; }
    // Returns the text in the current language.
    std::string Get() const;
    bool operator==(const GuiText&) const = default;
};

// How something is shown. Captions carry "&" before their accelerator.
struct TGuiTag {
    static constexpr NameId kNoImage = 1; // explicitly none, while 0 is unset

    GuiText caption, menuCaption, hint;
    NameId image = 0;
    NameId popup = 0;
    std::int32_t helpContext = 0;

    std::string Caption() const { return caption.Get(); }
    std::string MenuCaption() const { return menuCaption.IsSet() ? menuCaption.Get() : caption.Get(); }
    std::string Hint() const { return hint.Get(); }
    // Returns a copy in which everything that is not set here comes from `base`.
    TGuiTag Over(const TGuiTag& base) const;
    bool operator==(const TGuiTag&) const = default;
};

// An item of a collection; without a collection, of the one that the layout uses.
struct ItemReference {
    NameId collection = 0;
    NameId item = 0;
    bool operator==(const ItemReference&) const = default;
};

struct ItemAttributes {
    TGuiTag tag;
    std::vector<std::string> shortcuts; // "Ctrl+Shift+R"
    bool noShortcut = false;            // takes away those of the item itself
    bool hidden = false;                // there only for its shortcuts
    bool isDefault = false;
    bool combo = false;
    std::optional<std::int64_t> value; // stands for this one value of a selection
    ItemReference popupTrigger;        // fired whenever the submenu opens

    ItemAttributes Over(const ItemAttributes& base) const;
    // Replaces the attributes that are set in the update.
    void Apply(const ItemAttributes& update);
    bool operator==(const ItemAttributes&) const = default;
};

struct LayoutNode {
    enum class Kind { Separator, Tab, Break, NoBreak, Item, Container, Combo, System };
    Kind kind = Kind::Item;
    ItemReference reference;
    ItemAttributes attributes;
    std::vector<LayoutNode> children;

    bool IsMark() const { return kind <= Kind::NoBreak; }
    bool operator==(const LayoutNode&) const = default;
};

namespace LayoutType {
inline constexpr NameId MenuBar = "menubar"_id;
inline constexpr NameId ToolBar = "toolbar"_id;
inline constexpr NameId PopupMenu = "popupmenu"_id;
inline constexpr NameId Shortcuts = "shortcuts"_id;
inline constexpr NameId GlobalShortcuts = "global_shortcuts"_id;
}

// The places of a node and of the nodes that contain it, outermost first.
using NodePath = std::vector<std::size_t>;

// Where a node is, in a form that finds the place again after the layout has changed around it.
struct AddressStep {
    enum class Kind { Item, Mark, First, Last };
    Kind kind = Kind::Item;
    ItemReference reference;
    std::optional<std::int64_t> value;
    std::int32_t occurrence = 0; // counted from 0 among the siblings that answer
    bool operator==(const AddressStep&) const = default;
};
using NodeAddress = std::vector<AddressStep>; // outermost first

struct TPropertyLayout {
    NameId id = 0;
    NameId type = 0;
    GuiText caption;
    NameId context = 0; // which source defined it
    std::vector<LayoutNode> nodes;

    // The node must be there.
    LayoutNode& At(const NodePath& path);
    std::vector<LayoutNode>& SiblingsOf(const NodePath& path);

    std::optional<NodePath> Find(const NodeAddress& address) const;
    NodeAddress AddressOf(const NodePath& path) const;
};

struct LayoutStep {
    enum class Kind { Select, Insert, InsertInto, Delete, Update, Move };
    Kind kind = Kind::Select;
    NodeAddress address;       // Select
    LayoutNode node;           // Insert, InsertInto; of Update only the attributes
    std::int32_t distance = 0; // Move, negative towards the front
    bool operator==(const LayoutStep&) const = default;
};

// Edits of a layout. They are kept as edits, so that a new version of the layout gets them too.
struct TPropertyLayoutMod {
    NameId layout = 0;
    NameId context = 0;
    std::vector<LayoutStep> steps;

    // Skips the steps that no longer apply, and returns their indexes.
    std::vector<std::size_t> ApplyTo(TPropertyLayout& layout) const;
    bool operator==(const TPropertyLayoutMod&) const = default;
};

// Which layouts a window shows, and where.
struct TLayoutCollection {
    struct Entry {
        NameId type = 0;
        NameId layout = 0;
        std::string placement; // see Placement.h
        bool operator==(const Entry&) const = default;
    };
    NameId id = 0;
    GuiText caption;
    std::vector<Entry> entries;

    // A layout that is there already only takes the new placement; a popup menu may serve several controls.
    void AddItem(NameId type, NameId layout, std::string placement);
    Entry* Find(NameId type, NameId layout);
    const Entry* Find(NameId type, NameId layout) const {
        return const_cast<TLayoutCollection*>(this)->Find(type, layout);
    }
};

}
