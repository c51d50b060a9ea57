/*
 * Connects the spelling commands of a menu or toolbar to the spelling centre and to the current
 * text. Commands arrive through the runner and act on target_, while Items supplies the dynamic
 * lists from the same centre and language list. PreparePopup must run before a popup for a marked
 * word is shown, because it fills the suggestions that TakeSuggestion later picks from by
 * position. SetTarget must come before the commands, which use target_ without a test.
 */
#include "editctl/spelling/ui/SpellCommands.h"

#include <QPointer>
#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "editctl/spelling/Languages.h"
#include "editctl/spelling/ui/ManualChecker.h"
#include "editctl/spelling/ui/SpellDialogs.h"
#include "editctl/spelling/ui/SpellSuggester.h"
#include "store/config/Settings.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/Confirm.h"
#include "ui/shell/Services.h"

namespace mailer::editctl {

namespace {

constexpr NameId kQueries[] = {"SpellLngs"_id, "SpellWords"_id, "UserDicts"_id};
constexpr std::size_t kSuggestionsInMenu = 16;

// Without the spelling feature the commands work on a centre that has no languages.
std::shared_ptr<TWMESpellCentre> CentreOf(Services& services) {
    if (std::shared_ptr<TWMESpellCentre> centre = SpellCentre()) return centre;
    return std::make_shared<TWMESpellCentre>(SpellEngines(), SpellEnvironment(), services.mainQueue);
}

void SortByCaption(std::vector<DynamicItem>& items) {
    std::ranges::sort(items, {}, [](const DynamicItem& item) { return SortKey(item.caption); });
}

}

// Two handlers serve two commands apiece and tell them apart by the id: Check for the whole text
// or from the caret, and OpenDialog for the dictionaries or the options.
const Command<SpellCommands> SpellCommands::kCommands[] = {
    {"AddWord"_id, &SpellCommands::AddWord},       {"AutoSpell"_id, &SpellCommands::SetAutoSpell},
    {"IgnoreWord"_id, &SpellCommands::IgnoreWord}, {"nosuggestions1"_id, &SpellCommands::DoNothing},
    {"SpellAll"_id, &SpellCommands::Check},        {"SpellDict"_id, &SpellCommands::OpenDialog},
    {"SpellFromCursor"_id, &SpellCommands::Check}, {"SpellLngs"_id, &SpellCommands::ChooseLanguages},
    {"SpellOpts"_id, &SpellCommands::OpenDialog},  {"SpellWords"_id, &SpellCommands::TakeSuggestion},
    {"Suggest"_id, &SpellCommands::SuggestMore},   {"UserDicts"_id, &SpellCommands::ChooseDictionary},
};

SpellCommands::SpellCommands(Services& services, TPropertyCollection& commands, QWidget& owner)
    : services_(services),
      commands_(commands),
      owner_(owner),
      centre_(CentreOf(services)),
      runner_(*this, commands, kCommands) {
    for (const NameId query : kQueries) commands.AddDynamicProvider(query, this);
    commands.SetEnabled({"nosuggestions1"_id}, false);
    // Checking while typing starts switched off when the centre has no languages, whatever the
    // setting says; the setting itself is not changed here.
    commands.SetBool("AutoSpell"_id,
                     services.settings.Get<"Editor/Autospell">() && !centre_->Languages().empty(), &runner_);
    // No target is set yet, so this fills only the language choice; SetTarget applies the
    // languages to the text later.
    SetLanguages(services.settings.Get<"Editor/Languages">());
}

SpellCommands::~SpellCommands() {
    // The collection outlives this object, so it must not keep a pointer to it as a provider.
    for (const NameId query : kQueries) commands_.RemoveDynamicProvider(query);
}

void SpellCommands::SetTarget(SpellTarget& target, std::shared_ptr<void> text) {
    target_ = &target;
    text_ = std::move(text);
    // A new target knows neither the languages nor the switch, so both are applied again.
    // SetLanguages takes its argument by value, which makes passing its own member harmless.
    SetLanguages(languages_);
    target.SetAutoSpell(commands_.GetBool("AutoSpell"_id));
}

void SpellCommands::SetLanguages(std::string languages) {
    languages_ = std::move(languages);
    const LanguageIndexes indexes = Indexes();
    // The selection holds indexes into the centre's languages, the same numbers that Items gives
    // its language entries.
    if (TProperty* choice = commands_.FindProperty("SpellLngs"_id))
        choice->SetSelection({indexes.begin(), indexes.end()}, &runner_);
    // With no known language the target gets an empty list, not kAnyLanguage alone. Otherwise the
    // full text of languages_ is passed with kAnyLanguage added, including codes that gave no
    // index.
    if (target_)
        target_->SetSpellLanguages(indexes.empty() ? "" : languages_ + ',' + std::string(kAnyLanguage));
    emit Changed();
}

QString SpellCommands::GetLanguageCaption() const {
    QStringList names;
    for (const int index : Indexes())
        names.append(QString::fromStdString(LanguageCaption(centre_->Languages()[index])));
    names.sort();
    // Different codes can share a caption, so captions B, A, A are shown as "A+B".
    names.removeDuplicates();
    return names.isEmpty() ? Lng(Text::NoLanguage) : names.join(u'+');
}

std::vector<DynamicItem> SpellCommands::Items(NameId query) {
    std::vector<DynamicItem> items;
    const auto add = [&](std::string caption) {
        // The value is the position before the item is added, so values count up from 0.
        items.push_back({.value = std::ssize(items), .caption = std::move(caption)});
    };
    if (query == "SpellWords"_id) {
        std::ranges::for_each(suggestions_, add);
    } else if (query == "UserDicts"_id) {
        std::ranges::for_each(CaptionsOf(centre_->UserDictionariesOf(Indexes())), add);
    } else {
        for (const std::string& code : centre_->Languages()) add(LanguageCaption(code));
        // Values are given out before filtering and sorting, so they remain indexes into
        // Languages(). If entry 1 of three is kAnyLanguage, the items left keep the values 0 and
        // 2. Numbering them afterwards would make ChooseLanguages select the wrong languages.
        std::erase_if(
            items, [&](const DynamicItem& item) { return centre_->Languages()[item.value] == kAnyLanguage; });
        SortByCaption(items);
    }
    return items;
}

void SpellCommands::SetAutoSpell(TProperty& on) {
    services_.settings.Set<"Editor/Autospell">(on.GetBool());
    target_->SetAutoSpell(on.GetBool());
    emit Changed();
}

void SpellCommands::ChooseLanguages(TProperty& choice) {
    // The centre separates the codes with semicolons, while languages_ is kept with commas.
    SetLanguages(ReplaceAll(centre_->LanguageListText({choice.Selection().begin(), choice.Selection().end()}),
                            ";", ","));
}

void SpellCommands::OpenDialog(TProperty& command) {
    const auto show = command.Id() == "SpellDict"_id ? ShowDictionaryEditor : ShowSpellOptions;
    const QPointer alive(this); // The window may be closed before the dialog returns.
    // The order matters: `alive` is read after the dialog has returned, and target_ is a member
    // that may no longer exist by then.
    if (show(&owner_, *centre_, services_.config) && alive) target_->RecheckSpelling();
}

// ---- Checking the whole text

void SpellCommands::Check(TProperty& command) {
    const std::shared_ptr<void> kept = text_; // until the dialogs have closed
    const ManualCheck check = RunManualCheck(&owner_, services_, *centre_, Indexes(), *target_,
                                             command.Id() == "SpellFromCursor"_id);
    // A cancelled check ends silently. The dialog also answers Cancel when the window has gone,
    // and then owner_ must not be used for a message.
    if (check.end == ManualCheck::End::Finished)
        ShowMessage(&owner_,
                    Lng(Text::SpellCheckingFinishedWordsChecked, check.wordsChecked, check.replacements));
    if (check.end == ManualCheck::End::NoLanguage)
        ShowMessage(&owner_, Lng(Text::PleaseSelectLanguagesUsedIn), PromptIcon::Error);
}

bool SpellCommands::CheckBeforeSending() {
    const std::shared_ptr<void> kept = text_; // until the dialogs have closed
    const ManualCheck::End end = RunManualCheck(&owner_, services_, *centre_, Indexes(), *target_, false).end;
    // A missing language gives a warning but does not hold up sending: the result below is still
    // true. Only a cancelled check leads to the question, whose answer becomes the result.
    if (end == ManualCheck::End::NoLanguage)
        ShowMessage(&owner_, Lng(Text::PleaseSelectLanguagesUsedIn), PromptIcon::Warning);
    return end != ManualCheck::End::Cancelled ||
           AskToConfirm(&owner_, GetLng(Text::SpellCheckingCancelledWouldYou), Buttons::YesNo, Answer::No);
}

// ---- The word at the caret

std::string SpellCommands::WordAtCaret() const {
    const std::optional<TextSpan> mark = target_->GetMarkAtCaret();
    if (!mark) return {};
    const std::u16string line = target_->GetLineToCheck(mark->start.line);
    // substr throws if the start lies beyond the end of the line, so the start is limited. In a
    // line of 5 units, a mark from 8 to 11 starts at 5 and yields an empty word, which the callers
    // treat as no word.
    return Utf8Of(line.substr(std::min<std::size_t>(mark->start.column, line.size()),
                              mark->end.column - mark->start.column));
}

void SpellCommands::ReplaceWordAtCaret(const std::string& text) {
    // The mark is looked up again here, so the span fits the text as it is now and not as it was
    // when the popup or dialog opened.
    if (const std::optional<TextSpan> mark = target_->GetMarkAtCaret(); mark && !text.empty())
        target_->ReplaceWord(*mark, Utf16Of(text));
}

bool SpellCommands::PreparePopup() {
    const std::string word = WordAtCaret();
    if (word.empty()) return false;
    // Must be stored before "SpellWords" is refreshed below, since Items reads suggestions_.
    suggestions_ = centre_->Suggest(Indexes(), word, kSuggestionsInMenu);
    commands_.SetVisible({"nosuggestions1"_id}, suggestions_.empty());

    const std::vector<IWMEUserDictionary*> dictionaries = centre_->UserDictionariesOf(Indexes());
    const auto named = [&](auto matches) {
        return std::ranges::find_if(dictionaries, matches, &IWMEUserDictionary::GetName);
    };
    // Preselects the dictionary last chosen, by name and regardless of case. Failing that, it
    // takes the first whose name contains the text below, where the final space counts too, and
    // failing that, position 0.
    auto chosen = named([&](const std::string& name) {
        return EqualNoCase(name, services_.settings.Get<"Editor/LastSpellAddDic">());
    });
    if (chosen == dictionaries.end())
        chosen =
            named([](const std::string& name) { return FindNoCase(name, "\\userdic.tlx ") != name.npos; });
    commands_.RefreshDynamic("SpellWords"_id);
    commands_.RefreshDynamic("UserDicts"_id);
    commands_.SetInt("UserDicts"_id, chosen == dictionaries.end() ? 0 : chosen - dictionaries.begin(),
                     &runner_);
    commands_.SetEnabled({"AddWord"_id}, !dictionaries.empty());
    return true;
}

void SpellCommands::TakeSuggestion(TProperty& choice) {
    // A negative value becomes a huge unsigned number, so one comparison rejects both ends of the
    // range.
    if (const auto position = static_cast<std::size_t>(choice.GetInt()); position < suggestions_.size())
        ReplaceWordAtCaret(suggestions_[position]);
}

void SpellCommands::SuggestMore(TProperty&) {
    using Choice = TWMESpellSuggester::Choice;
    const std::string word = WordAtCaret();
    if (word.empty()) return;
    TWMESpellSuggester dialog(&owner_, services_, *centre_, Indexes(), true);
    const Choice choice = dialog.Ask(QString::fromStdString(word));
    // Just the word at the caret is handled here, so Change All does the same as Change.
    if (choice == Choice::Change || choice == Choice::ChangeAll)
        ReplaceWordAtCaret(dialog.Replacement().toStdString());
    if (dialog.HasChangedRules()) target_->RecheckSpelling();
}

void SpellCommands::AddWord(TProperty&) {
    const std::vector<IWMEUserDictionary*> dictionaries = centre_->UserDictionariesOf(Indexes());
    // The position refers to the list that Items showed under "UserDicts", so both must ask for
    // the dictionaries of the same languages.
    const auto position = static_cast<std::size_t>(commands_.GetInt("UserDicts"_id));
    const std::string word = WordAtCaret();
    if (word.empty() || position >= dictionaries.size()) return;
    if (const Status added = centre_->AddWord(*dictionaries[position], {word}); !added)
        return ShowError(&owner_, added.error());
    target_->RecheckSpelling();
}

void SpellCommands::IgnoreWord(TProperty&) {
    if (const std::string word = WordAtCaret(); !word.empty()) target_->IgnoreWord(Utf16Of(word));
}

void SpellCommands::ChooseDictionary(TProperty& choice) {
    const std::vector<IWMEUserDictionary*> dictionaries = centre_->UserDictionariesOf(Indexes());
    if (const auto position = static_cast<std::size_t>(choice.GetInt()); position < dictionaries.size())
        services_.settings.Set<"Editor/LastSpellAddDic">(dictionaries[position]->GetName());
}

}
