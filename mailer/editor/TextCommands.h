#pragma once

#include <QObject>
#include <map>
#include <memory>
#include <vector>

#include "ui/controls/CommandTable.h"

namespace mailer::editor {

class TMsgEditor;

// Makes menus and tooltips show what a command would do at the moment, such as "Undo text typing".
class PresentCaptions final : public IPropertyClient {
public:
    explicit PresentCaptions(TPropertyCollection& commands);
    ~PresentCaptions() override;

    // An empty text stands for the command's own caption.
    void Set(NameId command, std::string caption);

    void PropertyChanged(TProperty&, NameId) override {}
    void CollectionDestroyed(TPropertyCollection&) override { commands_ = nullptr; }
    std::optional<std::string> TextOfValue(const TProperty& command) override;

private:
    TPropertyCollection* commands_;
    std::map<NameId, std::string> captions_;
};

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
