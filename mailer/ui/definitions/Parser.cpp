/*
 * Reads definition sources by recursive descent with one token of lookahead and turns them into a
 * flat list of statements. Each rule expects its first unread token in token_ and leaves the one
 * after its own text there. Included sources get a parser of their own, but share the statements,
 * messages and counters of one Parse. A syntax error is written to the messages and then thrown,
 * which ends the whole parse, includes and all; an include that cannot be read only leaves a
 * message.
 */
#include <algorithm>
#include <initializer_list>

#include "ui/definitions/Scanner.h"
#include "ui/definitions/Source.h"

namespace mailer {
namespace {

using Kind = DefinitionToken::Kind;

// Nested containers. Real menus are never as deep as this.
constexpr int kMaxDepth = 100;
// The user's file may come from somebody else's backup. These limits keep it from blocking every start.
constexpr std::size_t kMaxText = 500'000;
// Counted over the whole parse, not by nesting: the hundredth include is still read, the next one
// is a syntax error.
constexpr int kMaxIncludes = 100;
constexpr std::size_t kMaxMessages = 1000;

// Carries no text, because whoever throws it has just added the message.
struct SyntaxError {};

// Shared by a source and the ones it includes.
struct Parse {
    // The references belong to the caller of ParseDefinitions() and are used only during that
    // call.
    const SourceReader& readSource;
    TIdentCache& names;
    std::vector<std::string>& messages;
    std::vector<std::string> open; // the sources being read, outermost first
    std::vector<DefinitionStatement> statements;
    int includes = 0;

    // Gives messages such as "name(12): syntax error", with the innermost open source. The scanner
    // reports through here too, so the exception may pass through it. Messages already in the
    // caller's list count towards the limit.
    void Complain(int line, std::string_view what) {
        messages.push_back(open.back() + "(" + std::to_string(line) + "): " + std::string(what));
        if (messages.size() > kMaxMessages) throw SyntaxError();
    }
};

// One function for each rule of the grammar.
class Parser {
public:
    Parser(Parse& parse, std::string_view text)
        : parse_(parse),
          scanner_(text, [&parse](int line, std::string_view what) { parse.Complain(line, what); }) {
        // The size is checked before the first token is scanned. The text is only viewed, so it
        // must outlive the parser.
        if (text.size() > kMaxText) Fail();
        Advance();
    }

    void Source() {
        while (token_.kind != Kind::End) TopStatement();
    }

private:
    void Advance() { token_ = scanner_.Next(); }
    // Brackets, commas and marks such as "<hr>" are matched here too, so they must arrive as
    // keyword tokens. An identifier with the same spelling does not match.
    bool At(std::string_view keyword) const { return token_.kind == Kind::Keyword && token_.text == keyword; }
    // Consumes the token only if it matches, so a chain of calls can try one alternative after the
    // other.
    bool Skip(std::string_view keyword) {
        if (!At(keyword)) return false;
        Advance();
        return true;
    }
    [[noreturn]] void Fail() {
        parse_.Complain(token_.line, "syntax error");
        throw SyntaxError();
    }
    void Expect(std::initializer_list<std::string_view> keywords) {
        for (const std::string_view keyword : keywords)
            if (!Skip(keyword)) Fail();
    }
    std::string TakeText(Kind kind) {
        if (token_.kind != kind) Fail();
        // The text is taken out first, since Advance() overwrites the token.
        std::string text = std::move(token_.text);
        Advance();
        return text;
    }
    std::string String() { return TakeText(Kind::String); }
    NameId Name() { return parse_.names.RegisterName(TakeText(Kind::Identifier)); }
    std::int32_t Integer() {
        // Read before TakeText() moves on; if the token is no integer, TakeText() throws and the
        // number is not used.
        const std::int32_t number = token_.number;
        TakeText(Kind::Integer);
        return number;
    }
    bool AtNumber() const { return token_.kind == Kind::Integer || At("crc32"); }
    // A number may be written as crc32("name"), which stands for the id of that name.
    PropertyValue Number() {
        if (!Skip("crc32")) return Integer();
        Expect({"("});
        const NameId id = parse_.names.RegisterName(String());
        Expect({")"});
        return id;
    }
    NameId NumberAsId() { return static_cast<NameId>(Number()); }
    // Whether the first name is a collection shows only at the dot: "a" gives {default, a}, while
    // "a.b" first gives the same and is then turned into {a, b}.
    ItemReference Reference() {
        ItemReference reference{defaultCollection_, Name()};
        if (Skip(".")) reference = {reference.item, Name()};
        return reference;
    }

    GuiText Text() {
        if (token_.kind == Kind::String) return {GuiText::Kind::Literal, String()};
        // Language is only assumed here; if neither word follows, the next line fails.
        const auto kind = At("str") ? GuiText::Kind::Named : GuiText::Kind::Language;
        if (!Skip("str") && !Skip("lng")) Fail();
        Expect({"("});
        GuiText text{kind, TakeText(Kind::Identifier)};
        parse_.names.RegisterName(text.text);
        Expect({")"});
        return text;
    }

    // Returns false without consuming anything if no attribute starts here, so that callers can go
    // on with what may follow. A repeated attribute replaces the earlier one.
    bool TagAttribute(TGuiTag& tag) {
        if (Skip("caption")) {
            tag.caption = Text();
        } else if (Skip("menu")) {
            Expect({"caption"});
            tag.menuCaption = Text();
        } else if (Skip("hint")) {
            tag.hint = Text();
        } else if (Skip("image")) {
            // "none" is stored as a value of its own, so that it differs from an image that was
            // not given.
            tag.image = Skip("none") ? TGuiTag::kNoImage : Name();
        } else if (Skip("popup")) {
            tag.popup = Name();
        } else if (Skip("help")) {
            Expect({"context"});
            tag.helpContext = Integer();
        } else {
            return false;
        }
        return true;
    }

    // Items come here for "popup" before TagAttribute() sees the word, because only they also know
    // a trigger.
    void Popup(ItemAttributes& attributes) {
        if (Skip("trigger"))
            attributes.popupTrigger = Reference();
        else
            attributes.tag.popup = Name();
    }
    void Shortcut(ItemAttributes& attributes) {
        // Each shortcut is added to the list, and the last one decides the flag: after "shortcut
        // none" a further shortcut "F5" clears it again.
        attributes.noShortcut = Skip("none");
        if (!attributes.noShortcut) attributes.shortcuts.push_back(String());
    }
    bool OneItemAttribute(ItemAttributes& attributes) {
        if (Skip("popup"))
            Popup(attributes);
        else if (Skip("shortcut"))
            Shortcut(attributes);
        else if (Skip("hidden"))
            attributes.hidden = true;
        else if (Skip("default"))
            attributes.isDefault = true;
        else if (Skip("combo"))
            attributes.combo = true;
        else if (Skip("value"))
            attributes.value = Number();
        else
            return TagAttribute(attributes.tag);
        return true;
    }
    // How many there were.
    int Attributes(ItemAttributes& attributes) {
        // Callers use the count where attributes are required: a value in a list or an update
        // without one is a syntax error.
        int count = 0;
        while (OneItemAttribute(attributes)) ++count;
        return count;
    }

    SelectionList ValueList() {
        SelectionList list;
        Expect({"{"});
        while (!Skip("}")) {
            SelectionList::Entry& entry = list.entries.emplace_back();
            // An entry of this form holds only the query; it has neither a value nor attributes.
            if (Skip("integer")) {
                Expect({"dynamic", "query"});
                entry.query = Name();
                continue;
            }
            entry.value = Number();
            if (Attributes(entry.attributes) == 0) Fail();
        }
        return list;
    }

    // "need restart" is accepted but leaves nothing in the definition. Like TagAttribute(), this
    // returns false with nothing consumed when the attributes end.
    bool PropertyAttribute(PropertyDefinition& property) {
        if (Skip("need"))
            Expect({"restart"});
        else if (Skip("never")) {
            Expect({"change"});
            property.changeMode = ChangeMode::Never;
        } else if (Skip("always")) {
            Expect({"change"});
            property.changeMode = ChangeMode::Always;
        } else if (Skip("group")) {
            property.groups.push_back(Name());
        } else {
            return TagAttribute(property.tag);
        }
        return true;
    }
    void PropertyType(PropertyDefinition& property) {
        static constexpr std::pair<std::string_view, ValueKind> kTypes[] = {
            {"boolean", ValueKind::Boolean}, {"integer", ValueKind::Integer}, {"string", ValueKind::String},
            {"trigger", ValueKind::Trigger}, {"font", ValueKind::Font},       {"color", ValueKind::Color}};
        for (const auto& [word, kind] : kTypes) {
            if (!Skip(word)) continue;
            property.kind = kind;
            return;
        }
        // What is not a simple type must be a selection. Its values either follow in braces or are
        // named by the id of a set, which ListOf() looks up later.
        Expect({"select"});
        property.kind = Skip("multiple") ? ValueKind::MultiSelect : ValueKind::Select;
        Expect({"from"});
        if (At("{"))
            property.list = ValueList();
        else
            property.listId = Name();
    }
    // A default that does not suit the kind is accepted and has no effect.
    void PropertyDefault(PropertyDefinition& property) {
        const bool isSelect = property.kind == ValueKind::Select || property.kind == ValueKind::MultiSelect;
        if (AtNumber()) {
            const PropertyValue value = Number();
            if (isSelect || property.kind == ValueKind::Integer) property.defaultValue = value;
        } else if (token_.kind == Kind::String) {
            std::string text = String();
            if (property.kind == ValueKind::String) property.defaultValue = std::move(text);
        } else if (At("checked") || At("unchecked")) {
            // The word has to be compared before Advance() replaces it.
            if (property.kind == ValueKind::Boolean) property.defaultValue = At("checked");
            Advance();
        } else {
            Expect({"rgb", "("});
            Integer();
            Expect({","});
            Integer();
            Expect({","});
            Integer();
            Expect({")"});
        }
    }
    void Property(CollectionDefinition& collection) {
        if (Skip("group")) {
            // Goes straight to the statements, while the collection is added only at its closing
            // brace. The group therefore comes before the collection that contains it.
            parse_.statements.push_back(PropertyGroup{Name(), Captions()});
            return;
        }
        PropertyDefinition property;
        property.id = Name();
        while (PropertyAttribute(property)) continue;
        PropertyType(property);
        if (Skip("default")) PropertyDefault(property);
        // A property defined again in the same collection replaces the earlier one and moves to
        // the end.
        std::erase_if(collection.properties, [&](const auto& other) { return other.id == property.id; });
        collection.properties.push_back(std::move(property));
    }

    void Item(CollectionDefinition& collection) {
        ItemDefinition item;
        item.id = Name();
        const int count = Attributes(item.attributes);
        // "capture control" is accepted only after at least one attribute; without any, the item
        // must be linked to a property.
        if (count > 0 && Skip("capture")) {
            Expect({"control"});
            item.control = TakeText(Kind::Identifier);
        } else {
            Expect({"linked", "to"});
            item.property = Name();
            if (Skip(":"))
                item.subValue = Name();
            else if (Skip("with"))
                Parameters(item);
        }
        // std::move() alone moves nothing, so item.id is still intact as the key. A later item
        // with the same id replaces the earlier one.
        collection.items[item.id] = std::move(item);
    }
    // Only the first parameter was ever given to anybody.
    void Parameters(ItemDefinition& item) {
        do {
            if (Skip("tag")) {
                Expect({"("});
                Integer();
                Expect({")"});
            } else {
                const PropertyValue value = Number();
                // Tags do not count as the first: "with tag(1), 5, 7" keeps 5.
                if (!item.with) item.with = value;
            }
        } while (Skip(","));
    }

    // The only thing a rule leaves in the collection is a property rejected by a rule without a
    // name. The rest is read to get past it, though its names are still registered.
    void Rule(CollectionDefinition& collection) {
        const bool isNamed = token_.kind == Kind::Identifier;
        if (isNamed) Name();
        for (;;) {
            if (Skip("enable") || Skip("disable")) {
                while (token_.kind == Kind::Identifier) Name();
            } else if (Skip("value")) {
                const bool rejects = Skip("reject");
                if (!rejects) Expect({"mask"});
                const NameId property = Name();
                if (rejects && !isNamed) collection.rejected.push_back(property);
                if (!rejects) {
                    Expect({"with"});
                    Conditions();
                }
            } else {
                break;
            }
        }
        while (Skip("when")) Conditions();
    }
    // Read and passed over: they have no effect in this language's rules.
    void Conditions() {
        // Accepts "checked" or "unchecked" alone, "name is not checked" and "name not in range 1
        // .. 5", the "not" being optional in both.
        Expect({"{"});
        while (!Skip("}")) {
            if (Skip("checked") || Skip("unchecked")) continue;
            Name();
            if (Skip("is")) {
                Skip("not");
                Expect({"checked"});
                continue;
            }
            Skip("not");
            Expect({"in", "range"});
            Integer();
            Expect({".."});
            Integer();
        }
    }

    // Of several captions the last one counts; without any the text stays unset.
    GuiText Captions() {
        GuiText caption;
        while (Skip("caption")) caption = Text();
        return caption;
    }
    void Option() {
        Expect({"context"});
        const NameId key = NumberAsId();
        parse_.statements.push_back(UserOption{key, String()});
    }
    void Collection(std::size_t begin) {
        CollectionDefinition collection;
        collection.begin = begin;
        collection.id = Name();
        collection.caption = Captions();
        // Set before the body is read, because a popup trigger inside it may name an item without
        // its collection.
        defaultCollection_ = collection.id;
        Expect({"{"});
        // The closing brace is only looked at, not skipped, so that it is still the current token
        // when its end is taken below.
        while (!At("}")) {
            if (Skip("property")) {
                Property(collection);
            } else if (Skip("item")) {
                Item(collection);
            } else if (Skip("rule")) {
                Rule(collection);
            } else if (Skip("user")) {
                Option();
            } else {
                Expect({"select", "value", "set"});
                const NameId id = Name();
                // Sets with the same name in one collection are joined, in the order of the
                // source.
                auto& entries = collection.lists[id].entries;
                for (auto& entry : ValueList().entries) entries.push_back(std::move(entry));
            }
        }
        // Must be taken before Advance(), which moves the scanner on. From begin to end is the
        // statement's whole text, from its first keyword to the closing brace.
        collection.end = scanner_.TokenEnd();
        Advance();
        parse_.statements.push_back(std::move(collection));
    }

    // Sets the kind only if there is a mark, so the caller's value stays otherwise.
    bool Mark(LayoutNode::Kind& kind) {
        static constexpr std::pair<std::string_view, LayoutNode::Kind> kMarks[] = {
            {"<hr>", LayoutNode::Kind::Separator},
            {"<tab>", LayoutNode::Kind::Tab},
            {"<br>", LayoutNode::Kind::Break},
            {"<nobr>", LayoutNode::Kind::NoBreak}};
        for (const auto& [word, mark] : kMarks) {
            if (!Skip(word)) continue;
            kind = mark;
            return true;
        }
        return false;
    }
    // False if there is no layout element here.
    bool LayoutElement(std::vector<LayoutNode>& nodes, int depth) {
        // Bounds the recursion. The hundredth nested container, at depth 99, can still be read;
        // one more calls this with 101 for its contents and fails even if it is empty.
        if (depth > kMaxDepth) Fail();
        LayoutNode node;
        if (Skip("use")) {
            // Adds no node, but returns true so that the caller's loop goes on. The collection
            // stays in force past the end of the surrounding container, until the next "use" or
            // the next statement that sets it.
            defaultCollection_ = Name();
            return true;
        }
        if (Mark(node.kind)) {
        } else if (Skip("item")) {
            node.reference = Reference();
            Attributes(node.attributes);
        } else if (Skip("system")) {
            Expect({"item"});
            node.kind = LayoutNode::Kind::System;
            node.reference.item = Name();
        } else if (Skip("container")) {
            // Either "container combo" or "container item"; both are followed by a reference,
            // attributes and a body in braces, which may be empty.
            node.kind = Skip("combo") ? LayoutNode::Kind::Combo : LayoutNode::Kind::Container;
            if (node.kind == LayoutNode::Kind::Container) Expect({"item"});
            node.reference = Reference();
            Attributes(node.attributes);
            Expect({"{"});
            while (LayoutElement(node.children, depth + 1)) continue;
            Expect({"}"});
        } else {
            return false;
        }
        nodes.push_back(std::move(node));
        return true;
    }
    void Layout() {
        TPropertyLayout layout;
        layout.id = Name();
        for (;;) {
            if (Skip("type"))
                layout.type = NumberAsId();
            else if (Skip("caption"))
                layout.caption = Text();
            else
                break;
        }
        Expect({"{"});
        // References before the first "use" thus carry collection 0, whatever an earlier statement
        // left here.
        defaultCollection_ = 0;
        while (LayoutElement(layout.nodes, 0)) continue;
        Expect({"}"});
        parse_.statements.push_back(std::move(layout));
    }
    void LayoutCollection() {
        TLayoutCollection collection;
        collection.id = Name();
        if (Skip("caption")) collection.caption = Text();
        Expect({"{"});
        while (!Skip("}")) {
            // Each entry is a type, a layout and, if "linked to" follows, a placement, which stays
            // empty otherwise.
            const NameId type = NumberAsId();
            const NameId layout = Name();
            std::string placement;
            if (Skip("linked")) {
                Expect({"to"});
                placement = String();
            }
            collection.AddItem(type, layout, std::move(placement));
        }
        parse_.statements.push_back(std::move(collection));
    }

    NodeAddress Address() {
        NodeAddress address;
        do {
            AddressStep step;
            LayoutNode::Kind mark;
            if (Skip("first")) {
                step.kind = AddressStep::Kind::First;
            } else if (Skip("last")) {
                step.kind = AddressStep::Kind::Last;
            } else {
                // The address records that a mark is meant, but not which kind.
                if (Mark(mark)) {
                    step.kind = AddressStep::Kind::Mark;
                } else {
                    step.reference = Reference();
                    if (Skip("value")) step.value = Number();
                }
                // A plain number after the element is its occurrence: "a value 5 2" means value 5
                // and occurrence 2, while "a 2" has no value.
                if (token_.kind == Kind::Integer) step.occurrence = Integer();
            }
            // The source names the innermost node first, the address the outermost, so each step
            // goes to the front: "a in b in c" becomes c, b, a.
            address.insert(address.begin(), step);
        } while (Skip("in"));
        return address;
    }
    // An insert with several elements puts each after the one before.
    void Inserts(std::vector<LayoutStep>& steps) {
        auto kind = Skip("into") ? LayoutStep::Kind::InsertInto : LayoutStep::Kind::Insert;
        std::vector<LayoutNode> nodes;
        while (LayoutElement(nodes, 0)) continue;
        for (LayoutNode& node : nodes) {
            LayoutStep& step = steps.emplace_back();
            step.kind = kind;
            step.node = std::move(node);
            // Only the first element can go into the selected node. With "into" and the elements a
            // and b, the steps are InsertInto a and Insert b.
            kind = LayoutStep::Kind::Insert;
        }
    }
    void Update() {
        Expect({"property", "layout"});
        TPropertyLayoutMod update;
        update.layout = Name();
        Expect({"{"});
        defaultCollection_ = 0;
        while (!Skip("}")) {
            // Handled before a step is added, because an insert may yield several steps or none.
            if (Skip("insert")) {
                Inserts(update.steps);
                continue;
            }
            // A new step is a Select by default, so "select" only has to fill in the address.
            LayoutStep& step = update.steps.emplace_back();
            if (Skip("select")) {
                step.address = Address();
            } else if (Skip("delete")) {
                step.kind = LayoutStep::Kind::Delete;
            } else if (Skip("move")) {
                step.kind = LayoutStep::Kind::Move;
                step.distance = Integer();
            } else {
                Expect({"update"});
                step.kind = LayoutStep::Kind::Update;
                if (Attributes(step.node.attributes) == 0) Fail();
            }
        }
        parse_.statements.push_back(std::move(update));
    }

    // The file name stays the current token until the end, so the token after it is scanned, and
    // any complaint about it made, only after the included source is done.
    void Include() {
        if (token_.kind != Kind::String || ++parse_.includes > kMaxIncludes) Fail();
        const std::string name = token_.text;
        // The statements up to the matching SourceInclude without a name come from this source. An
        // empty name gets no such pair, since its start would look like an end.
        if (!name.empty()) parse_.statements.push_back(SourceInclude{name});
        // Only the sources being read now are searched, so a source may be included twice, one
        // after the other, but not from within itself.
        if (std::find(parse_.open.begin(), parse_.open.end(), name) != parse_.open.end()) {
            parse_.messages.push_back("Circular reference is not allowed!");
        } else if (const auto text = parse_.readSource(name); !text || text->empty()) {
            parse_.messages.push_back("Cannot open source file " + name + ".");
        } else {
            // The name must be there before the parser is made, as its constructor already scans a
            // token and may complain. After a syntax error it is not taken off again, because the
            // whole parse ends.
            parse_.open.push_back(name);
            Parser(parse_, *text).Source();
            parse_.open.pop_back();
        }
        if (!name.empty()) parse_.statements.push_back(SourceInclude{});
        Advance();
    }

    void TopStatement() {
        // Taken while the first keyword is still the current token; a collection keeps it as its
        // start.
        const std::size_t begin = scanner_.TokenStart();
        if (Skip("include")) {
            Include();
        } else if (Skip("Qigong")) {
            String();
        } else if (Skip("property")) {
            if (Skip("collection"))
                Collection(begin);
            else if (Skip("layout"))
                Layout();
            else
                Fail();
        } else if (Skip("layout")) {
            Expect({"collection"});
            LayoutCollection();
        } else if (Skip("user")) {
            Option();
        } else if (Skip("select")) { // outside a collection it cannot be referred to
            Expect({"value", "set"});
            Name();
            ValueList();
        } else if (Skip("update")) {
            Update();
        } else {
            Fail();
        }
    }

    Parse& parse_;
    DefinitionScanner scanner_;
    DefinitionToken token_;
    // Belongs to this source alone: an included one starts with 0 and does not change it here.
    NameId defaultCollection_ = 0;
};

}

// Succeeds even with messages, for example about an include that could not be opened, so the
// caller should look at both. After a syntax error the statements read so far are dropped.
Result<std::vector<DefinitionStatement>> ParseDefinitions(std::string_view rootName,
                                                          const SourceReader& readSource, TIdentCache& names,
                                                          std::vector<std::string>& messages) {
    const std::string root(rootName);
    const auto text = readSource(root);
    if (!text || text->empty())
        return Error(ErrorKind::NotFound, messages.emplace_back("Cannot open source file " + root + "."));
    // The root counts as open, so a source that includes it again is reported as circular.
    Parse parse{readSource, names, messages, {root}, {}};
    try {
        Parser(parse, *text).Source();
    } catch (const SyntaxError&) {
        // The last message is the one added just before the throw.
        return Error(ErrorKind::Invalid, messages.back());
    }
    return std::move(parse.statements);
}

// The pointer goes into the collection's own list and holds only until that list changes.
const PropertyDefinition* CollectionDefinition::FindProperty(NameId property) const {
    const auto found = std::find_if(properties.begin(), properties.end(),
                                    [&](const PropertyDefinition& other) { return other.id == property; });
    return found == properties.end() ? nullptr : &*found;
}

const ItemDefinition* CollectionDefinition::FindItem(NameId item) const {
    const auto found = items.find(item);
    return found == items.end() ? nullptr : &found->second;
}

// The id 0 means that the values stand with the property itself. An id without a set in this
// collection also gives the property's own list, which is empty for a property read with an id.
// The reference is into the collection or the property, so both must outlive it.
const SelectionList& CollectionDefinition::ListOf(const PropertyDefinition& property) const {
    const auto found = lists.find(property.listId);
    return property.listId && found != lists.end() ? found->second : property.list;
}

}
