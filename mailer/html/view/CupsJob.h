#pragma once

#include <optional>
#include <string>

class QPrintDialog;
class QPrinter;

// What Qt's printing does not offer. The functions for a printer do nothing if it writes to a file.
namespace mailer::html {

// Completes the file that the dialog proposes for printing to one. Except on X11, Qt proposes only a folder,
// and then refuses it.
void ProposePrintFile(QPrintDialog& dialog);

// Removes the page range that the print dialog has set for the server, for a caller that paints only the
// chosen pages. The server would apply the range to those pages again.
void ClearServerPageRange(QPrinter& printer);

// Keeps the open document, and all later ones, from being printed. QPrinter::abort does not: the pages
// painted so far would still be submitted.
void DiscardCupsJob(QPrinter& printer);

// Returns the server's reason if it did not accept the document that this thread has just ended.
std::optional<std::string> GetCupsRefusal(const QPrinter& printer);

}
