#include <cstdlib>

#include "addrbook/formats/Ldif.h"

// Whatever a contact holds, it is written as exactly one record with the same name.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer;
    using namespace mailer::addrbook;
    StringInput input({reinterpret_cast<const char*>(data), size});
    LdifReader reader(input);
    while (const auto entry = reader.Next()) {
        if (const auto group = GroupOf(*entry)) LdifRecord(group->group, {});
        const auto read = ContactOf(*entry);
        if (!read) continue;
        const std::string written = LdifRecord(read->contact);
        StringInput writtenInput(written);
        LdifReader again(writtenInput);
        const auto record = again.Next();
        if (!record || again.Next() || record->GetValue("cn") != read->contact.DisplayName()) std::abort();
    }
    return 0;
}
