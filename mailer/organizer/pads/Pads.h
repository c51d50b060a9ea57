#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "core/DataFiles.h"
#include "core/IniFile.h"

namespace mailer::organizer {

// One text of the notepad and its file. A file whose extension is ".EXT" is enciphered.
class TJoxPad {
public:
    TJoxPad(StoredFiles& enciphered, std::filesystem::path file, std::string itsCharset = {});

    const std::filesystem::path& File() const { return file_; }
    // Returns the text, or as much of it as could be read. A missing file is an empty pad.
    std::string Load();
    // Returns why the last Load did not read all of the file. Such a pad is never written.
    const Status& GetLoadStatus() const { return loadStatus_; }

    // Fails with Exists if the file has changed since it was read, unless `overwrite` is set. A text that the
    // charset cannot hold makes it UTF-16. The line breaks become those that the file had.
    Status Save(std::string_view text, bool overwrite = false);
    // The pad changes its file only if that succeeds. An empty charset keeps the present one.
    Status SaveAs(const std::filesystem::path& file, std::string_view text, std::string newCharset);

    // Makes the next Load try this charset first, and the next Save use it.
    void ChooseCharset(std::string chosen);
    // True if the file is not yet in the charset that was chosen.
    bool NeedsConversion() const { return needsConversion_; }

    std::string charset; // empty until it is known
    int caretColumn = 0, caretLine = 0;

private:
    Result<std::optional<std::string>> ReadBytes() const;
    StoredFiles& Files() const;

    StoredFiles* enciphered_;
    std::filesystem::path file_;
    std::optional<std::string> bytes_; // as last read or written; unset without a file
    Status loadStatus_;
    std::string previousCharset_;
    bool isCharsetForced_ = false, needsConversion_ = false;
    bool hasMark_ = true, usesLineFeeds_ = false;
};

// The notepad's settings file: its pads and window options.
class PadSettings {
public:
    PadSettings(StoredFiles& files, std::filesystem::path dataFolder);

    TJoxPad MakeMainPad() const;
    Status Store();
    // Returns the copies that an interrupted save has left beside the pads. Each is returned only once.
    std::vector<std::filesystem::path> TakeLeftOverCopies();
    // Makes such a copy a pad.
    Status AddCopy(std::filesystem::path copy);

    std::vector<TJoxPad> pads; // The first is the main pad.
    std::size_t active = 0;
    bool showsInTaskbar = false, staysOnTop = false;

private:
    StoredFiles& files_;
    const std::filesystem::path dataFolder_;
    const PathMacros macros_;
    TBigIniFile ini_;
};

}
