#pragma once

#include <string>

class QString;
class QWidget;

namespace mailer {

// Provided by the message list. Main thread only.
class TagWindows {
public:
    // Lets the user change a set of tags, given in the stored form of TTagList. An empty caption stands for
    // "Tag Message". Returns true after OK.
    virtual bool EditTags(std::string& tags, const QString& caption, QWidget* owner) = 0;

protected:
    ~TagWindows() = default;
};

}
