#include "imap/protocol/FetchedMessage.h"
#include "imap/protocol/StringSource.h"

// Reads any bytes as responses and builds from them everything that the client builds.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer;
    using namespace mailer::imap;
    StringSource source({reinterpret_cast<const char*>(data), size}, size % 7 + 1);
    ResponseReader reader(source);
    for (Response response; reader.Read(response, StringSource::InMemory());) {
        for (const std::string& word : response.code)
            if (const auto set = UidSet::Parse(word)) set->Expand(1000);
        const TImapMessage message(response);
        std::string text = message.GetSkeleton();
        StringOutput output(text);
        if (message.structure && SectionsForText(*message.structure))
            (void)WritePartialMessage(*message.structure, message.sections, output);
    }
    return 0;
}
