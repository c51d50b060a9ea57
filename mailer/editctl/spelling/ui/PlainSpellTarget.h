/*
 * Adapts a plain-text control to the interface that the spelling commands and the manual check
 * work through. Text and caret come from the control itself, while marks, ignored words and
 * languages go to the spelling object of its editor. It keeps no state of its own besides the
 * reference to the control.
 */
#pragma once

#include "editctl/spelling/SpellTarget.h"
#include "editctl/view/PlainEd.h"

namespace mailer::editctl {

// Lets the spelling commands work on a plain-text control, which must outlive this object.
class PlainSpellTarget final : public SpellTarget {
public:
    explicit PlainSpellTarget(TPlainEdW& control) : control_(control) {}

    void SetSpellLanguages(const std::string& languages) override { Marks().SetSpellLanguages(languages); }
    void SetAutoSpell(bool on) override { control_.SetOnlineSpelling(on); }
    void RecheckSpelling() override { Marks().RecheckSpelling(); }
    std::optional<TextSpan> GetMarkAtCaret() const override {
        const std::optional<TWMESpellWord> mark = Marks().MarkAt(GetCaret());
        if (!mark) return std::nullopt;
        // The end column is exclusive: a mark at 4 with length 3 gives 4 to 7.
        return TextSpan::OnLine(GetCaret().line, mark->start, mark->start + mark->length);
    }
    void IgnoreWord(std::u16string_view word) override { Marks().IgnoreWord(word); }
    bool IsIgnored(std::u16string_view word) const override { return Marks().Ignored().Contains(word); }

    int GetLineCount() const override { return control_.Lines().GetLineCount(); }
    std::u16string GetLineToCheck(int line) const override {
        // The copy stays valid while the line is edited, which the manual check needs to measure
        // its shift.
        return std::u16string(control_.Lines().GetLine(line));
    }
    TextPos GetCaret() const override { return control_.Caret().Position(); }
    void SelectWord(TextSpan word) override {
        control_.Caret().GoTo(word.end, MoveMode::Plain);
        control_.Caret().Select(word);
    }
    void ReplaceWord(TextSpan word, std::u16string_view text) override {
        // SelectWord may have left the word selected, so selections are dropped before the text
        // under them changes.
        control_.Caret().ClearSelections();
        control_.Editor().ReplaceText(word, text);
    }

private:
    OnlineSpelling& Marks() const { return control_.Editor().Spelling(); }

    TPlainEdW& control_;
};

}
