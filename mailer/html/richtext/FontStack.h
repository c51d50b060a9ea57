#pragma once

#include <QColor>
#include <QString>
#include <string>
#include <string_view>
#include <vector>

namespace mailer::html {

// The look of a run of text.
struct TSmalFontInfo {
    QString face;
    int size = 0; // in points
    QColor color = Qt::black;
    QColor background; // Invalid for none.
    bool isBold = false, isItalic = false, isUnderlined = false;
    bool isStruckOut = false, isSubscript = false, isSuperscript = false;
};

// Returns the declarations that lead from one face and size to another, each after a space.
std::string FaceAndSize(const TSmalFontInfo& font, const TSmalFontInfo& outer);

// The tags for what LinkDeclarations leaves out: struck out, raised and lowered text.
struct LinkTags {
    std::string start, end;
};
LinkTags TagsInsideLink(const TSmalFontInfo& font);

// Writes the tags that lead from the look of one run to that of the next, and remembers their end tags.
class FontStack {
public:
    FontStack(std::string& html, TSmalFontInfo base);

    void ChangeTo(const TSmalFontInfo& font);
    // Closes every open tag. Returns true if there was one.
    bool Unwind();
    // Returns the declarations for a link that is written while no tag is open.
    std::string LinkDeclarations(const TSmalFontInfo& font) const;

private:
    struct Entry {
        TSmalFontInfo font; // The look inside the tag.
        std::string_view endTag;
    };
    const TSmalFontInfo& Top() const { return entries_.back().font; }
    void Pop();

    std::string& html_;
    std::vector<Entry> entries_; // The first is the base font.
};

// Returns "#rrggbb".
inline std::string HexOf(const QColor& color) { return color.name().toStdString(); }

}
