/*
 * Goes through a text line by line and settles the words that fail the check, by a dialog or by an
 * earlier answer. RunManualCheck builds one checker per run; its Run feeds CheckLine, which asks
 * Decide about a word and edits the text at once. The checker holds the state of the run: the
 * counts, the remembered replacements, and the end state, which stops both loops once it is
 * Cancelled.
 */
#include "editctl/spelling/ui/ManualChecker.h"

#include <QHash>

#include "editctl/spelling/ui/SpellSuggester.h"
#include "editctl/view/Utf16.h"

namespace mailer::editctl {

namespace {

using Choice = TWMESpellSuggester::Choice;

class TWMEManualSpellChecker {
public:
    TWMEManualSpellChecker(QWidget* owner, Services& services, TWMESpellCentre& centre,
                           const LanguageIndexes& languages, SpellTarget& text)
        : centre_(centre),
          languages_(languages),
          text_(text),
          dialog_(owner, services, centre, languages, false) {}

    ManualCheck Run(TextPos start) {
        // The end state is tested first, so no further line is read after a cancel.
        for (int line = start.line; result_.end == ManualCheck::End::Finished && line < text_.GetLineCount();
             ++line)
            CheckLine(line, line == start.line ? start.column : 0);
        if (dialog_.HasChangedRules()) text_.RecheckSpelling();
        return result_;
    }

private:
    void CheckLine(int line, int fromColumn) {
        const std::u16string original = text_.GetLineToCheck(line);
        int shift = 0; // how far the replacements have moved the rest of the line
        for (const TWMESpellWord word : FindWordsToCheck(original)) {
            // The word around the start column is still checked: for a word from 4 to 7, column 6
            // keeps it and column 7 skips it.
            if (word.start + word.length <= fromColumn) continue;
            ++result_.wordsChecked;
            if (text_.IsIgnored(std::u16string_view(original).substr(word.start, word.length)) ||
                centre_.IsCorrect(languages_, original, word))
                continue;
            const TextSpan span =
                TextSpan::OnLine(line, word.start + shift, word.start + word.length + shift);
            const QString replacement = Decide(ToQString(original.substr(word.start, word.length)), span);
            if (result_.end == ManualCheck::End::Cancelled) return;
            if (replacement.isEmpty()) continue;
            text_.ReplaceWord(span, ViewOf(replacement));
            // Positions come from the untouched copy, so later words must move by the total growth
            // of the line. After "teh" becomes "then" the shift is 1, and a word found at 8 is
            // edited at 9. Shorter replacements can make it negative.
            shift = static_cast<int>(text_.GetLineToCheck(line).size() - original.size());
            ++result_.replacements;
        }
    }

    // Returns the replacement, or an empty text to keep the word.
    QString Decide(const QString& word, TextSpan span) {
        const QString key = word.toCaseFolded();
        // Change All answers are found regardless of case but inserted as typed, so an answer for
        // "teh" also settles "Teh" without a dialog.
        if (const auto known = changeAll_.constFind(key); known != changeAll_.cend()) return *known;
        text_.SelectWord(span);
        const Choice choice = dialog_.Ask(word);
        if (choice == Choice::Cancel) result_.end = ManualCheck::End::Cancelled;
        const bool changes = choice == Choice::Change || choice == Choice::ChangeAll;
        const QString replacement = changes ? dialog_.Replacement() : QString();
        if (choice == Choice::ChangeAll) changeAll_.insert(key, replacement);
        if (choice == Choice::IgnoreAll) text_.IgnoreWord(ViewOf(word));
        return replacement;
    }

    TWMESpellCentre& centre_;
    const LanguageIndexes& languages_;
    SpellTarget& text_;
    TWMESpellSuggester dialog_;
    QHash<QString, QString> changeAll_;
    ManualCheck result_;
};

}

ManualCheck RunManualCheck(QWidget* owner, Services& services, TWMESpellCentre& centre,
                           const LanguageIndexes& languages, SpellTarget& text, bool fromCaret) {
    if (languages.empty()) return {ManualCheck::End::NoLanguage};
    return TWMEManualSpellChecker(owner, services, centre, languages, text)
        .Run(fromCaret ? text.GetCaret() : TextPos());
}

}
