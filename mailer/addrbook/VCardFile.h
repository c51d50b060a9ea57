#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "addrbook/formats/Entries.h"
#include "core/StoredFiles.h"
#include "core/platform/Clock.h"

namespace mailer::addrbook {

// A .vcf file opened for editing. Saving changes only what the user has edited: other cards, unknown
// properties and unreadable text are written back as they were.
class VCardFile {
public:
    // A missing file is opened as an empty one.
    static Result<VCardFile> Open(StoredFiles& files, std::filesystem::path path,
                                  const platform::Clock& clock);

    // Returns the contacts of the valid cards.
    const std::vector<TAddressItem>& Contacts() const { return contacts_; }
    // Returns false if a card could not be read, or the file holds no cards but other text.
    bool IsComplete() const { return isComplete_; }

    // Replaces a contact, or appends one if the index is out of range.
    void Set(std::size_t index, TAddressItem edited);
    // Writes beside the target and renames. A file that is not complete can only be saved under a new name.
    Status SaveAs(const std::filesystem::path& path);
    Status Save() { return SaveAs(path_); }

private:
    VCardFile(StoredFiles& files, std::filesystem::path path, const platform::Clock& clock, std::string text);
    void Parse();

    StoredFiles& files_;
    std::filesystem::path path_;
    const platform::Clock& clock_;
    std::string text_;
    std::vector<TAddressItem> contacts_;
    bool isComplete_ = true;
};

}
