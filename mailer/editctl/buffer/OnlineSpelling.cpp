#include "editctl/buffer/OnlineSpelling.h"

#include "message/text/WordBreaks.h"

namespace mailer::editctl {

namespace {

SpellRequesterFactory& Factory() {
    static SpellRequesterFactory factory;
    return factory;
}

}

void SetSpellRequesterFactory(SpellRequesterFactory factory) { Factory() = std::move(factory); }

void OnlineSpelling::SetSpellCheck(bool on) {
    if (on == (requester_ != nullptr)) return;
    requester_ = on && Factory() ? Factory()(*this) : nullptr;
    if (!on)
        for (int line = 0; line < text_.GetLineCount(); ++line) SetLineSpellWords(line, {});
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
    if (marked_.Strings().SetLineSpellWords(line, std::move(words))) marksChanged_(line);
}

std::optional<TWMESpellWord> OnlineSpelling::MarkAt(TextPos position) const {
    for (const TWMESpellWord& mark : text_.Strings().GetLineSpellWords(position.line))
        if (position.column >= mark.start && position.column <= mark.start + mark.length) return mark;
    return std::nullopt;
}

void OnlineSpelling::RemoveSpellMark(TextPos position) {
    TWMESpellWords marks = text_.Strings().GetLineSpellWords(position.line);
    if (const auto mark = MarkAt(position)) std::erase(marks, *mark);
    SetLineSpellWords(position.line, std::move(marks));
}

void OnlineSpelling::TextReplaced(const TextChange& change) {
    if (!requester_) return;
    const int line = change.start.line;
    if (!change.IsWithinLine())
        requester_->LinesReplaced(line + 1, change.oldEnd.line - line, change.newEnd.line - line);
    if (deferredLine_ == line) deferredLine_.reset();
    if (deferredLine_) deferredLine_ = change.Follow({*deferredLine_, 0}).line;
    FlushDeferredSpellCheck();

    const bool typedLetter = change.oldEnd == change.start &&
                             change.newEnd == TextPos{line, change.start.column + 1} &&
                             IsWordCharacter(text_.GetLine(line)[change.start.column]);
    // A word that is already marked is checked at once, so that its mark goes as soon as it is right.
    if (typedLetter && !MarkAt(change.start))
        deferredLine_ = line;
    else
        requester_->QueueLines(line, change.newEnd.line - line + 1);
}

void OnlineSpelling::TextReset() { RecheckSpelling(); }

}
