#include "pgp/ui/PgpSettings.h"

#include <QComboBox>

#include "addrbook/ui/forms/Forms.h"
#include "pgp/Gpg.h"
#include "pgp/ui/TextNames.h"
#include "store/config/Settings.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"
#include "ui/shell/Services.h"

namespace mailer::pgp {

namespace {

using namespace rows;
using addrbook::StatusOf;
using addrbook::ToQt;

constexpr Range kMinutes{0, 24 * 60};
constexpr PageRow kRows[] = {
    Plain(PageRow::Combo, "cbDefaultKey", NamedText::PgpDefaultKey),
    Check("cbEncryptToDefault", NamedText::PgpEncryptToDefault, kSetting<"PGP/Encrypt to DefKey">),
    Check("cbCompress", NamedText::PgpCompress, kSetting<"PGP/Compress">),
    Edit("eComment", NamedText::PgpComment, kSetting<"PGP/Comment BlockW">),
    Heading("lPassphrases", NamedText::PgpPassphrases),
    Check("cbCacheDec", NamedText::PgpCacheDecrypting, kSetting<"PGP/Cache Dec">),
    Beside("cbCacheDec", Number("eMinutesDec", {}, kSetting<"PGP/Minutes Dec">, kMinutes, Text::Minutes)),
    Check("cbCacheSig", NamedText::PgpCacheSigning, kSetting<"PGP/Cache Sig">),
    Beside("cbCacheSig", Number("eMinutesSig", {}, kSetting<"PGP/Minutes Sig">, kMinutes, Text::Minutes)),
    Plain(PageRow::Note, "lMinutes", NamedText::PgpZeroMinutes),
};

}

void ConfigurePgpHost(Services& services, Gpg& gpg, QWidget* owner) {
    constexpr TextId kCaption = NamedText::PgpSettingsCaption;
    Result<std::vector<Key>> own = std::vector<Key>();
    addrbook::Succeeded(owner,
                        addrbook::RunWithProgress(owner, kCaption, [&](const addrbook::WorkControl& control) {
                            return StatusOf(own = gpg.ListOwnKeys(control.stop));
                        }));

    TDataContainer edited = services.settings.Copy();
    PageDialog dialog("PgpSettings", Lng(kCaption), edited, services.secrets, owner);
    auto& keys = dialog.AddPage("PgpPage", kRows).Get<QComboBox>("cbDefaultKey");
    const QString stored = ToQt(GetDefaultKeyId(services.settings));
    keys.addItem(Lng(NamedText::PgpSendersKey), QString(""));
    for (const Key& key : std::move(own).ValueOr({}))
        if (const std::string& id = key.subkeys.front().id; key.IsUsable())
            keys.addItem(ToQt(key.Name() + " (" + id + ")"), ToQt(id));
    if (keys.findData(stored) < 0) keys.addItem(stored, stored);
    keys.setCurrentIndex(keys.findData(stored));
    if (!dialog.Run()) return;
    services.settings.Apply(edited);
    SetDefaultKeyId(services.settings, keys.currentData().toString().toStdString());
    gpg.ForgetPassphrases();
}

void ShowPgpVersion(Gpg& gpg, QWidget* owner) {
    Result<std::string> version = std::string();
    const Status read = addrbook::RunWithProgress(owner, NamedText::PgpSettingsCaption,
                                                  [&](const addrbook::WorkControl& control) {
                                                      return StatusOf(version = gpg.GetVersion(control.stop));
                                                  });
    if (!addrbook::Succeeded(owner, read)) return;
    ShowMessage(owner, Lng(NamedText::PgpVersion, GpgRunner::FindProgram().ValueOr({}).string(), *version));
}

}
