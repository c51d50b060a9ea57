#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <utility>

#include "addrbook/formats/Entries.h"
#include "addrbook/formats/VCard.h"

namespace mailer::addrbook {

// Writes contacts and groups as vCard 2.1. A photo is written if the contact carries it as pending bytes.
class VCardWriter {
public:
    // The size of the card in a QR code.
    static constexpr std::size_t kQrCodeLimit = 250;

    // With a limit in bytes, the most useful properties come first and those that do not fit are left out.
    // Such a card has version 3.0, which is shorter and read by more telephones.
    explicit VCardWriter(std::optional<std::size_t> limit = {}) : limit_(limit) {}

    void Write(const TAddressItem& contact);
    // The cards of the members are written between these two.
    void BeginGroup(const TAddressGroup& group);
    void EndGroup(const TAddressGroup& group);

    // Returns what was written since the last call.
    std::string Take() { return std::exchange(text_, {}); }

private:
    bool Begin();
    void Add(const std::string& lines);

    const std::optional<std::size_t> limit_;
    std::size_t used_ = 0;
    bool isGroupOpen_ = false;
    std::string text_;
};

// Returns the text of a valid card with the changes from `card.ToItem(edited.modified)` to `edited`, in the
// card's own version. Every property that the changes do not concern stays as it is.
std::string EditVCard(const TvCard& card, const TAddressItem& edited);

}
