#include "pgp/ui/PgpSettings.h"

#include <QComboBox>
#include <QLineEdit>

#include "addrbook/ui/forms/Forms.h"
#include "pgp/Gpg.h"
#include "pgp/TextNames.h"
#include "pgp/ui/TextNames.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"
#include "ui/shell/Services.h"

namespace mailer::pgp {

namespace {

using namespace rows;
using addrbook::ToQt;

// No backup has this file, because it names a program that will be run.
constexpr std::string_view kProgramFile = "gpg.path";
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
                            control.showStatus(GetLng(NamedText::PgpWaiting));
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

void LoadPgpProgram(Services& services) {
    GpgRunner::ChooseProgram(services.files.Read(services.dataFolder / kProgramFile).ValueOr({}));
}

void ChoosePgpProgram(Services& services, Gpg& gpg, QWidget* owner) {
    const auto readVersion = [&](QWidget* window, std::string& version) {
        Result<std::string> read = std::string();
        const Status done = addrbook::RunWithProgress(
            window, NamedText::PgpSettingsCaption, [&](const addrbook::WorkControl& control) {
                control.showStatus(GetLng(NamedText::PgpWaiting));
                return StatusOf(read = gpg.GetVersion(control.stop));
            });
        version = std::move(read).ValueOr({});
        return addrbook::Succeeded(window, done);
    };
    const std::filesystem::path file = services.dataFolder / kProgramFile;
    const std::string stored = services.files.Read(file).ValueOr({});
    std::string version;
    readVersion(owner, version);

    OkCancelDialog dialog(owner, "PgpProgram", Lng(NamedText::PgpSettingsCaption));
    dialog.Add(addrbook::MakeNote(
        "lProgram", Lng(NamedText::PgpVersion, GpgRunner::FindProgram().ValueOr({}).string(), version)));
    dialog.Add(addrbook::MakeNote("lPath", Lng(NamedText::PgpProgramPath)));
    auto* path = addrbook::Named<QLineEdit>("ePath");
    path->setText(ToQt(stored));
    path->setAccessibleName(Lng(NamedText::PgpProgramPath));
    dialog.Add(path);
    dialog.AddButton("bBrowse", Lng(NamedText::PgpBrowse), [&] {
        TOpenDialog opening;
        opening.fileName = path->text();
        if (opening.Execute(&dialog)) path->setText(opening.fileName);
    });
    dialog.canAccept = [&] {
        const std::string chosen = path->text().trimmed().toStdString();
        if (chosen == stored) return true;
        GpgRunner::ChooseProgram(chosen);
        // Only a program that answers like gpg is kept.
        Status kept = Error(ErrorKind::Cancelled, {});
        if (readVersion(&dialog, version))
            kept = services.files.Replace(file, chosen, platform::Previous::Drop);
        if (!kept) GpgRunner::ChooseProgram(stored);
        return addrbook::Succeeded(&dialog, kept);
    };
    dialog.Run();
}

}
