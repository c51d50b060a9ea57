#pragma once

#include <stop_token>

#include "msglist/model/HolderRegistry.h"
#include "store/folders/FolderHandle.h"
#include "tools/SearchParams.h"

namespace mailer::tools {

// Lets the server of a folder search first, on a worker thread.
struct ServerHits {
    // The messages whose text on the server can match; nothing stands for all messages. What is stored here,
    // such as memos and the texts that have been fetched, is always tested here.
    std::optional<std::vector<MessageNumber>> candidates;
    bool isExact = false;
    bool searchesSource = false; // Then only a complete message can be tested here.
};
// Gets a line for the user about what the server is doing.
using AnnounceStep = std::function<void(std::string)>;
using ServerSearch = std::function<Result<ServerHits>(FolderHandle&, const MessageQuery&, const AnnounceStep&,
                                                      std::stop_token)>;

// The result of one search. It fills while the search runs on several threads, and then follows the changes
// of the found messages. Create it with std::make_shared. Main thread only.
class TMsgFinderHolder final : public msglist::TMsgListHolder {
public:
    struct State {
        bool isRunning = false, wasStopped = false;
        std::string step;            // a line that names the folder being searched
        int total = 0, position = 0; // its messages
        std::size_t found = 0;       // including those that have been deleted since
        std::set<std::uint32_t> foundFolders;
        std::vector<std::string> problems; // one line for each folder that could not be searched completely
    };

    using TMsgListHolder::TMsgListHolder;
    ~TMsgFinderHolder() override { Stop(); }

    // `context` must outlive the registry's threads.
    void Start(const TFindMsgParams& params, std::vector<Ref<FolderHandle>> folders,
               const filters::SourceContext& context, ServerSearch searchServer = {});
    void Stop() { stop_.request_stop(); }
    const State& GetState() const { return state_; }
    std::function<void()> onStateChanged;

    bool IsFilled() const override { return !state_.isRunning; }
    std::optional<Error> LoadError() const override { return std::nullopt; }
    void Refresh() override;
    void ProcessChange(const FolderChange& change) override;
    ListKind GetListKind(bool) const override { return ListKind::SearchResults; }
    bool UsesFolder(std::uint32_t folder) const override { return state_.foundFolders.contains(folder); }

private:
    class Run;

    void Activate() override {}
    void TakeFound(Run& run);
    void ReadChanged();

    State state_;
    std::stop_source stop_;
    // Messages whose entries may be out of date. While the search runs, they need not have been found yet.
    std::set<msglist::MessageKey> changed_;
    // Found messages that are marked as deleted. They return with an undeletion, or if the server refuses.
    std::set<msglist::MessageKey> deleted_;
    bool isReading_ = false;
};

}
