#pragma once

#include "editctl/buffer/TextProcessor.h"

namespace mailer::editctl {

class TPlainEdW;

// Makes a control's text available to screen readers and tells them what changes. It costs nothing while no
// screen reader runs. Offsets count one character for a line break.
class AccessibleEvents final : private TEditTextNotificator {
public:
    AccessibleEvents(TPlainEdW& control, const TStdTextProcessor& text);

    void ChangesEnded();
    void CaretMoved();
    void SelectionChanged();

private:
    void TextReplaced(const TextChange& change) override;
    void TextReset() override;

    TPlainEdW& control_;
    int changes_ = 0; // since the last ChangesEnded
};

}
