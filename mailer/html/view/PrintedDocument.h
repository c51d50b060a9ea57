#pragma once

#include <memory>
#include <stop_token>
#include <string_view>
#include <vector>

#include "html/controls/Drawing.h"
#include "html/view/FontManager.h"
#include "html/view/ImageManager.h"
#include "html/view/Pages.h"
#include "html/view/ViewerCss.h"

namespace mailer::html {

// A document on paper. It needs no widget, so any thread may create one; only that thread may then use and
// destroy it. Like the view, it opens nothing that the document names.
class PrintedDocument final : private LayoutHost {
public:
    PrintedDocument(const ViewStyle& style, const PrintOptions& options, ImageRequestHandler pictures);
    ~PrintedDocument() override;

    // Call this once. Returns false if it was stopped.
    bool Load(std::string_view utf8Html, std::stop_token stop = {});
    // Returns the number of pages, which is at least 1.
    int Paginate(const PageGeometry& geometry);
    // Pages are numbered from 1, and painted in the pixels of the geometry.
    void PaintPage(QPainter& painter, int number) const;

private:
    const TDtdFont& GetFont(const TTextStyleInfo& style) override { return fonts_.GetFont(style); }
    std::optional<Size> PictureSize(std::string_view source) override;
    std::optional<Control> CreateControl(const TCssTag& element, const TCssTag* form) override;
    std::string Notice() const;

    const ViewStyle style_;
    const PrintOptions options_;
    const ImageRequestHandler pictures_;
    QSize maxPicture_;
    TDtdFontManager fonts_;
    TDtdImageManager images_{true};
    std::vector<PrintedControl> controls_;
    std::unique_ptr<TCssDriver> driver_;
    Pages pages_;
};

}
