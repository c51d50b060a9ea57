#pragma once

#include <QPageLayout>
#include <QPrinter>
#include <memory>
#include <optional>

namespace mailer::viewer {

// What the user last chose in the printer's dialogs, for this run. Main thread only.
class PrinterChoice {
public:
    // Returns a new printer with those choices, so that each batch has one of its own.
    std::shared_ptr<QPrinter> CreatePrinter() const;
    // The same for printing without a dialog, which never goes to a file. Returns null if there is no
    // printer.
    std::shared_ptr<QPrinter> CreateSilentPrinter() const;
    void Remember(const QPrinter& printer);

    // Runs the dialog for the printer, its paper and the orientation. Returns true after OK.
    bool RunPrinterSetup(QWidget* owner);

private:
    struct Chosen {
        QString name, file;
        QPageSize paper;
        QPageLayout::Orientation orientation;
        QPrinter::DuplexMode duplex;
        QPrinter::ColorMode colour;
        int copies;
    };
    std::optional<Chosen> chosen_;
};

}
