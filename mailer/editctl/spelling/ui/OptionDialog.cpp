/*
 * Shows a tab of checking options per spelling engine and puts the result into effect after OK.
 * ShowSpellOptions takes a working copy of the engine settings, and MakePage builds controls that
 * write straight into one element of it. Cancelling just drops that copy; OK hands it to the
 * centre, which then saves it into the configuration.
 */
#include <QCheckBox>
#include <QGroupBox>
#include <QRadioButton>
#include <QTabWidget>
#include <QVBoxLayout>

#include "editctl/spelling/SpellCentre.h"
#include "editctl/spelling/ui/SpellDialogs.h"
#include "editctl/spelling/ui/TextNames.h"
#include "store/config/ConfigDB.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"

namespace mailer::editctl {

namespace {

constexpr struct {
    const char* name;
    std::uint32_t bit;
    TextId caption;
} kOptions[] = {
    {"cbIgnoreCaps", SpellOption::IgnoreCapitalised, NamedText::SpIgnoreCaps},
    {"cbIgnoreMixed", SpellOption::IgnoreMixedCase, NamedText::SpIgnoreMixed},
    {"cbIgnoreNumbers", SpellOption::IgnoreWithNumbers, NamedText::SpIgnoreNumbers},
    {"cbIgnoreAllCaps", SpellOption::IgnoreAllCaps, NamedText::SpIgnoreAllCaps},
    {"cbCase", SpellOption::CaseSensitive, NamedText::SpCase},
    {"cbSplit", SpellOption::SuggestSplitWords, NamedText::SpSplit},
    {"cbPhonetic", SpellOption::PhoneticSuggestions, NamedText::SpPhonetic},
    {"cbTypo", SpellOption::TypographicalSuggestions, NamedText::SpTypo},
    {"cbIgnoreRoman", SpellOption::IgnoreRomanNumerals, NamedText::SpIgnoreRoman},
    {"cbSuggestFromUserDict", SpellOption::SuggestFromUserDictionaries, NamedText::SpFromUserDict},
};

constexpr struct {
    // Radio buttons of one group exclude each other, so the loop in MakePage relies on this table
    // rising by `lowest`.
    int depth, lowest; // The choice stands for every stored depth from `lowest` on.
    TextId caption;
} kDepths[] = {{20, 0, NamedText::SpFast}, {50, 34, NamedText::SpModerate}, {100, 67, NamedText::SpSlow}};

// The page changes `settings` as the user clicks.
QWidget* MakePage(TWMESpellCentre::EngineSettings& settings) {
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    for (const auto& option : kOptions) {
        auto* box = new QCheckBox(Lng(option.caption));
        box->setObjectName(option.name);
        box->setEnabled(settings.supportedOptions & option.bit);
        // An unsupported option is shown cleared and disabled, but its bit in `options` stays as
        // it was.
        box->setChecked(settings.supportedOptions & settings.options & option.bit);
        // Connected after setChecked, because the handler flips the bit; setting the initial state
        // would otherwise invert it.
        QObject::connect(box, &QCheckBox::toggled,
                         [&settings, bit = option.bit] { settings.options ^= bit; });
        column->addWidget(box);
    }
    auto* group = new QGroupBox(Lng(NamedText::SpSuggestionsGroup));
    group->setObjectName("rgSuggest");
    group->setEnabled(settings.depth >= 0);
    auto* choices = new QVBoxLayout(group);
    for (const auto& choice : kDepths) {
        auto* button = new QRadioButton(Lng(choice.caption), group);
        choices->addWidget(button);
        // The last match wins: a depth of 60 checks the choices from 0 and from 34, and ends on
        // the second. A negative depth checks none.
        if (settings.depth >= choice.lowest) button->setChecked(true);
        // `clicked` is not emitted by setChecked, so a stored depth of 60 stays 60 unless the user
        // picks a choice.
        QObject::connect(button, &QRadioButton::clicked,
                         [&settings, depth = choice.depth] { settings.depth = depth; });
    }
    column->addWidget(group);
    return page;
}

}

bool ShowSpellOptions(QWidget* owner, TWMESpellCentre& centre, TConfigDB& config) {
    std::vector<TWMESpellCentre::EngineSettings> settings = centre.GetSettings();
    OkCancelDialog dialog(owner, "SpellOptionDialog", Lng(NamedText::SpOptionsCaption));
    auto* tabs = new QTabWidget;
    tabs->setObjectName("tcEngines");
    // The pages keep references to these elements, so the vector must not be resized while the
    // dialog exists.
    for (auto& engine : settings) tabs->addTab(MakePage(engine), QString::fromStdString(engine.title));
    dialog.Add(tabs);
    if (!dialog.Run()) return false;

    centre.SetSettings(settings);
    centre.SaveSettings(config.Single<TSpellerConfigBlock>());
    // A failed write is reported, yet the result is still true, since the centre has already taken
    // the new settings.
    if (const Status stored = config.WriteChanged(); !stored) ShowError(owner, stored.error());
    return true;
}

}
