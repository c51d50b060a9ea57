/*
 * Keeps the marks of misspelt words in step with the text while a requester does the checking.
 * TextReplaced tells the requester how lines moved and which to check again, but holds back the
 * line in which a word is being typed. Marks are stored through SetLineSpellWords, which first
 * removes those of ignored words. There is a requester only while checking is on and a factory has
 * been set.
 */
#include "editctl/buffer/OnlineSpelling.h"

#include "editctl/buffer/Characters.h"
#include "message/text/WordBreaks.h"

namespace mailer::editctl {

namespace {

SpellRequesterFactory& Factory() {
    static SpellRequesterFactory factory;
    return factory;
}

}

void SetSpellRequesterFactory(SpellRequesterFactory factory) { Factory() = std::move(factory); }

void IgnoredWords::Add(std::u16string_view word) { words_.insert(ChangeCase(word, CaseChange::Fold)); }

bool IgnoredWords::Contains(std::u16string_view word) const {
    return !words_.empty() && words_.contains(ChangeCase(word, CaseChange::Fold));
}

void IgnoredWords::Unmark(TWMESpellWords& marks, std::u16string_view line) const {
    std::erase_if(marks, [&](TWMESpellWord mark) {
        // The test of the start keeps substr from throwing for a mark beyond the end of the line.
        return mark.start < Length(line) && Contains(line.substr(mark.start, mark.length));
    });
}

void OnlineSpelling::SetSpellCheck(bool on) {
    if (on == (requester_ != nullptr)) return;
    requester_ = on && Factory() ? Factory()(*this) : nullptr;
    if (!on)
        for (int line = 0; line < text_.GetLineCount(); ++line) SetLineSpellWords(line, {});
    // Also needed when switching off: it drops the deferred line, which FlushDeferredSpellCheck
    // would otherwise pass to a requester that is gone.
    RecheckSpelling();
}

void OnlineSpelling::SetSpellLanguages(std::string languages) {
    if (std::exchange(languages_, languages) != languages) RecheckSpelling();
}

void OnlineSpelling::RecheckSpelling() {
    deferredLine_.reset();
    if (requester_) requester_->CheckAll(languages_);
}

void OnlineSpelling::FlushDeferredSpellCheck() {
    if (const auto line = std::exchange(deferredLine_, std::nullopt)) requester_->QueueLines(*line, 1);
}

void OnlineSpelling::SetLineSpellWords(int line, TWMESpellWords words) {
    ignored_.Unmark(words, text_.GetLine(line));
    if (marked_.Strings().SetLineSpellWords(line, std::move(words))) marksChanged_(line);
}

std::optional<TWMESpellWord> OnlineSpelling::MarkAt(TextPos position) const {
    for (const TWMESpellWord& mark : text_.Strings().GetLineSpellWords(position.line))
        if (position.column >= mark.start && position.column <= mark.start + mark.length) return mark;
    return std::nullopt;
}

void OnlineSpelling::IgnoreWord(std::u16string_view word) {
    ignored_.Add(word);
    // Storing the same marks again filters them through the enlarged list of ignored words.
    for (int line = 0; line < text_.GetLineCount(); ++line)
        SetLineSpellWords(line, text_.Strings().GetLineSpellWords(line));
}

void OnlineSpelling::TextReplaced(const TextChange& change) {
    if (!requester_) return;
    const int line = change.start.line;
    if (!change.IsWithinLine())
        requester_->LinesReplaced(line + 1, change.oldEnd.line - line, change.newEnd.line - line);
    if (deferredLine_ == line) deferredLine_.reset();
    if (deferredLine_) deferredLine_ = change.Follow({*deferredLine_, 0}).line;
    FlushDeferredSpellCheck();

    // The character is read last, when the earlier tests have shown that exactly one unit was
    // inserted there.
    const bool typedLetter = change.oldEnd == change.start &&
                             change.newEnd == TextPos{line, change.start.column + 1} &&
                             IsWordCharacter(text_.GetLine(line)[change.start.column]);
    // A word that is already marked is checked at once, so that its mark goes as soon as it is right.
    if (typedLetter && !MarkAt(change.start)) {
        deferredLine_ = line;
        // A result that is still to come would mark the first letters of the word.
        requester_->LinesReplaced(line, 1, 1);
    } else {
        requester_->QueueLines(line, change.newEnd.line - line + 1);
    }
}

void OnlineSpelling::TextReset() { RecheckSpelling(); }

}
