#pragma once

#include <cstddef>
#include <memory>
#include <string_view>

#include "html/css/CssTag.h"
#include "html/parser/Tokenizer.h"

namespace mailer::html {

// A document as the layout sees it: HTML goes in, and a tree of styled elements comes out.
//
// The document owns the tokenizer with its nodes and texts, the style rules, the styled elements and their
// styles. None of them moves or is freed before the document is, so the layout may keep plain pointers and
// views; it owns its format objects and visual objects and must drop them first.
//
// The tree only grows at its end: Feed appends children to elements that are not closed, and text runs are
// complete when they appear. It is at most TDTDparsing::kMaxDepth + 2 deep. It leaves out HEAD, TITLE, META,
// LINK, BASE, STYLE, SCRIPT and every subtree with "display: none". Tables are as the author wrote them.
//
// Nothing here fails or throws. Use one object for each document, on one thread at a time.
class StyledDocument {
public:
    // The rules of `defaultStyleSheet` lose to all rules of the document.
    explicit StyledDocument(std::string_view defaultStyleSheet = {});
    ~StyledDocument();

    // Takes the next slice of UTF-8, which may end anywhere.
    void Feed(std::string_view slice);
    // Ends the document, also in the middle, and closes all elements.
    void Finish();

    // BODY exists, with its styles, from the start.
    const TCssTag& Body() const;

    // Creates the row or cell that a table lacks, styled as a child of `parent`. It has no attributes and no
    // children, and is not added to the children of `parent`.
    const TCssTag& MakeImplicit(Tag tag, const TCssTag& parent);

    // Gives access to the title and the base address.
    const TDTDparsing& Parser() const;
    // Returns true if a limit made part of the document lose its formatting. The view shows a notice then.
    bool IsSimplified() const;

private:
    class Implementation;
    std::unique_ptr<Implementation> implementation_;
};

}
