/*
 * Compiles the built-in definitions anew for each test and checks the resulting layouts. One test
 * limits the length of menus and requires entries to have something to show; the other looks for
 * shortcuts with two meanings. Both walk the layouts through ForEachNode, whose paths of names
 * tell in a failure message which entry is meant.
 */
#include "resources/definitions/Definitions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "support/BuiltInLayouts.h"

namespace mailer {
namespace {

using ::testing::IsEmpty;

// A screen of 768 pixels shows this many entries at the usual size.
constexpr std::size_t kLongestMenu = 30;

class BuiltInDefinitions : public ::testing::Test {
protected:
    void SetUp() override {
        const Status loaded = LoadBuiltInDefinitions(manager_);
        // The messages are checked before the status, so that a failed compilation prints its
        // reasons.
        ASSERT_THAT(manager_.Messages(), IsEmpty());
        ASSERT_TRUE(loaded);
    }

    // Calls the function for every node of a menu, with the names of the menus that contain it.
    template <class Visit>
    void ForEachNode(const std::vector<LayoutNode>& nodes, const std::string& path, Visit visit) {
        for (const LayoutNode& node : nodes) {
            const std::string name = path + "/" + manager_.Names().NameOf(node.reference.item);
            // The path grows with the depth, as in "Menu/Submenu/Item", and a parent is visited
            // before its children.
            visit(node, name);
            ForEachNode(node.children, name, visit);
        }
    }

    TPropertyManager manager_;
};

TEST_F(BuiltInDefinitions, MenusAreShortAndEveryEntrySaysWhatItIs) {
    for (const NameId id : BuiltInLayouts()) {
        const auto layout = manager_.GetLayout(id);
        EXPECT_LE(layout->nodes.size(), kLongestMenu) << manager_.Names().NameOf(id);
        ForEachNode(
            layout->nodes, manager_.Names().NameOf(id), [&](const LayoutNode& node, const auto& name) {
                EXPECT_LE(node.children.size(), kLongestMenu) << name;
                // Marks and system entries count towards the length of their menu but need no
                // caption.
                if (node.IsMark() || node.kind == LayoutNode::Kind::System) return;
                const auto item = manager_.Bind(node);
                const CollectionDefinition* collection = manager_.FindCollection(item->property.collection);
                const PropertyDefinition* property =
                    collection ? collection->FindProperty(item->property.item) : nullptr;
                // A selection property without a fixed value or a `with` may go without a caption
                // and a control.
                const bool showsValues =
                    property && !item->attributes.value && !item->with &&
                    (property->kind == ValueKind::Select || property->kind == ValueKind::MultiSelect);
                EXPECT_TRUE(showsValues || !item->control.empty() || !item->attributes.tag.Caption().empty())
                    << name;
            });
    }
}

TEST_F(BuiltInDefinitions, AKeyMeansOneThingInEachPlace) {
    for (const NameId id : {"MailerForm"_id, "ViewFrame"_id}) {
        // The map is made anew for each window, so the two windows may use a key differently.
        std::map<std::string, std::pair<ItemReference, std::optional<PropertyValue>>> keys;
        const auto window = manager_.FindLayoutCollection(id);
        for (const auto& entry : window->entries) {
            // Menu bars and toolbars share the empty place, so a key must mean the same in both.
            // Other layouts are compared within their placement.
            const std::string place = entry.type == LayoutType::MenuBar || entry.type == LayoutType::ToolBar
                                          ? std::string()
                                          : entry.placement;
            ForEachNode(manager_.GetLayout(entry.layout)->nodes, place,
                        [&](const LayoutNode& node, const auto& name) {
                            const auto item = node.IsMark() ? std::nullopt : manager_.Bind(node);
                            if (!item) return;
                            for (const std::string& key : item->attributes.shortcuts) {
                                const auto meaning = std::pair(item->property, item->with);
                                // try_emplace keeps the first meaning. If "Ctrl+N" and "CTRL+N"
                                // both occur in the menu bar, they share the entry " CTRL+N", and
                                // the second passes only with an equal property and `with`.
                                const auto [known, fresh] =
                                    keys.try_emplace(place + " " + ToUpperAscii(key), meaning);
                                EXPECT_TRUE(fresh || known->second == meaning) << key << " at " << name;
                            }
                        });
        }
    }
}

}
}
