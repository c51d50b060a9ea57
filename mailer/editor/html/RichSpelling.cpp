#include "editor/html/RichSpelling.h"

#include <QPainter>
#include <QTextEdit>
#include <QTextLayout>

#include "editctl/spelling/StringChecker.h"
#include "editctl/view/Utf16.h"
#include "editor/html/RichDocument.h"

namespace mailer::editor {

namespace {

using editctl::TWMESpellWord;
using editctl::TWMESpellWords;

struct Marks final : QTextBlockUserData {
    explicit Marks(TWMESpellWords itsWords) : words(std::move(itsWords)) {}
    TWMESpellWords words;
};

TWMESpellWords* StoredMarks(const QTextBlock& block) {
    return block.userData() ? &static_cast<Marks*>(block.userData())->words : nullptr;
}

bool Touches(TWMESpellWord word, int column) {
    return column >= word.start && column <= word.start + word.length;
}

void DrawWave(QPainter& painter, qreal left, qreal right, qreal y) {
    QPolygonF wave;
    for (qreal x = left; x <= right; x += 2) wave.append({x, y + (wave.size() % 2 ? 2 : 0)});
    painter.drawPolyline(wave);
}

}

RichSpelling::RichSpelling(QTextEdit& editor) : editor_(editor) {
    connect(editor.document(), &QTextDocument::contentsChange, this, &RichSpelling::FollowChange);
    connect(&editor, &QTextEdit::cursorPositionChanged, this, [this] {
        if (typedUpTo_ < 0 || editor_.textCursor().position() == typedUpTo_) return;
        typedUpTo_ = -1;
        editor_.viewport()->update();
    });
}

void RichSpelling::FollowChange(int position, int removed, int added) {
    const QTextDocument& document = *editor_.document();
    const int growth = document.blockCount() - std::exchange(blockCount_, document.blockCount());
    if (!checker_) return;
    const int end = document.characterCount() - 1;
    const QTextBlock first = document.findBlock(std::min(position, end));
    const int line = first.blockNumber(),
              inserted = document.findBlock(std::min(position + added, end)).blockNumber() - line;
    const int column = position - first.position();
    if (TWMESpellWords* words = StoredMarks(first)) {
        const bool isWithinLine = inserted == 0 && growth == 0;
        std::erase_if(*words, [&](TWMESpellWord word) {
            return word.start + word.length > column && (!isWithinLine || word.start < column + removed);
        });
        for (TWMESpellWord& word : *words)
            if (word.start >= column) word.start += added - removed;
    }
    typedUpTo_ = removed == 0 && added == 1 && document.characterAt(position).isLetter() ? position + 1 : -1;
    checker_->LinesReplaced(line + 1, std::max(inserted - growth, 0), inserted);
    checker_->QueueLines(line, inserted + 1);
}

void RichSpelling::SetMarks(int line, TWMESpellWords words) {
    if (!words.empty()) ignored_.Unmark(words, GetLineToCheck(line));
    QTextBlock block = editor_.document()->findBlockByNumber(line);
    const TWMESpellWords* old = StoredMarks(block);
    if (old ? *old == words : words.empty()) return;
    block.setUserData(words.empty() ? nullptr : new Marks(std::move(words)));
    editor_.viewport()->update();
}

TWMESpellWords RichSpelling::MarksOf(const QTextBlock& block) const {
    TWMESpellWords words = checker_ && StoredMarks(block) ? *StoredMarks(block) : TWMESpellWords();
    std::erase_if(words, [&](TWMESpellWord word) {
        return word.start + word.length >= block.length() ||
               block.position() + word.start + word.length == typedUpTo_;
    });
    return words;
}

void RichSpelling::PaintMarks(QPainter& painter, const QTextBlock& block, QPointF origin) const {
    painter.setPen(QPen(Qt::red, 1));
    for (const TWMESpellWord word : MarksOf(block)) {
        const QTextLine line = block.layout()->lineForTextPosition(word.start);
        if (!line.isValid()) continue;
        const qreal start = line.cursorToX(word.start);
        const qreal end =
            line.cursorToX(std::min(word.start + word.length, line.textStart() + line.textLength()));
        DrawWave(painter, origin.x() + std::min(start, end), origin.x() + std::max(start, end),
                 origin.y() + line.y() + line.ascent() + 1);
    }
}

void RichSpelling::SetSpellLanguages(const std::string& languages) {
    if (std::exchange(languages_, languages) != languages) RecheckSpelling();
}

void RichSpelling::SetAutoSpell(bool on) {
    if (on == IsActive()) return;
    checker_.reset();
    if (auto centre = on ? editctl::SpellCentre() : nullptr)
        checker_ = std::make_unique<editctl::TWMEStringChecker>(
            std::move(centre),
            editctl::TWMEStringChecker::Lines{.count = [this] { return GetLineCount(); },
                                              .get = std::bind_front(&RichSpelling::GetLineToCheck, this),
                                              .mark = std::bind_front(&RichSpelling::SetMarks, this)});
    RecheckSpelling();
    editor_.viewport()->update();
}

void RichSpelling::RecheckSpelling() {
    blockCount_ = GetLineCount();
    if (checker_) checker_->CheckAll(languages_);
}

std::optional<editctl::TextSpan> RichSpelling::GetMarkAtCaret() const {
    const editctl::TextPos caret = GetCaret();
    if (const TWMESpellWords* words = checker_ ? StoredMarks(editor_.textCursor().block()) : nullptr)
        for (const TWMESpellWord word : *words)
            if (Touches(word, caret.column))
                return editctl::TextSpan::OnLine(caret.line, word.start, word.start + word.length);
    return std::nullopt;
}

void RichSpelling::IgnoreWord(std::u16string_view word) {
    ignored_.Add(word);
    for (QTextBlock block = editor_.document()->begin(); block.isValid(); block = block.next())
        if (const TWMESpellWords* words = StoredMarks(block)) SetMarks(block.blockNumber(), *words);
}

int RichSpelling::GetLineCount() const { return editor_.document()->blockCount(); }

std::u16string RichSpelling::GetLineToCheck(int line) const {
    const QTextBlock block = editor_.document()->findBlockByNumber(line);
    if (!block.isValid() || TotalQuoteLevel(block) > 0) return {};
    std::u16string text;
    for (auto item = block.begin(); !item.atEnd(); ++item) {
        const QTextFragment run = item.fragment();
        text += run.charFormat().anchorHref().isEmpty() ? run.text().toStdU16String()
                                                        : std::u16string(run.length(), u' ');
    }
    return text;
}

editctl::TextPos RichSpelling::GetCaret() const {
    const QTextCursor caret = editor_.textCursor();
    return {caret.blockNumber(), caret.positionInBlock()};
}

void RichSpelling::SelectWord(editctl::TextSpan word) {
    QTextCursor cursor(editor_.document()->findBlockByNumber(word.start.line));
    const int start = cursor.position();
    cursor.setPosition(start + word.start.column);
    cursor.setPosition(start + word.end.column, QTextCursor::KeepAnchor);
    editor_.setTextCursor(cursor);
}

void RichSpelling::ReplaceWord(editctl::TextSpan word, std::u16string_view text) {
    SelectWord(word);
    QTextCursor cursor = editor_.textCursor();
    cursor.insertText(WithoutReservedCharacters(editctl::ToQString(text)), cursor.charFormat());
    editor_.setTextCursor(cursor);
}

}
