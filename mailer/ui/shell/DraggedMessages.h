#pragma once

#include <functional>
#include <vector>

#include "ui/shell/MessageId.h"

namespace mailer {

class TMailFolder;

// Implemented by a message list's view, so that the folder tree and the editor can accept its selected
// messages. They cast the source of a drag to this interface. Main thread only.
class DraggedMessages {
public:
    // Returns the messages that are listed yet, which is enough to decide about a drop.
    virtual std::vector<MessageId> Messages() const = 0;
    // Calls `use` with all dragged messages: at once, or after the drag if their folder is still being read.
    virtual void Take(std::function<void(const std::vector<MessageId>&)> use) = 0;
    // Returns whether at least one dragged message is in another folder than this one.
    virtual bool HasMessageOutside(const TMailFolder& folder) const = 0;
    // Moves or copies the dragged messages.
    virtual void DropOn(TMailFolder& folder, bool copy) = 0;

protected:
    ~DraggedMessages() = default;
};

}
