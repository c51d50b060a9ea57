#pragma once

#include <QDialog>
#include <QTimer>

#include "organizer/ui/OrganizerContext.h"

class QComboBox;
class QLabel;
class QPushButton;

namespace mailer::organizer {

// Reminds the user of one occurrence. It deletes itself when it closes.
class TEventReminder final : public QDialog {
public:
    TEventReminder(OrganizerContext& context, DueReminder reminder);

    // Shows the window and signals.
    void Present();
    void done(int result) override;

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void Refresh();
    void Signal();
    void Confirm();
    void RemindLater();
    // Returns the event as it is stored now, or as it was if it has been deleted.
    EventPtr CurrentEvent() const;

    OrganizerContext& context_;
    const DueReminder reminder_;
    QLabel* const info_;
    QComboBox* const delay_;
    QPushButton *ok_, *later_;
    QTimer refresh_, signal_;
    EventWatcher deletion_;
    bool isBehindDialog_ = false;
};

}
