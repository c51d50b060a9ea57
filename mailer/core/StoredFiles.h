#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "core/Result.h"
#include "core/Streams.h"
#include "platform/File.h"

namespace mailer {

// The layer between the program's data files and the disk. The cryptographic foundation gives the enciphered
// one; PlainFiles serves tests and files that other programs read.
//
// Whoever keeps data takes a reference to one of these, and never opens a data file past it.
class StoredFiles {
public:
    virtual ~StoredFiles() = default;

    // Enciphered data files have names of their own; see DataFiles.h.
    virtual bool Enciphered() const = 0;
    // An error of kind WrongKey when the file belongs to another key, Damaged when it is no such file any
    // more. Neither changes the file.
    virtual Result<std::unique_ptr<ByteFile>> Open(const std::filesystem::path& path,
                                                   platform::OpenMode mode) = 0;

    // The whole file; an error of kind NotFound when there is none.
    Result<std::string> Read(const std::filesystem::path& path);
    // Writes the whole file anew, beside the old one, and puts it in its place when it is safe on disk.
    Status Replace(const std::filesystem::path& path, std::string_view bytes,
                   platform::Previous previous = platform::Previous::Keep);

    // Reads a file that must make sense. When `accept` refuses it or it can't be read as stored, it is put
    // aside, the previous one is tried, and the user is told. Empty when there is no usable file. An error
    // means that the file may be whole (wrong key, no right to read it): then nothing may be written in its
    // place.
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
