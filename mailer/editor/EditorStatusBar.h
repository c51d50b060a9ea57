#pragma once

#include <QStatusBar>
#include <map>
#include <vector>

#include "ui/definitions/Identifiers.h"

class QLabel;
class QToolButton;

namespace mailer::editor {

class TMsgEditor;

// Shows the state of an editor's text and the options of its message. Its buttons run the editor's commands.
class EditorStatusBar final : public QStatusBar {
public:
    explicit EditorStatusBar(TMsgEditor& editor);

private:
    QToolButton* AddButton(const char* name, const QString& hint);
    QToolButton* AddMenuButton(const char* name, NameId popup, const QString& hint);
    void AddSwitch(const char* command);
    void ShowPopup(QToolButton& button, NameId popup);

    void ShowModified();
    void ShowTextState();
    void ShowOptions();
    void ShowSwitches();

    void SetCaption(QToolButton& button, const QString& text);
    // Shortens the longest captions until all buttons fit, and then hides switches.
    void FitCaptions();
    void resizeEvent(QResizeEvent* event) override;

    TMsgEditor& editor_;
    QLabel *modified_, *caret_;
    QToolButton *insert_, *block_, *priority_, *account_, *delay_, *kind_, *charset_, *security_, *language_;
    std::vector<std::pair<NameId, QToolButton*>> switches_;
    std::map<QToolButton*, QString> captions_; // in full
    int shownBlock_ = -1;
};

}
