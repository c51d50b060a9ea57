#include "ui/definitions/PropertyManager.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "core/Ascii.h"
#include "core/Log.h"

namespace mailer {
namespace {

// Submenus that name each other would go on for ever.
constexpr int kMaxExpansion = 8;

std::pair<NameId, NameId> KeyOf(const ItemReference& reference) {
    return {reference.collection, reference.item};
}

bool IsOn(const std::string& option) {
    int number = 0;
    std::from_chars(option.data(), option.data() + option.size(), number);
    return number != 0;
}

}

Status TPropertyManager::CompileBuiltIn(std::string_view rootName, const SourceReader& readSource) {
    messages_.clear();
    auto statements = ParseDefinitions(rootName, readSource, names_, messages_);
    for (const std::string& message : messages_) LogError("GUIDEF Compiler", message);
    if (!statements) return statements.error();
    for (DefinitionStatement& statement : *statements) Take(std::move(statement));
    for (const auto& [id, layout] : layouts_) CollectContainers(layout.nodes);
    for (auto& [id, layout] : layouts_) {
        Expand(layout.nodes);
        ReportUnbound(layout, layout.nodes);
    }
    return {};
}

void TPropertyManager::Take(DefinitionStatement statement) {
    if (auto* collection = std::get_if<CollectionDefinition>(&statement)) {
        const NameId id = collection->id;
        collections_[id] = std::make_shared<const CollectionDefinition>(std::move(*collection));
    } else if (auto* layout = std::get_if<TPropertyLayout>(&statement)) {
        layout->context = kBuiltInContext;
        layouts_[layout->id] = std::move(*layout);
    } else if (auto* layoutCollection = std::get_if<TLayoutCollection>(&statement)) {
        layoutCollections_[layoutCollection->id] = std::move(*layoutCollection);
    } else if (auto* group = std::get_if<PropertyGroup>(&statement)) {
        groups_[group->id] = std::move(*group);
    }
}

Status TPropertyManager::CompileUser(std::string_view text, const SourceReader& readInclude) {
    constexpr std::string_view kRoot = "user";
    std::vector<std::string> messages;
    const auto readSource = [&](std::string_view name) -> std::optional<std::string> {
        if (name == kRoot) return std::string(text);
        return readInclude ? readInclude(name) : std::nullopt;
    };
    auto statements = ParseDefinitions(kRoot, readSource, names_, messages);
    if (!statements) return statements.error();

    UserChanges changes;
    UserSource source;
    std::map<NameId, CollectionDefinition> collections;
    std::vector<PropertyGroup> groups;
    int depth = 0; // Of includes.
    for (DefinitionStatement& statement : *statements) {
        if (const auto* include = std::get_if<SourceInclude>(&statement)) {
            if (depth == 0 && include->name != kRoot) source.includes.push_back(include->name);
            depth += include->name.empty() ? -1 : 1;
        } else if (auto* collection = std::get_if<CollectionDefinition>(&statement)) {
            const NameId id = collection->id;
            if (collections_.contains(id) && std::ranges::count(userCollections_, id) == 0)
                return Error(ErrorKind::Invalid,
                             "Property collection " + names_.NameOf(id) + " cannot be redefined");
            if (depth == 0)
                source.collections.emplace_back(
                    Trim(text.substr(collection->begin, collection->end - collection->begin)));
            collections[id] = std::move(*collection);
        } else if (auto* group = std::get_if<PropertyGroup>(&statement)) {
            groups.push_back(std::move(*group));
        } else {
            if (depth > 0) AddTo(source.included, statement);
            AddTo(changes, statement);
        }
    }
    for (const std::string& message : messages) LogError("GUIDEF Compiler", message);
    for (const NameId id : std::exchange(userCollections_, {})) {
        shared_.erase(id);
        collections_.erase(id);
    }
    for (auto& [id, collection] : collections) {
        userCollections_.push_back(id);
        Take(std::move(collection));
        ShareInstance(id); // No window provides it, but all may show it.
    }
    for (PropertyGroup& group : groups) groups_.try_emplace(group.id, std::move(group));
    user_ = std::move(changes);
    userSource_ = std::move(source);
    std::set<NameId> layouts;
    for (const auto& [id, layout] : user_.layouts) layouts.insert(id);
    for (const auto& [id, edits] : user_.edits) layouts.insert(id);
    for (const NameId id : layouts)
        if (const auto layout = GetLayout(id)) ReportUnbound(*layout, layout->nodes);
    return {};
}

void TPropertyManager::AddTo(UserChanges& changes, DefinitionStatement statement) const {
    if (auto* layout = std::get_if<TPropertyLayout>(&statement)) {
        layout->context = kUserContext;
        if (!layouts_.contains(layout->id)) changes.layouts[layout->id] = std::move(*layout);
    } else if (auto* placements = std::get_if<TLayoutCollection>(&statement)) {
        TLayoutCollection& all = changes.placements[placements->id];
        all.id = placements->id;
        for (auto& entry : placements->entries) all.AddItem(entry.type, entry.layout, entry.placement);
    } else if (auto* edits = std::get_if<TPropertyLayoutMod>(&statement)) {
        edits->context = kUserContext;
        changes.edits[edits->layout] = std::move(*edits);
    } else if (auto* option = std::get_if<UserOption>(&statement)) {
        if (option->key == "theme"_id) changes.theme = option->value;
        if (option->key == "ToolbarCaptionMode"_id) changes.toolbarCaptions = IsOn(option->value);
        if (option->key == "SimpleShortcutAssign"_id) changes.simpleShortcutAssign = IsOn(option->value);
        if (option->key == "SimpleToolbarIcons"_id) changes.simpleToolbarIcons = IsOn(option->value);
    }
}

const CollectionDefinition* TPropertyManager::FindCollection(NameId id) const {
    const auto found = collections_.find(id);
    return found == collections_.end() ? nullptr : found->second.get();
}

std::unique_ptr<TPropertyCollection> TPropertyManager::CreateInstance(NameId id) {
    const auto found = collections_.find(id);
    if (found == collections_.end()) return nullptr;
    std::unique_ptr<TPropertyCollection> instance(new TPropertyCollection(*this, found->second));
    instances_.push_back(instance.get());
    return instance;
}

TPropertyCollection& TPropertyManager::ShareInstance(NameId id) {
    std::unique_ptr<TPropertyCollection>& instance = shared_[id];
    if (!instance) instance = CreateInstance(id);
    return *instance;
}

TPropertyCollection* TPropertyManager::FindSharedInstance(NameId id) const {
    const auto found = shared_.find(id);
    return found == shared_.end() ? nullptr : found->second.get();
}

std::vector<TPropertyCollection*> TPropertyManager::InstancesOf(NameId id) const {
    std::vector<TPropertyCollection*> found;
    for (TPropertyCollection* instance : instances_)
        if (instance->Id() == id) found.push_back(instance);
    return found;
}

std::string TPropertyManager::GroupCaption(NameId group) const {
    const auto found = groups_.find(group);
    return found != groups_.end() && found->second.caption.IsSet() ? found->second.caption.Get()
                                                                   : names_.NameOf(group);
}

IDynamicItemProvider* TPropertyManager::FindDynamicProvider(NameId query) const {
    const auto found = providers_.find(query);
    return found == providers_.end() ? nullptr : found->second;
}

void TPropertyManager::RefreshDynamic(NameId query) const {
    for (TPropertyCollection* instance : std::vector(instances_)) instance->RefreshDynamic(query);
}

std::optional<TPropertyLayout> TPropertyManager::GetLayout(NameId id, bool withEdits) const {
    if (const auto own = user_.layouts.find(id); own != user_.layouts.end()) {
        TPropertyLayout layout = own->second;
        Expand(layout.nodes);
        return layout;
    }
    const auto found = layouts_.find(id);
    if (found == layouts_.end()) return std::nullopt;
    TPropertyLayout layout = found->second;
    const auto edits = user_.edits.find(id);
    if (!withEdits || edits == user_.edits.end()) return layout;
    edits->second.ApplyTo(layout);
    Expand(layout.nodes);
    return layout;
}

std::optional<TLayoutCollection> TPropertyManager::FindLayoutCollection(NameId id,
                                                                        bool withUserPlacements) const {
    const auto found = layoutCollections_.find(id);
    if (found == layoutCollections_.end()) return std::nullopt;
    TLayoutCollection collection = found->second;
    const auto changed = user_.placements.find(id);
    if (!withUserPlacements || changed == user_.placements.end()) return collection;
    for (const auto& entry : changed->second.entries)
        if (layouts_.contains(entry.layout) || user_.layouts.contains(entry.layout))
            collection.AddItem(entry.type, entry.layout, entry.placement);
    return collection;
}

void TPropertyManager::Place(NameId layoutCollection, const TLayoutCollection::Entry& entry) {
    TLayoutCollection& changed = user_.placements[layoutCollection];
    changed.id = layoutCollection;
    std::erase_if(changed.entries, [&](const TLayoutCollection::Entry& other) {
        return other.type == entry.type && other.layout == entry.layout;
    });
    const auto builtIn = FindLayoutCollection(layoutCollection, false);
    const auto* original = builtIn ? builtIn->Find(entry.type, entry.layout) : nullptr;
    if (!original || original->placement != entry.placement) changed.entries.push_back(entry);
    if (changed.entries.empty()) user_.placements.erase(layoutCollection);
}

void TPropertyManager::CollectContainers(const std::vector<LayoutNode>& nodes) {
    for (const LayoutNode& node : nodes) {
        if (node.children.empty()) continue;
        // One named like a command is a button with a menu, and the command elsewhere stays a plain one.
        const CollectionDefinition* collection = FindCollection(node.reference.collection);
        if (collection && !collection->FindItem(node.reference.item) &&
            !collection->FindProperty(node.reference.item))
            containers_.try_emplace(KeyOf(node.reference), node);
        CollectContainers(node.children);
    }
}

void TPropertyManager::Expand(std::vector<LayoutNode>& nodes, int depth) const {
    for (LayoutNode& node : nodes) {
        if (node.kind == LayoutNode::Kind::Item && depth < kMaxExpansion) {
            const auto found = containers_.find(KeyOf(node.reference));
            if (found != containers_.end()) {
                node.kind = found->second.kind;
                node.attributes = node.attributes.Over(found->second.attributes);
                node.children = found->second.children;
            }
        }
        Expand(node.children, depth + 1);
    }
}

std::optional<BoundItem> TPropertyManager::Bind(const LayoutNode& node) const {
    BoundItem bound;
    bound.name = node.reference.item;
    bound.attributes = node.attributes;
    const CollectionDefinition* collection = FindCollection(node.reference.collection);
    const ItemDefinition* item = collection ? collection->FindItem(node.reference.item) : nullptr;
    const PropertyDefinition* property =
        collection ? collection->FindProperty(item ? item->property : node.reference.item) : nullptr;
    if (item) {
        bound.subValue = item->subValue;
        bound.with = item->with;
        bound.control = item->control;
        bound.attributes = bound.attributes.Over(item->attributes);
    }
    if (property) {
        bound.property = {collection->id, property->id};
        // A node for a single entry of a selection looks like that entry.
        for (const SelectionList::Entry& entry : collection->ListOf(*property).entries)
            if (!entry.query && entry.value == node.attributes.value)
                bound.attributes.tag =
                    node.attributes.tag.Over(entry.attributes.tag).Over(bound.attributes.tag);
        bound.attributes.tag = bound.attributes.tag.Over(property->tag);
    }
    const bool isSubmenu = node.kind == LayoutNode::Kind::Container || node.kind == LayoutNode::Kind::Combo;
    if (!property && !isSubmenu && bound.control.empty()) return std::nullopt;
    return bound;
}

void TPropertyManager::ReportUnbound(const TPropertyLayout& layout, const std::vector<LayoutNode>& nodes) {
    for (const LayoutNode& node : nodes) {
        if (!node.IsMark() && node.kind != LayoutNode::Kind::System && !Bind(node)) {
            messages_.push_back("Cannot bind layout item [" + names_.NameOf(node.reference.collection) +
                                "].[" + names_.NameOf(node.reference.item) + "] in [" +
                                names_.NameOf(layout.id) + "]");
            LogError("GUIDEF", messages_.back());
        }
        ReportUnbound(layout, node.children);
    }
}

}
