#pragma once

#include <memory>

#include "message/rfc822/Message.h"
#include "plugins/sdk/VeloraPlugin.h"

namespace mailer::plugins {

// Lets plug-ins read a message through a handle, on any thread, for as long as this object lives.
class MessageHandle {
public:
    explicit MessageHandle(TRFCMessage message);
    ~MessageHandle();
    MessageHandle(const MessageHandle&) = delete;

    kvx::Int Get() const { return handle_; }

    // The callback for plug-ins; see kvx::DataCallback.
    static kvx::Int Read(kvx::Int handle, kvx::Int item, void* buffer, kvx::Int size);

private:
    kvx::Int handle_;
};

}
