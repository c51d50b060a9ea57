#pragma once

#include "editctl/view/PlainEd.h"

namespace mailer::editctl {

// A single-line field with the editor's commands and spelling marks. Line breaks in its text become spaces,
// and Tab and Enter are left to the window.
class TWMEdit : public TPlainEdW {
    Q_OBJECT

public:
    explicit TWMEdit(QWidget* parent = nullptr);

    // Whether entering the field selects its text and leaving it drops the selection. On by default.
    void SetAutoSelect(bool on) { autoSelect_ = on; }

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override;

protected:
    void resizeEvent(QResizeEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

private:
    QSize SizeForCharacters(int count) const;

    bool autoSelect_ = true;
};

}
