#pragma once

#include <span>

#include "filters/rules/FilterAction.h"
#include "filters/ui/actions/DialogController.h"
#include "ui/pages/PageRow.h"

// The dialog page of each kind of action. Internal to this module.
namespace mailer::filters {

struct ActionPage {
    ActionType type;
    TextId title;
    const char* name;
    std::span<const PageRow> rows;
    void (*exchange)(const TDialogController& page, ActionSettings& settings);
    bool hasTemplate = false; // The template frame is shown below the rows.
};

// Returns null for a kind that has no settings, or a dialog of another feature.
const ActionPage* FindActionPage(ActionType type);

}
