#pragma once

#include <initializer_list>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

#include "filters/conditions/Condition.h"
#include "msglist/model/TextSource.h"

namespace mailer {
class MailStore;
}

namespace mailer::msglist {

// Where a filter came from, so that all filters of one origin can be removed together.
enum class FilterMode { Command = 1, ViewMode = 2, SearchTab = 3, Tab = 4 };

// One test that narrows a message list. Filters are values; any thread may use one.
class TXTMLFilter {
public:
    // The numbers begin the text forms.
    enum class Type {
        Unread = 245091,
        Flagged = 245092,
        Attachments = 245093,
        Parked = 245094,
        Sender = 246094,
        Recipients = 246095,
        Subject = 246096,
        Memo = 246097,
        SubText = 246098,
        Size = 247091,
        Received = 247092,
        Created = 247093,
        Colour = 248091,
        Priority = 248092,
        Condition = 248094,
        Flags = 248095,
    };
    enum Part : unsigned { InSender = 1, InRecipients = 2, InSubject = 4, InMemo = 8, InAll = 15 };
    static constexpr int kOtherGroup = 1000;

    // `group` is 1 to 8: unread, read, flagged, not flagged, parked, not parked, with and without
    // attachments.
    static TXTMLFilter OfGroup(int group);
    // Returns the filter for messages that are like the sample in a column; nothing for other columns.
    static std::optional<TXTMLFilter> FromMessage(int column, const TMailMessage& sample);
    // InAll finds messages like the quick search. Else one of the parts must contain the text as it stands.
    static TXTMLFilter OfSubText(std::string_view text, unsigned parts, FilterMode mode);
    static TXTMLFilter OfCondition(std::string_view conditionText, FilterMode mode);
    static TXTMLFilter OfFlags(std::uint32_t required, std::uint32_t forbidden, FilterMode mode);

    // The fields that Match reads; none if it needs only the entry. A condition always passes there; see
    // FilterChain::Select.
    struct Fields {
        EntryTexts::Field first, last;
    };
    std::optional<Fields> NeededTexts() const;
    bool Match(const ListEntry& entry, const EntryTexts& texts) const;
    // Filters with equal texts are the same.
    std::string GetText() const;
    int GetGroup() const;
    // Cheap filters have a high order and are tested first.
    int Order() const;
    void AddToComplex(filters::TMsgComplexFilter& complex) const;

    Type type = Type::Unread;
    FilterMode mode = FilterMode::Command;
    bool isForOneFolder = false; // It would hide mail in others, although nothing there shows why.

private:
    friend class FilterChain;
    void SetText(std::string_view text);

    // The expected value, the parts, the bounds of a range, or the required and the forbidden flags.
    std::int64_t first_ = 0, second_ = 0;
    std::string text_, folded_;
    SearchWords words_;
    filters::TMsgComplexFilter condition_;
};

// Messages for which a condition could not be answered, and why.
struct Unanswered {
    std::set<MessageKey> messages;
    std::optional<Error> why;
};

// The filters of a list, by descending order. A message is shown if it passes all of them.
class FilterChain {
public:
    bool empty() const { return filters_.empty(); }

    // A filter that the chain already has is not added again.
    void Insert(TXTMLFilter filter);
    // Returns whether any filter was removed.
    bool RemoveByModes(std::initializer_list<FilterMode> modes);
    bool RemoveThoseOfFolder();
    bool HasMode(FilterMode mode) const;
    std::vector<TXTMLFilter> OfMode(FilterMode mode) const;

    // Returns the group that all filters have in common, else kOtherGroup; 0 for an empty chain.
    int GetChainGroup() const;
    filters::TMsgComplexFilter ToCondition() const;

    // Whether Select reads message bases, which the main thread must not wait for.
    bool HasCondition() const;
    // Returns the entries that pass. They must be sorted by key. A message whose condition cannot be
    // answered, for example because an address book is missing or its text is on a server, does not pass and
    // is added to `unanswered`.
    Entries Select(Entries entries, const MailStore& store, const filters::SourceContext& context,
                   std::stop_token stop = {}, Unanswered* unanswered = nullptr) const;

private:
    std::vector<TXTMLFilter> filters_;
};

// Reads the filter text of a list tab: flag names that each follow a "\1", then optionally a condition.
std::vector<TXTMLFilter> ParseQuickFilterText(std::string_view text, FilterMode mode);

}
