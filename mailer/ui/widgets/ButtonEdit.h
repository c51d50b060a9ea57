#pragma once

#include <QLineEdit>

namespace mailer {

// A text field with a small "…" button at its end, which Ctrl+Enter clicks. Enter does not reach the dialog's
// default button.
class TXButtonEdit : public QLineEdit {
    Q_OBJECT
public:
    explicit TXButtonEdit(QWidget* parent = nullptr);

signals:
    void ButtonClicked();

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    bool IsShortCut(const QKeyEvent& event) const;
};

}
