/*
 * Checks edits of the rule tree, the clipboard texts and the recovery of orphans. Rules have
 * one-letter names, so a whole set can be written as a short shape and compared at a glance. Make
 * sets up the same two sets for the tests that edit a tree, and Stored reads the result through a
 * new SortingOffices, which shows what was saved and not what the tree holds.
 */
#include "filters/editing/RuleTree.h"

#include <algorithm>

#include "filters/editing/RuleClipboard.h"
#include "support/TestStore.h"

namespace mailer::filters {
namespace {

using enum RuleSetKind;

// Shapes are written as one letter for each rule, with a dot before it for each level.
struct RuleTrees : TestStore {
    // Dots raise the level for the next letter, which uses it up: a.b..c gives the levels 0, 1 and
    // 2. The letter is both name and uid, so Find takes it too.
    static TMsgFilterList::Entries EntriesOf(std::string_view shape) {
        TMsgFilterList::Entries entries;
        for (int level = 0; const char c : shape) {
            if (c == '.' && ++level) continue;
            auto rule = std::make_shared<TMessageFilter>();
            rule->name = rule->uid = std::string(1, c);
            entries.push_back({rule, std::exchange(level, 0)});
        }
        return entries;
    }
    static std::string ShapeOf(const TMsgFilterList::Entries& entries) {
        std::string shape;
        for (const auto& entry : entries) shape += std::string(entry.level, '.') + entry.rule->name;
        return shape;
    }
    // Reads the file again.
    std::string Stored(TUser& user) {
        SortingOffices fresh(store);
        return ShapeOf(fresh.GetFilterList(user, Incoming).GetEntries()) + "|" +
               ShapeOf(fresh.GetFilterList(user, Read).GetEntries());
    }
    RuleTree Make(TUser& user) {
        // Empties the sets first, since a test may call Make repeatedly for one account and Append
        // adds to what is there.
        for (const RuleSetKind set : {Incoming, Read}) EXPECT_TRUE(offices.SetFilterList(user, set, {}));
        RuleTree tree(offices, user);
        EXPECT_TRUE(tree.Append({Incoming}, EntriesOf("a.b..c.de")));
        EXPECT_TRUE(tree.Append({Read}, EntriesOf("x.y")));
        return tree;
    }

    SortingOffices offices{store};
};

// Results give Incoming before the bar and Read after it. The drop of a on c is refused because c
// is below a. A drop of b on x lands behind y, as Incoming counts as above Read, while x on e
// lands before e.
TEST_F(RuleTrees, DropsKeepSubRulesTogether) {
    const struct {
        const char *dragged, *target; // The empty target is the set Read.
        bool withCtrl;
        const char* result; // null if the drop is refused
    } cases[] = {{"a", "c", false, nullptr},          {"a", "e", false, "ea.b..c.d|x.y"},
                 {"e", "b", false, "a.e.b..c.d|x.y"}, {"b", "e", true, "a.de.b..c|x.y"},
                 {"b", "x", false, "a.de|x.yb.c"},    {"x", "e", false, "a.b..c.dx.ye|"},
                 {"b", "y", true, "a.de|x.y..b...c"}, {"b", "", false, "a.de|b.cx.y"},
                 {"b", "", true, "a.b..c.de|b.cx.y"}, {"y", "", true, "a.b..c.de|yx"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.dragged) + " on " + c.target);
        RuleTree tree = Make(*ann);
        const RulePlace dragged = *tree.Find(c.dragged),
                        target = tree.Find(c.target).value_or(RulePlace{Read});
        ASSERT_EQ(tree.CanDrop(dragged, target), c.result != nullptr);
        if (!c.result) continue;
        EXPECT_EQ(tree.RuleAt(*tree.Drop(dragged, target, c.withCtrl))->name, c.dragged);
        EXPECT_EQ(Stored(*ann), c.result);
    }
}

TEST_F(RuleTrees, MovesReturnTheNewPlace) {
    RuleTree tree = Make(*ann);
    EXPECT_FALSE(tree.Sibling(*tree.Find("b"), -1));
    EXPECT_FALSE(tree.Sibling(*tree.Find("d"), 1));
    // b goes behind d, the last sub-rule of a, and takes c along.
    RulePlace b = *tree.MoveOut(*tree.Find("b"));
    EXPECT_EQ(Stored(*ann), "a.db.ce|x.y");
    // The step down passes e and gives a.deb.c; MoveIn then makes b a sub-rule of e.
    b = *tree.MoveIn(*tree.MoveRuleBy(b, 1));
    EXPECT_EQ(Stored(*ann), "a.de.b..c|x.y");
    EXPECT_EQ(tree.RuleAt(b)->name, "b");
}

TEST_F(RuleTrees, ARestoredRuleHasItsPlaceSubRulesAndAccountsAgain) {
    RuleTree tree = Make(store.Root());
    offices.TakeOverRule(*ann, "a");
    // These cover the ways back: a has neither a parent nor a sibling above, b has only a parent,
    // and d and e have a sibling above.
    for (const char* uid : {"a", "b", "d", "e"}) {
        const RemovedRule removed = *tree.Remove(*tree.Find(uid));
        // A new rule saved in between may get the storage number that the removal freed, and the
        // restored rule must not clash with it.
        ASSERT_TRUE(tree.Append({Outgoing}, EntriesOf(std::string(1, uid[0] - 'a' + 'A'))));
        ASSERT_TRUE(tree.Restore(removed));
        EXPECT_EQ(Stored(store.Root()), "a.b..c.de|x.y");
    }
    EXPECT_EQ(ShapeOf(tree.Subtree({Outgoing})), "ABDE");
    EXPECT_TRUE(SortingOffices::IsRuleTakenOver(*ann, "a"));
}

TEST_F(RuleTrees, TheClipboardKeepsTheShapeButNotTheIds) {
    const RuleTextContext& context = offices.TextContext();
    const std::string text = WriteRuleClipboardText(EntriesOf("a.b..c.de"), context);
    EXPECT_TRUE(text.starts_with("$$$$ KV! Message Filter $$$$\r\nbeginFilter\r\n"));
    // The reader must take bare line feeds as well as the line ends that the writer produces.
    const auto pasted = ReadClipboardRules(ReplaceAll(text, "\r\n", "\n"), context);
    EXPECT_EQ(ShapeOf(pasted), "a.b..c.de");
    EXPECT_NE(pasted[0].rule->uid, "a");
    EXPECT_TRUE(ReadClipboardRules("$$$$ KV! Message Filter $$$$\r\nanything else", context).empty());
}

TEST_F(RuleTrees, OrphansComeBackOneByOneOrAsAFile) {
    // A rule object without a set is what a crash between two writes leaves.
    struct Raw final : TDCStorageAbstract {
        using TDCStorageAbstract::TDCStorageAbstract;
        struct Rule final : TStoredDC {
            std::uint32_t ClassId() const override { return 512; }
        };
        std::unique_ptr<TStoredDC> CreateByClassId(std::uint32_t) override {
            return std::make_unique<Rule>();
        }
    } raw(store.Context().files, ann->GetFile(DataFiles::AccountFilters));
    ASSERT_TRUE(raw.Load());
    for (const std::string name : {"p", "q"}) {
        auto rule = std::make_unique<Raw::Rule>();
        for (const std::uint32_t nameAndUid : {1, 2}) rule->SetValue(nameAndUid, name);
        ASSERT_TRUE(raw.Add(std::move(rule)));
    }
    RuleTree tree(offices, *ann);
    tree.ShowOrphans();
    // Drop deletes nothing from the orphans; p leaves them because it now belongs to a set.
    ASSERT_TRUE(tree.Drop({kOrphanSet, 0}, {Read}, false));
    EXPECT_EQ(Stored(*ann), "|p");
    EXPECT_EQ(ShapeOf(tree.Subtree({kOrphanSet})), "q");

    ASSERT_TRUE(WriteRestoredRules(offices, *ann));
    EXPECT_EQ(Stored(*ann), "|p");
    ASSERT_TRUE(ReplaceByRestoredRules(offices, *ann));
    // The restored file holds only q, the orphan that was left, so Read is empty and p remains in
    // the backup alone.
    EXPECT_EQ(Stored(*ann), "q|");
    EXPECT_EQ(std::ranges::count_if(
                  std::filesystem::directory_iterator(ann->GetHomeDir()),
                  [](const auto& file) { return file.path().string().find(".backup") != std::string::npos; }),
              1);
}

}
}
