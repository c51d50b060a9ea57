#pragma once

#include <functional>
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
    // Runs a command that opens editors for the selected messages. Afterwards, a message window with this
    // selection closes if the user wants that, unless `answer` returns false because the user has cancelled.
    virtual void RunAnswer(const Selection& selection, const std::function<bool()>& answer) = 0;

protected:
    ~AnsweredMessages() = default;
};

}
