/*
 * Three modal commands let the user edit the S/MIME settings, turn a file into a signed or
 * encrypted one, and open such a file again. Each collects its input first, does the slow work
 * inside RunWithProgress, and reports the outcome through Succeeded before it goes on. Both file
 * commands end in Save, which asks for a target and writes the result. Cancelling a dialog ends
 * the command quietly, and the folders used last are kept in the settings for the next run.
 */
#include "smime/ui/SmimeCommands.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>

#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "smime/Cms.h"
#include "smime/SecureFiles.h"
#include "smime/ui/TextNames.h"
#include "store/config/Settings.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"
#include "ui/shell/Services.h"

namespace mailer::smime {

namespace {

using namespace rows;
using addrbook::RunWithProgress;
using addrbook::Succeeded;
using addrbook::ToQt;
using addrbook::WorkControl;

// The names are the keys by which EditSmimeSettings finds the controls and by which dependsOn
// refers to another row, so a renamed row must be renamed there too. The Combo rows have no
// property, so the page can't store them, and EditSmimeSettings fills and reads them itself.
constexpr PageRow kSettingRows[] = {
    Plain(PageRow::Combo, "cbCipher", NamedText::SmCipher),
    Plain(PageRow::Combo, "cbHash", NamedText::SmHash),
    Check("cbEncryptToSender", NamedText::SmEncryptToSender, kSetting<"S/MIME/Encrypt to Senders">),
    Check("cbCompress", NamedText::SmCompress, kSetting<"S/MIME/Compress">),
    Check("cbDefaultSigner", NamedText::SmDefaultSigner, kSetting<"S/MIME/Def.Sign">),
    Check("cbCache", NamedText::SmCache, kSetting<"S/MIME/Cache Passphrase">),
    Check("cbCacheTokenPins", NamedText::SmCacheTokenPins, kSetting<"S/MIME/Cache Token PINs">),
    Number("eMinutes", NamedText::SmCacheMinutes, kSetting<"S/MIME/Cache Minutes">, {0, 24 * 60},
           Text::Minutes),
    Plain(PageRow::Note, "lMinutes", NamedText::SmZeroMinutes),
    Check("cbTimestamp", NamedText::SmTimeStamp, kSetting<"S/MIME/Use timestamp server">),
    {.kind = PageRow::Text,
     .name = "eTimestampServer",
     .caption = NamedText::SmTimeStampServer,
     .property = PropertyInfo(kSetting<"S/MIME/Timestamp server URL">),
     .missing = NamedText::SmNeedsTimeStampServer,
     .dependsOn = "cbTimestamp"},
    {.kind = PageRow::Combo,
     .name = "cbTimestampHash",
     .caption = NamedText::SmTimeStampHash,
     .dependsOn = "cbTimestamp"},
};

// Fills the combo in table order. EditSmimeSettings later stores the chosen position, so
// reordering a table or sorting the combo would change what the numbers already stored mean.
template <std::size_t size>
QComboBox& Offer(QComboBox& combo, const Algorithm (&table)[size], int stored) {
    for (const Algorithm& each : table) combo.addItem(each.caption);
    combo.setCurrentText(AlgorithmOf(table, stored).caption);
    return combo;
}

// These numbers need to differ just among themselves, because the container that holds them lives
// as long as one run of EncryptOrSignFile and is not stored.
constexpr Property<bool> kSigns{1, "Sign", true}, kEncrypts{2, "Encrypt"};
constexpr Property<std::string> kRecipients{3, "Recipients"};
constexpr PageRow kFileRows[] = {
    Check("cbSign", NamedText::SmSignFile, kSigns),
    Check("cbEncrypt", NamedText::SmEncryptFile, kEncrypts),
    {.kind = PageRow::Text,
     .name = "eRecipients",
     .caption = NamedText::SmFileRecipients,
     .property = PropertyInfo(kRecipients),
     .missing = Text::NoRecipientsStated,
     .dependsOn = "cbEncrypt"},
};

// Returns the folder in which the user saved the bytes, or an empty text.
std::string Save(QWidget* owner, const QString& folder, const QString& name, const std::string& bytes) {
    // A cancelled dialog and a failed write both give an empty text. The caller needs no
    // distinction, since Succeeded has dealt with the failure by then.
    TSaveDialog dialog;
    dialog.initialDir = folder;
    dialog.fileName = name;
    if (!dialog.Execute(owner)) return {};
    const std::filesystem::path file = dialog.fileName.toStdString();
    const Status saved = RunWithProgress(owner, NamedText::SmSaving, [&](const WorkControl&) {
        return PlainFiles().Replace(file, bytes, platform::Previous::Drop);
    });
    return Succeeded(owner, saved) ? file.parent_path() : "";
}

}

// The dialog works on a copy, so cancelling leaves the settings as they were.
void EditSmimeSettings(Services& services, SmimeEngine& engine, QWidget* owner) {
    Settings& settings = services.settings;
    TDataContainer edited = settings.Copy();
    PageDialog dialog("TSMIMEPrefsForm", Lng(NamedText::SmSettingsCaption), edited, services.secrets, owner);
    SettingsPage& page = dialog.AddPage("SmimePage", kSettingRows);
    // The references point into the dialog's page. They are read after Run returns, so the dialog
    // has to stay alive until the three positions are stored.
    const QComboBox& cipher =
        Offer(page.Get<QComboBox>("cbCipher"), kCiphers, settings.Get<"S/MIME/Encryption Algorithm">());
    const QComboBox& hash =
        Offer(page.Get<QComboBox>("cbHash"), kHashes, settings.Get<"S/MIME/Hash Algorithm">());
    const QComboBox& stampHash =
        Offer(page.Get<QComboBox>("cbTimestampHash"), kHashes, settings.Get<"S/MIME/Timestamp algorithm">());
    auto &forPassphrase = page.Get<QCheckBox>("cbCache"), &forPins = page.Get<QCheckBox>("cbCacheTokenPins");
    // The minutes serve both caches, so the field is enabled when at least one box is ticked. A
    // row's dependsOn names a single other row and can't express this.
    const auto offerMinutes = [&] {
        page.SetEnabled("eMinutes", forPassphrase.isChecked() || forPins.isChecked());
    };
    for (QCheckBox* box : {&forPassphrase, &forPins})
        QObject::connect(box, &QCheckBox::toggled, offerMinutes);
    // The toggled signal comes only on a change, so the state at opening has to be set by hand.
    offerMinutes();
    if (!dialog.Run()) return;
    settings.Apply(edited);
    // The copy still holds the algorithm numbers from before the dialog. Setting the chosen ones
    // after Apply keeps the old ones from having the last word.
    settings.Set<"S/MIME/Timestamp algorithm">(stampHash.currentIndex());
    settings.Set<"S/MIME/Encryption Algorithm">(cipher.currentIndex());
    settings.Set<"S/MIME/Hash Algorithm">(hash.currentIndex());
    // Happens on every accepted dialog, even with unchanged cache settings, so that nothing
    // remembered under the old settings is used on.
    engine.Sources().ForgetPassphrases();
    (void)RunWithProgress(owner, NamedText::SmSettingsCaption, [](const WorkControl& control) -> Status {
        // The outcome of the logout is not looked at, because the settings are already stored and
        // don't depend on it.
        tokens::LogOut(control.stop);
        return {};
    });
}

void EncryptOrSignFile(Services& services, SmimeEngine& engine, const TUser& account, QWidget* owner) {
    constexpr TextId kCaption = NamedText::SmProtectFileCaption;
    TOpenDialog source;
    source.title = Lng(kCaption);
    source.initialDir = ToQt(services.settings.Get<"Last file encrypt or sign path">());
    if (!source.Execute(owner)) return;
    const QFileInfo file(source.fileName);
    // Remembered as soon as a file is chosen, even if the next dialog is cancelled.
    services.settings.Set<"Last file encrypt or sign path">(file.path().toStdString());

    TDataContainer values;
    PageDialog dialog("ProtectFile", Lng(kCaption), values, services.secrets, owner);
    const SettingsPage& page = dialog.AddPage("ProtectFilePage", kFileRows);
    // With neither box ticked, the last operand turns an error into a message over this dialog and
    // yields false, so the dialog stays open. If a box is ticked, the evaluation stops before it
    // and no message appears.
    dialog.canAccept = [&] {
        return page.Get<QCheckBox>("cbSign").isChecked() || page.Get<QCheckBox>("cbEncrypt").isChecked() ||
               Succeeded(&dialog, Error(GetLng(NamedText::SmNothingChosen)));
    };
    if (!dialog.Run()) return;
    FileProtection protection{.sign = values.Get(kSigns)};
    // Recipients typed before the encryption box was unticked are still in the container. Parsing
    // an empty text instead keeps them out of a file that is just signed.
    for (const TRFCAddressItem& item : TRFCAddressList(values.Get(kEncrypts) ? values.Get(kRecipients) : ""))
        protection.recipients.push_back(item.GetAddress());
    // The row's own check catches an empty field. This one catches a text that has characters in
    // it but yields no address.
    if (values.Get(kEncrypts) && protection.recipients.empty())
        return ShowMessage(owner, Lng(Text::NoRecipientsStated), PromptIcon::Warning);

    // RunWithProgress hands back a Status only, so the work leaves its bytes in this variable.
    // They may be read once the Status is a success.
    Result<std::string> bytes = std::string();
    const Status made = RunWithProgress(owner, kCaption, [&](const WorkControl& control) {
        return StatusOf(
            bytes = ProtectFile(engine, account, source.fileName.toStdString(), protection, control.stop));
    });
    // Appending keeps the old extension: "report.pdf" is offered as "report.pdf.p7m", and
    // DecryptOrVerifyFile gets "report.pdf" back by dropping the last extension.
    if (Succeeded(owner, made)) Save(owner, file.path(), file.fileName() + ".p7m", *bytes);
}

void DecryptOrVerifyFile(Services& services, SmimeEngine& engine, const TUser& account, QWidget* owner) {
    constexpr TextId kCaption = NamedText::SmOpenFileCaption;
    TOpenDialog source;
    source.title = Lng(kCaption);
    source.filter = Lng(NamedText::SmSecureFiles);
    source.initialDir = ToQt(services.settings.Get<"Last file decrypt or verify path">());
    if (!source.Execute(owner)) return;
    const QFileInfo file(source.fileName);
    services.settings.Set<"Last file decrypt or verify path">(file.path().toStdString());

    Result<OpenedFile> opened = OpenedFile();
    const Status read = RunWithProgress(owner, kCaption, [&](const WorkControl& control) {
        return StatusOf(opened =
                            OpenSecureFile(engine, account, source.fileName.toStdString(), control.stop));
    });
    if (!Succeeded(owner, read)) return;
    // The findings are collected first because they are either the whole message or the text above
    // the question whether to save.
    std::vector<std::string> lines;
    if (opened->wasEncrypted) lines.push_back(GetLng(NamedText::SmFileDecrypted));
    // A file has no sender, so a signature only needs a trusted certificate.
    for (const secure::Signature& each : opened->signatures)
        lines.push_back(each.Describe(each.check == secure::Verdict::Valid && each.certified.empty()
                                          ? secure::Verdict::Uncertified
                                          : each.check));
    if (opened->signatures.empty()) lines.push_back(GetLng(NamedText::SmFileNotSigned));
    // Tests whether there is content, not how long it is. Without content there is nothing to
    // save, and the findings are just shown.
    if (!opened->content) return ShowMessage(owner, ToQt(Join(lines, "\n")));
    if (!addrbook::Confirm(owner, GetLng(NamedText::SmAskSaveContent), Buttons::YesNo, Join(lines, "\n")))
        return;
    // Until a plaintext has been saved once, the folder of the opened file is offered.
    const QString last = ToQt(services.settings.Get<"Last save plaintext dir">());
    // An empty folder means that nothing was saved, and the remembered folder then stays as it
    // was.
    if (const std::string folder =
            Save(owner, last.isEmpty() ? file.path() : last, file.completeBaseName(), *opened->content);
        !folder.empty())
        services.settings.Set<"Last save plaintext dir">(folder);
}

}
