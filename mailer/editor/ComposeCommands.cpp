#include "editor/ComposeCommands.h"

#include "editor/EditorTemplates.h"
#include "editor/Responder.h"
#include "store/folders/AccountChoice.h"
#include "ui/shell/Selection.h"

namespace mailer::editor {

namespace {

constexpr NameId kNewTemplates = "NewMessageQTList"_id, kReplyTemplates = "ReplyMessageQTList"_id;

}

const Command<ComposeCommands> ComposeCommands::kCommands[] = {
    {"CreateMessage"_id, &ComposeCommands::CreateMessage},
    {"NewMessageQT"_id, &ComposeCommands::CreateMessage},
    {"ReplyMessageQT"_id, &ComposeCommands::ReplyFromTemplate, &ComposeCommands::HasMessages},
};

ComposeCommands::ComposeCommands(Services& services, Responder& responder, Selection& selection,
                                 TPropertyCollection& commands)
    : store_(services.store),
      responder_(responder),
      selection_(selection),
      commands_(commands),
      runner_(*this, commands, kCommands),
      watcher_(selection.stateChanged.Watch([this] { runner_.UpdateEnabled(); })) {
    for (const NameId query : {kNewTemplates, kReplyTemplates}) commands_.AddDynamicProvider(query, this);
    runner_.UpdateEnabled();
}

ComposeCommands::~ComposeCommands() {
    for (const NameId query : {kNewTemplates, kReplyTemplates}) commands_.RemoveDynamicProvider(query);
}

std::vector<DynamicItem> ComposeCommands::Items(NameId query) {
    const Ref<TUser> account = ChooseAccount(store_.Accounts(), selection_.Account());
    if (!account) return {};
    return QuickTemplateItems(store_, *account,
                              query == kNewTemplates ? &TQTemplate::kForNew : &TQTemplate::kForReplies);
}

std::optional<std::string> ComposeCommands::ChosenTemplate(const TProperty& choice) const {
    const Ref<TUser> account = ChooseAccount(store_.Accounts(), selection_.Account());
    if (!account) return {};
    const auto templates = QuickTemplatesOf(store_, *account);
    const auto position = static_cast<std::size_t>(choice.GetInt());
    return position < templates.size() ? std::optional(templates[position]->Get(TQTemplate::kText))
                                       : std::nullopt;
}

bool ComposeCommands::HasMessages(NameId) const { return selection_.MessageCount() > 0; }

void ComposeCommands::CreateMessage(TProperty& command) {
    const TMailFolder* folder = selection_.Folder();
    responder_.Compose(
        {.folder = folder ? folder->Number() : 0,
         .templateText = command.Id() == "NewMessageQT"_id ? ChosenTemplate(command) : std::nullopt});
}

void ComposeCommands::ReplyFromTemplate(TProperty& choice) {
    responder_.OpenEditors(selection_.Messages(), {.templateText = ChosenTemplate(choice)});
}

}
