#include "msglist/hints/HintSelector.h"

#include <QPushButton>

#include "msglist/hints/TextNames.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {
namespace {

using namespace rows;

constexpr TextId kUrlParts[] = {NamedText::HintAnyPart, NamedText::HintLeftPart, NamedText::HintRightPart};
constexpr PageRow kRows[] = {
    Number("eHtmlHintWaitBeforeShow", NamedText::HintShowAfter, kSetting<"Hints/WaitBeforeShow">, {1, 100}),
    Number("eHtmlHintTimeBeforeHide", NamedText::HintHideAfter, kSetting<"Hints/TimeBeforeHide">, {20, 500}),
    Number("eHtmlHintHideDistance", NamedText::HintHideDistance, kSetting<"Hints/HideDistance">, {50, 400}),
    Number("eHtmlHintMaxWidth", NamedText::HintMaxWidth, kSetting<"Hints/MaxWidth">, {300, 1000}),
    Number("eHtmlHintMaxHeight", NamedText::HintMaxHeight, kSetting<"Hints/MaxHeight">, {0, 9999}),
    Check("cbHtmlHintMoveOnMouse", NamedText::HintMoveOnMouse, kSetting<"Hints/MoveOnMouse">),
    Check("sb_AutoOpenUrl", NamedText::HintAutoOpen, kSetting<"Hints/AutoOpenUrl">),
    Under("sb_AutoOpenUrl",
          Combo("cb_openurlpart", NamedText::HintUrlPart, kSetting<"Hints/OpenPart">, kUrlParts)),
    Under("sb_AutoOpenUrl",
          Number("e_waitbefoopenurl", NamedText::HintOpenAfter, kSetting<"Hints/OpenWaitTime">, {0, 100})),
};
constexpr PageRow kButtonRows[] = {Button("bt_HintSelectHint", NamedText::HintSetup)};

class HintSetupSection final : public PreferenceSection {
public:
    explicit HintSetupSection(Services& services) : services_(services), edited_(services.settings.Copy()) {}

    QWidget* Widget() override {
        auto* page = new SettingsPage("HintSetup", kButtonRows, services_.secrets);
        QObject::connect(&page->Get<QPushButton>("bt_HintSelectHint"), &QPushButton::clicked, page,
                         [this, page] { RunDialog(page); });
        return page;
    }

    Status Commit(TDataContainer& settings) override {
        if (!isEdited_) return {};
        for (const PageRow& row : kRows)
            settings.CopyRangeFrom(edited_, row.property->number, row.property->number, 0);
        return {};
    }

private:
    void RunDialog(QWidget* owner) {
        OkCancelDialog dialog(owner, "Fm_HintSelector", Lng(NamedText::HintSetupCaption));
        auto* page = new SettingsPage("HintOptions", kRows, services_.secrets);
        page->Fill(edited_);
        dialog.Add(page);
        if (!dialog.Run()) return;
        page->Store(edited_);
        isEdited_ = true;
    }

    Services& services_;
    TDataContainer edited_;
    bool isEdited_ = false;
};

}

std::unique_ptr<PreferenceSection> MakeHintSetupSection(Services& services) {
    return std::make_unique<HintSetupSection>(services);
}

}
