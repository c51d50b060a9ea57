#include "imap/folders/ChangedFolders.h"

#include "imap/folders/ListingTasks.h"
#include "imap/folders/TextNames.h"

namespace mailer::imap {

namespace {

using Listing = TImapGetFolderContentsTask;

constexpr std::chrono::seconds kLongestWait{10};

class FindChangedTask final : public TImapCmdTask {
public:
    explicit FindChangedTask(ImapAccount& account)
        : TImapCmdTask({NamedText::ImapUpdateCounters, 39, Urgency::Dispensable}), account_(account) {}

    Status Run(TImapThread& connection) override {
        changed.clear();
        for (const Mirror& mirror : account_.Mirrors()) {
            if (auto going = CheckCancelled(); !going) return going;
            const TImapFolderWatcher::State local = mirror->GetState();
            if (local.presence != Mailbox::Presence::Selectable) continue;
            const auto status = AskStatus(connection, mirror->RawName(), "UIDNEXT UIDVALIDITY");
            if (!status && connection.IsBroken()) return status.error();
            if (status &&
                (status->state.uidNext != local.uidNext || status->state.uidValidity != local.uidValidity))
                changed.push_back(mirror);
        }
        return {};
    }

    std::vector<Mirror> changed; // Complete once the task has ended.

private:
    ImapAccount& account_;
};

}

void ListChangedFolders(ImapAccount& account, std::stop_token stop) {
    if (!account.GetSession()) return;
    const auto limit = std::chrono::steady_clock::now() + kLongestWait;
    const auto mustStop = [&] {
        return stop.stop_requested() || account.StopToken().stop_requested() ||
               std::chrono::steady_clock::now() > limit;
    };
    const auto search = std::make_shared<FindChangedTask>(account);
    if (!account.Run(search, {}, mustStop)) return;
    std::vector<Task> listings;
    for (const Mirror& mirror : search->changed)
        account.Add(
            listings.emplace_back(std::make_shared<Listing>(account, mirror, Listing::Reason::Changed)));
    for (const Task& listing : listings) (void)listing->Wait(mustStop);
}

}
