/*
 * Answers a screen reader's questions about the text control and tells it about changes. Qt asks
 * the factory for an interface to a TPlainEdW; that interface turns Qt's flat offsets into line
 * and column positions, reads the control's text, caret or view, and turns results back into
 * offsets. In the other direction AccessibleEvents sends changes one by one as they occur. Once a
 * series passes the limit it sends no more of them until ChangesEnded, which reports the whole
 * text once and starts the count again.
 */
#include "editctl/view/TextAccessible.h"

#include <QAccessibleWidget>

#include "editctl/view/PlainEd.h"
#include "editctl/view/Utf16.h"

namespace mailer::editctl {

namespace {

// A command with more changes than this is reported as one change of the whole text.
constexpr int kMaxReportedChanges = 16;

int OffsetOf(const TPlainEdW& control, TextPos position) {
    return static_cast<int>(control.Lines().OffsetOfPosition(position, 1));
}

class TextAccessible final : public QAccessibleWidget,
                             public QAccessibleTextInterface,
                             public QAccessibleEditableTextInterface {
public:
    explicit TextAccessible(TPlainEdW& control) : QAccessibleWidget(&control, QAccessible::EditableText) {}

    // The casts matter: each base class has its own address within the object, and the void
    // pointer must hold the address of the requested one.
    void* interface_cast(QAccessible::InterfaceType type) override {
        if (type == QAccessible::TextInterface) return static_cast<QAccessibleTextInterface*>(this);
        if (type == QAccessible::EditableTextInterface)
            return static_cast<QAccessibleEditableTextInterface*>(this);
        return QAccessibleWidget::interface_cast(type);
    }
    int childCount() const override { return 0; }
    QAccessibleInterface* child(int) const override { return nullptr; }

    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.selectableText = true;
        state.multiLine = true;
        state.readOnly = Control().IsReadOnly();
        state.editable = !Control().IsReadOnly();
        return state;
    }
    QString text(QAccessible::Text kind) const override {
        return kind == QAccessible::Value ? TextOf({{}, Lines().End()}) : QAccessibleWidget::text(kind);
    }

    QString text(int start, int end) const override { return TextOf(SpanOf(start, end)); }
    int characterCount() const override { return OffsetOf(Control(), Lines().End()); }
    int cursorPosition() const override { return OffsetOf(Control(), Control().Caret().Position()); }
    void setCursorPosition(int offset) override {
        Control().Caret().MoveTo(PositionOf(offset), MoveMode::Plain);
    }
    void scrollToSubstring(int start, int) override { Control().View().ScrollTo(PositionOf(start)); }

    QString textAtOffset(int offset, QAccessible::TextBoundaryType unit, int* start,
                         int* end) const override {
        return Report(UnitAt(PositionOf(offset), unit), start, end);
    }
    // Steps to one character before the unit at the offset and takes the unit there. With the
    // lines "ab" and "cd", offset 4 and paragraph units, the unit starts at 3, offset 2 is still
    // in the first line, and 0 to 3 is reported.
    QString textBeforeOffset(int offset, QAccessible::TextBoundaryType unit, int* start,
                             int* end) const override {
        const int before = OffsetOf(Control(), UnitAt(PositionOf(offset), unit).start) - 1;
        // The test comes before the conversion, because PositionOf would take -1 for the end of
        // the text.
        return Report(before < 0 ? TextSpan{} : UnitAt(PositionOf(before), unit), start, end);
    }
    QString textAfterOffset(int offset, QAccessible::TextBoundaryType unit, int* start,
                            int* end) const override {
        const TextPos after = UnitAt(PositionOf(offset), unit).end;
        // At the end of the text, UnitAt would return the last line again for line units, so an
        // empty range is given instead.
        return Report(after == Lines().End() ? TextSpan{after, after} : UnitAt(after, unit), start, end);
    }
    QString attributes(int offset, int* start, int* end) const override {
        const TextPos position = PositionOf(offset);
        const auto mark = Control().Editor().Spelling().MarkAt(position);
        // The mark counts only if the position is before its end: a mark with start 4 and length 3
        // covers columns 4 to 6, not 7.
        const bool marked = mark && position.column < mark->start + mark->length;
        Report(marked ? TextSpan::OnLine(position.line, mark->start, mark->start + mark->length)
                      : UnitAt(position, QAccessible::WordBoundary),
               start, end);
        return marked ? QStringLiteral("invalid:spelling;") : QString();
    }

    QRect characterRect(int offset) const override {
        const auto cell = Control().View().PositionToRect(PositionOf(offset));
        return cell ? cell->translated(Control().viewport()->mapToGlobal(QPoint())) : QRect();
    }
    int offsetAtPoint(const QPoint& point) const override {
        const EditView::Hit hit =
            Control().View().PointToPosition(Control().viewport()->mapFromGlobal(point));
        return hit.onText ? OffsetOf(Control(), hit.character) : -1;
    }

    int selectionCount() const override {
        return static_cast<int>(Control().Caret().GetSortedSelections().size());
    }
    void selection(int index, int* start, int* end) const override {
        const std::vector<TMETextSelection> selections = Control().Caret().GetSortedSelections();
        const TextSpan span =
            index >= 0 && index < std::ssize(selections) ? selections[index].Span() : TextSpan{};
        *start = OffsetOf(Control(), span.start);
        *end = OffsetOf(Control(), span.end);
    }
    void addSelection(int start, int end) override { setSelection(selectionCount(), start, end); }
    void removeSelection(int index) override { setSelection(index, 0, 0); }
    void setSelection(int index, int start, int end) override {
        std::vector<TMETextSelection> selections = Control().Caret().GetSortedSelections();
        // An index outside the list means append: with two selections, index 7 becomes 2 and the
        // list grows to three. addSelection relies on this.
        if (index < 0 || index >= std::ssize(selections)) index = static_cast<int>(selections.size());
        selections.resize(std::max<std::size_t>(selections.size(), index + 1));
        selections[index] = {SelectionKind::Stream, PositionOf(start), PositionOf(end)};
        Control().Caret().SetSelections(std::move(selections));
        // What is typed next replaces only a selection that the caret is at.
        if (start != end) Control().Caret().SetPosition(PositionOf(end));
    }

    void deleteText(int start, int end) override { replaceText(start, end, {}); }
    void insertText(int offset, const QString& text) override { replaceText(offset, offset, text); }
    void replaceText(int start, int end, const QString& text) override {
        Control().Editor().ReplaceText(SpanOf(start, end), ViewOf(text));
    }

private:
    TPlainEdW& Control() const { return *static_cast<TPlainEdW*>(widget()); }
    const TStdTextProcessor& Lines() const { return Control().Lines(); }
    // An offset of -1 means the end of the text.
    TextPos PositionOf(int offset) const {
        return offset < 0 ? Lines().End() : Lines().PositionFromOffset(offset, 1);
    }
    TextSpan SpanOf(int start, int end) const { return {PositionOf(start), PositionOf(end)}; }
    QString TextOf(TextSpan span) const { return ToQString(Lines().GetTextRange(span)); }

    QString Report(TextSpan span, int* start, int* end) const {
        *start = OffsetOf(Control(), span.start);
        *end = OffsetOf(Control(), span.end);
        return TextOf(span);
    }

    // Qt's own implementation would copy the whole text for every question.
    TextSpan UnitAt(TextPos position, QAccessible::TextBoundaryType unit) const {
        const std::u16string_view line = Lines().GetLine(position.line);
        const TextPos nextLine = Lines().Clamp({position.line + 1, 0});
        const int column = CharacterStart(line, position.column);
        // Past the last column the character is the line break, which runs to the start of the
        // next line.
        const TextSpan character = column < Length(line)
                                       ? TextSpan::OnLine(position.line, column, NextColumn(line, column))
                                       : TextSpan{position, nextLine};
        if (unit == QAccessible::CharBoundary) return character;
        if (unit == QAccessible::NoBoundary) return {{}, Lines().End()};
        if (unit == QAccessible::WordBoundary) {
            const TextSpan word = Lines().GetWordAt(position);
            // A word that ends at or before the position does not cover it, so the character there
            // is the unit instead.
            return word.end > position ? word : character;
        }
        // Only LineBoundary follows the rows on screen, which depend on wrapping; sentences and
        // paragraphs both become whole lines of the text.
        const TextSpan row = unit == QAccessible::LineBoundary
                                 ? Control().View().RowAt(position)
                                 : TextSpan::OnLine(position.line, 0, Length(line));
        // A row that reaches the end of its line takes in the line break, so the next unit starts
        // where this one ends. A wrapped row that stops earlier keeps its own end.
        return {row.start, row.end.column == Length(line) ? nextLine : row.end};
    }
};

// Qt offers objects of other classes here too; null leaves them to other factories.
QAccessibleInterface* MakeAccessible(const QString&, QObject* object) {
    auto* control = qobject_cast<TPlainEdW*>(object);
    return control ? new TextAccessible(*control) : nullptr;
}

template <class Event, class... Arguments>
void Send(TPlainEdW& control, Arguments... arguments) {
    Event event(&control, arguments...);
    QAccessible::updateAccessibility(&event);
}

}

AccessibleEvents::AccessibleEvents(TPlainEdW& control, const TStdTextProcessor& text)
    : TEditTextNotificator(text), control_(control) {
    QAccessible::installFactory(MakeAccessible); // Qt ignores a factory that it already has
}

// Runs after the text has changed, so the new text is read from text_ while the removed text comes
// with the change. The start offset suits both events, since nothing before it has changed.
// Changes 1 to 16 are sent, later ones only counted.
void AccessibleEvents::TextReplaced(const TextChange& change) {
    if (!QAccessible::isActive() || ++changes_ > kMaxReportedChanges) return;
    const int offset = OffsetOf(control_, change.start);
    if (!change.removed.empty())
        Send<QAccessibleTextRemoveEvent>(control_, offset, ToQString(change.removed));
    if (change.newEnd != change.start)
        Send<QAccessibleTextInsertEvent>(control_, offset,
                                         ToQString(text_.GetTextRange({change.start, change.newEnd})));
}

// Puts the count over the limit, so ChangesEnded reports the whole text however few changes there
// were.
void AccessibleEvents::TextReset() { changes_ = kMaxReportedChanges + 1; }

void AccessibleEvents::ChangesEnded() {
    // The count is cleared even with no screen reader active, so the next series starts from zero.
    // The old text is not kept and is passed as empty.
    if (std::exchange(changes_, 0) > kMaxReportedChanges && QAccessible::isActive())
        Send<QAccessibleTextUpdateEvent>(control_, 0, QString(),
                                         ToQString(text_.GetTextRange({{}, text_.End()})));
}

void AccessibleEvents::CaretMoved() {
    if (QAccessible::isActive())
        Send<QAccessibleTextCursorEvent>(control_, OffsetOf(control_, control_.Caret().Position()));
}

void AccessibleEvents::SelectionChanged() {
    if (!QAccessible::isActive()) return;
    const std::vector<TMETextSelection> selections = control_.Caret().GetSortedSelections();
    const TextPos caret = control_.Caret().Position();
    // The event carries one range, so the first selection stands for all of them; with none, an
    // empty range at the caret is sent.
    const TextSpan span = selections.empty() ? TextSpan{caret, caret} : selections.front().Span();
    Send<QAccessibleTextSelectionEvent>(control_, OffsetOf(control_, span.start),
                                        OffsetOf(control_, span.end));
}

}
