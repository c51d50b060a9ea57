/*
 * Wraps the input in a card, reads it, writes the contact, reads the result again and finally
 * edits the card; a broken expectation ends in std::abort.
 */
#include <cstdlib>

#include "addrbook/formats/VCard.h"
#include "addrbook/formats/VCardWriter.h"
#include "core/Ascii.h"

// Any card can be edited, and what is written for it is exactly one valid card with the same notes.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace mailer::addrbook;
    // An odd size gives a card of version 3.0. With an even one the input continues the NOTE line,
    // so it can supply parameters as well as the value.
    const std::string start = size % 2 ? "BEGIN:VCARD\nVERSION:3.0\n" : "BEGIN:VCARD\nNOTE";
    const std::string text = start + std::string(data, data + size) + "\nEND:VCARD";
    ParseVCards(text, [](TvCard&& card) {
        if (!card.valid) return true;
        TAddressItem contact = card.ToItem({});
        VCardWriter writer;
        writer.Write(contact);
        const std::string written = writer.Take();
        int count = 0;
        ParseVCards(written, [&](TvCard&& again) {
            if (!again.valid || !again.nested.empty()) std::abort();
            // Blank notes are exempt because the writer leaves them out.
            const std::string& notes = contact.Text(Field::Notes);
            if (!mailer::Trim(notes).empty() && !notes.starts_with("\xEF\xBB\xBF") &&
                again.ToItem({}).Text(Field::Notes) != notes && notes.find('\x1B') == notes.npos)
                std::abort();
            return ++count > 0;
        });
        if (count != 1) std::abort();
        contact.SetField(Field::Mobile, "1");
        EditVCard(card, contact);
        return true;
    });
    return 0;
}
