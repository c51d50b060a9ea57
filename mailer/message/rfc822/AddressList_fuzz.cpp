#include <cstdlib>

#include <algorithm>

#include "core/MailAddress.h"
#include "message/rfc822/AddressList.h"
#include "message/rfc822/HeaderWriter.h"

// What the parser made of any line can be written and read again, and no header that holds it is broken.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer;
    const std::string_view line(reinterpret_cast<const char*>(data), size);
    const TRFCAddressList list(line);
    const std::string text = list.ToHeaderText();
    // Pieces of broken encoded words and escapes may come to form a whole one.
    if (line.find_first_of("?\x1B") == std::string_view::npos && TRFCAddressList(text).size() != list.size())
        std::abort();
    for (const TRFCAddressItem& item : list)
        if (TRFCAddressList(item.GetFullText()).size() != 1) std::abort();
    ExtractAddrInfo(line);
    SplitAddressList(line);
    HeaderWriter writer;
    writer.Addresses("To", list);
    const std::string header = writer.Take();
    if (!header.empty())
        for (const TRFCAddressItem& read : TRFCAddressList(header.substr(3)))
            if (std::ranges::none_of(list, [&](const auto& item) {
                    return IsSameAddress(item.GetAddress(), read.GetAddress());
                }))
                std::abort();
    for (std::size_t at = 0; (at = header.find('\n', at)) != std::string::npos && ++at < header.size();)
        if (header[at] != ' ') std::abort();
    return 0;
}
