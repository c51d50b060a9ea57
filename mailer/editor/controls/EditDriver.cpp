#include "editor/controls/EditDriver.h"

#include <algorithm>

#include "core/Ascii.h"
#include "editor/controls/TxtDriver.h"
#include "ui/definitions/Properties.h"

namespace mailer::editor {

namespace {

constexpr struct ActionRow {
    NameId id;
    DriverAction action;
    EditCommand command;
} kActions[] = {
    {"InsertDate"_id, DriverAction::InsertDate, EditCommand::InsertDate},
    {"InsertTime"_id, DriverAction::InsertTime, EditCommand::InsertTime},
    {"Evaluate"_id, DriverAction::Evaluate, EditCommand::Evaluate},
    {"alignleft"_id, DriverAction::AlignLeft, EditCommand::AlignLeft},
    {"alignright"_id, DriverAction::AlignRight, EditCommand::AlignRight},
    {"aligncenter"_id, DriverAction::AlignCenter, EditCommand::AlignCenter},
    {"alignjustify"_id, DriverAction::AlignJustify, EditCommand::AlignJustify},
    {"Undo"_id, DriverAction::Undo, EditCommand::Undo},
    {"Redo"_id, DriverAction::Redo, EditCommand::Redo},
    {"Copy"_id, DriverAction::Copy, EditCommand::Copy},
    {"Cut"_id, DriverAction::Cut, EditCommand::Cut},
    {"Paste"_id, DriverAction::Paste, EditCommand::Paste},
    {"Delete"_id, DriverAction::Delete, EditCommand::Delete},
    {"SelectAll"_id, DriverAction::SelectAll, EditCommand::SelectAll},
    {"CopyTo"_id, DriverAction::CopyToFile, EditCommand::WriteSelection},
    {"PasteFrom"_id, DriverAction::PasteFromFile, EditCommand::InsertFile},
    {"Search"_id, DriverAction::Find, EditCommand::Find},
    {"Replace"_id, DriverAction::Replace, EditCommand::Replace},
    {"ReverseSearch"_id, DriverAction::FindPrevious, EditCommand::FindPrevious},
    {"Searchagain"_id, DriverAction::FindNext, EditCommand::FindNext},
    {"Uppercase"_id, DriverAction::Uppercase, EditCommand::Uppercase},
    {"Lowercase"_id, DriverAction::Lowercase, EditCommand::Lowercase},
    {"Changecase"_id, DriverAction::InvertCase, EditCommand::InvertCase},
    {"Capitalise"_id, DriverAction::Capitalize, EditCommand::Capitalize},
    {"Bold"_id, DriverAction::Bold, EditCommand::Bold},
    {"Italic"_id, DriverAction::Italic, EditCommand::Italic},
    {"Underline"_id, DriverAction::Underline, EditCommand::Underline},
    {"FontNameN"_id, DriverAction::FontName, EditCommand::FontName},
    {"FontSizeS"_id, DriverAction::FontSize, EditCommand::FontSize},
    {"TextStyle"_id, DriverAction::TextStyle, EditCommand::TextStyle},
    {"TextColor"_id, DriverAction::TextColor, EditCommand::TextColor},
    {"BkColor"_id, DriverAction::BackgroundColor, EditCommand::BackgroundColor},
    {"TextImage"_id, DriverAction::Picture, EditCommand::Picture},
    {"AddLink"_id, DriverAction::Link, EditCommand::Link},
    {"DocBkg"_id, DriverAction::DocumentBackground, EditCommand::DocumentBackground},
    {"AddHrLine"_id, DriverAction::HorizontalLine, EditCommand::HorizontalLine},
    {"ListBullets"_id, DriverAction::Bullets, EditCommand::Bullets},
    {"ListNumbers"_id, DriverAction::Numbers, EditCommand::Numbers},
    {"InsertTable"_id, DriverAction::InsertTable, EditCommand::InsertTable},
    {"meHtmlTableProp"_id, DriverAction::TableProperties, EditCommand::TableProperties},
    {"DelCol"_id, DriverAction::DeleteColumn, EditCommand::DeleteColumn},
    {"DelRow"_id, DriverAction::DeleteRow, EditCommand::DeleteRow},
    {"InsertColL"_id, DriverAction::InsertColumnLeft, EditCommand::InsertColumnLeft},
    {"InsertColR"_id, DriverAction::InsertColumnRight, EditCommand::InsertColumnRight},
    {"InsertRowD"_id, DriverAction::InsertRowBelow, EditCommand::InsertRowBelow},
    {"InsertRowU"_id, DriverAction::InsertRowAbove, EditCommand::InsertRowAbove},
    {"MergeCell"_id, DriverAction::MergeCells, EditCommand::MergeCells},
    {"SplitCell"_id, DriverAction::SplitCell, EditCommand::SplitCell},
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

EditCommand CommandOfAction(DriverAction action) {
    // Only ResetStyle has no command of its own.
    const auto found = std::ranges::find(kActions, action, &ActionRow::action);
    return found == std::end(kActions) ? EditCommand::StandardFont : found->command;
}

void TEditDriver::TakeContentFrom(const TEditDriver& source) {
    SetContent(source.GetContent());
    SetCaretOffset(source.GetCaretOffset());
}

bool TEditDriver::ExecuteCommand(const TProperty& command) {
    // The value of an alignment choice is the id of the command for that alignment.
    const bool isChoice = command.Id() == "TextAlign"_id || command.Id() == "HtmlAlign"_id;
    const NameId id = isChoice ? static_cast<NameId>(command.GetInt()) : command.Id();
    const auto found = std::ranges::find(kActions, id, &ActionRow::id);
    if (found == std::end(kActions)) return false;
    DoAction(found->action, &command);
    return true;
}

void RegisterEditDriver(std::string key, std::vector<NameId> commands, EditDriverFactory factory) {
    std::erase_if(Registry(), [&](const TEditDriverInfo& each) { return EqualNoCase(each.key, key); });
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
