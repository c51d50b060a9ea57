#include "msglist/ticker/TickerDialogs.h"

#include <QPushButton>
#include <QTimer>
#include <algorithm>

#include "msglist/selector/FolderSelector.h"
#include "msglist/ticker/TextNames.h"
#include "settings/preferences/PageSection.h"
#include "store/config/Settings.h"
#include "store/folders/MailStore.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/Rows.h"
#include "ui/pages/SettingsPage.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Services.h"

namespace mailer::msglist {
namespace {

using namespace rows;

constexpr Range kAges{0, 1'000'000};
constexpr TextId kUnits[] = {NamedText::TickerSeconds, NamedText::TickerMinutes, NamedText::TickerHours,
                             NamedText::TickerDays, NamedText::TickerWeeks};
constexpr PageRow kAgeRows[] = {
    Check("cbMaxLimit", NamedText::TickerMaxAge, kSetting<"Ticker/Check Max Age">),
    Under("cbMaxLimit", Number("eMaxAge", {}, kSetting<"Ticker/Max Age Limit">, kAges)),
    Beside("cbMaxLimit", Combo("cbMaxAgeValue", {}, kSetting<"Ticker/Max Age Measure">, kUnits)),
    Check("cbMinLimit", NamedText::TickerMinAge, kSetting<"Ticker/Check Min Age">),
    Under("cbMinLimit", Number("eMinAge", {}, kSetting<"Ticker/Min Age Limit">, kAges)),
    Beside("cbMinLimit", Combo("cbMinAgeValue", {}, kSetting<"Ticker/Min Age Measure">, kUnits)),
};
constexpr PageRow kButtonRows[] = {Button("bMTFolders", NamedText::TickerFolders),
                                   SameLine(Button("bMTMsgAge", NamedText::TickerAgeLimits))};

void AppendRealFolders(const TMailFolder& parent, std::vector<TMailFolder*>& folders) {
    for (TMailFolder* folder : parent.Subfolders()) {
        if (!folder->IsVirtual()) folders.push_back(folder);
        AppendRealFolders(*folder, folders);
    }
}

std::vector<TMailFolder*> AccessibleFolders(const MailStore& store) {
    std::vector<TMailFolder*> folders;
    for (const MailStore::TopEntry& top : store.GetOrder())
        if (const auto* account = std::get_if<Ref<TUser>>(&top); account && (*account)->IsAccessible())
            AppendRealFolders(store.Folders(**account).Root(), folders);
    AppendRealFolders(store.Folders(store.Root()).Root(), folders);
    return folders;
}

class TickerSection final : public PreferenceSection {
public:
    TickerSection(Services& services, std::function<void(bool)> preview)
        : services_(services), preview_(std::move(preview)) {}
    ~TickerSection() override { preview_(false); }

    QWidget* Widget() override {
        auto* page = new SettingsPage("TickerMessages", kButtonRows, services_.secrets);
        for (const auto& [name, run] :
             {std::pair("bMTFolders", &ChooseTickerFolders), {"bMTMsgAge", &EditTickerAgeLimits}})
            QObject::connect(&page->Get<QPushButton>(name), &QPushButton::clicked, page,
                             [&services = services_, page, run = run] { run(services, page); });
        // The button belongs to the section above, and this one is not yet in the dialog.
        QTimer::singleShot(0, page, [page, preview = preview_] {
            if (auto* apply = page->window()->findChild<QPushButton*>("bMTApply"))
                QObject::connect(apply, &QPushButton::clicked, page, [preview] { preview(true); });
        });
        return page;
    }
    Status Commit(TDataContainer&) override { return {}; }

private:
    Services& services_;
    const std::function<void(bool)> preview_;
};

}

void ChooseTickerFolders(Services& services, QWidget* owner) {
    const std::vector<TMailFolder*> offered = AccessibleFolders(services.store);
    std::vector<TMailFolder*> shown;
    std::ranges::copy_if(offered, std::back_inserter(shown),
                         [](const TMailFolder* folder) { return folder->Get(FolderProperty::ShowInTicker); });
    const auto choice = SelectFolders(
        owner, services.store,
        {.caption = Lng(Text::FlowtapeFolders), .flags = sfNoVirtual | sfAccessibleOnly, .checked = shown});
    if (!choice) return;
    Status saved;
    for (TMailFolder* folder : AccessibleFolders(services.store)) {
        const bool isChosen = std::ranges::count(choice->checked, folder) > 0;
        if (isChosen == folder->Get(FolderProperty::ShowInTicker)) continue;
        folder->Set(FolderProperty::ShowInTicker, isChosen);
        if (const Status status = folder->Save(); !status) saved = status;
    }
    if (!saved) ShowError(owner, saved.error());
}

void EditTickerAgeLimits(Services& services, QWidget* owner) {
    OkCancelDialog dialog(owner, "AgeLimitDialog", Lng(NamedText::TickerAgeCaption));
    auto* page = new SettingsPage("AgeLimits", kAgeRows, services.secrets);
    page->Fill(services.settings.Copy());
    dialog.Add(page);
    preferences::AddHelpButton(dialog, services);
    dialog.setMinimumWidth(dialog.fontMetrics().horizontalAdvance(dialog.windowTitle()) * 5 / 2);
    if (!dialog.Run()) return;
    TDataContainer edited = services.settings.Copy();
    page->Store(edited);
    services.settings.Apply(edited);
}

std::unique_ptr<PreferenceSection> MakeTickerSection(Services& services, std::function<void(bool)> preview) {
    return std::make_unique<TickerSection>(services, std::move(preview));
}

}
