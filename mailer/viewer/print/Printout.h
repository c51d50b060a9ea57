#pragma once

#include <memory>

#include "html/view/PrintedDocument.h"
#include "viewer/print/PrintJob.h"

namespace mailer::viewer {

// What printing uses of the program. It outlives every printout.
struct PrintContext {
    const templates::TemplateHelp& help;
    // Returns a remote picture if it is already in the cache. Called on the printing thread; may be unset.
    std::function<std::optional<std::string>(const std::string& address, std::stop_token)> readCachedPicture;
};

// Returns the margins of the settings in centimetres.
QMarginsF MarginsOf(const TMsgPrintControl& settings);

// The pages of one job with their page numbers, for the printer and the preview alike. Only the thread that
// created it may use and destroy it.
class Printout {
public:
    static Result<std::unique_ptr<Printout>> Create(const TPrintMsgData& job, const PrintContext& context,
                                                    std::stop_token stop);

    // Returns the number of pages, which is at least 1.
    int Paginate(const html::PageGeometry& geometry);
    // Pages are numbered from 1, and painted in the pixels of the geometry.
    void PaintPage(QPainter& painter, int page);

    // Returns the subject.
    std::string Title() const { return content_->GetHeaderText("Subject"); }

private:
    Printout(const TPrintMsgData& job, const PrintableMessage& message, const PrintContext& context,
             std::stop_token stop);

    std::string PageNumberText(int page);
    void DrawPageNumber(QPainter& painter, int page);

    const TMsgPrintControl settings_;
    const Ref<TMsgContent> content_;
    templates::TAccountTemplate numbers_;
    html::PrintedDocument document_;
    html::PageGeometry geometry_;
    int pageCount_ = 0;
};

}
