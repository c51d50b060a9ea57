#include "app/ApplicationsFeature.h"

#include "app/DesktopEntry.h"
#include "app/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"

namespace mailer {
namespace {

constexpr PageRow kRows[] = {
    rows::Check("cbExtImgViewer", NamedText::AppsUseExternalViewer, kSetting<"External Image Viewer">),
    rows::Heading("lMailHandler", NamedText::AppsDefaultMailProgram),
    rows::Plain(PageRow::Note, "lMailHandlerNote", NamedText::AppsOtherProgramsHand),
    rows::Button("bInstallMAPI", NamedText::AppsMakeVeloraDefault),
};

class ApplicationsPage final : public preferences::PageSection {
public:
    explicit ApplicationsPage(Services& services) : PageSection(services, "tbApps", kRows) {
        OnClick("bInstallMAPI", [this] { Install(); });
    }

private:
    void Install() {
        if (!AskToConfirm(page_, GetLng(NamedText::AppsMakeVeloraDefaultMail), Buttons::YesNo, Answer::No))
            return;
        if (const Status installed = InstallDesktopEntry(); !installed)
            return ShowError(page_, {installed.error().kind, GetLng(NamedText::AppsVeloraCouldNot),
                                     installed.error().text});
        ShowMessage(page_, Lng(NamedText::AppsVeloraNowYour));
    }
};

}

ApplicationsFeature::ApplicationsFeature(Services& services)
    : offer_(services.interfaces.Get<Preferences>().AddSection(PreferencePage::Applications, [&services] {
          return std::make_unique<ApplicationsPage>(services);
      })) {}

}
