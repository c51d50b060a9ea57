#pragma once

#include <optional>
#include <string>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

class Responder;

// The commands of one message list that start a message from nothing or from a quick template.
class ComposeCommands final : private IDynamicItemProvider {
public:
    ComposeCommands(Services& services, Responder& responder, Selection& selection,
                    TPropertyCollection& commands);
    ~ComposeCommands() override;

private:
    static const Command<ComposeCommands> kCommands[];
    void CreateMessage(TProperty& command);
    void ReplyFromTemplate(TProperty& choice);
    bool HasMessages(NameId) const;
    std::vector<DynamicItem> Items(NameId query) override;
    std::optional<std::string> ChosenTemplate(const TProperty& choice) const;

    const MailStore& store_;
    Responder& responder_;
    Selection& selection_;
    TPropertyCollection& commands_;
    CommandRunner<ComposeCommands> runner_;
    EventWatcher watcher_;
};

}
