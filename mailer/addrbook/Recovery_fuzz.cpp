#include "addrbook/Recovery.h"
#include "addrbook/formats/BookRecords.h"

// Any bytes can be read as a book file, and as the data of each kind of record.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer::addrbook;
    const std::string_view bytes(reinterpret_cast<const char*>(data), size);
    RecoverBook(bytes, false, {}, {});
    RecoverBook(std::string(BookHeader().DataBase(), '\0') + MakeEntryRecord(EntryKind::Contact, {1}, bytes),
                true, {}, {});
    Serialize(DeserializeContact(bytes));
    Serialize(DeserializeGroup(bytes));
    Serialize(DeserializeControl(bytes));
    return 0;
}
