#include "viewer/parts/PartViewerTable.h"

#include <algorithm>
#include <random>
#include <utility>

#include "core/Ascii.h"
#include "core/Texts.h"
#include "html/parser/Entities.h"
#include "html/parser/Markup.h"
#include "html/text/HtmlFragments.h"
#include "html/text/HtmlToText.h"
#include "message/content/CalendarText.h"
#include "message/content/Secrecy.h"
#include "message/content/TextPieces.h"
#include "viewer/parts/TextNames.h"
#include "viewer/pictures/SmileySets.h"
#include "viewer/text/Enriched.h"
#include "viewer/text/RtfReader.h"

namespace mailer::viewer {
namespace {

// Longer plain texts go to the text control, which lays out only what is visible.
constexpr std::uint64_t kMaxRichText = 102'400;
constexpr std::size_t kMaxPreprocessed = 1024 * 1024;

using Names = std::initializer_list<std::string_view>;

bool Is(const TAttach& part, Names types, Names extensions = {}) {
    return std::ranges::count(types, part.contentType) ||
           std::ranges::any_of(extensions,
                               [&](std::string_view end) { return EndsWithNoCase(part.fileName, end); });
}

bool IsPlain(const TAttach& part) { return Is(part, {"", "text/plain", "text/ascii"}); }

bool IsPgpText(const TAttach& part) {
    return Is(part, {"application/pgp"}) && EqualNoCase(part.part.ContentType()["format"], "text");
}

bool IsHtml(const TAttach& part) { return part.IsHtml() || Is(part, {}, {".html", ".htm", ".shtml"}); }

bool IsRtf(const TAttach& part) {
    return Is(part, {"text/rtf", "text/richtext", "text/ms-richtext", "text/ms-rtf"}, {".rtf"});
}

bool IsReport(const TAttach& part) {
    return Is(part, {"message/delivery-status", "message/disposition-notification", "text/rfc822-headers"});
}

// Formats with a viewer of their own are left to it, because they would otherwise be shown as their source.
bool IsUnicodeText(const TAttach& part, const ViewOptions&) {
    constexpr std::uint32_t kUnicodePages[] = {1200, 1201, 65000, 65001};
    return part.IsText() && part.charset && std::ranges::count(kUnicodePages, part.charset->CodePage()) &&
           (part.IsHtml() || part.GetSize().bytes <= kMaxRichText) && !IsRtf(part) && !IsReport(part) &&
           !Is(part, {"text/enriched"});
}

const html::PlainTextLook& LookOf(const PreparedPart& prepared, const ViewOptions& options) {
    return std::ranges::find(options.profiles, prepared.profile, &ViewOptions::Profile::id)->look;
}

std::uint32_t ChooseProfile(const TAttach& part, const ViewOptions& options) {
    std::uint32_t chosen = 0;
    for (const ViewOptions::Profile& profile : options.profiles) {
        if (!options.isProfileChosen && part.charset && profile.keywords &&
            profile.keywords->HasKeyword(part.charset->Name()))
            return profile.id;
        if (profile.id == options.profile) chosen = profile.id;
    }
    return chosen;
}

void Preprocess(PreparedPart& prepared, const ViewOptions& options) {
    if (options.smileys && prepared.text.size() <= kMaxPreprocessed)
        prepared.text = options.smileys->Preprocess(prepared.text);
}

// Appends the text to the header block, if there is one.
Status ReadText(PreparedPart& prepared, const ViewOptions&) {
    Result<std::string> text = prepared.part->ReadText();
    if (!text) return text.error();
    prepared.size = text->size();
    prepared.text = std::move(prepared.text) + std::move(*text);
    return {};
}

Status ReadHtml(PreparedPart& prepared, const ViewOptions& options) {
    const Status read = ReadText(prepared, options);
    Preprocess(prepared, options);
    return read;
}

Status ReadTextAsPage(PreparedPart& prepared, const ViewOptions& options) {
    if (Status read = ReadText(prepared, options); !read) return read;
    const auto form = IsReport(*prepared.part)  ? html::PlainTextForm::Source
                      : prepared.hasHeaderBlock ? html::PlainTextForm::HeaderAndBody
                                                : html::PlainTextForm::Body;
    prepared.text = html::PlainTextToHtml(prepared.text, LookOf(prepared, options), form);
    prepared.isOwnPage = true;
    Preprocess(prepared, options);
    return {};
}

Status ReadUnicodeText(PreparedPart& prepared, const ViewOptions& options) {
    return prepared.part->IsHtml() ? ReadHtml(prepared, options) : ReadTextAsPage(prepared, options);
}

Status ReadEnriched(PreparedPart& prepared, const ViewOptions& options) {
    const Status read = ReadText(prepared, options);
    prepared.text = EnrichedToHtml(prepared.text, LookOf(prepared, options));
    prepared.isOwnPage = true;
    return read;
}

Status ReadRtf(PreparedPart& prepared, const ViewOptions&) {
    const auto input = prepared.part->Open();
    const Result<std::string> bytes = input ? ReadAll(**input, TAttach::kMaxText) : input.error();
    if (!bytes) return bytes.error();
    prepared.size = bytes->size();
    prepared.text = RtfToHtml(*bytes);
    return {};
}

Status ReadPicture(PreparedPart& prepared, const ViewOptions&) {
    const auto input = prepared.part->Open();
    Result<MailPicture> picture = input ? DecodeMailPicture(**input) : input.error();
    if (!picture) return picture.error();
    prepared.picture = std::move(*picture);
    return {};
}

Status ReadMessage(PreparedPart& prepared, const ViewOptions& options) {
    Result<Ref<TMsgContent>> message =
        TMsgContentLoader(options.content, {.security = options.security}).LoadFromAttachment(*prepared.part);
    if (!message) return message.error();
    prepared.message = std::move(*message);
    return {};
}

Status ReadHtmlAsText(PreparedPart& prepared, const ViewOptions& options) {
    const Status read = ReadText(prepared, options);
    prepared.text = html::HtmlToPlainText(prepared.text);
    return read;
}

// Returns a plain text as a part of a page. The rules and colours of a document must not hide it.
std::string WriteBlock(std::string_view text, bool isOwnPage) {
    const std::string page =
        html::PlainTextToHtml(text, {}, isOwnPage ? html::PlainTextForm::Body : html::PlainTextForm::Lines);
    std::string block = "<div>";
    if (!isOwnPage)
        block = "<div style=\"" + std::string(html::kGuardedStyle) +
                "display:block!important; position:relative!important; z-index:1!important; "
                "color:black!important; background-color:white!important\">";
    return block.append(html::ExtractBody(page)).append("</div>");
}

Status ReadTextAsBlock(PreparedPart& prepared, const ViewOptions& options) {
    const Status read = ReadText(prepared, options);
    prepared.text = WriteBlock(prepared.text, false);
    return read;
}

void AddToBody(std::string& page, std::string_view block, bool atEnd) {
    const std::string_view body = html::ExtractBody(page);
    page.insert(body.data() - page.data() + (atEnd ? body.size() : 0), block);
}

// Makes the STYLE of BODY a rule, because the notice above the document needs a BODY with a style of its own.
std::string WithBodyRule(std::string_view document) {
    std::string page(document);
    html::MarkupReader reader(document);
    std::string_view text;
    for (html::Markup tag; reader.Next(text, tag);) {
        if (tag.kind != html::Markup::Kind::StartTag || !EqualNoCase(tag.name, "body")) continue;
        const std::size_t start = document.size() - reader.Rest().size() - tag.length;
        while (const auto attribute = html::TakeAttribute(tag.attributes)) {
            if (!EqualNoCase(attribute->name, "style")) continue;
            page.insert(attribute->name.data() - document.data(), "data-");
            page.insert(start, "<style>body{" + html::DecodeAttributeValue(attribute->value) + "}</style>");
            break;
        }
        return page;
    }
    return page;
}

// Returns the document with a notice above it. No style of the document can move the notice out of sight, or
// anything over it.
std::string PutAbove(std::string_view notice, std::string_view document) {
    // The document cannot end an element whose name it does not know.
    const std::string element = "x-" + std::to_string(std::random_device()());
    // Only these properties of the document's BODY have an effect.
    constexpr char kPage[] =
        "<html style=\"all:initial!important; display:block!important\">"
        "<body style=\"all:initial!important; display:block!important; float:none!important; "
        "width:auto!important; height:auto!important; margin:0!important; padding:8px!important; "
        "background:revert-layer!important; color:revert-layer!important; font:revert-layer!important; "
        "text-align:revert-layer!important; overflow-wrap:revert-layer!important\">";
    // STYLE cannot protect pseudo-elements, but the important rules of the first layer win over all others.
    const std::string outside = ":not(" + element + "," + element + " *)::";
    const std::string rules = "<style>@layer notice{" + outside + "before," + outside +
                              "after{all:initial!important}" + outside + "first-line," + outside +
                              "first-letter{all:inherit!important}}</style>";

    const std::size_t start = std::min(document.find_first_not_of(" \r\n\t"), document.size());
    const bool hasDoctype = StartsWithNoCase(document.substr(start), "<!doctype");
    const std::size_t doctype = hasDoctype ? std::min(document.find('>', start), document.size() - 1) + 1 : 0;
    return std::string(document.substr(0, doctype))
        .append(kPage)
        .append(rules)
        .append(notice)
        .append("<" + element +
                " style=\"display:block!important; position:relative!important; z-index:0!important\">")
        .append(WithBodyRule(document.substr(doctype)));
}

bool PrefersHtml(BodyView view) { return view == BodyView::Html || view == BodyView::HtmlAndText; }

bool MayStayHtml(const TAttach& part, const ViewOptions& options) {
    return part.IsHtml() && PrefersHtml(options.content.onlyHtml) &&
           IntegrityOf(part, options) == Integrity::Checked;
}

void AppendText(PreparedPart& prepared, const TAttach& piece, PartControl control,
                const ViewOptions& options) {
    Result<std::string> text = piece.ReadText();
    if (!text) return; // Its own tab tells why.
    // On a dark page of our own, black letters would vanish.
    const bool staysHtml = control != PartControl::Text && !prepared.isOwnPage && MayStayHtml(piece, options);
    if (piece.IsHtml() && !staysHtml) *text = html::HtmlToPlainText(*text);
    if (control == PartControl::Text) {
        prepared.text.append(prepared.text.ends_with('\n') ? "" : "\n").append(*text);
    } else if (!staysHtml) {
        if (text->size() <= kMaxRichText)
            AddToBody(prepared.text, WriteBlock(*text, prepared.isOwnPage), true);
    } else if (FindNoCase(prepared.text, "<body") == std::string::npos) {
        prepared.text = PutAbove(prepared.text, *text);
    } else {
        AddToBody(prepared.text, "<div>" + std::string(html::ExtractBody(*text)) + "</div>", true);
    }
}

// The text of an invitation often tells neither its time nor its place.
void PrependCalendar(PreparedPart& prepared, const TAttach& calendar, PartControl control,
                     std::size_t headerSize) {
    const Result<std::string> source = calendar.ReadText();
    if (!source) return;
    const bool isText = control == PartControl::Text;
    const std::string text =
        DescribeCalendar(*source, isText ? prepared.text : html::HtmlToPlainText(prepared.text));
    if (isText)
        prepared.text.insert(headerSize, text + "\r\n");
    else
        AddToBody(prepared.text, WriteBlock(text, prepared.isOwnPage) + "<hr>", false);
}

Status RefuseAltered(PreparedPart&, const ViewOptions&) {
    return Error(ErrorKind::Damaged, GetLng(NamedText::ViewerIntegrityFailed));
}

// Altered ciphertext can turn into markup that carries the decrypted text away in a link.
constexpr PartViewerClass kUncheckedHtml{"UncheckedHtml", nullptr, PartControl::Text, ReadHtmlAsText};
// A plain text that HTML follows, such as the warning that a server has put before a message.
constexpr PartViewerClass kNotice{"TextAndHtml", nullptr, PartControl::Html, ReadTextAsBlock, true};
constexpr PartViewerClass kBrowserNotice{"TextAndHtml", nullptr, PartControl::Browser, ReadTextAsBlock, true};
constexpr PartViewerClass kAltered{"Altered", nullptr, PartControl::Picture, RefuseAltered};

using Part = const TAttach&;
using Options = const ViewOptions&;

// The order is the priority. The text control comes first.
constexpr PartViewerClass kClasses[] = {
    {"TWMEPlainTextViewer", [](Part p, Options o) { return (o.usesPlainView && IsPlain(p)) || IsPgpText(p); },
     PartControl::Text, ReadText, true},
    {"TMsgWinHTMLViewer", [](Part p, Options o) { return o.usesBrowser && IsHtml(p); }, PartControl::Browser,
     ReadHtml},
    {"TMsgUniViewer", IsUnicodeText, PartControl::Html, ReadUnicodeText},
    {"TMsgHTMLHeaderViewer", [](Part p, Options) { return IsReport(p); }, PartControl::Html, ReadTextAsPage,
     true},
    {"TMsgHTMLPlainViewer", [](Part p, Options) { return IsPlain(p) && p.GetSize().bytes < kMaxRichText; },
     PartControl::Html, ReadTextAsPage, true},
    {"TMsgHTMLViewer", [](Part p, Options) { return IsHtml(p); }, PartControl::Html, ReadHtml},
    {"TMsgInViewer", [](Part p, Options o) { return o.mayNest && p.IsMessage(); }, PartControl::Message,
     ReadMessage},
    {"TMsgBmpViewer", [](Part p, Options) { return Is(p, {"image/bitmap", "image/bmp"}, {".bmp"}); },
     PartControl::Picture, ReadPicture},
    {"TMsgIconViewer", [](Part p, Options) { return Is(p, {"image/icon"}, {".ico"}); }, PartControl::Picture,
     ReadPicture},
    {"TMsgWMFViewer", [](Part p, Options) { return Is(p, {"image/wmf", "image/emf"}, {".wmf", ".emf"}); },
     PartControl::Picture, ReadPicture},
    {"TMsgPngViewer", [](Part p, Options) { return Is(p, {"image/png"}, {".png"}); }, PartControl::Picture,
     ReadPicture},
    {"TMsgJpegViewer",
     [](Part p, Options) { return Is(p, {"image/jpeg", "image/pjpeg"}, {".jpg", ".jpeg", ".jpe"}); },
     PartControl::Picture, ReadPicture},
    {"TMsgGIFViewer", [](Part p, Options) { return Is(p, {"image/gif"}, {".gif"}); }, PartControl::Picture,
     ReadPicture},
    {"TMsgEnrichedPlainViewer", [](Part p, Options) { return Is(p, {"text/enriched"}); }, PartControl::Html,
     ReadEnriched},
    {"TMsgRTFViewer", [](Part p, Options) { return IsRtf(p); }, PartControl::Html, ReadRtf},
    {"TDefaultTextViewer", [](Part p, Options) { return p.contentType.empty() || p.IsText(); },
     PartControl::Html, ReadTextAsPage, true},
};

}

const PartViewerClass* FindPartViewerClass(const TAttach& part, const ViewOptions& options) {
    const Integrity integrity = IntegrityOf(part, options);
    for (const PartViewerClass& viewer : kClasses) {
        if (!viewer.accepts(part, options)) continue;
        if (integrity == Integrity::Failed) return &kAltered;
        if (integrity == Integrity::Missing && IsHtml(part)) return &kUncheckedHtml;
        const bool isDefault = &viewer == std::end(kClasses) - 1;
        return isDefault && part.GetSize().bytes > kMaxRichText ? kClasses : &viewer;
    }
    return nullptr;
}

Integrity IntegrityOf(const TAttach& part, const ViewOptions& options) {
    return std::max(options.integrity, mailer::IntegrityOf(part));
}

bool IsOnServer(const TMsgContent& content, const TAttach& part) {
    return content.record.Is(MessageFlag::SomeParts) && part.part.Headers().Has("X-IMAP-Size");
}

PartTab TabOf(const TMsgContent& content, const Ref<TAttach>& part, const ViewOptions& options) {
    const std::string& name = part->GetDescription();
    PartTab tab{name.empty() ? GetLng(NamedText::ViewerPartTab) : name, part,
                FindPartViewerClass(*part, options)};
    if (!tab.viewer || !part->isBodyText || part != content.Parts().front()) return tab;
    // Foreign text beside one that was signed or decrypted could pass for a part of it.
    const auto belongs = [&](const TAttach& other) {
        return other.body && other.security == part->security && !IsOnServer(content, other);
    };
    for (const Ref<TAttach>& other : content.Parts())
        if (!tab.calendar && other->contentType == "text/calendar" && other->isAlternative &&
            other->part.Index() != part->part.Index() && belongs(*other))
            tab.calendar = other->Clone();
    for (const TAttach* piece : FindLaterTexts(content, part.get(), PrefersHtml(options.content.both)))
        if (tab.laterTexts.size() < kMaxTabs && belongs(*piece)) tab.laterTexts.push_back(piece->Clone());
    if (IsPlain(*part) && part->GetSize().bytes <= kMaxRichText &&
        std::ranges::any_of(tab.laterTexts, [&](const auto& piece) { return MayStayHtml(*piece, options); }))
        tab.viewer = options.usesBrowser ? &kBrowserNotice : &kNotice;
    return tab;
}

std::vector<PartTab> ListTabs(const TMsgContent& content, const ViewOptions& options) {
    std::string header =
        options.showsHeaderBlock ? content.GetHeaderLines(TMsgContent::HeaderLines::All) : "";
    std::vector<PartTab> tabs;
    for (const Ref<TAttach>& part : content.Parts()) {
        if (tabs.size() == kMaxTabs) break;
        if (!part->body || (!part->isBodyText && IsOnServer(content, *part))) continue;
        PartTab tab = TabOf(content, part, options);
        if (!tab.viewer) continue;
        if (tab.viewer->showsHeaderBlock && part->isBodyText) tab.rawHeader = std::exchange(header, {});
        tabs.push_back(std::move(tab));
    }
    if (!header.empty()) {
        const Ref<TAttach> part = MakeRef<TAttach>(BodyOfBytes(std::move(header)), Origin::Received);
        part->contentType = "text/plain";
        part->defaultCharset = content.GetCharset();
        tabs.push_back({GetLng(NamedText::ViewerHeadersTab), part, FindPartViewerClass(*part, options)});
    }
    return tabs;
}

PreparedPart PreparePart(const PartTab& tab, const ViewOptions& options) {
    PreparedPart prepared;
    prepared.part = tab.part;
    prepared.size = tab.part->GetSize().bytes;
    prepared.profile = ChooseProfile(*tab.part, options);
    prepared.hasHeaderBlock = !tab.rawHeader.empty();
    if (prepared.hasHeaderBlock) {
        const Charset* charset = tab.part->charset;
        prepared.text =
            (charset && charset->IsAsciiCompatible() ? *charset : DefaultCharset()).Decode(tab.rawHeader) +
            "\r\n";
    }
    const std::size_t headerSize = prepared.text.size();
    const PartControl control = tab.viewer->control;
    prepared.isForBrowser = control == PartControl::Browser;
    if (const Status status = tab.viewer->prepare(prepared, options); !status) {
        prepared.problem = status.error();
    } else if (control <= PartControl::Browser) {
        for (const Ref<TAttach>& piece : tab.laterTexts) AppendText(prepared, *piece, control, options);
        if (tab.calendar) PrependCalendar(prepared, *tab.calendar, control, headerSize);
    }
    return prepared;
}

}
