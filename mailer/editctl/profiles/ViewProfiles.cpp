/*
 * Turns stored font, colour and switch settings into the look and behaviour of text controls. A
 * registered settings source feeds the code; while there is none, a default-constructed settings
 * object answers instead. Looks are computed on request: a provider picks the entries of its
 * profile or the generic ones, and these are merged with the control's palette and a table of
 * built-in values. Switches work the other way round: they are pushed into controls as options, so
 * a control that is already open follows a change only after a refresh.
 */
#include "editctl/profiles/ViewProfiles.h"

#include <QFontDatabase>
#include <QGuiApplication>
#include <map>

#include "editctl/view/PlainEd.h"
#include "store/config/ConfigDB.h"
#include "store/config/Settings.h"
#include "ui/base/Colors.h"

namespace mailer::editctl {

namespace {

using namespace FontStyleBits;

// Not owned. The constructor of EditorSettingsSource sets it and the destructor clears it, so it
// must not be kept across calls.
const EditorSettingsSource* source = nullptr;

const Settings& CurrentSettings() {
    static const Settings kDefaults;
    return source ? source->settings : kDefaults;
}

// Gives null without a source, for id 0, which stands for the generic profile, and for an id that
// belongs to another type of object, which the dynamic_cast turns down. Callers answer null with
// the generic settings.
const TMsgViewerProfile* FindProfile(std::uint32_t id) {
    return source && id != 0 ? dynamic_cast<const TMsgViewerProfile*>(source->config.FindById(id)) : nullptr;
}

struct BuiltInEntry {
    QRgb onLight, onDark;
    int style = 0;
};

// Indexed by ViewerEntry, so the rows must stay in the order of that enum.
constexpr BuiltInEntry kBuiltInEntries[TMsgViewerProfile::kFonts] = {
    {0x000000, 0xFFFFFF},                // text, where the theme's colour would not be readable
    {0xFFFFFF, 0x000000},                // background; the theme's is used
    {0x800000, 0xF0A0A0, Bold},          // odd quotations
    {0x800000, 0xF0A0A0, Bold | Italic}, // their prefixes
    {0x0000FF, 0x8AB4F8, Underline},     // links
    {0x000080, 0xA8B8F0},                // header lines
    {0x000000, 0xFFFFFF},                // fixed-width text
    {0x767676, 0xA0A0A0, Italic},        // signature
    {0x00605C, 0x7FD0C8, Bold},          // even quotations
    {0x00605C, 0x7FD0C8, Bold | Italic}, // their prefixes
    {0xFFFFFF, 0x000000},                // text of a search match
    {0x000000, 0xFFFFFF},                // its background
};

struct StyleSource {
    TextStyle style;
    std::size_t entry, sizeEntry; // a prefix has the size of its text
};

// A link style names the entry of the text around it, because MakeTextLook takes only the colour
// and extra style bits from the Link entry. A link in an even quotation thus keeps the quotation's
// font and size.
constexpr StyleSource kStyleSources[] = {
    {TextStyle::Text, ViewerEntry::Text, ViewerEntry::Text},
    {TextStyle::Link, ViewerEntry::Text, ViewerEntry::Text},
    {TextStyle::EvenQuote, ViewerEntry::EvenQuote, ViewerEntry::EvenQuote},
    {TextStyle::EvenQuoteLink, ViewerEntry::EvenQuote, ViewerEntry::EvenQuote},
    {TextStyle::EvenPrefix, ViewerEntry::EvenPrefix, ViewerEntry::EvenQuote},
    {TextStyle::OddQuote, ViewerEntry::OddQuote, ViewerEntry::OddQuote},
    {TextStyle::OddQuoteLink, ViewerEntry::OddQuote, ViewerEntry::OddQuote},
    {TextStyle::OddPrefix, ViewerEntry::OddPrefix, ViewerEntry::OddQuote},
    {TextStyle::Signature, ViewerEntry::Signature, ViewerEntry::Signature},
    {TextStyle::SignatureLink, ViewerEntry::Signature, ViewerEntry::Signature},
    {TextStyle::HeaderName, ViewerEntry::Header, ViewerEntry::Header},
    {TextStyle::HeaderValue, ViewerEntry::Header, ViewerEntry::Header},
};

// Reads its profile whenever it is asked, so it never shows outdated settings.
class TWMEJoxStyleProvider final : public TStdStyleProvider {
public:
    explicit TWMEJoxStyleProvider(std::uint32_t profileId) : profileId_(profileId) {}

    TextLook GetLook(const QWidget& control) const override {
        // The provider holds an id and no pointer, so a profile that has been removed since leads
        // to the generic settings.
        const TMsgViewerProfile* profile = FindProfile(profileId_);
        return MakeTextLook(profile ? profile->GetSettings() : GetDefaultViewerSettings(CurrentSettings()),
                            control.palette());
    }

private:
    std::uint32_t profileId_;
};

void ApplyCaretPreferences(TPlainEdW& control) {
    control.SetOption(EditOption::PersistentSelection,
                      HasEditorPreference(EditorPreference::PersistentSelection));
    control.SetOption(EditOption::BlockCaret, HasEditorPreference(EditorPreference::BlockCaret));
    control.SetOption(EditOption::SwapCaretShapes, HasEditorPreference(EditorPreference::SwapCaretShapes));
    // The stored bit forbids the free caret, so an unset bit, or a value too short to hold it,
    // allows it.
    control.Caret().SetVirtualSpace(!HasEditorPreference(EditorPreference::NoFreeCaret));
}

}

TMsgViewerSettings GetDefaultViewerSettings(const Settings& settings) {
    TMsgViewerSettings entries;
    // The names of the settings count from 1 but ViewerEntry counts from 0: Link has index 4 and
    // is read from "#5 Font" and its siblings.
    for (int number = 1; ViewerFont & entry : entries) {
        entry = {.name = settings.Get<"Message Preview/#%d Font">(number),
                 .size = settings.Get<"Message Preview/#%d Size">(number),
                 .color = settings.Get<"Message Preview/#%d Color">(number),
                 .style = settings.Get<"Message Preview/#%d Style">(number)};
        ++number;
    }
    return entries;
}

// Must use the same names and numbering as GetDefaultViewerSettings, or the entries would come
// back in other places.
void SetDefaultViewerSettings(Settings& settings, const TMsgViewerSettings& entries) {
    for (int number = 1; const ViewerFont& entry : entries) {
        settings.Set<"Message Preview/#%d Font">(entry.name, number);
        settings.Set<"Message Preview/#%d Size">(entry.size, number);
        settings.Set<"Message Preview/#%d Color">(entry.color, number);
        settings.Set<"Message Preview/#%d Style">(entry.style, number);
        ++number;
    }
}

TextLook MakeTextLook(const TMsgViewerSettings& entries, const QPalette& palette) {
    constexpr int kLargestSize = 500;
    TextLook look;
    // The background is settled first, since the choice between the light and dark built-in
    // colours depends on it and not on the theme.
    const QColor background = ColorOfStored(entries[ViewerEntry::Background].color);
    look.background = background.isValid() ? background : palette.color(QPalette::Base);
    const bool onDark = look.background.lightnessF() < 0.5;
    // A stored colour wins. The theme's text colour is used only if the background is as dark or
    // light as the theme: with a stored black background in a light theme, the text becomes the
    // built-in white.
    const auto colorOf = [&](std::size_t entry) {
        if (const QColor color = ColorOfStored(entries[entry].color); color.isValid()) return color;
        if (entry == ViewerEntry::Text && onDark == IsDark(palette)) return palette.color(QPalette::Text);
        // QColor ignores the alpha part of a QRgb, so the table can leave it 0 and still give
        // opaque colours.
        return QColor(onDark ? kBuiltInEntries[entry].onDark : kBuiltInEntries[entry].onLight);
    };
    // A size or a style bit marks the entry as customised. Odd quotations are bold with size 0 and
    // style 0, but plain with size 12 and style 0.
    const auto styleOf = [&](std::size_t entry) {
        return entries[entry].size == 0 && entries[entry].style == 0 ? kBuiltInEntries[entry].style
                                                                     : entries[entry].style;
    };
    // Changes only what the entries specify; an empty name or a size of 0 leaves the font as the
    // caller prepared it.
    const auto applyFont = [&](QFont& font, std::size_t entry, std::size_t sizeEntry) {
        if (!entries[entry].name.empty()) font.setFamilies({QString::fromStdString(entries[entry].name)});
        if (entries[sizeEntry].size > 0) font.setPointSize(std::min(entries[sizeEntry].size, kLargestSize));
    };

    // The styles start from the font of the ordinary text, so a change to that entry also reaches
    // the quotations and headers that set nothing themselves. Signatures take only their size from
    // it.
    QFont base = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    applyFont(base, ViewerEntry::Text, ViewerEntry::Text);
    for (const auto& [style, entry, sizeEntry] : kStyleSources) {
        TStdStyleRec& record = look[style];
        record = {base, colorOf(IsLinkStyle(style) ? ViewerEntry::Link : entry)};
        // Signatures start from the application's font, one point smaller than the text but at
        // least 6: a text of 10 points gives 9. A font sized in pixels reports -1 points and ends
        // at 6 too. The entry's own name and size are applied afterwards and override this.
        if (entry == ViewerEntry::Signature) {
            record.font = QGuiApplication::font();
            record.font.setPointSizeF(std::max<qreal>(base.pointSizeF() - 1, 6));
        }
        applyFont(record.font, entry, sizeEntry);
        const int bits = styleOf(entry) | (IsLinkStyle(style) ? styleOf(ViewerEntry::Link) : 0);
        // Flipping Bold keeps a header's name distinct from its value: with a plain entry the name
        // is bold, with a bold entry it is plain.
        SetFontStyle(record.font, style == TextStyle::HeaderName ? bits ^ Bold : bits);
    }
    look.matchText = colorOf(ViewerEntry::MatchText);
    look.matchBackground = colorOf(ViewerEntry::MatchBackground);
    return look;
}

EditorSettingsSource::EditorSettingsSource(const Settings& settings, const TConfigDB& config)
    : settings(settings), config(config) {
    source = this;
}

EditorSettingsSource::~EditorSettingsSource() {
    // A newer source may have registered in the meantime, and the end of an older one must not
    // remove it.
    if (source == this) source = nullptr;
}

std::shared_ptr<const TStdStyleProvider> GetViewStyleProvider(std::uint32_t profileId) {
    static std::map<std::uint32_t, std::shared_ptr<const TStdStyleProvider>> providers;
    // Unknown ids share the provider of id 0, so they add no entries to the map. That provider
    // stays generic even if a profile with the requested id appears later; the caller has to ask
    // again.
    if (!FindProfile(profileId)) profileId = 0;
    auto& provider = providers[profileId];
    if (!provider) provider = std::make_shared<TWMEJoxStyleProvider>(profileId);
    return provider;
}

bool HasEditorPreference(EditorPreference preference) {
    const std::string bytes = CurrentSettings().Get<"Editor/Options">().bytes;
    const auto bit = static_cast<std::size_t>(preference);
    // Bits count from the lowest bit of the first byte: AutoFormat, 22, is bit 6 of byte 2. A
    // value too short to contain the bit counts as off, which also covers an empty one.
    return bit / 8 < bytes.size() && (bytes[bit / 8] >> bit % 8 & 1) != 0;
}

void ApplyEditorPreferences(TPlainEdW& control) {
    constexpr std::pair<EditOption, EditorPreference> kOptions[] = {
        {EditOption::AutoIndent, EditorPreference::AutoIndent},
        {EditOption::BackspaceUnindents, EditorPreference::BackspaceUnindents},
        {EditOption::SmartTab, EditorPreference::SmartTab},
        {EditOption::OverwriteSelection, EditorPreference::OverwriteSelection},
        {EditOption::AutoFormat, EditorPreference::AutoFormat},
        {EditOption::Justify, EditorPreference::Justify},
        {EditOption::AutoWrap, EditorPreference::AutoWrap},
    };
    for (const auto& [option, preference] : kOptions)
        control.SetOption(option, HasEditorPreference(preference));
    const bool freeCaret = !HasEditorPreference(EditorPreference::NoFreeCaret);
    control.SetOption(EditOption::QuoteContinuation, true);
    // Trailing spaces are kept whenever the caret is not free, whatever their own preference says.
    control.SetOption(EditOption::KeepTrailingSpaces,
                      !freeCaret || HasEditorPreference(EditorPreference::KeepTrailingSpaces));
    control.Editor().SetTwoBlanksAfterSentence(HasEditorPreference(EditorPreference::TwoBlanksAfterSentence));
    control.Caret().SetVirtualLines(freeCaret);
    ApplyCaretPreferences(control);
}

void ApplyViewerPreferences(TPlainEdW& control) {
    control.SetOption(EditOption::MultipleSelections, true);
    // Leaves the Tab key to the window, in contrast to an editor that takes it as input.
    control.SetOption(EditOption::WantTabs, false);
    control.Caret().SetVirtualLines(false);
    ApplyCaretPreferences(control);
}

void RefreshEditorControls() {
    // Walks a copy, so a change to the list during the updates cannot invalidate the iteration.
    for (TPlainEdW* control : std::vector(AllEditorControls())) {
        control->ResetStyles();
        if (control->IsReadOnly()) {
            ApplyViewerPreferences(*control);
            continue;
        }
        // Both must be read before ApplyEditorPreferences, which overwrites them with the user's
        // preferences. They are put back only for controls marked with kKeepsWrapping; a control
        // without that property yields false.
        const bool wraps = control->GetOption(EditOption::AutoWrap),
                   formats = control->GetOption(EditOption::AutoFormat);
        ApplyEditorPreferences(*control);
        if (!control->property(kKeepsWrapping).toBool()) continue;
        control->SetOption(EditOption::AutoWrap, wraps);
        control->SetOption(EditOption::AutoFormat, formats);
    }
}

}
