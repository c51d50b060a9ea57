/*
 * Reads submitted values from plain or XML text, calculates with them and checks them. Table cells
 * lie in the same map as ordinary fields, under names such as "price&2", and the XML reader, the
 * column lookup and the row count all rely on that spelling. A calculation takes single fields or
 * whole columns from the map, and its result is then cut to the decimals that the parameter asks
 * for. Text that is no number counts as 0 in calculations but is an error in checks.
 */
#include "cardfile/FormValues.h"

#include <algorithm>
#include <numeric>

#include "cardfile/TextNames.h"
#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "editctl/calculator/Calculator.h"
#include "html/parser/Entities.h"

namespace mailer::cardfile {

namespace {

constexpr int kMaxDecimals = 5;

double NumberOf(std::string_view text) { return ParseNumber(text).value_or(0); }

double EvaluateFunction(std::string_view name, const std::vector<std::string>& cells) {
    // Returning here keeps the mean from dividing by zero, and the maximum and minimum from
    // reading an empty range.
    if (cells.empty()) return 0;
    std::vector<double> values;
    for (const std::string& cell : cells) values.push_back(NumberOf(cell));
    const double sum = std::accumulate(values.begin(), values.end(), 0.0),
                 count = static_cast<double>(values.size());
    const std::pair<std::string_view, double> results[] = {{"summ", sum},
                                                           {"middle", sum / count},
                                                           {"count", count},
                                                           {"max", std::ranges::max(values)},
                                                           {"min", std::ranges::min(values)}};
    for (const auto& [function, result] : results)
        if (EqualNoCase(name, function)) return result;
    return 0;
}

// Removes the text up to and including `end` from `text`, and returns it without `end`.
std::string_view CutUntil(std::string_view& text, std::string_view end) {
    // If `end` is missing, find returns npos and the whole rest is taken. The minimum below then
    // keeps the cut within the text.
    const std::string_view before = text.substr(0, text.find(end));
    text.remove_prefix(std::min(text.size(), before.size() + end.size()));
    return before;
}

// Returns the field that a start tag names.
std::string FieldOfTag(std::string_view tag) {
    const std::string name(tag.substr(0, tag.find_first_of(" \t\r\n/")));
    // The search starts behind the name, so an element that is itself called ROWNUM is not
    // mistaken for the attribute.
    const std::size_t attribute = FindNoCase(tag, "ROWNUM", name.size());
    if (attribute == tag.npos) return name;
    // Cuts up to the opening quote, or everything if there is none, which leaves no row number.
    // The tag q ROWNUM='2' gives "q&2", and a row below 1 or an unreadable one gives plain q.
    tag.remove_prefix(std::min(tag.size() - 1, tag.find_first_of("\"'", attribute)) + 1);
    const int row = ParseInteger<int>(Trim(tag.substr(0, tag.find_first_of("\"'")))).value_or(0);
    return row >= 1 ? name + '&' + std::to_string(row) : name;
}

}

void FormValues::Set(std::string_view name, std::string value) { values_[FoldCase(name)] = std::move(value); }

const std::string* FormValues::Find(std::string_view name) const {
    const auto found = values_.find(FoldCase(name));
    return found == values_.end() ? nullptr : &found->second;
}

std::string FormValues::Get(std::string_view name) const {
    const std::string* value = Find(name);
    return value ? *value : "";
}

std::vector<std::string> FormValues::GetTableColumn(std::string_view column) const {
    std::vector<std::string> cells;
    // The number of cells found so far gives the next row. An empty cell continues the column, and
    // only a missing one ends it.
    while (const std::string* cell = Find(std::string(column) + '&' + std::to_string(cells.size() + 1)))
        cells.push_back(*cell);
    return cells;
}

std::size_t FormValues::CountFilledRows() const {
    std::size_t rows = 0;
    for (const auto& [name, value] : values_) {
        const std::size_t end = name.rfind('&');
        // A number that cannot be read counts as row 0. All tables of the form share this count,
        // since the column name is not looked at.
        if (end != name.npos && !Trim(value).empty())
            rows = std::max(rows, ParseInteger<std::size_t>(name.substr(end + 1)).value_or(0));
    }
    return rows;
}

FormValues ParseValuesText(std::string_view text) {
    FormValues values;
    while (!text.empty()) {
        const std::string_view name = CutToken(text, '=');
        // Must be found out before CutToken removes the separator. An empty value at the very end
        // is dropped: "b=&c=" sets b to an empty text and leaves c out.
        const bool isLast = text.find('&') == text.npos;
        if (const std::string_view value = CutToken(text, '&'); !isLast || !value.empty())
            values.Set(name, std::string(value));
    }
    return values;
}

FormValues ParseValuesXml(std::string_view xml) {
    FormValues values;
    std::string field, content;
    while (!xml.empty()) {
        // Entities are decoded only in ordinary text. A literal section is added as it stands, and
        // a comment does not interrupt the value around it.
        content += html::DecodeEntities(CutToken(xml, '<'));
        if (constexpr std::string_view kLiteral = "![CDATA["; xml.starts_with(kLiteral)) {
            content += CutUntil(xml, "]]>").substr(kLiteral.size());
        } else if (xml.starts_with("!--")) {
            CutUntil(xml, "-->");
        } else {
            const std::string_view tag = CutToken(xml, '>');
            // Stores the text since the last tag, before the field is replaced. An end tag also
            // clears the field, so a parent element gets no value after its children: in
            // <f><t>a</t></f> only t is set.
            if (tag.starts_with('/') && !field.empty()) values.Set(field, std::string(Trim(content)));
            field = tag.starts_with('/') || tag.ends_with('/') ? "" : FieldOfTag(tag);
            content.clear();
        }
    }
    return values;
}

std::string CutDecimals(std::string text, int count) {
    if (count < 0 || count > kMaxDecimals || !ParseNumber(text)) return text;
    // The calculator uses an exponent only for values that are too small for any of these decimals.
    if (FindNoCase(text, "e-") != text.npos) text = "0";
    // Digits cannot be added or cut behind any other exponent, so such a number stays as it is.
    if (FindNoCase(text, "e") != text.npos) return text;
    if (text.find('.') == text.npos) text += '.';
    // The point added above gives the cut a fixed place: 7 with two decimals becomes "7." and then
    // "7.00". With no decimals the point goes too, so 2.5 becomes 2.
    text.resize(text.find('.') + (count > 0 ? count + 1 : 0), '0');
    return text;
}

std::string CalculateField(const TCardFileParam& parameter, const FormValues& fields) {
    using editctl::ExpTokens, editctl::ExpValue;
    bool wantsColumn = false; // The argument of a function is a column's name, not a field's value.
    const std::string result = editctl::EvaluateExpression(
        parameter.expression,
        {.variable =
             [&](std::string_view name, const ExpTokens&) {
                 // Gives both readings of a name: its text, only while a function asks for a
                 // column, and the number in the field, which is 0 if the field is missing.
                 return ExpValue{wantsColumn ? std::string(name) : "", NumberOf(fields.Get(name))};
             },
         .function =
             [&](std::string_view name, const ExpTokens& arguments) {
                 if (arguments.size() != 1 || !arguments[0]) return ExpValue();
                 // The text of the argument is worked out during GetText, which calls the handler
                 // above. The flag must be on just for that call, or later names would be taken
                 // for columns.
                 wantsColumn = true;
                 std::string column = arguments[0]->GetText();
                 wantsColumn = false;
                 if (column.starts_with('(') && column.ends_with(')'))
                     column = column.substr(1, column.size() - 2);
                 return ExpValue{{}, EvaluateFunction(name, fields.GetTableColumn(column))};
             }});
    // Decimals that cannot be read become -1, which CutDecimals treats as a request to change
    // nothing.
    return parameter.hasDecimals
               ? CutDecimals(result, ParseInteger<int>(Trim(parameter.decimals)).value_or(-1))
               : result;
}

std::string CheckValue(const TCardFileParam& parameter, std::string_view value, std::size_t filledRows) {
    if (parameter.isMandatory && Trim(value).empty()) return ' ' + GetLng(NamedText::CfEmptyEdit);
    if (parameter.type != TCardFileParam::Type::Numeric) return {};
    std::vector<std::string_view> rows = SplitLines(value);
    // An empty value still counts as one row, so a numeric field rejects it. Empty rows at the end
    // go only down to `filledRows`: with 2, the value 2 followed by empty lines keeps its empty
    // second row, and that is an error.
    if (rows.empty()) rows.emplace_back();
    while (rows.size() > std::max<std::size_t>(1, filledRows) && Trim(rows.back()).empty()) rows.pop_back();
    for (const std::string_view row : rows) {
        const std::optional<double> number = ParseNumber(row);
        if (!number) return ' ' + GetLng(NamedText::CfNumericValue);
        if (parameter.hasMinimum && *number < NumberOf(parameter.minimum))
            return ' ' + FormatText(NamedText::CfMinimum, parameter.minimum);
        if (parameter.hasMaximum && *number > NumberOf(parameter.maximum))
            return ' ' + FormatText(NamedText::CfMaximum, parameter.maximum);
    }
    return {};
}

}
