#include "message/content/Tnef.h"

// Any bytes are a winmail.dat; what is found in it can be read.
extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
    using namespace mailer;
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    for (const Ref<TAttach>& file : FilesInTnef(BodyOfBytes(bytes))) {
        std::string content;
        StringOutput output(content);
        if (!file->WriteTo(output) || content.size() != file->GetSize().bytes) __builtin_trap();
    }
    return 0;
}
