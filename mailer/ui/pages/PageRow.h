#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "core/Property.h"
#include "core/Texts.h"

namespace mailer {

// One control of a page that edits stored settings. Write rows with designated initialisers.
struct PageRow {
    // Each comment names the widget that SettingsPage::Get() returns, and how the value is stored.
    enum Kind {
        Text,      // QLineEdit; stored without surrounding spaces
        Sealed,    // QLineEdit; stored sealed
        Password,  // QLineEdit with dots; stored sealed
        Memo,      // QPlainTextEdit
        Host,      // QComboBox that also accepts typed text
        Number,    // TXSpinEdit from `low` to `high`
        Check,     // QCheckBox
        CheckNot,  // QCheckBox that is checked while the setting is off
        Radio,     // QRadioButton for `value`; those of one property exclude each other
        Combo,     // QComboBox of `choices`; stores the choice's entry of `values`, or else its index
        CheckList, // TXTVCheckListBox of `choices`; see `values` and `more`
        Color,     // ColorButton; 00BBGGRR or kThemeColor
        Font,      // FontButton; `property` is the name, `more` the size and, optionally, the style bits
        File,      // QLineEdit with a Browse button
        Folder,    // QLineEdit with a Browse button
        Shortcut,  // TXShortcutEditor; see CodeOfKey()
        Time,      // QTimeEdit; the text "hh:mm", or minutes since midnight
        TimeRange, // two QTimeEdits, the second named "<name>To"; the text "hh:mm-hh:mm", or hhmmhhmm
        Button,    // QPushButton
        Value,     // QLabel beside a caption; the owner sets its text
        Note,      // QLabel across the whole width
        Heading,   // the same in bold
        Custom,    // an empty QWidget with a layout, across the whole width, which the owner fills
    };

    Kind kind;
    const char* name; // the control's object name
    TextId caption = {};
    std::optional<PropertyInfo> property = {}; // Without one, the page's owner handles the control.
    std::int32_t value = 0;
    bool sameLine = false; // continues the line of the previous row
    TextId missing = {};   // if set, the message that refuses an empty text
    std::span<const TextId> choices = {};
    // For a CheckList: each choice's bit in `property`.
    std::span<const std::int32_t> values = {};
    // Further properties. A CheckList without `property` has one boolean here for each choice.
    std::span<const PropertyInfo> more = {};
    std::int32_t low = 1, high = 65535;
    TextId unit = {};   // shown after the control, such as "minutes"
    TextId filter = {}; // for a File, as in TOpenDialog::filter

    // The name of an earlier Check, Radio or Combo row. This row is indented, and enabled only while that one
    // is enabled and checked, or has the value `when`. `unless` inverts the second condition.
    const char* dependsOn = nullptr;
    std::int32_t when = 1;
    bool unless = false;
    // Aligns a check box or button with the fields instead of the captions.
    bool underField = false;
};

}
