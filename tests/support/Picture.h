#pragma once

// For tests of windows.

#include <QCoreApplication>
#include <QDir>
#include <QPixmap>
#include <QWidget>

namespace mailer {

// Leaves a picture of the window for people to look at, when MAILER_PICTURES names a folder.
// QT_SCALE_FACTOR=2 gives the one of a high-resolution screen.
inline void SavePicture(QWidget& window, const QString& name) {
    const QString folder = qEnvironmentVariable("MAILER_PICTURES");
    if (folder.isEmpty()) return;
    QCoreApplication::processEvents();
    window.grab().save(QDir(folder).filePath(name + QStringLiteral(".png")));
}

}
