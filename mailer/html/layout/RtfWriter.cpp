/*
 * Writes a laid-out document as RTF text. Writer walks the tree of boxes and appends groups to the
 * content, and on the way numbers the fonts, colors and lists it meets. The header with their
 * tables is built afterwards from what was collected, though it stands first in the output. Line
 * breaks from the layout are ignored, as readers wrap the text themselves; of the inline items,
 * only text, breaks and the contents of inline boxes are written.
 */
#include "html/layout/RtfWriter.h"

#include <unordered_map>

#include "core/Unicode.h"
#include "html/layout/BoxStyles.h"

namespace mailer::html {
namespace {

// Maps a code page to the number for \deflang. Several code pages can share one, as 1253 and 28597
// both give 1032; a code page that is not listed gives 1049.
int LanguageOf(std::uint32_t codePage) {
    struct Row {
        std::uint32_t codePage;
        int language;
    };
    constexpr Row kLanguages[] = {{28591, 9},    {28605, 9},    {1253, 1032}, {28597, 1032},
                                  {1256, 1025},  {21866, 1058}, {1252, 1031}, {1250, 1029},
                                  {28592, 1029}, {1254, 1055},  {28599, 1055}};
    const auto row = std::ranges::find(kLanguages, codePage, &Row::codePage);
    return row == std::end(kLanguages) ? 1049 : row->language;
}

std::string Escape(std::u16string_view text) {
    std::string result;
    for (const char16_t c : text) {
        if (c == kLineEndChar) {
            result += "\\par ";
        } else if (c >= 0x80 || c < ' ') {
            result += "\\u" + std::to_string(static_cast<std::int16_t>(c)) + '?';
        } else {
            // These three characters are RTF syntax and would otherwise start a control word or
            // unbalance the groups.
            if (c == '\\' || c == '{' || c == '}') result += '\\';
            result += static_cast<char>(c);
        }
    }
    return result;
}

// Numbers the distinct values of an RTF table from 0.
template <class Value>
struct Table {
    std::size_t NumberOf(const Value& value) {
        // The size is taken before the insertion, so a new value gets the index at which it is
        // then appended. A known value keeps its number.
        const auto [entry, isNew] = numbers.try_emplace(value, values.size());
        if (isNew) values.push_back(value);
        return entry->second;
    }

    std::vector<Value> values;
    std::unordered_map<Value, std::size_t> numbers;
};

class Writer {
public:
    explicit Writer(const FormatDocument& document) : document_(document) {}

    std::string Write(std::uint32_t codePage) {
        // Must come first, since it fills the tables that the header below lists.
        WriteBox(*document_.body, "", true);
        std::string out = "{\\rtf1\\ansi\\deflang" + std::to_string(LanguageOf(codePage)) + "\r\n{\\fonttbl";
        for (std::size_t number = 0; number < fonts_.values.size(); ++number) {
            // A semicolon ends an entry of the font table, so none may remain in the name.
            out += "{\\f" + std::to_string(number) + "\\fnil\\charset1 " +
                   Escape(Utf16Of(ReplaceAll(fonts_.values[number], ";", ""))) + ";}\r\n";
        }
        // The leading semicolon makes entry 0 the reader's default color. This is why WriteText
        // adds 1 to the color numbers.
        out += "}\r\n{\\colortbl;";
        for (const Color color : colors_.values) {
            out += "\\red" + std::to_string(RedOf(color)) + "\\green" + std::to_string(GreenOf(color)) +
                   "\\blue" + std::to_string(BlueOf(color)) + ';';
        }
        out += "}\r\n";
        if (listCount_ > 0) {
            out += "{\\*\\listtable\r\n" + lists_ + "}\r\n{\\*\\listoverridetable" + overrides_ + "}\r\n";
        }
        return out + "\r\n\\pard" + content_ + '}';
    }

private:
    void WriteBox(const TFormatBox& box, std::string listReference, bool makesParagraphs) {
        // Each list gets a reference of its own, nested ones included. It passes down through
        // ordinary boxes until an item uses it.
        if (box.kind == FormatKind::List) listReference = AddList(box.style->listStyle);
        if (box.kind == FormatKind::ListItem) {
            content_ += "{\\pard" + listReference;
            // The item is one paragraph, so its children neither open paragraphs nor inherit the
            // reference. A list nested in it still writes its items as paragraphs.
            WriteChildren(box, "", false);
            content_ += "\\par}\r\n";
            return;
        }
        // Indexed by the value of TextAlign, so the order here must follow that enumeration.
        constexpr std::string_view kAlignments[] = {"", "\\qr", "\\qc", "\\qj"};
        if (makesParagraphs)
            content_ += "{\\pard" + std::string(kAlignments[static_cast<int>(box.style->textAlign)]);
        WriteChildren(box, listReference, makesParagraphs);
        if (makesParagraphs) content_ += "\\par}";
    }

    void WriteChildren(const TFormatBox& box, const std::string& listReference, bool makesParagraphs) {
        for (const auto& child : box.children) {
            if (child->IsBox()) {
                WriteBox(child->As<TFormatBox>(), listReference, makesParagraphs);
                // Inside a list item, blocks are no paragraphs of their own, and would run together.
                const bool endsLine =
                    makesParagraphs || child->kind == FormatKind::List || child->kind == FormatKind::ListItem;
                // Two blocks A and B in an item become "A\line B". Lists and items need no such
                // break, as they close with their own \par.
                if (!endsLine && child != box.children.back()) content_ += "\\line ";
            } else if (child->kind == FormatKind::Text) {
                WriteText(child->As<TFormatInline>());
            } else if (child->kind == FormatKind::InlineBox) {
                // The content of an inline box joins the surrounding paragraph, as if the box were
                // not there.
                WriteChildren(*child->As<TFormatInlineBox>().content, "", false);
            } else if (child->kind == FormatKind::Break ||
                       (child->kind == FormatKind::VirtualBreak && child != box.children.back())) {
                content_ += "\r\n\\par ";
            }
        }
    }

    void WriteText(const TFormatInline& item) {
        const TTextStyleInfo& style = item.TextStyle();
        // The group confines the formatting to this item, so nothing has to be switched off
        // afterwards.
        content_ += "{\\f" + std::to_string(fonts_.NumberOf(item.font->family));
        content_ += "\\cf" + std::to_string(colors_.NumberOf(style.color) + 1);
        if (style.background != kTransparent)
            content_ += "\\cb" + std::to_string(colors_.NumberOf(style.background) + 1);
        if (style.isItalic) content_ += "\\i";
        if (style.fontWeight >= 700) content_ += "\\b";
        if (style.decoration == TextDecoration::Underline) content_ += "\\ul";

        using enum VerticalAlign;
        const VerticalAlign align = style.verticalAlign;
        const bool isLowered = align == Sub || align == Bottom || align == TextBottom;
        const bool isRaised = align == Super || align == Top || align == TextTop;
        content_ += isLowered ? "\\sub" : isRaised ? "\\super" : "";
        // The size is in half points. Readers shrink raised and lowered text, which the factor makes up for.
        const int factor = isLowered || isRaised ? 2 : 1;
        // Multiplying before dividing keeps the precision of the integers. At 96 pixels per inch,
        // 16 pixels give 16 * 2 * 72 / 96 = 24, which is 12 points; raised text gets 48. The space
        // ends the control word and is not shown.
        content_ += "\\fs" + std::to_string(factor * style.fontSize * 2 * 72 / kPixelsPerInch) + ' ';
        content_ += Escape(document_.TextOf(item.range)) + '}';
    }

    // Returns the reference that the list's items use.
    std::string AddList(ListStyleType type) {
        // One number, counted from 1, serves as the list's id in both tables and as the \ls
        // number, which ties the three together.
        const std::string id = std::to_string(++listCount_);
        const bool isAlpha = type == ListStyleType::LowerAlpha || type == ListStyleType::UpperAlpha;
        lists_ += "{\\list\\listtemplateid" + id + "\\listsimple1\r\n{\\listlevel\\levelnfc";
        lists_ += IsBullet(type) ? "23" : isAlpha ? "3" : "0";
        // The first byte of \leveltext is its length. A bullet is one character; a number is two,
        // the placeholder \'00 and a period, and \levelnumbers gives the placeholder's position.
        lists_ += IsBullet(type) ? "\\leveljc0{\\leveltext\\'01\\'b7;}{\\levelnumbers;}"
                                 : "\\leveljc0{\\leveltext\\'02\\'00.;}{\\levelnumbers\\'01;}";
        lists_ += "\\li360\\fi-160\\jclisttab\\tx460\\levelstartat1}\r\n\\listid" + id + "}\r\n";
        overrides_ += "{\\listoverride\\listid" + id + "\\listoverridecount0\\ls" + id + "}\r\n";
        return "\\ls" + id;
    }

    const FormatDocument& document_;
    Table<std::string> fonts_;
    Table<Color> colors_;
    int listCount_ = 0;
    // Kept apart because the list tables belong in the header, but grow while the content is
    // written.
    std::string content_, lists_, overrides_;
};

}

// A Writer accumulates its output and tables, so each document gets a new one.
std::string WriteRtf(const FormatDocument& document, std::uint32_t codePage) {
    return Writer(document).Write(codePage);
}

}
