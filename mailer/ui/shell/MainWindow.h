#pragma once

#include <QString>

class QWidget;

namespace mailer {

class TPropertyCollection;

// The main window as features see it. Main thread only.
class MainWindow {
public:
    enum class Pane { Folders, List, Viewer };

    // The owner for dialogs.
    virtual QWidget& Widget() = 0;
    // Restores the window and brings it to the front.
    virtual void Activate() = 0;
    // Writes the window's place and layout into the settings, as it does when it closes.
    virtual void StorePlace() const = 0;
    // Takes them from the settings, which a restore has changed.
    virtual void ApplyPlace() = 0;

    // Puts a widget into a pane, which takes ownership and deletes the previous one. Null empties the pane.
    // The menus are built after all features have started, and find controls by their object names.
    virtual void SetPane(Pane pane, QWidget* content) = 0;

    // The command collections "MailerForm", "MsgCtl" and "ViewFrame". A feature attaches its command table to
    // one of them with a CommandRunner.
    virtual TPropertyCollection& Commands() = 0;
    virtual TPropertyCollection& ListCommands() = 0;
    virtual TPropertyCollection& ViewerCommands() = 0;

    // Shows a line of plain text in the status bar.
    virtual void ShowStatus(const QString& text) = 0;
    // Shows how many rows of the list are selected, its number of messages, and how many a filter lets pass.
    virtual void ShowListCounters(int selected, int total, int shown) = 0;

protected:
    ~MainWindow() = default;
};

}
