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
    : services_(services),
      store_(services.store),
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

void ComposeCommands::AddKeys(QWidget& window) {
    const auto account = std::bind_front(&ComposeCommands::Account, this);
    newKeys_.emplace(services_, window, TQTemplate::kNewKey, account, [this](const std::string& text) {
        Compose(text);
        return true;
    });
    replyKeys_.emplace(services_, window, TQTemplate::kReplyKey, account, [this](const std::string& text) {
        if (!HasMessages({})) return false;
        responder_.OpenEditors(selection_.Messages(), {.templateText = text});
        return true;
    });
}

Ref<TUser> ComposeCommands::Account() const { return ChooseAccount(store_.Accounts(), selection_.Account()); }

std::vector<DynamicItem> ComposeCommands::Items(NameId query) {
    const Ref<TUser> account = Account();
    if (!account) return {};
    return query == kNewTemplates
               ? QuickTemplateItems(store_, *account, TQTemplate::kNewKey, &TQTemplate::kForNew)
               : QuickTemplateItems(store_, *account, TQTemplate::kReplyKey, &TQTemplate::kForReplies);
}

std::optional<std::string> ComposeCommands::ChosenTemplate(const TProperty& choice) const {
    const Ref<TUser> account = Account();
    if (!account) return {};
    const auto templates = QuickTemplatesOf(store_, *account);
    const auto position = static_cast<std::size_t>(choice.GetInt());
    return position < templates.size() ? std::optional(templates[position]->Get(TQTemplate::kText))
                                       : std::nullopt;
}

bool ComposeCommands::HasMessages(NameId) const { return selection_.MessageCount() > 0; }

void ComposeCommands::CreateMessage(TProperty& command) {
    Compose(command.Id() == "NewMessageQT"_id ? ChosenTemplate(command) : std::nullopt);
}

void ComposeCommands::Compose(std::optional<std::string> templateText) {
    const TMailFolder* folder = selection_.Folder();
    responder_.Compose({.folder = folder ? folder->Number() : 0, .templateText = std::move(templateText)});
}

void ComposeCommands::ReplyFromTemplate(TProperty& choice) {
    responder_.OpenEditors(selection_.Messages(), {.templateText = ChosenTemplate(choice)});
}

}
