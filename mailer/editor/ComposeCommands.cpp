#include "editor/ComposeCommands.h"

#include <algorithm>

#include "core/Texts.h"
#include "core/Unicode.h"
#include "editor/Responder.h"
#include "store/folders/AccountChoice.h"
#include "ui/controls/Shortcuts.h"
#include "ui/shell/AnsweredMessages.h"
#include "ui/shell/Selection.h"
#include "ui/widgets/ShortcutEdit.h"

namespace mailer::editor {

namespace {

// The lists of quick templates that the menus offer.
struct TemplateList {
    NameId query;
    const Property<std::int32_t>* key; // the shortcut that the items show; null for none
    const Property<bool>& use;
};
constexpr TemplateList kLists[] = {{"NewMessageQTList"_id, &TQTemplate::kNewKey, TQTemplate::kForNew},
                                   {"ReplyMessageQTList"_id, &TQTemplate::kReplyKey, TQTemplate::kForReplies},
                                   {"ForwardMessageQTList"_id, nullptr, TQTemplate::kForForwards}};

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
    const auto templates = [this] {
        std::vector<const TQTemplate*> items;
        for (const OwnedTemplate& each : Templates()) items.push_back(each.item);
        return items;
    };
    newKeys_.emplace(services_, window, TQTemplate::kNewKey, templates, [this](const std::string& text) {
        Compose(text);
        return true;
    });
    replyKeys_.emplace(services_, window, TQTemplate::kReplyKey, templates, [this](const std::string& text) {
        if (!commands_.FindProperty("ReplyMessageQT"_id)->IsEnabled()) return false;
        Reply(text);
        return true;
    });
}

Ref<TUser> ComposeCommands::Account() const { return ChooseAccount(store_.Accounts(), selection_.Account()); }

std::vector<DynamicItem> ComposeCommands::Items(NameId query) {
    const auto list = std::ranges::find(kLists, query, &TemplateList::query);
    std::vector<DynamicItem> items;
    PropertyValue position = 0;
    for (const auto& [item, owner] : Templates()) {
        const std::string name = item->Get(TQTemplate::kName);
        const std::string account = owner->IsRoot() ? GetLng(NamedText::QtCommonTemplates) : owner->GetName();
        if (item->Get(list->use))
            items.push_back(
                {.value = position,
                 .caption = (name.empty() ? item->Get(TQTemplate::kHandle) : name) + " (" + account + ")",
                 .shortcut = list->key ? ShortcutOf(KeyOfCode(item->Get(*list->key))) : std::string()});
        ++position;
    }
    std::ranges::stable_sort(
        items, [](const auto& a, const auto& b) { return CompareText(a.caption, b.caption) < 0; });
    return items;
}

std::vector<ComposeCommands::OwnedTemplate> ComposeCommands::Templates() const {
    std::vector<OwnedTemplate> templates;
    const Ref<TUser> account = Account();
    if (!account) return templates;
    const auto take = [&](const TUser& owner, bool onlyShared) {
        for (const TQTemplate* each : store_.QuickTemplates(owner).Templates())
            if (!onlyShared || each->Get(TQTemplate::kShared)) templates.push_back({each, &owner});
    };
    take(*account, false);
    take(store_.Root(), false);
    for (const Ref<TUser>& other : store_.Accounts().All())
        if (other != account && other->IsAvailable()) take(*other, true);
    return templates;
}

std::optional<std::string> ComposeCommands::ChosenTemplate(const TProperty& choice) const {
    const std::vector<OwnedTemplate> templates = Templates();
    const auto position = static_cast<std::size_t>(choice.GetInt());
    return position < templates.size() ? std::optional(templates[position].item->Get(TQTemplate::kText))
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
