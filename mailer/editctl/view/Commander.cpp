#include "editctl/view/Commander.h"

#include <QGuiApplication>
#include <QKeyEvent>
#include <QPointer>

#include "core/Ascii.h"
#include "editctl/view/KeyTable.h"
#include "editctl/view/PlainEd.h"
#include "editctl/view/TextTransfer.h"
#include "ui/base/LatinKey.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::editctl {

namespace {

struct Call {
    TPlainEdW& control;
    TextTransfer& transfer;
    const QStringList& params;
    Qt::KeyboardModifiers keys;
};

// A reader goes on from the rows in view, even if the text was scrolled away from the caret.
void BringReaderCaret(const Call& call, bool toLastRow = false) {
    if (!call.control.IsReadOnly() || call.keys.testFlag(Qt::ShiftModifier)) return;
    EditView& view = call.control.View();
    const QRect text = view.GetTextRect();
    const std::optional<QRect> caret = view.PositionToRect(call.control.Caret().Position());
    if (caret && caret->top() <= text.bottom() && caret->bottom() >= text.top()) return;
    const QPoint start = toLastRow ? text.bottomLeft() : text.topLeft();
    call.control.Caret().SetPosition(view.PointToPosition(start).nearest);
}

// Shift extends the selection. For most moves Shift with Alt makes it a rectangle.
MoveMode BeginMove(const Call& call, bool maySelectColumn = true) {
    if (!call.keys.testFlag(Qt::ShiftModifier)) return MoveMode::Plain;
    if (maySelectColumn && call.keys.testFlag(Qt::AltModifier))
        call.control.Caret().SetSelectionKind(SelectionKind::Column);
    return MoveMode::Extend;
}

template <CaretMove move>
void Move(const Call& call) {
    const TMETextCaret::Freeze freeze(call.control.Caret());
    BringReaderCaret(call, move == CaretMove::Down);
    call.control.Caret().Move(move, BeginMove(call, move <= CaretMove::WordRight));
}

template <int direction>
void MovePage(const Call& call) {
    TMETextCaret& caret = call.control.Caret();
    const TMETextCaret::Freeze freeze(caret);
    BringReaderCaret(call);
    caret.MoveRows(direction * call.control.View().RowsInPage(), BeginMove(call));
    call.control.View().ScrollPages(direction);
}

template <SelectionKind kind>
void SetKind(const Call& call) {
    call.control.Caret().SetSelectionKind(kind);
}

template <EditOption option, bool on>
void SetOption(const Call& call) {
    call.control.SetOption(option, on);
}

void StraightTyping(const Call& call) {
    call.control.SetOption(EditOption::AutoFormat, false);
    call.control.SetOption(EditOption::AutoWrap, false);
}

void SelectWord(const Call& call) {
    TMETextCaret& caret = call.control.Caret();
    if (const TextSpan word = call.control.Lines().GetWordAt(caret.Position()); !word.IsEmpty())
        caret.Select(word);
}

void SelectLine(const Call& call) {
    const int line = call.control.Caret().Position().line;
    call.control.Caret().Select({{line, 0}, call.control.Lines().LineEnd(line)}, SelectionKind::Lines);
}

// Ctrl+Y redoes in most programs. Deleting a line after an undo would lose the undone text for good. Nor may
// the key delete one if it is pressed once more than there is to redo, or if "Undo" has only moved the caret.
void RedoOrDeleteLine(const Call& call) {
    if (call.control.CanRedo())
        call.control.Redo();
    else if (!call.control.Editor().HasJustUsedHistory())
        call.control.ExecCommand("DeleteLine");
}

template <bool replace>
void StartSearch(const Call& call) {
    emit call.control.StartSearch(replace, call.control.GetSearchText(true));
}

template <FindStep step>
void Find(const Call& call) {
    if (const Result<bool> found = call.control.Search().FindMatch(step); !found)
        ShowError(&call.control, found.error());
}

template <bool reads>
void ExchangeBlock(const Call& call) {
    const QPointer<TPlainEdW> control(&call.control);
    if (reads && control->IsReadOnly()) return;
    if (reads)
        emit control->BlockRead();
    else
        emit control->BlockWrite();
    if (control) control->setFocus();
}

struct ControlCommand {
    std::string_view name;
    void (*run)(const Call&);
};

// The commands that need the control. All others change the text and are TextEditor's.
constexpr ControlCommand kCommands[] = {
    {"MoveUp", Move<CaretMove::Up>},
    {"MoveDown", Move<CaretMove::Down>},
    {"MoveLeft", Move<CaretMove::Left>},
    {"MoveRight", Move<CaretMove::Right>},
    {"MoveWordLeft", Move<CaretMove::WordLeft>},
    {"MoveWordRight", Move<CaretMove::WordRight>},
    {"MoveTextStart", Move<CaretMove::TextStart>},
    {"MoveTextEnd", Move<CaretMove::TextEnd>},
    {"MoveHome", Move<CaretMove::LineStart>},
    {"MoveEnd", Move<CaretMove::LineEnd>},
    {"MovePageUp", MovePage<-1>},
    {"MovePageDown", MovePage<1>},
    {"ScrollUp", [](const Call& call) { call.control.View().ScrollRows(-1); }},
    {"ScrollDown", [](const Call& call) { call.control.View().ScrollRows(1); }},
    {"ScrollLeft",
     [](const Call& call) { call.control.View().SetHScroll(call.control.View().HScroll() - 1); }},
    {"ScrollRight",
     [](const Call& call) { call.control.View().SetHScroll(call.control.View().HScroll() + 1); }},
    {"ScrollPageUp", [](const Call& call) { call.control.View().ScrollPages(-1); }},
    {"ScrollPageDown", [](const Call& call) { call.control.View().ScrollPages(1); }},
    {"StreamSelection", SetKind<SelectionKind::Stream>},
    {"LineSelection", SetKind<SelectionKind::Lines>},
    {"ColumnSelection", SetKind<SelectionKind::Column>},
    {"PersistentSelection", SetOption<EditOption::PersistentSelection, true>},
    {"AutohideSelection", SetOption<EditOption::PersistentSelection, false>},
    {"ToggleSelection", [](const Call& call) { call.control.Caret().ToggleSelections(); }},
    {"SelectWord", SelectWord},
    {"SelectLine", SelectLine},
    {"SelectAll", [](const Call& call) { call.control.Caret().SelectAll(false); }},
    {"MarkSelectionStart", [](const Call& call) { call.control.Caret().MarkSelection(true); }},
    {"MarkSelectionEnd", [](const Call& call) { call.control.Caret().MarkSelection(false); }},
    {"NewSelection", [](const Call&) {}},
    {"AutoFormat", SetOption<EditOption::AutoFormat, true>},
    {"AutoFormatJustify", SetOption<EditOption::Justify, true>},
    {"AutoFormatNoJustify", SetOption<EditOption::Justify, false>},
    {"AutoWrap", SetOption<EditOption::AutoWrap, true>},
    {"StraightTyping", StraightTyping},
    {"Undo", [](const Call& call) { call.control.Undo(); }},
    {"Redo", [](const Call& call) { call.control.Redo(); }},
    {"RedoOrDeleteLine", RedoOrDeleteLine},
    {"Cut", [](const Call& call) { call.control.CutToClipboard(); }},
    {"Copy", [](const Call& call) { call.control.CopyToClipboard(); }},
    {"Paste", [](const Call& call) { call.control.PasteFromClipboard(); }},
    {"PasteQuoted", [](const Call& call) { call.transfer.PasteQuoted(call.params.value(0)); }},
    {"PasteFormatted", [](const Call& call) { call.transfer.PasteFormatted(); }},
    {"Insert", [](const Call& call) { call.control.SetOverwriteMode(!call.control.IsOverwriteMode()); }},
    {"StartSearch", StartSearch<false>},
    {"StartReplace", StartSearch<true>},
    {"FindNext", Find<FindStep::Next>},
    {"FindPrev", Find<FindStep::Previous>},
    {"BlockRead", ExchangeBlock<true>},
    {"BlockWrite", ExchangeBlock<false>},
};

bool IsModifierKey(int key) {
    return key == Qt::Key_Shift || key == Qt::Key_Control || key == Qt::Key_Alt || key == Qt::Key_AltGr ||
           key == Qt::Key_Meta;
}

const TEditKeyMacroRecord* FindKey(const QKeyEvent& event) {
    const auto key = event.key() == Qt::Key_Enter ? Qt::Key_Return : LatinKeyOf(event);
    Qt::KeyboardModifiers keys = event.modifiers() & ~(Qt::KeypadModifier | Qt::GroupSwitchModifier);
    // The move commands read Shift and Alt themselves.
    if (key >= Qt::Key_Home && key <= Qt::Key_PageDown && keys.testFlag(Qt::ShiftModifier))
        keys &= ~(Qt::ShiftModifier | Qt::AltModifier);
    // On some keyboards these characters need Shift.
    if (key == Qt::Key_Slash || (key >= Qt::Key_BracketLeft && key <= Qt::Key_BracketRight))
        keys &= ~Qt::ShiftModifier;
    const auto* found = std::ranges::find(kKeyTable, QKeyCombination(keys, key), &TEditKeyMacroRecord::first);
    return found != std::end(kKeyTable) ? found : nullptr;
}

}

bool TStdTextCommander::ExecCommand(std::string_view name, const QStringList& params) {
    const Qt::KeyboardModifiers keys =
        std::exchange(keyModifiers_, std::nullopt).value_or(QGuiApplication::keyboardModifiers());
    for (const ControlCommand& command : kCommands) {
        if (!EqualNoCase(command.name, name)) continue;
        command.run({control_, transfer_, params, keys});
        return true;
    }
    std::vector<std::u16string> texts;
    for (const QString& param : params) texts.push_back(param.toStdU16String());
    return control_.Editor().ExecCommand(name, texts);
}

std::optional<std::string_view> TStdTextCommander::TranslateKey(const QKeyEvent& event) {
    constexpr std::string_view kNoCommand;
    if (firstKey_) {
        if (IsModifierKey(event.key())) return kNoCommand;
        const QKeyCombination first = *std::exchange(firstKey_, std::nullopt);
        if (event.modifiers() & ~Qt::ControlModifier) return kNoCommand;
        for (const TwoKeyRecord& record : kTwoKeyTable)
            if (record.first == first && record.second == LatinKeyOf(event)) return record.command;
        return kNoCommand;
    }
    if (const TEditKeyMacroRecord* record = FindKey(event)) {
        keyModifiers_ = event.modifiers();
        return record->command;
    }
    const QKeyCombination pressed(event.modifiers(), LatinKeyOf(event));
    if (std::ranges::count(kTwoKeyTable, pressed, &TwoKeyRecord::first) == 0) return std::nullopt;
    firstKey_ = pressed;
    return kNoCommand;
}

bool TStdTextCommander::ClaimsKey(const QKeyEvent& event) const {
    if (firstKey_) return true;
    const TEditKeyMacroRecord* record = FindKey(event);
    if (!record) return false;
    return record->claim == KeyClaim::Always ||
           (record->claim == KeyClaim::WhenWritable && !control_.IsReadOnly());
}

}
