#pragma once

namespace mailer {

class TMailFolder;

// Implemented by a message list's view, so that the folder tree can accept its selected messages. The tree
// casts the source of a drag to this interface. Main thread only.
class DraggedMessages {
public:
    // Returns whether at least one dragged message is in another folder than this one.
    virtual bool HasMessageOutside(const TMailFolder& folder) const = 0;
    // Moves or copies the dragged messages.
    virtual void DropOn(TMailFolder& folder, bool copy) = 0;

protected:
    ~DraggedMessages() = default;
};

}
