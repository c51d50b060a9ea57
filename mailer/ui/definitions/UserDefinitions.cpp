/*
 * Turns the user's changes in the property manager back into definition text, and keeps that text
 * in a file of the data folder. Load() hands the file's text to CompileUser, which fills the
 * manager; Store() goes the other way, from WriteUserChanges through a trial parse to replacing
 * the file. The writer has to produce what the scanner and parser read back to the same values, so
 * a change to the language's syntax concerns both sides. The two directions share loaded_: after a
 * failed read of the current file, Store() writes nothing.
 */
#include "ui/definitions/UserDefinitions.h"

#include <algorithm>
#include <limits>

#include "core/Ascii.h"
#include "core/DataFiles.h"
#include "core/FileNames.h"
#include "core/Log.h"
#include "core/Product.h"

namespace mailer {
namespace {

// Inverse of the scanner's string rule: a"b becomes "a\"b". Line ends turn into spaces, because
// the scanner complains about a line end inside a string and CheckText() refuses a text with any
// complaint.
std::string Quoted(std::string_view text) {
    std::string quoted = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c == '\n' || c == '\r' ? ' ' : c;
    }
    return quoted + '"';
}

// Collects the text of one or more statements. It keeps a reference to the name cache, which must
// outlive it, and the ids that it writes by name are looked up there.
class Writer {
public:
    explicit Writer(const TIdentCache& names) : names_(names) {}

    std::string Take() { return std::move(text_); }
    void Raw(std::string_view statement) { text_ += statement; }

    void Line(int indent, std::string_view line) {
        text_.append(static_cast<std::size_t>(indent) * 2, ' ');
        text_ += line;
        text_ += "\r\n";
    }
    void Option(std::string_view key, std::string_view value) {
        Line(0, "user context crc32(" + Quoted(key) + ") " + Quoted(value));
    }
    // The brackets let a layout or item have the name of a keyword, since the scanner takes a
    // bracketed name as an identifier in any case.
    std::string Name(NameId id) const { return "[" + names_.NameOf(id) + "]"; }
    std::string Hash(NameId id) const { return "crc32(" + Quoted(names_.NameOf(id)) + ")"; }

    void Layout(const TPropertyLayout& layout) {
        std::string head = "property layout " + Name(layout.id) + " type " + Hash(layout.type);
        if (layout.caption.IsSet()) head += " caption " + Text(layout.caption);
        Line(0, head);
        Line(0, "{");
        for (const LayoutNode& node : layout.nodes) Node(node, 1);
        Line(0, "}");
    }

    void Edits(const TPropertyLayoutMod& edits) {
        Line(0, "update property layout " + Name(edits.layout));
        Line(0, "{");
        for (const LayoutStep& step : edits.steps) Step(step);
        Line(0, "}");
    }

    void Placements(const TLayoutCollection& placements) {
        Line(0, "layout collection " + Name(placements.id));
        Line(0, "{");
        for (const auto& entry : placements.entries)
            Line(1, Hash(entry.type) + " " + Name(entry.layout) + " linked to " + Quoted(entry.placement));
        Line(0, "}");
    }

private:
    // Named and language texts go out without quotes, as the argument of str() or lng(). Only
    // literal text is escaped by Quoted().
    static std::string Text(const GuiText& text) {
        switch (text.kind) {
            case GuiText::Kind::Named:
                return "str(" + text.text + ")";
            case GuiText::Kind::Language:
                return "lng(" + text.text + ")";
            default:
                return Quoted(text.text);
        }
    }
    // A hash above the language's numbers is written by its name.
    std::string Number(PropertyValue value) const {
        // The scanner reads integers of 32 bits and would turn 3000000000 into 0, so such a value
        // is written as crc32("...") with its name. Values up to 2147483647 are written as digits,
        // also when they are hashes.
        return value > std::numeric_limits<std::int32_t>::max() ? Hash(static_cast<NameId>(value))
                                                                : std::to_string(value);
    }
    // A reference without a collection is written as the item alone, [Item] instead of
    // [Collection].[Item].
    std::string Reference(const ItemReference& reference) const {
        return (reference.collection ? Name(reference.collection) + "." : "") + Name(reference.item);
    }
    static std::string_view Mark(LayoutNode::Kind kind) {
        switch (kind) {
            case LayoutNode::Kind::Tab:
                return "<tab>";
            case LayoutNode::Kind::Break:
                return "<br>";
            case LayoutNode::Kind::NoBreak:
                return "<nobr>";
            default:
                return "<hr>";
        }
    }

    // Writes only what is set: zero, unset or false gives no line. The lines follow their node or
    // "update" line and come before the brace that opens a submenu.
    void Attributes(const ItemAttributes& attributes, int indent) {
        const TGuiTag& tag = attributes.tag;
        if (tag.caption.IsSet()) Line(indent, "caption " + Text(tag.caption));
        if (tag.menuCaption.IsSet()) Line(indent, "menu caption " + Text(tag.menuCaption));
        if (tag.hint.IsSet()) Line(indent, "hint " + Text(tag.hint));
        // 0 means that no image is given and writes nothing, while kNoImage is an explicit choice
        // and has to be written as "image none".
        if (tag.image)
            Line(indent, tag.image == TGuiTag::kNoImage ? "image none" : "image " + Name(tag.image));
        if (tag.popup) Line(indent, "popup " + Name(tag.popup));
        if (tag.helpContext) Line(indent, "help context " + std::to_string(tag.helpContext));
        if (attributes.popupTrigger.item) Line(indent, "popup trigger " + Reference(attributes.popupTrigger));
        if (attributes.noShortcut) Line(indent, "shortcut none");
        for (const std::string& shortcut : attributes.shortcuts) Line(indent, "shortcut " + Quoted(shortcut));
        if (attributes.hidden) Line(indent, "hidden");
        if (attributes.isDefault) Line(indent, "default");
        if (attributes.combo) Line(indent, "combo");
        if (attributes.value) Line(indent, "value " + Number(*attributes.value));
    }

    // Writes a node and, for submenus, everything below it, one indent deeper each time. Marks and
    // system items end early, without attributes. A submenu gets its braces even if it has no
    // children.
    void Node(const LayoutNode& node, int indent) {
        if (node.IsMark()) return Line(indent, Mark(node.kind));
        if (node.kind == LayoutNode::Kind::System)
            return Line(indent, "system item " + Name(node.reference.item));
        const bool isSubmenu = node.kind != LayoutNode::Kind::Item;
        const std::string_view word = !isSubmenu                             ? "item "
                                      : node.kind == LayoutNode::Kind::Combo ? "container combo "
                                                                             : "container item ";
        Line(indent, std::string(word) + Reference(node.reference));
        Attributes(node.attributes, indent + 1);
        if (!isSubmenu) return;
        Line(indent, "{");
        for (const LayoutNode& child : node.children) Node(child, indent + 1);
        Line(indent, "}");
    }

    std::string Address(const NodeAddress& address) const {
        std::vector<std::string> steps;
        // The address is stored in the reverse of the written order: the steps [A], [B] become
        // "[B] in [A]".
        for (auto step = address.rbegin(); step != address.rend(); ++step) {
            if (step->kind == AddressStep::Kind::First || step->kind == AddressStep::Kind::Last) {
                steps.push_back(step->kind == AddressStep::Kind::First ? "first" : "last");
                continue;
            }
            std::string text = step->kind == AddressStep::Kind::Mark ? "<hr>" : Reference(step->reference);
            // The value comes before the occurrence, and an occurrence of 0 is left out: value 3
            // and occurrence 2 give "[Item] value 3 2".
            if (step->value) text += " value " + Number(*step->value);
            if (step->occurrence) text += " " + std::to_string(step->occurrence);
            steps.push_back(std::move(text));
        }
        return Join(steps, " in ");
    }

    // Only "select" writes an address. The other steps are written without one, so they must stay
    // in their stored order behind it.
    void Step(const LayoutStep& step) {
        switch (step.kind) {
            case LayoutStep::Kind::Select:
                return Line(1, "select " + Address(step.address));
            case LayoutStep::Kind::Insert:
                Line(1, "insert");
                return Node(step.node, 2);
            case LayoutStep::Kind::InsertInto:
                Line(1, "insert into");
                return Node(step.node, 2);
            case LayoutStep::Kind::Delete:
                return Line(1, "delete");
            case LayoutStep::Kind::Move:
                return Line(1, "move " + std::to_string(step.distance));
            case LayoutStep::Kind::Update:
                if (step.node.attributes == ItemAttributes())
                    return; // without attributes there is nothing to write
                Line(1, "update");
                return Attributes(step.node.attributes, 2);
        }
    }

    const TIdentCache& names_;
    std::string text_;
};

// Gives each statement a string of its own, so that WriteUserChanges() can compare the user's
// statements with the included ones one by one. Layouts come first, then edits, then placements,
// each sorted by id.
std::vector<std::string> StatementsOf(const UserChanges& changes, const TIdentCache& names) {
    std::vector<std::string> statements;
    const auto add = [&](const auto& write) {
        Writer writer(names);
        write(writer);
        statements.push_back(writer.Take());
    };
    for (const auto& [id, layout] : changes.layouts) add([&](Writer& writer) { writer.Layout(layout); });
    for (const auto& [id, edits] : changes.edits) add([&](Writer& writer) { writer.Edits(edits); });
    for (const auto& [id, placements] : changes.placements)
        add([&](Writer& writer) { writer.Placements(placements); });
    return statements;
}

// Parses the text as a trial, with a name cache of its own so that the program's names stay
// untouched. Even a message that a normal load would pass over counts as a failure here. This
// checks the syntax only, not whether the items referred to exist.
Status CheckText(const std::string& text) {
    TIdentCache names;
    std::vector<std::string> messages;
    // Includes are answered with a blank source, so that their content or absence has no influence
    // on the check of the user's own text.
    const auto read = [&](std::string_view name) { return std::optional(name == "user" ? text : " "); };
    const auto statements = ParseDefinitions("user", read, names, messages);
    if (!statements) return statements.error();
    if (!messages.empty()) return Error(ErrorKind::Invalid, messages.front());
    return {};
}

}

std::string WriteUserChanges(const TPropertyManager& manager) {
    const UserChanges &changes = manager.User(), &included = manager.GetUserSource().included;
    Writer writer(manager.Names());
    // Includes go first, so that the user's own statements follow those that the included sources
    // bring.
    for (const std::string& name : manager.GetUserSource().includes)
        writer.Line(0, "include " + Quoted(name));
    writer.Option("version", kProductVersion);
    writer.Option("theme", changes.theme);
    constexpr std::pair<std::string_view, bool UserChanges::*> kOptions[] = {
        {"ToolbarCaptionMode", &UserChanges::toolbarCaptions},
        {"SimpleShortcutAssign", &UserChanges::simpleShortcutAssign},
        {"SimpleToolbarIcons", &UserChanges::simpleToolbarIcons}};
    for (const auto& [key, option] : kOptions)
        if (changes.*option || included.*option) writer.Option(key, changes.*option ? "1" : "0");
    for (const std::string& collection : manager.GetUserSource().collections) writer.Line(0, collection);

    // What an included source still brings is not repeated, so that changes to that source have their effect.
    const std::vector<std::string> known = StatementsOf(included, manager.Names());
    for (const std::string& statement : StatementsOf(changes, manager.Names()))
        if (std::ranges::count(known, statement) == 0) writer.Raw(statement);
    // Edits that an include brings but the user no longer has get an update block without steps.
    // Without it, nothing in the stored text would show that they were dropped.
    for (const auto& [id, edits] : included.edits)
        if (!changes.edits.contains(id)) writer.Edits({.layout = id});
    return writer.Take();
}

// The file name depends on whether the data files are enciphered. Where it differs from
// PlainPath(), Load() can take over a plain file.
std::filesystem::path UserDefinitionsFile::Path() const {
    return folder_ / DataFiles::UserDefinitions.Name(files_.Enciphered());
}
std::filesystem::path UserDefinitionsFile::PlainPath() const {
    return folder_ / DataFiles::UserDefinitions.plain;
}

// Included sources are files that the user has written, so they are usually plain. Only those in the data
// folder are read, also if a symbolic link there leads elsewhere.
std::optional<std::string> UserDefinitionsFile::ReadInclude(std::string_view name) const {
    // The name must be a bare file name: "sub/a" fails because its last part is "a". "." and ".."
    // equal their own last part and need a test of their own.
    if (std::filesystem::path(name).filename() != name || name == "." || name == ".." ||
        !LiesIn(folder_, folder_ / name))
        return std::nullopt;
    auto text = files_.Read(folder_ / name);
    if (!text && files_.Enciphered()) text = PlainFiles().Read(folder_ / name);
    return text ? std::optional(std::move(*text)) : std::nullopt;
}

Status UserDefinitionsFile::Load() {
    const auto include = [&](std::string_view name) { return ReadInclude(name); };
    // More than a check: a text that compiles has replaced the user's definitions in the manager
    // by the time this returns true.
    const auto accept = [&](std::string_view text) { return bool(manager_.CompileUser(text, include)); };
    // The plain file counts only as long as the file at Path() does not exist. Once that one is
    // there, it alone is read.
    const bool takeOver = Path() != PlainPath() && !exists(Path()) && exists(PlainPath());
    if (!takeOver) {
        const auto text = files_.ReadOrRecover(Path(), accept);
        loaded_ = text ? Status() : Status(text.error());
        return loaded_;
    }
    PlainFiles plain;
    const auto text = plain.ReadOrRecover(PlainPath(), accept);
    // With an unreadable or empty plain file nothing is stored, and the plain file stays where it
    // is.
    if (!text || text->empty()) return text ? Status() : Status(text.error());
    if (const Status stored = Store(); !stored) return stored;
    // The new file must be readable before the plain one is removed. On an error in storing or
    // reading back, the plain file remains.
    const auto check = files_.Read(Path());
    if (!check) return check.error();
    std::error_code ignored; // tried again at the next start
    std::filesystem::remove(PlainPath(), ignored);
    return {};
}

Status UserDefinitionsFile::Store() {
    // After a failed read the manager doesn't hold the content of the file, and storing would
    // overwrite that content with less.
    if (!loaded_) return loaded_;
    const std::string text = WriteUserChanges(manager_);
    // The text is tried before the file is touched, so a text that could not be read back leaves
    // the previous file in place.
    if (const Status readable = CheckText(text); !readable) {
        LogError("GUIDEF", "own text refused: " + readable.error().text);
        return readable;
    }
    return files_.Replace(Path(), text);
}

}
