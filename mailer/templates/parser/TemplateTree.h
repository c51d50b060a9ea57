#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// The syntax of templates: texts with %-macros.
namespace mailer::templates {

struct TemplateParameter;

struct TemplateNode {
    enum class Kind {
        Text,
        Literal, // the text between two "%!"; it is never escaped for HTML
        Macro,   // `text` is the name in upper case, possibly empty
        TooDeep, // a macro call that is nested beyond kMaxNesting
    };
    Kind kind = Kind::Text;
    std::string text;
    std::vector<TemplateParameter> parameters;
    std::string source{}; // a macro call as written; this is the text if no macro has the name
};

using TemplateNodes = std::vector<TemplateNode>;

struct TemplateParameter {
    std::string raw;     // as written, without its quotes
    TemplateNodes nodes; // in an HTML template: without tags, and with character references decoded
};

struct TemplateTree {
    // The number of levels to which macro calls may be nested in parameters.
    static constexpr std::size_t kMaxNesting = 32;

    TemplateNodes nodes;
    bool isHtml = false;
};

// Returns the text with CR LF for every line break, as templates and their results have it.
std::string WithCrLf(std::string_view text);

// Parsing never fails and takes linear time. Line breaks become CR LF.
TemplateTree ParseTemplate(std::string_view text, bool isHtml);

}
