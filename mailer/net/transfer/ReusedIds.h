#pragma once

#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "net/transfer/KnownMail.h"
#include "store/actions/ActionRegistry.h"

namespace mailer {

// Returns the digest for the HeaderNote of a message on the server, or nothing if its header was not read.
std::string DigestShownHeader(const net::TPopMsgRecord& record);

// The short ids that a POP3 server has given to new messages after the old ones had left, perhaps deleted by
// another computer. They must leave the history, or the new messages would be neither fetched nor safe from
// the deletions that were meant for the old ones.
//
// Call Find and then Forget, after the messages were listed and before the history is applied to the list.
class ReusedIds {
public:
    // All arguments must outlive this object.
    ReusedIds(TUser& account, const KnownMail& here, net::TPopMsgList& list, net::RetrievalHistory& history,
              const net::RetrievalRules& rules)
        : account_(account),
          here_(here),
          list_(list),
          history_(history),
          rules_(rules),
          pending_(history.pendingDeletions.begin(), history.pendingDeletions.end()) {}

    // Compares headers on the server with those of the known messages. Most checks only look at two. It
    // changes nothing here. If it fails, the session has logged the error.
    Status Find(net::TPopSession& session);

    // Removes the ids from the history, in the account's lists too, and from the old messages here. If some
    // were found, it returns the noted headers of all known messages, which may arrive again.
    //
    // The program may be killed between any two of its steps. What was written until then must not let the
    // next check take a new message for a known one.
    Result<std::set<std::string>> Forget(const ActionRegistry& actions);

private:
    // Whether other ids, or a restore, suggest that the server has used an id again. This decides where
    // neither a header nor a time of arrival does.
    enum class Reuse {
        Unlikely,
        Likely,
        LikelyOnSameDay, // Mail that came on the day of the known message counts as new, too.
    };

    // Sets known_ and listed_.
    void ListKnown();
    // Returns whether the check would delete the known message with this id without fetching it.
    bool IsToBeDeleted(std::string_view id) const;
    Status Examine(net::TPopSession& session, const std::vector<std::size_t>& indexes, Reuse reuse);
    // Returns whether a message on the server is another one than the known message with its id. Remembers
    // what Forget has to note about it.
    bool Compare(const net::TPopMsgRecord& record, Reuse reuse);
    // The same for a known message whose header was not noted. Its copies here show it, or else the day.
    bool DiffersFromCopies(const net::TPopMsgRecord& record, const ReceivedEntry& known, Reuse reuse);
    // Returns whether the message on the server arrived there after the known one.
    bool HasArrivedLater(const net::TPopMsgRecord& record, const ReceivedEntry& known, Reuse reuse) const;
    // Returns the messages here that have a known short id.
    const KnownMail::Copies& Copies();
    // Returns the digest of the header of one of them, or nothing if there is none.
    std::string DigestCopy(std::string_view id);

    TUser& account_;
    const KnownMail& here_;
    net::TPopMsgList& list_;
    net::RetrievalHistory& history_;
    const net::RetrievalRules& rules_;
    const std::set<std::string_view> pending_;                // The ids of the deletions in history_.
    std::map<std::string, ReceivedEntry, std::less<>> known_; // by short id
    std::vector<std::size_t> listed_;         // The messages on the server that have these ids.
    std::optional<KnownMail::Copies> copies_; // Set once a message without a note is compared.
    std::set<std::string> reused_;
    std::map<std::string, std::string> unnoted_; // the lines of the new notes by id
    std::map<std::string, std::string> unshown_; // by id: the known headers that the server does not show
};

}
