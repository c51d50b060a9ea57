#pragma once

#include <QMargins>
#include <QPainter>
#include <QSize>
#include <string>

#include "core/base/Result.h"

class QPrinter;

namespace mailer::html {

// A page in pixels of the device.
struct PageGeometry {
    QSize size;       // The whole sheet. The painter's origin is its top left corner.
    QMargins margins; // The distance of the content from the sheet's edges.
    double scale = 1; // Device pixels for each document pixel.

    QRect Content() const { return QRect({}, size) - margins; }
    bool operator==(const PageGeometry&) const = default;
};

// Converts margins from centimetres. Each is at least the device's unprintable border and at most a third of
// the sheet.
PageGeometry ComputePageGeometry(QSize sheet, int dotsPerInch, const QMarginsF& centimetres,
                                 const QMargins& unprintable = {});

// Where TViewerCss::Print draws its pages: a printer, or the page of a preview.
class TPrinterInfo {
public:
    virtual ~TPrinterInfo() = default;

    // Fails if there is no printer.
    virtual Result<PageGeometry> GetPageGeometry(const QMarginsF& centimetres) = 0;
    // Returns the painter of the first page. It stays valid until EndDocument, which follows every success.
    virtual Result<QPainter*> BeginDocument(const std::string& title) = 0;
    virtual Status NewPage() = 0;
    virtual Status EndDocument() = 0;
};

// Prints on a QPrinter with its current paper, orientation and destination. The printer must outlive this
// object, and is switched to full-page coordinates.
class TPrinterInfoPrn : public TPrinterInfo {
public:
    explicit TPrinterInfoPrn(QPrinter& printer) : printer_(printer) {}

    Result<PageGeometry> GetPageGeometry(const QMarginsF& centimetres) override;
    Result<QPainter*> BeginDocument(const std::string& title) override;
    Status NewPage() override;
    Status EndDocument() override;

private:
    Error Failure() const;

    QPrinter& printer_;
    QPainter painter_;
};

}
