#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "editctl/buffer/TextProcessor.h"

namespace mailer::editctl {

class OnlineSpelling;

// Checks the lines of one editor in the background. It reads them from OnlineSpelling::Text() and delivers
// its results to OnlineSpelling::SetLineSpellWords(). All calls in both directions are on the main thread.
class SpellRequester {
public:
    virtual ~SpellRequester() = default;
    // Forgets what is pending and checks the whole text. `languages` is a list of language codes.
    virtual void CheckAll(const std::string& languages) = 0;
    // Pending results for the removed lines must be dropped, and those for later lines moved.
    virtual void LinesReplaced(int first, int removed, int inserted) = 0;
    virtual void QueueLines(int first, int count) = 0;
};

// Installed at start-up by the spelling feature. Without a factory no word is marked.
using SpellRequesterFactory = std::function<std::unique_ptr<SpellRequester>(OnlineSpelling&)>;
void SetSpellRequesterFactory(SpellRequesterFactory factory);

// The words that the user wants to be left alone in one text, in any letter case.
class IgnoredWords {
public:
    void Add(std::u16string_view word);
    bool Contains(std::u16string_view word) const;
    // Removes the marks of these words from those of a line.
    void Unmark(TWMESpellWords& marks, std::u16string_view line) const;

private:
    std::set<std::u16string> words_; // case-folded
};

// Decides when lines are checked while the user types: a word is not checked before it is complete.
class OnlineSpelling final : private TEditTextNotificator {
public:
    OnlineSpelling(TStdTextProcessor& text, std::function<void(int line)> marksChanged)
        : TEditTextNotificator(text), marked_(text), marksChanged_(std::move(marksChanged)) {}

    // Switching off removes all marks.
    void SetSpellCheck(bool on);
    void SetSpellLanguages(std::string languages);
    void RecheckSpelling();
    // Checks the line whose last word was still being typed.
    void FlushDeferredSpellCheck();

    const TStdTextProcessor& Text() const { return text_; }
    void SetLineSpellWords(int line, TWMESpellWords words);
    // Returns the mark that contains or ends at a position.
    std::optional<TWMESpellWord> MarkAt(TextPos position) const;
    // The word is not marked again, wherever it is in the text.
    void IgnoreWord(std::u16string_view word);
    const IgnoredWords& Ignored() const { return ignored_; }

private:
    void TextReplaced(const TextChange& change) override;
    void TextReset() override;

    TStdTextProcessor& marked_;
    std::function<void(int line)> marksChanged_;
    std::string languages_;
    IgnoredWords ignored_;
    std::optional<int> deferredLine_;
    std::unique_ptr<SpellRequester> requester_;
};

}
