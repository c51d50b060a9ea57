// Opens the sorting-office editor on an account with 500 rules.

#include <gtest/gtest.h>

#include <QElapsedTimer>
#include <cstdio>

#include "filters/ui/editor/ActionEditor.h"
#include "support/Program.h"

using namespace mailer;
using namespace mailer::filters;

// Stores 500 rules for a new account before the clock starts, and then times building the editor,
// choosing the account, focusing the last rule and painting.
int main(int argc, char** argv) {
    QApplication application(argc, argv);
    const TestFolder home;
    Program program(home);
    if (!program.Started()) return 1;
    Services& services = program.Run().GetServices();
    const Ref<TUser> account = *services.store.AddAccount("Ann");
    TMsgFilterList rules;
    for (int i = 0; i < 500; ++i) {
        auto rule = std::make_shared<TMessageFilter>();
        rule->name = "List " + std::to_string(i);
        rule->SetFilterText("{\r\n `0`0`list" + std::to_string(i) + "@example.org\r\n1`2`0`digest\r\n}");
        // The target folder has the rule's own name, so no two rules are alike: the last is "List
        // 499".
        rule->actions.emplace_back(ActionType::Move, StoreSettings{rule->name});
        rules.Add(rule);
    }
    if (!SortingOffices(services.store).SetFilterList(*account, RuleSetKind::Incoming, rules)) return 1;

    QElapsedTimer timer;
    timer.start();
    TActionEditor editor(services);
    editor.SelectAccount(*account);
    // The uid comes from the list built here and has to match the one the editor reads for the
    // same rule.
    editor.FocusRuleByUID(rules.GetEntries().back().rule->uid);
    editor.show();
    // show() only asks for painting; grab() does it now, so it is inside the measured time.
    editor.grab();
    std::printf("500 rules read and on screen after %lld ms\n", timer.elapsed());
}
