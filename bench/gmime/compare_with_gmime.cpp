// Reads names of message files, one on each line, and shows where this program and GMime differ about them.
// With -q it measures both on the same files instead: time in turns, memory in a process for each.
//
// Where they differ on purpose:
//   - A multipart without parts, a message without a header and text in place of a part's header are shown as
//     text here; GMime returns no part, no message, or drops the lines.
//   - A type without a subtype is text/plain here, as in the standard, and application/octet-stream there.
//   - A quoted or commented transfer encoding counts here. So do Base64 groups that miss their padding, and
//     Base64 lines after a padding.
//   - Of two parameters of the same name the last one counts here; an extended one before both.
//   - Backslashes of a Windows path in quotes stay.
//   - An unquoted comma or a semicolon always parts addresses, and an entry without an address stays.
//   - Dates with a zone that touches the time ("10:11:12+0300"), in ISO form or without a zone are read.
//   - An encoded word that was cut off is decoded as far as it goes.
//   - Attached messages are as they were received here; GMime writes them again, for example without the
//     spaces after boundaries.

#include <gmime/gmime.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <iostream>

#include "support/DescribeMessage.h"

namespace mailer::bench {
namespace {

std::string TextOf(const char* text) { return text ? text : ""; }

void AddPeople(std::vector<Person>& people, InternetAddressList* list) {
    for (int i = 0; list && i < internet_address_list_length(list); ++i) {
        InternetAddress* address = internet_address_list_get_address(list, i);
        if (INTERNET_ADDRESS_IS_GROUP(address))
            AddPeople(people, internet_address_group_get_members(INTERNET_ADDRESS_GROUP(address)));
        else
            people.push_back({TextOf(internet_address_get_name(address)),
                              TextOf(internet_address_mailbox_get_addr(INTERNET_ADDRESS_MAILBOX(address)))});
    }
}

// GMime writes attached messages again, with the requested line ends.
GMimeFormatOptions* writing = nullptr;

MessageFacts GMimeFacts(GMimeMessage* message);

void AddBytes(PartFacts& facts, GMimeStream* memory) {
    const GByteArray* bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(memory));
    facts.size = bytes->len;
    facts.sha256 = crypto::LowerHex(
        crypto::Hash(crypto::HashKind::Sha256, {reinterpret_cast<const char*>(bytes->data), bytes->len}));
}

void AddLeaves(std::vector<PartFacts>& parts, GMimeObject* object) {
    if (!object) return;
    if (GMIME_IS_MULTIPART(object)) {
        for (int i = 0; i < g_mime_multipart_get_count(GMIME_MULTIPART(object)); ++i)
            AddLeaves(parts, g_mime_multipart_get_part(GMIME_MULTIPART(object), i));
        return;
    }
    PartFacts facts;
    GMimeContentType* type = g_mime_object_get_content_type(object);
    char* name = g_mime_content_type_get_mime_type(type);
    facts.type = ToLowerAscii(TextOf(name));
    g_free(name);
    facts.charset = ToLowerAscii(TextOf(g_mime_content_type_get_parameter(type, "charset")));
    facts.disposition = ToLowerAscii(TextOf(g_mime_object_get_disposition(object)));
    facts.contentId = TextOf(g_mime_object_get_content_id(object));
    GMimeStream* memory = g_mime_stream_mem_new();
    if (GMIME_IS_PART(object)) {
        facts.name = TextOf(g_mime_part_get_filename(GMIME_PART(object)));
        if (GMimeDataWrapper* content = g_mime_part_get_content(GMIME_PART(object)))
            g_mime_data_wrapper_write_to_stream(content, memory);
    } else if (GMIME_IS_MESSAGE_PART(object)) {
        facts.name = TextOf(g_mime_object_get_content_disposition_parameter(object, "filename"));
        if (GMimeMessage* message = g_mime_message_part_get_message(GMIME_MESSAGE_PART(object))) {
            g_mime_object_write_to_stream(GMIME_OBJECT(message), writing, memory);
            facts.message = std::make_shared<MessageFacts>(GMimeFacts(message));
        }
    }
    AddBytes(facts, memory);
    g_object_unref(memory);
    parts.push_back(std::move(facts));
}

MessageFacts GMimeFacts(GMimeMessage* message) {
    MessageFacts facts;
    // GMime keeps the tabs of folded lines.
    facts.subject = ReplaceAll(TextOf(g_mime_message_get_subject(message)), "\t", " ");
    AddPeople(facts.from, g_mime_message_get_from(message));
    AddPeople(facts.to, g_mime_message_get_to(message));
    AddPeople(facts.cc, g_mime_message_get_cc(message));
    if (GDateTime* date = g_mime_message_get_date(message)) {
        char* text = g_date_time_format(date, "%a, %-d %b %Y %H:%M:%S %z");
        facts.date = TextOf(text);
        g_free(text);
    }
    facts.messageId = TextOf(g_mime_message_get_message_id(message));
    AddLeaves(facts.parts, g_mime_message_get_mime_part(message));
    return facts;
}

GMimeMessage* ParseWithGMime(const std::string& path) {
    GMimeStream* stream = g_mime_stream_file_open(path.c_str(), "r", nullptr);
    if (!stream) return nullptr;
    GMimeParser* parser = g_mime_parser_new_with_stream(stream);
    g_object_unref(stream);
    GMimeMessage* message = g_mime_parser_construct_message(parser, nullptr);
    g_object_unref(parser);
    return message;
}

void DecodeLeaves(GMimeObject* object, GMimeStream* sink, Totals& totals) {
    if (!object) return;
    if (GMIME_IS_MULTIPART(object)) {
        for (int i = 0; i < g_mime_multipart_get_count(GMIME_MULTIPART(object)); ++i)
            DecodeLeaves(g_mime_multipart_get_part(GMIME_MULTIPART(object), i), sink, totals);
        return;
    }
    ++totals.leaves;
    if (GMIME_IS_MESSAGE_PART(object)) {
        if (GMimeMessage* message = g_mime_message_part_get_message(GMIME_MESSAGE_PART(object)))
            DecodeLeaves(g_mime_message_get_mime_part(message), sink, totals);
    } else if (GMIME_IS_PART(object)) {
        if (GMimeDataWrapper* content = g_mime_part_get_content(GMIME_PART(object)))
            totals.bytes += static_cast<std::uint64_t>(
                std::max<ssize_t>(0, g_mime_data_wrapper_write_to_stream(content, sink)));
    }
}

void MeasureWithGMime(const std::string& path, Totals& totals) {
    const auto start = std::chrono::steady_clock::now();
    if (GMimeMessage* message = ParseWithGMime(path)) {
        ++totals.files;
        GMimeStream* sink = g_mime_stream_null_new();
        DecodeLeaves(g_mime_message_get_mime_part(message), sink, totals);
        g_object_unref(sink);
        g_object_unref(message);
    }
    totals.seconds += std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The most memory that a process of its own needs for all files, in kB.
template <class Measure>
long MemoryOf(const std::vector<std::string>& paths, Measure measure) {
    const pid_t child = fork();
    if (child == 0) {
        Totals totals;
        for (const std::string& path : paths) measure(path, totals);
        _exit(0);
    }
    rusage usage{};
    int state = 0;
    return wait4(child, &state, 0, &usage) == child ? usage.ru_maxrss : 0;
}

void Compare(const std::vector<std::string>& paths) {
    std::size_t same = 0;
    for (const std::string& path : paths) {
        const Result<TRFCMessage> parsed = ParseFile(path);
        GMimeMessage* message = ParseWithGMime(path);
        const bool hasCrLf =
            parsed && ReadAll(*parsed->Raw(0, 1000)).ValueOr("").find("\r\n") != std::string::npos;
        g_mime_format_options_set_newline_format(
            writing, hasCrLf ? GMIME_NEWLINE_FORMAT_DOS : GMIME_NEWLINE_FORMAT_UNIX);
        const std::string ours = parsed ? JsonMembers(DescribeMessage(parsed->Root())) : "unreadable";
        const std::string theirs = message ? JsonMembers(GMimeFacts(message)) : "unreadable";
        if (message) g_object_unref(message);
        if (ours == theirs) {
            ++same;
            continue;
        }
        std::cout << path << "\n  here  " << ours << "\n  GMime " << theirs << '\n';
    }
    std::cout << same << " of " << paths.size() << " the same\n";
}

void Measure(const std::vector<std::string>& paths) {
    const long ourMemory = MemoryOf(paths, MeasureFile), theirMemory = MemoryOf(paths, MeasureWithGMime);
    Totals ours, theirs;
    for (int round = 0; round < 5; ++round) {
        for (const std::string& path : paths) MeasureFile(path, ours);
        for (const std::string& path : paths) MeasureWithGMime(path, theirs);
    }
    std::printf("here  %9.3f s, %8ld kB, %llu leaves, %llu bytes\n", ours.seconds, ourMemory,
                static_cast<unsigned long long>(ours.leaves), static_cast<unsigned long long>(ours.bytes));
    std::printf("GMime %9.3f s, %8ld kB, %llu leaves, %llu bytes\n", theirs.seconds, theirMemory,
                static_cast<unsigned long long>(theirs.leaves),
                static_cast<unsigned long long>(theirs.bytes));
    std::printf("time %.2f of GMime's\n", ours.seconds / theirs.seconds);
}

}
}

int main(int count, char** arguments) {
    g_mime_init();
    mailer::bench::writing = g_mime_format_options_new();
    std::vector<std::string> paths;
    for (std::string path; std::getline(std::cin, path);)
        if (!path.empty()) paths.push_back(path);
    if (count > 1 && std::string_view(arguments[1]) == "-q")
        mailer::bench::Measure(paths);
    else
        mailer::bench::Compare(paths);
}
