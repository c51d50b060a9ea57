#pragma once

#include <QMenu>
#include <QPointer>
#include <QTimer>

#include "editctl/view/Commander.h"
#include "editctl/view/MouseInput.h"
#include "editctl/view/PlainEd.h"
#include "editctl/view/TextAccessible.h"
#include "editctl/view/TextPainter.h"
#include "editctl/view/TextTransfer.h"

namespace mailer::editctl {

// What a TPlainEdW consists of, and how it reacts to its editor. For the control's own source files only.
struct TPlainEdW::Parts final : EditorHost {
    explicit Parts(TPlainEdW& owner);

    void LinesChanged() override;
    void HistoryChanged() override;
    void CaretMoved() override;
    void SelectionChanged() override;
    void SelectionTypeChanged() override;
    void RepaintLine(int line) override { view.RepaintLine(line); }
    void RepaintAll() override { control.viewport()->update(); }
    Answer Ask(const std::string& question) override;
    void ShowNotice(const std::string& message, bool isError) override;

    // Shows the caret at its present place and lets it blink from the beginning.
    void RestartCaret();
    void Blink();
    void UpdateWrapWidth();
    // Applies what depends on being read-only.
    void UpdateAccess();

    TPlainEdW& control;
    TStdTextProcessor text;
    TextDisplay display{text};
    TextEditor editor{text, display, *this};
    EditView view{control, text, display, editor.Caret()};
    AccessibleEvents accessible{control, text};
    TextTransfer transfer{control};
    MouseInput mouse{control, transfer};
    std::vector<std::unique_ptr<TEditTextCommander>> commanders;
    std::shared_ptr<const TStdStyleProvider> provider;
    QPointer<QMenu> popupMenu;
    Composition composition;

    QTimer blinkTimer;
    int blinksLeft = 0;
    bool caretShown = false;
    int caretLine = 0; // where the caret was last painted
    bool wraps = false;
    bool spellingWanted = false;
    bool textChanged = false;
    bool rightShift = false; // the last Shift key pressed was the right one
};

}
