#include "ui/dialogs/RunningDialogs.h"

#include <QApplication>
#include <QDialog>
#include <QThread>
#include <QTimer>

namespace mailer {

bool IsDialogRunning() {
    return QThread::currentThread()->loopLevel() > 1 || QApplication::activeModalWidget() ||
           QApplication::activePopupWidget();
}

void WhenNoDialogRuns(QObject& object, std::function<void()> act) {
    constexpr std::chrono::milliseconds kRetryDelay{200};
    QTimer::singleShot(IsDialogRunning() ? kRetryDelay : kRetryDelay.zero(), &object,
                       [&object, act = std::move(act)]() mutable {
                           if (IsDialogRunning())
                               WhenNoDialogRuns(object, std::move(act));
                           else
                               act();
                       });
}

bool RunLocalDialog(QDialog& dialog) {
    if (const QWidget* owner = dialog.parentWidget())
        QObject::connect(owner, &QObject::destroyed, &dialog, [&dialog] { dialog.setParent(nullptr); });
    return dialog.exec() == QDialog::Accepted;
}

}
