#pragma once

#include <bitset>
#include <cstdint>
#include <string_view>
#include <vector>

#include "html/css/Properties.h"
#include "html/css/StyleInfo.h"
#include "html/parser/Tokenizer.h"

namespace mailer::html {

struct Declaration {
    std::string_view value;
    int weight = 0;
    Property property{};
};

// An element or text run with its computed style. StyledDocument owns it and is the only one to change it.
struct TCssTag {
    Tag tag = Tag::Text;
    // The tag's display kind, except that an inline element with "display: block" is a Block.
    DisplayKind kind = DisplayKind::Text;
    // False while the document can still append children.
    bool isClosed = true;
    // 0 for BODY, then counting up in the order of creation: a key for the layout's own tables.
    std::uint32_t index = 0;

    const TDTDtag* node = nullptr;   // Never null. An implicit element has its parent's node.
    const TCssTag* parent = nullptr; // Null for BODY.
    const TCssTag* link = nullptr;   // The nearest A, which may be this element, or null.
    std::vector<const TCssTag*> children;

    // Never null. A text run shares both with its parent.
    const TTextStyleInfo* textStyle = nullptr;
    const TBoxStyleInfo* boxStyle = nullptr;

    // The winning declaration of each property that attributes or rules set on this very element.
    std::vector<Declaration> declarations;
    // The inherited properties that this element or its ancestors inside the same box declare. They beat the
    // tag defaults of descendants, so a link inside FONT COLOR takes that colour.
    std::bitset<kPropertyCount> declaredInBox;

    // Returns the text of a run, or the content of TEXTAREA, OPTION or GRID.
    std::string_view Text() const { return node->text; }

    // Returns true if an attribute or a rule sets the property on this element. Use it for flags (Checked).
    bool IsDeclared(Property property) const;
    // Returns the declared value, or else DefaultValueText. Inherited values are only in the styles.
    std::string_view PropertyText(Property property) const;
    // Returns PropertyText as an integer, or the property's initial number if it is none.
    int PropertyNumber(Property property) const;
};

}
