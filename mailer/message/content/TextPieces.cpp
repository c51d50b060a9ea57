#include "message/content/TextPieces.h"

#include <map>
#include <set>
#include <utility>

#include "core/Ascii.h"
#include "html/text/HtmlFragments.h"

namespace mailer {

namespace {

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

}

std::vector<const TAttach*> FindLaterTexts(const TMsgContent& content, const TAttach* chosen) {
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
        const bool isPiece = part->isBodyText || (part->part && part->part.FileName().empty() &&
                                                  part->part.ContentDisposition().Value() != "attachment");
        if (isPiece && (part->IsHtml() || part->contentType == "text/plain") && versions.Take(*part))
            texts.push_back(part.get());
    }
    return texts;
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
    Result<std::string> page = first.ReadText();
    for (const TAttach* piece : FindLaterTexts(content, &first)) {
        // HTML around a decrypted text could hide it.
        if (!page || !piece->isBodyText || !piece->IsHtml() || piece->security != first.security) continue;
        const Result<std::string> more = piece->ReadText();
        if (!more) return more.error();
        if (FindNoCase(*page, "<body") == page->npos) page->insert(0, "<body>");
        page->append("<body><div>").append(html::ExtractBody(*more)).append("</div></body>");
    }
    return page;
}

}
