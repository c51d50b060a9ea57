#pragma once

#include "filters/run/RuleServices.h"
#include "ui/shell/Feature.h"
#include "ui/shell/MessageWindows.h"
#include "ui/shell/Printing.h"
#include "ui/shell/Services.h"
#include "viewer/EmbeddedViewer.h"
#include "viewer/print/PrintQueue.h"
#include "viewer/print/PrinterChoice.h"

namespace mailer::viewer {

// Takes print commands from all windows and from the rules. Through Services::interfaces it provides
// MessagePrinter, DocumentPrinter, FramePrinter and GlobalPrintSettings.
class TMsgPrinter final : public Feature,
                          public MessagePrinter,
                          public DocumentPrinter,
                          public FramePrinter,
                          private filters::RulePrinter {
public:
    explicit TMsgPrinter(Services& services);
    ~TMsgPrinter() override;
    bool PrepareExit(bool mayAsk) override;
    void StopThreads() override { queue_.StopThreads(); }

    void Print(const std::vector<MessageId>& messages, QWidget* owner) override;
    void Preview(const std::vector<MessageId>& messages, QWidget* owner) override;
    void PrintShown(TMsgViewFrame& frame, Mode mode) override;

    void PrintText(std::string text, std::string selection, std::uint32_t profile, Mode mode,
                   QWidget* owner) override;
    void PrintPicture(const QImage& picture, Mode mode, QWidget* owner) override;
    void PrintHtml(std::string html, std::uint32_t folder, Mode mode, QWidget* owner) override;
    bool RunPrintSetup(std::uint32_t folder, QWidget* owner, bool showsTemplate) override;
    bool EditOwnPrintSettings(TDataContainer& folderSettings, QWidget* owner) override;

    bool IsBusy() const { return queue_.IsBusy(); }

private:
    Status Print(const TMsgContent& message, const std::string& templateText) override;

    TMsgPrintControl GetPrintControl(std::uint32_t folder);
    Status SetPrintControl(std::uint32_t folder, const TMsgPrintControl& settings);

    void TakeSettings(TPrintMsgData& job);
    TPrintMsgData JobFor(std::uint32_t folder);
    TPrintMsgData JobForDocument(const TMsgContent& content, std::uint32_t folder, TextId name);
    TPrintMsgData JobForFrame(TMsgViewFrame& frame);
    std::vector<TPrintMsgData> JobsFor(std::vector<MessageId> messages, const QWidget* owner, Mode mode);

    void Run(std::vector<TPrintMsgData> jobs, Mode mode, QWidget* owner);
    void AskAndEnqueue(std::vector<TPrintMsgData> jobs, QWidget* owner);

    Services& services_;
    ViewerEnvironment& viewers_;
    GlobalPrintSettings global_;
    PrinterChoice printer_;
    PrintContext context_;
    PrintQueue queue_;
    std::vector<Interfaces::Offer> offers_;
};

}
