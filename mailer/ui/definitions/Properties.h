#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "ui/definitions/Source.h"

// The commands and settings of windows at run time. Each window has its own instance of a collection of
// properties, which its menus, toolbars and code share. A click on a menu entry sets a property, the instance
// notifies its clients, and one of these, the window, runs the command. Main thread only.
namespace mailer {

class TProperty;
class TPropertyCollection;
class TPropertyManager;

// Sub-values of a font; 0 is the value itself.
namespace FontPart {
inline constexpr NameId Name = "Name"_id;
inline constexpr NameId Size = "Size"_id;
inline constexpr NameId Bold = "Bold"_id;
inline constexpr NameId Italic = "Italic"_id;
inline constexpr NameId Underline = "Underline"_id;
inline constexpr NameId StrikeOut = "StrikeOut"_id;
}

struct FontValue {
    std::optional<std::string> name;
    std::optional<std::int32_t> size;
    std::optional<bool> bold, italic, underline, strikeOut;
    bool operator==(const FontValue&) const = default;
};

// 0xRRGGBB
struct ColorValue {
    std::uint32_t rgb = 0;
    bool operator==(const ColorValue&) const = default;
};

enum class StateChange { Enabled, Visible, List, Refresh };

class IPropertyClient {
public:
    virtual ~IPropertyClient() = default;
    // `subValue` is a part of a font, otherwise 0.
    virtual void PropertyChanged(TProperty& property, NameId subValue) = 0;
    virtual void PropertyStateChanged(TProperty&, StateChange) {}
    // The collection and its properties are being destroyed. The client need not remove itself.
    virtual void CollectionDestroyed(TPropertyCollection&) {}
    // Returns the commands that this client carries out.
    virtual std::vector<NameId> HandledCommands() const { return {}; }

    // These convert the values of a selection to and from text, if the user can type values that the list
    // does not offer, such as "75 %".
    virtual std::optional<std::string> TextOfValue(const TProperty&) { return std::nullopt; }
    virtual std::optional<PropertyValue> ValueOfText(const TProperty&, std::string_view) {
        return std::nullopt;
    }
};

// One entry of a menu that the program fills while it runs.
struct DynamicItem {
    PropertyValue value = 0;
    std::string caption; // shown literally, unless hasAccelerator is set
    std::string hint;
    std::string shortcut;
    NameId image = 0;
    std::optional<ColorValue> color; // shown as a small square when there is no image
    int level = 0;                   // an entry with a higher level than the previous one is in its submenu
    bool isSeparator = false;
    FontValue font = {}; // What is not set follows the menu's font.
    std::optional<ColorValue> textColor = {};
    bool hasAccelerator = false; // "&" in the caption marks the accelerator, as in the definitions.
};

class IDynamicItemProvider {
public:
    virtual ~IDynamicItemProvider() = default;
    virtual std::vector<DynamicItem> Items(NameId query) = 0;
};

class TProperty {
public:
    using Value = std::variant<std::monostate, bool, PropertyValue, std::string, std::vector<PropertyValue>,
                               FontValue, ColorValue>;

    TProperty(TPropertyCollection& collection, const PropertyDefinition& definition);

    NameId Id() const { return definition_.id; }
    ValueKind Kind() const { return definition_.kind; }
    ChangeMode Mode() const { return definition_.changeMode; }
    const TGuiTag& Tag() const { return definition_.tag; }
    const PropertyDefinition& Definition() const { return definition_; }
    TPropertyCollection& Collection() const { return collection_; }

    // Reading a value as a type that does not suit the property's kind returns false, 0 or an empty value,
    // and writing it has no effect. The integer of a selection is its first selected value, or -1 if there is
    // none.
    bool GetBool(NameId subValue = 0) const;
    PropertyValue GetInt(NameId subValue = 0) const;
    std::string GetText(NameId subValue = 0) const;
    // Returns the value as the user sees it. Clients can provide the texts; see TextOfValue.
    std::string GetDisplayText(NameId subValue = 0) const;
    std::optional<PropertyValue> ValueOfText(std::string_view text) const;
    std::optional<ColorValue> GetColor() const;
    const std::vector<PropertyValue>& Selection() const;
    bool IsSelected(PropertyValue value) const;
    PropertyValue LastSelectionChange() const { return lastSelectionChange_; }
    bool IsUnset(NameId subValue = 0) const;

    // A client that sets a value passes itself as `except`, so that it is not notified.
    void SetBool(bool value, NameId subValue = 0, const IPropertyClient* except = nullptr);
    void SetInt(PropertyValue value, NameId subValue = 0, const IPropertyClient* except = nullptr);
    void SetText(std::string_view value, NameId subValue = 0, const IPropertyClient* except = nullptr);
    void SetColor(std::optional<ColorValue> value, const IPropertyClient* except = nullptr);
    void SetSelected(PropertyValue value, bool selected, const IPropertyClient* except = nullptr);
    void SetSelection(std::vector<PropertyValue> values, const IPropertyClient* except = nullptr);
    // Runs the command. Clients are notified even if the value stays the same.
    void Fire(PropertyValue value = 0);

    bool IsEnabled() const { return isEnabled_; }
    bool IsVisible() const { return isVisible_; }
    void SetEnabled(bool enabled);
    void SetVisible(bool visible);

    // Returns the values that a selection offers now, including those of dynamic providers.
    std::vector<DynamicItem> Choices() const;
    // Returns whether the dynamic provider of this query supplies some of them.
    bool DrawsOn(NameId query) const;

    void Changed(NameId subValue = 0, const IPropertyClient* except = nullptr);
    void StateChanged(StateChange change);

private:
    void Store(Value value, const IPropertyClient* except);
    template <class Part, class Given>
    void StoreFontPart(std::optional<Part> FontValue::* part, Given value, NameId subValue,
                       const IPropertyClient* except);
    bool IsSelect() const { return Kind() == ValueKind::Select || Kind() == ValueKind::MultiSelect; }

    TPropertyCollection& collection_;
    const PropertyDefinition& definition_;
    Value value_, previous_;
    PropertyValue lastSelectionChange_ = 0;
    int updating_ = 0; // above 0 while Changed() notifies the clients
    bool isEnabled_ = true, isVisible_ = true;
};

// A window's own instance of a collection. Access by id is safe for properties that do not exist.
class TPropertyCollection {
public:
    ~TPropertyCollection();
    TPropertyCollection(const TPropertyCollection&) = delete;

    NameId Id() const { return definition_->id; }
    const CollectionDefinition& Definition() const { return *definition_; }
    TPropertyManager& Manager() const { return manager_; }

    TProperty* FindProperty(NameId id) const;
    const std::vector<std::unique_ptr<TProperty>>& Properties() const { return properties_; }

    // Clients and providers must stay alive until they are removed or the collection is destroyed.
    void AddClient(IPropertyClient* client);
    void RemoveClient(IPropertyClient* client);
    // Returns the commands that any client carries out.
    std::vector<NameId> HandledCommands() const;
    void AddDynamicProvider(NameId query, IDynamicItemProvider* provider);
    void RemoveDynamicProvider(NameId query);
    // Notifies the clients that show values of the query that these have changed.
    void RefreshDynamic(NameId query);

    bool GetBool(NameId id) const;
    PropertyValue GetInt(NameId id) const;
    void SetBool(NameId id, bool value, const IPropertyClient* except = nullptr);
    void SetInt(NameId id, PropertyValue value, const IPropertyClient* except = nullptr);
    void SetText(NameId id, std::string_view value, const IPropertyClient* except = nullptr);
    void SetEnabled(std::initializer_list<NameId> ids, bool enabled);
    void SetVisible(std::initializer_list<NameId> ids, bool visible);

private:
    friend class TPropertyManager;
    friend class TProperty;
    TPropertyCollection(TPropertyManager& manager, std::shared_ptr<const CollectionDefinition> definition);
    // Skips clients that an earlier client has removed.
    template <class Call>
    void ForEachClient(const IPropertyClient* except, Call call);
    std::vector<DynamicItem> ItemsOf(NameId query) const;

    TPropertyManager& manager_;
    std::shared_ptr<const CollectionDefinition> definition_;
    std::vector<std::unique_ptr<TProperty>> properties_;
    std::map<NameId, TProperty*> byId_;
    std::vector<IPropertyClient*> clients_;
    std::map<NameId, IDynamicItemProvider*> providers_;
};

}
