#pragma once

#include <QGuiApplication>
#include <QScreen>

#include "store/config/Settings.h"

namespace mailer {

// Returns the screen for which the places of windows are stored.
inline Screen MainScreen() {
    const QScreen& screen = *QGuiApplication::primaryScreen();
    return {screen.size().width(), screen.size().height(), qRound(screen.logicalDotsPerInchX()),
            qRound(screen.logicalDotsPerInchY())};
}

}
