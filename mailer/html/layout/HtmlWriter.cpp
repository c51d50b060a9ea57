#include "html/layout/HtmlWriter.h"

#include "core/Unicode.h"
#include "html/layout/BoxStyles.h"
#include "html/parser/Entities.h"

namespace mailer::html {
namespace {

std::string Quoted(std::string_view value) { return '"' + EncodeEntities(value) + '"'; }

std::string QuotedAddress(std::string_view address) {
    return Quoted(IsScriptAddress(address) ? "" : address);
}

// Leaves out whatever could end a CSS string or declaration.
std::string CssText(std::string_view text) {
    std::string result(text);
    std::erase_if(result,
                  [](unsigned char c) { return c < ' ' || c == '\'' || c == '"' || c == '\\' || c == ';'; });
    return EncodeEntities(result);
}

std::string EncodeHtmlText(std::u16string_view units) {
    const std::string utf8 = Utf8Of(units);
    std::string result;
    for (std::string_view rest = utf8; !rest.empty();) {
        const char32_t c = TakeCharacter(rest);
        if (c == kLineEndChar) {
            result += "<br>";
        } else if (c == 0xA0) {
            result += ' ';
        } else if (c >= 0x80 || c == '<' || c == '>' || c == '&') {
            result += "&#" + std::to_string(c) + ';';
        } else {
            result += static_cast<char>(c);
        }
    }
    return result;
}

std::string StyleAttribute(const TFormatInline& item) {
    const TTextStyleInfo& style = item.TextStyle();
    std::string text = " style=\"FONT-FAMILY:'" + CssText(item.font->family) +
                       "' ; FONT-SIZE:" + std::to_string(style.fontSize) +
                       "px ; COLOR:" + ColorToHtmlHex(style.color) + " ; BACKGROUND-COLOR:" +
                       (style.background == kTransparent ? "transparent" : ColorToHtmlHex(style.background)) +
                       " ; ";
    if (style.isItalic) text += "FONT-STYLE: Italic; ";
    if (style.fontWeight >= 600) text += "FONT-WEIGHT: Bold; ";
    using enum TextDecoration;
    const bool hasBoth = style.decoration == UnderThrough;
    const bool isUnderlined = hasBoth || style.decoration == Underline || style.decoration == Overline;
    const bool isStruckOut = hasBoth || style.decoration == LineThrough;
    if (isUnderlined || isStruckOut) {
        text.append("TEXT-DECORATION:").append(isUnderlined ? " underline" : "");
        text.append(isStruckOut ? " line-through" : "").append("; ");
    }
    if (style.verticalAlign == VerticalAlign::Sub) text += "VERTICAL-ALIGN: sub; ";
    if (style.verticalAlign == VerticalAlign::Super) text += "VERTICAL-ALIGN: super; ";
    if (style.whiteSpace == WhiteSpace::Pre || style.whiteSpace == WhiteSpace::PreWrap)
        text += "WHITE-SPACE: pre-wrap; ";
    return text + '"';
}

std::string BackgroundAttribute(const TFormatBox& box) {
    const Color color = box.style->background.color;
    return color == kWhite || color == kTransparent ? "" : " BGCOLOR=" + ColorToHtmlHex(color);
}

// Returns the TYPE of a numbered list, or an empty text.
std::string_view NumberingOf(ListStyleType type) {
    switch (type) {
        case ListStyleType::Decimal:
            return "1";
        case ListStyleType::LowerAlpha:
            return "a";
        case ListStyleType::UpperAlpha:
            return "A";
        case ListStyleType::LowerRoman:
            return "i";
        case ListStyleType::UpperRoman:
            return "I";
        default:
            return {};
    }
}

class Writer {
public:
    Writer(const FormatDocument& document, TextRange range) : document_(document), range_(range) {}

    void WriteBox(const TFormatBox& box) {
        if (box.element->tag == Tag::Hr) {
            out += "<hr>";
            return;
        }
        const std::string name = NameOf(box);
        out += '<' + name;
        if (box.kind == FormatKind::List) WriteListAttributes(box);
        if (box.style->borderWidth.left != 0) out += " border=" + std::to_string(box.style->borderWidth.left);
        out += BackgroundAttribute(box);
        if (box.kind == FormatKind::Cell) {
            const GridArea& area = box.As<TFormatCell>().area;
            if (area.columnSpan > 1) out += " colspan = " + std::to_string(area.columnSpan);
            if (area.rowSpan > 1) out += " rowspan = " + std::to_string(area.rowSpan);
        }
        out += '>';
        box.kind == FormatKind::Table ? WriteCells(box) : WriteChildren(box);
        out += "</" + name + '>';
    }

    std::string out;

private:
    static std::string NameOf(const TFormatBox& box) {
        switch (box.kind) {
            case FormatKind::Body:
                return "body";
            case FormatKind::Table:
                return "table";
            case FormatKind::Cell:
                return "td";
            case FormatKind::List:
                return NumberingOf(box.style->listStyle).empty() ? "ul" : "ol";
            case FormatKind::ListItem:
                return "li";
            default:
                return "div";
        }
    }

    // Browsers number only OL. A selection that starts inside the list keeps its numbers.
    void WriteListAttributes(const TFormatBox& list) {
        const std::string_view type = NumberingOf(list.style->listStyle);
        if (type.empty()) {
            if (!IsBullet(list.style->listStyle)) out += " style=\"list-style-type:none\"";
            return;
        }
        out.append(" type=").append(type);
        const auto first = std::ranges::find_if(list.boxes, [&](const TFormatBox* item) {
            return item->kind == FormatKind::ListItem && IsSelected(*item);
        });
        if (first == list.boxes.end()) return;
        if (const int number = (*first)->As<TFormatListLine>().number; number != 1)
            out += " start=" + std::to_string(number);
    }

    // An empty box, such as a rule, is selected when the selection passes it.
    bool IsSelected(const TFormatObj& object) const {
        return range_ == document_.Whole() || object.range.Overlaps(range_) ||
               (object.kind == FormatKind::InlineBox && IsSelected(*object.As<TFormatInlineBox>().content));
    }

    // The row of the first selected cell starts at its first cell, so that the columns stay aligned.
    void WriteCells(const TFormatBox& table) {
        const auto rowOf = [](const TFormatBox* cell) { return cell->As<TFormatCell>().written.row; };
        const auto& cells = table.boxes;
        auto cell = std::ranges::find_if(cells, [&](auto* candidate) { return IsSelected(*candidate); });
        auto end = cell;
        while (end != cells.end() && IsSelected(**end)) ++end;
        while (cell != end && cell != cells.begin() && rowOf(cell[-1]) == rowOf(*cell)) --cell;
        for (int row = -1; cell != end; ++cell) {
            out += rowOf(*cell) != row ? "\r\n<tr>" : "\r\n";
            row = rowOf(*cell);
            WriteBox(**cell);
        }
    }

    void WriteChildren(const TFormatBox& box) {
        for (const auto& child : box.children) {
            if (!IsSelected(*child)) continue;
            child->IsBox() ? WriteBox(child->As<TFormatBox>()) : WriteItem(child->As<TFormatInline>());
        }
    }

    void WriteItem(const TFormatInline& item) {
        switch (item.kind) {
            case FormatKind::Text:
                out += "<SPAN" + StyleAttribute(item) + '>' +
                       WrapInLink(item, EncodeHtmlText(document_.TextOf(item.range.Intersect(range_)))) +
                       "</SPAN>";
                break;
            case FormatKind::Image:
                out += "<img  SRC = " + QuotedAddress(item.As<TFormatIMG>().source) + '>';
                break;
            case FormatKind::Break:
                out += "<br>";
                break;
            case FormatKind::InlineBox:
                WriteChildren(*item.As<TFormatInlineBox>().content);
                break;
            default:
                break;
        }
    }

    // A target is repeated for every piece of its link, so a huge one could multiply the output.
    std::string WrapInLink(const TFormatInline& item, std::string text) {
        if (item.link < 0) return text;
        const std::string_view href = document_.links[item.link].href;
        if (href.size() > targetBudget_ || IsScriptAddress(href)) return text;
        targetBudget_ -= href.size();
        return "<a href=" + Quoted(href) + '>' + text + "</a>";
    }

    const FormatDocument& document_;
    TextRange range_;
    std::size_t targetBudget_ = 32 * 1024 * 1024;
};

}

std::string GetHtml(const FormatDocument& document, TextRange range) {
    Writer writer(document, range.Intersect(document.Whole()));
    writer.WriteBox(*document.body);
    return std::move(writer.out);
}

}
