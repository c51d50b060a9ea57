/*
 * Feeds arbitrary bytes to the archive reader, walks whatever nodes it reports and drops the
 * extracted content. No result is compared, so an input fails only by crashing, hanging or
 * tripping a sanitizer.
 */
#include "backup/archive/Archive.h"

#include <cstdint>

#include "backup/archive/BlockStream.h"
#include "core/ByteReader.h"

using namespace mailer;
using namespace mailer::backup;

static void Walk(const Archive& archive, const Archive::Nodes& list, int depth) {
    FunctionOutput nowhere([](std::string_view) { return Status(); });
    for (const Node& node : list.nodes) {
        (void)archive.Extract(node, nowhere);
        // Sections enter at depth 0, so nodes at depths 0, 1 and 2 are extracted. The bound ends
        // the recursion however deeply an input nests its nodes.
        if (depth < 2) Walk(archive, archive.Children(node), depth + 1);
    }
}

// The input is tried as a whole archive, and as the nodes after a valid header.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string bytes(reinterpret_cast<const char*>(data), size);
    std::string block, header;
    StringOutput output(block);
    BlockWriter blocks(output);
    (void)blocks.Write(Record().ToBytes());
    (void)blocks.Finish();
    ByteWriter out(header);
    out.U64(0x19500601);
    out.U32(static_cast<std::uint32_t>(block.size()));
    for (const std::string& file : {bytes, header + block + bytes})
        if (const auto archive = Archive::Open(std::make_shared<MemoryFile>(file), "fuzz",
                                               ArchiveKind::Backup, [] { return "secret"; })) {
            Walk(*archive, archive->Sections(), 0);
            (void)archive->GetProof([](std::string_view) { return "code"; });
        }
    return 0;
}
