// Tags come with received messages too.

#include <cstddef>
#include <cstdint>

#include "store/config/Tags.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    mailer::PlainFiles files;
    mailer::TTagManager manager(files, "/nonexistent");
    const mailer::TTagList tags(manager, {reinterpret_cast<const char*>(data), size});
    const std::string text = tags.GetText();
    const mailer::TTagList again(manager, text);
    if (tags.GetIds() != again.GetIds() || text.find_first_of("\r\n") != std::string::npos)
        __builtin_trap(); // what is written names the same tags, in one line
    return 0;
}
