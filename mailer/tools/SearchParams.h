#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "filters/conditions/Condition.h"
#include "filters/conditions/WebSearch.h"
#include "store/folders/FolderHandle.h"

namespace mailer::tools {

// What one search looks for.
struct TFindMsgParams {
    // The first line selects the form: "&" or "|" for one TAdvSearchParam on each further line, "@" for a
    // stored TAdvWebLikeParams, "?" for a condition of the sorting offices.
    std::string searchText = {};

    bool notReplied = false, unread = false, parked = false, withAttachments = false, flagged = false;
    bool matchCase = false, wholeWords = false, inEncrypted = false;
    // The values are kept while their tests are off. Days are local ones.
    bool testsBefore = false, testsAfter = false, testsLarger = false, testsSmaller = false,
         testsColour = false;
    std::chrono::sys_days before = {}, after = {};
    std::int32_t largerThanKB = 0, smallerThanKB = 0, colour = 0;

    bool operator==(const TFindMsgParams&) const = default;
};

// The parameters, prepared for testing. Any number of threads may use it.
class MessageQuery {
public:
    explicit MessageQuery(const TFindMsgParams& params);

    bool TestAttributes(const MessageRecord& record, bool isOnServer) const;
    // `forMissingText` is explained at TAdvWebLikeParams::Matches.
    bool TestText(filters::TMsgSource& source, std::optional<bool> forMissingText = {}) const;
    bool DecodesSecureParts() const { return params_.inEncrypted; }
    // Such a query must find what a rule or a virtual folder with the same condition finds.
    bool HasCondition() const { return condition_.has_value(); }
    // ConditionFlag bits.
    unsigned GetNeededParts() const;
    // Returns the criteria for this folder. If they are exact, the server's hits need only TestAttributes.
    filters::ImapCriteria GetImapCriteria(std::chrono::sys_seconds now, FolderHandle& folder,
                                          const filters::SourceContext& context) const;

private:
    filters::SearchTerm GetImapTerm(std::chrono::sys_seconds now, filters::TMsgSource* known = nullptr) const;

    const TFindMsgParams params_;
    std::chrono::sys_seconds before_, after_;
    bool needsAll_ = true;
    std::vector<filters::TAdvSearchParam> lines_; // those that the index can answer come first
    std::optional<filters::TAdvWebLikeParams> webQuery_;
    std::optional<filters::TMsgComplexFilter> condition_;
};

// Returns the lines of a search text after the first.
std::string_view BodyOfSearchText(std::string_view searchText);

// Returns the condition and the FastSearchFlag bits with which a virtual folder finds the same messages.
std::string ConditionOfSearch(const TFindMsgParams& params, bool hasLocalFolders = true);
std::int32_t FastSearchOf(const TFindMsgParams& params);

// One entry of the search history.
struct TSearchHistoryItem {
    TFindMsgParams params;
    std::vector<std::string> folders; // paths

    static TSearchHistoryItem FromText(std::string_view entry);
    std::string ToText() const;
    std::string GetCaption() const;
};

}
