#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "cardfile/CardFile.h"

// The values of a form's fields, and the calculations over them.
namespace mailer::cardfile {

// Values by field name, ignoring case. The cell of a table is named "column&row", with rows from 1.
class FormValues {
public:
    void Set(std::string_view name, std::string value);
    // Returns null if there is no such field.
    const std::string* Find(std::string_view name) const;
    std::string Get(std::string_view name) const;
    // Returns the cells of a column, up to the first row that does not exist.
    std::vector<std::string> GetTableColumn(std::string_view column) const;
    // Returns the number of the last row of a table in which a cell is filled.
    std::size_t CountFilledRows() const;

private:
    std::map<std::string, std::string> values_; // By folded name.
};

// Reads "name=value&name=value" without any decoding.
FormValues ParseValuesText(std::string_view text);
// Reads the text of each element as the value of the field of its name. The attribute ROWNUM selects a row.
FormValues ParseValuesXml(std::string_view xml);

// Drops or adds decimals without rounding. A count outside 0 to 5, or a text that is no plain number, leaves
// the text unchanged.
std::string CutDecimals(std::string text, int count);

// Evaluates a calculated parameter over the fields.
std::string CalculateField(const TCardFileParam& parameter, const FormValues& fields);

// Returns what is wrong with a submitted value, or an empty text. The value of a table's column has one line
// for each row. The empty ones after `filledRows` are not checked.
std::string CheckValue(const TCardFileParam& parameter, std::string_view value, std::size_t filledRows = 0);

}
