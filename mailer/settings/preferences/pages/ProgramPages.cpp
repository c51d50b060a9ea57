/*
 * Describes preferences pages as constant tables of rows, each naming a widget, its caption and,
 * where it has one, a setting, and leaves building, loading and storing to PageSection. A page
 * gets a class of its own where rows cannot carry the whole job: boxes that depend on each other,
 * a tree, or a value kept elsewhere. Such a class does its extra loading in the constructor, once
 * the base class has built the widgets, and its extra storing in Commit. The factory functions at
 * the end are the way in from outside, as the classes sit in an unnamed namespace.
 */
#include <QCheckBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTimer>
#include <QTreeWidget>

#include "core/Ascii.h"
#include "settings/preferences/pages/ConfigList.h"
#include "settings/preferences/pages/Pages.h"
#include "store/accounts/Account.h"
#include "store/config/Confirmations.h"
#include "store/folders/MailStore.h"
#include "ui/base/Desktop.h"

// The pages General, System, Virus/Trojan Alert, Other options, Confirmations, SmartJox and Hints.
namespace mailer::preferences {
namespace {

using namespace rows;

constexpr TextId kMonitorModes[] = {NamedText::PgAutomatically, NamedText::PgAlways, NamedText::PgHide};
// Pairs with kMonitorModes by position, so both must keep the same length and order: picking the
// third entry, PgHide, stores -1.
constexpr std::int32_t kMonitorValues[] = {0, 1, -1};
// The last row has no setting, since its text belongs to the root account; GeneralPage loads and
// stores it by hand. cbNotShowOnTaskBar goes through CheckNot because its caption negates
// TaskBarShow: a tick means that the setting is off.
constexpr PageRow kGeneralRows[] = {
    Combo("cbConnCentre", NamedText::PgDisplayConnectionCentre, kSetting<"Monitor show">, kMonitorModes,
          kMonitorValues),
    Check("cbFlatTabs", NamedText::PgFlatTabs, kSetting<"Flat Tabs">),
    Check("cbDisplayMenuNav", NamedText::PgDisplayMenunavigatorButton, kSetting<"Menu Navigator">),
    Check("cbMinimizeOnClose", NamedText::PgMinimiseOnPressing, kSetting<"MinimizeOnClose">),
    Heading("lTray", NamedText::PgSystemTray),
    Plain(PageRow::Note, "lNoTray", NamedText::PgNoSystemTray),
    Check("cbMiniTray", NamedText::PgMinimiseSystemTray, kSetting<"MiniTray">),
    Plain(PageRow::Note, "lMinimiseButton", NamedText::PgMinimiseButton),
    Check("cbAlwaysInTray", NamedText::PgAlwaysShowIcon, kSetting<"AlwaysInTray">),
    Under("cbAlwaysInTray", CheckNot("cbNotShowOnTaskBar", NamedText::PgDoNotPut, kSetting<"TaskBarShow">)),
    Check("cbAnimation", NamedText::PgIconAnimationWhen, kSetting<"IconAni">),
    Heading("lMail", NamedText::PgMessagesAndFolders),
    Check("cbBirthCheck", NamedText::PgInformAboutBirthdays, kSetting<"Birthday Check">),
    Check("cbCloseViewOnReply", NamedText::PgCloseSeparateViewer, kSetting<"CloseViewOnReply">),
    Check("cbXMailer", NamedText::PgUseXMailer, kSetting<"UseXMailerNew">),
    Plain(PageRow::Text, "edVFolderTempl", NamedText::PgDefaultVirtualFolder),
};

class GeneralPage final : public PageSection {
public:
    explicit GeneralPage(Services& services) : PageSection(services, "tsGeneral", kGeneralRows) {
        // The 2 is a position in kMonitorModes, thus PgHide. It cannot be a stored value, as those
        // are 0, 1 and -1.
        SetFallback("cbConnCentre", 2);
        Template().setText(ToQt(services.store.Root().Get(AccountProperty::VirtualFolderTemplate)));
        // Hiding the task bar button forces minimising to the tray, and showing it again brings
        // back the user's own choice. With cbMiniTray off, ticking the box remembers false and
        // turns cbMiniTray on; unticking gives false || false, so it goes off again.
        connect(&Get<QCheckBox>("cbNotShowOnTaskBar"), &QCheckBox::toggled, this, [this](bool isHidden) {
            if (isHidden) minimisedToTray_ = IsChecked("cbMiniTray");
            SetChecked("cbMiniTray", isHidden || minimisedToTray_);
        });
        const bool hasTray = HasTray();
        page_->SetShown("lNoTray", !hasTray);
        page_->SetShown("lMinimiseButton", hasTray && !WindowsMayChoosePlace());
        page_->SetEnabled("cbAlwaysInTray", hasTray);
        // The dependent box is cleared first because the next line reads it: without the permanent
        // tray icon the task bar button must stay, and then cbMiniTray is free to change again.
        Follow([this, hasTray] {
            if (!IsChecked("cbAlwaysInTray")) SetChecked("cbNotShowOnTaskBar", false);
            page_->SetEnabled("cbMiniTray", hasTray && !IsChecked("cbNotShowOnTaskBar"));
        });
    }

    // Refuses a template without the placeholder, in upper or lower case: "%name new" passes,
    // while "Name" or an empty text is turned down.
    bool Check() override {
        return Template().text().contains("%Name", Qt::CaseInsensitive) ||
               Refuse(Template(), Lng(Text::InvalidTemplate) + "\n\n" +
                                      Lng(Text::VirtualFolderNameTemplateMust, "%Name"));
    }

    // The rows go into the given container, but the template goes into the root account, which is
    // saved separately. An unchanged template returns early, so it causes neither a notification
    // nor a save. The new value is set before Notify, so listeners already read it.
    Status Commit(TDataContainer& settings) override {
        page_->Store(settings);
        TUser& root = services_.store.Root();
        const std::string text = Template().text().toStdString();
        if (text == root.Get(AccountProperty::VirtualFolderTemplate)) return {};
        root.Set(AccountProperty::VirtualFolderTemplate, text);
        services_.settingsChanged.Notify();
        return root.SaveSettings();
    }

private:
    QLineEdit& Template() const { return Get<QLineEdit>("edVFolderTempl"); }

    // Needed when the page opens with cbNotShowOnTaskBar already ticked: no toggle has recorded a
    // choice by then, so the first untick falls back on this initial state.
    bool minimisedToTray_ = IsChecked("cbMiniTray");
};

// Shared by both mouse buttons. There is no value table as for kMonitorModes, so only the position
// ties an entry to what is stored; add new functions at the end.
constexpr TextId kMouseFunctions[] = {
    NamedText::PgGoPreviousViewed,    NamedText::PgGoNextViewed, NamedText::PgGoBackwardsUnread,
    NamedText::PgGoNextUnreadMessage, NamedText::PgReply,        NamedText::PgForward,
    NamedText::PgCreateNewMessage,    NamedText::PgToggleFlag,   Text::Delete};
// A font takes several settings: the row's own property holds "Font Folders", and this table adds
// size and style. The colour has a separate row on the same line.
constexpr auto kFolderFont = PropertyTable(kSetting<"Font Folders Size">, kSetting<"Font Folders Style">);
constexpr PageRow kSystemRows[] = {
    {.kind = PageRow::Font,
     .name = "bFolderFont",
     .caption = NamedText::PgAccountTreeFont,
     .property = PropertyInfo(kSetting<"Font Folders">),
     .more = kFolderFont},
    SameLine(Bound(PageRow::Color, "cbFolderColour", NamedText::PgColour, kSetting<"Font Folders Color">)),
    Heading("lBeep", NamedText::PgWhenLoggingEvents),
    Check("cbBeepOnError", NamedText::PgErrors, kSetting<"LogBeepOnError">),
    Check("cbBeepOnWarning", NamedText::PgWarnings, kSetting<"LogBeepOnWarning">),
    Heading("lMice", NamedText::PgExtraMouseButtons),
    Combo("cbXButton1", NamedText::PgForwardButton, kSetting<"XButton1Function">, kMouseFunctions),
    Combo("cbXButton2", NamedText::PgBackButton, kSetting<"XButton2Function">, kMouseFunctions),
};

// Each memo is followed by its reset button. WarningsPage finds both by name through kMasks, so a
// renamed widget must be renamed there too; the last button starts with "l", unlike the other two.
constexpr PageRow kWarningRows[] = {
    Check("cbDoubleExt", NamedText::PgDisplayAdditionalAlert, kSetting<"ProtectDoubleExt">),
    Bound(PageRow::Memo, "eDeniedMasks", NamedText::PgDenyOpeningThese, kSetting<"ProtectDisableOpen">),
    SameLine(Button("bResetDeniedMasks", NamedText::PgReset)),
    Bound(PageRow::Memo, "eAllowedMasks", NamedText::PgAllowOpeningThese, kSetting<"ProtectAllowOpen">),
    SameLine(Button("bResetAllowMasks", NamedText::PgReset)),
    Bound(PageRow::Memo, "eWarnedMasks", NamedText::PgWarnBeforeOpening, kSetting<"ProtectWarnOpen">),
    SameLine(Button("lResetWarnMasks", NamedText::PgReset)),
    Plain(PageRow::Note, "lMasks", NamedText::PgSeparateMasksWith),
};

class WarningsPage final : public PageSection {
public:
    explicit WarningsPage(Services& services) : PageSection(services, "tbWarnings", kWarningRows) {
        // Puts each label above its field, which leaves the mask lists the full width of the page.
        // The cast relies on the page being laid out by a QFormLayout.
        static_cast<QFormLayout*>(page_->layout())->setRowWrapPolicy(QFormLayout::WrapAllRows);
        for (const Masks& masks : kMasks) {
            auto& edit = Get<QPlainTextEdit>(masks.edit);
            edit.setFixedHeight(edit.fontMetrics().lineSpacing() * 5);
            edit.setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
            // Capturing by reference is fine after the loop ends: edit refers to the widget itself
            // and masks to an element of the static kMasks. The click changes the text only; the
            // setting follows in Commit.
            OnClick(masks.reset, [&] { edit.setPlainText(QString::fromUtf8(masks.setting.defaultValue)); });
        }
    }

    // A line break separates masks like a comma. Otherwise it would silently disable two of them.
    Status Commit(TDataContainer& settings) override {
        // The memos must be stored first, because the loop then rewrites what they left in the
        // container: "*.a" and "*.b" on two lines become "*.a,*.b".
        page_->Store(settings);
        for (const Masks& masks : kMasks)
            SetIfChanged(settings, masks.setting, ReplaceAll(settings.Get(masks.setting), "\n", ","));
        return {};
    }

private:
    struct Masks {
        const char *edit, *reset;
        Property<std::string> setting;
    };
    // Ties each memo to its reset button and to the setting that supplies the default text. It has
    // to stay static, as the click handlers keep references to its elements.
    static constexpr Masks kMasks[] = {{"eDeniedMasks", "bResetDeniedMasks", kSetting<"ProtectDisableOpen">},
                                       {"eAllowedMasks", "bResetAllowMasks", kSetting<"ProtectAllowOpen">},
                                       {"eWarnedMasks", "lResetWarnMasks", kSetting<"ProtectWarnOpen">}};
};

constexpr PageRow kOtherRows[] = {Plain(PageRow::Note, "lOther", NamedText::PgSeldomNeeded)};

// The Custom row only reserves a place, which ConfirmationsPage fills with its tree through Put.
constexpr PageRow kConfirmationRows[] = {
    Plain(PageRow::Note, "lConfirmations", NamedText::PgAskForConfirmation),
    Plain(PageRow::Custom, "pnConfirmations"),
};

// Lists the confirmation questions as ticks, where a tick means that the question is asked. With
// nothing stored yet, all of them start ticked and IsAsked is not called.
class ConfirmationsPage final : public PageSection {
public:
    explicit ConfirmationsPage(Services& services)
        : PageSection(services, "tsConfirmations", kConfirmationRows) {
        list_->setRootIsDecorated(false);
        const auto stored = services.config.All<TConfirmationStorage>(); // Asking would create it.
        for (const auto& [question, caption] : Confirmations::All())
            (new QTreeWidgetItem(list_, {Lng(caption)}))
                ->setCheckState(
                    0, stored.empty() || confirmations_.IsAsked(question) ? Qt::Checked : Qt::Unchecked);
        // Connected after the tree is filled, so that setting the initial ticks does not count as
        // a change. An untouched page then writes nothing in Commit.
        connect(list_, &QTreeWidget::itemChanged, this, [this] { isChanged_ = true; });
    }

    Status Commit(TDataContainer&) override {
        if (!isChanged_) return {};
        // Rows are matched to questions by position alone, so the tree must keep the order of
        // Confirmations::All() and must not be sorted. The first failure ends the loop; answers
        // set before it are not taken back.
        for (int row = 0; const Confirmations::Entry& entry : Confirmations::All())
            if (const Status stored = confirmations_.SetAsked(
                    entry.question, list_->topLevelItem(row++)->checkState(0) == Qt::Checked);
                !stored)
                return ConfigStatus(stored);
        return {};
    }

private:
    // These initialisers run after the base class constructor, which is why they can use services_
    // and Put, and before the constructor body, which needs list_.
    Confirmations confirmations_{services_.config, services_.prompts};
    QTreeWidget* const list_ =
        Put("pnConfirmations", MakeTree("clbConfirmations", NamedText::PgAskForConfirmation));
    bool isChanged_ = false;
};

// Entry 0 stands for the regional setting and 1 to 7 for Monday to Sunday. The combo box uses all
// eight, the working day boxes the last seven, so a new order would change both.
constexpr TextId kWeekStarts[] = {
    NamedText::PgUseSystemsRegional, NamedText::PgMonday, NamedText::PgTuesday,  NamedText::PgWednesday,
    NamedText::PgThursday,           NamedText::PgFriday, NamedText::PgSaturday, NamedText::PgSunday};
constexpr PageRow kOrganizerRows[] = {
    Combo("cbWeekStartDay", NamedText::PgWeekStartsFrom, kSetting<"First day of week">, kWeekStarts),
    Check("cbClearOldEvents", NamedText::PgAutomaticallyRemoveCompleted, kSetting<"PurgeCompletedEvents">),
    Beside("cbClearOldEvents", Number("eMaxEventDays", {}, kSetting<"PurgeCompletedEventsAfter">,
                                      {1, 1'000'000}, NamedText::PgDaysSinceCompletion)),
    Heading("lWorkDays", NamedText::PgWorkingDays),
    Plain(PageRow::Check, "cb_day1", kWeekStarts[1]),
    Plain(PageRow::Check, "cb_day2", kWeekStarts[2]),
    Plain(PageRow::Check, "cb_day3", kWeekStarts[3]),
    Plain(PageRow::Check, "cb_day4", kWeekStarts[4]),
    Plain(PageRow::Check, "cb_day5", kWeekStarts[5]),
    Plain(PageRow::Check, "cb_day6", kWeekStarts[6]),
    Plain(PageRow::Check, "cb_day7", kWeekStarts[7]),
};

class OrganizerPage final : public PageSection {
public:
    explicit OrganizerPage(Services& services) : PageSection(services, "tsSmartJox", kOrganizerRows) {
        ShowBits(kDays, services.settings.Get<"Week work days">());
    }

    // The day boxes have no setting in their rows, so the base class cannot store them. They are
    // packed into one number here, with the present value handed to ReadBits, before the base
    // class stores the other rows.
    Status Commit(TDataContainer& settings) override {
        constexpr auto& kWorkDays = kSetting<"Week work days">;
        SetIfChanged(settings, kWorkDays, ReadBits(kDays, settings.Get(kWorkDays)));
        return PageSection::Commit(settings);
    }

private:
    // The bit number is the day's position in kWeekStarts: Monday is 2 and Sunday 128, so Monday
    // to Friday is 2 + 4 + 8 + 16 + 32 = 62. Bit 0 has no box.
    static constexpr BitBox kDays[] = {{"cb_day1", 1 << 1}, {"cb_day2", 1 << 2}, {"cb_day3", 1 << 3},
                                       {"cb_day4", 1 << 4}, {"cb_day5", 1 << 5}, {"cb_day6", 1 << 6},
                                       {"cb_day7", 1 << 7}};
};

constexpr TextId kHintModes[] = {Text::Disable, NamedText::PgNearMousePointer};
// Makes a row depend on the display mode. The 0 is the position of Disable in kHintModes, so the
// row is out of use while hints are switched off; that entry must stay first.
constexpr PageRow WithHints(PageRow row) {
    row.when = 0;
    return Unless("cb_hintdisplaytype", row);
}
constexpr PageRow kHintRows[] = {
    Combo("cb_hintdisplaytype", NamedText::PgHintDisplayMode, kSetting<"Hints/Display Type">, kHintModes),
    WithHints(
        Check("cbHtmlHintSetupButton", NamedText::PgDisplayPreferencesButton, kSetting<"Hints/SetupButton">)),
    WithHints(Plain(PageRow::Custom, "pnHints")),
};

// An entry with an empty key opens a group and has no state of its own to store.
struct HintKind {
    TextId caption;
    std::string_view key; // as in "Hints/HtmlHintNotSelectedHints"; empty for a group
    bool isInGroup = false;
};
// The order builds the tree: an entry marked as grouped hangs under the nearest group above it, so
// PgAttach lands under PgMessage, while PgFolder goes back to the root.
constexpr HintKind kHintKinds[] = {
    {NamedText::PgAccount, "ACCOUNTHINT"},
    {NamedText::PgAddrBook, "ADDRBOOKUSER"},
    {NamedText::PgDownloadManager, ""},
    {NamedText::PgMainHint, "IMGDOWNLOADMNGR", true},
    {NamedText::PgNode, "UNKNOWNURLNODE", true},
    {NamedText::PgRule, "URLDOWNLOADRULE", true},
    {NamedText::PgUrl, "UNKNOWNURL", true},
    {NamedText::PgFolder, "FOLDERHINT"},
    {NamedText::PgMessage, ""},
    {NamedText::PgAttach, "MSGHINTATTACH", true},
    {NamedText::PgFlag, "MSGHINTFLAGS", true},
    {NamedText::PgFrom, "MSGHINTFROM", true},
    {NamedText::PgPark, "MSGHINTPARKED", true},
    {NamedText::PgText, "MSGHINT", true},
    {NamedText::PgSignLabel, "MSGHINTTO", true},
    {NamedText::PgMessagesHeader, "MSGLISTHINT"},
};

// The setting names the disabled kinds, so a kind that it does not mention counts as enabled.
class HintsPage final : public PageSection {
public:
    explicit HintsPage(Services& services) : PageSection(services, "Hints", kHintRows) {
        QTreeWidget* tree = Put("pnHints", MakeTree("xtvHints", Text::EnableDisableActiveHints));
        tree->setHeaderLabel(Lng(Text::EnableDisableActiveHints));
        tree->setHeaderHidden(false);
        // With the automatic tristate flag Qt derives a group's tick from its children, and
        // ticking the group ticks them all. Groups therefore never enter kinds_.
        const auto makeGroup = [](QTreeWidgetItem* node) {
            node->setFlags(node->flags() | Qt::ItemIsAutoTristate);
            return node;
        };
        QTreeWidgetItem *root = makeGroup(new QTreeWidgetItem(tree, {Lng(NamedText::PgHints)})),
                        *group = root;
        // The keys in kHintKinds are in capitals, so the stored text is raised to match them
        // whatever its case.
        const std::string disabled = ToUpperAscii(services.settings.Get<"Hints/HtmlHintNotSelectedHints">());
        for (const HintKind& kind : kHintKinds) {
            auto* node = new QTreeWidgetItem(kind.isInGroup ? group : root, {Lng(kind.caption)});
            if (kind.key.empty()) {
                group = makeGroup(node);
                continue;
            }
            // The semicolons make the search match whole names: a plain "MSGHINT" would also be
            // found inside "MSGHINTTO".
            const std::string key = ";" + std::string(kind.key) + ";";
            node->setCheckState(0, disabled.find(key) == disabled.npos ? Qt::Checked : Qt::Unchecked);
            kinds_.emplace_back(node, key);
        }
        tree->expandAll();
        // Taken from the tree and not from the stored text, so a list that is merely spelled
        // differently does not look like a change, and Commit leaves it alone.
        shown_ = DisabledKinds();
        // The button belongs to the section that the hints add below this one, which does not exist yet.
        QTimer::singleShot(0, this, [this, tree] {
            // The lookup covers the whole window and may find nothing; then no dependency is set
            // up.
            if (auto* button = page_->window()->findChild<QWidget*>("bt_HintSelectHint"))
                Follow([button, tree] { button->setEnabled(tree->isEnabled()); });
        });
    }

    Status Commit(TDataContainer& settings) override {
        if (DisabledKinds() != shown_)
            settings.Set(kSetting<"Hints/HtmlHintNotSelectedHints">, DisabledKinds());
        return PageSection::Commit(settings);
    }

private:
    // The keys bring their own semicolons, so with only FOLDERHINT disabled the result is
    // ";;FOLDERHINT;;", and with nothing disabled it is ";".
    std::string DisabledKinds() const {
        std::string text = ";";
        for (const auto& [node, key] : kinds_)
            if (node->checkState(0) != Qt::Checked) text += key + ";";
        return text;
    }

    // The tree owns the nodes; the strings are the keys with a semicolon on both sides.
    std::vector<std::pair<QTreeWidgetItem*, std::string>> kinds_;
    std::string shown_;
};

}

Section MakeGeneralPage(Session& session) { return std::make_unique<GeneralPage>(session.services); }
// Needs no class of its own, as its rows are all bound to settings.
Section MakeSystemPage(Session& session) {
    return std::make_unique<PageSection>(session.services, "tsAdvanced", kSystemRows);
}
Section MakeWarningsPage(Session& session) { return std::make_unique<WarningsPage>(session.services); }
Section MakeOtherPage(Session& session) {
    return std::make_unique<PageSection>(session.services, "tsExpertOptions", kOtherRows);
}
Section MakeConfirmationsPage(Session& session) {
    return std::make_unique<ConfirmationsPage>(session.services);
}
Section MakeOrganizerPage(Session& session) { return std::make_unique<OrganizerPage>(session.services); }
Section MakeHintsPage(Session& session) { return std::make_unique<HintsPage>(session.services); }

}
