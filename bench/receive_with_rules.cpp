// Measures what 100 incoming rules add to storing 5,000 arriving messages. Most messages are tested against
// all rules; a fifth is moved into one of 20 folders.

#include <cstdio>
#include <ctime>

#include "filters/conditions/Escapes.h"
#include "support/TestContext.h"
#include "support/TestRules.h"

using namespace mailer;
using namespace mailer::filters;

namespace {

constexpr int kMessages = 5000, kRules = 100;

// Only the sender rules, every fifth one, fit the messages from main. The ticket pattern wants
// letters after the number, where the subjects end, and the other words do not occur. The @ keeps
// "sender5@" from fitting "sender15@".
std::string MakeRules() {
    std::string text;
    for (int i = 0; i < kRules; ++i) {
        const std::string n = std::to_string(i);
        const std::string conditions[] = {"0`0`0`sender" + n + "@", "0`2`2`^ticket " + n + "[a-z]+$",
                                          "0`4`0`offer " + n + " today", "0`7`List-Id`0`list" + n + ".",
                                          "0`1`10`team" + n + "@/0Agroup" + n + "@"};
        text += "beginFilter\nName: r" + n + "\nFilter: " + EscapeValue(conditions[i % 5]) +
                "\nMarkRead\nMoveMessage AutoFolder folder F" + n + "\nIsActive\nendFilter\n";
    }
    return text;
}

struct Times {
    double wall, processor;
};

// Each call starts with a new context and account, so the second run does not find the messages or
// folders of the first.
Times Receive(const std::vector<std::string>& messages, const std::string& ruleText) {
    TestContext test;
    MailStore store(test.context);
    if (!store.Load()) std::abort();
    TestRules rules(store, **store.AddAccount("Ann"));
    if (!rules.offices.SetFilterList(rules.account, RuleSetKind::Incoming, rules.Parse(ruleText)))
        std::abort();
    // The first 100 messages have the senders 0 to 99, so each sender rule moves one message
    // before the clock starts. The timed run below receives these messages again.
    rules.Receive({messages.begin(), messages.begin() + kRules}); // Creates the folders.
    const auto start = std::chrono::steady_clock::now();
    const std::clock_t startClock = std::clock();
    int moved = 0;
    // With the rules, 20 of every 100 senders match, so 1,000 of the 5,000 messages should be
    // moved; without rules, none.
    for (const ArrivedMessage& outcome : rules.Receive(messages)) moved += static_cast<bool>(outcome.movedTo);
    // The wall time includes waiting for the disk, while the processor time shows the work of the
    // rules more clearly.
    const Times times{std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
                      static_cast<double>(std::clock() - startClock) / CLOCKS_PER_SEC};
    std::printf("%-10s %.2f s, processor %.2f s, %d moved\n", ruleText.empty() ? "no rules" : "100 rules",
                times.wall, times.processor, moved);
    return times;
}

}

int main() {
    std::vector<std::string> messages;
    for (int i = 0; i < kMessages; ++i) {
        std::string& text = messages.emplace_back();
        // Repeated relay lines give the header a realistic length for the rules to look through.
        for (int hop = 0; hop < 8; ++hop)
            text +=
                "Received: from relay.example.org by mx.example.net with ESMTP; 4 May 2026 10:00:00 "
                "+0000\r\n";
        text += "From: Somebody <sender" + std::to_string(i % 100) +
                "@example.org>\r\nTo: ann@example.net\r\n" + "Subject: Ticket " + std::to_string(i) +
                "\r\nMessage-ID: <" + std::to_string(i) + "@x>\r\n\r\n";
        while (text.size() < 5000)
            text += "A line of ordinary text, as it is found in most messages of the day.\r\n";
    }
    const Times without = Receive(messages, ""), with = Receive(messages, MakeRules());
    std::printf("added      %.2f s, processor %.2f s\n", with.wall - without.wall,
                with.processor - without.processor);
}
