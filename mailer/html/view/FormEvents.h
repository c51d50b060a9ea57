#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// How the owner of a view takes part in the forms of a document. All text is UTF-8.
//
// Values: a check box is "1" or "0"; a radio group is the VALUE of its checked button; a drop-down list is
// the text of its option; a multiple list is ";a;c;"; a text area has CR LF between its lines. Dates and
// times are in the user's locale, and a date field without a date is empty.
namespace mailer::html {

struct FormValue {
    std::string name, value;
    // Set by GetInputValues: "FormatInpText", "FormatInpCheck", "FormatRadioLine", "FormatInpButton",
    // "FormatInpImg", "FormatInpMemo", "FormatInpGrid", "FormatInpSpin", "FormatInpMask", "FormatInpDate",
    // "FormatInpTime", "FormatListBox" or "FormatComboBox".
    std::string_view type;
    bool operator==(const FormValue&) const = default;
};

struct FormSubmission {
    std::string action, method, encType, charset, target;
    std::vector<FormValue> values;   // Without buttons and hidden inputs.
    std::optional<FormValue> button; // The submit button that was pressed, if it has a name.
};

// Every handler is optional. Without them a form can be filled in, but nothing is ever sent.
struct FormEvents {
    // Returns the initial value of a field, or nothing to use the document's. Called while loading. A grid
    // asks with "&" and each of its column names followed by CR LF, and takes its cells as lines, row by row.
    std::function<std::optional<std::string>(const std::string& name)> onReadInputValue;

    // Reports what the user changed; SetInputValue does not call it. A grid cell is named "column&row", with
    // rows from 1. After a grid row was deleted, `changes` holds all fields of the document and, for each
    // column, "-column&row" for the row that no longer exists. After a row was added it is empty.
    std::function<void(const std::vector<FormValue>& changes)> onInpValChange;

    // Returns the options of a SELECT with a SPECIALTYPE. An option that starts with "&" is preselected.
    std::function<std::vector<std::string>(const std::string& type)> onGetDataList;

    // A button with SPECIALTYPE and RELAVALUE was pressed. Returns the new value of the field it names.
    std::function<std::string(const std::string& buttonType, const std::string& value,
                              const std::string& fieldType)>
        onGetValue;

    // A text field or grid cell with LISTS was double-clicked. Call `deliver`, now or later, with the chosen
    // text. It may be followed by the cells of the chosen row, with a no-break space between all parts.
    // `deliver` does nothing once the document is gone.
    std::function<void(const std::string& listNames, std::function<void(const std::string& text)> deliver)>
        onShowList;

    std::function<void(const FormSubmission& submission)> onSubmit;
};

}
