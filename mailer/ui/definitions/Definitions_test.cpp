/*
 * Tests the definitions language, the property collections that are created from it and the user's
 * changes to layouts. One small source serves as the program's own definitions. The tests read
 * layouts back as outlines, listen to properties through a client, or apply user text and edits on
 * top. User changes are often written out and compiled again, so that the round trip is covered
 * and not only the state in memory. No manager is shared between tests.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "core/Log.h"
#include "support/TestData.h"
#include "ui/definitions/LayoutEditor.h"
#include "ui/definitions/Placement.h"
#include "ui/definitions/UserDefinitions.h"

namespace mailer {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// The second item File has no braces and gets the children of the container File above it. Tests
// below rely on the positions in Menu: File is 0, Kind 1, More 2 and the repeated File 3.
constexpr std::string_view kSource = R"(
/* a window (* with a remark */ in a remark */
property layout Menu type crc32("MenuBar") caption "Main" {
    use Window // its items come later
    container item File caption "&File" { item Open <hr> item Save item Close }
    item Kind
    container item More caption "More" { item Open caption "Open &again" image none item Other.Ring }
    item File
}
property layout Bar type crc32("toolbar") { use Window item Open item Save }
layout collection Window {
    crc32("menubar") Menu linked to "TopDock"
    crc32("toolbar") Bar linked to "TopDock;0;1"
}
property collection Window caption "One" caption "Two" {
    property Open caption "&Open..." image document_open trigger
    property Save caption "&Save" group Files trigger
    property Close trigger
    property Flag boolean default 1
    property Ticked boolean default checked
    property Fixed integer default 4
    property Kind select from Kinds default 3
    property Many select multiple from { 1 caption "1" integer dynamic query Found 2 caption "2" }
    property Again always change integer
    property Face font
    rule value reject Fixed
    select value set Kinds { 3 caption "three" -1 caption "none" shortcut "Ctrl+0" }
    item Save caption "Sa&ve" shortcut "Ctrl+S" shortcut "Ctrl+\"
        linked to Save with crc32("Name")
}
property collection Other { property Ring trigger }
)";

// Whatever file name the compiler asks for, it gets the same source. Expectations are used because
// a fatal gtest assertion does not compile in a function that returns a value.
std::unique_ptr<TPropertyManager> Compiled(std::string_view source = kSource) {
    auto manager = std::make_unique<TPropertyManager>();
    EXPECT_TRUE(manager->CompileBuiltIn("root", [&](auto) { return std::optional(std::string(source)); }));
    EXPECT_THAT(manager->Messages(), IsEmpty());
    return manager;
}

// "File(Open - Save) Kind": how a layout reads.
std::string Outline(const TPropertyManager& manager, const std::vector<LayoutNode>& nodes) {
    std::string text;
    for (const LayoutNode& node : nodes) {
        if (!text.empty()) text += ' ';
        // Only names and nesting show; a test has to check captions or the hidden flag on the node
        // itself.
        text += node.IsMark() ? "-" : manager.Names().NameOf(node.reference.item);
        if (!node.children.empty()) text += "(" + Outline(manager, node.children) + ")";
    }
    return text;
}
std::string Outline(const TPropertyManager& manager, NameId layout) {
    return Outline(manager, manager.GetLayout(layout)->nodes);
}

// Notes the integer value that a property has at the moment of each call, so that passing values
// show up too. The collection has to outlive the client, whose destructor still uses it.
class Client : public IPropertyClient {
public:
    explicit Client(TPropertyCollection& collection) : collection_(collection) { collection.AddClient(this); }
    ~Client() override { collection_.RemoveClient(this); }
    void PropertyChanged(TProperty& property, NameId) override { told.push_back(property.GetInt()); }
    std::vector<PropertyValue> told;

private:
    TPropertyCollection& collection_;
};

TEST(Definitions, ItemsInheritAcrossSourcesWrittenLater) {
    const auto manager = Compiled();
    EXPECT_EQ(Outline(*manager, "menu"_id),
              "File(Open - Save Close) Kind More(Open Ring) File(Open - Save Close)");
    EXPECT_EQ(manager->FindCollection("WINDOW"_id)->caption.Get(), "Two");

    const auto menu = manager->GetLayout("Menu"_id);
    // Child 2 is Save, since the separator counts as child 1. The layout gives it no caption, so
    // it takes the one of the item in the collection, which goes before the property's own.
    const auto save = manager->Bind(menu->nodes[0].children[2]);
    ASSERT_TRUE(save);
    EXPECT_EQ(save->attributes.tag.MenuCaption(), "Sa&ve");
    EXPECT_EQ(save->with, "NAME"_id);
    EXPECT_THAT(save->attributes.shortcuts, ElementsAre("Ctrl+S", "Ctrl+\""));
    // This node has a caption of its own, which wins over the property's, and image none replaces
    // document_open.
    const auto again = manager->Bind(menu->nodes[2].children[0]);
    EXPECT_EQ(again->attributes.tag.Caption(), "Open &again");
    EXPECT_EQ(again->attributes.tag.image, TGuiTag::kNoImage);
}

TEST(Definitions, MessagesSayWhere) {
    // Each source yields exactly one message. A syntax error fails the compilation, also in an
    // included file; the other mistakes are reported and it still succeeds.
    const struct {
        const char* source;
        bool compiles;
        const char* message;
    } cases[] = {
        {"include \"none\" property collection A {}", true, "Cannot open source file none."},
        {"include \"root\"", true, "Circular reference is not allowed!"},
        {"property collection A {\n property }", false, "root(2): syntax error"},
        {"property collection A { property P select from { 1 2 } }", false, "root(1): syntax error"},
        {"include \"bad\"", false, "bad(1): syntax error"},
        {"update property layout L { select first 2 }", false, "root(1): syntax error"},
        {"/* a (* b */", true, "root(1): unexpected eof in comment"},
        {"user context +12 \"x\"", true, "root(1): illegal token"},
        {"user context 1 \"x\n\"", true, "root(1): end of line inside string"},
        {"property layout L { item [A].[B] }", true, "Cannot bind layout item [A].[B] in [L]"},
    };
    for (const auto& c : cases) {
        TPropertyManager manager;
        // The file bad holds the single word layout, so that its error has to carry the name of
        // the included file and not root.
        const auto read = [&](std::string_view name) -> std::optional<std::string> {
            if (name == "none") return std::nullopt;
            return name == "bad" ? "layout" : c.source;
        };
        EXPECT_EQ(bool(manager.CompileBuiltIn("root", read)), c.compiles) << c.source;
        EXPECT_THAT(manager.Messages(), ElementsAre(c.message)) << c.source;
    }
}

TEST(Properties, ClientsHearWhatTheyShould) {
    const auto manager = Compiled();
    const auto window = manager->CreateInstance("Window"_id);
    const auto get = [&](NameId id) -> TProperty& { return *window->FindProperty(id); };
    // For a boolean, default 1 leaves the property unset, while default checked turns it on.
    EXPECT_TRUE(get("Flag"_id).IsUnset());
    EXPECT_TRUE(window->GetBool("Ticked"_id));

    Client client(*window);
    const auto heard = [&] { return std::exchange(client.told, {}); };
    // Again is declared always change, so setting 5 twice is told twice. Kind already has its
    // default 3, and setting that once more is silent.
    window->SetInt("Again"_id, 5);
    window->SetInt("Again"_id, 5);
    EXPECT_THAT(heard(), ElementsAre(5, 5));
    window->SetInt("Kind"_id, 3);
    EXPECT_THAT(heard(), IsEmpty());
    // The client passed here counts as the origin of the change and is not told, although the
    // value does change.
    window->SetInt("Kind"_id, -1, &client);
    EXPECT_THAT(heard(), IsEmpty());
    EXPECT_EQ(window->GetInt("Kind"_id), -1);
    get("Open"_id).Fire(7);
    get("Open"_id).Fire(7);
    EXPECT_THAT(heard(), ElementsAre(7, 7));
    // The client hears 9 before the reject rule restores the default 4, so it can see a value that
    // does not last.
    window->SetInt("Fixed"_id, 9);
    EXPECT_THAT(heard(), ElementsAre(9, 4)); // refused, so it goes back

    TProperty& many = get("Many"_id);
    // The selection goes from 2 to both and then to 1 alone. Removing 2 is also a change, so 2 is
    // the last one.
    many.SetSelected(2, true);
    many.SetSelected(1, true);
    many.SetSelected(2, false);
    EXPECT_THAT(many.Selection(), ElementsAre(1));
    EXPECT_EQ(many.LastSelectionChange(), 2);

    // The second instance shows that values belong to one window and not to the shared definition.
    const auto other = manager->CreateInstance("Window"_id);
    get("Face"_id).SetText("Sans", FontPart::Name);
    get("Face"_id).SetText("13", FontPart::Size);
    EXPECT_EQ(get("Face"_id).GetInt(FontPart::Size), 13);
    EXPECT_TRUE(other->FindProperty("Face"_id)->IsUnset(FontPart::Name));
}

// A command may open a dialog, and the window may be closed meanwhile.
TEST(Properties, AWindowMayCloseWhileItsCommandRuns) {
    // Destroys the collection from inside its own notification, through a reference to the owner's
    // pointer. It does not call RemoveClient, since the collection is gone by then.
    struct Closer : IPropertyClient {
        explicit Closer(std::unique_ptr<TPropertyCollection>& collection) : window(collection) {
            window->AddClient(this);
        }
        void PropertyChanged(TProperty&, NameId) override {
            ++calls;
            window.reset();
        }
        std::unique_ptr<TPropertyCollection>& window;
        int calls = 0;
    };
    const auto manager = Compiled();
    auto window = manager->CreateInstance("Window"_id);
    Closer first(window), second(window);
    window->FindProperty("Open"_id)->Fire(7);
    // Once the first call has destroyed the collection, the other client must not be called. The
    // sum leaves open which of them comes first.
    EXPECT_EQ(first.calls + second.calls, 1);
}

TEST(Properties, TheProgramFillsListsOfOneWindow) {
    struct Provider : IDynamicItemProvider {
        std::vector<DynamicItem> Items(NameId) override { return {{.value = 10, .caption = "ten"}}; }
    } provider;
    const auto manager = Compiled();
    const auto window = manager->CreateInstance("Window"_id);
    const auto other = manager->CreateInstance("Window"_id);
    // Found is the query named in Many. The choice ten appears where the dynamic entry stands,
    // between 1 and 2, and only in the instance that has the provider.
    window->AddDynamicProvider("Found"_id, &provider);
    const auto captions = [](const TPropertyCollection& collection) {
        std::string text;
        for (const auto& choice : collection.FindProperty("Many"_id)->Choices()) text += choice.caption + " ";
        return text;
    };
    EXPECT_EQ(captions(*window), "1 ten 2 ");
    EXPECT_EQ(captions(*other), "1 2 ");
}

TEST(UserChanges, EditsOutliveANewVersionOfTheLayout) {
    // Traced on Menu: Save goes from index 2 to 0 in the first File. In More, a separator and then
    // Close follow Open. Gone does not exist, so its deletion does nothing. Kind is removed, and
    // Mine goes in at the front of the first node, File.
    const char* const edits = R"(update property layout [Menu] {
        select [Window].[Save] in [Window].[File] move -2
        select [Window].[Open] in [Window].[More] insert <hr> item [Window].[Close] caption "\"Shut\" \\"
        select [Window].[Gone] delete
        select [Window].[Kind] delete
        select first insert into container item [Mine] caption "Mine" { item [Window].[Open] } })";
    const auto manager = Compiled();
    ASSERT_TRUE(manager->CompileUser(edits));
    const std::string expected =
        "File(Mine(Open) Save Open - Close) More(Open - Close Ring) File(Open - Save Close)";
    EXPECT_EQ(Outline(*manager, "Menu"_id), expected);

    std::string newer(kSource);
    // Ring now follows Open in File, so Save starts at index 3. Moving it by -2 puts it at 1,
    // between Open and Ring, before Mine goes in front.
    newer.insert(newer.find("<hr> item Save"), "item Other.Ring ");
    const auto updated = Compiled(newer);
    ASSERT_TRUE(updated->CompileUser(WriteUserChanges(*manager)));
    // The steps for Gone had no effect, but they have to be written out as well.
    EXPECT_EQ(updated->User().edits, manager->User().edits);
    EXPECT_THAT(Outline(*updated, "Menu"_id), HasSubstr("File(Mine(Open) Open Save Ring - Close) More"));
    EXPECT_FALSE(updated->CompileUser("property collection [Window] {}"));
}

TEST(LayoutEditor, KeepsOnlyWhatMakesADifference) {
    const auto manager = Compiled();
    ASSERT_TRUE(manager->CompileUser("update property layout [Menu] { select [Window].[Gone] delete }"));
    const auto kept = manager->User().edits;
    // Paths consist of indexes that edits can shift, so nodes are looked up by address just before
    // each change. The address must lead to a node, as the result is not checked.
    const auto place = [](const LayoutEditor& editor, NodeAddress address) {
        return *const_cast<LayoutEditor&>(editor).Layout().Find(address);
    };
    const NodeAddress kind{{.reference = {"Window"_id, "Kind"_id}}};
    const NodeAddress save{{.reference = {"Window"_id, "File"_id}}, {.reference = {"Window"_id, "Save"_id}}};

    LayoutEditor idle(*manager, "Menu"_id);
    LayoutNode close;
    close.reference = {"Window"_id, "Close"_id};
    // Each pair of edits cancels out: Close is inserted and deleted, Save goes from index 2 to 0
    // and back, and Kind is hidden and then gets empty attributes.
    idle.Delete(idle.InsertAfter(place(idle, kind), close));
    idle.Move(idle.Move(place(idle, save), -2), 2);
    ItemAttributes hidden;
    hidden.hidden = true;
    idle.SetAttributes(place(idle, kind), hidden);
    idle.SetAttributes(place(idle, kind), {});
    idle.StoreIn(*manager);
    EXPECT_EQ(manager->User().edits, kept); // of a version that had more

    LayoutEditor busy(*manager, "Menu"_id);
    busy.InsertInto(place(busy, kind), close);
    // Save goes from index 2 to 1, to 0 and back to 1, which is one place up in total.
    busy.Move(busy.Move(busy.Move(place(busy, save), -1), -1), 1);
    busy.SetAttributes(place(busy, kind), hidden);
    busy.StoreIn(*manager);
    EXPECT_EQ(Outline(*manager, "Menu"_id).substr(0, 35), "File(Open Save - Close) Kind(Close)");
    EXPECT_TRUE(manager->GetLayout("Menu"_id)->nodes[1].attributes.hidden);
    // These are four pairs: the stored one for Gone, the insertion into Kind, the moves of Save
    // merged into one, and the hiding of Kind.
    EXPECT_EQ(manager->User().edits["Menu"_id].steps.size(), 8u); // each with the selection before it
    ASSERT_TRUE(manager->CompileUser(WriteUserChanges(*manager)));
    EXPECT_EQ(manager->GetLayout("Menu"_id)->nodes, busy.Layout().nodes);
}

TEST(UserChanges, OnlyMovedBarsAreWritten) {
    const auto manager = Compiled();
    BarPlacement place = BarPlacement::Parse("TopDock;0;1");
    place.dock = "LeftDock";
    manager->Place("Window"_id, {LayoutType::ToolBar, "Bar"_id, place.ToText()});
    EXPECT_THAT(WriteUserChanges(*manager), HasSubstr("crc32(\"toolbar\") [Bar] linked to \"LeftDock;0;1;"));
    const auto window = manager->FindLayoutCollection("Window"_id);
    // Entry 1 is still Bar: a moved bar keeps its position in the list, behind Menu.
    EXPECT_EQ(BarPlacement::Parse(window->entries[1].placement), place);

    // The built-in placement is no difference, so the whole collection is left out of the text.
    manager->Place("Window"_id, {LayoutType::ToolBar, "Bar"_id, "TopDock;0;1"});
    EXPECT_EQ(WriteUserChanges(*manager).find("layout collection"), std::string::npos);
}

TEST(UserChanges, ATextThatWouldTakeTooLongIsRefused) {
    std::string includes;
    // Every include is answered with this whole text again. The other two texts are 2000 plus
    // signs and 600,000 blanks, which are refused although they declare nothing.
    for (int i = 0; i < 150; ++i) includes += "include \"self\"\n";
    for (const std::string& text : {includes, std::string(2000, '+'), std::string(600'000, ' ')})
        EXPECT_FALSE(Compiled()->CompileUser(text, [&](std::string_view) { return std::optional(text); }))
            << text.substr(0, 20);
}

TEST(UserChanges, ABrokenFileIsPutAsideAndTheUserTold) {
    const TestFolder folder;
    PlainFiles files;
    TakeNotices();
    ASSERT_TRUE(files.Replace(folder / "kvuser.DEF", "update property layout ["));
    const auto manager = Compiled();
    UserDefinitionsFile file(*manager, files, folder.Path());
    // Loading succeeds although the text breaks off. The file is gone from its name afterwards,
    // and a notice tells the user, so the Store below writes a new one.
    ASSERT_TRUE(file.Load());
    EXPECT_FALSE(exists(folder / "kvuser.DEF"));
    EXPECT_THAT(TakeNotices(), ElementsAre(HasSubstr("kvuser.DEF")));

    manager->User().toolbarCaptions = true;
    ASSERT_TRUE(file.Store());
    const auto next = Compiled();
    ASSERT_TRUE(UserDefinitionsFile(*next, files, folder.Path()).Load());
    EXPECT_TRUE(next->User().toolbarCaptions);
}

TEST(UserChanges, OwnCollectionsAndIncludesOutliveAChange) {
    const TestFolder place;
    const std::filesystem::path folder = place / "data";
    ASSERT_TRUE(create_directory(folder));
    PlainFiles files;
    // This edit would remove Open from Bar. Open is still there after loading, so neither the path
    // out of the folder nor the link inside it has been followed.
    ASSERT_TRUE(files.Replace(place / "outside.def", "update property layout Bar { select first delete }"));
    create_symlink(place / "outside.def", folder / "link.def");
    const std::string own = "property collection Own { property Bell caption \"Bell\" trigger }";
    // Neither the includes that bring nothing nor the comment left open at the end may keep the
    // file from loading.
    ASSERT_TRUE(files.Replace(
        folder / "kvuser.DEF",
        "include \"more.def\" include \"../outside.def\" include \"link.def\" include \"gone.def\"\n" + own +
            " /* end"));
    ASSERT_TRUE(files.Replace(folder / "more.def",
                              "update property layout Menu { select [Window].[More] delete }\n"
                              "update property layout Bar { select last insert item Own.Bell }"));
    const auto load = [&](TPropertyManager& manager) {
        UserDefinitionsFile file(manager, files, folder);
        EXPECT_TRUE(file.Load());
        EXPECT_TRUE(manager.FindCollection("Own"_id));
        return file;
    };
    const auto first = Compiled();
    UserDefinitionsFile file = load(*first);
    EXPECT_EQ(Outline(*first, "Bar"_id), "Open Save Bell");
    EXPECT_EQ(Outline(*first, "Menu"_id).find("More"), std::string::npos);
    // This edit came from more.def and not from the main file. Its removal has to last although
    // the include stays and is read again.
    first->User().edits.erase("Menu"_id);
    ASSERT_TRUE(file.Store());
    // The includes remain, even the one without a file, and so does the text of the user's own
    // collection. Bell in brackets would mean that the edit of Bar had been copied here from
    // more.def.
    EXPECT_THAT(*files.Read(folder / "kvuser.DEF"),
                AllOf(HasSubstr("include \"more.def\""), HasSubstr("include \"gone.def\""), HasSubstr(own),
                      Not(HasSubstr("[Bell]"))));

    const auto second = Compiled();
    load(*second);
    EXPECT_EQ(Outline(*second, "Bar"_id), "Open Save Bell");
    EXPECT_NE(Outline(*second, "Menu"_id).find("More"), std::string::npos);
}

TEST(UserChanges, OwnLayoutsKeepTheirTagsAndNameWhatIsMissing) {
    const auto first = Compiled();
    // Gone is reported but does not make the compilation fail.
    ASSERT_TRUE(first->CompileUser(R"(property layout Own type crc32("toolbar") {
        use Window item Open popup Menu help context 12 popup trigger Window.Save item Gone })"));
    EXPECT_THAT(first->Messages(), ElementsAre(HasSubstr("Gone")));
    EXPECT_THAT(WriteUserChanges(*first), AllOf(HasSubstr("popup [Menu]"), HasSubstr("help context 12"),
                                                HasSubstr("popup trigger [Window].[Save]")));
}

TEST(LayoutEditor, ChangesEachOccurrenceOfACommandSeparately) {
    const auto manager = Compiled();
    LayoutEditor editor(*manager, "Menu"_id);
    const NodePath inFile{0, 0}, inMore{2, 0};
    // The copy lands at {2, 2}, behind Ring. More then holds Open twice under one reference, so
    // only the occurrence tells the two apart. The paths {0, 0} and {2, 0} stay valid.
    const NodePath inserted = editor.InsertAfter({2, 1}, editor.Layout().At(inFile));
    const std::pair<NodePath, const char*> renames[] = {
        {inFile, "first"}, {inserted, "new"}, {inMore, "second"}, {inFile, "first again"}};
    for (const auto& [place, caption] : renames) {
        ItemAttributes attributes = editor.Layout().At(place).attributes;
        attributes.tag.caption = {GuiText::Kind::Literal, caption};
        editor.SetAttributes(place, attributes);
    }
    editor.StoreIn(*manager);
    TPropertyLayout layout = *manager->GetLayout("Menu"_id);
    EXPECT_EQ(layout.At(inFile).attributes.tag.Caption(), "first again");
    EXPECT_EQ(layout.At(inMore).attributes.tag.Caption(), "second");
    EXPECT_EQ(layout.At(inserted).attributes.tag.Caption(), "new");
}

}
}
