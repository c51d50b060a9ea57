#pragma once

#include <QObject>
#include <QTextBlock>
#include <memory>

#include "editctl/buffer/OnlineSpelling.h"
#include "editctl/spelling/SpellTarget.h"

class QPainter;
class QTextEdit;

namespace mailer::editor {

// Checks the paragraphs of a rich-text editor, except quotations and links. The marks are kept beside the
// paragraphs and not in their formats, so they cause no layout and no undo step.
class RichSpelling final : public QObject, public editctl::SpellTarget {
public:
    explicit RichSpelling(QTextEdit& editor);

    bool IsActive() const { return checker_ != nullptr; }
    // Returns the marks, except that of a word which is still being typed.
    editctl::TWMESpellWords MarksOf(const QTextBlock& block) const;
    // `origin` is where the block's layout starts.
    void PaintMarks(QPainter& painter, const QTextBlock& block, QPointF origin) const;

    void SetSpellLanguages(const std::string& languages) override;
    void SetAutoSpell(bool on) override;
    void RecheckSpelling() override;
    std::optional<editctl::TextSpan> GetMarkAtCaret() const override;
    void IgnoreWord(std::u16string_view word) override;
    bool IsIgnored(std::u16string_view word) const override { return ignored_.Contains(word); }
    int GetLineCount() const override;
    std::u16string GetLineToCheck(int line) const override;
    editctl::TextPos GetCaret() const override;
    void SelectWord(editctl::TextSpan word) override;
    void ReplaceWord(editctl::TextSpan word, std::u16string_view text) override;

private:
    void FollowChange(int position, int removed, int added);
    void SetMarks(int line, editctl::TWMESpellWords words);

    QTextEdit& editor_;
    std::string languages_;
    editctl::IgnoredWords ignored_;
    std::unique_ptr<editctl::SpellRequester> checker_;
    int blockCount_ = 1;
    int typedUpTo_ = -1; // the position after the letter that was typed last
};

}
