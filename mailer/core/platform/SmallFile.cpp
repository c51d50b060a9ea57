#include "core/platform/SmallFile.h"

#include <fcntl.h>

#include <cerrno>
#include <cstring>

#include "core/platform/File.h"
#include "core/platform/FileDescriptor.h"
#include "core/platform/LastError.h"
#include "core/platform/TextNames.h"

namespace mailer::platform {

Result<std::shared_ptr<const ByteFile>> OpenToRead(const std::filesystem::path& path) {
    constexpr std::size_t kSmall = 128 * 1024;
    thread_local const auto buffer = std::make_unique_for_overwrite<char[]>(kSmall);
    FileDescriptor file;
    do file.Reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOCTTY));
    while (!file && errno == EINTR);
    if (!file) return LastError(NamedText::SystemCannotOpen, path.native());
    for (std::size_t size = 0; size < kSmall;) {
        const ssize_t got = ::read(file.Get(), buffer.get() + size, kSmall - size);
        if (got < 0 && errno == EINTR) continue;
        if (got < 0) return LastError(NamedText::SystemCannotOpen, path.native());
        if (got == 0) return std::make_shared<const MemoryFile>(std::string(buffer.get(), size));
        size += static_cast<std::size_t>(got);
    }
    auto opened = File::Open(path, OpenMode::Read);
    if (!opened) return opened.error();
    return std::shared_ptr<const ByteFile>(std::move(*opened));
}

}
