/*
 * Keeps a layout in two forms, the definition it started from and the result of the user's
 * changes, together with the list of edits that leads from one to the other. An insertion, move or
 * deletion becomes a selection plus a step, and the result is rebuilt by replaying the whole list
 * over the definition. A path therefore counts in the current result and may point elsewhere after
 * the next edit. Storing tidies the list first, while a toolbar of the user's own is written out
 * whole.
 */
#include "ui/definitions/LayoutEditor.h"

#include <algorithm>
#include <utility>

namespace mailer {

LayoutEditor::LayoutEditor(const TPropertyManager& manager, NameId layout) {
    if (auto found = manager.GetLayout(layout, false)) original_ = std::move(*found);
    layout_ = original_;
    const auto stored = manager.User().edits.find(layout);
    if (stored == manager.User().edits.end()) return;
    // The stored steps are one flat list. A Select opens a new edit, and the steps up to the next
    // Select belong to it.
    for (const LayoutStep& step : stored->second.steps) {
        if (edits_.empty() || step.kind == LayoutStep::Kind::Select) edits_.emplace_back();
        edits_.back().steps.push_back(step);
    }
    const std::vector<std::size_t> skipped = stored->second.ApplyTo(layout_);
    // The skipped indexes count in the flat list, so each edit gets its range there. With Select,
    // Delete, Select, Move the ranges are 0 to 1 and 2 to 3, and a skipped step 3 marks the second
    // edit. One skipped step is enough to keep the whole edit.
    std::size_t first = 0;
    for (Edit& edit : edits_) {
        const std::size_t end = first + edit.steps.size();
        edit.keep = std::any_of(skipped.begin(), skipped.end(),
                                [&](std::size_t step) { return step >= first && step < end; });
        first = end;
    }
}

// The user context is what makes IsOwn() true. The new toolbar counts as changed from the start,
// and as its own original, so that a replay begins with the empty toolbar.
LayoutEditor::LayoutEditor(NameId id, GuiText caption) : changed_(true) {
    layout_.id = id;
    layout_.type = LayoutType::ToolBar;
    layout_.caption = std::move(caption);
    layout_.context = TPropertyManager::kUserContext;
    original_ = layout_;
}

void LayoutEditor::Add(const NodePath& place, LayoutStep step) {
    LayoutStep select;
    if (place.empty()) {
        select.address = {{.kind = AddressStep::Kind::Last}};
    } else {
        // The address has to be taken before the edit is added, because the path counts in the
        // layout as it is now.
        select.address = layout_.AddressOf(place);
    }
    edits_.push_back({{std::move(select), std::move(step)}});
    layout_ = Replay(edits_);
    changed_ = true;
}

std::vector<LayoutStep> LayoutEditor::StepsOf(const std::vector<Edit>& edits) {
    std::vector<LayoutStep> steps;
    for (const Edit& edit : edits) steps.insert(steps.end(), edit.steps.begin(), edit.steps.end());
    return steps;
}

TPropertyLayout LayoutEditor::Replay(const std::vector<Edit>& edits) const {
    TPropertyLayout layout = original_;
    TPropertyLayoutMod modification;
    modification.steps = StepsOf(edits);
    modification.ApplyTo(layout);
    // Rename() changes only the caption of layout_, which no step records, so it is carried over
    // here.
    layout.caption = layout_.caption;
    return layout;
}

// The new path is worked out before Add() replaces the layout: {2, 0} gives {2, 1}, and an empty
// path with four top nodes gives {4}.
NodePath LayoutEditor::InsertAfter(const NodePath& place, LayoutNode node) {
    NodePath target = place;
    if (target.empty())
        target = {layout_.nodes.size()};
    else
        ++target.back();
    LayoutStep step;
    step.kind = LayoutStep::Kind::Insert;
    step.node = std::move(node);
    Add(place, std::move(step));
    return target;
}

NodePath LayoutEditor::InsertInto(const NodePath& parent, LayoutNode node) {
    // A mark takes no children, so the node goes after it instead.
    if (parent.empty() || layout_.At(parent).IsMark()) return InsertAfter(parent, std::move(node));
    LayoutStep step;
    step.kind = LayoutStep::Kind::InsertInto;
    step.node = std::move(node);
    Add(parent, std::move(step));
    NodePath target = parent;
    target.push_back(0);
    return target;
}

// The path must not be empty. The distance is cut to the siblings there are: from place 3 of 5, a
// distance of 4 ends at place 4 and is recorded as 1. A move that ends where it began records
// nothing.
NodePath LayoutEditor::Move(const NodePath& place, int distance) {
    const auto last = static_cast<std::int64_t>(layout_.SiblingsOf(place).size()) - 1;
    NodePath target = place;
    const auto from = static_cast<std::int64_t>(place.back());
    target.back() = static_cast<std::size_t>(std::clamp<std::int64_t>(from + distance, 0, last));
    if (target == place) return place;
    LayoutStep step;
    step.kind = LayoutStep::Kind::Move;
    step.distance = static_cast<std::int32_t>(target.back()) - static_cast<std::int32_t>(from);
    Add(place, std::move(step));
    return target;
}

void LayoutEditor::Delete(const NodePath& place) {
    LayoutStep step;
    step.kind = LayoutStep::Kind::Delete;
    Add(place, std::move(step));
}

// Returns whether the step's attributes end up at the node. A layout may hold the same command several times,
// and nodes move, so this is found out by replaying the edits with a marker in the step.
bool LayoutEditor::Reaches(LayoutStep& step, const NodePath& place) {
    constexpr std::int32_t kMarker = INT32_MIN;
    std::int32_t& probe = step.node.attributes.tag.helpContext;
    // The marker sits in the step itself only during the replay, and the old value must be put
    // back before anything else uses the edits.
    const std::int32_t original = std::exchange(probe, kMarker);
    const bool reaches = Replay(edits_).At(place).attributes.tag.helpContext == kMarker;
    probe = original;
    return reaches;
}

// The steps are searched from the last to the first, since a later update would hide the marker of
// an earlier one until it is cleared. A step that inserted the node takes the new attributes
// directly; only if the replay still differs is an update added. For an own toolbar the edit list
// is empty by then, so the replay returns the layout just set.
void LayoutEditor::SetAttributes(const NodePath& place, const ItemAttributes& attributes) {
    if (IsOwn()) { // It is stored whole, so it needs no edits.
        layout_.At(place).attributes = attributes;
        original_ = layout_;
        edits_.clear();
    }
    // An update can only add attributes, so earlier ones for this node are taken back first.
    for (auto edit = edits_.rbegin(); edit != edits_.rend(); ++edit)
        for (auto step = edit->steps.rbegin(); step != edit->steps.rend(); ++step)
            if (Reaches(*step, place))
                step->node.attributes =
                    step->kind == LayoutStep::Kind::Update ? ItemAttributes() : attributes;
    layout_ = Replay(edits_);
    changed_ = true;
    if (layout_.At(place).attributes == attributes) return;
    LayoutStep step;
    step.kind = LayoutStep::Kind::Update;
    step.node.attributes = attributes;
    Add(place, std::move(step));
}

void LayoutEditor::Rename(GuiText caption) {
    layout_.caption = std::move(caption);
    changed_ = true;
}

void LayoutEditor::Reset() {
    edits_.clear();
    layout_ = original_;
    changed_ = true;
}

// Drops an edit, or a pair of edits, if the result is the same without it.
std::vector<LayoutEditor::Edit> LayoutEditor::WithoutIdleEdits() const {
    std::vector<Edit> edits;
    for (const Edit& edit : edits_) {
        // Two moves in a row become one if the result stays the same, which also shows whether
        // they concern the same node. Distances 2 and -2 add up to 0, and that edit can then be
        // dropped below.
        const bool joins = !edits.empty() && edit.steps.back().kind == LayoutStep::Kind::Move &&
                           edits.back().steps.back().kind == LayoutStep::Kind::Move && edit.steps.size() == 2;
        if (joins) {
            auto joined = edits;
            joined.back().steps.back().distance += edit.steps.back().distance;
            auto apart = edits;
            apart.push_back(edit);
            if (Replay(joined).nodes == Replay(apart).nodes) {
                edits = std::move(joined);
                continue;
            }
        }
        edits.push_back(edit);
    }
    const auto tryWithout = [&](std::size_t a, std::size_t b) {
        // A kept edit may change nothing now, so the comparison below would wrongly find it idle.
        if (edits[a].keep || edits[b].keep) return false;
        auto fewer = edits;
        // The later one goes first, so that the index of the earlier one still holds.
        fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(b));
        if (a != b) fewer.erase(fewer.begin() + static_cast<std::ptrdiff_t>(a));
        if (Replay(fewer).nodes != layout_.nodes) return false;
        edits = std::move(fewer);
        return true;
    };
    // Each edit is tried alone first (a equals b), then with each earlier one, as an insertion and
    // its later deletion cancel out only together. A dropped pair shortens the list by two, so b
    // can lie past its end for one round.
    for (std::size_t b = edits.size(); b-- > 0;)
        for (std::size_t a = b + 1; a-- > 0 && b < edits.size();)
            if (tryWithout(a, b)) break;
    return edits;
}

void LayoutEditor::StoreIn(TPropertyManager& manager) const {
    if (IsOwn()) {
        manager.User().layouts[layout_.id] = layout_;
        return;
    }
    TPropertyLayoutMod modification;
    modification.layout = layout_.id;
    modification.context = TPropertyManager::kUserContext;
    modification.steps = StepsOf(WithoutIdleEdits());
    // Without steps the entry is removed, so after a reset nothing remains stored for this layout.
    if (modification.steps.empty())
        manager.User().edits.erase(layout_.id);
    else
        manager.User().edits[layout_.id] = std::move(modification);
}

}
