#include "addrbook/formats/CsvTable.h"

#include <langinfo.h>

#include <algorithm>
#include <set>
#include <span>

#include "addrbook/formats/Csv.h"
#include "addrbook/formats/Dates.h"
#include "core/Ascii.h"

namespace mailer::addrbook {

namespace {

// Larger tables stay as they are, because filling up their rows would take too much memory.
constexpr std::size_t kMaxCells = 5'000'000;

void EraseColumns(std::vector<CsvRow>& rows, const std::set<std::size_t>& columns) {
    for (CsvRow& row : rows)
        for (auto column = columns.rbegin(); column != columns.rend(); ++column)
            row.erase(row.begin() + static_cast<std::ptrdiff_t>(*column));
}

// Some programs write a birthday as three columns. They become one, in the place of the day.
void JoinBirthdays(std::vector<CsvRow>& rows) {
    const auto find = [&](std::string_view letters) {
        const auto is = [&](const std::string& title) { return EqualNoCase(LettersOf(title), letters); };
        return static_cast<std::size_t>(std::ranges::find_if(rows[0], is) - rows[0].begin());
    };
    const std::size_t year = find("BirthYear"), month = find("BirthMonth"), day = find("BirthDay");
    if (std::max({year, month, day}) >= rows[0].size()) return;
    for (CsvRow& row : rows)
        row[day] = &row == &rows[0] ? "Birthday" : JoinBirthday(row[year], row[month], row[day]);
    EraseColumns(rows, {year, month});
}

// Other programs write "3/5/1980" in the order of their system. Where neither points nor a number above 12
// show which one is the day, the order of this system is assumed. An empty date such as "0/0/00" is removed.
void UnifyBirthdays(std::vector<CsvRow>& rows) {
    for (std::size_t column = 0; column < rows[0].size(); ++column) {
        if (FieldOfCsvTitle(rows[0][column]) != Field::Birthday) continue;
        const auto partsOf = [column](const CsvRow& row) {
            const std::string text = ReplaceAll(ReplaceAll(row[column], ".", "/"), "-", "/");
            std::vector<std::string> parts;
            for (const std::string_view part : Split(text, '/')) parts.emplace_back(Trim(part));
            return parts.size() == 3 && parts[2].size() == 4 ? parts : std::vector<std::string>();
        };
        const std::string_view format = ::nl_langinfo(D_FMT);
        const auto hasPoint = [column](const CsvRow& row) {
            return row[column].find('.') != row[column].npos;
        };
        bool dayFirst = std::ranges::any_of(rows, hasPoint) || format.find("%d") < format.find("%m");
        for (const CsvRow& row : rows)
            if (const auto parts = partsOf(row); !parts.empty())
                for (const int i : {0, 1})
                    if (ParseInteger<int>(parts[std::size_t(i)]).value_or(0) > 12) dayFirst = i == 0;
        for (CsvRow& row : std::span(rows).subspan(1)) {
            std::string& cell = row[column];
            if (const auto parts = partsOf(row); !parts.empty())
                cell = JoinBirthday(parts[2], parts[dayFirst], parts[!dayFirst]);
            if (cell.find_first_not_of("0/.- ") == cell.npos) cell.clear();
        }
    }
}

// Some programs write a street as several columns, "Home Street" and "Home Street 2".
void JoinStreets(std::vector<CsvRow>& rows) {
    std::set<std::size_t> joined;
    for (std::size_t column = 0; column < rows[0].size(); ++column) {
        const std::string& title = rows[0][column];
        const auto field = FieldOfCsvTitle(title);
        if ((field != Field::HomeStreet && field != Field::WorkStreet) || !IsDigit(title.back())) continue;
        const auto first =
            std::ranges::find(rows[0], Trim(std::string_view(title).substr(0, title.size() - 1)));
        if (first == rows[0].end()) continue;
        const auto target = static_cast<std::size_t>(first - rows[0].begin());
        for (CsvRow& row : std::span(rows).subspan(1))
            if (!Trim(row[column]).empty()) row[target] += (row[target].empty() ? "" : "\r\n") + row[column];
        joined.insert(column);
    }
    EraseColumns(rows, joined);
}

std::string PhoneTitle(std::string_view label, bool isWork) {
    const auto has = [&](std::string_view word) { return label.find(word) != label.npos; };
    if (has("fax")) return isWork ? "Work fax" : "Home fax";
    if (has("mobil") || has("cell")) return "Mobile phone";
    if (has("pager")) return "Pager";
    return isWork ? "Work phone" : "Home phone";
}

// Some programs write beside a number or an address what it is: "Phone 1 - Label", "Phone 1 - Value". Each
// value moves to a column of its kind.
void SortByLabels(std::vector<CsvRow>& rows) {
    const CsvRow titles = rows[0];
    const auto put = [&](CsvRow& row, const std::string& title, std::string_view text) {
        std::size_t column = titles.size();
        while (column < rows[0].size() && (rows[0][column] != title || !row[column].empty())) ++column;
        if (column == rows[0].size())
            for (CsvRow& each : rows) each.push_back(&each == &rows[0] ? title : "");
        row[column] = text;
    };
    std::set<std::size_t> moved;
    std::vector<std::set<bool>> addresses(rows.size()); // Whether a row already has one at work, and at home.
    for (std::size_t i = 0; i < titles.size(); ++i) {
        const std::size_t end = std::min(titles[i].find(" - "), titles[i].size());
        const std::string group = titles[i].substr(0, end), kind = LettersOf(group);
        const bool isPhone = kind == "Phone", isAddress = kind == "Address";
        if ((!isPhone && !isAddress && kind != "Website") ||
            (titles[i] != group + " - Label" && titles[i] != group + " - Type"))
            continue;
        std::vector<std::size_t> values;
        for (std::size_t j = 0; j < titles.size(); ++j)
            if (titles[j].starts_with(group + " - ") && FieldOfCsvTitle(titles[j])) values.push_back(j);
        moved.insert(values.begin(), values.end());
        for (std::size_t r = 1; r < rows.size(); ++r) {
            CsvRow& row = rows[r];
            const std::string label = ToLowerAscii(row[i]);
            bool isWork = label.find("work") != label.npos || label.find("business") != label.npos;
            if (std::ranges::all_of(values, [&](std::size_t j) { return Trim(row[j]).empty(); })) continue;
            if (isAddress && !addresses[r].insert(isWork).second) {
                isWork = !isWork;
                if (!addresses[r].insert(isWork).second) continue; // A contact has only two.
            }
            for (const std::size_t j : values) {
                const std::string text = ReplaceAll(row[j], " ::: ", "\n"); // between several values
                if (isAddress)
                    put(row, (isWork ? "Business address" : "Home address") + titles[j].substr(end + 2),
                        text);
                else
                    for (const std::string_view value : Split(text, '\n'))
                        if (!Trim(value).empty())
                            put(row,
                                isPhone  ? PhoneTitle(label, isWork)
                                : isWork ? "Work web page"
                                         : "Web page",
                                Trim(value));
            }
        }
    }
    EraseColumns(rows, moved);
}

}

std::string LettersOf(std::string_view title) {
    std::string letters;
    std::ranges::copy_if(title, std::back_inserter(letters), IsAsciiLetter);
    return letters;
}

void SimplifyCsvTable(std::vector<CsvRow>& rows) {
    if (rows.empty()) return;
    std::size_t columns = 0;
    for (const CsvRow& row : rows) columns = std::max(columns, row.size());
    if (columns > kMaxCells / rows.size()) return;
    for (CsvRow& row : rows) row.resize(columns);
    JoinBirthdays(rows);
    UnifyBirthdays(rows);
    JoinStreets(rows);
    SortByLabels(rows);
}

}
