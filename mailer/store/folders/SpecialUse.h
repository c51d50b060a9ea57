#pragma once

namespace mailer {

// What a mail server keeps in a folder besides ordinary mail (RFC 6154, RFC 8457). The numbers are stored.
enum class SpecialUse : int {
    None = 0,
    Sent = 1,
    Trash = 2,
    Drafts = 3,
    Junk = 4,
    // These show messages that are in other folders too.
    All = 5,
    Flagged = 6,
    Important = 7,
};

constexpr bool ShowsMailOfOtherFolders(SpecialUse use) {
    return use == SpecialUse::All || use == SpecialUse::Flagged || use == SpecialUse::Important;
}

}
