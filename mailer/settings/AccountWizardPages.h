#pragma once

#include "settings/TextNames.h"
#include "store/accounts/AccountProperty.h"
#include "ui/pages/SettingsPage.h"

// The pages of the new-account wizard.
namespace mailer::wizard_pages {

using enum PageRow::Kind;
namespace T = NamedText;

inline constexpr PageRow kInstall[] = {
    {.kind = Radio, .name = "rbCreate", .caption = T::WizardCreate},
    {.kind = Radio, .name = "rbRestore", .caption = T::WizardRestore},
    {.kind = Text, .name = "eRestoreFile"},
    {.kind = Button, .name = "bRestoreBrowse", .caption = T::WizardBrowse, .sameLine = true},
};

inline constexpr PageRow kDefault[] = {
    {.kind = Text, .name = "eName", .caption = T::WizardAccountName},
    {.kind = Value, .name = "eDir", .caption = T::WizardHomeDir},
    {.kind = Button, .name = "bBrowse", .caption = T::WizardBrowse, .sameLine = true},
    {.kind = Button, .name = "bClear", .caption = T::WizardClear, .sameLine = true},
};

inline constexpr PageRow kEmail[] = {
    {.kind = Note, .name = "lKept", .caption = T::WizardKept},
    {.kind = Text,
     .name = "eFrom",
     .caption = T::WizardFullName,
     .property = PropertyInfo(AccountProperty::FromName),
     .missing = mailer::Text::YouMustEnterYourName},
    {.kind = Text,
     .name = "eAddress",
     .caption = T::WizardAddress,
     .property = PropertyInfo(AccountProperty::FromAddress),
     .missing = mailer::Text::YouMustEnterYourE},
    {.kind = Text,
     .name = "eOrg",
     .caption = T::WizardOrganization,
     .property = PropertyInfo(AccountProperty::Organization)},
};

inline constexpr TextId kEncryption[] = {T::WizardPlain, T::WizardStartTls, T::WizardTls};

inline constexpr PageRow kServers[] = {
    {.kind = Heading, .name = "lReceiving", .caption = T::WizardReceiving},
    {.kind = Value, .name = "lProtocol", .caption = T::WizardProtocol},
    {.kind = Radio,
     .name = "rbPOP",
     .caption = T::WizardPop,
     .property = PropertyInfo(AccountProperty::Protocol),
     .value = static_cast<std::int32_t>(MailProtocol::Pop3)},
    {.kind = Radio,
     .name = "rbIMAP",
     .caption = T::WizardImap,
     .property = PropertyInfo(AccountProperty::Protocol),
     .value = static_cast<std::int32_t>(MailProtocol::Imap)},
    {.kind = Radio,
     .name = "rbMAPI",
     .caption = T::WizardMapi,
     .property = PropertyInfo(AccountProperty::Protocol),
     .value = static_cast<std::int32_t>(MailProtocol::Exchange)},
    {.kind = Host,
     .name = "ePOP",
     .caption = T::WizardMailServer,
     .property = PropertyInfo(AccountProperty::MailServer),
     .missing = T::WizardNoMailServer},
    {.kind = Combo,
     .name = "cbReceiveConnection",
     .caption = T::WizardEncryption,
     .property = PropertyInfo(AccountProperty::ReceiveConnection),
     .choices = kEncryption},
    {.kind = Number, .name = "eReceivePort", .caption = T::WizardPort, .sameLine = true},
    {.kind = Value, .name = "lReceiveWarning"},
    {.kind = Heading, .name = "lSending", .caption = T::WizardSending},
    {.kind = Host,
     .name = "eSMTP",
     .caption = T::WizardSmtpServer,
     .property = PropertyInfo(AccountProperty::SmtpHost),
     .missing = T::WizardNoSmtpServer},
    {.kind = Combo,
     .name = "cbSendConnection",
     .caption = T::WizardEncryption,
     .property = PropertyInfo(AccountProperty::SendConnection),
     .choices = kEncryption},
    {.kind = Number, .name = "eSendPort", .caption = T::WizardPort, .sameLine = true},
    {.kind = Value, .name = "lSendWarning"},
    {.kind = Check,
     .name = "cbSMTPAuth",
     .caption = T::WizardSmtpAuth,
     .property = PropertyInfo(AccountProperty::SmtpAuth)},
};

inline constexpr PageRow kLogin[] = {
    {.kind = Sealed,
     .name = "ePOPuser",
     .caption = T::WizardUserName,
     .property = PropertyInfo(AccountProperty::UserName)},
    {.kind = Password,
     .name = "ePassword",
     .caption = T::WizardPassword,
     .property = PropertyInfo(AccountProperty::Password)},
    {.kind = Check, .name = "cbShow", .caption = T::MasterPasswordShow, .underField = true},
    {.kind = Check,
     .name = "cbAPOP",
     .caption = T::WizardApop,
     .property = PropertyInfo(AccountProperty::AuthMethod)},
    {.kind = CheckNot,
     .name = "cbLeaveMail",
     .caption = T::WizardLeaveMail,
     .property = PropertyInfo(AccountProperty::DeleteFromServer)},
    {.kind = Check, .name = "cbImapNoTrash", .caption = T::WizardNoTrash},
};

inline constexpr PageRow kConnection[] = {
    {.kind = Radio, .name = "rbLAN", .caption = T::WizardLan},
    {.kind = Radio, .name = "rbDUN", .caption = T::WizardDialUp},
    {.kind = Combo, .name = "lDUN", .sameLine = true, .dependsOn = "rbDUN"},
    {.kind = Check, .name = "cbAutoHangup", .caption = T::WizardHangUp, .dependsOn = "rbDUN"},
};

inline constexpr PageRow kInfo[] = {{.kind = Value, .name = "lInfo"}};

inline constexpr PageRow kFinish[] = {
    {.kind = Value, .name = "lAccount", .caption = T::WizardAccountName},
    {.kind = Value, .name = "lFrom", .caption = T::WizardSummaryFrom},
    {.kind = Value, .name = "lSummaryProtocol", .caption = T::WizardProtocol},
    {.kind = Value, .name = "lReceive", .caption = T::WizardSummaryReceive},
    {.kind = Value, .name = "lSend", .caption = T::WizardSummarySend},
    {.kind = Value, .name = "lUser", .caption = T::WizardUserName},
    {.kind = Note, .name = "lCheckSettings", .caption = T::WizardCheckSettings},
    {.kind = Radio, .name = "rbNo", .caption = mailer::Text::No},
    {.kind = Radio, .name = "rbYes", .caption = mailer::Text::Yes, .sameLine = true},
};

}
