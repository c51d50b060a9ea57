#pragma once

#include <QString>
#include <functional>
#include <optional>
#include <vector>

#include "html/view/DocumentPainter.h"
#include "html/view/PrinterInfo.h"

// Page making, which the view and PrintedDocument share.
namespace mailer::html {

struct Pages {
    PageGeometry geometry;
    double scale = 1;
    int width = 0;
    // The notice is printed in a band above the document, where y is negative.
    QString notice = {};
    std::vector<Page> pages = {};
};

// Lays the document out through `layOut`, and cuts it into pages: all of it, or the lines that contain
// `range`. An empty document has no pages.
Pages CutIntoPages(const FormatDocument& document, const std::function<void(Size)>& layOut,
                   const PageGeometry& geometry, const std::function<std::string()>& getNotice,
                   std::optional<TextRange> range = {});

// Paints a page, numbered from 1, in the pixels of its geometry.
void PaintPage(QPainter& painter, PaintJob job, const Pages& pages, int number);

}
