#include "html/richtext/FontStack.h"

#include <span>

#include "html/parser/Entities.h"

namespace mailer::html {

namespace {

// Each change of colour or size opens one more SPAN, and readers limit the nesting.
constexpr std::size_t kMaxDepth = 24;

struct StyleTag {
    bool TSmalFontInfo::* isSet;
    std::string_view start, end;
};
constexpr StyleTag kStyleTags[] = {
    {&TSmalFontInfo::isBold, "<b>", "</b>"},          {&TSmalFontInfo::isItalic, "<i>", "</i>"},
    {&TSmalFontInfo::isUnderlined, "<u>", "</u>"},    {&TSmalFontInfo::isStruckOut, "<s>", "</s>"},
    {&TSmalFontInfo::isSubscript, "<sub>", "</sub>"}, {&TSmalFontInfo::isSuperscript, "<sup>", "</sup>"},
};

// The desktop's names for a kind of fonts mean nothing to a recipient. Those of CSS lose their meaning in
// quotation marks.
constexpr std::pair<QStringView, std::string_view> kGenericFaces[] = {
    {u"serif", "serif"},           {u"sans", "sans-serif"},     {u"sans serif", "sans-serif"},
    {u"sans-serif", "sans-serif"}, {u"monospace", "monospace"}, {u"cursive", "cursive"},
    {u"fantasy", "fantasy"}};

std::string QuotedFace(const QString& face) {
    for (const auto& [name, generic] : kGenericFaces)
        if (face.compare(name, Qt::CaseInsensitive) == 0) return std::string(generic);
    std::string escaped;
    for (const char c : face.toStdString()) {
        if (c == '\'' || c == '\\') escaped += '\\';
        escaped += static_cast<unsigned char>(c) < ' ' ? ' ' : c;
    }
    return '\'' + EscapeMarkup(escaped) + '\'';
}

std::string ColorOf(const TSmalFontInfo& font) { return " color: " + HexOf(font.color) + ';'; }
std::string BackgroundOf(const TSmalFontInfo& font) {
    return " background-color: " + HexOf(font.background) + ';';
}

// An inner tag can only add these properties, not take them away.
bool MustClose(const TSmalFontInfo& open, const TSmalFontInfo& wanted) {
    for (const StyleTag& tag : kStyleTags)
        if (open.*tag.isSet && !(wanted.*tag.isSet)) return true;
    return open.background.isValid() && open.background != wanted.background;
}

}

std::string FaceAndSize(const TSmalFontInfo& font, const TSmalFontInfo& outer) {
    std::string declarations;
    if (font.face.compare(outer.face, Qt::CaseInsensitive) != 0)
        declarations += " font-family:" + QuotedFace(font.face) + ';';
    if (font.size != outer.size) declarations += " font-size: " + std::to_string(font.size) + "pt;";
    return declarations;
}

LinkTags TagsInsideLink(const TSmalFontInfo& font) {
    LinkTags tags;
    for (const StyleTag& tag : std::span(kStyleTags).last(3)) {
        if (!(font.*tag.isSet)) continue;
        tags.start += tag.start;
        tags.end.insert(0, tag.end);
    }
    return tags;
}

FontStack::FontStack(std::string& html, TSmalFontInfo base) : html_(html), entries_{{std::move(base), {}}} {}

void FontStack::ChangeTo(const TSmalFontInfo& font) {
    if (entries_.size() > kMaxDepth) Unwind();
    while (entries_.size() > 1 && MustClose(Top(), font)) Pop();

    std::string declarations = FaceAndSize(font, Top());
    if (font.color != Top().color) declarations += ColorOf(font);
    if (font.background != Top().background) declarations += BackgroundOf(font);
    if (!declarations.empty()) {
        html_ += "<span style=\"" + declarations + "\">";
        TSmalFontInfo inside = font;
        for (const StyleTag& tag : kStyleTags) inside.*tag.isSet = Top().*tag.isSet;
        entries_.push_back({inside, "</span>"});
    }
    for (const StyleTag& tag : kStyleTags) {
        if (!(font.*tag.isSet) || Top().*tag.isSet) continue;
        html_ += tag.start;
        entries_.push_back({Top(), tag.end});
        entries_.back().font.*tag.isSet = true;
    }
}

bool FontStack::Unwind() {
    const bool wasOpen = entries_.size() > 1;
    while (entries_.size() > 1) Pop();
    return wasOpen;
}

std::string FontStack::LinkDeclarations(const TSmalFontInfo& font) const {
    std::string declarations;
    if (font.color != Qt::blue) declarations += ColorOf(font);
    if (!font.isUnderlined) declarations += " text-decoration: none;";
    declarations += FaceAndSize(font, Top());
    if (font.background.isValid()) declarations += BackgroundOf(font);
    if (font.isItalic) declarations += " font-style: Italic;";
    if (font.isBold) declarations += " font-weight: bold;";
    return declarations;
}

void FontStack::Pop() {
    html_ += entries_.back().endTag;
    entries_.pop_back();
}

}
