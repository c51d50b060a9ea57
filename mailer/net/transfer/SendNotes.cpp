/*
 * Marks notes inside a memo so that they can be told from the user's own text, reads them back and
 * takes them out. MakeSendNote() encloses a text in two invisible characters, and FindNote() is
 * the search on which both reading and removing rest. Notes without these characters are
 * recognised line by line through IsOldNote(), after the enclosed ones have been taken out.
 * Nothing here keeps state between calls.
 */
#include "net/transfer/SendNotes.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "core/Ascii.h"
#include "net/transfer/SendFailures.h"

namespace mailer {

namespace {

// Invisible characters around each note, so that the user's text is never taken for one.
constexpr std::string_view kNoteStart = "\u2063", kNoteEnd = "\u2064";

// Returns where the first note begins and ends.
std::optional<std::pair<std::size_t, std::size_t>> FindNote(std::string_view memo) {
    for (std::size_t end = 0; (end = memo.find(kNoteEnd, end)) != memo.npos;) {
        // The nearest start before the end counts, so a stray start further up stays with the
        // user's text. An end without a start is passed over, and the search goes on after it.
        const std::size_t start = memo.substr(0, end).rfind(kNoteStart);
        end += kNoteEnd.size();
        if (start != memo.npos) return std::pair(start, end);
    }
    return std::nullopt;
}

std::string WithoutEnclosedNotes(std::string memo) {
    while (const auto note = FindNote(memo)) {
        // In "Hi", line break, note, the note starts at 3 and memo[2] is the line break, which
        // goes too and leaves "Hi".
        memo.erase(note->first, note->second - note->first);
        // The line break before it, or else the one after it, was added with the note.
        if (const std::size_t at = note->first; at > 0 && memo[at - 1] == '\n')
            memo.erase(at - 1, 1);
        else if (at == 0 && memo.starts_with('\n'))
            memo.erase(0, 1);
    }
    return memo;
}

// The notes of versions that did not enclose them, each on a line of its own. What a user could have written
// word for word is left out.
constexpr std::pair<std::string_view, std::string_view> kOldNotes[] = {
    {"The connection broke before the server confirmed the message. It may have reached ",
     ". Unpark the message to send it again."},
    {"The connection broke before the server confirmed the message. It may have reached ",
     ". To send it again, choose \"Release for sending\"."},
    {"The message travels in parts: ", " have been delivered. When it is sent again, all of them are."},
    {"The message is sent in parts, and some recipients have received only ",
     ". Unpark the message to send them all parts again."},
    {"The message is sent in parts, and some recipients have received only ",
     ". To send them all parts again, choose \"Release for sending\"."},
    {"The message was sent but could not be moved to the Sent folder.", ""},
    {"The message was sent but could not be moved to the Sent folder. This is tried again whenever mail is "
     "fetched or sent.",
     ""},
    {"This message was sent already. The Sent folder has its copy.", ""},
};
constexpr std::string_view kOldDelivered = "Already delivered to ";

bool IsOldNote(std::string_view line) {
    line = Trim(line);
    // The full stop is cut off before the split, hence the 1. "Already delivered to a@x, b@y." is
    // a note, while "Already delivered to my boss." is the user's, because it has no @.
    if (line.starts_with(kOldDelivered) && line.ends_with('.'))
        return std::ranges::all_of(
            Split(line.substr(kOldDelivered.size(), line.size() - kOldDelivered.size() - 1), ','),
            [](std::string_view address) {
                address = Trim(address);
                return address.find('@') != address.npos && address.find(' ') == address.npos;
            });
    return std::ranges::any_of(kOldNotes, [line](const auto& note) {
        if (note.second.empty()) return line == note.first;
        // The end is looked for after the beginning has been cut off, so the two cannot overlap in
        // a short line.
        return line.starts_with(note.first) && line.substr(note.first.size()).ends_with(note.second);
    });
}

}

std::string MakeSendNote(std::string_view text) {
    return std::string(kNoteStart).append(text).append(kNoteEnd);
}

std::string GetSendNotes(std::string_view memo) {
    std::string notes;
    const auto add = [&notes](std::string_view note) { (notes += notes.empty() ? "" : "\n") += note; };
    // Enclosed notes are left out here, or a line in one of them could be added twice. The views
    // from Split() point into `others`, which must outlive them.
    const std::string others = WithoutEnclosedNotes(std::string(memo));
    for (const std::string_view line : Split(others, '\n'))
        if (IsOldNote(line)) add(line);
    while (const auto note = FindNote(memo)) {
        const std::string_view whole = memo.substr(note->first, note->second - note->first);
        add(whole.substr(kNoteStart.size(), whole.size() - kNoteStart.size() - kNoteEnd.size()));
        memo.remove_prefix(note->second);
    }
    return notes;
}

// An enclosed note with no text does not count.
bool HasSendNote(std::string_view memo) { return !GetSendNotes(memo).empty(); }

std::string WithoutSendNotes(std::string memo) {
    const std::string others = WithoutEnclosedNotes(std::move(memo));
    std::vector<std::string_view> lines = Split(others, '\n');
    std::erase_if(lines, IsOldNote);
    return Join(lines, "\n");
}

}
