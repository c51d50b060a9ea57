#pragma once

namespace mailer {

// What is known about a message that a check has just fetched.
struct FetchedMessage {
    // The list of received mail names it, but the user wants it once more.
    bool isWantedAgain = false;
    // An earlier check has deleted a message with the same id on the server, which has not confirmed it. The
    // server may have kept that message, or given its id to a new one. If its text was not recorded, it is
    // unknown which of them this is.
    enum class Deletion { None, OfThis, OfAnother, Unknown } unconfirmed = Deletion::None;
    // A message with the same text in a folder here.
    enum class Copy { None, Kept, Deleted } copy = Copy::None;
    // The list named the id, but the header on the server seemed to be that of another message.
    bool hasReusedId = false;
};

struct Recognition {
    enum class Kind {
        New,
        Copy,    // It is here, so it must not be stored twice.
        Deleted, // The user has deleted it, so it must not be stored again.
    } kind = Kind::New;
    // The unconfirmed deletion was meant for this message, and must be repeated.
    bool repeatsDeletion = false;
    bool operator==(const Recognition&) const = default;
};

// In doubt, a message is new.
Recognition Recognise(const FetchedMessage& message);

}
