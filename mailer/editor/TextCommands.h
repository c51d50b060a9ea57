#pragma once

#include <QObject>
#include <memory>
#include <vector>

#include "ui/controls/CommandTable.h"
#include "ui/controls/PresentCaptions.h"

namespace mailer::editor {

class TMsgEditor;

// The editing and formatting commands of an editor. They act on the pane that has the focus.
class TextCommands final : public QObject {
public:
    explicit TextCommands(TMsgEditor& editor);

private:
    static const std::vector<Command<TextCommands>>& Table();
    void Edit(TProperty& command);
    void Align(TProperty& choice);
    void SetState(TProperty& state);
    void SetBlockType(TProperty& choice);
    void TakeFromOriginal(TProperty& command);
    void CopyLink(TProperty&);
    void AddAddress(TProperty&);
    void InsertSmiley(TProperty&);
    void MakeQuickTemplate(TProperty&);
    void ShowQrCode(TProperty& command);
    std::string SelectedText() const;

    void OfferFeatures();
    void ShowState();

    TMsgEditor& editor_;
    CommandRunner<TextCommands> runner_;
    PresentCaptions captions_;
};

}
