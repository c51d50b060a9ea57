#pragma once

#include <cstdint>
#include <string>

class QImage;
class QWidget;

namespace mailer {

class TDataContainer;

// Prints whatever is no stored message; see MessagePrinter for those. Get it from Services::interfaces. It
// reports its own errors to the user. Main thread only.
class DocumentPrinter {
public:
    enum class Mode {
        Print,   // asks with the print dialog, and then prints in the background
        Preview, // runs the modal print preview
    };

    // The texts are plain UTF-8. The print dialog offers `selection` unless it is empty. `profile` is the
    // storage id of a viewer profile, or 0.
    virtual void PrintText(std::string text, std::string selection, std::uint32_t profile, Mode mode,
                           QWidget* owner) = 0;
    virtual void PrintPicture(const QImage& picture, Mode mode, QWidget* owner) = 0;
    // Prints a UTF-8 document with the margins and page numbers of the folder with that number, or 0.
    virtual void PrintHtml(std::string html, std::uint32_t folder, Mode mode, QWidget* owner) = 0;

    // Runs "Print Setup" for the settings that the folder uses, or for the program's with 0, and stores them.
    virtual bool RunPrintSetup(std::uint32_t folder, QWidget* owner, bool showsTemplate = true) = 0;
    // Runs it for the print properties in a copy of a folder's settings. Returns true after OK.
    virtual bool EditOwnPrintSettings(TDataContainer& folderSettings, QWidget* owner) = 0;

protected:
    ~DocumentPrinter() = default;
};

}
