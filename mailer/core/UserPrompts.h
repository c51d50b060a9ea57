#pragma once

#include <string>

namespace mailer {

enum class Buttons {
    Ok,
    OkCancel,
    YesNo,
    YesNoCancel,
    AbortRetryIgnore,
    RetryCancel,
    OkOwn,                 // OK and a button captioned Prompt::ownButton, which answers Yes
    OverwriteAppendCancel, // answers Ok, Yes, Cancel
    AbortSkipCancel,       // answers Abort, No, Cancel
    YesSkipCancel,         // answers Yes, No, Cancel
};
enum class PromptIcon { Information, Question, Warning, Error };
enum class Answer { Cancel, Ok, Yes, No, Abort, Retry, Ignore };

struct Prompt {
    std::string caption; // empty for the title of the owning window
    std::string text;
    Buttons buttons = Buttons::Ok;
    PromptIcon icon = PromptIcon::Information;
    Answer preset = Answer::Ok; // the button that Enter presses
    std::string checkText;      // the caption of a check box below the text; empty for none
    std::string ownButton;
    // What the user needs to know for the answer, such as a list. It is above the text, and scrolls if it is
    // long. The text, which holds the question, is always visible; names from outside in it need OnOneLine.
    std::string details;
};

// The interface through which the engine asks the user. The UI's implementation shows the question on the
// main thread; this base class always returns Cancel.
class UserPrompts {
public:
    virtual ~UserPrompts() = default;
    // `checked` is the state of the check box before and after.
    virtual Answer Ask(const Prompt&, bool& checked) {
        (void)checked;
        return Answer::Cancel;
    }
    Answer Ask(const Prompt& prompt) {
        bool ignored = false;
        return Ask(prompt, ignored);
    }
};

}
