#pragma once

#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Printing.h"
#include "viewer/ViewFrame.h"

namespace mailer::viewer {

// Provided by printing.
class FramePrinter {
public:
    // Prints the part that the frame shows, which need not belong to a stored message.
    virtual void PrintShown(TMsgViewFrame& frame, DocumentPrinter::Mode mode) = 0;

protected:
    ~FramePrinter() = default;
};

// Shows an attached message in a frame of its own, whose message commands apply to the attached message. If a
// mailing list has wrapped it, the user sees only one message, and they apply to the outer one.
class TMsgInViewer final : public TMsgPartViewer {
public:
    explicit TMsgInViewer(TMsgViewFrame& outer);

    TMsgViewFrame& Frame() { return frame_; }

    QWidget& GetView() override { return frame_; }
    void LoadPart(PreparedPart prepared) override;
    void ClearView() override;

    std::string GetText() const override { return Inner().GetText(); }
    bool HasSelection() const override { return Inner().HasSelection(); }
    std::string GetSelectedText() const override { return Inner().GetSelectedText(); }
    std::string GetSelectedHtml() const override { return Inner().GetSelectedHtml(); }
    std::string GetLinkUnderPointer() override { return Inner().GetLinkUnderPointer(); }
    void SelectAll() override { Inner().SelectAll(); }
    void CopyToClipboard() override { Inner().CopyToClipboard(); }
    bool Scroll(MessageView::Scroll scroll) override { return Inner().Scroll(scroll); }
    bool CanFind() const override { return true; }
    void Find(const FindQuery& query, std::function<void(bool)> done) override {
        Inner().Find(query, std::move(done));
    }
    bool FindAgain(FindStep step) override { return Inner().FindAgain(step); }
    void EndFind() override { Inner().EndFind(); }

private:
    static const Command<TMsgInViewer> kCommands[];

    // Returns the viewer of the attached message's part, or one that does nothing.
    TMsgPartViewer& Inner() const;
    void RunMessageCommand(TProperty& command);
    void DeleteOuter(TProperty& command);
    void PassOutwards(TProperty& command);

    TMsgViewFrame& outer_;
    Ref<TAttach> part_;
    bool standsForOuter_ = false;
    const std::unique_ptr<TPropertyCollection> listCommands_, commands_;
    TMsgViewFrame frame_;
    CommandRunner<TMsgInViewer> runner_;
};

}
