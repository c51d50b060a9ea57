#include "message/maker/AutomaticMail.h"

#include <algorithm>
#include <array>

#include "core/Ascii.h"

namespace mailer {

namespace {

// Returns whether the part of an address before the "@" names a program.
bool IsProgram(std::string_view localPart) {
    constexpr std::array<std::string_view, 6> names = {"mailerdaemon", "postmaster", "bounce",
                                                       "bounces",      "listserv",   "majordomo"};
    std::string name = ToLowerAscii(localPart);
    std::erase_if(name, [](char c) { return c == '-' || c == '_' || c == '.'; });
    // Some senders add a department or a number, as in "no-reply+123".
    const bool takesNoReply = std::ranges::any_of(std::array{"noreply", "donotreply", "dontreply"},
                                                  [&](const char* start) { return name.starts_with(start); });
    return takesNoReply || std::ranges::count(names, name) > 0 || StartsWithNoCase(localPart, "owner-") ||
           EndsWithNoCase(localPart, "-request") || EndsWithNoCase(localPart, "-bounces");
}

// Returns the first word of a value, before ";" and comments.
std::string_view FirstWord(std::string_view value) {
    return Trim(value.substr(0, value.find_first_of(";( \t")));
}

}

bool IsReport(const TRFCMessage& message) {
    return message.Root().MediaType() == "multipart/report" ||
           ReplaceAll(message.Headers().Value("Return-Path"), " ", "").starts_with("<>");
}

bool IsFromNoReplyAddress(const TRFCMessage& message) {
    return !IsReport(message) && IsProgram(message.Headers().Author().localPart);
}

bool MayAnswerAutomatically(const TRFCMessage& message) {
    const HeaderFields fields = message.Headers();
    if (IsReport(message)) return false;
    if (fields.Has("Auto-Submitted") && !EqualNoCase(FirstWord(fields.Value("Auto-Submitted")), "no"))
        return false;
    for (std::string_view word : {"bulk", "junk", "list", "auto_reply"})
        if (EqualNoCase(FirstWord(fields.Value("Precedence")), word)) return false;
    // Its sender is usually forged, so somebody else would get the answer.
    if (EqualNoCase(FirstWord(fields.Value("X-Spam-Flag")), "yes")) return false;
    for (std::string_view name : {"X-Auto-Response-Suppress", "X-Autoreply", "X-Autorespond", "X-Loop"})
        if (fields.Has(name)) return false;
    for (std::size_t i = 0; i < fields.Count(); ++i)
        if (StartsWithNoCase(fields.Name(i), "List-")) return false;
    // The answer would go to Reply-To, and Return-Path reveals a list or a daemon behind a person's name.
    for (std::string_view name : {"Reply-To", "Return-Path"})
        for (const TRFCAddressItem& item : TRFCAddressList(fields.Value(name)))
            if (IsProgram(item.localPart)) return false;
    const TRFCAddressItem author = fields.Author();
    return !author.domain.empty() && !IsProgram(author.localPart);
}

std::set<std::string, LessAddress> SendersOf(const HeaderFields& fields) {
    std::set<std::string, LessAddress> senders;
    for (const std::string_view name : {"From", "Reply-To", "Sender", "Return-Path"})
        for (const TRFCAddressItem& item : TRFCAddressList(fields.Value(name)))
            senders.insert(item.GetAddress());
    return senders;
}

std::optional<ReadingRequest> FindReadingRequest(const TRFCMessage& message) {
    const HeaderFields fields = message.Headers();
    // A confirmation of a confirmation, or one that would never arrive.
    if (IsReport(message)) return std::nullopt;
    // The sender insists on something that is not known here.
    const std::string wishes = fields.Value("Disposition-Notification-Options");
    if (FindNoCase(wishes, "=required") != std::string::npos) return std::nullopt;

    ReadingRequest request;
    for (std::string_view name : {"Disposition-Notification-To", "X-Confirm-Reading-To"})
        if (request.recipients.empty())
            // Without a domain it may name a list or a file of the user.
            for (const TRFCAddressItem& item : TRFCAddressList(fields.Value(name)))
                if (!item.domain.empty()) request.recipients.Add(item);
    if (request.recipients.empty()) return std::nullopt;
    const std::string sender = ExtractAddress(fields.Value("Return-Path"));
    request.needsConsent = request.recipients.size() > 1 || !MayAnswerAutomatically(message) ||
                           !IsSameAddress(sender, request.recipients[0].GetAddress());
    return request;
}

}
