#include "viewer/print/PrintJob.h"

#include <QBuffer>
#include <algorithm>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "html/parser/Entities.h"
#include "message/content/TextPieces.h"
#include "message/text/Wrapping.h"
#include "templates/MessagePages.h"
#include "viewer/print/TextNames.h"

namespace mailer::viewer {
namespace {

namespace P = PrintProperty;

constexpr std::size_t kNone = std::string_view::npos;
// Replaces the body while the template of an HTML part is expanded.
constexpr std::string_view kBodyMarker = "\3\4\3\4";
constexpr std::string_view kPictureId = "printed-picture";
constexpr int kMaxNesting = 10;

Ref<TMsgContent> CopyOf(const TMsgContent& content) {
    const auto copy = MakeRef<TMsgContent>(content.message);
    copy->account = content.account;
    copy->folder = content.folder;
    copy->record = content.record;
    copy->tags = content.tags;
    copy->security = content.security;
    copy->SetCharset(content.GetCharset());
    for (const Ref<TAttach>& part : content.Parts()) copy->Add(part->Clone());
    return copy;
}

struct TagPlace {
    std::size_t start = kNone, end = kNone;
};

// Finds the first tag that begins with `opening`, outside comments.
TagPlace FindTag(std::string_view html, std::string_view opening) {
    for (std::size_t at = html.find('<'); at != kNone; at = html.find('<', at + 1)) {
        if (html.substr(at).starts_with("<!--")) {
            if (at = html.find("-->", at + 2); at == kNone) break;
        } else if (StartsWithNoCase(html.substr(at), opening)) {
            const std::size_t close = html.find('>', at);
            return close == kNone ? TagPlace() : TagPlace{at, close + 1};
        }
    }
    return {};
}

bool IsBinary(std::string_view text) {
    return text.starts_with("%PDF-") || std::ranges::any_of(text, [](unsigned char c) { return c < '\a'; });
}

ViewOptions OptionsOf(const TPrintMsgData& job) {
    ViewOptions options = job.options;
    const std::int32_t stored = job.settings.Get(P::ViewerProfile);
    const std::optional<std::uint32_t> wanted =
        stored == P::kCurrentProfile ? job.profile : std::optional<std::uint32_t>(stored);
    options.isProfileChosen =
        wanted && std::ranges::count(options.profiles, *wanted, &ViewOptions::Profile::id);
    options.profile = options.isProfileChosen ? *wanted : 0;
    return options;
}

class HtmlBuilder {
public:
    HtmlBuilder(const TPrintMsgData& job, const templates::TemplateHelp& help, std::stop_token stop)
        : job_(job), help_(help), stop_(std::move(stop)), options_(OptionsOf(job)) {}

    Result<PrintableMessage> Build(Ref<TMsgContent> content, std::size_t partNumber, int depth = 0) {
        result_ = {std::move(content), {}, options_.profile};
        const std::vector<Ref<TAttach>>& parts = result_.content->Parts();
        if (parts.empty()) return Finish(WriteTextAsHtml(""));
        const Ref<TAttach> part =
            partNumber >= 1 && partNumber <= parts.size() ? parts[partNumber - 1] : DefaultPart();
        if (MatchFileMasks(part->fileName, "*.html,*.htm,*.shtm")) part->contentType = "text/html";

        const PartTab tab = TabOf(*result_.content, part, options_);
        const PartViewerClass* viewer = tab.viewer;
        if (!viewer) return Finish(WriteRawPart(*part));
        PreparedPart prepared = PreparePart(tab, options_);
        if (prepared.problem) return *prepared.problem;
        result_.profile = prepared.profile;
        if (viewer->control == PartControl::Message) {
            options_.integrity = IntegrityOf(*part, options_);
            options_.mayNest = depth < kMaxNesting;
            prepared.message->account = result_.content->account;
            prepared.message->folder = result_.content->folder;
            return Build(prepared.message, 0, depth + 1);
        }
        if (viewer->control == PartControl::Picture) return Finish(WritePicture(*part, prepared.picture));
        if (viewer->control != PartControl::Text) return Finish(WriteHtmlPart(prepared.text));
        return Finish(WriteTextAsHtml(prepared.text));
    }

private:
    // Returns the part that the viewer shows first, or else the first one.
    Ref<TAttach> DefaultPart() const {
        if (Ref<TAttach> wrapped = FindWrappedMessage(*result_.content); wrapped && options_.mayNest)
            return wrapped;
        const std::vector<Ref<TAttach>>& parts = result_.content->Parts();
        const auto shown = std::ranges::find_if(
            parts, [this](const Ref<TAttach>& part) { return FindPartViewerClass(*part, options_); });
        return shown == parts.end() ? parts.front() : *shown;
    }

    Result<PrintableMessage> Finish(const Status& written) {
        if (!written) return written.error();
        return std::move(result_);
    }

    const html::PlainTextLook& Look() const {
        return std::ranges::find(options_.profiles, result_.profile, &ViewOptions::Profile::id)->look;
    }

    std::string HeaderText() const {
        const std::string raw = result_.content->GetHeaderLines(TMsgContent::HeaderLines::All);
        return job_.includeHeaders && !raw.empty() ? TextOfBytes(raw) + "\r\n" : "";
    }

    Result<std::string> ExpandPrintTemplate(const std::string& text, bool isHtmlPart) const {
        if (!job_.hasHeaderBlock) return text;
        templates::TAccountTemplate processor(help_, stop_);
        processor.SetContent(*result_.content);
        BindMessage(processor, result_.content);
        // The macro would drop "Re:", and a printout must show the subject as it is.
        processor.state.overrides["SUBJ"] = result_.content->GetHeaderText("Subject");
        std::string source = job_.settings.GetTemplate();
        std::string body = templates::WithCrLf(text);
        if (job_.includeHeaders && FindNoCase(source, "%HEADERS") == kNone) {
            if (isHtmlPart)
                source += "\r\n%HEADERS";
            else
                body.insert(0, HeaderText());
        }
        processor.state.originalText = std::move(body);
        std::string expanded = processor.Process(templates::ParseTemplate(source, false));
        if (!processor.GetStatus()) return processor.GetStatus().error();
        return expanded;
    }

    Status WriteTextAsHtml(const std::string& text) {
        const Result<std::string> expanded = ExpandPrintTemplate(text, false);
        if (!expanded) return expanded.error();
        result_.html = html::PlainTextToHtml(*expanded, Look(), html::PlainTextForm::Printout);
        return {};
    }

    Status WriteHtmlPart(std::string_view document) {
        const Result<std::string> expanded = ExpandPrintTemplate(std::string(kBodyMarker), true);
        if (!expanded) return expanded.error();
        // A template without the text puts all its lines first.
        const std::size_t marker = std::min(expanded->rfind(kBodyMarker), expanded->size());
        const std::string_view lines = *expanded;
        const std::string_view after = lines.substr(std::min(marker + kBodyMarker.size(), lines.size()));

        const TagPlace body = FindTag(document, "<BODY");
        const std::size_t start = body.end == kNone ? 0 : body.end;
        const std::string_view rest = document.substr(start);
        std::size_t end = FindTag(rest, "</BOD").start;
        if (end == kNone) end = std::min(FindTag(rest, "</HTM").start, rest.size());

        result_.html.append(document.substr(0, start))
            .append(WriteBlock(lines.substr(0, marker)))
            .append(rest.substr(0, end))
            .append(WriteBlock(after))
            .append(rest.substr(end));
        return {};
    }

    // The block's own style keeps the document's rules from hiding or moving it.
    std::string WriteBlock(std::string_view lines) const {
        if (Trim(lines).empty()) return {};
        std::string face = job_.settings.Get(P::DefFont);
        std::erase_if(face, [](char c) { return std::string_view("\"';<>&\\{}").find(c) != kNone; });
        std::string block =
            "<DIV STYLE=\"font-family:'" + face +
            "'; font-size:" + std::to_string(job_.settings.Get(P::DefSize)) +
            "pt!important; color:black!important; background-color:white!important; "
            "background-image:none!important; display:block!important; visibility:visible!important; "
            "text-align:left; clear:both; margin:6px 0\">";
        bool needsBreak = false;
        for (const std::string_view line : SplitLines(lines)) {
            const bool isRule = html::IsRuleLine(line);
            if (std::exchange(needsBreak, !isRule) && !isRule) block += "<BR>\r\n";
            block += isRule ? "<HR>" : html::HtmlEscape(ExpandTabsInLines(line), true);
        }
        return block + "</DIV>";
    }

    Status WritePicture(TAttach& part, const MailPicture& picture) {
        part.contentId = kPictureId;
        if (picture.isPainted) {
            QBuffer file;
            picture.pixels.save(&file, "PNG");
            part.body = BodyOfBytes(file.data().toStdString());
        }
        result_.html = "<html><BODY><center><IMG SRC=\"cid:" + part.contentId + "\"></BODY>";
        return {};
    }

    Status WriteRawPart(const TAttach& part) {
        const Result<std::string> text = part.ReadText();
        if (!text) return text.error();
        // The bytes of a document or an archive would fill page after page with noise.
        if (IsBinary(*text))
            return WriteTextAsHtml(FormatText(NamedText::PrintedBinaryPart,
                                              part.fileName.empty() ? part.contentType : part.fileName));
        result_.html = "<html><body><PRE>\r\n" + html::EscapeMarkup(HeaderText() + *text) + "</body></html>";
        return {};
    }

    const TPrintMsgData& job_;
    const templates::TemplateHelp& help_;
    const std::stop_token stop_;
    ViewOptions options_;
    PrintableMessage result_;
};

}

std::function<Result<Ref<TMsgContent>>()> LoaderOfCopies(const TMsgContent& content) {
    return [snapshot = CopyOf(content)]() -> Result<Ref<TMsgContent>> { return CopyOf(*snapshot); };
}

Ref<TMsgContent> ContentOfBytes(std::string bytes, std::string contentType) {
    const auto part = MakeRef<TAttach>(BodyOfBytes(std::move(bytes)), Origin::OwnText);
    part->contentType = std::move(contentType);
    part->charset = &Utf8Charset();
    const auto content = MakeRef<TMsgContent>();
    content->Add(part);
    return content;
}

Result<PrintableMessage> BuildHtml(const TPrintMsgData& job, const templates::TemplateHelp& help,
                                   std::stop_token stop) {
    Result<Ref<TMsgContent>> content = job.load();
    if (!content) return content.error();
    return HtmlBuilder(job, help, std::move(stop)).Build(std::move(*content), job.partNumber);
}

}
