#include "templates/HtmlLinks.h"

#include <algorithm>
#include <map>
#include <optional>

#include "core/Ascii.h"
#include "html/parser/Entities.h"
#include "message/maker/MakerParts.h"
#include "message/text/ContentTypes.h"
#include "message/text/Url.h"

namespace mailer::templates {
namespace {

// Returns `html` with each link replaced by what `rewrite` returns for it; nothing keeps the link.
template <class Rewrite>
std::string RewriteLinks(std::string_view html, Rewrite rewrite) {
    constexpr std::string_view kSpace = " \t\r\n\f";
    const auto clamp = [&](std::size_t position) { return std::min(position, html.size()); };
    const auto at = [&](std::size_t position) { return position < html.size() ? html[position] : '>'; };
    std::string result;
    std::size_t copied = 0;
    for (std::size_t i = html.find('<'); i != html.npos; i = html.find('<', i)) {
        if (html.substr(i++).starts_with("<!--")) i = clamp(html.find("-->", i));
        if (!IsAsciiLetter(at(i))) continue;
        while (at(i) != '>') {
            const std::size_t nameEnd = clamp(html.find_first_of(" \t\r\n\f/=>", i + 1));
            const std::string_view name = html.substr(i, nameEnd - i);
            i = clamp(html.find_first_not_of(kSpace, nameEnd));
            if (at(i) == '=') {
                const std::size_t begin = clamp(html.find_first_not_of(kSpace, i + 1));
                const std::size_t quotes = at(begin) == '"' || at(begin) == '\'';
                const std::size_t end = clamp(quotes ? html.find(html[begin], begin + 1)
                                                     : html.find_first_of(" \t\r\n\f>", begin));
                i = clamp(end + quotes);
                const bool isLink = EqualNoCase(name, "src") || EqualNoCase(name, "background");
                const std::optional<std::string> link =
                    isLink ? rewrite(std::string(html.substr(begin + quotes, end - begin - quotes)))
                           : std::nullopt;
                if (link) {
                    result.append(html.substr(copied, begin - copied)).append('"' + *link + '"');
                    copied = i;
                }
            }
            i = clamp(html.find_first_not_of(" \t\r\n\f/", i));
        }
    }
    return result.append(html.substr(copied));
}

std::string Decode(std::string_view link) { return std::string(Trim(html::DecodeAttributeValue(link))); }

std::filesystem::path& PictureFolder() {
    static std::filesystem::path folder;
    return folder;
}

bool IsLocalLink(std::string_view decoded) {
    constexpr std::string_view kSchemes[] = {"http://", "https://", "cid:", "data:image/"};
    return std::ranges::none_of(kSchemes,
                                [&](std::string_view scheme) { return StartsWithNoCase(decoded, scheme); });
}

}

void SetTemplatePictureFolder(std::filesystem::path folder) { PictureFolder() = std::move(folder); }

std::filesystem::path HtmlLinkToFileName(std::string_view decoded) {
    const std::unique_ptr<TURLContainer> url = ParseURL(decoded);
    const auto* file = dynamic_cast<const TURLFile*>(url.get());
    const std::filesystem::path path =
        file ? file->path : std::filesystem::path(ReplaceAll(PercentDecode(decoded), "\\", "/"));
    std::error_code error;
    const bool hasMoved = path.parent_path().filename() == kTemplatePictureFolder &&
                          !PictureFolder().empty() && !std::filesystem::exists(path, error);
    return hasMoved ? PictureFolder() / path.filename() : path;
}

std::set<std::string> CollectHtmlResourceLinks(std::string_view html) {
    std::set<std::string> links;
    RewriteLinks(html, [&](std::string link) -> std::optional<std::string> {
        links.insert(std::move(link));
        return std::nullopt;
    });
    return links;
}

std::string RemoveLocalLinks(std::string_view html) { return EmbedPictures(html, {}, nullptr).html; }

EmbeddedHtml EmbedPictures(std::string_view html, const std::set<std::string>& ownLinks,
                           const TMsgContent* original) {
    EmbeddedHtml result;
    std::map<std::string, std::optional<std::string>> replacements;
    const auto replacementOf = [&](const std::string& link) -> std::optional<std::string> {
        const std::string decoded = Decode(link);
        Ref<TAttach> picture;
        if (!IsLocalLink(decoded)) {
            const TAttach* part =
                original && StartsWithNoCase(decoded, "cid:") ? original->FindByCID(decoded) : nullptr;
            if (!part) return std::nullopt;
            picture = part->Clone();
        } else if (!ownLinks.contains(link)) {
            return "";
        } else if (std::error_code error;
                   std::filesystem::is_regular_file(HtmlLinkToFileName(decoded), error)) {
            // A template from somebody else must not send away any other file.
            if (!ContentTypeOfFileName(HtmlLinkToFileName(decoded).filename().string()).starts_with("image/"))
                return "";
            picture = TAttach::FromFile(HtmlLinkToFileName(decoded), Origin::Template);
        } else {
            return std::nullopt;
        }
        picture->contentId = MakeContentId();
        picture->isInline = true;
        result.pictures.push_back(picture);
        return "cid:" + picture->contentId;
    };
    result.html = RewriteLinks(html, [&](const std::string& link) {
        const auto [replacement, isNew] = replacements.try_emplace(link);
        if (isNew) replacement->second = replacementOf(link);
        return replacement->second;
    });
    return result;
}

}
