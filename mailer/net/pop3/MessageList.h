#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mailer::net {

// What an account remembers of the messages on its server from one check to the next.
//
// Both lists are text files: one message a line, the day on which it was first seen in 14 places, a blank,
// and the server's unique id (UIDL).
class RetrievalHistory {
public:
    struct Entry {
        std::int64_t day = 0; // since 1 January 1970, local date; 0 when not known
        std::string uidl;
        bool operator==(const Entry&) const = default;
    };

    // A line without a sensible day keeps its id.
    static std::vector<Entry> ParseLines(std::string_view text);
    static std::string LineOf(const Entry& entry);
    static std::string TextOf(const std::vector<Entry>& entries);

    std::vector<Entry> known;
    // Stored here, and the server was told to delete them, but has not said yet that it has done so. Forget
    // them once QUIT was answered well.
    std::vector<std::string> pendingDeletions;
};

// What a session knows of one message on the server; its number there is its place in the list, from 1 on.
struct TPopMsgRecord {
    enum Flag : std::uint16_t {
        Present = 0x1, // cleared by the user's choice: the message counts as new at the next check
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
    // The id that earlier versions made for a server without UIDL; their history still holds it.
    std::string oldUidl;
    std::string header;
    bool isHeaderRefused = false; // `header` only describes the server's refusal
    std::string filterName;       // of the selective-download rule that matched

    bool Has(Flag flag) const { return flags & flag; }
    void Set(Flag flag, bool on = true) {
        flags = static_cast<std::uint16_t>(on ? flags | flag : flags & ~flag);
    }
    RetrievalHistory::Entry HistoryEntry(std::int64_t today) const { return {day ? day : today, uidl}; }
};

// How an account treats what it has fetched.
struct RetrievalRules {
    std::int64_t today = 0;
    bool deleteRetrieved = false;
    std::optional<int> keepDays;          // messages seen longer ago are deleted on the server
    bool chosenByUrl = false;             // the check was asked for by a pop:// address ...
    std::optional<std::string> urlUidl{}; // ... that names one message
};

class TPopMsgList {
public:
    // What a server has beyond these waits for a later check.
    static constexpr std::size_t kMaxMessages = 1'000'000;

    // Fills in the sizes of a LIST answer, or the ids of a UIDL answer; what is no line of either is ignored.
    // Numbers above `count`, which the server gave for the whole mailbox, are ignored too.
    void Reset(std::size_t count) { records.assign(count, {}); }
    void ParseList(std::string_view text);
    void ParseUidl(std::string_view text);

    // Decides what is fetched and what is deleted on the server, and drops from the history what the server
    // does not have any more. False when the message named by a pop:// address is not there.
    bool ApplyHistory(RetrievalHistory& history, const RetrievalRules& rules);
    // Takes messages that the user has put aside out of the history, so that the next check offers them
    // again.
    void CutHistoryToChoice(RetrievalHistory& history) const;

    struct Total {
        std::size_t count = 0;
        std::uint64_t bytes = 0;
    };
    Total CountMarked() const;

    std::vector<TPopMsgRecord> records;
    // False when the server's answers do not fit each other, so that messages or their ids may be missing.
    bool complete = true;
};

// Ids for a server without UIDL, made from what TOP gives: the present one, and that of earlier versions.
std::string MakeUidl(std::string_view headerAndLines, std::uint64_t size);
std::string MakeOldUidl(std::string_view headerAndLines);

}
