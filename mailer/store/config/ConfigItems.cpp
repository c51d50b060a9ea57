/*
 * Turns the stored properties of configuration objects into what the program shows and compares:
 * captions, the quick filter text of a tab, keyword matches and viewer fonts. Captions go from the
 * specific to the general, through tables that map a stored kind to a text, and fall back on other
 * properties when nothing is found. Tabs are compared by the same filter text that the message
 * list is given.
 */
#include "store/config/ConfigItems.h"

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/Unicode.h"

namespace mailer {

namespace {

struct KindText {
    std::int32_t kind;
    TextId text;
};

// The numbers are stored in the objects, so they must keep their meaning. A kind without an entry,
// such as 16 or the default -1, gets its caption from the object itself.
constexpr KindText kHeaderCaptions[] = {
    {0, Text::From},
    {1, Text::ReplyTo},
    {2, Text::XSender},
    {3, Text::OrganisationHeaderCaption},
    {4, Text::To},
    {5, Text::CC},
    {6, Text::BCC},
    {7, Text::Subject},
    {8, Text::Mailer},
    {9, Text::CreatedHeaderCaption},
    {10, Text::ReceivedHeaderCaption},
    {11, Text::Comments},
    {12, Text::MessageID},
    {13, Text::Matter},
    {14, Text::FollowUp},
    {15, Text::ReturnPath},
    {18, Text::TagsHeaderCaption},
};

constexpr KindText kTabCaptions[] = {
    {TMessageListTab::All, Text::All},
    {TMessageListTab::Unread, Text::UnreadCaption},
    {TMessageListTab::Flagged, Text::Flagged},
    {TMessageListTab::Parked, Text::Parked},
    {TMessageListTab::ColorGroup, Text::Coloured},
    {TMessageListTab::Virtual, Text::Virtual},
};

template <std::size_t size>
std::string CaptionOf(const KindText (&captions)[size], std::int32_t kind) {
    for (const KindText& caption : captions)
        if (caption.kind == kind) return GetLng(caption.text);
    return {};
}

}

// The kind's text wins over the field's own caption, and that over its name: "X-Mine" without kind
// or caption gives "X-Mine:". A text that already has a colon is returned unchanged.
std::string TRFCHeader::GetCaption() const {
    std::string caption = CaptionOf(kHeaderCaptions, Get(kKind));
    if (caption.empty()) caption = Get(kCaption);
    if (caption.empty()) caption = Get(kName);
    return caption.find(':') == std::string::npos ? std::string(Trim(caption)) + ":" : caption;
}

std::string TViewMode::GetCaption() const {
    if (Get(kIdent) == kDefaultIdent) return GetLng(Text::GenericViewMode);
    // A text name that isn't found falls through to kName.
    if (const std::string text = Get(kCaptionText); !text.empty())
        if (auto caption = FindNamedText(text)) return *caption;
    return Get(kName);
}

std::string TMessageListTab::GetCaption() const {
    const std::string own = Get(kCaption);
    return own.empty() ? CaptionOf(kTabCaptions, Get(kKind)) : own;
}

// The order comes from kWords, so equal flags give equal texts, on which SameTab() relies. Flagged
// with attachments and a filter X gives "\1f\1a\1\1X"; the filter alone gives just "X".
std::string TMessageListTab::GetFlagsText() const {
    static constexpr struct {
        Property<bool> flag;
        std::string_view word;
    } kWords[] = {{kUnread, "u"},      {kFlagged, "f"},    {kReplied, "rp"},
                  {kUnreplied, "urp"}, {kParked, "p"},     {kWithAttachments, "a"},
                  {kRead, "r"},        {kUnflagged, "uf"}, {kWithoutAttachments, "ua"},
                  {kUnparked, "up"}};
    std::string text;
    if (Get(kQuickFlags))
        for (const auto& [flag, word] : kWords)
            if (Get(flag)) text.append("\1").append(word);
    if (Get(kHasFilter)) text.append(text.empty() ? "" : "\1\1").append(Get(kFilter));
    return text;
}

// Caption and position don't count, so a renamed or moved tab is still the same one.
bool TMessageListTab::SameTab(const TMessageListTab& other) const {
    // Tabs of one kind differ by what they show.
    return Get(kKind) == other.Get(kKind) && Get(kColorGroup) == other.Get(kColorGroup) &&
           Get(kViewMode) == other.Get(kViewMode) && Get(kFolders) == other.Get(kFolders) &&
           GetFlagsText() == other.GetFlagsText();
}

bool TMsgViewerProfile::HasKeyword(std::string_view word) const {
    const std::string wanted = FoldCase(Trim(word));
    // Refused here, so that an empty piece between two separators, as in "work, Home", can't count
    // as a match.
    if (wanted.empty()) return false;
    const std::string keywords = ReplaceAll(ReplaceAll(FoldCase(Get(kKeywords)), ",", " "), ";", " ");
    for (const std::string_view keyword : Split(keywords, ' '))
        if (keyword == wanted) return true;
    return false;
}

std::array<ViewerFont, TMsgViewerProfile::kFonts> TMsgViewerProfile::GetSettings() const {
    std::array<ViewerFont, kFonts> fonts;
    for (std::uint32_t i = 0; i < kFonts; ++i) {
        fonts[i] = {GetText(120000 + i), GetInteger(220000 + i), GetInteger(320000 + i),
                    GetInteger(420000 + i)};
        // The assignment above has overwritten the default of ViewerFont, and a colour of 0 would
        // be black.
        if (!HasProperty(320000 + i)) fonts[i].color = kThemeColor;
    }
    return fonts;
}

// Font 3, for example, uses 120003, 220003, 320003 and 420003; GetSettings() reads the same
// numbers, so both must change together.
void TMsgViewerProfile::SetSettings(const std::array<ViewerFont, kFonts>& fonts) {
    for (std::uint32_t i = 0; i < kFonts; ++i) {
        SetValue(120000 + i, fonts[i].name);
        SetValue(220000 + i, fonts[i].size);
        SetValue(320000 + i, fonts[i].color);
        SetValue(420000 + i, fonts[i].style);
    }
}

}
