#pragma once

#include <QFont>
#include <QMarginsF>
#include <memory>

#include "html/view/CssViewer.h"
#include "html/view/PrinterInfo.h"

namespace mailer {
class Charset;
}

namespace mailer::html {

// The look of a document where it has no styles of its own.
struct ViewStyle {
    QFont font; // Only the family and the size count.
    QFont preFont{
        QStringLiteral("Courier New")}; // For PRE, TT and CODE. Without a size it has that of the text.
    // The page is light even in a dark theme, because documents set dark text without setting a background.
    QColor textColor = Qt::black;
    QColor backgroundColor = Qt::white;
    QColor linkColor = Qt::blue;
    QColor preColor; // If invalid, that of the text.
};

// The program's own read-only HTML view, for messages, hint pages, card files and printing.
//
//     auto* view = new html::TViewerCss(parent);
//     view->SetImageRequestHandler([](std::string_view address) { return FindPart(address); });
//     view->onHotSpotClick = [](const html::HotSpot& spot) { ... };
//     view->LoadFromText(part.Body());
//
// Its operations are in three headers:
//     ViewerCss.h  settings, character sets, loading, printing
//     CssViewer.h  text, selection, search, links, form values
//     DtdScreen.h  pictures, zoom, scrolling, sizes, the format object tree, form events
//
// Any document may be shown, whatever its origin. The view runs no script, opens no file or connection that
// a document names, and follows no link; its owner does that, through handlers and signals. Loading never
// fails: what exceeds a limit or cannot be formatted is shown as plain text below a notice.
//
// All text is UTF-8, except the raw bytes of a document. Use the view on the main thread only. The picture
// handler, onReadInputValue and onGetDataList are called during a load or layout. They must not delete the
// view, and a load that they start begins later.
class TViewerCss : public TCssViewer {
    Q_OBJECT

public:
    explicit TViewerCss(QWidget* parent = nullptr);
    // Creates a view for printing, which is not shown and loads synchronously. `printer` must outlive it.
    explicit TViewerCss(TPrinterInfo& printer, QWidget* parent = nullptr);
    ~TViewerCss() override;

    // Settings. They take effect with the next document.

    ViewStyle viewStyle;
    LayoutOptions layoutOptions;

    // Character sets. A document is read in the user's character set if there is one, else in the one it
    // declares. With neither it is UTF-8 if valid, else in the legacy code page. Use
    // SetUserCharSetStr("utf-8") for text that the program has already decoded.

    // "" and "default" remove the user's character set. An unknown name changes nothing.
    void SetUserCharSetStr(std::string_view name);
    // Returns the character set in which the current document was read.
    const Charset& GetCharset() const { return *charset_; }
    // Returns the character set that the current document declares, or null.
    const Charset* GetDocCharset() const { return documentCharset_; }

    // Loading. Each call replaces the document. Small documents are complete when it returns; others continue
    // between events. Either way, LoadFinished is emitted, unless another load or ClearDocument comes first.

    // Longer input is cut, with a notice.
    static constexpr std::size_t kMaxDocumentBytes = 64 * 1024 * 1024;

    void LoadFromText(std::string rawHtml);
    void ClearDocument();

    bool IsLoading() const { return load_ != nullptr; }
    // Finishes a running load now, and lays the document out for the current size, also in a hidden view.
    // Call it before reading text, sizes or fields right after a load.
    void CompleteLayout();
    // Shows what has been read so far, with a notice that text is missing. Esc does the same.
    void StopLoading();

    // The current document

    // Returns the TITLE, or the program's name if there is none.
    std::string GetTitle() const;
    std::string GetBaseHref() const;

    // Printing, only in a view that was created with a printer. The pages follow changes of the margins and
    // of the printer's paper without another load.

    QMarginsF printMargins;    // In centimetres.
    PrintOptions printOptions; // `borderWidth` takes effect with the next document.
    // Called for each page, numbered from 1, to draw headers and footers in device pixels.
    using PageHook = std::function<void(QPainter& painter, const PageGeometry& geometry, int page)>;
    PageHook onBeforePrintPage, onAfterPrintPage;

    // Prints the pages from `first` to `last`. A `last` below 1 or beyond the end means the last page. Fails
    // with the printer's error, and also if there was no page to print.
    Status Print(int first = 1, int last = 0);

signals:
    void LoadFinished();
    void TitleChanged(const QString& title);

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    struct Load;
    struct Pages;

    TViewerCss(TPrinterInfo* printer, QWidget* parent);

    void StartLoad(std::shared_ptr<Load> load);
    void ReadChunks(bool toTheEnd);
    bool StepLoad(Load& load);
    void StartParsing(Load& load);
    void FinishLoad(const Load& load);
    Result<Pages> Paginate(std::optional<TextRange> range);
    Status PrintPages(const Pages& pages, int first, int last);

    TPrinterInfo* printer_;
    const Charset* userCharset_ = nullptr;
    const Charset* documentCharset_ = nullptr;
    const Charset* charset_;
    std::shared_ptr<Load> load_;
    QTimer loadTimer_;
};

}
