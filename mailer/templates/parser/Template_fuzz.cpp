#include <cstdint>
#include <cstdlib>

#include "core/Ascii.h"
#include "templates/parser/TemplateTree.h"

namespace {

using namespace mailer::templates;

void CheckDepth(const TemplateNodes& nodes, std::size_t depth) {
    if (depth > TemplateTree::kMaxNesting) std::abort();
    for (const TemplateNode& node : nodes)
        for (const TemplateParameter& parameter : node.parameters) CheckDepth(parameter.nodes, depth + 1);
}

}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    for (const bool isHtml : {false, true}) {
        CheckDepth(ParseTemplate(text, isHtml).nodes, 0);
        // With its percent signs doubled, any text is only text.
        for (const TemplateNode& node : ParseTemplate(mailer::ReplaceAll(text, "%", "%%"), isHtml).nodes)
            if (node.kind != TemplateNode::Kind::Text) std::abort();
    }
    return 0;
}
