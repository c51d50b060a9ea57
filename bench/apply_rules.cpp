// apply_rules RULES < file names
//
// Receives the message files into the Inbox of a temporary account "Ann" whose incoming rules are the blocks
// in the file RULES. Prints one JSON line for each: {"file": "...", "rules": [names of the rules that
// matched]}.
//
// Rules run as in the program: they need the line IsActive, and IsContinue if later ones are to be tested
// too. Actions that would reach outside the temporary data folder are left out.

#include <iostream>

#include "support/MessageFacts.h"
#include "support/TestContext.h"
#include "support/TestRules.h"

using namespace mailer;
using namespace mailer::filters;

namespace {

bool ReachesOutside(const TFilterAction& action) {
    using enum ActionType;
    for (const ActionType type : {ActionList, Export, ExtractFiles, ExportSignature, RunExternal})
        if (action.type == type) return true;
    return false;
}

}

int main(int argc, char** argv) {
    const Result<std::string> text =
        argc == 2 ? PlainFiles().Read(argv[1]) : Error("Usage: apply_rules RULES < file names");
    if (!text) return std::cerr << text.error().text << "\n", 2;

    TestContext test;
    MailStore store(
        {test.context.dataFolder, test.files, test.secrets, platform::SystemClock(), test.mainQueue});
    if (!store.Load()) return 1;
    TestRules rules(store, **store.AddAccount("Ann"));
    TMsgFilterList list = rules.Parse(*text);
    for (std::size_t i = 0; i < list.GetCount(); ++i) {
        auto rule = std::make_shared<TMessageFilter>(*list.GetEntries()[i].rule);
        std::erase_if(rule->actions, ReachesOutside);
        list.SetRule(i, std::move(rule));
    }
    if (!rules.offices.SetFilterList(rules.account, RuleSetKind::Incoming, list)) return 1;

    std::vector<std::string> files, messages;
    for (std::string file; std::getline(std::cin, file); files.push_back(file)) {
        Result<std::string> bytes = PlainFiles().Read(file);
        if (!bytes) return std::cerr << bytes.error().text << "\n", 1;
        messages.push_back(bytes->empty() ? "\r\n" : std::move(*bytes)); // An empty message cannot be stored.
    }
    const std::vector<ArrivedMessage> outcomes = rules.Receive(messages);
    if (outcomes.size() != files.size()) return std::cerr << "Not all messages could be stored\n", 1;
    for (std::size_t i = 0; i < files.size(); ++i) {
        std::vector<std::string> names;
        for (const std::string& name : outcomes[i].log) names.push_back(bench::JsonText(name));
        std::cout << "{\"file\": " << bench::JsonText(files[i]) << ", \"rules\": [" << Join(names, ", ")
                  << "]}\n";
    }
}
