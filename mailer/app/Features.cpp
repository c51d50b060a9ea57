#include "app/Features.h"

#include "WinHtml/BrowserFeature.h"
#include "addrbook/ui/AddressBookFeature.h"
#include "addrbook/ui/contacts/ContactsFeature.h"
#include "addrbook/ui/history/HistoryFeature.h"
#include "app/ApplicationsFeature.h"
#include "app/StoreFeature.h"
#include "app/desktop/HotKeyList.h"
#include "app/desktop/TrayFeature.h"
#include "app/help/HelpFeature.h"
#include "app/switches/SwitchesFeature.h"
#include "backup/exchange/ui/ExchangeFeature.h"
#include "backup/ui/BackupFeature.h"
#include "cardfile/ui/CardFileFeature.h"
#include "cardfile/ui/QrFeature.h"
#include "editctl/profiles/EditorSettingsFeature.h"
#include "editctl/spelling/ui/SpellingFeature.h"
#include "editor/EditorFeature.h"
#include "editor/html/HtmlEditorFeature.h"
#include "filters/ui/FiltersFeature.h"
#include "filters/ui/editor/RuleWindowsFeature.h"
#include "imap/ui/ImapFeature.h"
#include "msglist/FolderFeature.h"
#include "msglist/hints/HintsFeature.h"
#include "msglist/list/MessageLists.h"
#include "msglist/setup/ListSetupFeature.h"
#include "msglist/ticker/TickerFeature.h"
#include "net/ui/MailService.h"
#include "net/ui/dialup/DialUpFeature.h"
#include "net/ui/dispatcher/DispatcherFeature.h"
#include "net/ui/monitor/MonitorFeature.h"
#include "organizer/ui/feature/SchedulerFeature.h"
#include "organizer/ui/notepad/NotepadFeature.h"
#include "plugins/ui/PluginsFeature.h"
#include "secure/ui/SecureMailFeature.h"
#include "settings/AccountsFeature.h"
#include "settings/account/AccountPropertiesFeature.h"
#include "settings/log/LogFeature.h"
#include "settings/network/NetworkFeature.h"
#include "settings/preferences/PreferencesFeature.h"
#include "settings/preferences/pages/PagesFeature.h"
#include "templates/ui/QuickTemplatesFeature.h"
#include "templates/ui/TemplatesFeature.h"
#include "tools/ui/ToolsFeature.h"
#include "ui/shell/FeatureList.h"
#include "viewer/ViewerFeature.h"
#include "viewer/print/PrintFeature.h"

namespace mailer {

namespace {

template <class T>
void Start(Services& services) {
    services.features.Add(std::make_unique<T>(services));
}

}

// Add a feature after the features whose interfaces it needs while it starts or stops.
void StartFeatures(Services& services) {
    Start<StoreFeature>(services);
    Start<preferences::PreferencesFeature>(services);
    Start<preferences::PagesFeature>(services);
    Start<ApplicationsFeature>(services);
    Start<addrbook::AddressBookFeature>(services);
    Start<editctl::EditorSettingsFeature>(services);
    Start<editctl::SpellingFeature>(services);
    Start<MailService>(services);
    Start<dialup::DialUpFeature>(services);
    Start<exchange::ExchangeFeature>(services);
    Start<templates::TemplatesFeature>(services);
    Start<editor::HtmlEditorFeature>(services);
    Start<editor::EditorFeature>(services);
    Start<templates::QuickTemplatesFeature>(services);
    Start<filters::FiltersFeature>(services);
    Start<filters::RuleWindowsFeature>(services);
    Start<organizer::SchedulerFeature>(services);
    Start<imap::ImapFeature>(services);
    Start<AccountsFeature>(services);
    Start<AccountPropertiesFeature>(services);
    Start<NetworkFeature>(services);
    Start<LogFeature>(services);
    Start<MonitorFeature>(services);
    Start<DispatcherFeature>(services);
    Start<addrbook::ContactsFeature>(services);
    Start<addrbook::HistoryFeature>(services);
    Start<FolderFeature>(services);
    Start<winhtml::BrowserFeature>(services);
    Start<viewer::ViewerFeature>(services);
    Start<viewer::TMsgPrinter>(services);
    Start<secure::SecureMailFeature>(services);
    Start<msglist::ListSetupFeature>(services);
    Start<msglist::MessageLists>(services);
    Start<msglist::HintsFeature>(services);
    Start<msglist::TickerFeature>(services);
    Start<tools::ToolsFeature>(services);
    Start<cardfile::CardFileFeature>(services);
    Start<qr::QrFeature>(services);
    Start<plugins::PluginsFeature>(services);
    Start<backup::BackupFeature>(services);
    Start<TrayFeature>(services);
    Start<THotKeyList>(services);
    Start<organizer::NotepadFeature>(services);
    Start<HelpFeature>(services);
    Start<SwitchesFeature>(services);
}

}
