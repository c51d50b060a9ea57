#include <algorithm>

#include "settings/preferences/PageSection.h"
#include "store/config/Settings.h"
#include "templates/ui/TemplateFrame.h"
#include "templates/ui/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/Services.h"

namespace mailer::templates {

std::optional<std::string> EditTemplate(Services& services, QWidget* owner, Ref<TUser> account,
                                        const std::string& text) {
    OkCancelDialog dialog(owner, "TplEditDlg", Lng(NamedText::TplEditTitle));
    dialog.setMinimumSize(400, 400);
    dialog.resize(720, 500);

    auto* frame = new TFr_Template(services, &dialog);
    frame->setObjectName("Ed_template");
    frame->SetAccount(std::move(account));
    frame->SetText(text);
    dialog.Add(frame, 1);
    preferences::AddHelpButton(dialog, services);
    frame->setFocus();

    Settings& settings = services.settings;
    const std::int32_t bounds[] = {
        settings.Get<"Viewer/TplEdit Left">(), settings.Get<"Viewer/TplEdit Top">(),
        settings.Get<"Viewer/TplEdit Width">(), settings.Get<"Viewer/TplEdit Height">()};
    if (std::ranges::count(bounds, setting_tables::kUnset) == 0)
        PlaceFormOnScreen(dialog, {bounds[0], bounds[1], bounds[2], bounds[3]});

    if (!dialog.Run()) return std::nullopt;
    const QRect place = PlaceOfForm(dialog);
    settings.Set<"Viewer/TplEdit Left">(place.x());
    settings.Set<"Viewer/TplEdit Top">(place.y());
    settings.Set<"Viewer/TplEdit Width">(place.width());
    settings.Set<"Viewer/TplEdit Height">(place.height());
    return frame->GetText();
}

}
