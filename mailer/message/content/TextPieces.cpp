#include "message/content/TextPieces.h"

#include <algorithm>
#include <map>
#include <set>
#include <utility>

#include "core/Ascii.h"
#include "html/parser/Entities.h"
#include "html/text/HtmlFragments.h"

namespace mailer {

namespace {

bool IsPlainOrHtml(const TAttach& part) { return part.IsHtml() || part.contentType == "text/plain"; }

// Chooses one version of each text.
class VersionChooser {
public:
    // Returns false for another version of a text that has been taken, or for the same part.
    bool Take(const TAttach& text) {
        const auto placeOf = [&](const TRFCMessagePart& part) {
            return Place(text.message.Size(), part.Index()); // A decrypted part is a message of its own.
        };
        if (!text.part || !taken_.insert(placeOf(text.part)).second) return false;
        bool isChosen = true;
        for (TRFCMessagePart part = text.part; part.Parent(); part = part.Parent())
            if (part.Parent().MediaType() == "multipart/alternative")
                isChosen &=
                    chosen_.try_emplace(placeOf(part.Parent()), placeOf(part)).first->second == placeOf(part);
        return isChosen;
    }

private:
    using Place = std::pair<std::uint64_t, std::size_t>;
    std::set<Place> taken_;
    std::map<Place, Place> chosen_; // by the multipart/alternative
};

Result<std::string> ReadPieces(const TMsgContent& content, const TAttach& first, bool areAllWanted) {
    Result<std::string> page = first.ReadText();
    for (const TAttach* piece : FindLaterTexts(content, &first, areAllWanted)) {
        // HTML around a decrypted text could hide it.
        if (!page || piece->security != first.security) continue;
        if (!areAllWanted && !(piece->isBodyText && piece->IsHtml())) continue;
        Result<std::string> more = piece->ReadText();
        if (!more) return more.error();
        if (!piece->IsHtml()) *more = ReplaceAll(html::EscapeMarkup(*more), "\n", "<br>\n");
        if (FindNoCase(*page, "<body") == page->npos) page->insert(0, "<body>");
        page->append("<body><div>").append(html::ExtractBody(*more)).append("</div></body>");
    }
    return page;
}

}

bool IsUnnamedText(const TAttach& part) {
    // Newsletters have versions in other formats, too. An invitation must be opened or saved as a file.
    const bool isVersion = part.IsText() && part.contentType != "text/calendar" &&
                           part.part.Parent().MediaType() == "multipart/alternative";
    return part.part && (isVersion || IsPlainOrHtml(part)) &&
           (part.fileName.empty() || part.hasDefaultName) &&
           part.part.ContentDisposition().Value() != "attachment";
}

bool IsAttachedFile(const TAttach& part) {
    return !part.isBodyText && !part.fileName.empty() && !IsUnnamedText(part);
}

std::vector<const TAttach*> FindLaterTexts(const TMsgContent& content, const TAttach* chosen,
                                           bool prefersHtml) {
    VersionChooser versions;
    if (chosen) versions.Take(*chosen);
    std::vector<const TAttach*> texts;
    bool isFirst = true;
    for (const Ref<TAttach>& part : content.Parts()) {
        if (!part->IsText()) continue;
        if (std::exchange(isFirst, false)) {
            versions.Take(*part);
            continue;
        }
        if (IsPlainOrHtml(*part) && (part->isBodyText || IsUnnamedText(*part))) texts.push_back(part.get());
    }
    // The first version that is offered for a text is taken.
    std::vector<const TAttach*> offered = texts;
    if (prefersHtml) std::ranges::stable_partition(offered, &TAttach::IsHtml);
    std::set<const TAttach*> taken;
    for (const TAttach* text : offered)
        if (versions.Take(*text)) taken.insert(text);
    std::erase_if(texts, [&](const TAttach* text) { return !taken.contains(text); });
    return texts;
}

Ref<TAttach> FindWrappedMessage(const TMsgContent& content) {
    const std::vector<Ref<TAttach>>& parts = content.Parts();
    // A mailing list encloses one message. The sender has forwarded several.
    if (std::ranges::count_if(parts, &TAttach::IsMessage) != 1) return nullptr;
    if (parts.front()->IsMessage()) return parts.front();
    const auto wrapped = std::ranges::find_if(parts, [&](const Ref<TAttach>& part) {
        const TAttach& text = *parts.front();
        return part->IsMessage() && part->isInline && text.isBodyText && text.part &&
               part->message.Size() == text.message.Size() && part->part.Index() < text.part.Index();
    });
    return wrapped == parts.end() ? nullptr : *wrapped;
}

Result<std::string> ReadWholeText(const TMsgContent& content) {
    Result<std::string> text = content.GetText();
    for (const TAttach* piece : FindLaterTexts(content)) {
        if (!text || !piece->isBodyText) continue;
        const Result<std::string> more = piece->ReadPlainText();
        if (!more) return more.error();
        text->append(text->ends_with('\n') ? "" : "\n").append(*more);
    }
    return text;
}

Result<std::string> ReadWholeHtml(const TMsgContent& content, const TAttach& first) {
    return ReadPieces(content, first, false);
}

Result<std::string> ReadQuotableHtml(const TMsgContent& content, const TAttach& first) {
    return ReadPieces(content, first, true);
}

}
