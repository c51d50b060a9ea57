/*
 * Declares the dialog that takes print settings in, lets the user change them and hands back an
 * edited copy, leaving the caller's settings alone.
 */
#pragma once

#include <array>

#include "store/config/PrintControl.h"
#include "ui/dialogs/OkCancelDialog.h"

class QComboBox;
class QDoubleSpinBox;

namespace mailer {
struct Services;
class SettingsPage;
}
namespace mailer::templates {
class TFr_Template;
}

namespace mailer::viewer {

class PrinterChoice;

// "Print Setup": edits a copy of print settings.
class TMsgPrintSetup final : public OkCancelDialog {
public:
    TMsgPrintSetup(Services& services, PrinterChoice& printer, const TMsgPrintControl& settings,
                   bool showsTemplate, QWidget* owner);
    ~TMsgPrintSetup() override;

    // Reads the controls at the time of the call, so call it before the dialog is destroyed.
    TMsgPrintControl GetSettings() const;

private:
    QWidget* MakeGeneralPage(PrinterChoice& printer);
    QWidget* MakeNumbersPage();
    void ShowMargins();
    void FillProfiles(std::int32_t chosen);
    void ShowSample();

    Services& services_;
    TMsgPrintControl settings_; // Its margins and unit follow the controls.
    // In the order left, right, top, bottom.
    std::array<QDoubleSpinBox*, 4> margins_{};
    QComboBox* profiles_ = nullptr;
    // Null if the dialog was made without the template tab.
    templates::TFr_Template* template_ = nullptr;
    SettingsPage* numbers_ = nullptr;
};

}
