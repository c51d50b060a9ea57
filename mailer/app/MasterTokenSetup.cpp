/*
 * Sets up or removes a token as a second way to open the data folder. Without a present token, the
 * user selects one, WrapKey asks for the master password and creates the token's access, and then
 * the serial is stored in the settings. With a present one, the user can only stop using it, so a
 * change to another token takes two calls.
 */
#include "app/MasterTokenSetup.h"

#include <QLabel>
#include <QLineEdit>

#include "addrbook/ui/forms/Forms.h"
#include "app/TextNames.h"
#include "core/Ascii.h"
#include "crypto/tokens/MasterToken.h"
#include "crypto/tokens/ui/TokenList.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

// Asks for the master password, because whoever finds the program open must not be able to add a way into it.
// Returns false after a cancel.
bool WrapKey(QWidget* owner, const tokens::MasterToken& master, const tokens::Token& token) {
    OkCancelDialog dialog(owner, "MasterTokenPassword", Lng(NamedText::MasterTokenCaption));
    auto* field = addrbook::Named<QLineEdit>("ePassword");
    field->setEchoMode(QLineEdit::Password);
    field->setAccessibleName(Lng(Text::VeloraMasterPassword));
    dialog.Add(addrbook::MakeNote("lPrompt", Lng(NamedText::MasterPasswordAsk)));
    dialog.Add(field);
    dialog.setMinimumWidth(420);
    field->setFocus();
    // Runs on OK. A failure keeps the dialog open for another try.
    dialog.canAccept = [&] {
        std::string password = field->text().toStdString();
        const Status created = addrbook::RunWithProgress(&dialog, NamedText::MasterTokenCaption,
                                                         [&](const addrbook::WorkControl& control) {
                                                             tokens::TokenUse use(control.stop);
                                                             return master.Create(password, token, use);
                                                         });
        // The work reads the password by reference, so it can be wiped only after RunWithProgress
        // has returned.
        Wipe(password);
        // After a failure, the next typing replaces the refused password.
        field->selectAll();
        return addrbook::Succeeded(&dialog, created);
    };
    return dialog.Run();
}

}

void SetUpMasterToken(QWidget* owner, const std::filesystem::path& dataFolder, Workplace& workplace,
                      const std::function<Status()>& storeSettings) {
    const tokens::MasterToken master(dataFolder);
    // An empty serial means that no token is in use.
    const auto setToken = [&](const std::string& serial) {
        workplace.SetInitialToken(serial);
        return addrbook::Succeeded(owner, storeSettings());
    };
    if (const std::string serial = workplace.GetInitialToken(); !serial.empty()) {
        // The serial is cleared only after the removal has succeeded. Otherwise it stays, and the
        // user can try again.
        if (addrbook::Confirm(owner, FormatText(NamedText::MasterTokenAskStop, serial), Buttons::YesNo) &&
            addrbook::Succeeded(owner, master.Remove()))
            setToken({});
        return;
    }
    const std::optional<tokens::Token> token =
        tokens::SelectToken(owner, Lng(NamedText::MasterTokenCaption), Lng(NamedText::MasterTokenSelect));
    // The serial is stored last, so a cancel or a failed creation leaves the settings unchanged.
    if (!token || !WrapKey(owner, master, *token)) return;
    if (setToken(token->serial)) ShowMessage(owner, Lng(NamedText::MasterTokenDone, token->label));
}

}
