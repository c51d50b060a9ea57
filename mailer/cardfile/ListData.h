#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mailer::cardfile {

// The no-break space, which ends every token of a list text.
inline constexpr std::string_view kNbsp = "\u00A0";

// Removes the first token and its terminator from `text`. Returns an empty token, and leaves the text alone,
// if it has no terminator.
std::string_view NextNbspToken(std::string_view& text);
// Returns the text as one token. No-break spaces and line breaks in it become spaces.
std::string NbspToken(std::string_view text);

// Identifies a list.
struct ListKey {
    std::string name, scope;

    std::string Caption() const { return name + " ; " + scope; }
    // Keys are compared without regard to case, like the sections of the store.
    bool operator==(const ListKey& other) const;
};
std::vector<ListKey> ParseListKeys(std::string_view text);
std::string FormatListKeys(const std::vector<ListKey>& keys);

struct ListField {
    std::string name;
    int editWidth = 100, visualWidth = 100;
    std::vector<std::string> values = {}; // One for each row, so that a column always moves with its field.

    bool operator==(const ListField&) const = default;
};

// A small table from which the user of a form picks a row.
struct TListData {
    static constexpr std::size_t kMaxFields = 1000;
    using Row = std::vector<std::string>;

    ListKey key;
    std::string info = {};
    bool isReadOnly = true; // The submit window does not offer it for editing.
    int keyField = 0;       // The field whose value a chosen row yields.
    std::vector<ListField> fields = {};

    // Any texts are accepted: what is missing reads as empty or 0.
    static TListData FromTexts(std::string_view structText, std::string_view dataText);
    std::string GetStructText() const;
    std::string GetDataText() const;

    bool IsEmpty() const { return key.name.empty(); }
    std::size_t RowCount() const { return fields.empty() ? 0 : fields.front().values.size(); }
    // Appends a field with an empty value in each row.
    void AddField(std::string name, int editWidth, int visualWidth);
    // Replaces the data. Surplus cells are dropped and missing ones are empty.
    void SetRows(const std::vector<Row>& rows);
    Row GetRow(std::size_t row) const;
    std::string KeyOfRow(std::size_t row) const;
    // Returns the cells of the comma-separated fields in `target`, or all cells if it is empty, as tokens.
    std::string RowText(std::size_t row, std::string_view target) const;
    // Returns the rows in which a cell contains the text, ignoring case; all rows if none does.
    std::vector<std::size_t> FilterRows(std::string_view text) const;

    bool operator==(const TListData&) const = default;
};

// The Base64 text in which a form carries its lists. Lists without a name are left out.
std::string EncodeTransferText(const std::vector<TListData>& lists);
std::vector<TListData> DecodeTransferText(std::string_view text);

}
