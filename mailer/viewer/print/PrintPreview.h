#pragma once

#include <QDialog>
#include <atomic>

#include "core/platform/RequestQueue.h"
#include "core/platform/ThreadGroup.h"
#include "viewer/print/PrinterChoice.h"
#include "viewer/print/Printout.h"

class QAbstractButton;
class QBoxLayout;
class QLabel;
class QLineEdit;

namespace mailer::viewer {

class PageRuler;

// "Print Preview": shows a job page by page. A worker thread lays the job out and paints the pages.
class TfmPrnPreview final : public QDialog {
public:
    struct Handlers {
        std::function<void(TPrintMsgData job, QWidget* owner)> print;
        // Stores the job's margins in the settings that they came from.
        std::function<void(const TPrintMsgData& job, QWidget* owner)> storeMargins;
        // Runs "Print Setup", and returns true after giving the job the new settings.
        std::function<bool(TPrintMsgData& job, QWidget* owner)> pageSetup;
    };

    TfmPrnPreview(TPrintMsgData job, const PrintContext& context, platform::RequestQueue& mainQueue,
                  PrinterChoice& printer, Handlers handlers, QWidget* owner);

    void done(int result) override;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    class PageImage;
    struct Request;
    struct Rendered;
    class Renderer;

    QBoxLayout* BuildTools();
    void ReadPrinter();
    void Arrange();
    void ShowPage(int page);
    void Show(const Rendered& rendered);
    void UpdateControls();
    void MarginsDragged();
    void StoreMargins();
    void SetOrientation(QPageLayout::Orientation orientation);

    TPrintMsgData job_;
    platform::RequestQueue& mainQueue_;
    PrinterChoice& choice_;
    const Handlers handlers_;
    std::shared_ptr<QPrinter> printer_;
    html::PageGeometry geometry_;
    int page_ = 1, pageCount_ = 0;
    int jobRevision_ = 0, wheelRest_ = 0;
    bool hasNewMargins_ = false;

    QWidget* area_;
    PageImage* image_;
    PageRuler *topRuler_, *leftRuler_;
    QAbstractButton *back_, *forward_, *print_, *currentPage_, *allPages_, *portrait_, *landscape_;
    QLineEdit* pageEdit_;
    QLabel* countLabel_;

    std::atomic<int> latestRequest_ = 0;
    Renderer* renderer_ = nullptr; // Only the worker uses it.
    platform::RequestQueue requests_;
    platform::ThreadGroup worker_;
};

}
