#pragma once

#include "addrbook/AddressBooks.h"
#include "filters/run/ConditionLookups.h"
#include "filters/run/RuleRunner.h"
#include "filters/run/SortingOffices.h"
#include "net/transfer/MessageStorer.h"
#include "store/actions/ActionRegistry.h"
#include "store/config/Tags.h"
#include "templates/TemplateHelp.h"

namespace mailer::filters {

// The rule engine on a loaded store, for tests and benchmarks. The constructing thread becomes the main
// thread.
struct TestRules {
    TestRules(MailStore& itsStore, TUser& itsAccount) : store(itsStore), account(itsAccount) {
        MainQueue().Drain();
        runner.Register(actions);
    }

    platform::RequestQueue& MainQueue() const { return store.Context().mainQueue; }

    // Reads rule blocks. Each ">" before a "beginFilter" makes the rule one level deeper.
    TMsgFilterList Parse(std::string_view text) {
        TMsgFilterList::Entries entries;
        while (!(text = Trim(text)).empty()) {
            std::int32_t level = 0;
            for (; text.starts_with('>'); ++level) text.remove_prefix(1);
            auto rule = std::make_shared<TMessageFilter>();
            ReadRuleText(*rule, text, offices.TextContext());
            entries.push_back({std::move(rule), level});
        }
        return TMsgFilterList(std::move(entries));
    }

    // Stores the messages as a POP3 session does, and returns their outcomes when it has ended.
    std::vector<ArrivedMessage> Receive(const std::vector<std::string>& messages, std::stop_token stop = {}) {
        std::vector<ArrivedMessage> outcomes;
        std::stop_source done;
        const Ref<FolderHandle> inbox = store.Folders(account).Inbox()->Handle();
        const std::jthread session([&] {
            MessageStorer storer(
                actions, Ref<TUser>(&account), inbox,
                {.stored = [&](const auto& arrived) { outcomes.push_back(arrived.outcome); }}, stop);
            for (const std::string& bytes : messages) {
                const std::string id = std::to_string(++received);
                MessageStorer::Arrived arrived{
                    .message = NewMessage::FromBytes(bytes), .historyLine = id, .uidl = id};
                arrived.message.serverId = id;
                storer.Add(std::move(arrived));
            }
            storer.Finish();
            done.request_stop();
        });
        MainQueue().Serve(done.get_token());
        return outcomes;
    }

    MailStore& store;
    TUser& account;
    int received = 0;
    struct TrackedActions : ActionRegistry {
        explicit TrackedActions(MailStore& store) : tracker(store) { SetTracker(tracker); }
        MessageTracker tracker;
    };
    TrackedActions actions{store};
    TTagManager tags{store.Context().files, store.Context().dataFolder};
    addrbook::AddressBooks books{store.Context().files, store.Context().dataFolder, store.Context().clock};
    templates::TemplateHelp help{.maker = {store.Context().clock}, .store = &store, .books = &books};
    RuleServices services{actions, tags, help, MakeSourceContext(store, &books)};
    SortingOffices offices{store};
    RuleRunner runner{offices, services};
};

}
