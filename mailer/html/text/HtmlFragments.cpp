#include "html/text/HtmlFragments.h"

#include <algorithm>
#include <optional>

#include "core/Ascii.h"
#include "html/parser/Markup.h"
#include "html/text/HtmlToText.h"
#include "message/charsets/Charset.h"

namespace mailer::html {

namespace {

constexpr std::size_t kNone = std::string_view::npos;

struct BodyPlace {
    std::optional<Markup> startTag;
    std::size_t begin = 0, end = 0; // The content is between these positions.
};

// A quoted message may bring its own BODY, so the content runs from the first start tag to the last end tag.
BodyPlace FindBody(std::string_view html) {
    BodyPlace body{.end = html.size()};
    MarkupReader reader(html);
    std::string_view text;
    for (Markup markup; reader.Next(text, markup);) {
        if (!EqualNoCase(markup.name, "body")) continue;
        const std::size_t after = html.size() - reader.Rest().size();
        if (markup.kind == Markup::Kind::EndTag)
            body.end = after - markup.length;
        else if (!body.startTag)
            body = {markup, after, html.size()};
    }
    return body;
}

std::string_view ContentOfBody(std::string_view html) {
    const BodyPlace body = FindBody(html);
    return html.substr(body.begin, body.end - body.begin);
}

}

std::string StripTags(std::string_view html) {
    std::string text;
    for (std::size_t open, close;
         (open = html.find('<')) != kNone && (close = html.find('>', open)) != kNone;) {
        text += html.substr(0, open);
        html.remove_prefix(close + 1);
    }
    return text += html;
}

std::string MapOutsideMarkers(std::string_view text, const std::function<std::string(std::string_view)>& map,
                              bool keepMarkers) {
    constexpr std::string_view kMarker = "%!";
    const std::string_view kept = keepMarkers ? kMarker : "";
    std::string mapped;
    bool isInside = false;
    for (std::size_t at; (at = text.find(kMarker)) != kNone; isInside = !isInside) {
        if (isInside)
            mapped.append(kept).append(text.substr(0, at)).append(kept);
        else
            mapped += map(text.substr(0, at));
        text.remove_prefix(at + kMarker.size());
    }
    return mapped += map(text);
}

std::string_view ExtractBody(std::string_view html) {
    std::string_view body = ContentOfBody(html);
    const std::size_t first = body.find_first_not_of("\r\n ");
    if (first != kNone && body[first] == '<') body.remove_prefix(first);
    if (body.size() > 5 && StartsWithNoCase(body, "<p>")) body.remove_prefix(3);
    return body;
}

std::string BodyToHtml(std::string_view rawHtml, std::string_view charset, std::string_view defaultCharset) {
    const std::string name = charset.empty() ? GetHtmlCharset(rawHtml) : std::string(charset);
    const std::string html = CharsetOf(name.empty() ? defaultCharset : name).Decode(rawHtml);
    const std::string_view body = ContentOfBody(html);
    return std::string(body.substr(std::min(body.find_first_not_of("\r\n"), body.size())));
}

std::string BodyToQuotedHtml(std::string_view rawHtml, std::string_view charset,
                             std::string_view defaultCharset) {
    return "<BLOCKQUOTE dir=ltr style=\"PADDING-RIGHT: 0px; PADDING-LEFT: 5px; MARGIN-LEFT: 5px; "
           "BORDER-LEFT: #000000 2px solid; MARGIN-RIGHT: 0px\">\r\n" +
           BodyToHtml(rawHtml, charset, defaultCharset) + "\r\n</BLOCKQUOTE></table></table></table>";
}

}
