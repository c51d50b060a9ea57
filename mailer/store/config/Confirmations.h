#pragma once

#include <initializer_list>
#include <vector>

#include "core/Texts.h"
#include "core/UserPrompts.h"
#include "store/config/ConfigDB.h"

namespace mailer {

// Questions that the user can switch off. The numbers are stored.
enum class Confirmation : std::uint32_t {
    DeleteGroups = 1,
    EmptySubject = 2,
    DeleteParked = 5,
    MarkAccountRead = 6,
    MarkFolderRead = 8,
    DeleteFromPreview = 9,
    PostponedSending = 10,
    PrintSeveral = 11,
};

// Asks for confirmations, or returns the positive answer at once for one that is switched off. The question's
// check box switches it off, but only together with the positive answer: after No, the user is asked again.
class Confirmations {
public:
    Confirmations(TConfigDB& config, UserPrompts& prompts) : config_(config), prompts_(prompts) {}

    // `values` go into the question's text. `checked` is the check box of those questions that have one of
    // another meaning (MarkFolderRead: "Process subfolders as well").
    Answer Ask(Confirmation question, Buttons buttons, std::initializer_list<TextValue> values = {},
               bool* checked = nullptr);
    // Whether the answer is OK or Yes.
    bool Confirm(Confirmation question, Buttons buttons, std::initializer_list<TextValue> values = {},
                 bool* checked = nullptr);

    bool IsAsked(Confirmation question) const;
    Status SetAsked(Confirmation question, bool asked);

    // For the list in the preferences, in the order of their numbers.
    struct Entry {
        Confirmation question;
        TextId caption;
    };
    static std::vector<Entry> All();

private:
    TConfigDB& config_;
    UserPrompts& prompts_;
};

}
