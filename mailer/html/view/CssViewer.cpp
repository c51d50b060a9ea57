#include "html/view/CssViewer.h"

#include <QAccessible>
#include <QApplication>
#include <QClipboard>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>

#include "html/layout/DocumentText.h"
#include "html/layout/HitTest.h"
#include "html/layout/HtmlWriter.h"
#include "html/view/DocumentPainter.h"
#include "html/view/FormControls.h"
#include "html/view/FormInput.h"
#include "html/view/QtValues.h"
#include "html/view/ViewAccessible.h"

// Text, selection, search and form values. CssViewerInput.cpp has the mouse, the keyboard and the links.
namespace mailer::html {
namespace {

constexpr int kCaretWidth = 2;
constexpr int kScrollMargin = 10;

// The format in which Windows programs, also under Wine or in a remote session, expect HTML.
QByteArray WithClipboardHeader(const QByteArray& html) {
    const auto header = [](qsizetype start, qsizetype end) {
        return QStringLiteral(
                   "Version:1.0\r\nStartHTML:%1\r\nEndHTML:%2\r\nStartFragment:%1\r\nEndFragment:%2\r\n")
            .arg(start, 10, 10, QChar(u'0'))
            .arg(end, 10, 10, QChar(u'0'))
            .toLatin1();
    };
    const qsizetype start = header(0, 0).size();
    return header(start, start + html.size()) + html + '\0';
}

}

TCssViewer::TCssViewer(bool isForPrint, QWidget* parent) : TDtdScreen(isForPrint, parent) {
    InstallViewAccessibility();
    setFocusPolicy(Qt::StrongFocus);
    connect(&autoScrollTimer_, &QTimer::timeout, this, &TCssViewer::AutoScroll);
    Controls().onButton = [this](const std::string& value) {
        const auto handler = onHotSpotClick;
        return handler && handler({.kind = HotSpot::Kind::Button, .href = value, .text = "button"});
    };
}

std::string TCssViewer::GetText() const { return GetRangeText(Document().Whole()); }
std::string TCssViewer::GetRangeText(TextRange range) const { return html::GetRangeText(Document(), range); }
int TCssViewer::GetTextLength() const { return Document().Length(); }

std::string TCssViewer::GetHtml(bool selectionOnly) const {
    if (selectionOnly && selection_.IsEmpty()) return {};
    return html::GetHtml(Document(), selectionOnly ? selection_ : Document().Whole());
}

void TCssViewer::SetSelection(int anchor, int active) {
    anchor = std::clamp(anchor, 0, GetTextLength());
    active = std::clamp(active, 0, GetTextLength());
    anchor_ = {anchor, anchor};
    unit_ = SelectionUnit::Character;
    Select({std::min(anchor, active), std::max(anchor, active)}, active);
}

void TCssViewer::Select(TextRange range, int caret) {
    if (noSelect_) range = {caret, caret};
    const bool changes = range != selection_ && !(range.IsEmpty() && selection_.IsEmpty());
    selection_ = range;
    caret_ = caret;
    caretColumn_.reset();
    viewport()->update();
    if (QAccessible::isActive()) {
        QAccessibleTextSelectionEvent event(this, range.start, range.end);
        event.setCursorPosition(caret);
        QAccessible::updateAccessibility(&event);
    }
    if (changes) emit SelectionChanged();
}

void TCssViewer::SelectAndShow(TextRange range) {
    range = range.Intersect(Document().Whole());
    ScrollIntoView(CaretRect(Document(), range.end), kScrollMargin);
    ScrollIntoView(CaretRect(Document(), range.start), kScrollMargin);
    SetSelection(range.start, range.end);
}

void TCssViewer::CopyToClipboard() const {
    const std::string text = ReplaceAll(GetSelText(), "\r\n", "\n");
    if (text.empty()) return;
    const QByteArray html = QByteArray::fromStdString(GetHtml(true));
    auto data = std::make_unique<QMimeData>();
    data->setText(ToQString(text));
    data->setHtml(QString::fromLatin1(html));
    data->setData(QStringLiteral("HTML Format"), WithClipboardHeader(html));
    QApplication::clipboard()->setMimeData(data.release());
}

void TCssViewer::SetNoSelect(bool noSelect) {
    noSelect_ = noSelect;
    Select(selection_, caret_);
}

void TCssViewer::SetCaretEnabled(bool isEnabled) {
    isCaretEnabled_ = isEnabled;
    viewport()->update();
}

int TCssViewer::PointToCharPos(QPoint point) const {
    return html::PointToCharPos(Document(), ToDocument(point));
}
QRect TCssViewer::CharPosToRect(int position) const { return ToViewport(CaretRect(Document(), position)); }
bool TCssViewer::FindText(std::string_view text, bool ignoresCase, bool wholeWords, bool marks) {
    SetFound(html::FindText(Document(), text, ignoresCase, wholeWords), marks);
    return text.empty() || !found_.empty();
}

Result<bool> TCssViewer::FindRegex(std::string_view pattern, bool isCaseSensitive, bool marks) {
    ClearFound();
    if (pattern.empty()) return true;
    auto found = html::FindRegex(Document(), pattern, isCaseSensitive);
    if (!found) return found.error();
    SetFound(std::move(*found), marks);
    return !found_.empty();
}

bool TCssViewer::GotoFound(FoundStep step) {
    if (found_.empty()) return false;
    auto result = step == FoundStep::Last ? found_.end() - 1 : found_.begin();
    if (step == FoundStep::Next) {
        // Without a selection, a result right at the caret is the next one.
        const int from = selection_.start + (selection_.IsEmpty() ? 0 : 1);
        result = std::ranges::lower_bound(found_, from, {}, &TextRange::start);
        if (result == found_.end()) result = found_.begin();
    } else if (step == FoundStep::Previous) {
        result = std::ranges::lower_bound(found_, selection_.start, {}, &TextRange::start);
        result = (result == found_.begin() ? found_.end() : result) - 1;
    }
    SelectAndShow(*result);
    return true;
}

void TCssViewer::ClearFound() { SetFound({}, false); }

void TCssViewer::SetFound(std::vector<TextRange> found, bool marks) {
    found_ = std::move(found);
    marksFound_ = marks;
    viewport()->update();
}

bool TCssViewer::ScrollToAnchor(std::string_view name) {
    const auto& anchors = Document().anchors;
    auto anchor = anchors.find(name);
    if (anchor == anchors.end() && name.starts_with('#')) anchor = anchors.find(name.substr(1));
    if (anchor == anchors.end()) return false;
    SetTextUpPos(CaretRect(Document(), anchor->second).y);
    return true;
}

std::vector<FormValue> TCssViewer::GetInputValues() const { return Controls().CollectFields(); }

std::optional<FormValue> TCssViewer::GetOnlySubmitButton() const { return Controls().OnlySubmitButton(); }

bool TCssViewer::SetInputValue(std::string_view name, std::string_view value) {
    const auto field = Controls().FindField(name);
    if (field) field->SetValue(ToQString(value));
    return field != nullptr;
}

void TCssViewer::HighlightInput(std::string_view name, const QColor& color) {
    if (const auto previous = Controls().FindField(highlightedInput_)) previous->SetHighlight({});
    highlightedInput_ = name;
    const auto field = Controls().FindField(name);
    if (!field || !color.isValid()) return;
    field->SetHighlight(color);
    for (const TFormatInline* item : Document().controls) {
        if (Controls().Fields()[item->control] == field)
            return SetFocusedStop(TabStop{item->range, -1, item->control});
    }
}

void TCssViewer::DocumentCleared() {
    selection_ = anchor_ = {};
    caret_ = 0;
    caretColumn_.reset();
    pressPoint_.reset();
    autoScrollTimer_.stop();
    found_.clear();
    focusedStop_.reset();
    focusFrame_.clear();
    highlightedInput_.clear();
    emit SelectionChanged();
}

void TCssViewer::LayoutChanged() {
    focusFrame_ = focusedStop_ ? RunRects(Document(), focusedStop_->range) : std::vector<Rect>();
}

void TCssViewer::Decorate(PaintJob& job) const {
    const QPalette::ColorGroup group = hasFocus() ? QPalette::Active : QPalette::Inactive;
    job.selection = selection_;
    job.selectionColor = palette().color(group, QPalette::Highlight);
    job.selectedTextColor = palette().color(group, QPalette::HighlightedText);
    if (marksFound_) job.found = found_;
    if (hasFocus()) job.focusFrame = focusFrame_;
}

void TCssViewer::paintEvent(QPaintEvent* event) {
    TDtdScreen::paintEvent(event);
    const TFormatInline* item = Document().ItemAt(std::min(caret_, GetTextLength() - 1));
    if (isBusy_ || !item || !hasFocus() || !HasCaret() || !selection_.IsEmpty() || focusedStop_) return;
    // Beside a picture the caret is only as high as text would be.
    const Rect line = CaretRect(Document(), caret_);
    const int height = std::min(line.height, item->font->height);
    const QRect place = ToViewport({line.x, line.Bottom() - height, 0, height});
    QPainter(viewport())
        .fillRect(place.x() - 1, place.y(), kCaretWidth, place.height(), ToQColor(item->TextStyle().color));
}

}
