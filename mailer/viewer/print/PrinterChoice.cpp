/*
 * Remembers the printer settings last accepted as plain values and applies them to each new
 * QPrinter. Until something is remembered, new printers keep Qt's defaults. The setup dialog works
 * on a printer of its own, and its settings are remembered only after OK.
 */
#include "viewer/print/PrinterChoice.h"

#include <QComboBox>
#include <QFormLayout>
#include <QPageSetupDialog>
#include <QPrinterInfo>

#include "ui/base/Lng.h"
#include "ui/dialogs/RunningDialogs.h"
#include "viewer/print/TextNames.h"

namespace mailer::viewer {

std::shared_ptr<QPrinter> PrinterChoice::CreatePrinter() const {
    auto printer = std::make_shared<QPrinter>(QPrinter::HighResolution);
    if (!chosen_) return printer;
    // An empty name or file is skipped, which leaves the default printer, or output to a printer,
    // in place.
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
    // If the last choice was a file, or there was none, an empty PrinterChoice supplies a printer
    // with the defaults.
    auto printer = chosen_ && chosen_->file.isEmpty() ? CreatePrinter() : PrinterChoice().CreatePrinter();
    // The number of copies chosen for an earlier command must not multiply what is printed without
    // asking.
    printer->setCopyCount(1);
    // Qt turns to PDF output when the system has no printer, so the format is checked as well as
    // the validity.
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
    // Set when the dialog closed because another printer was picked, which tells that from a real
    // OK. The loop then opens a new dialog for that printer.
    std::optional<QString> other;
    do {
        QPageSetupDialog dialog(printer.get(), owner);
        dialog.setObjectName("dPrinter");
        // The margins are those of the print settings. The Print dialog sets the pages per sheet for each
        // job.
        for (const char* name : {"leftMargin", "pagesPerSheetCombo"})
            if (auto* control = dialog.findChild<QWidget*>(name)) control->parentWidget()->hide();

        auto* printers = new QComboBox;
        printers->setObjectName("cbPrinter");
        printers->addItems(QPrinterInfo::availablePrinterNames());
        printers->setEnabled(printers->count() > 0);
        printers->setCurrentIndex(
            printer->outputFileName().isEmpty() ? printers->findText(printer->printerName()) : -1);
        auto* form = new QFormLayout;
        form->addRow(Lng(NamedText::PrinterName), printers);
        static_cast<QBoxLayout*>(dialog.layout())->insertLayout(0, form);
        // After a change of printer, the keyboard stays in the list where the user was.
        if (other) printers->setFocus();
        other.reset();
        // Qt's page offers the papers of the printer that it was made for.
        QObject::connect(printers, &QComboBox::currentTextChanged, &dialog, [&](const QString& name) {
            other = name;
            dialog.accept(); // takes over what was chosen so far
        });
        // Cancel in a later round also drops the printers picked before it, since only the local
        // printer was changed.
        if (!RunLocalDialog(dialog)) return false;
        if (other) {
            // Without this, output would still go to the file chosen earlier.
            printer->setOutputFileName({});
            printer->setPrinterName(*other);
        }
    } while (other);
    Remember(*printer);
    return true;
}

}
