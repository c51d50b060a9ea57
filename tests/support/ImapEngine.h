#pragma once

#include "imap/folders/ImapService.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/TreeSync.h"
#include "store/actions/MailActions.h"

namespace mailer::imap {

// The parts of the program that IMAP needs, without windows, for tests and benchmarks. The data folder gets
// one IMAP account if it has none. The thread that creates it acts as the main thread.
class ImapEngine {
public:
    ImapEngine(const StoreContext& context, const std::filesystem::path& authorityFile,
               ImapContext::RuleFlags ruleFlags = {}, SessionTiming timing = {})
        : store(context),
          tags(context.files, context.dataFolder),
          executor(context.mainQueue),
          actions(store, tags, executor),
          jobs(store, actions),
          transfer{.clock = context.clock,
                   .files = context.files,
                   .dataFolder = context.dataFolder,
                   .network = {.authorityFile = authorityFile},
                   .actions = actions},
          centre(context.mainQueue, context.clock) {
        InitImapMailFolders(store.Creator());
        if (const Status loaded = store.Load(); !loaded) throw std::runtime_error(loaded.error().text);
        account = store.Accounts().All().empty() ? *store.AddAccount("Ann") : store.Accounts().All().front();
        account->Set(AccountProperty::Protocol, static_cast<std::int32_t>(MailProtocol::Imap));
        service.emplace(ImapContext{transfer, centre, nullptr, timing, std::move(ruleFlags)}, store, actions,
                        jobs, checkers);
    }
    ~ImapEngine() {
        store.Context().mainQueue.Close();
        service->Stop();
        centre.Shutdown();
        executor.Shutdown();
        store.Close();
    }

    FolderTree& Tree() { return store.Folders(*account); }

    // Serves the main queue until the work that `start` begins has called the function that it is given.
    template <class T, class Start>
    T Await(Start start) {
        std::optional<T> result;
        std::stop_source ended;
        auto& queue = store.Context().mainQueue;
        start([&](const T& value) {
            queue.Post([&, value] {
                result = value;
                ended.request_stop();
            });
        });
        queue.Serve(ended.get_token());
        return *result;
    }
    // Runs work that must not run on the main thread.
    template <class Work>
    auto OnWorker(Work work) {
        std::jthread thread;
        return Await<decltype(work())>(
            [&](auto done) { thread = std::jthread([&work, done] { done(work()); }); });
    }

    Status Run(const TreeTask& task) {
        return Await<Status>([&](auto done) { service->Run(*account, task, done); });
    }
    ActionResult Run(const ActionRegistry::Action& action) {
        return Await<ActionResult>([&](auto done) { actions.Run(action, done); });
    }
    FolderJobResult Run(std::string_view job, TMailFolder& folder) {
        return Await<FolderJobResult>(
            [&](auto done) { jobs.Run(*jobs.CreateFolderActions(job, {&folder}, false), done); });
    }
    // Brings the local copy up to date, as opening the folder does.
    Status Sync(const TMailFolder& folder) {
        using Listing = TImapGetFolderContentsTask;
        const ImapService::Place place = service->Locate(*folder.Handle());
        const auto task = std::make_shared<Listing>(*place.account, place.mirror, Listing::Reason::Opened);
        return Await<Status>([&](auto done) {
            task->onDone = done;
            place.account->Add(task, ImapService::Trigger::Asked);
        });
    }

    MailStore store;
    TTagManager tags;
    TaskExecutor executor;
    MailActions actions;
    FolderJobs jobs;
    TransferContext transfer;
    ConnectionCentre centre;
    UserPrompts prompts;
    MailCheckers checkers{prompts};
    Ref<TUser> account;
    std::optional<ImapService> service;
};

}
