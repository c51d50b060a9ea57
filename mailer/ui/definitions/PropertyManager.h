#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "ui/definitions/Properties.h"

namespace mailer {

// The meaning of a layout node, with everything that it inherits.
struct BoundItem {
    NameId name = 0;        // of the item itself
    ItemReference property; // no item: a plain submenu or a control
    NameId subValue = 0;
    std::optional<PropertyValue> with; // the value that a click sets
    std::string control;
    ItemAttributes attributes;
};

// Everything in which the user's windows differ from the built-in definitions. This is what is stored.
struct UserChanges {
    std::map<NameId, TPropertyLayout> layouts;      // toolbars of the user's own
    std::map<NameId, TPropertyLayoutMod> edits;     // by layout
    std::map<NameId, TLayoutCollection> placements; // only the entries that differ
    std::string theme;
    bool toolbarCaptions = false;
    bool simpleShortcutAssign = false;
    bool simpleToolbarIcons = false;
};

// What else the user's file contains. The program keeps it but does not change it.
struct UserSource {
    std::vector<std::string> includes;
    std::vector<std::string> collections; // Whole statements.
    UserChanges included;                 // What the included sources bring.
};

// Holds all definitions of the program, and creates the windows' instances of them.
class TPropertyManager {
public:
    static constexpr NameId kBuiltInContext = "kvmain"_id;
    static constexpr NameId kUserContext = 0x4810DA78;

    TPropertyManager() = default;
    TPropertyManager(const TPropertyManager&) = delete;

    // Both change nothing if the source has a syntax error. Other problems are listed in Messages().
    Status CompileBuiltIn(std::string_view rootName, const SourceReader& readSource);
    // Replaces all definitions of the user by those in this text. It can add collections, but not replace
    // built-in ones. `readInclude` returns the sources that it includes.
    Status CompileUser(std::string_view text, const SourceReader& readInclude = {});
    const std::vector<std::string>& Messages() const { return messages_; }

    // Adds a definition at run time, or replaces the one with its id. Existing instances keep their
    // properties.
    void Define(DefinitionStatement statement) { Take(std::move(statement)); }
    // Removes a layout that was defined at run time. The place that the user gave it is kept.
    void RemoveLayout(NameId id) { layouts_.erase(id); }
    // Creates the one instance of a collection that serves every window, which the manager owns.
    TPropertyCollection& ShareInstance(NameId id);
    TPropertyCollection* FindSharedInstance(NameId id) const;

    const CollectionDefinition* FindCollection(NameId id) const;
    // Returns null if there is no such collection. Destroy the instance before the manager.
    std::unique_ptr<TPropertyCollection> CreateInstance(NameId id);
    std::vector<TPropertyCollection*> InstancesOf(NameId id) const;
    std::string GroupCaption(NameId group) const;

    // For queries that a window's collection doesn't answer itself.
    void AddDynamicProvider(NameId query, IDynamicItemProvider* provider) { providers_[query] = provider; }
    void RemoveDynamicProvider(NameId query) { providers_.erase(query); }
    IDynamicItemProvider* FindDynamicProvider(NameId query) const;
    // Does this in every window.
    void RefreshDynamic(NameId query) const;

    // Returns the layout with or without the user's edits, or nothing if there is no such layout.
    std::optional<TPropertyLayout> GetLayout(NameId id, bool withEdits = true) const;
    std::optional<TLayoutCollection> FindLayoutCollection(NameId id, bool withUserPlacements = true) const;
    // Records where the user has put a bar. The built-in place removes the record.
    void Place(NameId layoutCollection, const TLayoutCollection::Entry& entry);

    // Returns nothing if the node refers to an item or property that does not exist.
    std::optional<BoundItem> Bind(const LayoutNode& node) const;

    UserChanges& User() { return user_; }
    const UserChanges& User() const { return user_; }
    const UserSource& GetUserSource() const { return userSource_; }
    TIdentCache& Names() { return names_; }
    const TIdentCache& Names() const { return names_; }

private:
    friend class TPropertyCollection;
    void Forget(TPropertyCollection* instance) { std::erase(instances_, instance); }
    void Take(DefinitionStatement statement);
    void AddTo(UserChanges& changes, DefinitionStatement statement) const;
    void CollectContainers(const std::vector<LayoutNode>& nodes);
    void Expand(std::vector<LayoutNode>& nodes, int depth = 0) const;
    void ReportUnbound(const TPropertyLayout& layout, const std::vector<LayoutNode>& nodes);

    TIdentCache names_;
    std::vector<std::string> messages_;
    std::map<NameId, std::shared_ptr<const CollectionDefinition>> collections_;
    std::map<NameId, TPropertyLayout> layouts_;
    std::map<NameId, TLayoutCollection> layoutCollections_;
    std::map<NameId, PropertyGroup> groups_;
    // Submenus by name. An item with that name in another layout shows the same submenu.
    std::map<std::pair<NameId, NameId>, LayoutNode> containers_;
    UserChanges user_;
    UserSource userSource_;
    std::vector<NameId> userCollections_;
    std::vector<TPropertyCollection*> instances_;
    std::map<NameId, IDynamicItemProvider*> providers_;
    std::map<NameId, std::unique_ptr<TPropertyCollection>> shared_; // Last, because they use the rest.
};

}
