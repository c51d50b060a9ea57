#pragma once

#include <QWidget>
#include <functional>
#include <string>
#include <variant>
#include <vector>

#include "ui/pages/PageRow.h"

namespace mailer {

// The controls of one row, and the conversion between them and stored values. Internal to SettingsPage.
struct PageField {
    using Value = std::variant<std::int32_t, std::string>;
    // One for each property of the row: `property`, then `more`.
    using Values = std::vector<Value>;

    std::vector<QWidget*> widgets; // The first is the control itself.
    std::function<void(const Values&)> show = {};
    // Overwrites the stored values with what the controls hold.
    std::function<void(Values&)> read = {};
};

// Creates the controls, which the caller adds to the page. `changed` is called when one of them changes.
PageField MakePageField(const PageRow& row, QWidget& page, const std::function<void()>& changed);

}
