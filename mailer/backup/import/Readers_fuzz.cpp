/*
 * Feeds arbitrary bytes to the import readers to find inputs that they cannot cope with. Each run
 * treats the input after its first byte as one file, and all runs share one Target with the
 * objects that an ImportSink needs. Readers that take a ByteFile get the bytes from memory; the
 * processors take paths, so for them the bytes are written to disk under several names.
 */
#include <cstdint>

#include "backup/import/OldBases.h"
#include "backup/import/OutlookExpress.h"
#include "backup/import/Processors.h"
#include "backup/import/UnixMailbox.h"
#include "crypto/MasterKey.h"
#include "store/folders/MailStore.h"

using namespace mailer;
using namespace mailer::backup;

namespace {

// The order of the members matters: `context` is built from members above it, and `handle` from
// `context`.
struct Target {
    platform::PrivateFolder folder = *platform::PrivateFolder::Make("velora-fuzz");
    PlainFiles files;
    crypto::SecretBox secrets{*crypto::MasterKey::Random()};
    platform::RequestQueue queue;
    StoreContext context{folder.Path() / "MAIL", files, secrets, platform::SystemClock(), queue};
    Ref<FolderHandle> handle = MakeRef<FolderHandle>(
        files, FolderChanges(queue), MakeRef<TUser>(context, TUser::Role::Root, context.dataFolder));
};

}

// The first byte chooses the reader. The folder has no base, so nothing is stored.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static Target target;
    if (size == 0) return 0;
    const auto file =
        std::make_shared<MemoryFile>(std::string(reinterpret_cast<const char*>(data) + 1, size - 1));
    ImportReport report;
    ImportSink sink(ActionRegistry::Local(), target.handle, "fuzz", report);
    std::vector<DbxFolder> folders;
    // A first byte of 10 gives 2 and so selects the same reader as 2 does; a remainder of 7 takes
    // the default branch.
    switch (const int reader = data[0] % 8) {
        case 0:
        case 1:
        case 2:
            (void)ReadMailbox(file, {.kind = MailboxKind(reader)}, sink);
            break;
        case 3:
            (void)ReadMbxMessages(*file, sink);
            break;
        case 4:
            (void)ReadDbxMessages(*file, sink);
            break;
        case 5:
            (void)ReadDbxFolders(*file, folders);
            break;
        case 6:
            (void)ReadMsbMessages(*file, {}, sink);
            break;
        default:
            const auto& directory = target.folder.Path();
            // These files stay in the folder between runs, so Resize(0) drops what a longer
            // earlier input may have left.
            for (const char* name :
                 {"profiles.ini", "descmap.pce", "hierarch.pm", "pmail.ini", "main.pmt", "appreg", "x.pst"})
                if (const auto list = platform::File::Open(directory / name, platform::OpenMode::Create))
                    (void)((*list)->Resize(0) && (*list)->WriteAt(0, file->Bytes()));
            for (const TMailboxImportProcessor& processor : ImportProcessors()) {
                FoundMailboxes found;
                // A processor with masks reads a single file, so it gets "x.pst" instead of the
                // directory.
                processor.read(processor.fileMasks.empty() ? directory : directory / "x.pst", found);
            }
    }
    std::filesystem::remove_all(target.context.dataFolder);
    return 0;
}
