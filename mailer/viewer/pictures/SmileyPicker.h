#pragma once

#include <QSize>
#include <QString>
#include <functional>
#include <string>

class QWidget;

namespace mailer {
class Settings;
}

namespace mailer::viewer {

class SmileySets;

struct TRogInfo {
    QString text;
    std::string picture; // the bytes of its file
};

// Returns the columns and rows in which the picker shows this many smileys.
QSize SmileyGridOf(int count);

// Opens a popup with the smileys at the mouse, and returns it. It deletes itself when it closes. With
// `offersText`, a check box lets the user ask for the text instead of the picture; the settings keep the
// choice.
QWidget* ShowSmileyPicker(const SmileySets& sets, Settings& settings, bool offersText, QWidget* owner,
                          std::function<void(const TRogInfo& smiley, bool asText)> picked);

}
