#include "imap/folders/ServerSearch.h"

#include "core/Texts.h"
#include "imap/folders/ContentTasks.h"
#include "imap/folders/ListingTasks.h"
#include "imap/folders/TextNames.h"

namespace mailer::imap {

namespace {

// So many of the latest texts are fetched for a better answer than the server's.
constexpr std::size_t kFewTexts = 100;

}

Result<SearchPlan> PrepareFolderSearch(ImapAccount& account, const Mirror& mirror,
                                       const filters::ImapCriteria& criteria, unsigned needs,
                                       const std::function<void(std::string)>& announce,
                                       std::stop_token stop) {
    using Listing = TImapGetFolderContentsTask;
    using Traits = TImapCmdTask::Traits;
    namespace Flag = filters::ConditionFlag;
    SearchPlan plan;
    const TImapFolderWatcher::State state = mirror->GetState();
    if (state.presence != Mailbox::Presence::Selectable) return plan;
    if (!account.GetSession()) {
        if (state.uidNext == 0) return Error(GetLng(NamedText::ImapSearchOffline));
        return plan;
    }
    // A line that hangs may hold a cancelled task for a minute, so nobody waits for it.
    const auto run = [&](const Task& task) {
        account.Add(task);
        return task->WaitUnlessStopped(
            [&] { return stop.stop_requested() || account.StopToken().stop_requested(); });
    };
    announce(FormatText(NamedText::ImapSearchingFolder, mirror->DisplayName()));
    if (auto listed = run(std::make_shared<Listing>(account, mirror, Listing::Reason::Maintenance,
                                                    NamedText::ImapSearchForMessages));
        !listed)
        return listed.error();

    // If the user searches for such a word itself, the result is only less exact, or takes longer.
    const auto uses = [&](std::string_view key) { return criteria.text.find(key) != std::string::npos; };
    if (!criteria.text.empty()) {
        const auto found = std::make_shared<std::vector<MessageNumber>>();
        const auto search = [mirror, found, text = criteria.text](TImapThread& connection) -> Status {
            auto uids = connection.Search(text);
            // Exchange takes only ASCII. Without this, it would have to send every text.
            if (!uids && uids.error().kind == ErrorKind::Refused && text.find('\'') != text.npos &&
                text.find(filters::kApostrophe) != text.npos)
                uids = connection.Search(filters::WithTypedApostrophes(text));
            if (!uids) return uids.error();
            *found = mirror->NumbersOf(*uids);
            return {};
        };
        const Status searched = run(std::make_shared<SimpleMirrorTask>(
            Traits{NamedText::ImapSearchMessages, 17, TImapCmdTask::Urgency::Dispensable}, account, mirror,
            TImapCmdTask::State::Started, search));
        // If the server refuses the criteria, the local test still finds the messages.
        if (!searched && searched.error().kind != ErrorKind::Refused) return searched.error();
        if (searched) plan = {std::move(*found), criteria.exact, uses("TEXT ")};
    }
    if (!(needs & Flag::Content) && (plan.isExact || !(needs & Flag::HeaderBlock))) return plan;

    const Content content = plan.isExact            ? Content::Text
                            : needs & Flag::Content ? Content::Whole
                                                    : Content::Header;
    const auto entries = mirror->ReadEntries(account.StopToken());
    if (!entries) return entries.error();
    if (plan.candidates) std::ranges::sort(*plan.candidates);
    // What a server finds may only have the text in the source of HTML, and so may what it leaves out.
    const bool testsOthers = plan.isExact && uses("NOT ");
    std::vector<MessageNumber> missing;
    for (const auto& entry : *entries)
        if (!(entry.flags & MessageFlag::Deleted) && Lacks({.flags = entry.flags}, content) &&
            (!plan.candidates || std::ranges::binary_search(*plan.candidates, entry.number) != testsOthers))
            missing.push_back(entry.number);
    if (missing.empty()) return plan;
    if (plan.isExact && missing.size() > kFewTexts) missing.erase(missing.begin(), missing.end() - kFewTexts);
    announce(FormatText(NamedText::ImapRetrievingFolder, mirror->DisplayName()));
    const Status fetched = run(std::make_shared<TImapGetMessageContentTask>(
        Traits{NamedText::ImapRetrieveForSearch, 16, TImapCmdTask::Urgency::Dispensable}, account, mirror,
        std::move(missing), content));
    if (!fetched && !plan.isExact && fetched.error().kind != ErrorKind::NotFound) return fetched.error();
    return plan;
}

}
