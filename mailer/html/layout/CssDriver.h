#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "html/layout/FormatDocument.h"

namespace mailer {
class Charset;
}

namespace mailer::html {

class StyledDocument;
class TDTDparsing;
class TreeBuilder;

// Takes one document from its bytes to a laid-out format object tree, in steps that are short enough to run
// between the events of a window. It owns the styled document and the tree.
class TCssDriver {
public:
    struct Setup {
        std::string defaultStyleSheet;
        LayoutOptions options;
        int printedBorderWidth = -1; // See PrintOptions::borderWidth.
    };

    // Makes an empty, complete document.
    explicit TCssDriver(LayoutHost& host);
    // The host must outlive the driver.
    TCssDriver(LayoutHost& host, std::string rawHtml, const Charset& charset, Setup setup);
    ~TCssDriver();

    // Does a little more work. Returns false once the document is complete. Throws only if memory runs out.
    bool Step();
    // Completes the document with what has been parsed or built so far, but at least its first screens.
    // Returns false if some of it is left out.
    bool Stop();

    // May be called between any two steps, and shows what has been built. See LayOutDocument.
    void Layout(Size window);
    // Returns the width at which no line wraps. Call Layout afterwards.
    int PreferredWidth();
    // Makes the next layout ask for all picture sizes again.
    void InvalidateSizes() { ++document_.version; }

    const FormatDocument& Document() const { return document_; }
    // Gives access to the title, the base address and the META pairs.
    const TDTDparsing& Parser() const;

private:
    void StartBuilding();

    LayoutHost& host_;
    Setup setup_;
    const Charset* westernCharset_ = nullptr; // Set if a LANG attribute may choose another character set.
    std::string html_;                        // Freed once it is parsed.
    std::size_t parsed_ = 0;
    std::unique_ptr<StyledDocument> source_;
    FormatDocument document_;
    std::unique_ptr<TreeBuilder> builder_; // Null while the HTML is being parsed.
};

}
