#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "html/parser/Tags.h"

namespace mailer::html {

// The value has no quotes and its references are decoded. Without a value it is the attribute's name.
struct Attribute {
    std::string_view name, value;
};

// An element or a text run. The tokenizer owns all nodes and the text they refer to.
struct TDTDtag {
    const TagInfo* info = nullptr;
    const TDTDtag* parent = nullptr;          // Null for HTML.
    const TDTDtag* previousElement = nullptr; // The previous sibling that is not a text run.
    std::span<const Attribute> attributes;    // In document order, with duplicates.
    // The text of a run or the content of a raw element, as valid UTF-8 with its white space unchanged.
    // References are decoded, except in STYLE and SCRIPT.
    std::string_view text;

    // Returns the last attribute of that name. Letter case is ignored.
    std::optional<std::string_view> FindAttr(std::string_view name) const;
};

struct Token {
    enum class Kind : std::uint8_t {
        Open,   // A new element or a complete text run. Raw elements already have their content.
        Update, // BODY received attributes after it was opened.
        Close,  // Sent for every element with TagContent::Children except BODY.
    };
    Kind kind;
    const TDTDtag* node;
};

// Turns HTML into nodes and tokens. It never fails, takes linear time, and yields the same tokens however
// the input is sliced. The first token opens BODY; HTML and HEAD have no tokens.
//
// The input is UTF-8: the caller decodes the document first (see GetHtmlCharset). A slice may end anywhere,
// even inside a character. Use one object for each document, on one thread at a time.
class TDTDparsing {
public:
    // Start tags below this depth are dropped and their text is kept, so code may recurse over the tree.
    static constexpr std::size_t kMaxDepth = 200;
    // After this many nodes the rest of the document becomes plain text in one "pre-wrap" block.
    static constexpr std::size_t kMaxNodes = 300'000;
    // A longer text is delivered as several runs, cut before white space where there is any.
    static constexpr std::size_t kMaxRunBytes = 32 * 1024;
    static constexpr std::size_t kMaxAttributes = 64;

    TDTDparsing();
    ~TDTDparsing();

    void Feed(std::string_view slice);
    // Delivers the remaining text and closes all open elements. Feed does nothing afterwards.
    void Finish();

    // Returns the tokens since the last call.
    std::vector<Token> TakeTokens();

    const TDTDtag& Body() const;
    // Returns the last TITLE, or the product's name if there was none.
    const std::string& Title() const;
    const std::string& BaseHref() const;
    // Returns true if the document has a DOCTYPE for which browsers follow the standards.
    bool IsStandard() const;
    // Returns true once kMaxDepth or kMaxNodes was exceeded.
    bool IsSimplified() const;

private:
    class Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}
