#include "app/help/HelpFeature.h"

#include <QAbstractTextDocumentLayout>
#include <QApplication>
#include <QKeyEvent>
#include <QScrollBar>
#include <QShortcut>
#include <QTextBlock>
#include <QTextBrowser>
#include <QWindow>

#include "app/help/Languages.h"
#include "app/help/Retranslation.h"
#include "app/help/TextNames.h"
#include "app/help/TipperForm.h"
#include "app/help/Wizards.h"
#include "core/Ascii.h"
#include "core/KeywordHash.h"
#include "core/startup/StartOptions.h"
#include "html/hints/HtmlHints.h"
#include "message/maker/MessageMaker.h"
#include "store/actions/MailActions.h"
#include "store/config/Settings.h"
#include "templates/TemplateProcessor.h"
#include "ui/base/Lng.h"
#include "ui/base/TextDrag.h"
#include "ui/controls/GuiController.h"
#include "ui/shell/MainWindow.h"

namespace mailer {
namespace {

constexpr char kGuide[] =
#include "UserGuide.inc"
    ;
constexpr char kGuideName[] = "UserGuide";
constexpr NameId kLanguages = "QueryLanguages"_id, kWizards = "GetWizards"_id;

void SetHintLanguage(const Services& services) {
    if (auto* hints = services.interfaces.Find<html::HtmlHints>())
        hints->Pages().Files().SetLanguage(LanguageCode(CurrentLanguage()));
}

// Returns the name by which a link in the guide refers to a heading.
QString AnchorOf(const QString& heading) { return heading.toLower().replace(' ', '-'); }

void ScrollToHeading(QTextBrowser& guide, const QString& anchor) {
    for (QTextBlock block = guide.document()->begin(); block.isValid(); block = block.next())
        if (block.blockFormat().headingLevel() > 0 && AnchorOf(block.text()) == anchor)
            guide.verticalScrollBar()->setValue(
                int(guide.document()->documentLayout()->blockBoundingRect(block).top()));
}

// Returns the heading of the guide that describes a window or the nearest owner of it, or nothing if the
// guide should stay where it is.
QString TopicOf(const QWidget& window) {
    constexpr std::pair<const char*, const char*> kTopics[] = {
        {"ABMassAdder", "Contacts"},
        {"ABSearchWindow", "Contacts"},
        {"ActionEditor", "Rules"},
        {"AddressEditor", "Contacts"},
        {"AddressSelector", "Contacts"},
        {"AddressViewer", "Contacts"},
        {"AddrHistoryAdder", "Contacts"},
        {"AddrHistoryDeleter", "Contacts"},
        {"AddrHistoryScanner", "Contacts"},
        {"AddrWindow", "Contacts"},
        {"ADRunSettings", "The scheduler and the notepad"},
        {"AgeLimitDialog", "Getting and reading mail"},
        {"AttachmentExtractor", "Getting and reading mail"},
        {"AutoBackupQuery", "Backup and restore"},
        {"BackupCentre", "Backup and restore"},
        {"Birthdays", "Contacts"},
        {"CardFileEditor", "Submission forms"},
        {"CardFileSubmiter", "Submission forms"},
        {"CategoryEditor", "The scheduler and the notepad"},
        {"CheckSendActSetup", "The scheduler and the notepad"},
        {"DontTrackEditor", "Contacts"},
        {"EventEdit", "The scheduler and the notepad"},
        {"EventReminder", "The scheduler and the notepad"},
        {"FilterCreator", "Rules"},
        {"FldColumnsSetup", "Getting and reading mail"},
        {"FldFavSetup", "Getting and reading mail"},
        {"fm_CfLists", "Submission forms"},
        {"fm_DwnldUrlMngr", "Getting and reading mail"},
        {"fm_OpenAttachCardfile", "Submission forms"},
        {"fmDownloadRule", "Getting and reading mail"},
        {"fmListData", "Submission forms"},
        {"FmMessageDelay", "Writing"},
        {"fmPrnPreview", "Printing"},
        {"FolderEditor", "Looking after folders"},
        {"FolderMaintenancer", "Looking after folders"},
        {"frmCustomizer2", "Getting and reading mail"},
        {"frmPicView4", "Getting and reading mail"},
        {"GlbBackup", "Backup and restore"},
        {"GlobalPrefDlg", "Preferences"},
        {"ImapNewFolderManager", "Accounts"},
        {"ImportAddrForm", "Contacts"},
        {"KeyManager", "Signing and encrypting"},
        {"LoginDialog", "Account properties"},
        {"MailboxImporter", "Importing mail"},
        {"MassMailer", "Contacts"},
        {"MasterPasswordDialog", "The master password"},
        {"MessageFinder", "Searching"},
        {"MsgEditor", "Writing"},
        {"MsgHunter", "Looking after folders"},
        {"MsgListViewer", "Getting and reading mail"},
        {"MsgMemoEditor", "Getting and reading mail"},
        {"MsgPrintSetup", "Printing"},
        {"MsgRedirector", "Writing"},
        {"MsgSrcView", "Getting and reading mail"},
        {"MsgTagger", "Getting and reading mail"},
        {"MultiForwarder", "Writing"},
        {"NotificationSetup", "The scheduler and the notepad"},
        {"OldMasterPassword", "The master password"},
        {"OpenLinksActSetup", "The scheduler and the notepad"},
        {"PassphraseDialog", "Signing and encrypting"},
        {"PgpProgram", "Signing and encrypting"},
        {"PgpSettings", "Signing and encrypting"},
        {"QPrintDialog", "Printing"},
        {"QRDisplayForm", "Contacts"},
        {"QTemplatesEditor", "Templates"},
        {"QTSelector", "Templates"},
        {"RefilterActSetup", "The scheduler and the notepad"},
        {"ReFiltProgress", "Looking after folders"},
        {"SendFileActSetup", "The scheduler and the notepad"},
        {"SetMsgFilterDlg", "Searching"},
        {"SmartJox", "The scheduler and the notepad"},
        {"TAccountWizard", "Accounts"},
        {"TagEditor", "Getting and reading mail"},
        {"TaskFinisher", "Leaving"},
        {"TAVDoctorForm", "Plug-ins and virus checkers"},
        {"TCertViewForm", "Signing and encrypting"},
        {"TemplatePreviewer", "Templates"},
        {"TFetchMgr", "Getting and reading mail"},
        {"TLogForm", "Account properties"},
        {"TNetworkCfg", "Getting and reading mail"},
        {"TPasswordChanger", "Account properties"},
        {"TSearchForm", "Getting and reading mail"},
        {"TSMIMEPrefsForm", "Signing and encrypting"},
        {"TTlsTrustForm", "Account properties"},
        {"TUserDialog", "Account properties"},
        {"ViewModeSetup", "Getting and reading mail"},
        {"WMEDictionaryEditor", "Spelling"},
        {"WMESpellSuggester", "Spelling"},
        {"XLATChooser", "Getting and reading mail"}};
    for (const QWidget* owner = &window; owner; owner = owner->parentWidget()) {
        for (const auto& [name, heading] : kTopics)
            if (owner->objectName() == QLatin1String(name) || owner->inherits(name))
                return QLatin1String(heading);
    }
    // All other dialogs with a Help button belong to the preferences.
    return window.window()->findChild<QWidget*>("bHelp") ? QStringLiteral("Preferences") : QString();
}

// Runs `open` when F1 is pressed in a window that has no use for the key itself.
class HelpKey final : public QObject {
public:
    explicit HelpKey(std::function<void()> open) : open_(std::move(open)) { qApp->installEventFilter(this); }

private:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::KeyPress || !watched->isWidgetType()) return false;
        const auto* pressed = static_cast<QKeyEvent*>(event);
        if (pressed->key() != Qt::Key_F1 || pressed->modifiers() != Qt::NoModifier ||
            !static_cast<QWidget*>(watched)->isWindow())
            return false;
        open_();
        return true;
    }

    std::function<void()> open_;
};

// Also true for a window of its own that another window owns.
bool IsOwnerOf(const QWidget& owner, const QWidget* window) {
    const QWidget* child = window;
    while (window && window != &owner) window = window->parentWidget();
    // The preferences have an owner, but no parent.
    return window || (child && child->windowHandle() && owner.windowHandle() &&
                      owner.windowHandle()->isAncestorOf(child->windowHandle()));
}

QWidget* MakeGuide() {
    auto* guide = new TextBrowser;
    guide->setObjectName(kGuideName);
    guide->setWindowTitle(Lng(NamedText::GuideCaption));
    guide->document()->setDocumentMargin(16);
    guide->setMarkdown(QString::fromUtf8(kGuide));
    guide->resize(760, 680);
    guide->setOpenLinks(false);
    QObject::connect(guide, &QTextBrowser::anchorClicked, guide,
                     [guide](const QUrl& link) { ScrollToHeading(*guide, link.fragment()); });
    QObject::connect(new QShortcut(Qt::Key_Escape, guide), &QShortcut::activated, guide, &QWidget::close);
    return guide;
}

// Returns whether a parameter of the start names something to open: a file or a link. The program's menu
// entry passes "/OPEN:" alone.
bool OpensWindow(const std::string& parameter) {
    constexpr std::string_view kOpening[] = {
        "/OPEN:", "/O:", "/URL:", "/MSGID:", "/MAIL", "/CARDFILE", "MAILTO:", "FILE:"};
    std::error_code ignored;
    return std::filesystem::is_regular_file(parameter, ignored) ||
           (!parameter.ends_with(':') && std::ranges::any_of(kOpening, [&](std::string_view name) {
               return StartsWithNoCase(parameter, name);
           }));
}

void Present(QWidget& window) {
    window.setAttribute(Qt::WA_DeleteOnClose);
    window.show();
    window.raise();
    window.activateWindow();
}

}

HelpFeature::HelpFeature(Services& services) : services_(services), commands_(services.window.Commands()) {
    for (const NameId query : {kLanguages, kWizards}) commands_.AddDynamicProvider(query, this);
    commands_.SetInt("SetLanguage"_id, CurrentLanguage());
    SetHintLanguage(services);
    runner_ = std::make_unique<CommandRunner<HelpFeature>>(*this, commands_, kCommands);
}

HelpFeature::~HelpFeature() {
    for (const NameId query : {kLanguages, kWizards}) commands_.RemoveDynamicProvider(query);
    delete guide_;
    delete tip_;
}

void HelpFeature::Begin() {
    helpKey_ = std::make_unique<HelpKey>([this] { commands_.FindProperty("ActionHelpTopics"_id)->Fire(); });
    const StartOptions& options = services_.options;
    // The tip would open behind that window. Nobody reads it if the program exits by itself.
    if (services_.settings.Get<"Show Tips">() && !options.minimised && !options.exitWhenIdle &&
        std::ranges::none_of(options.lines, OpensWindow))
        commands_.FindProperty("ActionTipOfTheDay"_id)->Fire();
}

std::vector<DynamicItem> HelpFeature::Items(NameId query) {
    std::vector<DynamicItem> items;
    if (query == kLanguages)
        for (const int language : GetAvailableLanguages(services_.dataFolder))
            items.push_back({.value = language, .caption = LanguageCaption(language)});
    else
        for (const std::string& name : FindWizards(FindAddOn(services_.dataFolder, "Wizards")))
            items.push_back({.value = static_cast<PropertyValue>(BufCrc32(name)), .caption = name});
    return items;
}

void HelpFeature::ShowGuide(TProperty&) {
    QWidget* dialog = QApplication::activeModalWidget();
    QWidget* guide = guide_;
    // A guide is blocked by a dialog that it owns. That dialog gets another one.
    if (guide && dialog && IsOwnerOf(*guide, dialog))
        guide = dialog->findChild<QTextBrowser*>(kGuideName, Qt::FindDirectChildrenOnly);
    if (!guide) guide = MakeGuide();
    if (!guide_) guide_ = guide;
    const QWidget* asking = dialog ? dialog : QApplication::activeWindow();
    // A window that is no child of the modal dialog would get no input.
    if (dialog) guide->setParent(dialog, Qt::Window);
    Present(*guide);
    if (asking) ScrollToHeading(static_cast<QTextBrowser&>(*guide), AnchorOf(TopicOf(*asking)));
}

void HelpFeature::ShowTip(TProperty&) {
    if (!tip_) tip_ = new TTipperForm(&services_.window.Widget(), services_.settings, services_.dataFolder);
    Present(*tip_);
}

void HelpFeature::SetLanguage(TProperty& language) {
    const Retranslation openWindows;
    if (const Status switched = SwitchLanguage(static_cast<int>(language.GetInt()), services_.dataFolder);
        !switched) {
        commands_.SetInt("SetLanguage"_id, CurrentLanguage());
        return ShowError(&services_.window.Widget(), switched.error());
    }
    SetHintLanguage(services_);
    services_.settings.Set<"Language">(CurrentLanguage());
    openWindows.Apply();
    services_.controller.RequestRebuild();
    services_.store.Changes().Notify(
        {.subfolders = true, .messages = {}}); // Standard folders have translated names.
}

void CreateWelcomeMessage(Services& services, TUser& account) {
    const TMailFolder* inbox = services.store.Folders(account).Inbox();
    if (!inbox || account.GetProtocol() != MailProtocol::Pop3) return;
    TMessageMaker maker(Ref<TUser>(&account), {.clock = services.clock, .settings = &services.settings});
    maker.SetHeader("From", "Velora <welcome@velora.invalid>");
    maker.SetHeader("Reply-To", "");
    maker.SetHeader("To", SenderOf(account));
    // A language file may use macros there.
    const auto& help = services.interfaces.Get<templates::TemplateHelp>();
    maker.SetHeader("Subject", templates::ExpandDefaultText("dlWelcomeMessageSubject", help));
    maker.Add(
        std::make_unique<TMsgMakerTextPart>(templates::ExpandDefaultText("dlWelcomeMessageBody", help)));
    const auto file = maker.MakeFile();
    const auto action = services.actions.CreateStoreAction(inbox->Handle());
    if (!file || !action) return;
    action->messages.push_back({.raw = *file});
    services.actions.Run(action);
}

}
