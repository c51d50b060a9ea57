#pragma once

#include <QKeySequence>
#include <QLineEdit>

namespace mailer {

// A text field with a small "…" button at its end. Enter does not reach the dialog's default button.
class TXButtonEdit : public QLineEdit {
    Q_OBJECT
public:
    explicit TXButtonEdit(QWidget* parent = nullptr);

    // Sets the key that clicks the button. It is Ctrl+Enter at first.
    void SetButtonShortCut(const QKeySequence& key) { shortcut_ = key; }

signals:
    void ButtonClicked();

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    bool IsShortCut(const QKeyEvent& event) const;

    QKeySequence shortcut_{Qt::CTRL | Qt::Key_Return};
};

}
