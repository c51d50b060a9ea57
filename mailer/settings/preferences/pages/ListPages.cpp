/*
 * Fills the controls of four preferences pages, shows samples of their effect and turns the
 * controls back into stored values. Rows with a property are stored through the shared page code;
 * the classes convert the others themselves, such as a limit with a sign, a word of option bits or
 * a slider. The list font in the session links three of the pages: the message list page changes
 * it at once and notifies, and the date and tag pages redraw their samples. On Commit, that font
 * goes to the colour groups and the tag look to the configuration database, while the remaining
 * values go into the settings container.
 */
#include <QComboBox>
#include <QDateTime>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QLocale>
#include <QSlider>
#include <climits>

#include "core/platform/Clock.h"
#include "settings/preferences/GlobalPrefDlg.h"
#include "settings/preferences/pages/ConfigList.h"
#include "settings/preferences/pages/Pages.h"
#include "store/config/ColorGroups.h"
#include "store/config/MessageDate.h"
#include "store/config/TagLook.h"
#include "store/folders/MailStore.h"
#include "ui/base/Colors.h"
#include "ui/base/Desktop.h"
#include "ui/base/InterfaceLanguage.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/widgets/SpinEdit.h"

// The pages Message List, Date/Time Format, Mail Ticker and Message Tags.
namespace mailer::preferences {
namespace {

using namespace rows;

constexpr TextId kUnreadMoves[] = {NamedText::PgConfirmMovingAnother, NamedText::PgBeepAndMove,
                                   NamedText::PgMoveOtherFolder, NamedText::PgBeepAndStay,
                                   NamedText::PgJustStayIn};
constexpr PageRow kListRows[] = {
    Plain(PageRow::Font, "bSelMsgListFont", NamedText::PgFont),
    Plain(PageRow::Value, "tbRowContrast", NamedText::PgOddEvenRow),
    Plain(PageRow::Check, "cbAutoColumnLevel", NamedText::PgLimitExpansionFirst),
    Beside("cbAutoColumnLevel", Number("eMaxExpandLimit", {}, Range{1, 32678}, NamedText::PgLevels)),
    Check("cbMessagesAsGroups", NamedText::PgShowSubjectFrom, kSetting<"MsgsAsGroups">),
    Under("cbMessagesAsGroups",
          Radio("rbNewestMsgGroup", NamedText::PgNewestMessageIn, kSetting<"OldestStartsThread">, 0)),
    Under("cbMessagesAsGroups",
          Radio("rbOldestMsgGroup", NamedText::PgOldestMessageIn, kSetting<"OldestStartsThread">, 1)),
    Heading("lUnread", NamedText::PgUnreadMessages),
    Combo("cbNextUnread", NamedText::PgWhenMovingNext, kSetting<"UnreadMoveMode">, kUnreadMoves),
    Plain(PageRow::Check, "cbUseSpeaker", NamedText::PgUsePcSpeaker),
    SameLine(Plain(PageRow::Note, "lUseSpeaker", NamedText::PgDesktopChoosesAlert)),
    Check("cbUnreadAcross", NamedText::PgAllowSearchFor, kSetting<"SearchUnreadAnywhere">),
    Check("cbSpaceUR", NamedText::PgGoNextUnread, kSetting<"SmartSpaceMoveUnread">),
    Under("cbSpaceUR",
          Check("cbSpaceMarkOnMove", NamedText::PgMarkCurrentMessage, kSetting<"SmartSpaceMarkRead">)),
};

class MessageListPage final : public PageSection {
public:
    explicit MessageListPage(Session& session)
        : PageSection(session.services, "tsMsgList", kListRows), session_(session) {
        // One caption is too long for a line with its field, so all of them are above theirs.
        static_cast<QFormLayout*>(page_->layout())->setRowWrapPolicy(QFormLayout::WrapAllRows);
        const Settings& settings = services_.settings;
        // The box only displays the stored mode. It is disabled, and Commit does not read it back.
        SetChecked("cbUseSpeaker", settings.Get<"BeepMode">() != 0);
        page_->SetEnabled("cbUseSpeaker", false);
        page_->SetEnabled("lUseSpeaker", false);
        const std::int64_t limit = settings.Get<"AutoColumnLimit">();
        SetChecked("cbAutoColumnLevel", limit > 0);
        // The sign is dropped because the check box shows it: -7 gives an unticked box and 7
        // levels. The cut to INT_MAX comes before the conversion, as the setting may be wider than
        // an int.
        Get<TXSpinEdit>("eMaxExpandLimit").setValue(int(std::min<std::int64_t>(std::abs(limit), INT_MAX)));
        // Read back from the controls and not taken from the setting. If the spin box had to limit
        // the stored number, Commit does not mistake that for a change by the user.
        shownLimit_ = Limit();
        auto& font = Get<FontButton>("bSelMsgListFont");
        font.SetChoice(session.listFont);
        connect(&font, &FontButton::Chosen, this, [&] {
            // The session gets the font before any Commit, so that the samples on other pages
            // follow. Only name and size are kept, and the button is set to the same pair so that
            // it shows no style.
            font.SetChoice(session.listFont = {font.Choice().name, font.Choice().size});
            session.listFontChanged.Notify();
        });
    }

    Status Commit(TDataContainer& settings) override {
        page_->Store(settings);
        SetIfChanged(settings, kSetting<"MsgRowContrast">, contrast_->value());
        if (Limit() != shownLimit_) settings.Set(kSetting<"AutoColumnLimit">, Limit());
        TColorGroupList& groups = services_.store.ColorGroups();
        // The charset cannot be chosen here. It is carried over from the current font, so that the
        // comparison below reacts to name and size alone.
        const MessageListFont font{session_.listFont.name.toStdString(), session_.listFont.size,
                                   groups.GetListFont().charset};
        // With an unchanged font the colour groups are neither saved nor their listeners
        // disturbed; the settings above are in the container by then.
        if (font == groups.GetListFont()) return {};
        groups.SetListFont(font);
        services_.settingsChanged.Notify();
        return groups.SaveColorGroups();
    }

private:
    // The setting is negative while the limit is off.
    int Limit() const {
        // Five levels give 5 with the box ticked and -5 without, so the number survives switching
        // the limit off. The row's range starts at 1 because 0 could not carry a sign.
        return Get<TXSpinEdit>("eMaxExpandLimit").Value() * (IsChecked("cbAutoColumnLevel") ? 1 : -1);
    }

    Session& session_;
    QSlider* const contrast_ =
        MakeSlider("tbRowContrast", {0, 50}, services_.settings.Get<"MsgRowContrast">(), NamedText::PgNone,
                   NamedText::PgMaximum);
    int shownLimit_ = 0;
};

constexpr PageRow kDateRows[] = {
    Heading("lLanguage", NamedText::PgUseLanguageSettings),
    Radio("cbWindowsRegionalSettings", NamedText::PgRegionalSettingsSystem, kSetting<"DTLanguageKind">, 1),
    SameLine(Radio("cbVeloraLanguage", NamedText::PgVeloraInterface, kSetting<"DTLanguageKind">, 0)),
    Heading("lDate", NamedText::PgMessageDateFormat),
    Radio("cbLongDate", NamedText::PgLong, kSetting<"DTLongDateFormatKind">, 0),
    SameLine(Radio("cbShortDate", NamedText::PgShort, kSetting<"DTLongDateFormatKind">, 1)),
    SameLine(Radio("cbCustomDate", NamedText::PgCustom, kSetting<"DTLongDateFormatKind">, 2)),
    Beside("cbCustomDate", Edit("eCustomDateFormat", {}, kSetting<"DTDateFormat">)),
    SameLine(Button("bDateFormatHelp", NamedText::PgHelp)),
    Check("cbMLWeekFmtCustom", NamedText::PgUseCustomFormat, kSetting<"DTUseCustomWeekMsg">),
    Beside("cbMLWeekFmtCustom", Edit("eCustomWeekFormat", {}, kSetting<"DTCustomWeekMessageFormat">)),
    SameLine(Button("bWeekFormatHelp", NamedText::PgHelp)),
    Check("cbOnlyTimeForTodaysMsg", NamedText::PgShowOnlyTime, kSetting<"DTOnlyTimeForTodaysMsg">),
    Check("cbDontShowTime", NamedText::PgDoNotShow, kSetting<"DTDontShowTime">),
    Plain(PageRow::Text, "eDateTimeSeparator", NamedText::PgStringThatSeparates),
    Heading("lTime", NamedText::PgMessageTimeFormat),
    Radio("cbUseDefaultTimeFormat", NamedText::PgUseDefaultTime, kSetting<"DTTimeFormatKind">, 0),
    Under("cbUseDefaultTimeFormat",
          Check("cbForce24HourFormat", NamedText::PgForce24Hour, kSetting<"DTForce24HourTime">)),
    Radio("cbUseCustomTimeFormat", NamedText::PgUseCustomTime, kSetting<"DTTimeFormatKind">, 1),
    Beside("cbUseCustomTimeFormat", Edit("eCustomTimeFormat", {}, kSetting<"DTCustomTimeFormat">)),
    SameLine(Button("bHelpMsgTimeFormat", NamedText::PgHelp)),
    Heading("lPreview", NamedText::PgPreview),
    Plain(PageRow::Value, "lPreviewTodaysTime", NamedText::PgToday),
    Plain(PageRow::Value, "lPreviewYesterday", NamedText::PgThisWeek),
    Plain(PageRow::Value, "lPreviewDefaultTime", NamedText::PgEarlier),
};

class DateTimePage final : public PageSection {
public:
    explicit DateTimePage(Session& session)
        : PageSection(session.services, "tsMsgDateTime", kDateRows), session_(session) {
        // Stored kinds without a button of their own still need a choice. A date kind of 3, for
        // instance, matches neither long nor short and is shown as custom; language and time fall
        // back to their second kind likewise.
        if (!IsChecked("cbLongDate") && !IsChecked("cbShortDate")) SetChecked("cbCustomDate", true);
        if (!IsChecked("cbVeloraLanguage")) SetChecked("cbWindowsRegionalSettings", true);
        if (!IsChecked("cbUseDefaultTimeFormat")) SetChecked("cbUseCustomTimeFormat", true);
        Get<QLineEdit>("eDateTimeSeparator").setText(ToQt(services_.settings.Get<"DTDateTimeSeparator">()));
        for (const char* button : {"bDateFormatHelp", "bWeekFormatHelp"})
            OnClick(button, [this] { ShowMessage(page_, Lng(NamedText::PgDDdDay)); });
        OnClick("bHelpMsgTimeFormat", [this] { ShowMessage(page_, Lng(NamedText::PgHHhHour)); });
        Follow([this] { ShowPreviews(); });
    }

    // The separator has no bound row, because its spaces count.
    Status Commit(TDataContainer& settings) override {
        SetIfChanged(settings, kSetting<"DTDateTimeSeparator">,
                     Get<QLineEdit>("eDateTimeSeparator").text().toStdString());
        return PageSection::Commit(settings);
    }

private:
    void ShowPreviews() {
        using std::chrono::days;
        // The preview runs the real Commit on a throwaway copy, so it shows what saving would
        // give, including input not saved yet. Commit must therefore change nothing outside the
        // container it is given.
        TDataContainer settings = services_.settings.Copy();
        std::ignore = Commit(settings);
        MessageDateFormat format(settings, InterfaceLanguage());
        const auto now = services_.clock.NowSeconds();
        const int chosenStart = settings.Get(kSetting<"First day of week">);
        // Without a chosen first day the one of the locale counts, from 1 for Monday to 7 for
        // Sunday.
        const int weekStart = chosenStart > 0 ? chosenStart : QLocale().firstDayOfWeek();
        // Days since the start of the week, 0 to 6. On a Wednesday (3) with weeks from Sunday (7)
        // this is (3 - 7 + 7) % 7 = 3; adding 7 keeps the difference from going negative.
        const int dayInWeek =
            (QDateTime::fromSecsSinceEpoch(now.time_since_epoch().count()).date().dayOfWeek() - weekStart +
             7) %
            7;
        // The second sample has to fall in the current week without being today. On the first two
        // days of a week, two days back would be last week, so the age is -2 and the sample lies
        // two days ahead. From the third day on it is two days back.
        for (const auto& [name, age] : {std::pair("lPreviewTodaysTime", days(0)),
                                        {"lPreviewYesterday", days(dayInWeek < 2 ? -2 : 2)},
                                        {"lPreviewDefaultTime", days(44)}}) {
            Get<QLabel>(name).setText(ToQt(format.Format(now - age, now)));
            Get<QLabel>(name).setFont(session_.listFont.AppliedTo(page_->font()));
        }
    }

    Session& session_;
    // The samples use the list font, so they are redrawn when it changes. The member must follow
    // `session_`, which its initializer reads.
    const EventWatcher fontWatcher_ = session_.listFontChanged.Watch([this] { ShowPreviews(); });
};

constexpr TextId kTickerModes[] = {NamedText::PgAutomatically, NamedText::PgAlways, NamedText::PgHide};
// Stored values in the order of kTickerModes: the first choice is saved as 2, the second as 1 and
// the third as 0.
constexpr std::int32_t kTickerValues[] = {2, 1, 0};
constexpr TextId kTickerActions[] = {NamedText::PgOpenNewMessage, NamedText::PgFocusMessage};
constexpr auto kTickerFont = PropertyTable(kSetting<"Ticker/Font size">, kSetting<"Ticker/Font style">);
constexpr PageRow kTickerRows[] = {
    Combo("cbFlowtape", NamedText::PgDisplayFlowtapeTm, kSetting<"Ticker/ShowMode">, kTickerModes,
          kTickerValues),
    Combo("cbMTOperMode", NamedText::PgOperationMode, kSetting<"Ticker/PerformAction">, kTickerActions),
    Bound(PageRow::Color, "cbTickerColour", NamedText::PgColour, kSetting<"Ticker/Color">),
    {.kind = PageRow::Font,
     .name = "bMTFontChange",
     .caption = NamedText::PgFont,
     .property = PropertyInfo(kSetting<"Ticker/Font">),
     .more = kTickerFont},
    Plain(PageRow::Value, "tbMTOpacity", NamedText::PgOpacity),
    Plain(PageRow::Check, "cbMTThin", NamedText::PgThinView),
    Plain(PageRow::Check, "cbMTAlwaysTop", NamedText::PgAlwaysOnTop),
    Plain(PageRow::Check, "cbMTAutoZoom", NamedText::PgAutoZoom),
    Heading("lScroll", NamedText::PgScrolling),
    Plain(PageRow::Radio, "rbMTScrollFast", NamedText::PgFaster),
    SameLine(Plain(PageRow::Radio, "rbMTScrollNormal", NamedText::PgNormal)),
    SameLine(Plain(PageRow::Radio, "rbMTScrollSlower", NamedText::PgSlower)),
    Heading("lPriority", NamedText::PgShowMessagesWith),
    Plain(PageRow::Check, "cbMTMsgHigh", NamedText::PgHigh),
    SameLine(Plain(PageRow::Check, "cbMTMsgNormal", NamedText::PgNormal)),
    SameLine(Plain(PageRow::Check, "cbMTMsgLow", NamedText::PgLow)),
    Button("bMTApply", NamedText::PgApply),
};

class TickerPage final : public PageSection {
public:
    explicit TickerPage(Services& services) : PageSection(services, "tsFlowtape", kTickerRows) {
        SetFallback("cbFlowtape", 0);
        SetFallback("cbMTOperMode", 0);
        // Hidden rows keep their controls, so Commit goes on reading the opacity and the two
        // options and their values are not lost.
        for (const char* name : {"tbMTOpacity", "cbMTAlwaysTop", "cbMTAutoZoom"})
            page_->SetShown(name, WindowsMayChoosePlace());
        ShowBits(kOptions, services.settings.Get<"Ticker/TickerOptions">());
        OnClick("bMTApply", [this] {
            // Apply works without closing the preferences: the page commits into a second copy,
            // and ApplyChanges gets the states before and after to tell what changed. If Commit
            // fails, the live settings stay as they were.
            const TDataContainer before = services_.settings.Copy();
            TDataContainer edited = before;
            if (Commit(edited)) ApplyChanges(services_.settings, before, edited);
        });
    }

    Status Commit(TDataContainer& settings) override {
        constexpr auto& kWord = kSetting<"Ticker/TickerOptions">;
        // These controls have no property of their own, so the word is put together here; the base
        // class then stores the bound rows.
        SetIfChanged(settings, kWord, ReadBits(kOptions, settings.Get(kWord)));
        SetIfChanged(settings, kSetting<"Ticker/Opacity">, opacity_->value());
        return PageSection::Commit(settings);
    }

private:
    // Each control stands for one bit of a single setting: always on top with normal messages is
    // 0x001 + 0x004 = 0x005. The scroll buttons have a bit each instead of sharing a number. The
    // names must match those in kTickerRows.
    static constexpr BitBox kOptions[] = {
        {"cbMTAlwaysTop", 0x001},    {"cbMTAutoZoom", 0x002},     {"cbMTMsgNormal", 0x004},
        {"cbMTMsgHigh", 0x008},      {"cbMTMsgLow", 0x010},       {"rbMTScrollFast", 0x020},
        {"rbMTScrollNormal", 0x040}, {"rbMTScrollSlower", 0x080}, {"cbMTThin", 0x100}};

    QSlider* const opacity_ =
        MakeSlider("tbMTOpacity", {48, 256}, services_.settings.Get<"Ticker/Opacity">());
};

using Tags = TConfigTagColors;
constexpr PageRow kTagRows[] = {
    Bound(PageRow::Color, "cbMainTagColor", NamedText::PgHighlightTagsWith, Tags::kBackground),
    Bound(PageRow::Color, "cbMainTextTagColor", NamedText::PgTagTextColour, Tags::kText),
    Bound(PageRow::Color, "cbSecTagColor", NamedText::PgSecondaryHighlightColour, Tags::kSecondBackground),
    Bound(PageRow::Color, "cbSecTextTagColor", NamedText::PgSecondaryTagText, Tags::kSecondText),
    Plain(PageRow::Font, "bTagFont", NamedText::PgFont),
    Heading("lPreview", NamedText::PgPreview),
    Plain(PageRow::Custom, "pnSamples"),
};

class TagsPage final : public PageSection {
public:
    explicit TagsPage(Session& session)
        : PageSection(session.services, "tsTags", kTagRows), session_(session) {
        const Tags& stored = services_.config.Single<Tags>();
        // The colour rows name properties of this object and not of the settings, so the page has
        // to be filled from it.
        page_->Fill(stored);
        // Without a font of its own the button keeps an empty choice, which Commit reads as a wish
        // to follow the message list.
        if (stored.Get(Tags::kOwnFont))
            Font().SetChoice({ToQt(stored.Get(Tags::kFont)), stored.Get(Tags::kFontSize),
                              std::uint8_t(stored.Get(Tags::kFontStyle))});
        auto* line = new QHBoxLayout(Put("pnSamples", new QWidget));
        line->setContentsMargins({});
        for (const Sample& sample : kSamples) {
            QLabel* label = MakeLiteralLabel(Lng(sample.text));
            label->setObjectName(sample.name);
            // A QLabel does not paint the window colour of its palette by default, and the
            // sample's background would stay invisible.
            label->setAutoFillBackground(true);
            label->setContentsMargins(6, 2, 6, 2);
            line->addWidget(label);
        }
        line->addStretch();
        Follow([this] { ShowSamples(); });
    }

    Status Commit(TDataContainer&) override {
        Tags& stored = services_.config.Single<Tags>();
        // `stored` refers to the live object, which is changed in place below. The copy of its
        // properties is what later tells whether anything changed.
        const TDataContainer before = stored;
        page_->Store(stored);
        const FontChoice font = Font().Choice();
        // Choosing exactly the list font counts as having none, so the tags go on following the
        // list when its font changes later.
        const bool isOwn = font != FontChoice() && font != session_.listFont;
        SetIfChanged(stored, Tags::kOwnFont, isOwn);
        // Otherwise the former font values stay in the object, but with kOwnFont off the
        // constructor does not read them.
        if (isOwn) {
            stored.Set(Tags::kFont, font.name.toStdString());
            stored.Set(Tags::kFontSize, font.size);
            stored.Set(Tags::kFontStyle, font.style);
        }
        if (stored.SameProperties(before)) return {};
        // The labels are loaded again from the changed object before the listeners are told, so
        // that these find the new look. The write comes last, and its error is what the caller
        // gets.
        services_.tags.LoadLabels(services_.config);
        services_.settingsChanged.Notify();
        return ConfigStatus(services_.config.Write(stored));
    }

private:
    // `background` and `color` are names of colour rows in kTagRows; ShowSamples reads the buttons
    // through them, so they must match.
    struct Sample {
        const char* name;
        TextId text;
        const char *background, *color;
    };
    static constexpr Sample kSamples[] = {
        {"lbPrimaryTagSample", NamedText::PgImportant, "cbMainTagColor", "cbMainTextTagColor"},
        {"lbSecTagSample", NamedText::PgFriends, "cbSecTagColor", "cbSecTextTagColor"},
        {"lbPrimaryTagSample2", NamedText::PgMusic, "cbMainTagColor", "cbMainTextTagColor"},
        {"lbSecTagSample2", NamedText::PgLinks, "cbSecTagColor", "cbSecTextTagColor"}};

    FontButton& Font() const { return Get<FontButton>("bTagFont"); }

    void ShowSamples() {
        for (const Sample& sample : kSamples) {
            // Each label starts from the palette of the page. A colour that is not valid is
            // skipped below and leaves the normal one in place.
            QPalette colors = page_->palette();
            const TagColors shown =
                WithReadableText({.background = StoredColorOf(Get<ColorButton>(sample.background).Color()),
                                  .text = StoredColorOf(Get<ColorButton>(sample.color).Color())});
            for (const auto& [role, stored] :
                 {std::pair(QPalette::Window, shown.background), {QPalette::WindowText, shown.text}})
                if (const QColor color = ColorOfStored(stored); color.isValid()) colors.setColor(role, color);
            Get<QLabel>(sample.name).setPalette(colors);
            // Fonts are laid over each other: the list font over that of the page, then the tag
            // font over both.
            Get<QLabel>(sample.name)
                .setFont(Font().Choice().AppliedTo(session_.listFont.AppliedTo(page_->font())));
        }
    }

    Session& session_;
    // Samples without a tag font appear in the list font, so they have to follow its changes.
    const EventWatcher fontWatcher_ = session_.listFontChanged.Watch([this] { ShowSamples(); });
};

}

// The ticker page does not use the list font, so it gets the services alone; the other three need
// the session.
Section MakeMessageListPage(Session& session) { return std::make_unique<MessageListPage>(session); }
Section MakeDateTimePage(Session& session) { return std::make_unique<DateTimePage>(session); }
Section MakeTickerPage(Session& session) { return std::make_unique<TickerPage>(session.services); }
Section MakeTagsPage(Session& session) { return std::make_unique<TagsPage>(session); }

}
