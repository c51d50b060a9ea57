#include "editor/controls/EditDriver.h"

#include <algorithm>

#include "core/Ascii.h"
#include "editor/controls/TxtDriver.h"
#include "ui/definitions/Properties.h"

namespace mailer::editor {

namespace {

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

bool TEditDriver::ExecuteCommand(const TProperty& command) {
    // The value of an alignment choice is the id of the command for that alignment.
    const bool isChoice = command.Id() == "TextAlign"_id || command.Id() == "HtmlAlign"_id;
    const NameId id = isChoice ? static_cast<NameId>(command.GetInt()) : command.Id();
    const std::optional<EditCommand> found = FindEditCommand(id);
    if (found) ExecCommand(*found, &command);
    return found.has_value();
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
