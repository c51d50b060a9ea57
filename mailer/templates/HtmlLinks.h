#pragma once

#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "message/content/MsgContent.h"

// The links to pictures (SRC and BACKGROUND) in the HTML that a template has made.
namespace mailer::templates {

// Returns the attribute values as they are written.
std::set<std::string> CollectHtmlResourceLinks(std::string_view html);

// The pictures that only templates use are kept in this folder of the data folder. Templates name them by
// absolute path. Set it at start-up, so that the pictures are found after the data folder has moved.
inline constexpr std::string_view kTemplatePictureFolder = "TemplatePictures";
void SetTemplatePictureFolder(std::filesystem::path folder);

// Returns the file that a link names. Its character references must be decoded.
std::filesystem::path HtmlLinkToFileName(std::string_view decoded);

// Empties every link that could name a file of this machine.
std::string RemoveLocalLinks(std::string_view html);

struct EmbeddedHtml {
    std::string html;
    std::vector<Ref<TAttach>> pictures;
};
// Turns each of `ownLinks` that names an existing file into a "cid:" link to that file, and finds the parts
// of `original` (which may be null) that "cid:" links name. Any other link to a local file is emptied.
EmbeddedHtml EmbedPictures(std::string_view html, const std::set<std::string>& ownLinks,
                           const TMsgContent* original);

}
