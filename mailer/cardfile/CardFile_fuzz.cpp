/*
 * Feeds arbitrary bytes to the readers of forms, value lists and field values, and writes back
 * what could be loaded, so that malformed input exposes crashes.
 */
#include <cstdint>

#include "cardfile/FormValues.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer::cardfile;
    const std::string text(reinterpret_cast<const char*>(data), size);
    if (const auto loaded = LoadCardFile(text)) {
        loaded->card.WritePlainMessage();
        EncodeTransferText(DecodeTransferText(loaded->card.listsData));
    }
    TListData::FromTexts(text, text).GetDataText();
    ParseValuesText(text);
    ParseValuesXml(text);
    return 0;
}
