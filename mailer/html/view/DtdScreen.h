#pragma once

#include <QAbstractScrollArea>
#include <QColor>
#include <QTimer>
#include <memory>

#include "html/layout/Geometry.h"
#include "html/layout/LayoutHost.h"
#include "html/view/FormEvents.h"
#include "html/view/PictureRequests.h"

class QLabel;

namespace mailer::html {

class FormControls;
class TCssDriver;
class TDtdFontManager;
class TDtdImageManager;
struct FormatDocument;
struct PaintJob;

// The lowest layer of TViewerCss: it shows a document, scrolls it and zooms it, and owns its fonts, pictures
// and form controls.
//
// "Document pixels" are pixels at a zoom of 100 percent; the scroll bars count in them. The vertical bar is
// always shown unless the owner sets another policy.
class TDtdScreen : public QAbstractScrollArea, private LayoutHost {
    Q_OBJECT

public:
    ~TDtdScreen() override;

    // Pictures

    // The handler is called during layout, once for each address. Without one, only placeholders are shown.
    void SetImageRequestHandler(ImageRequestHandler handler) { imageHandler_ = std::move(handler); }
    // Call this when the handler has pictures that it did not have before. Shortly after a burst of calls the
    // view asks for all missing pictures again, and keeps the selection, the form values and the top line.
    void PicturesArrived();

    // Zoom

    static constexpr int kMinZoom = 20, kMaxZoom = 10'000;
    int GetZoom() const { return zoom_; }
    // A percentage outside the limits is ignored. The zoom stays for later documents.
    void SetZoom(int percent);
    void ZoomStep(bool bigger) { SetZoom(bigger ? zoom_ * 110 / 100 : zoom_ * 100 / 110); }

    // Scrolling and size

    // The y of the window's top edge, in document pixels. Setting it during a load takes effect at its end.
    int GetTextUpPos() const;
    void SetTextUpPos(int y);
    // Returns the size of the content in pixels of the window.
    QSize DocumentSize() const;
    // Returns the width of the viewport, in pixels of the window, at which no line would wrap.
    int PreferredWidth();

    // Returns the laid-out tree, for reading only. It is valid until the next load, and its lines until the
    // next layout.
    const FormatDocument& Document() const;

    // Returns the text of the bar above the document about missing or simplified content, or "".
    std::string Notice() const;

    // See FormEvents.h. Set the handlers before loading.
    FormEvents formEvents;

protected:
    // A view for printing decodes pictures at once, and is laid out for the page and not for its own size.
    TDtdScreen(bool isForPrint, QWidget* parent);

    enum class Loss { None, TextMissing, ShownAsText };

    // Frees the current document with its pictures and controls, and shows an empty one.
    void ClearScreen(const QString& defaultFamily, const QColor& pageColor);
    // Takes a document that was created with Host(), and that may still be incomplete.
    void SetDriver(std::unique_ptr<TCssDriver> driver);
    void SetLoading(bool isLoading);
    void SetLoss(Loss loss) { loss_ = loss; }
    void LayOut(Size window);
    // Lays the document out for the viewport and keeps its top line. Does nothing in a view for printing.
    void Relayout();

    TCssDriver& Driver() const { return *driver_; }
    LayoutHost& Host() { return *this; }
    FormControls& Controls() const { return *controls_; }
    PaintJob MakePaintJob() const;

    Point ToDocument(QPoint inViewport) const;
    QRect ToViewport(const Rect& rect) const;
    // Returns the visible part of the document.
    Rect VisibleRect() const;
    void ScrollIntoView(const Rect& rect, int margin);

    // Called after the old document was freed, and after each layout.
    virtual void DocumentCleared() {}
    virtual void LayoutChanged() {}
    // Adds the selection and other marks.
    virtual void Decorate(PaintJob&) const {}

    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void scrollContentsBy(int dx, int dy) override;

    // True while the driver runs and may call the owner's handlers, which could start an event loop.
    bool isBusy_ = false;

private:
    const TDtdFont& GetFont(const TTextStyleInfo& style) override;
    std::optional<Size> PictureSize(std::string_view source) override;
    std::optional<Control> CreateControl(const TCssTag& element, const TCssTag* form) override;

    double Scale() const { return zoom_ / 100.0; }
    void UpdateScrollBars();
    void UpdateNotice();
    void RepositionControls();

    bool isForPrint_;
    ImageRequestHandler imageHandler_;
    int zoom_ = 100;
    int wheelRest_ = 0;
    QColor pageColor_ = Qt::white;

    // The driver uses the other three, so it is declared last and freed first.
    std::unique_ptr<TDtdFontManager> fonts_;
    std::unique_ptr<TDtdImageManager> images_;
    std::unique_ptr<FormControls> controls_;
    std::unique_ptr<TCssDriver> driver_;

    bool isLoading_ = false;
    std::optional<int> pendingTop_;
    Loss loss_ = Loss::None;
    QLabel* notice_;
    Size laidOutFor_{-1, -1};
    bool isLayoutSlow_ = false;
    QTimer layoutTimer_, picturesTimer_;
};

}
