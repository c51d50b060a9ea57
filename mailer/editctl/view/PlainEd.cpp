#include "editctl/view/PlainEd.h"

#include <QApplication>
#include <QPaintEvent>
#include <QScrollBar>
#include <QStyleHints>
#include <ranges>

#include "editctl/view/PlainEdParts.h"
#include "editctl/view/Utf16.h"
#include "ui/base/QuietScrollBar.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::editctl {

namespace {

// The caret then stays on, so that an idle program does not wake up.
constexpr int kBlinksAfterActivity = 20;

// A search dialog that started the command gets the focus back after a question or a message.
QWidget* OwnerOfBoxes(TPlainEdW& control) {
    QWidget* active = QApplication::activeWindow();
    return active ? active : &control;
}

std::vector<TPlainEdW*>& Controls() {
    static std::vector<TPlainEdW*> controls;
    return controls;
}

}

const std::vector<TPlainEdW*>& AllEditorControls() { return Controls(); }

TPlainEdW::Parts::Parts(TPlainEdW& owner) : control(owner) {
    blinkTimer.callOnTimeout([this] { Blink(); });
}

void TPlainEdW::Parts::LinesChanged() {
    view.RepaintChanges();
    accessible.ChangesEnded();
}

void TPlainEdW::Parts::HistoryChanged() {
    textChanged |= editor.GetModified();
    emit control.Changed();
}

void TPlainEdW::Parts::CaretMoved() {
    const TextPos caret = editor.Caret().Position();
    view.ScrollTo(caret, mouse.IsMovingCaret());
    RestartCaret();
    accessible.CaretMoved();
    if (control.hasFocus()) QGuiApplication::inputMethod()->update(Qt::ImQueryInput);
    emit control.CaretMoved(caret.line, caret.column);
}

void TPlainEdW::Parts::SelectionChanged() {
    RepaintAll();
    accessible.SelectionChanged();
    emit control.SelectionChanged();
}

void TPlainEdW::Parts::SelectionTypeChanged() { emit control.SelectionTypeChanged(); }

Answer TPlainEdW::Parts::Ask(const std::string& question) {
    return ShowConfirmation(OwnerOfBoxes(control), {.text = question,
                                                    .buttons = Buttons::YesNoCancel,
                                                    .icon = PromptIcon::Question,
                                                    .preset = Answer::No});
}

void TPlainEdW::Parts::ShowNotice(const std::string& message, bool isError) {
    ShowMessage(OwnerOfBoxes(control), QString::fromStdString(message),
                isError ? PromptIcon::Error : PromptIcon::Information);
}

void TPlainEdW::Parts::RestartCaret() {
    caretShown = control.hasFocus();
    const int line = editor.Caret().Position().line;
    if (const int old = std::exchange(caretLine, line); old != line) RepaintLine(old);
    RepaintLine(line);
    blinksLeft = kBlinksAfterActivity;
    const int flashTime = QGuiApplication::styleHints()->cursorFlashTime();
    if (caretShown && flashTime > 1)
        blinkTimer.start(flashTime / 2);
    else
        blinkTimer.stop();
}

void TPlainEdW::Parts::Blink() {
    caretShown = --blinksLeft % 2 == 0;
    if (blinksLeft == 0) blinkTimer.stop();
    RepaintLine(caretLine);
}

void TPlainEdW::Parts::UpdateWrapWidth() {
    LayoutRules rules = display.Rules();
    const int width = wraps ? view.GetTextRect().width() : 0;
    if (std::exchange(rules.wrapWidth, width) != width) {
        display.SetRules(std::move(rules));
        RepaintAll();
    }
    view.UpdateScrollBars();
}

void TPlainEdW::Parts::UpdateAccess() {
    editor.Spelling().SetSpellCheck(control.IsOnlineSpellingActive());
    control.viewport()->setAcceptDrops(!editor.IsReadOnly());
    control.setAttribute(Qt::WA_InputMethodEnabled, !editor.IsReadOnly());
}

TPlainEdW::TPlainEdW(QWidget* parent) : QAbstractScrollArea(parent) {
    // Events that arrive before the parts exist need no handling, so the widget is set up first.
    setFrameShape(NoFrame);
    setVerticalScrollBar(new QuietScrollBar(Qt::Vertical));
    setFocusPolicy(Qt::StrongFocus);
    setInputMethodHints(Qt::ImhMultiLine);
    viewport()->setCursor(Qt::IBeamCursor);
    viewport()->setMouseTracking(true);
    viewport()->setAttribute(Qt::WA_OpaquePaintEvent);
    parts_ = std::make_unique<Parts>(*this);
    AddCommander(std::make_unique<TStdTextCommander>(*this, parts_->transfer));
    SetStyleProvider(std::make_shared<TStdStyleProvider>());
    parts_->UpdateAccess();
    Controls().push_back(this);
}

TPlainEdW::~TPlainEdW() { std::erase(Controls(), this); }

TextEditor& TPlainEdW::Editor() { return parts_->editor; }
const TextEditor& TPlainEdW::Editor() const { return parts_->editor; }
EditView& TPlainEdW::View() { return parts_->view; }
TDropTarget& TPlainEdW::GetTextTarget() { return parts_->transfer.Target(); }

TWEmailTextStrings& TPlainEdW::UseEmailText() {
    auto strings = std::make_unique<TWEmailTextStrings>();
    TWEmailTextStrings& installed = *strings;
    Editor().SetStrings(std::move(strings));
    return installed;
}

void TPlainEdW::SetStyleProvider(std::shared_ptr<const TStdStyleProvider> provider) {
    if (provider && std::exchange(parts_->provider, provider) != provider) ResetStyles();
}

void TPlainEdW::ResetStyles() {
    LayoutRules rules = parts_->display.Rules();
    rules.look = parts_->provider->GetLook(*this);
    parts_->display.SetRules(std::move(rules));
    View().UpdateScrollBars();
    viewport()->update();
}

void TPlainEdW::SetWordWrap(bool on) {
    parts_->wraps = on;
    if (on) SetReadOnly(true);
    // A bar that came and went would change the width, and with it the height that it depends on.
    setVerticalScrollBarPolicy(on ? Qt::ScrollBarAlwaysOn : Qt::ScrollBarAsNeeded);
    parts_->UpdateWrapWidth();
}

void TPlainEdW::SetReadOnly(bool on) {
    Editor().SetReadOnly(on);
    parts_->UpdateAccess();
}

void TPlainEdW::SetOption(EditOption option, bool on) {
    Editor().SetOption(option, on);
    parts_->RestartCaret();
}

void TPlainEdW::SetOverwriteMode(bool on) {
    if (on == IsOverwriteMode()) return;
    Editor().SetOverwriteMode(on);
    parts_->RestartCaret();
    emit OverwriteModeChanged();
}

void TPlainEdW::SetPopupMenu(QMenu* menu) { parts_->popupMenu = menu; }

QString TPlainEdW::GetText() const { return ToQString(Lines().GetTextRange({{}, Lines().End()}, u"\r\n")); }

void TPlainEdW::SetText(QStringView text) {
    parts_->textChanged = false;
    parts_->composition = {};
    Editor().SetText(ViewOf(text));
}

void TPlainEdW::AppendText(QStringView text) {
    const bool follows = verticalScrollBar()->value() == verticalScrollBar()->maximum();
    const int top = verticalScrollBar()->value(), left = View().HScroll();
    Editor().AppendText(ViewOf(text));
    verticalScrollBar()->setValue(follows ? verticalScrollBar()->maximum() : top);
    View().SetHScroll(left);
}

void TPlainEdW::InsertText(QStringView text) { Editor().InsertText(ViewOf(text)); }

void TPlainEdW::InsertQuoted(QStringView text, QStringView initials) {
    Editor().InsertQuoted(ViewOf(text), ViewOf(initials));
}

void TPlainEdW::SetCaretToCharIndex(qsizetype index) {
    Caret().ClearSelections();
    Caret().MoveTo(Lines().PositionFromOffset(index, 2), MoveMode::Plain);
}

QString TPlainEdW::GetSelText() const { return ToQString(Editor().Caret().GetSelectedText()); }

QString TPlainEdW::GetSearchText(bool stripBreaks, bool remove) {
    if (HasSelection()) {
        QString text = GetSelText();
        if (stripBreaks) text.remove(u'\r').remove(u'\n');
        if (remove) ExecCommand("ClearSelection");
        return text;
    }
    const TextSpan span = Lines().GetWordAt(Caret().Position());
    const QString word = ToQString(Lines().GetTextRange(span));
    if (remove && !word.isEmpty())
        ExecCommand("DeleteChunk", {QString::number(span.start.line), QString::number(span.start.column),
                                    QString::number(word.size())});
    return word;
}

QString TPlainEdW::GetLinkAt(bool useMouse) {
    const EditView::Hit hit = View().PointToPosition(viewport()->mapFromGlobal(QCursor::pos()));
    return ToQString(Lines().GetLinkAt(useMouse && hit.onText ? hit.character : Caret().Position()));
}

bool TPlainEdW::ExecCommand(std::string_view name, const QStringList& params) {
    for (const auto& commander : parts_->commanders | std::views::reverse)
        if (commander->ExecCommand(name, params)) return true;
    return false;
}

void TPlainEdW::AddCommander(std::unique_ptr<TEditTextCommander> commander) {
    parts_->commanders.push_back(std::move(commander));
}

bool TPlainEdW::GetTextChanged() const { return parts_->textChanged; }
void TPlainEdW::SetTextChanged(bool changed) { parts_->textChanged = changed; }

bool TPlainEdW::CanPaste() const { return !IsReadOnly(); }
void TPlainEdW::CopyToClipboard() { parts_->transfer.Copy(QClipboard::Clipboard); }
void TPlainEdW::PasteFromClipboard() { parts_->transfer.Paste(); }

void TPlainEdW::CutToClipboard() {
    if (IsReadOnly() || !HasSelection()) return;
    CopyToClipboard();
    ExecCommand("ClearSelection");
}

void TPlainEdW::SetOnlineSpelling(bool wanted) {
    parts_->spellingWanted = wanted;
    parts_->UpdateAccess();
}

bool TPlainEdW::IsOnlineSpellingActive() const { return parts_->spellingWanted && !IsReadOnly(); }

QString TPlainEdW::GetMisspelledWordAt(TextPos position) const {
    const auto mark = Editor().Spelling().MarkAt(position);
    if (!mark) return {};
    return ToQString(
        Lines().GetTextRange(TextSpan::OnLine(position.line, mark->start, mark->start + mark->length)));
}

void TPlainEdW::changeEvent(QEvent* event) {
    QAbstractScrollArea::changeEvent(event);
    const QEvent::Type type = event->type();
    if (parts_ &&
        (type == QEvent::FontChange || type == QEvent::PaletteChange || type == QEvent::EnabledChange))
        ResetStyles();
}

void TPlainEdW::resizeEvent(QResizeEvent* event) {
    if (!parts_) return;
    parts_->UpdateWrapWidth();
    // A caret that was placed before the control had its size must still be in view.
    if (!event->oldSize().isValid() && Caret().Position() != TextPos{}) {
        View().SetTopLine(0);
        View().SetHScroll(0);
        View().ScrollTo(Caret().Position());
    }
}

void TPlainEdW::scrollContentsBy(int, int) { View().FollowScrollBars(); }

void TPlainEdW::paintEvent(QPaintEvent* event) {
    QPalette colors = palette();
    colors.setCurrentColorGroup(hasFocus() ? QPalette::Active : QPalette::Inactive);
    QPainter painter(viewport());
    TextPainter{Editor(),
                parts_->display,
                View(),
                colors,
                parts_->composition,
                parts_->caretShown,
                parts_->transfer.DropMarker()}
        .Paint(painter, event->rect());
}

void TPlainEdW::focusInEvent(QFocusEvent* event) {
    parts_->mouse.NoteFocus(event->reason());
    parts_->RestartCaret();
    viewport()->update();
}

void TPlainEdW::focusOutEvent(QFocusEvent*) {
    Editor().Spelling().FlushDeferredSpellCheck();
    parts_->RestartCaret();
    viewport()->update();
}

}
