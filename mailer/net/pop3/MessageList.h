#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "store/accounts/ReceivedList.h"

namespace mailer::net {

// What an account remembers about the messages on its server between checks.
class RetrievalHistory {
public:
    using Entry = ReceivedEntry;
    static std::vector<Entry> ParseLines(std::string_view text) { return ParseReceivedLines(text); }
    // Sets `known` and `headers`.
    static RetrievalHistory Parse(std::string_view text);
    static std::string LineOf(const Entry& entry) { return mailer::LineOf(entry); }

    // Sorts the lines of the account's deletion list into `pendingDeletions` and `unconfirmedDeletions`.
    void ReadDeletions(std::vector<std::string> lines);
    // Returns the line of the deletion list that records an unconfirmed deletion.
    static std::string UnconfirmedLine(std::string_view uidl, std::string_view digest);
    // Returns the id in either kind of line of the deletion list.
    static std::string_view UidlOfDeletion(std::string_view line);

    std::vector<Entry> known;
    // The messages that are to be deleted on the server, until its reply to QUIT confirms the deletion.
    std::vector<std::string> pendingDeletions;
    // The deletions whose QUIT got no positive reply. The server may have carried them out and given the id
    // to a new message. The value is the digest of the old message's text, or empty if that is not known.
    std::map<std::string, std::string, std::less<>> unconfirmedDeletions{};
    // By short id: the digests of the headers that its message may have. See HeaderNote.
    std::unordered_multimap<std::string, std::string> headers{};
};

// One message on the server. Its number there is its index in the list plus 1.
struct TPopMsgRecord {
    enum Flag : std::uint16_t {
        Present = 0x1, // If cleared, the message counts as new at the next check.
        Retrieve = 0x2,
        Delete = 0x4,
        OpenAfterStoring = 0x8,
        InHistory = 0x10,
        FilterMatched = 0x20,
        HeaderPresent = 0x40,
        ChosenByUrl = 0x80,
        New = 0x100,
    };

    std::uint64_t size = 0;
    std::int64_t day = 0;
    std::uint16_t flags = 0;
    std::string uidl;
    // The id that earlier versions made for a server without UIDL. Their history still contains it.
    std::string oldUidl;
    std::string header;
    bool isHeaderRefused = false; // `header` only describes the server's refusal
    std::string filterName;       // of the selective-download rule that matched

    bool Has(Flag flag) const { return flags & flag; }
    void Set(Flag flag, bool on = true) {
        flags = static_cast<std::uint16_t>(on ? flags | flag : flags & ~flag);
    }
    RetrievalHistory::Entry HistoryEntry(std::int64_t today) const { return {day ? day : today, uidl}; }
    // Appends a digest of the header to an id that the server uses for several messages.
    void QualifyId();
};

// The account's settings for fetching and deleting.
struct RetrievalRules {
    std::int64_t today = 0;
    bool deleteRetrieved = false;
    std::optional<int> keepDays;          // Messages first seen longer ago are deleted on the server.
    bool chosenByUrl = false;             // A pop:// link started the check.
    std::optional<std::string> urlUidl{}; // The message that the link names.
};

class TPopMsgList {
public:
    // Further messages are left for a later check.
    static constexpr std::size_t kMaxMessages = 1'000'000;

    // Reset sets the number of messages. The parsers then fill in sizes and ids, and ignore malformed lines
    // and numbers out of range.
    void Reset(std::size_t count) { records.assign(count, {}); }
    void ParseList(std::string_view text);
    void ParseUidl(std::string_view text);

    // Returns the indexes of the messages whose id occurs more than once, or did so at an earlier check.
    std::vector<std::size_t> FindSharedIds(const RetrievalHistory& history) const;
    // Appends a running number to the second and later occurrences of an id among these messages.
    void NumberEqualIds(std::span<const std::size_t> indexes);

    // Marks what is to be fetched and deleted, and removes messages that the server no longer has from the
    // history. A message is deleted without being fetched only if the history has it and no unconfirmed
    // deletion names it. Returns false if the message that a pop:// link names is not there.
    bool ApplyHistory(RetrievalHistory& history, const RetrievalRules& rules);
    // Removes messages without the flag Present from the history, so that the next check offers them again.
    void CutHistoryToChoice(RetrievalHistory& history) const;

    struct Total {
        std::size_t count = 0;
        std::uint64_t bytes = 0;
    };
    Total CountMarked() const;

    std::vector<TPopMsgRecord> records;
    // False if the server's replies were inconsistent, so that messages or ids may be missing.
    bool complete = true;
};

// These make an id from the reply to TOP, for a server without UIDL. The second is the form of earlier
// versions.
std::string MakeUidl(std::string_view headerAndLines);
std::string MakeOldUidl(std::string_view headerAndLines);

// Returns what identifies a message with a short id: a digest of its date, its Message-ID and, if that is
// missing, its author and subject. It is the same for the replies to RETR and TOP, and whatever other fields
// a virus scanner or the server adds.
std::string DigestHeader(std::string_view headerAndLines);

// Returns an id without the suffix that made it distinct.
std::string_view UnqualifiedId(std::string_view uidl);

}
