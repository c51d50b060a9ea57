#pragma once

#include <memory>
#include <vector>

#include "ui/definitions/PropertyManager.h"

namespace mailer {

// Records the user's changes to one layout as edits, so that they also apply to later versions of it. Edits
// without effect are dropped; those that no longer apply are kept unchanged.
class LayoutEditor {
public:
    LayoutEditor(const TPropertyManager& manager, NameId layout);
    // Starts a new toolbar of the user's own.
    LayoutEditor(NameId id, GuiText caption);

    // Returns the layout with all edits applied.
    TPropertyLayout& Layout() { return layout_; }
    const TPropertyLayout& Layout() const { return layout_; }
    bool IsOwn() const { return layout_.context == TPropertyManager::kUserContext; }
    bool IsChanged() const { return changed_; }
    bool HasEdits() const { return !edits_.empty(); }

    // These return the node's new path. With an empty path the node is appended.
    NodePath InsertAfter(const NodePath& place, LayoutNode node);
    NodePath InsertInto(const NodePath& parent, LayoutNode node);
    NodePath Move(const NodePath& place, int distance);
    void Delete(const NodePath& place);
    // Sets a node's attributes. Those that are not set revert to the definition's.
    void SetAttributes(const NodePath& place, const ItemAttributes& attributes);
    void Rename(GuiText caption); // of a toolbar of the user's own
    void Reset();                 // to the built-in definition

    void StoreIn(TPropertyManager& manager) const;

private:
    // Steps that belong together: a selection and what is done there.
    struct Edit {
        std::vector<LayoutStep> steps;
        bool keep = false; // does not apply now, but may in another version
    };
    void Add(const NodePath& place, LayoutStep step);
    bool Reaches(LayoutStep& step, const NodePath& place);
    TPropertyLayout Replay(const std::vector<Edit>& edits) const;
    std::vector<Edit> WithoutIdleEdits() const;
    static std::vector<LayoutStep> StepsOf(const std::vector<Edit>& edits);

    TPropertyLayout original_, layout_;
    std::vector<Edit> edits_;
    bool changed_ = false;
};

}
