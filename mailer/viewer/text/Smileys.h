#pragma once

#include <filesystem>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/Ascii.h"

namespace mailer::viewer {

struct TTextToImageDescr {
    std::string text;
    std::string file; // a name in the folder of the sets, or that of a built-in drawing
    bool isSenderPicture = false;
    bool isBuiltIn = false;
};

// The smileys and the named sender pictures. Once it is filled, any thread may read it.
class TTextToImageDescrList {
public:
    TTextToImageDescrList();

    // A text that is already listed keeps its first picture. Case is ignored.
    void Add(TTextToImageDescr entry);
    // Adds the entries of a set file (*.msl) whose pictures exist in `pictureFolder`.
    void AddSet(std::string_view setText, const std::filesystem::path& pictureFolder);

    const std::vector<TTextToImageDescr>& Entries() const { return entries_; }
    const TTextToImageDescr* Find(std::string_view text) const;
    // Returns the entry for an address that ReplaceInHtml wrote. Such addresses contain a random key, so a
    // message cannot forge one.
    const TTextToImageDescr* FindByAddress(std::string_view address) const;

    // Replaces separate smileys in the text of the document's body by pictures.
    std::string ReplaceInHtml(std::string_view html) const;

private:
    const std::string addressPrefix_;
    std::vector<TTextToImageDescr> entries_;
    std::map<std::string, std::size_t, LessNoCase> byText_;
};

// Applies the user's rules, lines of the form "pattern=replacement", in order. "\1" stands for a group.
std::string ApplyRewriteRules(std::string_view rules, std::string text);

}
