#include "cardfile/ListData.h"

#include <algorithm>
#include <numeric>

#include "core/Ascii.h"
#include "core/SearchFolding.h"
#include "core/Unicode.h"
#include "crypto/Hash.h"
#include "message/charsets/TransferCoders.h"

namespace mailer::cardfile {

namespace {

int NextNumber(std::string_view& text) { return ParseInteger<int>(NextNbspToken(text)).value_or(0); }

std::size_t NextCount(std::string_view& text, std::size_t limit) {
    return std::min<std::size_t>(std::max(0, NextNumber(text)), limit);
}

std::string NumberToken(std::int64_t number) { return NbspToken(std::to_string(number)); }

}

std::string_view NextNbspToken(std::string_view& text) {
    const std::size_t end = text.find(kNbsp);
    if (end == text.npos) return {};
    const std::string_view token = text.substr(0, end);
    text.remove_prefix(end + kNbsp.size());
    return token;
}

std::string NbspToken(std::string_view text) {
    return ReplaceAll(Join(SplitLines(text), " "), kNbsp, " ").append(kNbsp);
}

bool ListKey::operator==(const ListKey& other) const {
    return FoldCase(Trim(name)) == FoldCase(Trim(other.name)) &&
           FoldCase(Trim(scope)) == FoldCase(Trim(other.scope));
}

std::vector<ListKey> ParseListKeys(std::string_view text) {
    std::vector<ListKey> keys;
    for (;;) {
        const std::string_view name = NextNbspToken(text);
        if (text.find(kNbsp) == text.npos) return keys;
        keys.push_back({std::string(name), std::string(NextNbspToken(text))});
    }
}

std::string FormatListKeys(const std::vector<ListKey>& keys) {
    std::string text;
    for (const ListKey& key : keys) text += NbspToken(key.name) + NbspToken(key.scope);
    return text;
}

TListData TListData::FromTexts(std::string_view structText, std::string_view dataText) {
    // Dropping an incomplete last token keeps the search for missing tokens short.
    for (std::string_view* text : {&structText, &dataText}) {
        const std::size_t last = text->rfind(kNbsp);
        *text = text->substr(0, last == text->npos ? 0 : last + kNbsp.size());
    }
    TListData list;
    list.key.name = NextNbspToken(structText);
    list.info = NextNbspToken(structText);
    list.key.scope = NextNbspToken(structText);
    list.isReadOnly = NextNbspToken(structText) == "yes";
    list.keyField = NextNumber(structText);
    // The counts are bounded by the size of the texts, so that a short text cannot claim much memory.
    list.fields.resize(NextCount(structText, std::min(kMaxFields, structText.size())));
    for (ListField& field : list.fields)
        field = {std::string(NextNbspToken(structText)), NextNumber(structText), NextNumber(structText)};

    const std::size_t columns = NextCount(dataText, kMaxFields);
    const std::size_t rows =
        NextCount(dataText, 8 * dataText.size() / std::max<std::size_t>(8, list.fields.size()));
    for (std::size_t column = 0; column < list.fields.size(); ++column) {
        list.fields[column].values.resize(rows);
        if (column < columns)
            for (std::string& value : list.fields[column].values) value = NextNbspToken(dataText);
    }
    return list;
}

std::string TListData::GetStructText() const {
    std::string text = NbspToken(key.name) + NbspToken(info) + NbspToken(key.scope) +
                       NbspToken(isReadOnly ? "yes" : "no") + NumberToken(keyField) +
                       NumberToken(std::ssize(fields));
    for (const ListField& field : fields)
        text += NbspToken(field.name) + NumberToken(field.editWidth) + NumberToken(field.visualWidth);
    return text;
}

std::string TListData::GetDataText() const {
    if (fields.empty()) return {};
    std::string text = NumberToken(std::ssize(fields)) + NumberToken(RowCount());
    for (const ListField& field : fields)
        for (const std::string& value : field.values) text += NbspToken(value);
    return text;
}

void TListData::AddField(std::string name, int editWidth, int visualWidth) {
    fields.push_back({std::move(name), editWidth, visualWidth, std::vector<std::string>(RowCount())});
}

void TListData::SetRows(const std::vector<Row>& rows) {
    for (std::size_t column = 0; column < fields.size(); ++column) {
        fields[column].values.clear();
        for (const Row& row : rows) fields[column].values.push_back(column < row.size() ? row[column] : "");
    }
}

TListData::Row TListData::GetRow(std::size_t row) const {
    Row cells;
    for (const ListField& field : fields) cells.push_back(field.values[row]);
    return cells;
}

std::string TListData::KeyOfRow(std::size_t row) const {
    return keyField >= 0 && keyField < std::ssize(fields) ? fields[keyField].values[row] : "";
}

std::string TListData::RowText(std::size_t row, std::string_view target) const {
    std::string text;
    if (target.empty())
        for (const std::string& cell : GetRow(row)) text += NbspToken(cell);
    for (const std::string_view name : Split(target, ',')) {
        const auto field = std::ranges::find(fields, FoldCase(Trim(name)),
                                             [](const ListField& each) { return FoldCase(each.name); });
        text += NbspToken(field == fields.end() ? "" : field->values[row]);
    }
    return text;
}

std::vector<std::size_t> TListData::FilterRows(std::string_view text) const {
    std::vector<std::size_t> all(RowCount());
    std::iota(all.begin(), all.end(), 0);
    std::vector<std::size_t> found = all;
    std::erase_if(found, [&, wanted = FoldForSearch(text)](std::size_t row) {
        return std::ranges::none_of(fields, [&](const ListField& field) {
            return FoldForSearch(field.values[row]).find(wanted) != wanted.npos;
        });
    });
    return found.empty() ? all : found;
}

std::string EncodeTransferText(const std::vector<TListData>& lists) {
    std::string text;
    for (const TListData& list : lists)
        if (!list.IsEmpty()) text += list.GetStructText() + "\r\n" + list.GetDataText() + "\r\n";
    return crypto::Base64(text);
}

std::vector<TListData> DecodeTransferText(std::string_view text) {
    const std::string decoded = TextOfBytes(DecodeTransfer(TransferEncoding::Base64, text));
    const std::vector<std::string_view> lines = SplitLines(decoded);
    std::vector<TListData> lists;
    for (std::size_t i = 0; i + 1 < lines.size(); i += 2)
        if (TListData list = TListData::FromTexts(lines[i], lines[i + 1]); !list.IsEmpty())
            lists.push_back(std::move(list));
    return lists;
}

}
