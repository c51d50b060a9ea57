#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "editctl/buffer/TextPosition.h"

namespace mailer::editctl {

// An editor as the spelling commands see it. A line is a paragraph of a rich text. Main thread only.
class SpellTarget {
public:
    virtual ~SpellTarget() = default;

    // The marks under misspelled words. `languages` is a list of language codes.
    virtual void SetSpellLanguages(const std::string& languages) = 0;
    virtual void SetAutoSpell(bool on) = 0;
    virtual void RecheckSpelling() = 0;
    // Returns the marked word that contains or ends at the caret.
    virtual std::optional<TextSpan> GetMarkAtCaret() const = 0;
    // Leaves the word alone from now on, in any letter case, while marking and in manual checks.
    virtual void IgnoreWord(std::u16string_view word) = 0;
    virtual bool IsIgnored(std::u16string_view word) const = 0;

    virtual int GetLineCount() const = 0;
    // Returns the line, with spaces in place of what is not to be checked.
    virtual std::u16string GetLineToCheck(int line) const = 0;
    virtual TextPos GetCaret() const = 0;
    virtual void SelectWord(TextSpan word) = 0;
    // The change can be undone.
    virtual void ReplaceWord(TextSpan word, std::u16string_view text) = 0;
};

}
