/*
 * Holds the layout tree and applies edits to it. A path leads to a node by indexes, an address by
 * what the nodes are; Find turns an address into a path and AddressOf does the reverse, so an edit
 * can be applied to a tree whose indexes have changed. ApplyTo runs through the steps with one
 * current node, which selections set and the other steps act on. Attributes combine in two
 * directions: Over fills gaps from a base, while Apply lets an update win.
 */
#include "ui/definitions/Layout.h"

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"

namespace mailer {

std::string GuiText::Get() const {
    switch (kind) {
        case Kind::NotSet:
            return {};
        case Kind::Literal:
            return text;
        case Kind::Named:
            // "L2404" names the numbered text 2404.
            if (const auto number =
                    text.starts_with('L') ? ParseInteger<std::uint32_t>(text.substr(1)) : std::nullopt)
                return FindText(*number).value_or(text);
            // Names such as Lmenu, with no number after the L, come here too. A text that is not
            // found, here or above, is shown by its name.
            return FindNamedText(text).value_or(text);
        case Kind::Language:
            // A placeholder with the hash of the text; nothing is looked up.
            return "**GetLng(" + std::to_string(KeywordHash(text)) + ")**";
    }
    return {};
}

TGuiTag TGuiTag::Over(const TGuiTag& base) const {
    TGuiTag tag = *this;
    if (!caption.IsSet()) tag.caption = base.caption;
    if (!menuCaption.IsSet()) tag.menuCaption = base.menuCaption;
    if (!hint.IsSet()) tag.hint = base.hint;
    if (!image) tag.image = base.image;
    if (!popup) tag.popup = base.popup;
    if (!helpContext) tag.helpContext = base.helpContext;
    return tag;
}

ItemAttributes ItemAttributes::Over(const ItemAttributes& base) const {
    ItemAttributes all = *this;
    all.tag = tag.Over(base.tag);
    // An empty list means not set and inherits, unless noShortcut says that the item is to have
    // none.
    if (shortcuts.empty() && !noShortcut) all.shortcuts = base.shortcuts;
    all.hidden |= base.hidden;
    all.isDefault |= base.isDefault;
    all.combo |= base.combo;
    if (!value) all.value = base.value;
    if (!popupTrigger.item) all.popupTrigger = base.popupTrigger;
    return all;
}

// The update wins, but the three flags can only be switched on, so an update cannot show a hidden
// node again.
void ItemAttributes::Apply(const ItemAttributes& update) {
    tag = update.tag.Over(tag);
    if (update.noShortcut) {
        shortcuts.clear();
        // Stays set so that a later Over does not bring the shortcuts of the base back.
        noShortcut = true;
    } else if (!update.shortcuts.empty()) {
        shortcuts = update.shortcuts;
        noShortcut = false;
    }
    hidden |= update.hidden;
    isDefault |= update.isDefault;
    combo |= update.combo;
    if (update.value) value = update.value;
}

namespace {

bool Answers(const LayoutNode& node, const AddressStep& step) {
    if (step.kind == AddressStep::Kind::Mark) return node.IsMark();
    return !node.IsMark() && node.reference == step.reference &&
           (!step.value || node.attributes.value == step.value);
}

std::optional<std::size_t> FindAmong(const std::vector<LayoutNode>& nodes, const AddressStep& step) {
    if (nodes.empty()) return std::nullopt;
    if (step.kind == AddressStep::Kind::First) return 0;
    if (step.kind == AddressStep::Kind::Last) return nodes.size() - 1;
    std::int32_t passed = 0;
    // The count rises only for nodes that answer. With File, Kind, More, File, occurrence 1 of
    // File passes index 0 and returns 3.
    for (std::size_t i = 0; i < nodes.size(); ++i)
        if (Answers(nodes[i], step) && passed++ == step.occurrence) return i;
    return std::nullopt;
}

}

std::vector<LayoutNode>& TPropertyLayout::SiblingsOf(const NodePath& path) {
    std::vector<LayoutNode>* siblings = &nodes;
    for (std::size_t depth = 0; depth + 1 < path.size(); ++depth)
        siblings = &siblings->at(path[depth]).children;
    return *siblings;
}

// The path must not be empty; an index out of range throws.
LayoutNode& TPropertyLayout::At(const NodePath& path) { return SiblingsOf(path).at(path.back()); }

std::optional<NodePath> TPropertyLayout::Find(const NodeAddress& address) const {
    const std::vector<LayoutNode>* siblings = &nodes;
    NodePath path;
    for (const AddressStep& step : address) {
        const auto index = FindAmong(*siblings, step);
        if (!index) return std::nullopt;
        path.push_back(*index);
        siblings = &(*siblings)[*index].children;
    }
    if (path.empty()) return std::nullopt;
    return path;
}

NodeAddress TPropertyLayout::AddressOf(const NodePath& path) const {
    NodeAddress address;
    const std::vector<LayoutNode>* siblings = &nodes;
    for (const std::size_t index : path) {
        const LayoutNode& node = siblings->at(index);
        AddressStep step;
        step.kind = node.IsMark() ? AddressStep::Kind::Mark : AddressStep::Kind::Item;
        if (!node.IsMark()) {
            step.reference = node.reference;
            step.value = node.attributes.value;
        }
        // Counts the earlier siblings with the same test that Find uses, so the address leads back
        // to this node. The second of two equal items gets occurrence 1.
        step.occurrence = static_cast<std::int32_t>(
            std::count_if(siblings->begin(), siblings->begin() + static_cast<std::ptrdiff_t>(index),
                          [&](const LayoutNode& other) { return Answers(other, step); }));
        address.push_back(step);
        siblings = &node.children;
    }
    return address;
}

// Returns the indexes of the steps that found no node to act on. Before the first selection, the
// last top-level node is current.
std::vector<std::size_t> TPropertyLayoutMod::ApplyTo(TPropertyLayout& target) const {
    std::vector<std::size_t> skipped;
    std::optional<NodePath> current;
    if (!target.nodes.empty()) current = NodePath{target.nodes.size() - 1};

    const auto insertAfter = [&](const LayoutNode& node) {
        if (!current) {
            target.nodes.push_back(node);
            current = NodePath{target.nodes.size() - 1};
            return;
        }
        auto& siblings = target.SiblingsOf(*current);
        // The new node becomes current, so insertions in a row keep their order.
        siblings.insert(siblings.begin() + static_cast<std::ptrdiff_t>(++current->back()), node);
    };
    const auto insertInto = [&](const LayoutNode& node) {
        LayoutNode& parent = target.At(*current);
        if (parent.IsMark()) return false;
        // A plain item that gets children becomes a combo.
        if (parent.kind == LayoutNode::Kind::Item) parent.kind = LayoutNode::Kind::Combo;
        parent.children.insert(parent.children.begin(), node);
        current->push_back(0);
        return true;
    };
    const auto move = [&](std::int32_t distance) {
        auto& siblings = target.SiblingsOf(*current);
        const auto from = static_cast<std::int64_t>(current->back());
        // This is the index after the removal. Among four nodes, index 2 moved by -2 gives 0, and
        // moved by 5 it stops at 3. The sum is taken in 64 bits and cannot overflow.
        const auto to =
            std::clamp<std::int64_t>(from + distance, 0, static_cast<std::int64_t>(siblings.size()) - 1);
        LayoutNode node = std::move(siblings[current->back()]);
        siblings.erase(siblings.begin() + from);
        siblings.insert(siblings.begin() + to, std::move(node));
        current->back() = static_cast<std::size_t>(to);
    };

    for (std::size_t i = 0; i < steps.size(); ++i) {
        const LayoutStep& step = steps[i];
        bool applies = current.has_value();
        switch (step.kind) {
            case LayoutStep::Kind::Select:
                // A failed selection leaves no current node, so the steps after it are skipped
                // until the next successful selection or Insert, which then appends to the top
                // level.
                current = target.Find(step.address);
                applies = current.has_value();
                break;
            case LayoutStep::Kind::Insert:
                insertAfter(step.node);
                applies = true;
                break;
            case LayoutStep::Kind::InsertInto:
                applies = applies && insertInto(step.node);
                break;
            case LayoutStep::Kind::Delete:
                if (!applies) break;
                target.SiblingsOf(*current).erase(target.SiblingsOf(*current).begin() +
                                                  static_cast<std::ptrdiff_t>(current->back()));
                current.reset();
                break;
            case LayoutStep::Kind::Update:
                if (applies) target.At(*current).attributes.Apply(step.node.attributes);
                break;
            case LayoutStep::Kind::Move:
                if (applies) move(step.distance);
                break;
        }
        if (!applies) skipped.push_back(i);
    }
    return skipped;
}

TLayoutCollection::Entry* TLayoutCollection::Find(NameId type, NameId layout) {
    const auto found = std::find_if(entries.begin(), entries.end(), [&](const Entry& entry) {
        return entry.type == type && entry.layout == layout;
    });
    return found == entries.end() ? nullptr : &*found;
}

void TLayoutCollection::AddItem(NameId type, NameId layout, std::string placement) {
    // One popup menu may have several entries with different placements, so only exact repetitions
    // are dropped. Other layouts have their placement replaced where the entry stands.
    if (type != LayoutType::PopupMenu) {
        if (Entry* entry = Find(type, layout)) {
            entry->placement = std::move(placement);
            return;
        }
    }
    Entry entry{type, layout, std::move(placement)};
    if (std::find(entries.begin(), entries.end(), entry) == entries.end())
        entries.push_back(std::move(entry));
}

}
