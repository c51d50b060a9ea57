#include "viewer/print/PrinterChoice.h"

#include <QPageSetupDialog>
#include <QPrinterInfo>

#include "ui/dialogs/RunningDialogs.h"

namespace mailer::viewer {

std::shared_ptr<QPrinter> PrinterChoice::CreatePrinter() const {
    auto printer = std::make_shared<QPrinter>(QPrinter::HighResolution);
    if (!chosen_) return printer;
    if (!chosen_->name.isEmpty()) printer->setPrinterName(chosen_->name);
    if (!chosen_->file.isEmpty()) printer->setOutputFileName(chosen_->file);
    printer->setPageSize(chosen_->paper);
    printer->setPageOrientation(chosen_->orientation);
    printer->setDuplex(chosen_->duplex);
    printer->setColorMode(chosen_->colour);
    printer->setCopyCount(chosen_->copies);
    return printer;
}

std::shared_ptr<QPrinter> PrinterChoice::CreateSilentPrinter() const {
    auto printer = chosen_ && chosen_->file.isEmpty() ? CreatePrinter() : PrinterChoice().CreatePrinter();
    printer->setCopyCount(1);
    return printer->outputFormat() == QPrinter::NativeFormat && printer->isValid() ? printer : nullptr;
}

void PrinterChoice::Remember(const QPrinter& printer) {
    chosen_ = Chosen{.name = printer.printerName(),
                     .file = printer.outputFileName(),
                     .paper = printer.pageLayout().pageSize(),
                     .orientation = printer.pageLayout().orientation(),
                     .duplex = printer.duplex(),
                     .colour = printer.colorMode(),
                     .copies = printer.copyCount()};
}

bool PrinterChoice::RunPrinterSetup(QWidget* owner) {
    const std::shared_ptr<QPrinter> printer = CreatePrinter();
    QPageSetupDialog dialog(printer.get(), owner);
    dialog.setObjectName("dPrinter");
    // The margins are those of the print settings.
    if (auto* margins = dialog.findChild<QWidget*>("leftMargin")) margins->parentWidget()->hide();
    if (!RunLocalDialog(dialog)) return false;
    Remember(*printer);
    return true;
}

}
