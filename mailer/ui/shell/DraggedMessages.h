#pragma once

#include <vector>

#include "ui/shell/MessageId.h"

namespace mailer {

class TMailFolder;

// Implemented by a message list's view, so that the folder tree and the editor can accept its selected
// messages. They cast the source of a drag to this interface. Main thread only.
class DraggedMessages {
public:
    virtual std::vector<MessageId> Messages() const = 0;
    // Returns whether at least one dragged message is in another folder than this one.
    virtual bool HasMessageOutside(const TMailFolder& folder) const = 0;
    // Moves or copies the dragged messages.
    virtual void DropOn(TMailFolder& folder, bool copy) = 0;

protected:
    ~DraggedMessages() = default;
};

}
