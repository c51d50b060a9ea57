#pragma once

#include <vector>

#include "ui/shell/MessageId.h"

namespace mailer {

class Selection;

// Provided by the message list.
class AnsweredMessages {
public:
    // Returns the selected messages that a reply answers: of a collapsed conversation, only the one in its
    // row. May wait like Selection::AwaitMessages().
    virtual std::vector<MessageId> AwaitAnswered(const Selection& selection) = 0;

protected:
    ~AnsweredMessages() = default;
};

}
