#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "editctl/view/TextStyles.h"
#include "store/config/ConfigItems.h"

namespace mailer {
class Settings;
class TConfigDB;
}

// Gives editors and viewers the fonts, colours and switches that the user has chosen. Main thread only.
namespace mailer::editctl {

class TPlainEdW;

// The fonts and colours of one profile, indexed by ViewerEntry. An empty name, a size of 0 and kThemeColor
// select the built-in value; an entry that has no size and no style bits also takes the built-in style.
using TMsgViewerSettings = std::array<ViewerFont, TMsgViewerProfile::kFonts>;

namespace ViewerEntry {
enum : std::size_t {
    Text,
    Background,
    OddQuote,
    OddPrefix,
    Link,
    Header,
    FixedWidth,
    Signature,
    EvenQuote,
    EvenPrefix,
    MatchText,
    MatchBackground,
};
}

// The settings of the generic profile. Named profiles are TMsgViewerProfile objects of the configuration.
TMsgViewerSettings GetDefaultViewerSettings(const Settings& settings);
void SetDefaultViewerSettings(Settings& settings, const TMsgViewerSettings& entries);

// Returns the look that these settings give a control with this palette.
TextLook MakeTextLook(const TMsgViewerSettings& entries, const QPalette& palette);

// A dynamic property of controls whose owner decides about automatic wrapping and formatting.
inline constexpr char kKeepsWrapping[] = "keepsWrapping";

// The bit numbers of the setting "Editor/Options".
enum class EditorPreference {
    AutoIndent = 0,
    BackspaceUnindents = 1,
    SmartTab = 2,
    AutoWrap = 4,
    Justify = 5,
    PersistentSelection = 7,
    OverwriteSelection = 8,
    BlockCaret = 9,
    KeepTrailingSpaces = 10,
    SwapCaretShapes = 11,
    NoFreeCaret = 13,
    FindTextAtCaret = 16,
    AutoFormat = 22,
    TwoBlanksAfterSentence = 24,
};

// While an object of this class exists, the functions below read these settings and profiles. Without one
// they use the defaults.
class EditorSettingsSource {
public:
    EditorSettingsSource(const Settings& settings, const TConfigDB& config);
    ~EditorSettingsSource();
    EditorSettingsSource(const EditorSettingsSource&) = delete;
    EditorSettingsSource& operator=(const EditorSettingsSource&) = delete;

    const Settings& settings;
    const TConfigDB& config;
};

// Returns the provider of the profile with this storage id, or that of the generic profile if there is none.
std::shared_ptr<const TStdStyleProvider> GetViewStyleProvider(std::uint32_t profileId = 0);

bool HasEditorPreference(EditorPreference preference);
void ApplyEditorPreferences(TPlainEdW& control);
void ApplyViewerPreferences(TPlainEdW& control);

// Call this after the preferences or a profile have changed. It updates every open control.
void RefreshEditorControls();

}
