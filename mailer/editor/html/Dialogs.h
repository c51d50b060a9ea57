#pragma once

#include <QColor>
#include <QSize>
#include <QStringList>
#include <optional>

#include "editor/html/Pictures.h"
#include "editor/html/Tables.h"

class QWidget;

// The dialogs of the rich-text editor. Each returns nothing if the user cancels.
namespace mailer::editor {

struct BackgroundChoice {
    QColor color; // Invalid for the default.
    std::optional<Picture> picture;
    bool isTiled = true;
};
std::optional<BackgroundChoice> AskForBackground(QWidget* owner, BackgroundChoice choice);

struct LinkChoice {
    QString text, url;
    QString name; // of this place, or after "#" of the place that the link leads to
};
// A text that is given cannot be changed. `names` are the places in the document.
std::optional<LinkChoice> AskForLink(QWidget* owner, const LinkChoice& link, const QStringList& names);

std::optional<TableLook> AskForTableLook(QWidget* owner, const TableLook& look);
// The width is the number of columns.
std::optional<QSize> AskForTableSize(QWidget* owner);

// Tells the user if the chosen file cannot be shown.
std::optional<Picture> AskForPicture(QWidget* owner, const QString& title);

}
