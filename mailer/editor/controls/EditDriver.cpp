#include "editor/controls/EditDriver.h"

#include <algorithm>

#include "core/Ascii.h"
#include "editor/controls/TxtDriver.h"
#include "ui/definitions/Properties.h"

namespace mailer::editor {

namespace {

constexpr std::pair<NameId, DriverAction> kActions[] = {
    {"InsertDate"_id, DriverAction::InsertDate},
    {"InsertTime"_id, DriverAction::InsertTime},
    {"Evaluate"_id, DriverAction::Evaluate},
    {"alignleft"_id, DriverAction::AlignLeft},
    {"alignright"_id, DriverAction::AlignRight},
    {"aligncenter"_id, DriverAction::AlignCenter},
    {"alignjustify"_id, DriverAction::AlignJustify},
    {"Undo"_id, DriverAction::Undo},
    {"Redo"_id, DriverAction::Redo},
    {"Copy"_id, DriverAction::Copy},
    {"Cut"_id, DriverAction::Cut},
    {"Paste"_id, DriverAction::Paste},
    {"Delete"_id, DriverAction::Delete},
    {"SelectAll"_id, DriverAction::SelectAll},
    {"CopyTo"_id, DriverAction::CopyToFile},
    {"PasteFrom"_id, DriverAction::PasteFromFile},
    {"Search"_id, DriverAction::Find},
    {"Replace"_id, DriverAction::Replace},
    {"ReverseSearch"_id, DriverAction::FindPrevious},
    {"Searchagain"_id, DriverAction::FindNext},
    {"Uppercase"_id, DriverAction::Uppercase},
    {"Lowercase"_id, DriverAction::Lowercase},
    {"Changecase"_id, DriverAction::InvertCase},
    {"Capitalise"_id, DriverAction::Capitalize},
    {"Bold"_id, DriverAction::Bold},
    {"Italic"_id, DriverAction::Italic},
    {"Underline"_id, DriverAction::Underline},
    {"FontNameN"_id, DriverAction::FontName},
    {"FontSizeS"_id, DriverAction::FontSize},
    {"TextStyle"_id, DriverAction::TextStyle},
    {"TextColor"_id, DriverAction::TextColor},
    {"BkColor"_id, DriverAction::BackgroundColor},
    {"TextImage"_id, DriverAction::Picture},
    {"AddLink"_id, DriverAction::Link},
    {"DocBkg"_id, DriverAction::DocumentBackground},
    {"AddHrLine"_id, DriverAction::HorizontalLine},
    {"ListBullets"_id, DriverAction::Bullets},
    {"ListNumbers"_id, DriverAction::Numbers},
    {"InsertTable"_id, DriverAction::InsertTable},
    {"meHtmlTableProp"_id, DriverAction::TableProperties},
    {"DelCol"_id, DriverAction::DeleteColumn},
    {"DelRow"_id, DriverAction::DeleteRow},
    {"InsertColL"_id, DriverAction::InsertColumnLeft},
    {"InsertColR"_id, DriverAction::InsertColumnRight},
    {"InsertRowD"_id, DriverAction::InsertRowBelow},
    {"InsertRowU"_id, DriverAction::InsertRowAbove},
    {"MergeCell"_id, DriverAction::MergeCells},
    {"SplitCell"_id, DriverAction::SplitCell},
};

struct TEditDriverInfo {
    std::string key;
    std::vector<NameId> commands;
    EditDriverFactory factory;
};

std::vector<TEditDriverInfo>& Registry() {
    static std::vector<TEditDriverInfo> drivers{
        {"txt", TTxtDriver::Commands(), [](TPropertyCollection*) { return std::make_unique<TTxtDriver>(); }}};
    return drivers;
}

}

void TEditDriver::TakeContentFrom(const TEditDriver& source) {
    SetContent(source.GetContent());
    SetCaretOffset(source.GetCaretOffset());
}

bool TEditDriver::ExecuteCommand(const TProperty& command) {
    // The value of an alignment choice is the id of the command for that alignment.
    const bool isChoice = command.Id() == "TextAlign"_id || command.Id() == "HtmlAlign"_id;
    const NameId id = isChoice ? static_cast<NameId>(command.GetInt()) : command.Id();
    const auto found = std::ranges::find(kActions, id, &std::pair<NameId, DriverAction>::first);
    if (found == std::end(kActions)) return false;
    DoAction(found->second, &command);
    return true;
}

void RegisterEditDriver(std::string key, std::vector<NameId> commands, EditDriverFactory factory) {
    Registry().push_back({std::move(key), std::move(commands), std::move(factory)});
}

bool HasEditDriver(std::string_view key) {
    return std::ranges::any_of(Registry(),
                               [&](const TEditDriverInfo& each) { return EqualNoCase(each.key, key); });
}

std::unique_ptr<TEditDriver> CreateEditDriver(std::string_view key, TPropertyCollection* commands) {
    for (const TEditDriverInfo& driver : Registry())
        if (EqualNoCase(driver.key, key)) return driver.factory(commands);
    return nullptr;
}

void OfferDriverCommands(const TEditDriver& driver, TPropertyCollection& commands) {
    const std::vector<NameId> own = driver.GetCommands();
    for (const TEditDriverInfo& each : Registry())
        for (const NameId id : each.commands) {
            const bool isOffered = std::ranges::count(own, id) > 0;
            commands.SetVisible({id}, isOffered);
            commands.SetEnabled({id}, isOffered);
        }
}

}
