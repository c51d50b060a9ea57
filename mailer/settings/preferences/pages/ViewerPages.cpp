/*
 * Builds four preference pages from tables of rows. Rows with a setting are loaded and stored by
 * the base classes; a page adds code only for what such a row cannot express. The editor page
 * spreads one stored word over many check boxes, the HTML page shares its download rule with the
 * manager dialog, and the source page keeps a set of colours and redraws a sample at each change.
 * They load in the constructor and write in Commit, where they also call the Commit of PageSection
 * for the bound rows.
 */
#include <QComboBox>
#include <QFontDatabase>
#include <QFormLayout>
#include <QtEndian>
#include <array>

#include "editctl/profiles/ViewProfiles.h"
#include "settings/preferences/pages/Pages.h"
#include "settings/preferences/pages/SamplePreview.h"
#include "ui/base/Colors.h"
#include "viewer/remote/ManagerDialog.h"
#include "viewer/remote/RemotePictures.h"
#include "viewer/source/SourceWindow.h"

// The pages Viewer/Editor, Editor preferences, HTML Viewer and Source Viewer.
namespace mailer::preferences {
namespace {

using namespace rows;

// The position of a text in this and the next two lists is the choice that the combo box stores,
// so the order must not change.
constexpr TextId kPlainViewers[] = {NamedText::PgPlainTextViewer, NamedText::PgRichTextHtml};
constexpr TextId kEditors[] = {NamedText::PgPlainTextPlained, NamedText::PgPlainTextWindows,
                               NamedText::PgHtmlWithAlternative, NamedText::PgHtmlOnly};
constexpr TextId kHtmlModes[] = {NamedText::PgHtmlOnly, NamedText::PgHtmlAndPlain,
                                 NamedText::PgPlainTextVersion, NamedText::PgPlainTextVersionOnly};
constexpr PageRow kViewerRows[] = {
    Combo("cbPlainViewType", NamedText::PgViewPlainText, kSetting<"Message Preview Type">, kPlainViewers),
    Combo("cbHTMLViewMode", NamedText::PgViewHtmlMessages, kSetting<"HTML View Mode">, kHtmlModes),
    Combo("cbTextHTMLViewMode", NamedText::PgViewMessagesWith, kSetting<"Text-HTML View Mode">, kHtmlModes),
    Combo("cbDefEditor", NamedText::PgDefaultEditorFor, kSetting<"Editor/Format">, kEditors),
    CheckNot("cbReplyHTMLinPlain", NamedText::PgReplyHtmlIn, kSetting<"Editor/ReplyHtml">),
};

// Makes a check box without a setting of its own. Its name must also appear in
// EditorPage::kOptions, which ties it to a bit of "Editor/Options"; otherwise the box would
// neither be loaded nor stored.
constexpr PageRow Option(const char* name, TextId caption) { return Plain(PageRow::Check, name, caption); }
constexpr PageRow kEditorRows[] = {
    Number("eAutosave", NamedText::PgAutoSaveEvery, kSetting<"Editor/Autosave">, {0, 10'000'000},
           NamedText::PgSec0Never),
    Number("eLeft", NamedText::PgWrapTextAt, kSetting<"Editor/Left margin">, {0, 32'000},
           NamedText::PgCharacters),
    Number("eQuoteLen", NamedText::PgQuoteNameLimit, kSetting<"Editor/Quote Position">, {1, 60},
           NamedText::PgCharacters),
    Check("cbWrapQuotes", NamedText::PgSmartWrappingQuoted, kSetting<"Editor/SmartWrapQuotes">),
    Check("cb_SaveHtmlDefFont", NamedText::PgSaveHtmlWith, kSetting<"Editor/SaveHtmlWithDefFont">),
    Heading("lTyping", NamedText::PgTypingPlainText),
    Option("cbAutowrap", NamedText::PgAutoWrap),
    Option("cbAutoFmt", NamedText::PgAutoFormat),
    Option("cbWrapJustify", NamedText::PgJustifyOnWrap),
    Option("cbDotDoubleSpace", NamedText::PgDoubleSpaceBetween),
    Option("cbAutoIndent", NamedText::PgAutoIndent),
    Option("cbBSIndent", NamedText::PgBackspaceUnindents),
    Option("cbSmartTab", NamedText::PgSmartTabs),
    Heading("lCaret", NamedText::PgCaretAndSelection),
    Option("cbFreeCaret", NamedText::PgFreeCaretPositioning),
    Under("cbFreeCaret", Option("cbPreserveSpaces", NamedText::PgPreserveTrailingSpaces)),
    Option("cbBriefCaret", NamedText::PgBriefCaretShapes),
    Option("cbBlockInsertCaret", NamedText::PgBlockInsertCaret),
    Option("cbPersistentSel", NamedText::PgPersistentSelection),
    Option("cbOverwriteSel", NamedText::PgOverwriteSelection),
    Option("cbFindAtCaret", NamedText::PgFindTextAt),
};

using E = editctl::EditorPreference;
// The preference is a bit position, not a mask: the value 3 gives 8. It must stay below 32 to fit
// the word.
constexpr std::uint32_t Bit(E preference) { return 1u << int(preference); }

// Loads and stores the check boxes made by Option as the bits of one word; the other rows are left
// to the base class.
class EditorPage final : public DisplaySection {
public:
    explicit EditorPage(Services& services) : DisplaySection(services, "tsEditor", kEditorRows) {
        ShowBits(kOptions, WordOf(services.settings.Get<"Editor/Options">()));
    }

    // Starts from the word now in `settings`, not from the one loaded in the constructor, and lets
    // ReadBits put the state of the boxes into it.
    Status Commit(TDataContainer& settings) override {
        constexpr auto& kWord = kSetting<"Editor/Options">;
        std::ignore = PageSection::Commit(settings);
        const std::uint32_t word = ReadBits(kOptions, WordOf(settings.Get(kWord)));
        // The bytes are written lowest first, whatever the order of the machine, and must match
        // WordOf: the word 0x0102 becomes 02 01 00 00.
        changedSettings_ |= SetIfChanged(settings, kWord,
                                         {{char(word), char(word >> 8), char(word >> 16), char(word >> 24)}});
        return {};
    }

private:
    // Each name must be that of a row in kEditorRows. The `true` at "cbFreeCaret" marks a reversed
    // bit: NoFreeCaret is set when the box is not checked.
    static constexpr BitBox kOptions[] = {{"cbAutoIndent", Bit(E::AutoIndent)},
                                          {"cbBSIndent", Bit(E::BackspaceUnindents)},
                                          {"cbSmartTab", Bit(E::SmartTab)},
                                          {"cbAutowrap", Bit(E::AutoWrap)},
                                          {"cbWrapJustify", Bit(E::Justify)},
                                          {"cbPersistentSel", Bit(E::PersistentSelection)},
                                          {"cbOverwriteSel", Bit(E::OverwriteSelection)},
                                          {"cbBriefCaret", Bit(E::BlockCaret)},
                                          {"cbPreserveSpaces", Bit(E::KeepTrailingSpaces)},
                                          {"cbBlockInsertCaret", Bit(E::SwapCaretShapes)},
                                          {"cbFreeCaret", Bit(E::NoFreeCaret), true},
                                          {"cbFindAtCaret", Bit(E::FindTextAtCaret)},
                                          {"cbAutoFmt", Bit(E::AutoFormat)},
                                          {"cbDotDoubleSpace", Bit(E::TwoBlanksAfterSentence)}};

    // Takes a copy because it changes the length. Missing bytes are filled with zeros and surplus
    // ones cut off, so a single byte 05 gives 5 and an empty value gives 0, with no bit set.
    static std::uint32_t WordOf(Binary stored) {
        stored.bytes.resize(sizeof(std::uint32_t));
        return qFromLittleEndian<std::uint32_t>(stored.bytes.data());
    }
};

// The index is cast to TImgRulesMngr::Mode and back, so the order here must be that of the
// enumerators.
constexpr TextId kDownloadModes[] = {NamedText::PgNever, NamedText::PgAlways,
                                     NamedText::PgConfiguredRejectUnknown};
// The download combo and the last two radio buttons have no setting. HtmlViewerPage fills them and
// stores the combo itself.
constexpr PageRow kHtmlRows[] = {
    Radio("rb_VeloraHtmlViewer", NamedText::PgUseVeloraHtml, kSetting<"Viewer/UseVeloraHtmlViewer">, 1),
    Radio("rb_IeHtmlViewer", NamedText::PgUseSystemHtml, kSetting<"Viewer/UseVeloraHtmlViewer">, 0),
    Check("cbUseSmiley", NamedText::PgUseSmileyIcons, kSetting<"Show smiley">),
    Heading("lPictures", NamedText::PgPicturesOnInternet),
    {.kind = PageRow::Combo,
     .name = "cb_DownloadImgRule",
     .caption = NamedText::PgDownloadEmbeddedImages,
     .choices = kDownloadModes},
    SameLine(Button("bDownloadManager", NamedText::PgConfigure)),
    Plain(PageRow::Radio, "rb_JoxDownloadImgRules", NamedText::PgAccordingVeloraRules),
    Plain(PageRow::Radio, "rb_IeDownloadImgRules", NamedText::PgLeaveUnderControl),
    Plain(PageRow::Note, "lRules", NamedText::PgSystemHtmlViewer),
};

// Shows the download mode that RemotePictures holds. It can change in two places, in the combo box
// of this page and in the manager dialog, so the page remembers which mode it showed last.
class HtmlViewerPage final : public PageSection {
public:
    explicit HtmlViewerPage(Services& services) : PageSection(services, "tsHtmlViewer", kHtmlRows) {
        // The two buttons only display a fixed state and cannot be operated.
        SetChecked("rb_JoxDownloadImgRules", true);
        for (const char* name : {"rb_JoxDownloadImgRules", "rb_IeDownloadImgRules"})
            page_->SetEnabled(name, false);
        ShowMode();
        OnClick("bDownloadManager", [this] {
            // The dialog works on the same pictures_ and may change the mode. The combo box is set
            // again only in that case, so a choice made there but not yet stored survives a visit
            // to the manager that left the mode alone.
            viewer::Tfm_DwnldUrlMngr(pictures_, page_->window()).exec();
            if (Mode() != shownMode_) ShowMode();
        });
    }

    Status Commit(TDataContainer& settings) override {
        // With three items, a mode of 3 leaves the index at -1, and the rule is not touched. The
        // comparison is with the mode in force now, since the manager may have changed it after
        // the page was opened.
        if (const int chosen = Get<QComboBox>("cb_DownloadImgRule").currentIndex();
            chosen >= 0 && chosen != Mode()) {
            pictures_.Downloads().Rules().mode = viewer::TImgRulesMngr::Mode(chosen);
            pictures_.StoreRules(page_);
        }
        return PageSection::Commit(settings);
    }

private:
    int Mode() const { return int(pictures_.Downloads().Rules().mode); }
    // The modes that only the manager offers select no item, and are kept.
    void ShowMode() { Get<QComboBox>("cb_DownloadImgRule").setCurrentIndex(shownMode_ = Mode()); }

    viewer::RemotePictures& pictures_ = services_.interfaces.Get<viewer::RemotePictures>();
    // The mode at the last ShowMode. Comparing it with Mode() reveals a change made in the
    // manager, which the index of the combo box could not, as the user may have moved it.
    int shownMode_ = 0;
};

// The index of a colour item is its SourceColor.
constexpr TextId kSourceItems[] = {NamedText::PgFontLabel,
                                   NamedText::PgHeaderFieldsColour,
                                   NamedText::PgHeaderTextColour,
                                   NamedText::PgPlainTextColour,
                                   NamedText::PgMimePartHeader,
                                   NamedText::PgMimePartHeaderText,
                                   NamedText::PgMimePreamblePostamble,
                                   NamedText::PgMimePartBoundary,
                                   NamedText::PgMimePartBoundaryEven};
// One font button serves two settings, the name as its main property and the size through `more`.
constexpr auto kSourceFont = PropertyTable(kSetting<"Source Viewer/FontSize">);
constexpr PageRow kSourceRows[] = {
    {.kind = PageRow::Combo, .name = "cbItem", .caption = NamedText::PgItem, .choices = kSourceItems},
    {.kind = PageRow::Font,
     .name = "bChangeSrc",
     .caption = NamedText::PgFont,
     .property = PropertyInfo(kSetting<"Source Viewer/FontName">),
     .more = kSourceFont},
    Plain(PageRow::Color, "cbSrcColour", NamedText::PgColour),
    Check("cbSrcRememberPos", NamedText::PgRememberPositionWindow, kSetting<"Source Viewer/RememberPos">),
    Plain(PageRow::Custom, "pnView"),
    Plain(PageRow::Note, "lMime", NamedText::PgColoursMimeParts),
};

using C = viewer::SourceColor;
// A message with one multipart inside another, so that the colours of both odd and even boundaries
// appear. The number of a piece is its SourceColor and thus also its index in "cbItem", which lets
// a click on the sample select the item.
constexpr SamplePreview::Piece kSource[] = {
    {int(C::Header), "From:"},
    {int(C::HeaderText), " Ann Archer <ann@example.com>\n"},
    {int(C::Header), "Subject:"},
    {int(C::HeaderText), " Minutes\n"},
    {int(C::Header), "Content-Type:"},
    {int(C::HeaderText), " multipart/mixed; boundary=outer\n\n"},
    {int(C::MimeComment), "This is a message in MIME format.\n"},
    {int(C::BoundaryOdd), "--outer\n"},
    {int(C::MimeHeader), "Content-Type:"},
    {int(C::MimeHeaderText), " multipart/alternative; boundary=inner\n\n"},
    {int(C::BoundaryEven), "--inner\n"},
    {int(C::MimeHeader), "Content-Type:"},
    {int(C::MimeHeaderText), " text/plain\n\n"},
    {int(C::PlainText), "The minutes are attached.\n"},
    {int(C::BoundaryEven), "--inner--\n"},
    {int(C::BoundaryOdd), "--outer\n"},
    {int(C::MimeHeader), "Content-Disposition:"},
    {int(C::MimeHeaderText), " attachment; filename=minutes.txt\n\n"},
    {int(C::PlainText), "Nothing was decided.\n"},
    {int(C::BoundaryOdd), "--outer--"},
};

// Edits the colours in colors_, one at a time through a single button. The sample is drawn from
// these values, so it shows changes before they are stored.
class SourceViewerPage final : public DisplaySection {
public:
    explicit SourceViewerPage(Services& services) : DisplaySection(services, "tsSrcView", kSourceRows) {
        // The settings count from 1 and the items from 0: item 0 is "Color #1" and item 8 is
        // "Color #9". All must be read before the first ShowItem, because colors_ has no initial
        // values.
        for (int item = 0; item < std::ssize(colors_); ++item)
            colors_[item] = services.settings.Get<"Source Viewer/Color #%d">(item + 1);
        // Selecting the item is enough: the change of index leads to ShowItem through the
        // connection below.
        preview_->onItemClicked = [this](int item) { Items().setCurrentIndex(item); };
        connect(&Color(), &ColorButton::Chosen, this, [this](const QColor& color) {
            colors_[Items().currentIndex()] = StoredColorOf(color);
            ShowItem();
        });
        connect(&Items(), &QComboBox::currentIndexChanged, this, [this] { ShowItem(); });
        connect(&Get<FontButton>("bChangeSrc"), &FontButton::Chosen, this, [this] { ShowItem(); });
        ShowItem();
    }

    // Writes the colours under the same numbers from 1 that the constructor reads. One that
    // differs is enough to mark the settings as changed.
    Status Commit(TDataContainer& settings) override {
        std::ignore = PageSection::Commit(settings);
        for (int item = 0; item < std::ssize(colors_); ++item)
            changedSettings_ |= SetIfChanged(
                settings, Numbered(kSetting<"Source Viewer/Color #%d">, item + 1), colors_[item]);
        return {};
    }

private:
    QComboBox& Items() const { return Get<QComboBox>("cbItem"); }
    ColorButton& Color() const { return Get<ColorButton>("cbSrcColour"); }

    // Brings the colour button and the sample in line with the chosen item, colors_ and the font
    // button. Called after every change of these.
    void ShowItem() {
        const int chosen = Items().currentIndex();
        // The first item is the font entry and has no colour of its own to choose.
        page_->SetEnabled("cbSrcColour", chosen > 0);
        Color().SetDefaultColor(viewer::ShownSourceColor(C(chosen), *page_));
        Color().SetColor(ColorOfStored(colors_[chosen]));
        // A stored value without a valid colour means that the user chose none; the colour that
        // the viewer would show takes its place.
        const auto colorOf = [this](int item) {
            const QColor own = ColorOfStored(colors_[item]);
            return own.isValid() ? own : viewer::ShownSourceColor(C(item), *page_);
        };
        const FontChoice& choice = Get<FontButton>("bChangeSrc").Choice();
        // Only name and size are taken over, the two values that the font row has settings for.
        const QFont font = FontChoice{choice.name, choice.size}.AppliedTo(
            QFontDatabase::systemFont(QFontDatabase::FixedFont));
        preview_->Show(colorOf(int(C::Background)), [&](int item) {
            QTextCharFormat format;
            format.setFont(font);
            format.setForeground(colorOf(item));
            if (C(item) == C::Header || C(item) == C::MimeHeader) format.setFontWeight(QFont::Bold);
            return format;
        });
    }

    SamplePreview* const preview_ = Put("pnView", new SamplePreview("xtSource", kSource));
    // In stored form, indexed like kSourceItems, whose length sets the size.
    std::array<std::int32_t, std::size(kSourceItems)> colors_;
};

}

Section MakeViewerEditorPage(Session& session) {
    auto page = std::make_unique<DisplaySection>(session.services, "tsEditorViewer", kViewerRows);
    // The cast needs a page whose layout is a QFormLayout. Wrapping all rows puts each caption
    // above its field instead of beside it.
    static_cast<QFormLayout*>(page->Widget()->layout())->setRowWrapPolicy(QFormLayout::WrapAllRows);
    return page;
}
Section MakeEditorPage(Session& session) { return std::make_unique<EditorPage>(session.services); }
Section MakeHtmlViewerPage(Session& session) { return std::make_unique<HtmlViewerPage>(session.services); }
Section MakeSourceViewerPage(Session& session) {
    return std::make_unique<SourceViewerPage>(session.services);
}

}
