/*
 * Lists the messages of a MAPI folder and hands their keys to a visitor, turning to slower
 * readings of the contents table while fewer messages have been seen than the folder claims to
 * hold. Run opens a fresh table for each of up to three passes, and the rows of each pass go
 * through Take. The passes share seen_, so a later one visits just what the earlier ones missed. A
 * requested stop ends the work between batches and rows, and also keeps further passes from
 * starting.
 */
#include "backup/exchange/FolderListing.h"

#include "core/Ascii.h"

namespace mailer::exchange {

using namespace mapi;
using std::to_string;

namespace {

// The upper bound for one QueryRows call of the first pass. Query goes on asking until a call
// returns no rows, so a larger folder takes several batches.
constexpr std::size_t kRowsPerQuery = 32'768;

// This list is also a marker: Query compares its columns with it to decide whether Take has to
// open the messages to get their keys.
const Columns kKeyColumns{Prop::EntryId, Prop::SearchKey, Prop::RecordKey};

using Names = std::initializer_list<std::pair<std::uint32_t, const char*>>;

// A number that is not in the list stays readable in the log: 12 gives "Unknown (12)".
std::string NameOf(std::uint32_t number, Names names) {
    for (const auto& [known, name] : names)
        if (known == number) return name;
    return "Unknown (" + to_string(number) + ')';
}

}

void FolderListing::Run() {
    const std::unique_ptr<Table> first = OpenTable();
    if (!first) return;
    Query(*first, kKeyColumns, kRowsPerQuery);
    // This also returns after a stop, so a cancelled listing is not reported as a shortage.
    if (!IsIncomplete()) return;

    const Status criteria = folder_.GetSearchCriteria();
    session_.Trace(criteria
                       ? "Search criteria is applied for this folder"
                       : "Unknown search criteria for this folder (HResult=" + criteria.error().detail + ')');
    session_.Report("GetContentsTable has returned only " + DescribeShortage(*first));
    if (const std::unique_ptr<Table> second = OpenTable()) {
        if (session_.IsTracing())
            session_.Trace("Table status in the beginning of query: " + TableStatusText(*second));
        // The second pass asks for the entry id alone, one row at a time. Take then opens each
        // unseen message and reads the two other keys from it.
        Query(*second, {Prop::EntryId}, 1);
        if (IsIncomplete())
            session_.Report("Still incomplete data: we have only " + DescribeShortage(*second));
    }
    if (!IsIncomplete()) return;

    session_.Trace("Trying HrQueryAllRows...");
    // These rows bring the three keys with them again, so Take is told not to open the messages.
    if (const std::unique_ptr<Table> third = OpenTable())
        if (const Result<Rows> rows = third->QueryAllRows(kKeyColumns);
            session_.Check(rows, "Table HrQueryAllRows failed"))
            Take(*rows, false);
    if (!IsIncomplete()) return session_.Trace("HrQueryAllRows has returned all the rows");
    session_.Report("Still incomplete data: after HrQueryAllRows we have only " + to_string(seen_.size()) +
                    " messages out of " + to_string(info_.contentCount));
}

// The ids of one message share their beginning, so only the neighbours need to be compared by the store.
bool FolderListing::WasSeen(const EntryId& id) const {
    // With "AB1" and "AB5" stored, "AB3" is compared with "AB5" and, if that differs, with "AB1".
    // An identical id is found as the first of the two. An empty id counts as unseen, because
    // IsSameEntry rejects it.
    const auto next = seen_.lower_bound(id);
    return (next != seen_.end() && session_.IsSameEntry(*next, id)) ||
           (next != seen_.begin() && session_.IsSameEntry(*std::prev(next), id));
}

std::unique_ptr<Table> FolderListing::OpenTable() const {
    auto table = folder_.GetContentsTable();
    return session_.Check(table, "Cannot GetContentsTable of a folder") ? std::move(*table) : nullptr;
}

void FolderListing::Query(Table& table, const Columns& columns, std::size_t batch) {
    if (!session_.Check(table.SetColumns(columns), "Cannot SetColumns for GetContentsTable of a folder"))
        return;
    // Each QueryRows call continues where the last one ended, so an empty batch means the end of
    // the table. A failed call ends the pass as well, and Run then decides whether another is
    // needed.
    while (!stop_.stop_requested()) {
        session_.Trace("Requesting " + to_string(batch) + " row(s)");
        const Result<Rows> rows = table.QueryRows(batch);
        if (!session_.Check(rows, "Cannot QueryRows for the folders table") || rows->empty()) return;
        Take(*rows, columns != kKeyColumns);
    }
}

void FolderListing::Take(const Rows& rows, bool opensMessages) {
    session_.Trace("Processing " + to_string(rows.size()) + " row(s)");
    // The row is a copy, since the properties of an opened message may replace it below.
    for (Props row : rows) {
        if (stop_.stop_requested()) return;
        session_.Trace("Message " + to_string(seen_.size()));
        // The id must be taken before the row is replaced, because the opened message is asked for
        // the other two keys only.
        const EntryId id = row.Text(Prop::EntryId);
        if (WasSeen(id)) continue;
        if (opensMessages && !id.empty()) {
            session_.Trace("Opening message with ENTRYID " + HexOfBytes(id) +
                           " to query its RECORD_KEY and SEARCH_KEY");
            // If the message cannot be opened or gives no properties, the row has no search and
            // record key, and the check for missing keys below rejects it.
            if (const auto message = folder_.OpenMessage(id);
                session_.Check(message, "Cannot open a MAPI message"))
                row = (*message)->GetProps({Prop::SearchKey, Prop::RecordKey}).ValueOr({});
        }
        const MessageKeys keys{id, row.Text(Prop::SearchKey), row.Text(Prop::RecordKey)};
        std::vector<std::string> missing;
        for (const auto& [name, key] : {std::pair<std::string, const std::string*>("ENTRYID", &keys.entryId),
                                        {"SEARCH_KEY", &keys.searchKey},
                                        {"RECORD_KEY", &keys.recordKey}})
            key->empty() ? missing.push_back("empty " + name) : session_.Trace(name + ' ' + HexOfBytes(*key));
        // A row that lacks a key is neither visited nor added to seen_. It still counts as
        // missing, so a later pass can deliver the same message with its keys.
        if (!missing.empty()) {
            session_.Report("A message in " + Quoted(info_.path) + " has " + Join(missing, ", ") + '.');
            continue;
        }
        seen_.insert(id);
        visit_(keys);
    }
}

std::string FolderListing::DescribeShortage(Table& table) const {
    return to_string(seen_.size()) + " messages while there are " + to_string(info_.contentCount) +
           " messages in the folder " + Quoted(info_.path) +
           ". Table status in the end of query: " + TableStatusText(table);
}

std::string FolderListing::TableStatusText(Table& table) const {
    std::string text = "Unknown status and type";
    if (const auto state = table.GetStatus())
        text = "Status: " +
               NameOf(state->status, {{0, "COMPLETE"},
                                      {7, "QCHANGED"},
                                      {9, "SORTING"},
                                      {10, "SORT_ERROR"},
                                      {11, "SETTING_COLS"},
                                      {13, "SETCOL_ERROR"},
                                      {14, "RESTRICTING"},
                                      {15, "RESTRICT_ERROR"}}) +
               ", Type: " + NameOf(state->type, {{0, "SNAPSHOT"}, {1, "KEYSET"}, {2, "DYNAMIC"}});
    // Each of these calls can fail by itself. The text then names the value as unknown and goes on
    // with the next one.
    const auto count = table.GetRowCount();
    text += count ? ", row count: " + to_string(*count) : ", unknown row count";
    const auto at = table.QueryPosition();
    text += at ? ", position: row=" + to_string(at->row) + " numerator=" + to_string(at->numerator) +
                     " denominator=" + to_string(at->denominator)
               : ", unknown position";
    const auto order = table.QuerySortOrder();
    // A failed call leaves the sort order out, while a successful call that returns no order is
    // written as nil.
    if (!order) return text;
    if (!*order) return text + ", SortCriteria is nil";
    if ((*order)->sorts == 0) return text + ", There is no information about how the table is sorted";
    return text + ", cSorts=" + to_string((*order)->sorts) +
           " cCategories=" + to_string((*order)->categories) + " cExpanded=" + to_string((*order)->expanded);
}

}
