#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "core/platform/File.h"

namespace mailer {

// The layer between the program's data files and the disk. The crypto module provides the enciphered
// implementation; PlainFiles is for tests and for files that other programs read.
//
// Code that stores data takes a reference to this interface and never opens a data file directly.
class StoredFiles {
public:
    virtual ~StoredFiles() = default;

    // Enciphered data files have names of their own; see DataFiles.h.
    virtual bool Enciphered() const = 0;
    // Returns WrongKey if the file was written under another key, and Damaged if its header is unreadable.
    // The file is left unchanged in both cases.
    virtual Result<std::unique_ptr<ByteFile>> Open(const std::filesystem::path& path,
                                                   platform::OpenMode mode) = 0;

    // Returns the whole file, or a NotFound error.
    Result<std::string> Read(const std::filesystem::path& path);
    // Replaces the file atomically: writes a new file beside it, syncs it and renames it. The path always
    // refers to the complete old or the complete new content.
    Status Replace(const std::filesystem::path& path, std::string_view bytes,
                   platform::Previous previous = platform::Previous::Keep);

    // Reads and validates a file. If it is damaged or `accept` rejects it, it is moved aside, the previous
    // version is tried, and the user is notified. Returns an empty string if no usable file exists. An error
    // means that the file may be intact (wrong key, no permission); the caller must then not overwrite it.
    Result<std::string> ReadOrRecover(const std::filesystem::path& path,
                                      const std::function<bool(std::string_view)>& accept);
};

class PlainFiles final : public StoredFiles {
public:
    bool Enciphered() const override { return false; }
    Result<std::unique_ptr<ByteFile>> Open(const std::filesystem::path& path,
                                           platform::OpenMode mode) override;
};

}
