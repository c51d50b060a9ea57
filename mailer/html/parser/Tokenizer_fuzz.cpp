/*
 * Feeds arbitrary bytes to the tokenizer in two slicings and traps if the outlines differ, a Close
 * token does not match the innermost open element, the tree is too deep or a text is not valid
 * UTF-8.
 */
#include "core/Unicode.h"
#include "html/parser/Tokenizer.h"

namespace {

using namespace mailer::html;

std::string Tokenize(std::string_view html, std::size_t sliceSize) {
    TDTDparsing parser;
    for (std::size_t at = 0; at < html.size(); at += sliceSize) parser.Feed(html.substr(at, sliceSize));
    parser.Finish();
    std::string outline;
    std::vector<const TDTDtag*> open;
    for (const auto& [kind, node] : parser.TakeTokens()) {
        if (kind == Token::Kind::Close) {
            if (open.back() != node) __builtin_trap();
            open.pop_back();
        } else if (kind == Token::Kind::Open && node->info->content == TagContent::Children) {
            open.push_back(node);
        }
        // The extra level is BODY.
        if (open.size() > TDTDparsing::kMaxDepth + 1 || !mailer::IsValidUtf8(node->text)) __builtin_trap();
        outline.append(node->info->name).append(node->text);
        for (const Attribute& attribute : node->attributes)
            outline.append(attribute.name).append(attribute.value);
    }
    // BODY gets no Close token, so it alone must remain.
    if (open.size() != 1) __builtin_trap();
    return outline;
}

}

// Any bytes produce balanced tokens with valid text, and the same ones however they are sliced.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    const std::string_view html(reinterpret_cast<const char*>(data), size);
    // The second slice size is 1 to 7: 10 bytes give 4. Empty input passes a size of 0, but then
    // the feeding loop never runs.
    if (Tokenize(html, size) != Tokenize(html, 1 + size % 7)) __builtin_trap();
    return 0;
}
