#include <gtest/gtest.h>

#include "core/ByteReader.h"
#include "core/KeywordHash.h"
#include "filters/rules/FilterStorage.h"
#include "filters/rules/LegacyRule.h"
#include "support/TestData.h"

namespace mailer::filters {
namespace {

using namespace std::string_literals;

const RuleTextContext kContext{PathMacros("/data"), [] { return "global"; }};

TMessageFilter Read(std::string_view text, const RuleTextContext& context = kContext) {
    TMessageFilter rule;
    ReadRuleText(rule, text, context);
    return rule;
}

std::string ActionsOf(const TMessageFilter& rule) {
    std::vector<std::string> lines;
    for (const TFilterAction& action : rule.actions)
        lines.push_back(GetActionText(action, rule.sendMode, kContext));
    return Join(lines, "\n");
}

const std::string kFullRule = ReplaceAll(R"(beginFilter
UID: [1]
Name: Bücher\20\3D\20Geld
Filter: {0\0D\0A0`2`0`abc\0D\0A}
Tag: t
ToggleParked
SetColour -17
Priority Low
Print own
DeleteFromAddressBook From Reply-To BCC groups a+b complete groupcomplete
SendWirelessMessage template t address a@b
Forward template %TEXT\0D\0A Kludges MIME queue address Ann\20<a@b>
ExportMessage OverwriteExist FmtUnix filename /data/out/a.mbx filenamerelative %WDIR%\5Cout\5Ca.mbx template t
CreateFormatted MarkRead DelSource MarkFlagged template t folder \5C\5CAnn\5CInbox
RunExternal Wait ImportResult StdIn CmdLine cat\20%1 folder Inbox
ExtractFiles IgnoreExist Alt dir /x/%REGEXPTEXT(\22\5Cd\22) dirRelative /x/%REGEXPTEXT(\22\5Cd\22) altDir /y altDirRelative /y
Plugin name p data AAEC
PlaySound SystemSound Time 08:00-17:30 Warning file %WDIR%\5Ca.wav
UserParam param  value param
SetMemo Text m
RemindLater Reminder 2 Action a\20b
CreateEvent Event \00\01
decrypt SkipNoSignature StoreDecrypted otherFolder storeFolder a StoreDelOriginal MoveNonDecrypted NDStoreFolder b ND_SetUserParam
ExportSignature file f format 2
beginActionList
UID: [2]
Name: inner
AddTags tags a;\20b
Reply send
IsSendNow
endActionList
decrypt
IsManual
IsContinue
IsActive
IsHotkey
IsCheckRule
IsHotkeyOnly
IgnoreAndRead
UseListFile
IsSendQueue
ListFile
%WDIR%\my list.txt
endFilter)",
                                         "\n", "\r\n");

TEST(RuleText, WritesWhatItReads) {
    const std::string text = kFullRule + "\r\nnext";
    std::string_view rest = text;
    TMessageFilter rule;
    ReadRuleText(rule, rest, kContext);
    EXPECT_EQ(rest, "next");
    EXPECT_EQ(rule.name, "Bücher = Geld");
    EXPECT_EQ(GetRuleText(rule, kContext), kFullRule);
}

TEST(RuleText, ForgivesWhatItDoesNotKnow) {
    const std::pair<const char*, const char*> kCases[] = {
        {"mARKrEAD extra\nUnknown 1\n\nFlag", "MarkRead\nFlag"},
        {"SetColour\nSetColour x\nPriority hIGH\nPriority urgent",
         "SetColour 0\nSetColour 0\nPriority High\nPriority Normal"},
        {"Forward MIME other Kludges send address a address b", "Forward Kludges MIME address b"},
        {"IsSendNow\nReply\nIsSendQueue", "Reply queue"},
        {"AddToAddressBook ReplyTo", "AddToAddressBook Reply-To"},
        {"ExportSignature format x", "ExportSignature file  format 1"},
        {"SetMemo Text Gr\\FC\\DF", "SetMemo Text Grüß"},
        {"PlaySound Time 8:5", "PlaySound Time 08:05-24:00"},
    };
    for (const auto& [text, expected] : kCases) EXPECT_EQ(ActionsOf(Read(text)), expected);
    EXPECT_EQ(Read("Print global").actions[0].As<PrintSettings>().templateText, "");
    EXPECT_EQ(Read(kFullRule, {PathMacros("/moved")}).actions[7].As<ExportSettings>().file,
              "/moved/out/a.mbx");
}

TEST(RuleText, LimitsNestingAndReadsOn) {
    std::string text;
    for (int i = 0; i < 50'000; ++i) text += "beginActionList\n";
    for (int i = 0; i < 50'000; ++i) text += "endActionList\n";
    const TMessageFilter rule = Read(text + "Flag\nIsActive");
    EXPECT_EQ(rule.actions.size(), 2u);
    EXPECT_TRUE(rule.isActive);
}

TEST(Rule, FollowsWholeFolderNamesOnly) {
    const std::pair<const char*, const char*> kCases[] = {{R"(\\Ann\Straße)", R"(\\Ann\New)"},
                                                          {R"(\\ann\STRASSE\Sub)", R"(\\Ann\New\Sub)"},
                                                          {R"(\\Ann\Straße2)", "-"},
                                                          {R"(\\Ann\X\Straße)", "-"},
                                                          {R"(\\Ann)", "-"}};
    for (const auto& [path, expected] : kCases)
        EXPECT_EQ(ReplaceFolderPath(path, R"(\\Ann\Straße)", R"(\\Ann\New)").value_or("-"), expected);
}

// "a 1b 2c": the digit is the level.
TMsgFilterList Tree(std::string_view text) {
    TMsgFilterList::Entries entries;
    for (const std::string_view word : Split(text, ' ')) {
        auto rule = std::make_shared<TMessageFilter>();
        rule->name = word.back();
        entries.push_back({rule, word.size() > 1 ? word[0] - '0' : 0});
    }
    return TMsgFilterList(entries);
}

std::string TextOf(const TMsgFilterList& list) {
    std::vector<std::string> words;
    for (const auto& entry : list.GetEntries())
        words.push_back((entry.level ? std::to_string(entry.level) : "") +
                        (entry.rule ? entry.rule->name : "?"));
    return Join(words, " ");
}

TEST(FilterList, MovesWholeSubtrees) {
    using List = TMsgFilterList;
    const std::pair<void (*)(List&), const char*> kCases[] = {
        {[](List& l) { l.Delete(0, false); }, "b 1c d e 1f"},
        {[](List& l) { l.Delete(1, true); }, "a 1d e 1f"},
        {[](List& l) { l.MoveRule(1, 4); }, "a 1d e 1f b 1c"},
        {[](List& l) { l.MoveRule(4, 1); }, "a 1e 2f 1b 2c 1d"},
        {[](List& l) { l.SetLevel(1, 0); }, "a 1d b 1c e 1f"},
        {[](List& l) { l.SetLevel(4, 2); }, "a 1b 2c 1d 2e 3f"},
        {[](List& l) { l.SetLevel(4, 3); }, "a 1b 2c 1d e 1f"},
        {[](List& l) { l.InsertSubtree(99, l.GetSubtree(1), true); }, "a 1b 2c 1d e 1f 1b 2c"},
    };
    for (const auto& [change, expected] : kCases) {
        List list = Tree("a 1b 2c 1d e 1f");
        change(list);
        EXPECT_EQ(TextOf(list), expected);
    }
}

struct Storage : testing::Test {
    TestFolder folder;
    PlainFiles files;

    std::unique_ptr<TFilterStorage> Open() {
        auto storage = std::make_unique<TFilterStorage>(files, folder / "rules", kContext);
        EXPECT_TRUE(storage->Open());
        return storage;
    }
};

TEST_F(Storage, KeepsRulesTreeAndCounters) {
    static_assert("MarkRead"_id == 0x2BDA3A0C && "decrypt"_id == 0x46C5D202);
    TMsgFilterList list = Tree("a 1b c");
    list.SetRule(2, std::make_shared<TMessageFilter>(Read(kFullRule)));
    list.InsertSubtree(0, {{.storageId = 7, .owner = 99}}, false);
    {
        const auto storage = Open();
        ASSERT_TRUE(storage->SetFilterList(RuleSetKind::Read, list));
        list = storage->GetFilterList(RuleSetKind::Read);
        const std::uint32_t dropped = list.GetEntries()[1].storageId;
        list.Delete(1, false);
        ASSERT_TRUE(storage->SetFilterList(RuleSetKind::Read, list));
        EXPECT_FALSE(storage->FindRule(dropped));
        list.GetEntries()[2].rule->counters->matched = 5;
        ASSERT_TRUE(storage->SaveCounters());
    }
    list = Open()->GetFilterList(RuleSetKind::Read);
    ASSERT_EQ(TextOf(list), "? b Bücher = Geld");
    EXPECT_EQ(list.GetEntries()[0].owner, 99);
    EXPECT_EQ(GetRuleText(*list.GetEntries()[2].rule, kContext), kFullRule);
    EXPECT_EQ(list.GetEntries()[2].rule->counters->matched, 5);
    EXPECT_EQ(Open()->GetFilterList(RuleSetKind::Incoming).GetCount(), 0u);
}

TEST_F(Storage, GivesAHotKeyToOneRuleOnly) {
    const auto storage = Open();
    const auto withKey = [](int key) {
        return std::make_shared<TMessageFilter>(Read("IsHotkey\nHotkey " + std::to_string(key)));
    };
    ASSERT_TRUE(storage->SetFilterList(RuleSetKind::Read, TMsgFilterList({{withKey(1)}})));
    ASSERT_TRUE(storage->SetFilterList(RuleSetKind::Incoming, TMsgFilterList({{withKey(2)}})));
    TMsgFilterList list = storage->GetFilterList(RuleSetKind::Incoming);
    list.SetRule(0, withKey(1));
    ASSERT_TRUE(storage->SetFilterList(RuleSetKind::Incoming, list));
    EXPECT_EQ(storage->GetFilterList(RuleSetKind::Incoming).GetEntries()[0].rule->hotkey, 2);
}

std::string Integer(std::int32_t value) {
    std::string bytes = value < 128 ? "\2" : "\4";
    value < 128 ? ByteWriter(bytes).U8(static_cast<std::uint8_t>(value)) : ByteWriter(bytes).I32(value);
    return bytes;
}

std::string Record(int tag, const std::string& payload) {
    return Integer(tag) + Integer(static_cast<std::int32_t>(payload.size())) + payload;
}

TEST(LegacyRules, ReadsTheTaggedRecords) {
    for (const std::string& end : {Integer(0), Record(0, "")}) {
        const std::string bytes = Integer(2) + Integer(2) + Record(1, "Spam") + Record(40, "né") +
                                  Record(6, "old") + Record(5, "\x01\x80") + Record(25, "\x10\x01") +
                                  Record(999, "skip") + Record(3, "20a") + Record(30001, "20b\r\n20c") + end +
                                  Record(1, "spam") + Record(4, "\0"s) + end + Integer(1) + Record(1, "out") +
                                  end;
        const LegacyRuleFile file = ReadLegacyRules(bytes);
        ASSERT_TRUE(file.isComplete);
        const TMsgFilter& first = file.lists[0].at(0);
        EXPECT_EQ(first.replyTemplate, "né");
        EXPECT_TRUE(first.options[0] && first.options[15] && first.options.count() == 2);
        EXPECT_EQ(first.minSize, 0x110);
        EXPECT_EQ(first.conditions, (std::vector<std::vector<std::string>>{{"20a"}, {"20b", "20c"}}));
        EXPECT_EQ(file.lists[0].at(1).name, "spam #1");
        EXPECT_FALSE(file.lists[0].at(1).isActive);
        EXPECT_EQ(file.lists[1].at(0).addFields, 7);
        EXPECT_FALSE(ReadLegacyRules(bytes.substr(0, bytes.size() - 5)).isComplete);
    }
}

TEST(LegacyRules, ConvertConditionsAndActions) {
    const struct {
        std::size_t list;
        std::vector<int> bits;
        std::vector<std::vector<std::string>> lines;
        const char *condition, *actions;
    } kCases[] = {
        {0, {}, {{"00a", "21b", "x"}, {"90c"}}, "{0 0`0`0`a 0`2`1`b 1`6`0`c }", ""},
        {0, {59, 61, 37}, {{"20a"}, {"20b"}}, "{0 {0 0`2`0`a 1`2`0`b } 0`19`1 {0 0`14`1 1`14`0 } }", ""},
        {0,
         {},
         {{"21a|b|", "20[c++]", "20'it''s'"}},
         "{0 0`2`3`a|b 0`2`2`(/5CW|^)c/5C+/5C+(/5CW|$) 0`2`2`it's }",
         ""},
        {0, {62, 63, 75, 49, 74}, {}, "{0 0`16`1`1 0`11`0`0 0`12`G`1`0 0`20`0000`0000`2 }", ""},
        {0, {76, 1}, {{"20a"}}, "{0 0`11`0`0 }", "MoveMessage folder In"},
        {4, {24, 1}, {{"a", "b"}}, "{0 0`7`Received`10`a/0D/0Ab }", ""},
        {0,
         {1, 2, 5, 22, 18, 42, 44, 71},
         {},
         "{0 }",
         "Priority Low\nAddToAddressBook From TO\nForward MIME send\nPlaySound SystemSound Default\nDelete"},
    };
    for (const auto& each : kCases) {
        TMsgFilter old{.sourceFolder = "In",
                       .destinationFolder = "In",
                       .conditions = each.lines,
                       .addFields = 9,
                       .unknownGroup = "G"};
        for (const int bit : each.bits) old.options.set(bit);
        const TMessageFilter rule = ConvertLegacyRule(old, each.list, "");
        EXPECT_EQ(ReplaceAll(rule.GetFilterText(), "\r\n", " "), each.condition);
        EXPECT_EQ(ActionsOf(rule), each.actions);
    }
}

}
}
