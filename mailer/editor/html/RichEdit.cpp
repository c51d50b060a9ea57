#include "editor/html/RichEdit.h"

#include <QAbstractTextDocumentLayout>
#include <QFontDatabase>
#include <QKeyEvent>
#include <QMetaMethod>
#include <QMimeData>
#include <QPainter>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <QScrollBar>
#include <QTextBoundaryFinder>
#include <QTextList>
#include <QTextTable>
#include <QtMath>
#include <set>

#include "editctl/profiles/ViewProfiles.h"
#include "editctl/view/Utf16.h"
#include "editor/html/Clipboard.h"
#include "editor/html/Converter.h"
#include "editor/html/Links.h"
#include "editor/html/LongTextLayout.h"
#include "editor/html/RichCommands.h"
#include "editor/html/Tables.h"
#include "html/richtext/RichTextToHtml.h"
#include "html/richtext/TextQueries.h"
#include "message/text/Quoting.h"
#include "ui/base/TextDrag.h"

namespace mailer::editor {

namespace {

using editctl::TextStyle;

constexpr int kPageMargin = 8, kSmallestDefaultSize = 10, kVeryLongWord = 10'000;

QTextCharFormat FormatOf(const editctl::TStdStyleRec& style) {
    QTextCharFormat format;
    format.setForeground(style.color);
    if (style.font.bold()) format.setFontWeight(QFont::Bold);
    if (style.font.italic()) format.setFontItalic(true);
    return format;
}

// Starts an unquoted line in the middle of a quotation, without leaving an empty quoted line. `rest` is the
// format of what follows it in the same paragraph.
void BreakQuotation(QTextCursor& cursor, const QTextBlockFormat& rest) {
    if (!cursor.atBlockEnd()) {
        cursor.insertBlock(rest);
        cursor.setPosition(cursor.position() - 1);
    }
    if (!cursor.atBlockStart()) return cursor.insertBlock({}, {});
    cursor.setBlockFormat({});
    cursor.setBlockCharFormat({});
}

// Changes nothing, but undoing or redoing a step that begins and ends with it puts the caret here. After a
// change of formats alone, Qt would put it after all paragraphs concerned.
void MarkPlace(QTextCursor& cursor) {
    cursor.insertText(" ");
    cursor.deletePreviousChar();
}

// Call this at the end of an insertion that began at `start`. Qt would undo it together with what is typed
// after it, unless there is another change in between.
void EndUndoStep(QTextCursor& cursor, int start) {
    const bool hasInserted = !cursor.hasSelection() && cursor.position() > start;
    if (hasInserted) MarkPlace(cursor);
}

// Returns no list in a table, where Tab leads to the next cell.
QTextList* ListOf(const QTextBlock& block) {
    return !block.isValid() || QTextCursor(block).currentTable() ? nullptr : block.textList();
}

// Returns the list that an item with this indent continues, or null if it begins one.
QTextList* ListAbove(QTextBlock item, int indent) {
    do item = item.previous();
    while (ListOf(item) && ListOf(item)->format().indent() > indent);
    QTextList* list = ListOf(item);
    return list && list->format().indent() == indent ? list : nullptr;
}

void BeginList(const QTextBlock& item, QTextListFormat::Style style, int indent) {
    QTextListFormat format;
    format.setStyle(style);
    format.setIndent(indent);
    QTextCursor(item).createList(format);
}

// Moves the selected items to a list within the item above them, or with `isBack` out of such a list. Returns
// false if they are in no such list, or if the selection is within the text of an item.
bool MoveListItems(const QTextCursor& cursor, bool isBack) {
    const int start = cursor.selectionStart(), end = cursor.selectionEnd();
    QTextBlock first = cursor.document()->findBlock(start);
    // Users often begin to select in the paragraph above the list.
    while (!ListOf(first) && first.position() + first.length() < end) first = first.next();
    const QTextList *list = ListOf(first), *above = ListOf(first.previous());
    const bool isWithinText = start > first.position() && end < first.position() + first.length();
    if (!list || isWithinText || (isBack && list->format().indent() <= 1)) return false;
    if (!isBack && (!above || above->format().indent() < list->format().indent())) return true;

    QTextCursor caret = cursor;
    caret.clearSelection();
    caret.beginEditBlock();
    MarkPlace(caret);
    QTextBlock item = first;
    for (; item == first || (item.isValid() && item.position() < end); item = item.next()) {
        if (!ListOf(item)) continue;
        const QTextListFormat former = ListOf(item)->format();
        const int indent = std::max(former.indent() + (isBack ? -1 : 1), 1);
        if (QTextList* other = ListAbove(item, indent))
            other->add(item);
        else
            BeginList(item, former.style(), indent);
    }
    // The inner items below may now belong to another item, and are numbered from its first one.
    for (; ListOf(item) && ListOf(item)->format().indent() > 1; item = item.next()) {
        const QTextListFormat format = ListOf(item)->format();
        QTextList* other = ListAbove(item, format.indent());
        if (other && other != ListOf(item) && other->format().style() == format.style())
            other->add(item);
        else if (!other && ListOf(item)->item(0) != item)
            BeginList(item, format.style(), format.indent());
    }
    MarkPlace(caret);
    caret.endEditBlock();
    return true;
}

// Returns the format of the first selected character.
QTextCharFormat FirstFormat(const QTextCursor& selection) {
    QTextCursor first = selection;
    first.setPosition(selection.selectionStart() + 1);
    if (first.atBlockStart()) first.setPosition(selection.selectionStart());
    return first.charFormat();
}

// Qt lays out a long text in steps. A change before the last one makes it start again at the change, so call
// this before text is typed.
void FinishLayout(const QTextDocument& document) { document.documentLayout()->documentSize(); }

// Call this when the text has changed. If Qt has not laid out all of it yet, it would leave the missing
// paragraphs without any height. After several changes in one step, it may also leave out the last paragraph,
// for example where a word was dragged from.
void LayOutMissingLines(QTextDocument& document, int position, int removed, int added) {
    if (LongTextLayout::IsUsedBy(document)) return;
    const QTextBlock next = document.findBlock(position + added).next();
    if (document.lastBlock().layout()->lineCount() == 0)
        document.markContentsDirty(position, document.characterCount() - position);
    else if (removed > 0 && added > 0 && next.isValid())
        document.markContentsDirty(position, next.position() + 1 - position);
}

// With the usual wrapping, Qt looks for the end of a word again for each of its lines. One of a million
// letters would take minutes.
bool HasVeryLongWord(QTextBlock block, int end) {
    for (; block.isValid() && block.position() <= end; block = block.next()) {
        if (block.length() <= kVeryLongWord) continue;
        QTextBoundaryFinder places(QTextBoundaryFinder::Line, block.text());
        for (qsizetype start = 0, next; (next = places.toNextBoundary()) > 0; start = next)
            if (next - start > kVeryLongWord) return true;
    }
    return false;
}

bool HasRightToLeftLetter(const QString& text) {
    return std::ranges::any_of(text.toUcs4(), [](char32_t letter) {
        const QChar::Direction direction = QChar::direction(letter);
        return direction == QChar::DirR || direction == QChar::DirAL;
    });
}

// Qt numbers every list from 1, so the numbers of a list with another start are painted over.
void PaintListNumber(QPainter& painter, const QTextBlock& block, QPointF origin, const QPalette& colors) {
    const QTextList* list = block.textList();
    if (!list || list->format().style() != QTextListFormat::ListDecimal ||
        !list->format().hasProperty(html::kListStartProperty) || block.layout()->lineCount() == 0 ||
        block.textDirection() == Qt::RightToLeft)
        return;
    const QTextCharFormat format = block.charFormat();
    painter.setFont(format.font().resolve(block.document()->defaultFont()));
    const QFontMetricsF metrics(painter.font());
    const QString number = QString::number(html::ListNumberOf(*list, block)) + u'.';
    const qreal width =
        std::max(metrics.horizontalAdvance(number), metrics.horizontalAdvance(list->itemText(block))) + 2;
    const QPointF start = origin + block.layout()->lineAt(0).naturalTextRect().topLeft();
    const QRectF place(start.x() - metrics.horizontalAdvance(u' ') - width, start.y(), width,
                       metrics.height());
    painter.fillRect(place.toAlignedRect(), BackgroundAt(block, colors.base()));
    painter.setPen(format.hasProperty(QTextFormat::ForegroundBrush) ? format.foreground().color()
                                                                    : colors.text().color());
    painter.drawText(place, Qt::AlignRight, number);
}

}

RichEdit::RichEdit(bool isHtml) : isHtml_(isHtml), document_(new RichDocument(this)) {
    setObjectName(QStringLiteral("RichEdit"));
    setFrameShape(QFrame::NoFrame);
    setDocument(document_);
    document_->setDocumentMargin(kPageMargin);
    spelling_ = std::make_unique<RichSpelling>(*this);
    SetProfile(0);

    SetTextDirection(Qt::LeftToRight);
    connect(document_, &QTextDocument::contentsChange, this, [this](int position, int removed, int added) {
        FollowTextDirection(position, added);
        if (added > kVeryLongWord && HasVeryLongWord(document_->findBlock(position), position + added))
            setWordWrapMode(QTextOption::WrapAnywhere);
        LayOutMissingLines(*document_, position, removed, added);
    });
    connect(document_, &QTextDocument::contentsChanged, this, [this] {
        if (isIgnoringChanges_) return;
        ChooseLayout();
        ++revision_;
        emit Changed();
    });
    // undoAvailable and redoAvailable are emitted in the middle of a change, when reading the text crashes.
    for (const auto signal : {&QTextEdit::cursorPositionChanged, &QTextEdit::selectionChanged})
        connect(this, signal, this, &RichEdit::StateChanged);
    connect(this, &QTextEdit::currentCharFormatChanged, this, &RichEdit::StateChanged);
    // The background picture stays in place while the text scrolls.
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, [this] {
        if (!document_->background.picture.isEmpty()) viewport()->update();
    });
    // The signal by which Qt scrolls to the caret belongs to a private class.
    for (const QObject* control : children())
        if (control->inherits("QWidgetTextControl"))
            connect(control, SIGNAL(visibilityRequest(QRectF)), this, SLOT(ShowTextBesidePicture(QRectF)));
}

RichEdit::~RichEdit() {
    document_->disconnect(this);
    disconnect(this);
}

void RichEdit::SetProfile(std::uint32_t profile) {
    // HTML is written on a light page in any theme, as its readers will see it.
    QWidget page;
    if (isHtml_)
        page.setPalette(QPalette(Qt::black, Qt::white, Qt::white, Qt::gray, Qt::gray, Qt::black, Qt::white));
    const editctl::TextLook look = editctl::GetViewStyleProvider(profile)->GetLook(page);
    const bool isUsable = !isHtml_ || look.background.lightnessF() >= 0.5;
    textColor_ = isHtml_ ? QColor(Qt::black) : look[TextStyle::Text].color;
    pageColor_ = isUsable ? look.background : QColor(Qt::white);
    look_ = isUsable ? RichLook{look[TextStyle::Link].color, FormatOf(look[TextStyle::OddQuote]),
                                FormatOf(look[TextStyle::EvenQuote]), FormatOf(look[TextStyle::Signature])}
                     : RichLook();

    // The built-in font is the desktop's fixed one, whose name means nothing to a recipient.
    const QFont& chosen = look[TextStyle::Text].font;
    const bool isBuiltIn =
        isHtml_ && chosen.family() == QFontDatabase::systemFont(QFontDatabase::FixedFont).family();
    const QFont font = isBuiltIn ? QFont("Arial", std::max(chosen.pointSize(), kSmallestDefaultSize))
                                 : QFont(chosen.family(), chosen.pointSize());
    const QScopedValueRollback ignoring(isIgnoringChanges_, true);
    setFont(font);
    document_->setDefaultFont(font);
    ApplyColors();
}

void RichEdit::SetQuoteLine(const QColor& color, int width) {
    quoteColor_ = color;
    quoteWidth_ = std::min(width, kQuoteIndent / 2);
    viewport()->update();
}

void RichEdit::ApplyColors() {
    QPalette colors = palette();
    colors.setColor(QPalette::Base,
                    document_->background.color.isValid() ? document_->background.color : pageColor_);
    colors.setColor(QPalette::Text, textColor_);
    setPalette(colors);
    viewport()->update();
}

// ---- Content

void RichEdit::Load(const std::function<void(QTextCursor&)>& fill) {
    {
        const QScopedValueRollback ignoring(isIgnoringChanges_, true);
        document_->setLayoutEnabled(false);
        document_->setUndoRedoEnabled(false);
        document_->clear();
        SetTextDirection(Qt::LeftToRight);
        QTextCursor cursor(document_);
        fill(cursor);
        const auto wrapping = HasVeryLongWord(document_->begin(), document_->characterCount())
                                  ? QTextOption::WrapAnywhere
                                  : QTextOption::WrapAtWordBoundaryOrAnywhere;
        if (wordWrapMode() != wrapping) setWordWrapMode(wrapping);
        document_->setUndoRedoEnabled(true);
        document_->setModified(false);
        // Filling has moved the caret to the end. With a layout, Qt would lay out everything up to there.
        SetCaret(0);
        ChooseLayout();
        document_->setLayoutEnabled(true);
    }
    ApplyColors();
    spelling_->RecheckSpelling();
    ++revision_;
    emit Changed();
}

// Very long texts get a layout of their own, as long as they are simple.
void RichEdit::ChooseLayout() {
    const bool isLong = LongTextLayout::Suits(*document_);
    // Changing the layout would drop what an input method is composing.
    if (isLong == LongTextLayout::IsUsedBy(*document_) ||
        !textCursor().block().layout()->preeditAreaText().isEmpty())
        return;
    const QVariant caretWidth = document_->documentLayout()->property("cursorWidth");
    {
        // Qt reports a new layout as a new text.
        const QSignalBlocker blocker(document_);
        document_->setDocumentLayout(isLong ? new LongTextLayout(document_) : nullptr);
        document_->documentLayout()->setProperty("cursorWidth", caretWidth); // Creates Qt's own if needed.
    }
    // Lay out the text as far as it is visible before the scroll bar learns its size.
    QAbstractTextDocumentLayout& layout = *document_->documentLayout();
    cursorForPosition({0, viewport()->height()});
    emit document_->documentLayoutChanged();
    emit layout.documentSizeChanged(layout.documentSize());
    viewport()->update();
    spelling_->RecheckSpelling(); // The marks are gone.
}

void RichEdit::SetTextDirection(Qt::LayoutDirection direction) {
    QTextOption option = document_->defaultTextOption();
    if (option.textDirection() == direction) return;
    option.setTextDirection(direction);
    QAbstractTextDocumentLayout& layout = *document_->documentLayout();
    QSizeF size;
    {
        // Qt lays out a long text in steps, and the size after the first one would scroll the view.
        const QSignalBlocker blocker(layout);
        document_->setDefaultTextOption(option);
        size = layout.documentSize();
    }
    emit layout.documentSizeChanged(size);
}

// With automatic direction, Qt searches every paragraph below a change for its first letter, which takes half
// of the time of a key in a long text. So the direction is only automatic once the text has a letter that is
// written from right to left; until then the result is the same.
void RichEdit::FollowTextDirection(int position, int added) {
    if (document_->defaultTextOption().textDirection() == Qt::LayoutDirectionAuto) return;
    for (QTextBlock block = document_->findBlock(position);
         block.isValid() && block.position() <= position + added; block = block.next())
        if (HasRightToLeftLetter(block.text())) return SetTextDirection(Qt::LayoutDirectionAuto);
}

void RichEdit::Edit(const std::function<void(QTextCursor&)>& change) {
    FinishLayout(*document_);
    QTextCursor cursor = textCursor();
    change(cursor);
    setTextCursor(cursor);
    emit StateChanged();
}

// If a picture makes the line of the caret higher than the view, Qt scrolls to its top and to its bottom by
// turns, with each key or click. This shows the text beside the picture.
void RichEdit::ShowTextBesidePicture(const QRectF& caret) {
    const int height = viewport()->height();
    if (caret.height() <= height) return;
    const QTextBlock block = textCursor().block();
    const QTextLayout& lines = *block.layout();
    const int position = textCursor().positionInBlock();
    QTextLine line = lines.lineForTextPosition(position);
    if (!line.isValid()) return;
    // What is typed at the start of a wrapped line, before the picture, is appended to the line above.
    const bool startsWrappedLine =
        position > 0 && line.textStart() == position && block.text().at(position - 1) != QChar::LineSeparator;
    if (startsWrappedLine) line = lines.lineAt(line.lineNumber() - 1);
    // Qt also makes that line as high as the picture, with its text in the middle.
    const qreal bottom = document_->documentLayout()->blockBoundingRect(block).top() + line.y() +
                         line.ascent() + QFontMetricsF(currentFont()).descent();
    verticalScrollBar()->setValue(qCeil(bottom) - height);
}

void RichEdit::SetCaret(int position) {
    QTextCursor cursor(document_);
    cursor.setPosition(std::clamp(position, 0, document_->characterCount() - 1));
    setTextCursor(cursor);
}

// A selection could reach halfway into a table that comes back, and reading it then would crash.
void RichEdit::UndoOrRedo(bool redoes) {
    Edit(&QTextCursor::clearSelection);
    redoes ? redo() : undo();
    LayOutTables(*document_);
}

void RichEdit::SetBackground(PageBackground background) {
    document_->background = std::move(background);
    document_->setModified(true);
    ApplyColors();
    ++revision_;
    emit Changed();
}

void RichEdit::InsertText(const QString& text) {
    Edit([&](QTextCursor& cursor) {
        const int start = cursor.selectionStart();
        cursor.beginEditBlock();
        cursor.insertText(WithoutReservedCharacters(text));
        EndUndoStep(cursor, start);
        cursor.endEditBlock();
    });
}

bool RichEdit::InsertPicture(std::optional<Picture> picture, QPoint dropPoint) {
    if (!TakesHtml() || !picture || picture->IsTooLarge()) return false;
    if (!dropPoint.isNull()) SetCaret(DropPosition(dropPoint));
    Edit([&](QTextCursor& cursor) { editor::InsertPicture(cursor, std::move(*picture)); });
    return true;
}

int RichEdit::DropPosition(QPoint point) const {
    const QTextCursor nearest = cursorForPosition(point);
    const bool isBelowText = nearest.atEnd() && point.y() > cursorRect(nearest).bottom();
    return (isBelowText || !viewport()->rect().contains(point) ? textCursor() : nearest).position();
}

QString RichEdit::GetSelText() const {
    // The last two separate the cells of a table.
    static const QRegularExpression kLineEnd(QStringLiteral(u"[\u2028\u2029\uFDD0\uFDD1]"));
    return WithoutReservedCharacters(textCursor().selectedText().replace(kLineEnd, "\r\n"))
        .replace(QChar::Nbsp, u' ');
}

QTextCursor RichEdit::WordAtCaret(bool upToSpaces) const {
    QTextCursor word = textCursor();
    if (word.hasSelection()) return word;
    const QString text = upToSpaces ? html::GetWordAtCaret(word, {}) : html::GetWordAtCaret(word);
    if (text.isEmpty()) return word;
    const QTextBlock block = word.block();
    const auto start = static_cast<int>(
        block.text().indexOf(text, std::max<qsizetype>(word.positionInBlock() - text.size(), 0)));
    word.setPosition(block.position() + start);
    word.setPosition(word.position() + static_cast<int>(text.size()), QTextCursor::KeepAnchor);
    return word;
}

QString RichEdit::GetLinkAtCaret() const {
    const QTextCursor caret = textCursor();
    const QString target = LinkTargetOf(*document_, caret.position());
    return target.isEmpty() && !caret.atBlockStart() ? LinkTargetOf(*document_, caret.position() - 1)
                                                     : target;
}

TextFormatting RichEdit::GetFormatting() const {
    // For a selection that was made backwards, Qt returns the format of the character before it.
    const QTextCharFormat format =
        textCursor().hasSelection() ? FirstFormat(textCursor()) : currentCharFormat();
    const QFont font = format.font().resolve(document_->defaultFont());
    const Qt::Alignment sides = alignment();
    return {.fontName = font.family(),
            .fontSize = font.pointSize(),
            .isBold = font.bold(),
            .isItalic = font.italic(),
            .isUnderlined = font.underline(),
            .alignment = sides & Qt::AlignJustify   ? "alignjustify"_id
                         : sides & Qt::AlignHCenter ? "aligncenter"_id
                         : sides & Qt::AlignRight   ? "alignright"_id
                                                    : "alignleft"_id};
}

// ---- The clipboard

bool RichEdit::canInsertFromMimeData(const QMimeData* data) const {
    return data && (data->hasText() || (TakesHtml() && (data->hasHtml() || data->hasImage())));
}

void RichEdit::insertFromMimeData(const QMimeData* data) {
    // File managers add the paths as text.
    if (data && data->hasUrls() && takeFiles && takeFiles(*data)) return;
    if (!data) return;
    Edit([&](QTextCursor& cursor) {
        const int start = cursor.selectionStart();
        cursor.beginEditBlock();
        PasteData(cursor, *data, TakesHtml(), look_, isForeignDrop_);
        if (isHtml_) DetectURLAtCaret(cursor, look_.link);
        EndUndoStep(cursor, start);
        cursor.endEditBlock();
    });
    LeaveLink();
}

void RichEdit::dropEvent(QDropEvent* event) {
    const QScopedValueRollback dropping(isForeignDrop_, !event->source());
    QTextEdit::dropEvent(event);
}

void RichEdit::CutSelection() {
    Edit([](QTextCursor& cursor) { cursor = SelectWholeCells(cursor); });
    cut();
    ensureCursorVisible();
}

QMimeData* RichEdit::createMimeDataFromSelection() const { return CopySelection(textCursor(), isHtml_); }

// ---- Keys and the mouse

void RichEdit::keyPressEvent(QKeyEvent* event) {
    if (!event->text().isEmpty()) FinishLayout(*document_);
    const Qt::KeyboardModifiers modifiers = event->modifiers() & ~Qt::KeypadModifier;
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // Qt would delete what is selected. In other programs, these keys change its font or make it a link.
    if (event->keyCombination() == (Qt::CTRL | Qt::Key_D)) return event->ignore();
    if (!TakesHtml() && event->keyCombination() == (Qt::CTRL | Qt::Key_K)) return event->ignore();
    if (HandleTab(*event)) return;
    // Qt redoes with Ctrl+Y only on Windows.
    const bool redoes = event == QKeySequence::Redo || event->keyCombination() == (Qt::CTRL | Qt::Key_Y);
    if (redoes || event == QKeySequence::Undo) return UndoOrRedo(redoes);
    if (event == QKeySequence::Cut) return CutSelection();
    // Qt would delete the rest of the line.
    if (TakesHtml() && event->keyCombination() == (Qt::CTRL | Qt::Key_K))
        return RunRichCommand(*this, EditCommand::Link, nullptr);
    if (isEnter || event->text() == u" ") EndLink();
    if (isEnter && (!modifiers || modifiers == Qt::AltModifier))
        return StartParagraph(modifiers == Qt::AltModifier);

    const Qt::KeyboardModifiers commandKeys =
        modifiers & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    const bool isShortcut = commandKeys == Qt::ControlModifier;
    const bool types = !isShortcut && !event->text().isEmpty() && event->text()[0].isPrint();
    // Qt would type the letter of Alt+I, which opens no menu, and the digit of Ctrl+Alt+1.
    if (types && commandKeys) return event->ignore();
    if (types && textCursor().hasSelection()) {
        TypeOverSelection(event->text());
        return event->accept();
    }
    // At the start of a paragraph, Qt would add what is typed to a link there.
    if (types && textCursor().atBlockStart()) LeaveLink();
    if (types && event->text()[0].isLetterOrNumber()) JoinAddress();
    // A rule holds no text, so typing on it starts the next line.
    if (types && textCursor().blockFormat().hasProperty(QTextFormat::BlockTrailingHorizontalRulerWidth))
        StartParagraph(false);

    QTextCursor caret(document_);
    caret.setPosition(textCursor().position());
    const bool corrects =
        event->key() == Qt::Key_Backspace && !textCursor().hasSelection() && !caret.atBlockStart();
    const QTextCharFormat format = caret.charFormat();
    QTextEdit::keyPressEvent(event);
    const bool deletes = event->key() == Qt::Key_Backspace || event->key() == Qt::Key_Delete;
    if (deletes && document_->isEmpty() && !textCursor().currentList()) {
        Edit([](QTextCursor& cursor) {
            cursor.joinPreviousEditBlock();
            if (cursor.blockFormat() != QTextBlockFormat()) cursor.setBlockFormat({});
            cursor.endEditBlock();
            cursor.setCharFormat({});
        });
    }
    if (corrects) KeepFormat(format);
}

// Correcting the first letter does not end the bold type or the size that was chosen before it.
void RichEdit::KeepFormat(const QTextCharFormat& format) {
    const QTextCharFormat next = textCursor().charFormat();
    if (format != next && !format.isImageFormat() && !format.isAnchor() && !next.isAnchor())
        setCurrentCharFormat(format);
}

// The new text looks like the first selected character. Qt takes the last one, so a new text for a whole
// message would look like its signature.
void RichEdit::TypeOverSelection(const QString& text) {
    Edit([&](QTextCursor& cursor) {
        QTextCharFormat format = FirstFormat(cursor);
        if (format.isImageFormat() || format.isTableCellFormat()) format = {};
        QTextCursor last = cursor;
        last.setPosition(cursor.selectionEnd());
        // Only what replaces the text of a link stays a link, and words in place of an address lead nowhere.
        const QTextCursor link = SelectLink(*document_, cursor.selectionStart());
        const bool replacesAddress = format.anchorHref().startsWith(kTypedLink) &&
                                     link.selectionEnd() <= cursor.selectionEnd() &&
                                     link.selectionStart() >= cursor.selectionStart();
        if (replacesAddress || last.charFormat().anchorHref() != format.anchorHref())
            format = WithoutLink(format);
        cursor.insertText(text, format);
    });
}

bool RichEdit::HandleTab(const QKeyEvent& key) {
    const bool isBack =
        key.key() == Qt::Key_Backtab || (key.key() == Qt::Key_Tab && key.modifiers() & Qt::ShiftModifier);
    if (!isBack && key.key() != Qt::Key_Tab) return false;
    QTextCursor cursor = textCursor();
    const bool isInTable = cursor.currentTable() != nullptr;
    if (isInTable && cursor.movePosition(isBack ? QTextCursor::PreviousCell : QTextCursor::NextCell))
        setTextCursor(cursor);
    else if (isInTable && !isBack)
        Edit([](QTextCursor& last) {
            RunTableCommand(last, EditCommand::InsertRowBelow);
            last.movePosition(QTextCursor::NextCell);
        });
    else if (MoveListItems(cursor, isBack))
        ensureCursorVisible();
    else if (!isBack)
        return false;
    else if (isSignalConnected(QMetaMethod::fromSignal(&RichEdit::BackTabPressed)))
        emit BackTabPressed();
    else
        QWidget::focusNextPrevChild(false);
    return true;
}

// A letter that is typed at either end of an e-mail address belongs to it. What was copied with the mouse
// often lacks the first or last one.
void RichEdit::JoinAddress() {
    const QTextCursor caret = textCursor();
    if (!caret.charFormat().anchorHref().isEmpty()) return;
    QTextCursor link = SelectLink(*document_, caret.position());
    if (!link.hasSelection() && !caret.atBlockStart()) link = SelectLink(*document_, caret.position() - 1);
    const QTextCharFormat format = link.charFormat();
    if (format.anchorHref().startsWith(kTypedLink) && IsEmailAddress(link.selectedText()))
        setCurrentCharFormat(format);
}

void RichEdit::EndLink() {
    // A word that was typed before an address ends here, and does not belong to it.
    const QTextCursor caret = textCursor(), link = SelectLink(*document_, caret.position());
    QTextCursor word = link, address = caret;
    word.setPosition(link.selectionStart());
    word.setPosition(caret.position(), QTextCursor::KeepAnchor);
    address.setPosition(link.selectionEnd(), QTextCursor::KeepAnchor);
    if (link.hasSelection() && link.charFormat().anchorHref().startsWith(kTypedLink) &&
        IsEmailAddress(address.selectedText()))
        word.setCharFormat(WithoutLink(word.charFormat()));
    DetectURLAtCaret(textCursor(), look_.link);
    LeaveLink();
}

// What is typed after a link does not belong to it.
void RichEdit::LeaveLink() {
    const QTextCursor caret = textCursor(), next = SelectLink(*document_, caret.position());
    if (!caret.hasSelection() && caret.charFormat().isAnchor() &&
        (!next.hasSelection() || next.selectionStart() == caret.position()))
        setCurrentCharFormat(WithoutLink(caret.charFormat()));
}

void RichEdit::StartParagraph(bool splitsTable) {
    Edit([&](QTextCursor& cursor) {
        cursor.removeSelectedText();
        if ((splitsTable || TotalQuoteLevel(cursor.block()) > 0) && SplitTablesAt(cursor)) return;

        const QString line = cursor.block().text();
        const QString prefix = editctl::ToQString(GetQuotePrefix(editctl::ViewOf(line))).trimmed();
        QTextBlockFormat format = cursor.blockFormat();
        format.clearProperty(QTextFormat::BlockTrailingHorizontalRulerWidth);
        format.clearProperty(QTextFormat::BlockTopMargin);
        if (cursor.atBlockEnd()) format.clearProperty(html::kPreformattedProperty);
        cursor.beginEditBlock();
        if (QuoteLevelOf(format) > 0) {
            BreakQuotation(cursor, format);
        } else if (cursor.currentList() && line.isEmpty()) {
            if (!MoveListItems(cursor, true)) cursor.setBlockFormat({});
        } else if (!prefix.isEmpty() && cursor.atBlockEnd()) {
            cursor.insertBlock(format, {});
        } else {
            const bool continuesQuote = !prefix.isEmpty() && cursor.positionInBlock() >= prefix.size();
            const QTextCharFormat characters = cursor.charFormat();
            cursor.insertBlock(format,
                               characters.isImageFormat() ? QTextCharFormat() : WithoutLink(characters));
            if (continuesQuote) cursor.insertText(prefix + u' ');
        }
        cursor.endEditBlock();
    });
}

bool RichEdit::OpenLinkAt(QPoint point) {
    if (anchorAt(point).isEmpty()) return false;
    const QPoint scrolled(horizontalScrollBar()->value(), verticalScrollBar()->value());
    const int position = document_->documentLayout()->hitTest(point + scrolled, Qt::ExactHit);
    QString target = LinkTargetOf(*document_, position);
    if (target.isEmpty()) target = LinkTargetOf(*document_, position - 1);
    if (target.startsWith(u'#'))
        scrollToAnchor(target.mid(1));
    else if (!target.isEmpty())
        emit LinkClicked(target);
    return true;
}

// Wayland sends an empty event whenever the focus moves, and Qt reports every event as a change of the text.
void RichEdit::inputMethodEvent(QInputMethodEvent* event) {
    const bool isEmpty = event->commitString().isEmpty() && event->preeditString().isEmpty() &&
                         event->replacementLength() == 0;
    const QScopedValueRollback ignoring(isIgnoringChanges_, isIgnoringChanges_ || isEmpty);
    if (!isEmpty) FinishLayout(*document_);
    QTextEdit::inputMethodEvent(event);
}

// The next key or command is then meant for the picture, and not for the text beside it.
void RichEdit::SelectPictureAt(QPoint point) {
    if (textCursor().hasSelection()) return;
    const QPoint scrolled(horizontalScrollBar()->value(), verticalScrollBar()->value());
    const QTextBlock block = cursorForPosition(point).block();
    const QPointF place = point + scrolled - document_->documentLayout()->blockBoundingRect(block).topLeft();
    for (int i = 0; i < block.layout()->lineCount(); ++i) {
        const QTextLine line = block.layout()->lineAt(i);
        if (!line.naturalTextRect().contains(place)) continue;
        QTextCursor character(block);
        character.setPosition(block.position() + line.xToCursor(place.x(), QTextLine::CursorOnCharacter));
        character.movePosition(QTextCursor::NextCharacter, QTextCursor::KeepAnchor);
        if (character.charFormat().isImageFormat()) return setTextCursor(character);
    }
}

void RichEdit::focusInEvent(QFocusEvent* event) {
    focusClick_.NoteFocus(event->reason());
    QTextEdit::focusInEvent(event);
}

// A click below the text may only be meant to return to it. The caret then stays where the template or the
// user has put it, as in plain text. If it is before the first word, the draft has just been opened.
void RichEdit::mousePressEvent(QMouseEvent* event) {
    const QTextCursor caret = textCursor();
    const bool isPlaced = !caret.atStart() || caret.atBlockEnd();
    const bool onlyFocuses = focusClick_.Take(*event) && !focusClickMovesCaret && isPlaced &&
                             event->button() == Qt::LeftButton && !event->modifiers() &&
                             event->pos().y() > document_->size().height();
    keptCaret_ = onlyFocuses ? std::optional(caret.position()) : std::nullopt;
    QTextEdit::mousePressEvent(event);
}

void RichEdit::mouseMoveEvent(QMouseEvent* event) {
    MoveMouseInText(*this, [&] { QTextEdit::mouseMoveEvent(event); });
}

void RichEdit::mouseReleaseEvent(QMouseEvent* event) {
    QTextEdit::mouseReleaseEvent(event);
    if (event->button() != Qt::LeftButton) return;
    if (keptCaret_ && !textCursor().hasSelection()) SetCaret(*keptCaret_);
    if (event->modifiers() == Qt::ControlModifier) OpenLinkAt(event->pos());
    if (!event->modifiers()) SelectPictureAt(event->pos());
}

void RichEdit::mouseDoubleClickEvent(QMouseEvent* event) {
    if (keptCaret_) return; // It would select the last word.
    if (event->button() != Qt::LeftButton || event->modifiers() || !OpenLinkAt(event->pos()))
        QTextEdit::mouseDoubleClickEvent(event);
}

void RichEdit::contextMenuEvent(QContextMenuEvent* event) {
    QPoint point = event->globalPos();
    const QTextCursor clicked = cursorForPosition(event->pos()), caret = textCursor();
    if (event->reason() == QContextMenuEvent::Keyboard) {
        point = viewport()->mapToGlobal(cursorRect().bottomLeft());
    } else {
        if (clicked.position() < caret.selectionStart() || clicked.position() > caret.selectionEnd())
            setTextCursor(clicked);
        SelectPictureAt(event->pos());
    }
    emit BeforePopup();
    popup_ ? popup_->popup(point) : QTextEdit::contextMenuEvent(event);
}

// Keeps the caret in view, unless the user has scrolled away from it.
void RichEdit::resizeEvent(QResizeEvent* event) {
    // cursorRect() would lay out a long text down to the caret.
    const int caret = textCursor().position();
    const QSize old = event->oldSize();
    const bool showedCaret =
        !old.isValid() || (caret >= cursorForPosition({0, kPageMargin}).position() &&
                           caret <= cursorForPosition({old.width(), old.height()}).position());
    QTextEdit::resizeEvent(event);
    if (showedCaret) ensureCursorVisible();
}

// ---- Painting

void RichEdit::paintEvent(QPaintEvent* event) {
    PaintBackground();
    QTextEdit::paintEvent(event);
    PaintQuotesAndMarks();
}

void RichEdit::PaintBackground() {
    const PageBackground& background = document_->background;
    if (background.picture.isEmpty()) return;
    const auto picture =
        document_->resource(QTextDocument::ImageResource, QUrl(background.picture)).value<QPixmap>();
    const QPoint corner = viewport()->rect().center() - picture.rect().center();
    QPainter painter(viewport());
    background.isTiled ? painter.drawTiledPixmap(viewport()->rect(), picture, -corner)
                       : painter.drawPixmap(corner, picture);
}

void RichEdit::PaintQuotesAndMarks() {
    const QAbstractTextDocumentLayout& layout = *document_->documentLayout();
    const QRectF visible =
        viewport()->rect().translated(horizontalScrollBar()->value(), verticalScrollBar()->value());
    QPainter painter(viewport());
    painter.translate(-visible.topLeft());
    painter.setRenderHint(QPainter::Antialiasing);
    const auto paintBars = [&](QRectF area, qreal indent) {
        for (int x = 0; x < indent; x += kQuoteIndent)
            painter.fillRect(QRectF(area.left() + x, area.top(), quoteWidth_, area.height()).toAlignedRect(),
                             quoteColor_);
    };

    // The cells of a table are not in the order of their heights, so a table is looked at as a whole.
    // For a point in the margin above the text, Qt would search every paragraph.
    QTextBlock block =
        cursorForPosition({0, std::max(kPageMargin - verticalScrollBar()->value(), 0)}).block();
    if (const auto tables = TablesAround(*document_, block.position()); !tables.empty())
        block = document_->findBlock(tables.back()->firstPosition());
    if (block.previous().isValid()) block = block.previous();
    std::set<QTextTable*> quotedTables;
    for (; block.isValid(); block = block.next()) {
        const std::vector<QTextTable*> tables = TablesAround(*document_, block.position());
        const QTextBlockFormat format = block.blockFormat();
        const QRectF area = layout.blockBoundingRect(block);
        const QRectF withMargin = area.adjusted(0, -format.topMargin(), 0, 0);
        if (tables.empty() && withMargin.top() > visible.bottom()) break;
        for (QTextTable* table : tables)
            if (QuoteLevelOf(table->format()) > 0) quotedTables.insert(table);
        if (withMargin.bottom() < visible.top() || withMargin.top() > visible.bottom()) continue;
        if (QuoteLevelOf(format) > 0) paintBars(withMargin, format.leftMargin());
        PaintListNumber(painter, block, area.topLeft(), palette());
        spelling_->PaintMarks(painter, block, area.topLeft());
    }
    for (QTextTable* table : quotedTables) {
        // Qt's own rectangle of a table is displaced by its padding, so the paragraphs are measured.
        const QTextTableFormat format = table->format();
        const qreal inset = 2 * format.border() + format.cellSpacing() + format.cellPadding();
        const QPointF first =
            layout.blockBoundingRect(document_->findBlock(table->firstPosition())).topLeft();
        const qreal left = table->parentFrame() == document_->rootFrame()
                               ? kPageMargin
                               : first.x() - inset - format.leftMargin();
        paintBars({QPointF(left, first.y() - inset), layout.frameBoundingRect(table).size()},
                  format.leftMargin());
    }
}

}
