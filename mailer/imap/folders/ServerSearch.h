#pragma once

#include "filters/conditions/Condition.h"
#include "imap/folders/ImapAccount.h"

namespace mailer::imap {

// How the messages of an IMAP folder are to be searched.
struct SearchPlan {
    // The messages whose text on the server can match; without a list, all of them.
    std::optional<std::vector<MessageNumber>> candidates;
    // Whether the candidates are the result, so that they need no local test. A server also searches the
    // source of HTML parts, though, so the texts that are stored here are better tested here.
    bool isExact = false;
    // Whether the server searched the whole source, so that only a complete copy can be tested here.
    bool searchesSource = false;
};

// Prepares the search of one folder and waits for that; not for the main thread. It brings the local copy up
// to date and lets the server search. If the server cannot decide, it fetches what the local test needs of
// the candidates, which `needs` names with ConditionFlag bits. If the server can, it fetches only a few
// of the latest texts.
//
// `announce` gets a line for the user before each step that waits for the server.
//
// A search never connects: without a session, the plan is to test whatever is stored. The tasks share nothing
// with the caller once this has returned, which it does soon after `stop` is requested.
Result<SearchPlan> PrepareFolderSearch(ImapAccount& account, const Mirror& mirror,
                                       const filters::ImapCriteria& criteria, unsigned needs,
                                       const std::function<void(std::string)>& announce,
                                       std::stop_token stop);

}
