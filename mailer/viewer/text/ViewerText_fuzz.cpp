#include <cstddef>
#include <cstdint>

#include "viewer/text/Enriched.h"
#include "viewer/text/MessageSource.h"
#include "viewer/text/RtfReader.h"
#include "viewer/text/Smileys.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer::viewer;
    const std::string_view input(reinterpret_cast<const char*>(data), size);
    RtfToHtml(input);
    EnrichedToHtml(input, {});
    SourceToHtml(std::string(input), {});
    TTextToImageDescrList smileys;
    smileys.Add({":)", "smile"});
    smileys.ReplaceInHtml(input);
    return 0;
}
