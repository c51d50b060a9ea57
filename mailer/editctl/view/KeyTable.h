#pragma once

#include <QKeyCombination>
#include <string_view>

namespace mailer::editctl {

// The keys that keep their meaning in the control when its window has the same shortcut.
enum class KeyClaim { Never, WhenWritable, Always };

struct TEditKeyMacroRecord {
    QKeyCombination first;
    std::string_view command;
    KeyClaim claim = KeyClaim::Never;
};

struct TwoKeyRecord {
    QKeyCombination first;
    Qt::Key second; // with or without Ctrl
    std::string_view command;
};

inline constexpr TEditKeyMacroRecord kKeyTable[] = {
    {Qt::Key_Up, "MoveUp", KeyClaim::Always},
    {Qt::Key_Down, "MoveDown", KeyClaim::Always},
    {Qt::Key_Left, "MoveLeft", KeyClaim::Always},
    {Qt::Key_Right, "MoveRight", KeyClaim::Always},
    {Qt::CTRL | Qt::Key_Left, "MoveWordLeft", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_Right, "MoveWordRight", KeyClaim::WhenWritable},
    {Qt::Key_Home, "MoveHome", KeyClaim::Always},
    {Qt::Key_End, "MoveEnd", KeyClaim::Always},
    {Qt::CTRL | Qt::Key_Home, "MoveTextStart", KeyClaim::Always},
    {Qt::CTRL | Qt::Key_End, "MoveTextEnd", KeyClaim::Always},
    {Qt::Key_PageDown, "MovePageDown", KeyClaim::Always},
    {Qt::Key_PageUp, "MovePageUp", KeyClaim::Always},
    {Qt::CTRL | Qt::Key_PageDown, "MoveTextEnd"},
    {Qt::CTRL | Qt::Key_PageUp, "MoveTextStart"},
    {Qt::Key_Delete, "Delete", KeyClaim::WhenWritable},
    {Qt::Key_Backspace, "DeleteBack", KeyClaim::WhenWritable},
    {Qt::SHIFT | Qt::Key_Backspace, "DeleteBack", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_Delete, "DeleteWordRight", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_T, "DeleteWordRight"},
    {Qt::CTRL | Qt::Key_Backspace, "DeleteWordLeft", KeyClaim::WhenWritable},
    {Qt::ALT | Qt::Key_Up, "ScrollUp"},
    {Qt::ALT | Qt::Key_Down, "ScrollDown"},
    {Qt::ALT | Qt::Key_Left, "ScrollLeft"},
    {Qt::ALT | Qt::Key_Right, "ScrollRight"},
    {Qt::ALT | Qt::Key_PageDown, "ScrollPageDown"},
    {Qt::ALT | Qt::Key_PageUp, "ScrollPageUp"},
    {Qt::ALT | Qt::Key_Backspace, "Undo", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_Z, "Undo", KeyClaim::WhenWritable},
    {Qt::ALT | Qt::SHIFT | Qt::Key_Backspace, "Redo", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_Z, "Redo", KeyClaim::WhenWritable},
    {Qt::Key_Insert, "Insert", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_Y, "RedoOrDeleteLine"},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_Delete, "DeleteToEoln", KeyClaim::WhenWritable},
    {Qt::Key_Return, "LineCR", KeyClaim::WhenWritable},
    {Qt::SHIFT | Qt::Key_Return, "LineCR", KeyClaim::WhenWritable},
    {Qt::Key_Tab, "Tab"},
    {Qt::ALT | Qt::Key_L, "FormatLeft", KeyClaim::WhenWritable},
    {Qt::ALT | Qt::Key_R, "FormatRight", KeyClaim::WhenWritable},
    {Qt::ALT | Qt::Key_C, "FormatCentre", KeyClaim::WhenWritable},
    {Qt::ALT | Qt::Key_J, "FormatJustify", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_BracketLeft, "Uppercase"},
    {Qt::CTRL | Qt::Key_BracketRight, "Lowercase"},
    {Qt::CTRL | Qt::Key_Slash, "Capitalize"},
    {Qt::CTRL | Qt::Key_Backslash, "InvertCase"},
    {Qt::CTRL | Qt::Key_Insert, "Copy", KeyClaim::Always},
    {Qt::CTRL | Qt::Key_C, "Copy", KeyClaim::Always},
    {Qt::SHIFT | Qt::Key_Insert, "Paste", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_V, "Paste", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_V, "Paste"},
    {Qt::SHIFT | Qt::Key_Delete, "Cut", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_X, "Cut", KeyClaim::WhenWritable},
    {Qt::CTRL | Qt::Key_A, "SelectAll", KeyClaim::Always},
    {Qt::CTRL | Qt::Key_L, "FindNext"},
    {Qt::Key_F3, "FindNext"},
    {Qt::SHIFT | Qt::Key_F3, "FindPrev"},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_L, "FindPrev"},
    {Qt::CTRL | Qt::Key_F, "StartSearch"},
    {Qt::CTRL | Qt::Key_H, "StartReplace"},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_Equal, "Calculate"},
    {Qt::CTRL | Qt::SHIFT | Qt::Key_Plus, "Calculate"},
};

inline constexpr TwoKeyRecord kTwoKeyTable[] = {
    {Qt::CTRL | Qt::Key_O, Qt::Key_C, "ColumnSelection"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_F, "AutoFormat"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_J, "AutoFormatJustify"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_H, "AutohideSelection"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_K, "StreamSelection"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_L, "LineSelection"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_P, "PersistentSelection"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_Q, "StraightTyping"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_S, "AutoFormatNoJustify"},
    {Qt::CTRL | Qt::Key_O, Qt::Key_W, "AutoWrap"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_Y, "ClearSelection"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_I, "Indent"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_U, "Unindent"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_T, "SelectWord"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_B, "MarkSelectionStart"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_K, "MarkSelectionEnd"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_C, "CopySelection"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_V, "MoveSelection"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_N, "NewSelection"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_H, "ToggleSelection"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_S, "Sort"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_W, "BlockWrite"},
    {Qt::CTRL | Qt::Key_K, Qt::Key_R, "BlockRead"},
    {Qt::CTRL | Qt::Key_Q, Qt::Key_A, "StartReplace"},
};

}
