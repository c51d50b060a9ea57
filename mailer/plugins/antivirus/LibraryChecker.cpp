/*
 * Drives a virus checker in a shared library through the functions that the library exports. Load
 * fills library_, LeaveOut empties it and keeps a problem text, and the code that needs an export
 * tests library_ first. A check or cure asks the library which form of data it takes and goes on
 * to the next form if the export is missing or the answer is no. The library's code and report
 * text come back through Ask as a Verdict. Exports are looked up at the time of use, so a library
 * may offer just some of them.
 */
#include "plugins/antivirus/LibraryChecker.h"

#include <array>
#include <limits>

#include "core/Ascii.h"
#include "core/FileNames.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "crypto/TemporaryFile.h"
#include "message/content/Attachment.h"
#include "plugins/antivirus/TextNames.h"
#include "plugins/library/Library.h"
#include "plugins/library/Streams.h"

namespace mailer::plugins {

namespace fs = std::filesystem;

namespace {

// Bounds on the lengths that a library reports for its own texts and settings, tested before
// memory is set aside for them. The second is 67,108,864 bytes.
constexpr Int kMaxName = 1024, kMaxConfiguration = 64 << 20;
// The library takes the size of a memory block as an Int, so larger data cannot go to it in that
// form.
constexpr std::uint64_t kMaxInMemory = std::numeric_limits<Int>::max();

// Calls a check or cure with a report buffer of the character type.
template <class Char, class Call>
Verdict Ask(Call call) {
    std::array<Char, kvx::kReportSize> report{};
    const Int code = Guard([&] { return call(report.data()); }, kvx::kCheckFailed);
    // The library may fill the whole buffer. A zero in the last element ends the text there at the
    // latest, before it is read.
    report.back() = 0;
    // A library that says it did not check counts as a failed check, so the caller does not take
    // its answer for the absence of a check.
    return {code == kvx::kNotChecked ? kvx::kCheckFailed : code, TextOfBytes(TextOf(report.data()))};
}

// Passes a private copy of the data to `use`, and deletes it.
template <class Use>
Verdict WithFile(const DataRef& data, const std::string& name, Use use) {
    // The folder object lives until `use` has returned, so the path is valid only during that call
    // and must not be kept.
    const auto folder = platform::PrivateFolder::Make("velora-check");
    if (!folder) return Verdict::Failed(folder.error().text);
    const fs::path path = folder->Path() / CleanFileName(name);
    const auto file = platform::File::Open(path, platform::OpenMode::CreateNew);
    if (!file) return Verdict::Failed(file.error().text);
    FileInput input(data);
    FileOutput output(**file);
    const Result<std::uint64_t> copied = CopyStream(input, output);
    // Finish runs only after a complete copy. An error in either step returns here, so `use` never
    // gets a file that is cut short.
    if (const Status written = copied ? output.Finish() : copied.error(); !written)
        return Verdict::Failed(written.error().text);
    return use(path);
}

}

// On an error library_ keeps its former value, which is null in a new object. The object can then
// still be listed, with the reason passed to LeaveOut.
Status TAVDLLPlugin::Load() {
    auto library = Library::Load(path_, "JAV_Initialize", "JAV_Uninitialize");
    if (!library) return library.error();
    library_ = std::move(*library);
    return {};
}

// Afterwards GetName returns the file name, and CheckDataStream fails with the problem text in its
// report.
void TAVDLLPlugin::LeaveOut(std::string problem) {
    library_.reset();
    problem_ = std::move(problem);
}

// Zero means yes: an answer of 1 gives false, as does a missing function or library.
bool TAVDLLPlugin::Affirms(const char* question) const {
    const auto ask = library_ ? library_->Find<Int()>(question) : nullptr;
    return ask && Guard(ask) == 0;
}

// Asks twice: a null buffer with size -1 gets the length, then a buffer of that length gets the
// text. No library, no such function, a length outside 1 to 1024 or a failed second call gives an
// empty string, which callers replace by a general text.
std::string TAVDLLPlugin::ReadText(const char* function) const {
    const auto read = library_ ? library_->Find<Int(char*, Int)>(function) : nullptr;
    const Int length = read ? Guard([&] { return read(nullptr, -1); }) : 0;
    if (length < 1 || length > kMaxName) return {};
    std::string text(std::size_t(length), ' ');
    if (Guard([&] { return read(text.data(), length); }) < 1) return {};
    // Going through c_str() cuts the text at its first zero byte. If the length is 8 but the bytes
    // are "Scan" and a zero, the result is "Scan" without the rest.
    return TextOfBytes(Trim(text.c_str()));
}

std::string TAVDLLPlugin::GetName() const {
    if (!library_) return path_.filename();
    const std::string name = ReadText("JAV_GetName");
    return name.empty() ? GetLng(NamedText::GenericChecker) : name;
}

std::string TAVDLLPlugin::GetVersion() const {
    const std::string version = ReadText("JAV_GetVersion");
    return version.empty() ? GetLng(NamedText::UnknownCheckerVersion) : version;
}

// The result tells whether the library accepted the setup. Failing to read the new settings
// afterwards does not change it to false, and the settings stored earlier then stay.
bool TAVDLLPlugin::Setup() {
    if (!Affirms("JAV_Setup")) return false;
    const auto read = MAILER_EXPORT_OF(*library_, JAV_GetCfgData);
    if (!read || !GetStatus()) return true;
    Guard([&] {
        Int length = 0;
        if (read(nullptr, &length) != 0 || length < 1 || length > kMaxConfiguration) return 0;
        std::string data(std::size_t(length), '\0');
        // Calls the base class directly, because the override in this class would send the data
        // straight back to the library. The second read may lower the length, and substr drops the
        // unused end.
        if (read(data.data(), &length) == 0 && length >= 0)
            TAVChecker::SetCfgData(data.substr(0, std::size_t(length)));
        return 0;
    });
    return true;
}

// The library must get the data before the base class does, since the last line moves the string
// away. Without a library or this export, the settings are still kept in the base class.
void TAVDLLPlugin::SetCfgData(std::string data) {
    if (const auto write = library_ ? MAILER_EXPORT_OF(*library_, JAV_SetCfgData) : nullptr) {
        const WatchedCall watched(path_);
        Guard([&] { return write(data.data(), Int(data.size())); });
    }
    TAVChecker::SetCfgData(std::move(data));
}

// Tries the forms in the order stream, memory, file, and the first one that can be used gives the
// verdict. A library that offers none of them yields a failure, so the data does not pass as
// checked.
Verdict TAVDLLPlugin::CheckDataStream(const DataRef& data, const std::string& name) const {
    if (!library_) return Verdict::Failed(GetName() + ": " + problem_);
    const WatchedCall watched(path_);
    if (Affirms("JAV_StreamChecking")) {
        const Held<kvx::IStream> input = ReadingStream(data);
        // The extended function comes first because it also receives the file name, which the
        // plain one cannot take.
        if (const auto check = MAILER_EXPORT_OF(*library_, JAV_CheckStreamEx))
            return Ask<Wide>([&](Wide* report) { return check(input.get(), report, Utf16Of(name).c_str()); });
        if (const auto check = MAILER_EXPORT_OF(*library_, JAV_CheckStream))
            return Ask<char>([&](char* report) { return check(input.get(), report); });
    }
    // If the bytes cannot be read into memory, control leaves this branch and the file form gets
    // its turn.
    if (const auto check = MAILER_EXPORT_OF(*library_, JAV_CheckMemory);
        check && Affirms("JAV_MemoryChecking"))
        if (const Result<std::string> bytes = data->ReadWhole(kMaxInMemory))
            return Ask<char>([&](char* report) { return check(bytes->data(), Int(bytes->size()), report); });
    // The question comes before WithFile, so no copy is written for a library that cannot check
    // files.
    if (MAILER_EXPORT_OF(*library_, JAV_CheckFile) && Affirms("JAV_FileChecking"))
        return WithFile(data, name, [&](const fs::path& file) { return CheckFile(file, name); });
    return Verdict::Failed();
}

Verdict TAVDLLPlugin::CheckFile(const fs::path& file, const std::string& name) const {
    const auto check = library_ ? MAILER_EXPORT_OF(*library_, JAV_CheckFile) : nullptr;
    if (!check || !Affirms("JAV_FileChecking")) return TAVChecker::CheckFile(file, name);
    const WatchedCall watched(path_);
    return Ask<char>([&](char* report) { return check(file.c_str(), report); });
}

// Tries memory first, then streams, then a file. `cured` is assigned only when a branch has a
// result to offer; otherwise it keeps its value, and the caller must look at it as well as at the
// verdict.
Verdict TAVDLLPlugin::CureDataStream(const DataRef& data, const std::string& name, DataRef& cured) const {
    if (!library_) return Verdict::Failed();
    const WatchedCall watched(path_);
    if (const auto cure = MAILER_EXPORT_OF(*library_, JAV_CureMemory); cure && Affirms("JAV_MemoryChecking"))
        if (Result<std::string> bytes = data->ReadWhole(kMaxInMemory)) {
            Int size = Int(bytes->size());
            const Verdict verdict =
                Ask<char>([&](char* report) { return cure(bytes->data(), &size, report); });
            // The library cures in place and may only shrink the data. With 100 bytes passed in, a
            // size of 80 cuts the buffer to 80, while 120 or -1 is a failure.
            if (size < 0 || std::size_t(size) > bytes->size()) return Verdict::Failed(verdict.report);
            bytes->resize(std::size_t(size));
            if (verdict.code >= 0) cured = std::make_shared<MemoryFile>(std::move(*bytes));
            return verdict;
        }

    const auto cureNamed = MAILER_EXPORT_OF(*library_, JAV_CureStreamEx);
    const auto cureStream = MAILER_EXPORT_OF(*library_, JAV_CureStream);
    if ((cureNamed || cureStream) && Affirms("JAV_StreamChecking")) {
        const auto file = crypto::MakeTemporaryFile();
        if (!file) return Verdict::Failed(file.error().text);
        const Held<kvx::IStream> input = ReadingStream(data), output = WritingStream(*file);
        const Verdict verdict =
            cureNamed
                ? Ask<Wide>([&](Wide* report) {
                      return cureNamed(input.get(), output.get(), report, Utf16Of(name).c_str());
                  })
                : Ask<char>([&](char* report) { return cureStream(input.get(), output.get(), report); });
        // Here the code must be above zero and the output must hold something, so an empty output
        // never replaces the data.
        if (verdict.code > 0 && (*file)->Size().ValueOr(0) > 0) cured = *file;
        return verdict;
    }

    const auto cureFile = MAILER_EXPORT_OF(*library_, JAV_CureFile);
    if (!cureFile || !Affirms("JAV_FileChecking")) return Verdict::Failed();
    // The cured file has to be read back inside this function, because the folder is gone once
    // WithFile returns.
    return WithFile(data, name, [&](const fs::path& file) {
        const Verdict verdict = Ask<char>([&](char* report) { return cureFile(file.c_str(), report); });
        if (verdict.code < 0) return verdict;
        const auto input = BodyOfPath(file)->Open();
        const Result<DataRef> copy = input ? BufferStream(**input) : input.error();
        if (!copy) return Verdict::Failed(copy.error().text);
        cured = *copy;
        return verdict;
    });
}

}
