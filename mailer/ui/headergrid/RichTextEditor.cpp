#include "ui/headergrid/RichTextEditor.h"

#include <QDragEnterEvent>
#include <QKeyEvent>
#include <QMimeData>
#include <QRegularExpression>
#include <QScrollBar>
#include <QUrl>
#include <algorithm>

#include "core/MailAddress.h"
#include "message/text/Links.h"
#include "ui/base/Colors.h"
#include "ui/base/TextDrag.h"

namespace mailer {

namespace {

// Returns whether one recipient ends where the other text, which begins with the next one, is inserted.
bool EndsRecipient(const QString& text, const QString& next) {
    static const QRegularExpression kBoundary(
        R"((?:>\h*\n\h*["<\p{L}\p{N}]|@[^\s<>(),;"@]+\h*\n\h*["\p{L}\p{N}][^,;]*@))");
    return (text + u'\n' + next).contains(kBoundary);
}

bool HasAddress(const QString& text) {
    static const QRegularExpression kAddress(R"([^\s<>"]@[^\s<>"])");
    return text.contains(kAddress);
}

// Replaces the Chinese and Japanese commas after addresses. Those in names stay.
QString WithPlainCommas(QString text) {
    static const QRegularExpression kComma(
        R"("(?:[^"\\]|\\.)*"(*SKIP)(*FAIL)|(>|@[^\s<>(),;"@，、；]+)\h*[，、；]\h*)");
    return text.replace(kComma, "\\1, ");
}

}

TXTRichTextEditor::TXTRichTextEditor(bool isAddressList, QWidget* parent)
    : QTextEdit(parent), isAddressList_(isAddressList), layout_(new ValueLayout(document(), isAddressList)) {
    document()->setDocumentLayout(layout_);
    setAcceptRichText(false);
    setFrameShape(NoFrame);
    setFocusPolicy(Qt::ClickFocus);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    viewport()->setAutoFillBackground(false);
    viewport()->setMouseTracking(true);
    connect(this, &QTextEdit::textChanged, this, [this] { setExtraSelections({}); });
}

QString TXTRichTextEditor::OnOneLine(QString text) const {
    static const QRegularExpression kOuterBreaks(R"(\A\v+|(?<!\v)\v+\z)"), kListBreak(R"([,;]?\h?\v[\v\h]*)");
    static const QRegularExpression kControls(R"(\v+|[\x00-\x1F\x7F])"),
        kReversing(R"([\x{202D}\x{202E}])"); // These could disguise an address.
    text.remove(kOuterBreaks).remove(kReversing);
    if (isAddressList_)
        text = QString::fromStdString(WithoutInvisible(text.toStdString())).replace(kListBreak, ", ");
    return text.replace(kControls, " ");
}

void TXTRichTextEditor::ReplaceText(const QString& text) {
    QTextCursor cursor = CursorOf({0, INT_MAX});
    cursor.insertText(OnOneLine(text));
    setTextCursor(cursor);
}

QTextCursor TXTRichTextEditor::CursorOf(TextSpan span) const {
    const int length = document()->characterCount() - 1;
    QTextCursor cursor(document());
    cursor.setPosition(std::clamp(span.start, 0, length));
    cursor.setPosition(std::clamp(span.end, 0, length), QTextCursor::KeepAnchor);
    return cursor;
}

TextSpan TXTRichTextEditor::Selection() const {
    return {textCursor().selectionStart(), textCursor().selectionEnd()};
}

void TXTRichTextEditor::SetSelection(int start, int end) {
    setTextCursor(CursorOf({start, end}));
    proposed_ = Selection();
}

void TXTRichTextEditor::MarkError(TextSpan span) {
    SetSelection(span.start, span.start);
    ExtraSelection mark{CursorOf(span), {}};
    QColor tint = ErrorColor(palette());
    mark.format.setForeground(tint);
    mark.format.setUnderlineStyle(QTextCharFormat::WaveUnderline);
    tint.setAlphaF(0.15f);
    mark.format.setBackground(tint);
    setExtraSelections({mark});
}

void TXTRichTextEditor::keyPressEvent(QKeyEvent* event) {
    // Qt would type the letter of Alt+I, which opens no menu, and the digit of Ctrl+Alt+1.
    const Qt::KeyboardModifiers commandKeys =
        event->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    const bool isCommand = commandKeys && commandKeys != Qt::ControlModifier;
    if (isCommand && !event->text().isEmpty() && event->text()[0].isPrint()) return event->ignore();
    // Qt would delete what is selected or follows. Other programs look for the recipient with Ctrl+K.
    const QKeyCombination key = event->keyCombination();
    if (key == (Qt::CTRL | Qt::Key_D) || key == (Qt::CTRL | Qt::Key_K)) return event->ignore();
    if (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter)
        return QTextEdit::keyPressEvent(event);
    const TextSpan link = isReadOnly() ? LinkAt(textCursor().position()) : TextSpan();
    event->setAccepted(!link.IsEmpty());
    Activate(link);
}

// Files and messages are left to the window, which attaches them. The program's own drags are not asked for
// their addresses, because that writes their files.
void TXTRichTextEditor::dragEnterEvent(QDragEnterEvent* event) {
    const QMimeData& data = *event->mimeData();
    if (data.hasUrls() && (event->source() || data.urls().value(0).isLocalFile())) return event->ignore();
    QTextEdit::dragEnterEvent(event);
}

// Extends the selection to the quoted name that it ends in, if any.
void TXTRichTextEditor::SelectQuotedName() {
    static const QRegularExpression kQuoted(R"("(?:[^"\\]|\\.)*")");
    const TextSpan selected = Selection();
    for (const QRegularExpressionMatch& name : kQuoted.globalMatch(Text()))
        if (name.capturedStart() < selected.end && selected.end < name.capturedEnd())
            SetSelection(std::min(selected.start, int(name.capturedStart())), int(name.capturedEnd()));
}

void TXTRichTextEditor::insertFromMimeData(const QMimeData* source) {
    static const QRegularExpression kLastSeparators(R"([,;\s]+\z)");
    if (isReadOnly()) return;
    QString text = OnOneLine(source->text());
    if (isAddressList_) {
        text = WithPlainCommas(text);
        // A recipient who is dropped on another one, or directly before or after it, stays a separate one.
        const TextSpan place = Selection(), other = LinkAt(place.start), rest = LinkAt(place.end);
        const bool hasAddress = HasAddress(text);
        if (place.IsEmpty() && place.start > other.start && hasAddress &&
            HasAddress(Text().mid(other.start, other.end - other.start)))
            SetSelection(other.end, other.end);
        // The letters for which a recipient was proposed are no part of the address that is pasted instead.
        if (!place.IsEmpty() && place == proposed_ && place.end == other.end && hasAddress)
            SetSelection(other.start, other.end);
        const bool replacesPart = !place.IsEmpty() && rest.start < place.end && place.end < rest.end;
        // An address between the quotes of a name would get no mail.
        if (replacesPart && hasAddress) SelectQuotedName();
        const QString before = Text().left(Selection().start), after = Text().mid(Selection().end);
        if (EndsRecipient(before, text)) text = QStringLiteral(", ") + text.trimmed();
        // Replacing only the name of a recipient leaves the address, which must not get the mail unasked.
        const bool isPartLeft = replacesPart || after.trimmed().startsWith(u'<');
        if (isPartLeft && hasAddress)
            text.remove(kLastSeparators);
        else if (!isPartLeft && EndsRecipient(text, after))
            text.append(QStringLiteral(", "));
    }
    insertPlainText(text);
}

QMimeData* TXTRichTextEditor::createMimeDataFromSelection() const {
    auto* data = new QMimeData;
    data->setText(SelectedText());
    return data;
}

TextSpan TXTRichTextEditor::LinkAt(int position) const {
    const QString text = Text();
    std::vector<TextSpan> links;
    if (isAddressList_)
        links = FindAddresses(text);
    else
        for (const TextRange& link : FindLinks(text.toStdU16String()))
            links.push_back({int(link.begin), int(link.end)});
    const auto found = std::ranges::upper_bound(links, position, {}, &TextSpan::end);
    return found != links.end() && found->start <= position ? *found : TextSpan();
}

TextSpan TXTRichTextEditor::LinkAt(const QMouseEvent& event) const {
    const QPointF point = event.position() + QPointF(0, verticalScrollBar()->value());
    return isReadOnly() ? LinkAt(layout_->hitTest(point, Qt::ExactHit)) : TextSpan();
}

void TXTRichTextEditor::SetHotLink(TextSpan link) {
    if (std::exchange(hotLink_, link) == link) return;
    ExtraSelection hot{CursorOf(link), {}};
    hot.format.setForeground(palette().link());
    hot.format.setFontUnderline(true);
    setExtraSelections({hot});
    viewport()->setCursor(link.IsEmpty() ? Qt::IBeamCursor : Qt::PointingHandCursor);
}

void TXTRichTextEditor::Activate(TextSpan link) {
    if (!link.IsEmpty()) emit LinkActivated(OnOneLine(CursorOf(link).selectedText()));
}

void TXTRichTextEditor::mouseMoveEvent(QMouseEvent* event) {
    MoveMouseInText(*this, [&] { QTextEdit::mouseMoveEvent(event); });
    SetHotLink(event->buttons() ? TextSpan() : LinkAt(*event));
}

void TXTRichTextEditor::mouseReleaseEvent(QMouseEvent* event) {
    QTextEdit::mouseReleaseEvent(event);
    if (isAddressList_ && event->button() == Qt::LeftButton && !textCursor().hasSelection())
        Activate(LinkAt(*event));
}

void TXTRichTextEditor::mouseDoubleClickEvent(QMouseEvent* event) {
    QTextEdit::mouseDoubleClickEvent(event);
    if (!isAddressList_ && event->button() == Qt::LeftButton) Activate(LinkAt(*event));
}

void TXTRichTextEditor::leaveEvent(QEvent*) { SetHotLink({}); }

void TXTRichTextEditor::focusOutEvent(QFocusEvent* event) {
    QTextEdit::focusOutEvent(event);
    // Only one field shows a selection. Menus and other windows leave it alone, since they may act on it.
    const Qt::FocusReason reason = event->reason();
    if (reason != Qt::PopupFocusReason && reason != Qt::ActiveWindowFocusReason &&
        reason != Qt::MenuBarFocusReason)
        SetSelection(Selection().end, Selection().end);
}

}
