/*
 * Keeps one constant row for each element name and finds rows by name or by tag. The rows tell the
 * tokenizer which open elements a start tag ends, which outer ones are shielded and how content is
 * read. FindTag and InfoOf hand out addresses of the same static rows, so elements can be compared
 * by pointer. Names that share a tag, such as THEAD and TBODY, still have separate rows, and the
 * end tag of one does not close the other.
 */
#include "html/parser/Tags.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"

namespace mailer::html {

namespace {

using enum DisplayKind;
constexpr TagContent kEmpty = TagContent::Empty;
constexpr TagContent kRaw = TagContent::Raw;

// Opening and closing the same context makes neighbours end each other: an H1 start tag ends an
// open P. The tokenizer tests both fields for equality with kInParagraph, so a further bit here
// would stop it from resuming interrupted links or breaking the line at a stray end tag.
constexpr TagInfo Paragraph(std::string_view name, Tag tag, DisplayKind display = Block) {
    return {.name = name, .tag = tag, .display = display, .opens = kInParagraph, .closes = kInParagraph};
}
// A new group also ends what the previous one left open: with TBODY, TR and TD open, a TFOOT start
// tag closes TD, TR and TBODY in turn.
constexpr TagInfo RowGroup(std::string_view name) {
    return {.name = name,
            .tag = Tag::TBody,
            .display = TableBody,
            .opens = kInRowGroup,
            .closes = kInRowGroup | kInRow | kInCell};
}
// Shielding the item context lets lists nest. In a UL inside an LI, the next LI start tag does not
// see the outer item and becomes a child of the inner list.
constexpr TagInfo ListOf(std::string_view name, Tag tag) {
    return {.name = name, .tag = tag, .display = List, .closes = kInParagraph, .shields = kInItem};
}
constexpr TagInfo Cell(std::string_view name, Tag tag) {
    return {.name = name,
            .tag = tag,
            .display = TableCell,
            .opens = kInCell,
            .closes = kInCell,
            .shields = kInItem};
}
// DT and DD share the item context, so each ends the other, along with a P left open inside it.
constexpr TagInfo Definition(std::string_view name, Tag tag) {
    return {.name = name, .tag = tag, .display = Block, .opens = kInItem, .closes = kInItem | kInParagraph};
}

// The rows are in the order of enum Tag, followed by the other names of a tag.
constexpr TagInfo kTags[] = {
    {"$", Tag::Text, Text, kEmpty},
    {"html", Tag::Html, NotDisplayed},
    {"head", Tag::Head, NotDisplayed},
    {"title", Tag::Title, NotDisplayed, kRaw},
    {"meta", Tag::Meta, NotDisplayed, kEmpty},
    {"link", Tag::Link, NotDisplayed, kEmpty},
    {"base", Tag::Base, NotDisplayed, kEmpty},
    {"style", Tag::Style, NotDisplayed, kRaw},
    {"script", Tag::Script, NotDisplayed, kRaw},
    {"noscript", Tag::NoScript, Inline},
    {"body", Tag::Body, Block},
    {"b", Tag::B, Inline},
    {"i", Tag::I, Inline},
    {"u", Tag::U, Inline},
    {"s", Tag::S, Inline},
    {"strike", Tag::Strike, Inline},
    {"strong", Tag::Strong, Inline},
    {"em", Tag::Em, Inline},
    {"dfn", Tag::Dfn, Inline},
    {"big", Tag::Big, Inline},
    {"small", Tag::Small, Inline},
    {"sub", Tag::Sub, Inline},
    {"sup", Tag::Sup, Inline},
    {"tt", Tag::Tt, Inline},
    {"span", Tag::Span, Inline},
    {"font", Tag::Font, Inline},
    {.name = "a", .tag = Tag::A, .display = Inline, .opens = kInLink, .closes = kInLink},
    Paragraph("h1", Tag::H1),
    Paragraph("h2", Tag::H2),
    Paragraph("h3", Tag::H3),
    Paragraph("h4", Tag::H4),
    Paragraph("h5", Tag::H5),
    Paragraph("h6", Tag::H6),
    Paragraph("p", Tag::P),
    {"div", Tag::Div, Block},
    {.name = "center", .tag = Tag::Center, .display = Block, .closes = kInParagraph},
    {.name = "pre", .tag = Tag::Pre, .display = Block, .closes = kInParagraph},
    Paragraph("address", Tag::Address),
    {.name = "blockquote", .tag = Tag::BlockQuote, .display = Block, .shields = kInParagraph},
    {"hr", Tag::Hr, Block, kEmpty},
    {"br", Tag::Br, LineBreak, kEmpty},
    {.name = "dl", .tag = Tag::Dl, .display = Block, .closes = kInParagraph, .shields = kInItem},
    Definition("dt", Tag::Dt),
    Definition("dd", Tag::Dd),
    ListOf("ol", Tag::Ol),
    ListOf("ul", Tag::Ul),
    ListOf("dir", Tag::Dir),
    ListOf("menu", Tag::Menu),
    {.name = "li", .tag = Tag::Li, .display = ListItem, .opens = kInItem, .closes = kInItem},
    {.name = "table",
     .tag = Tag::Table,
     .display = Table,
     .shields = kInParagraph | kInRowGroup | kInRow | kInCell | kInItem | kInLink,
     .isScope = true},
    {"caption", Tag::Caption, Caption},
    RowGroup("tbody"),
    {.name = "tr", .tag = Tag::Tr, .display = TableRow, .opens = kInRow, .closes = kInRow | kInCell},
    Cell("th", Tag::Th),
    Cell("td", Tag::Td),
    {"img", Tag::Img, Image, kEmpty},
    {.name = "map",
     .tag = Tag::Map,
     .display = NotDisplayed,
     .opens = kInParagraph,
     .closes = kInParagraph,
     .isScope = true},
    {"area", Tag::Area, NotDisplayed, kEmpty},
    {"spacer", Tag::Spacer, NotDisplayed, kEmpty},
    {"form", Tag::Form, FormControl},
    {"input", Tag::Input, FormControl, kEmpty},
    {"textarea", Tag::TextArea, FormControl, kRaw},
    {"select", Tag::Select, Select},
    {"option", Tag::Option, Option, kRaw},
    {"grid", Tag::Grid, FormControl, kRaw},
    {"button", Tag::Button, Inline},
    {"boxinline", Tag::BoxInline, InlineBlock},
    Paragraph("quotes", Tag::Quotes, Quote),

    {"article", Tag::Div, Block},
    {"aside", Tag::Div, Block},
    {"cite", Tag::Em, Inline},
    {"code", Tag::Tt, Inline},
    {"del", Tag::S, Inline},
    {"details", Tag::Div, Block},
    {"fieldset", Tag::Div, Block},
    {"figcaption", Tag::Div, Block},
    {"figure", Tag::Div, Block},
    {"footer", Tag::Div, Block},
    {"header", Tag::Div, Block},
    {"ins", Tag::U, Inline},
    {"kbd", Tag::Tt, Inline},
    {"legend", Tag::Div, Block},
    {"main", Tag::Div, Block},
    {"nav", Tag::Div, Block},
    {"samp", Tag::Tt, Inline},
    {"section", Tag::Div, Block},
    {"summary", Tag::Div, Block},
    RowGroup("tfoot"),
    RowGroup("thead"),
    {"var", Tag::Em, Inline},
};

// InfoOf indexes the table by tag, so a row out of enum order must fail the build. A tag added
// after Quotes needs this bound moved, or its row goes unchecked.
static_assert([] {
    for (std::size_t i = 0; i <= static_cast<std::size_t>(Tag::Quotes); ++i)
        if (kTags[i].tag != static_cast<Tag>(i)) return false;
    return true;
}());

// Sorting pointers leaves kTags itself in enum order. The byte comparison agrees with the caseless
// search in FindTag only while the names in the table are lower case.
constexpr auto kTagsByName = [] {
    std::array<const TagInfo*, std::size(kTags)> sorted{};
    for (std::size_t i = 0; i < sorted.size(); ++i) sorted[i] = &kTags[i];
    std::sort(sorted.begin(), sorted.end(), [](auto* a, auto* b) { return a->name < b->name; });
    return sorted;
}();

}

// The binary search stops at the first name that is not below the one asked for, and the equality
// test rejects near misses: FOO lands on footer and gives null.
const TagInfo* FindTag(std::string_view name) {
    const auto found =
        std::partition_point(kTagsByName.begin(), kTagsByName.end(),
                             [name](const TagInfo* info) { return CompareNoCase(info->name, name) < 0; });
    return found != kTagsByName.end() && EqualNoCase((*found)->name, name) ? *found : nullptr;
}

// Gives the first row of a shared tag: Tag::Div yields div, never section.
const TagInfo& InfoOf(Tag tag) { return kTags[static_cast<std::size_t>(tag)]; }

}
