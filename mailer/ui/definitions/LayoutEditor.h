#pragma once

#include <memory>
#include <vector>

#include "ui/definitions/PropertyManager.h"

namespace mailer {

// Changes one layout for the user and keeps the changes as edits, so that they hold for later versions of the
// layout too. Only what makes a difference in the end is kept, and edits that no longer apply stay as they
// are.
class LayoutEditor {
public:
    LayoutEditor(const TPropertyManager& manager, NameId layout);
    // A new toolbar of the user's own.
    LayoutEditor(NameId id, GuiText caption);

    // As it is now.
    TPropertyLayout& Layout() { return layout_; }
    const TPropertyLayout& Layout() const { return layout_; }
    bool IsOwn() const { return layout_.context == TPropertyManager::kUserContext; }
    bool IsChanged() const { return changed_; }
    bool HasEdits() const { return !edits_.empty(); }

    // All of them give the place where the node is afterwards. With an empty place a node goes to the end.
    NodePath InsertAfter(const NodePath& place, LayoutNode node);
    NodePath InsertInto(const NodePath& parent, LayoutNode node);
    NodePath Move(const NodePath& place, int distance);
    void Delete(const NodePath& place);
    // Gives the node these attributes. What they leave out goes back to the definition's own.
    void SetAttributes(const NodePath& place, const ItemAttributes& attributes);
    void Rename(GuiText caption); // of a toolbar of the user's own
    void Reset();                 // to the built-in definition

    void StoreIn(TPropertyManager& manager) const;

private:
    // Steps that belong together: a selection and what is done there.
    struct Edit {
        std::vector<LayoutStep> steps;
        bool keep = false; // found nothing to apply to; another version may have it again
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
