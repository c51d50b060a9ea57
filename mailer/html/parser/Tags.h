#pragma once

#include <cstdint>
#include <string_view>

namespace mailer::html {

// The elements that the renderer knows. Others share the tag of one that looks the same: SECTION is Div, CODE
// is Tt, DEL is S, and THEAD is TBody. BOXINLINE, QUOTES, GRID and SPACER are this program's own.
// clang-format off
enum class Tag : std::uint8_t {
    Text, Html, Head, Title, Meta, Link, Base, Style, Script, NoScript, Body,
    B, I, U, S, Strike, Strong, Em, Dfn, Big, Small, Sub, Sup, Tt, Span, Font, A,
    H1, H2, H3, H4, H5, H6, P, Div, Center, Pre, Address, BlockQuote, Hr, Br, Dl, Dt, Dd,
    Ol, Ul, Dir, Menu, Li, Table, Caption, TBody, Tr, Th, Td, Img, Map, Area, Spacer,
    Form, Input, TextArea, Select, Option, Grid, Button, BoxInline, Quotes,
};
// clang-format on

// How the layout treats an element.
enum class DisplayKind : std::uint8_t {
    Text,
    NotDisplayed,
    Inline,
    Block,
    Image,
    Table,
    Caption,
    TableBody,
    TableRow,
    TableCell,
    List,
    ListItem,
    LineBreak,
    InlineBlock,
    FormControl, // INPUT, TEXTAREA, GRID and FORM
    Select,
    Option,
    Quote,
};

enum class TagContent : std::uint8_t {
    Children,
    Empty, // The element has no content and no end tag.
    Raw,   // The content is text up to the end tag, even if it looks like markup.
};

// Sets of open elements that a start tag can end without an end tag.
enum TagContext : std::uint8_t {
    kInParagraph = 0x01,
    kInRow = 0x02,
    kInCell = 0x04,
    kInItem = 0x08,
    kInRowGroup = 0x10,
    kInLink = 0x20,
};

struct TagInfo {
    std::string_view name; // in lower case
    Tag tag;
    DisplayKind display;
    TagContent content = TagContent::Children;
    std::uint8_t opens = 0;   // The contexts that this element is.
    std::uint8_t closes = 0;  // The open contexts that its start tag ends.
    std::uint8_t shields = 0; // The outer contexts that nothing inside it can end.
    bool isScope = false;     // End tags inside it close nothing outside it.
};

// Returns null for an unknown name. Letter case is ignored.
const TagInfo* FindTag(std::string_view name);
const TagInfo& InfoOf(Tag tag);

}
