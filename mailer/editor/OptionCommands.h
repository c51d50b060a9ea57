#pragma once

#include <QObject>

#include "ui/controls/CommandTable.h"

namespace mailer {
class Charset;
}

namespace mailer::editor {

class TMsgEditor;

// The commands that set the options of an editor's message and of its window, and the lists that they offer.
class OptionCommands final : public QObject, private IDynamicItemProvider {
public:
    explicit OptionCommands(TMsgEditor& editor);
    ~OptionCommands() override;

private:
    static const Command<OptionCommands> kCommands[];
    void SetSwitch(TProperty& option);
    void SetPriority(TProperty& choice);
    void SetPgpMime(TProperty& choice);
    void SetCharset(TProperty& choice);
    void SetAccount(TProperty& choice);
    void ApplyMessageDelay(TProperty& command);
    void SetKind(TProperty& choice);
    void SetDefaultKind(TProperty&);
    void SetProfile(TProperty& choice);
    void ShowHeader(TProperty& choice);
    void ShowOriginal(TProperty& shown);
    void SetCheckComplete(TProperty& on);
    void KeepPosition(TProperty&) {} // The window reads the value when it closes.
    void PickRecipients(TProperty&);
    void AddFavourite(TProperty& choice);
    void SearchAddress(TProperty& direction);
    void EditPreferences(TProperty& command);
    void EditAccount(TProperty& command);
    void Customize(TProperty&);

    void ShowOptions();
    void ShowKind();
    void ShowHeaderState();
    std::vector<DynamicItem> Items(NameId query) override;

    TMsgEditor& editor_;
    const Charset* shownCharset_ = nullptr;
    std::uint32_t shownAccount_ = 0;
    CommandRunner<OptionCommands> runner_;
};

}
