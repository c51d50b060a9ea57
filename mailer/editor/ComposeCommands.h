#pragma once

#include <optional>
#include <string>

#include "editor/QuickTemplateKeys.h"
#include "store/accounts/Account.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/MessageId.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

class Responder;

// The commands of one message list that start a message from nothing or from a quick template.
class ComposeCommands final : private IDynamicItemProvider {
public:
    ComposeCommands(Services& services, Responder& responder, Selection& selection,
                    TPropertyCollection& commands);
    ~ComposeCommands() override;

    // Lets the shortcuts of quick templates work in the list's window. Call it once all features have
    // started.
    void AddKeys(QWidget& window);

private:
    static const Command<ComposeCommands> kCommands[];
    void CreateMessage(TProperty& command);
    void Compose(std::optional<std::string> templateText);
    void ReplyFromTemplate(TProperty& choice);
    void ForwardFromTemplate(TProperty& choice);
    bool HasMessages(NameId) const;
    void Reply(std::optional<std::string> templateText);
    // Answers the list's messages. `answer` returns false if the user cancels.
    void Run(const std::vector<MessageId>& messages, const std::function<bool()>& answer) const;
    struct OwnedTemplate {
        const TQTemplate* item;
        const TUser* owner;
    };
    // Returns the quick templates that the menus offer: those of the selected account, the common ones, and
    // those that other accounts share. The pointers are valid until the next event.
    std::vector<OwnedTemplate> Templates() const;
    std::vector<DynamicItem> Items(NameId query) override;
    Ref<TUser> Account() const;
    void SelectionChanged();
    std::optional<std::string> ChosenTemplate(const TProperty& choice) const;

    Services& services_;
    const MailStore& store_;
    Responder& responder_;
    Selection& selection_;
    TPropertyCollection& commands_;
    std::uint32_t listedAccount_ = 0; // the one whose templates the menus show
    CommandRunner<ComposeCommands> runner_;
    EventWatcher watcher_;
    std::optional<QuickTemplateKeys> newKeys_, replyKeys_;
};

}
