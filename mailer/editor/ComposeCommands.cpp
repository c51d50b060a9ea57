#include "editor/ComposeCommands.h"

#include <algorithm>

#include "editor/EditorTemplates.h"
#include "editor/Responder.h"
#include "store/folders/AccountChoice.h"
#include "ui/shell/AnsweredMessages.h"
#include "ui/shell/Selection.h"

namespace mailer::editor {

namespace {

// The lists of quick templates that the menus offer.
struct TemplateList {
    NameId query;
    const Property<std::int32_t>* key; // the shortcut that the items show; null for none
    const Property<bool>* use;
};
constexpr TemplateList kLists[] = {
    {"NewMessageQTList"_id, &TQTemplate::kNewKey, &TQTemplate::kForNew},
    {"ReplyMessageQTList"_id, &TQTemplate::kReplyKey, &TQTemplate::kForReplies},
    {"ForwardMessageQTList"_id, nullptr, &TQTemplate::kForForwards}};

}

const Command<ComposeCommands> ComposeCommands::kCommands[] = {
    {"CreateMessage"_id, &ComposeCommands::CreateMessage},
    {"NewMessageQT"_id, &ComposeCommands::CreateMessage},
    {"ReplyMessageQT"_id, &ComposeCommands::ReplyFromTemplate, &ComposeCommands::HasMessages},
    {"ForwardMessageQT"_id, &ComposeCommands::ForwardFromTemplate, &ComposeCommands::HasMessages},
};

ComposeCommands::ComposeCommands(Services& services, Responder& responder, Selection& selection,
                                 TPropertyCollection& commands)
    : services_(services),
      store_(services.store),
      responder_(responder),
      selection_(selection),
      commands_(commands),
      runner_(*this, commands, kCommands),
      watcher_(selection.stateChanged.Watch([this] { SelectionChanged(); })) {
    for (const auto& list : kLists) commands_.AddDynamicProvider(list.query, this);
    SelectionChanged();
}

ComposeCommands::~ComposeCommands() {
    for (const auto& list : kLists) commands_.RemoveDynamicProvider(list.query);
}

// A menu entry is only a position in the list, so a menu must never show the templates of another account.
void ComposeCommands::SelectionChanged() {
    const Ref<TUser> account = Account();
    const std::uint32_t number = account ? account->Number() : 0;
    if (std::exchange(listedAccount_, number) != number)
        for (const auto& list : kLists) commands_.RefreshDynamic(list.query);
    runner_.UpdateEnabled();
}

void ComposeCommands::AddKeys(QWidget& window) {
    const auto account = std::bind_front(&ComposeCommands::Account, this);
    newKeys_.emplace(services_, window, TQTemplate::kNewKey, account, [this](const std::string& text) {
        Compose(text);
        return true;
    });
    replyKeys_.emplace(services_, window, TQTemplate::kReplyKey, account, [this](const std::string& text) {
        if (!commands_.FindProperty("ReplyMessageQT"_id)->IsEnabled()) return false;
        Reply(text);
        return true;
    });
}

Ref<TUser> ComposeCommands::Account() const { return ChooseAccount(store_.Accounts(), selection_.Account()); }

std::vector<DynamicItem> ComposeCommands::Items(NameId query) {
    const Ref<TUser> account = Account();
    if (!account) return {};
    const auto list = std::ranges::find(kLists, query, &TemplateList::query);
    return QuickTemplateItems(store_, *account, list->key, list->use);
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

void ComposeCommands::ReplyFromTemplate(TProperty& choice) { Reply(ChosenTemplate(choice)); }

void ComposeCommands::Reply(std::optional<std::string> templateText) {
    auto* lists = services_.interfaces.Find<AnsweredMessages>();
    const auto messages = lists ? lists->AwaitAnswered(selection_) : selection_.AwaitMessages();
    Run(messages,
        [&] { return responder_.OpenEditors(messages, {.templateText = std::move(templateText)}); });
}

void ComposeCommands::ForwardFromTemplate(TProperty& choice) {
    const auto text = ChosenTemplate(choice);
    const auto messages = selection_.AwaitMessages();
    Run(messages, [&] {
        return responder_.Forward(MessageEditors::Response::Forward, messages, selection_.FocusedMessage(),
                                  text);
    });
}

void ComposeCommands::Run(const std::vector<MessageId>& messages, const std::function<bool()>& answer) const {
    if (messages.empty()) return;
    if (auto* lists = services_.interfaces.Find<AnsweredMessages>())
        lists->RunAnswer(selection_, answer);
    else
        answer();
}

}
