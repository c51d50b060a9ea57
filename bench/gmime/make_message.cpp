// Writes a message with the named file attached, here and with GMime: time in turns, memory in a process for
// each.

#include <gmime/gmime.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>

#include "core/platform/File.h"
#include "message/maker/MakerParts.h"

namespace mailer::bench {
namespace {

// Both sides write here, which keeps the speed of a disk's writing out of the comparison. Reading
// the attached file still counts.
const char* const kMade = "/dev/null";

void MakeHere(const char* path) {
    TMsgMakerMultiPart parts;
    parts.Add(std::make_unique<TMsgMakerTextPart>("see below"));
    parts.Add(std::make_unique<TMsgMakerSinglePart>(TAttach::FromFile(path)));
    const auto file = platform::File::Open(kMade, platform::OpenMode::Write);
    FileOutput output(**file);
    // Each later step runs only while the status is good, so the first failure is the one that
    // gets printed. The headers are taken after Prepare has succeeded, and the added line break is
    // the empty line that ends them.
    Status status = parts.Prepare({});
    if (status) status = output.Write(parts.GetHeaders() + "\r\n");
    if (status) status = parts.WriteBody(output);
    if (status) status = output.Finish();
    if (!status) std::puts(status.error().text.c_str());
}

void MakeWithGMime(const char* path) {
    GMimeMultipart* parts = g_mime_multipart_new_with_subtype("mixed");
    GMimeTextPart* text = g_mime_text_part_new_with_subtype("plain");
    g_mime_text_part_set_text(text, "see below");
    g_mime_multipart_add(parts, GMIME_OBJECT(text));
    GMimePart* part = g_mime_part_new_with_type("application", "octet-stream");
    GMimeStream* stream = g_mime_stream_file_open(path, "r", nullptr);
    GMimeDataWrapper* content = g_mime_data_wrapper_new_with_stream(stream, GMIME_CONTENT_ENCODING_DEFAULT);
    g_mime_part_set_content(part, content);
    // The best encoding is found by reading through the content, so the content must be set before
    // this call. The constraint keeps the result within 7-bit text.
    g_mime_part_set_content_encoding(
        part, g_mime_part_get_best_content_encoding(part, GMIME_ENCODING_CONSTRAINT_7BIT));
    g_mime_multipart_add(parts, GMIME_OBJECT(part));
    GMimeStream* output = g_mime_stream_file_open(kMade, "w", nullptr);
    g_mime_object_write_to_stream(GMIME_OBJECT(parts), nullptr, output);
    // The multipart, the part and the data wrapper hold references of their own, so this gives up
    // just the ones that this function got on creation. The casts give the list a single type.
    for (gpointer object : {gpointer(output), gpointer(content), gpointer(stream), gpointer(part),
                            gpointer(text), gpointer(parts)})
        g_object_unref(object);
}

using Make = void (*)(const char* path);

double TimeOf(Make make, const char* path) {
    const auto start = std::chrono::steady_clock::now();
    make(path);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// In kB.
long MemoryOf(Make make, const char* path) {
    const pid_t child = fork();
    if (child == 0) {
        make(path);
        // Leaves without running the exit handlers that the child inherited from its parent.
        _exit(0);
    }
    rusage usage{};
    int state = 0;
    return wait4(child, &state, 0, &usage) == child ? usage.ru_maxrss : 0;
}

}
}

int main(int count, char** arguments) {
    using namespace mailer::bench;
    if (count != 2) return std::puts("make_message FILE"), 1;
    g_mime_init();
    // Measured before the timing, so that the children are not forked from a process whose heap
    // the rounds have already enlarged.
    const long ourMemory = MemoryOf(MakeHere, arguments[1]),
               theirMemory = MemoryOf(MakeWithGMime, arguments[1]);
    double ours = 0, theirs = 0;
    // The two sides alternate, so that a slow spell of the machine or a warming file cache touches
    // both. The sums are printed undivided: the seconds are those of five messages.
    for (int round = 0; round < 5; ++round) {
        ours += TimeOf(MakeHere, arguments[1]);
        theirs += TimeOf(MakeWithGMime, arguments[1]);
    }
    std::printf("here  %7.3f s, %6ld kB\nGMime %7.3f s, %6ld kB\ntime %.2f of GMime's\n", ours, ourMemory,
                theirs, theirMemory, ours / theirs);
}
