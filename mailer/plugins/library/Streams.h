#pragma once

#include <memory>
#include <string>

#include "core/base/Streams.h"
#include "plugins/library/HostObject.h"

// Adaptors between the streams of plug-ins and those of the program.
namespace mailer::plugins {

// These return a stream at the start of the file, which it keeps alive.
Held<kvx::IStream> ReadingStream(std::shared_ptr<const ByteFile> file);
Held<kvx::IStream> WritingStream(std::shared_ptr<ByteFile> file);

// Reads a plug-in's stream from its position. A null stream is an error.
class PluginInput final : public InputStream {
public:
    explicit PluginInput(kvx::ISequentialStream* stream) : stream_(stream) {}
    Result<std::size_t> Read(char* data, std::size_t size) override;

private:
    kvx::ISequentialStream* const stream_;
};

// Writes to a plug-in's stream. A null stream and a short write are errors.
class PluginOutput final : public OutputStream {
public:
    explicit PluginOutput(kvx::ISequentialStream* stream) : stream_(stream) {}
    Status Write(std::string_view bytes) override;

private:
    kvx::ISequentialStream* const stream_;
};

Result<std::string> ReadRest(kvx::ISequentialStream* stream);
Code WriteAll(kvx::ISequentialStream* stream, std::string_view bytes);
Code WriteAll(kvx::ISequentialStream* stream, InputStream& input);

}
