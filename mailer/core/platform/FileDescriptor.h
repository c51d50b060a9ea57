#pragma once

#include <unistd.h>

#include <utility>

namespace mailer::platform {

// Owns a file descriptor and closes it on destruction. A negative value means none.
class FileDescriptor {
public:
    FileDescriptor() = default;
    explicit FileDescriptor(int descriptor) : descriptor_(descriptor) {}
    FileDescriptor(FileDescriptor&& other) noexcept : descriptor_(other.Release()) {}
    FileDescriptor& operator=(FileDescriptor&& other) noexcept {
        Reset(other.Release());
        return *this;
    }
    ~FileDescriptor() { Reset(); }

    explicit operator bool() const { return descriptor_ >= 0; }
    int Get() const { return descriptor_; }
    // Returns the descriptor and gives up ownership.
    int Release() { return std::exchange(descriptor_, -1); }
    void Reset(int descriptor = -1) {
        if (const int old = std::exchange(descriptor_, descriptor); old >= 0) ::close(old);
    }

private:
    int descriptor_ = -1;
};

}
