/*
 * Lets the user edit the viewer and editor profiles on two pages: one lists, adds, copies, edits
 * and deletes them, the other sets fonts, sizes, styles and colours per kind of text, with a live
 * sample. Both work on one ProfileDraft kept in the session, so a change on either page reaches
 * the other through listChanged. Controls on the layout page change a copy of the shown settings,
 * which is written back to the draft and then drawn in the preview. Configuration and settings
 * stay untouched until Commit, which does its work once for both pages.
 */
#include <QCheckBox>
#include <QComboBox>
#include <QFontDatabase>
#include <QIntValidator>
#include <QLineEdit>
#include <algorithm>

#include "editctl/profiles/ProfileEditor.h"
#include "editctl/profiles/ViewProfiles.h"
#include "settings/preferences/ItemList.h"
#include "settings/preferences/pages/ConfigList.h"
#include "settings/preferences/pages/Pages.h"
#include "settings/preferences/pages/SamplePreview.h"
#include "ui/base/Colors.h"
#include "ui/dialogs/Confirm.h"

// The pages Viewer/Editor Profiles and Profile Layout.
namespace mailer::preferences {

using editctl::TMsgViewerSettings;

// The profiles as both pages edit them. Whichever page is committed first stores them.
struct ProfileDraft {
    // Value of shown for the generic settings, which are not part of list. The profile box has
    // them at index 0, so its index is always shown + 1.
    static constexpr int kGeneric = -1;

    explicit ProfileDraft(Services& itsServices)
        : services(itsServices),
          list(services.config, services.config.All<TMsgViewerProfile>()),
          generic(editctl::GetDefaultViewerSettings(services.settings)) {}

    // Runs the profile editor on a profile, or on a new one with these fonts. Returns false if it is
    // cancelled.
    bool Edit(QWidget* owner, int index) {
        // The dialog gets the current profile to start from, and the draft is written after it has
        // been accepted, so cancelling leaves the item as it was. The index is not checked and
        // must be a valid row.
        editctl::TVProfileEditor dialog(owner, services.settings, &list.items[index], list.Pointers());
        if (dialog.exec() != QDialog::Accepted) return false;
        dialog.StoreProfile(list.items[index]);
        listChanged.Notify();
        return true;
    }
    bool Add(QWidget* owner, const TMsgViewerSettings& fonts) {
        // A null profile tells the editor that this is a new one. The item is appended after the
        // dialog is accepted, so a cancelled dialog leaves no empty profile behind.
        editctl::TVProfileEditor dialog(owner, services.settings, nullptr, list.Pointers());
        if (dialog.exec() != QDialog::Accepted) return false;
        list.items.emplace_back().SetSettings(fonts);
        dialog.StoreProfile(list.items.back());
        listChanged.Notify();
        return true;
    }
    void Remove(int index) {
        list.items.erase(list.items.begin() + index);
        // Keeps shown on the same profile after the erase, or falls back to the generic settings
        // if that profile is the one removed. With shown at 3, removing 1 gives 2, removing 5
        // leaves 3 and removing 3 gives -1. The generic value -1 is never greater than an index,
        // so it stays. This must precede the notification, because the layout page selects its
        // entry from shown.
        shown = shown == index ? kGeneric : shown - (shown > index);
        listChanged.Notify();
    }

    // Returns a copy, so a change takes effect only when it is handed back to SetShownFonts.
    TMsgViewerSettings ShownFonts() const {
        return shown == kGeneric ? generic : list.items[shown].GetSettings();
    }
    void SetShownFonts(const TMsgViewerSettings& fonts) {
        if (shown == kGeneric)
            generic = fonts;
        else
            list.items[shown].SetSettings(fonts);
    }

    Status Commit() {
        const bool isGenericChanged = generic != editctl::GetDefaultViewerSettings(services.settings);
        // The flag is set by the exchange whatever the rest of the condition gives, so the second
        // page to be committed returns here without storing again. The first one also returns
        // early if neither the generic settings nor the list differ from what is stored.
        if (std::exchange(isCommitted, true) || (!isGenericChanged && !list.IsChanged())) return {};
        editctl::SetDefaultViewerSettings(services.settings, generic);
        ApplyDisplaySettings(services);
        return list.Store();
    }

    Services& services;
    ConfigList<TMsgViewerProfile> list;
    TMsgViewerSettings generic;
    int shown = kGeneric; // on the page Profile Layout
    bool isCommitted = false;
    Notifier<> listChanged;
};

namespace {

using namespace rows;
using editctl::TextStyle;
namespace Entry = editctl::ViewerEntry;

// Both pages keep the returned reference for their whole life, so the session has to outlive them.
ProfileDraft& ProfilesOf(Session& session) {
    if (!session.profiles) session.profiles = std::make_shared<ProfileDraft>(session.services);
    return *session.profiles;
}

constexpr PageRow kProfileListRows[] = {Plain(PageRow::Custom, "pnProfiles")};

// The list of profiles. Its row numbers are used directly as indexes into draft_.list.items, so
// the rows must keep the order of the items.
class ProfilesPage final : public PageSection {
public:
    explicit ProfilesPage(Session& session)
        : PageSection(session.services, "tsProfiles", kProfileListRows), draft_(ProfilesOf(session)) {
        list_->AddAction(
            {"bAddProfile", NamedText::PgAddLabel, Qt::Key_Insert, [this](int) { Add(draft_.generic); }});
        // Copying takes over the fonts of the row and nothing else; name and character sets are
        // entered in the editor as for a new profile.
        list_->AddAction({"bCopyProfile", NamedText::PgCopy, QKeySequence::Copy,
                          [this](int row) { Add(draft_.list.items[row].GetSettings()); }, ItemList::AnyRow});
        list_->AddAction({"bEditProfile", NamedText::PgEditLabel, Qt::Key_Return,
                          [this](int row) { draft_.Edit(page_, row); }, ItemList::AnyRow});
        list_->AddAction({"bDelProfile", NamedText::PgDelete, Qt::Key_Delete,
                          [this](int row) {
                              const std::string name = draft_.list.items[row].Get(TMsgViewerProfile::kName);
                              if (AskToConfirm(page_, FormatText(Text::OKToDeleteTheProfile, name),
                                               Buttons::OkCancel, Answer::Cancel))
                                  draft_.Remove(row);
                          },
                          ItemList::AnyRow});
        Show(0);
    }

    Status Commit(TDataContainer&) override { return draft_.Commit(); }

private:
    void Add(const TMsgViewerSettings& fonts) {
        if (draft_.Add(page_, fonts)) Show(int(draft_.list.items.size()));
    }

    void Show(int selected) {
        std::vector<QStringList> rows;
        for (const TMsgViewerProfile& profile : draft_.list.items)
            rows.push_back({ToQt(profile.Get(TMsgViewerProfile::kName)),
                            ToQt(profile.Get(TMsgViewerProfile::kKeywords)).replace(";", ", ")});
        list_->SetRows(rows, selected);
    }

    ProfileDraft& draft_;
    ItemList* const list_ =
        Put("pnProfiles", new ItemList("xtProfiles", {NamedText::PgProfile, NamedText::PgCharacterSets}));
    // Runs for changes made on either page and fills the list again with the current row kept.
    const EventWatcher watcher_ = draft_.listChanged.Watch([this] { Show(list_->Current()); });
};

// Bits that say which controls apply to an item. They are combined with |, so colour, font and
// size together give 1 + 4 + 8 = 13, and kAll is the sum of the four.
enum Controls { kColor = 1, kStyle = 2, kFont = 4, kSize = 8, kAll = 15 };
// An item without a style of its own keeps the default Text. Fixed-width text, for example,
// thereby takes the colour of regular text, while ColorIn and ShowPreview treat the exceptions
// separately.
struct LayoutItem {
    TextId caption;
    int controls;
    TextStyle style = TextStyle::Text;
};
// In the order of ViewerEntry.
constexpr LayoutItem kItems[] = {
    {NamedText::PgRegularText, kAll},
    {NamedText::PgBackground, kColor},
    {NamedText::PgQuotedTextOdd, kAll, TextStyle::OddQuote},
    {NamedText::PgQuotationPrefixOdd, kColor | kStyle | kFont, TextStyle::OddPrefix},
    {NamedText::PgHyperlinks, kColor | kStyle, TextStyle::Link},
    {NamedText::PgRfc822Headers, kColor | kFont | kSize, TextStyle::HeaderValue},
    {NamedText::PgFixedWidthText, kFont | kSize},
    {NamedText::PgSignatureText, kAll, TextStyle::Signature},
    {NamedText::PgQuotedTextEven, kAll, TextStyle::EvenQuote},
    {NamedText::PgQuotationPrefixEven, kColor | kStyle | kFont, TextStyle::EvenPrefix},
    {NamedText::PgSearchText, kColor},
    {NamedText::PgSearchBackground, kColor},
};

// Each piece carries the entry it is drawn with, and a click on it selects that entry in the item
// box. The entry values are therefore also indexes into kItems.
constexpr SamplePreview::Piece kMessage[] = {
    {Entry::Header, "From: Ann Archer <ann@example.com>\nSubject: Re: Lunch\n"},
    {Entry::Text, "\nHello Ben,\n\n"},
    {Entry::EvenPrefix, "AA>> "},
    {Entry::EvenQuote, "Shall we meet at noon?\n"},
    {Entry::OddPrefix, "BB> "},
    {Entry::OddQuote, "Yes, but where?\n"},
    {Entry::Text, "\nAt the "},
    {Entry::MatchText, "harbour"},
    {Entry::Text, ": "},
    {Entry::Link, "https://example.com/map"},
    {Entry::Text, "\nÄÖÜ éèç ąčő ШЩЪЫ αβγ\n"},
    {Entry::FixedWidth, "Soup   4.50\nFish  12.00\n"},
    {Entry::Signature, "\n-- \nAnn Archer"},
};

// The names link the rows to the Get, Put, OnClick and SetEnabled calls and to kStyles, so a name
// has to be changed in all of them together.
constexpr PageRow kLayoutRows[] = {
    Plain(PageRow::Combo, "cbViewProfile", NamedText::PgProfileLabel),
    SameLine(Button("bViewProfiles", NamedText::PgNew)),
    Plain(PageRow::Combo, "cbViewItem", NamedText::PgItem),
    Plain(PageRow::Combo, "cbMVFont", NamedText::PgFont),
    SameLine(Plain(PageRow::Host, "cbMVSize", NamedText::PgSize)),
    Plain(PageRow::Color, "cbRTVColor", NamedText::PgColour),
    SameLine(Plain(PageRow::Check, "cbMVBold", NamedText::PgBoldLabel)),
    SameLine(Plain(PageRow::Check, "cbMVItalic", NamedText::PgItalicLabel)),
    SameLine(Plain(PageRow::Check, "cbMVUnderline", NamedText::PgUnderline)),
    Plain(PageRow::Custom, "pnViewer"),
};

// Background and search colours are fields of the look itself and not of a text style, so they are
// picked out before the lookup by style.
QColor ColorIn(const editctl::TextLook& look, int item) {
    return item == Entry::Background        ? look.background
           : item == Entry::MatchText       ? look.matchText
           : item == Entry::MatchBackground ? look.matchBackground
                                            : look[kItems[item].style].color;
}

class ProfileLayoutPage final : public PageSection {
public:
    explicit ProfileLayoutPage(Session& session)
        : PageSection(session.services, "tsMsgEditorViewer", kLayoutRows), draft_(ProfilesOf(session)) {
        for (const LayoutItem& item : kItems) items_.addItem(Lng(item.caption));
        for (const int size : QFontDatabase::standardSizes()) size_.addItem(QString::number(size));
        size_.setValidator(new QIntValidator(0, 999, &size_));
        // Without this, an editable combo box completes what is typed from its list, so that
        // typing 1 could turn into 10.
        size_.setCompleter(nullptr);
        // An empty box stands for size 0, the default, and this placeholder is what the user then
        // sees. The line edit exists only if the combo box is editable.
        size_.lineEdit()->setPlaceholderText(Lng(Text::DefaultInBrackets));
        for (QComboBox* box : {&profiles_, &font_}) {
            box->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
            box->setMinimumContentsLength(20);
        }
        preview_->onItemClicked = [this](int item) { items_.setCurrentIndex(item); };
        // Comes before the connections below, so filling the boxes for the first time does not
        // count as a change by the user.
        ShowProfiles();

        connect(&profiles_, &QComboBox::currentIndexChanged, this, [this](int index) {
            draft_.shown = index - 1;
            ShowItem();
        });
        connect(&items_, &QComboBox::currentIndexChanged, this, [this] { ShowItem(); });
        OnClick("bViewProfiles", [this] {
            // Adding notifies the watcher, which fills the profile box again, so the last entry is
            // the new profile. Selecting it then moves draft_.shown there through the handler
            // above.
            if (draft_.Add(page_, draft_.ShownFonts())) profiles_.setCurrentIndex(profiles_.count() - 1);
        });
        connect(&font_, &QComboBox::currentIndexChanged, this, [this] {
            Change([this](ViewerFont& entry) { entry.name = font_.currentData().toString().toStdString(); });
        });
        connect(&size_, &QComboBox::currentTextChanged, this, [this](const QString& text) {
            // The style is resolved before the size changes. Take an entry with size 0 and style 0
            // whose built-in style is bold: choosing 12 stores 12 with Bold, whereas keeping the
            // raw 0 would make the text plain.
            Change([&](ViewerFont& entry) { SetSizeAndStyle(entry, text.toInt(), StyleOf(entry)); });
        });
        connect(&color_, &ColorButton::Chosen, this, [this](const QColor& color) {
            Change([&](ViewerFont& entry) { entry.color = StoredColorOf(color); });
        });
        for (const BitBox& box : kStyles)
            OnClick(box.name, [this] {
                Change([this](ViewerFont& entry) {
                    SetSizeAndStyle(entry, entry.size, ReadBits(kStyles, StyleOf(entry)));
                });
                // SetSizeAndStyle may have filled in a size, so the size box has to be shown
                // again.
                ShowItem();
            });
    }

    Status Commit(TDataContainer&) override { return draft_.Commit(); }

private:
    static constexpr BitBox kStyles[] = {{"cbMVBold", editctl::FontStyleBits::Bold},
                                         {"cbMVItalic", editctl::FontStyleBits::Italic},
                                         {"cbMVUnderline", editctl::FontStyleBits::Underline}};

    int Item() const { return items_.currentIndex(); }
    editctl::TextLook LookOf(const TMsgViewerSettings& fonts) const {
        return editctl::MakeTextLook(fonts, page_->palette());
    }

    // The style an item has when nothing is set for it, read from a look made from empty settings.
    int BuiltInStyle() const {
        using namespace editctl::FontStyleBits;
        const QFont font = LookOf({})[kItems[Item()].style].font;
        return (font.bold() ? Bold : 0) | (font.italic() ? Italic : 0) | (font.underline() ? Underline : 0);
    }
    // Size 0 with style 0 means that nothing is set. With a size present, style 0 really means
    // plain.
    int StyleOf(const ViewerFont& entry) const {
        return entry.size == 0 && entry.style == 0 ? BuiltInStyle() : entry.style;
    }

    // An entry without size and style has the built-in style, so one that is to be plain needs a size.
    void SetSizeAndStyle(ViewerFont& entry, int size, int style) const {
        // Suppose bold is built in and the user clears it while the size is the default. Storing 0
        // and 0 would bring bold back, so the size now in use is stored with it: a font of 9.75
        // points gives size 10 and style 0. The draft still has the old entry here, since Change
        // works on a copy.
        if (size == 0 && style == 0 && BuiltInStyle() != 0)
            size = qRound(LookOf(draft_.ShownFonts())[kItems[Item()].style].font.pointSizeF());
        entry.size = size;
        // A style equal to the built-in one is stored as 0 if there is no size, which keeps the
        // entry at its default.
        entry.style = size == 0 && style == BuiltInStyle() ? 0 : style;
    }

    // Applies one change to the selected entry of the shown settings. It redraws the preview but
    // leaves the controls alone, so the size box is not rewritten while the user types in it.
    void Change(const std::function<void(ViewerFont&)>& change) {
        TMsgViewerSettings fonts = draft_.ShownFonts();
        change(fonts[Item()]);
        draft_.SetShownFonts(fonts);
        ShowPreview();
    }

    void ShowProfiles() {
        // Clearing the box would otherwise report index -1, and the handler would set draft_.shown
        // to -2, which is neither generic nor a profile. As the signals are blocked, ShowItem is
        // called explicitly at the end.
        const QSignalBlocker quiet(profiles_);
        profiles_.clear();
        profiles_.addItem(Lng(Text::GenericProfile));
        for (const TMsgViewerProfile& profile : draft_.list.items)
            profiles_.addItem(ToQt(profile.Get(TMsgViewerProfile::kName)));
        profiles_.setCurrentIndex(draft_.shown + 1);
        ShowItem();
    }

    // Clears and refills the box, so the caller must block its signals; otherwise the font handler
    // would write the passing selections into the draft.
    void ListFonts(bool onlyFixed, const QString& chosen) {
        font_.clear();
        font_.addItem(Lng(Text::DefaultInBrackets), QString());
        for (const QString& family : QFontDatabase::families())
            if (!onlyFixed || QFontDatabase::isFixedPitch(family)) font_.addItem(family, family);
        // A font that is not installed here stays chosen.
        if (!chosen.isEmpty() && font_.findText(chosen, Qt::MatchFixedString) < 0)
            font_.addItem(chosen, chosen);
        // The search ignores case. An empty name matches no entry and gives -1, which max turns
        // into 0, the default entry.
        font_.setCurrentIndex(std::max(font_.findText(chosen, Qt::MatchFixedString), 0));
    }

    // Loads the controls from the selected item of the shown profile. A control that does not
    // apply to the item is disabled and shows its default instead of the stored value.
    void ShowItem() {
        const QSignalBlocker quietFont(font_), quietSize(size_);
        TMsgViewerSettings fonts = draft_.ShownFonts();
        const ViewerFont entry = fonts[Item()];
        const int controls = kItems[Item()].controls;
        ListFonts(Item() == Entry::FixedWidth, controls & kFont ? ToQt(entry.name) : QString());
        size_.setCurrentText(controls & kSize && entry.size > 0 ? QString::number(entry.size) : QString());
        // Done in the local copy to find the colour the item would have without one of its own,
        // which becomes the default of the colour button. The stored colour survives in entry,
        // which was copied before.
        fonts[Item()].color = kThemeColor;
        color_.SetDefaultColor(ColorIn(LookOf(fonts), Item()));
        color_.SetColor(controls & kColor ? ColorOfStored(entry.color) : QColor());
        ShowBits(kStyles, controls & kStyle ? StyleOf(entry) : 0);
        page_->SetEnabled("cbMVFont", controls & kFont);
        page_->SetEnabled("cbMVSize", controls & kSize);
        page_->SetEnabled("cbRTVColor", controls & kColor);
        for (const BitBox& box : kStyles) page_->SetEnabled(box.name, controls & kStyle);
        ShowPreview();
    }

    void ShowPreview() {
        const TMsgViewerSettings fonts = draft_.ShownFonts();
        const editctl::TextLook look = LookOf(fonts);
        // The callback refers to local variables, so it may be called only while Show is running.
        preview_->Show(look.background, [&](int item) {
            QTextCharFormat format;
            const FontChoice fixed{ToQt(fonts[Entry::FixedWidth].name), fonts[Entry::FixedWidth].size};
            // Fixed-width text has no text style, so its font is built from the system's fixed
            // font with the chosen name and size applied.
            format.setFont(item == Entry::FixedWidth
                               ? fixed.AppliedTo(QFontDatabase::systemFont(QFontDatabase::FixedFont))
                               : look[kItems[item].style].font);
            format.setForeground(ColorIn(look, item));
            if (item == Entry::MatchText) format.setBackground(look.matchBackground);
            return format;
        });
    }

    ProfileDraft& draft_;
    QComboBox& profiles_ = Get<QComboBox>("cbViewProfile");
    QComboBox& items_ = Get<QComboBox>("cbViewItem");
    QComboBox& font_ = Get<QComboBox>("cbMVFont");
    QComboBox& size_ = Get<QComboBox>("cbMVSize");
    ColorButton& color_ = Get<ColorButton>("cbRTVColor");
    SamplePreview* const preview_ = Put("pnViewer", new SamplePreview("xtSample", kMessage));
    // Fills the profile box again after an addition, edit or removal on either page, so renamed
    // profiles show up here too.
    const EventWatcher watcher_ = draft_.listChanged.Watch([this] { ShowProfiles(); });
};

}

Section MakeProfilesPage(Session& session) { return std::make_unique<ProfilesPage>(session); }
Section MakeProfileLayoutPage(Session& session) { return std::make_unique<ProfileLayoutPage>(session); }

}
