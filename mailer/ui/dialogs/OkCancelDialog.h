#pragma once

#include <QDialog>
#include <functional>

class QDialogButtonBox;
class QPushButton;
class QVBoxLayout;

namespace mailer {

// A modal dialog with one column of content above the buttons "bOK" and "bCancel".
class OkCancelDialog : public QDialog {
public:
    OkCancelDialog(QWidget* owner, const char* name, const QString& title);
    ~OkCancelDialog() override;

    void Add(QWidget* widget, int stretch = 0);
    QVBoxLayout& Content() const { return *content_; }
    QPushButton& OkButton() const { return *ok_; }
    QPushButton& CancelButton() const;
    // Adds a button that does not close the dialog.
    QPushButton& AddButton(const char* name, const QString& caption, std::function<void()> action);

    // Called when the user presses OK. Returning false keeps the dialog open.
    std::function<bool()> canAccept;
    // Returns the question whether to save what the user has entered, or nothing if there is nothing to save.
    // Escape, the window's close button and close() ask it, and Yes is the same as OK. The button Cancel and
    // reject() discard without asking.
    std::function<QString()> unsavedQuestion;

    // Shows the dialog and returns true after OK.
    bool Run();
    void accept() override;
    void setVisible(bool visible) override;

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void closeEvent(QCloseEvent* event) override;

private:
    bool MayDiscard();

    QVBoxLayout* const content_;
    QDialogButtonBox* const buttons_;
    QPushButton* const ok_;
};

}
