// A virus checker for tests that takes data in the one form that its configuration names: "memory", "stream"
// or "file". It finds the word "germ", and cures by cutting it out. The configuration "crash" and the files
// "crash in check" and "crash in cure, germ" end the program.

#include <VeloraPlugin.h>

#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iterator>
#include <string>

using namespace kvx;

namespace {

std::string form;

void MayCrash(const std::string& data, const char* request) {
    if (data.starts_with(request)) std::_Exit(3);
}

Int Cure(std::string& data) {
    const std::size_t at = data.find("germ");
    if (at == std::string::npos) return kClean;
    data.erase(at, 4);
    return kInfected;
}

std::string ReadStream(IStream* stream) {
    std::uint64_t size = 0;
    stream->Seek(0, kFromEnd, &size);
    stream->Seek(0, kFromStart, nullptr);
    std::string data(size, '\0');
    stream->Read(data.data(), std::uint32_t(size), nullptr);
    return data;
}

std::string ReadFile(const char* path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

}

Int JAV_SetCfgData(const void* data, Int length) {
    form.assign(static_cast<const char*>(data), std::size_t(length));
    MayCrash(form, "crash");
    return 0;
}

Int JAV_MemoryChecking() { return form != "memory"; }
Int JAV_StreamChecking() { return form != "stream"; }
Int JAV_FileChecking() { return form != "file"; }

Int JAV_CheckMemory(const void* bytes, Int size, char* report) {
    std::string data(static_cast<const char*>(bytes), std::size_t(size));
    MayCrash(data, "crash in check");
    std::memset(report, 'x', kReportSize); // The host must not rely on a final zero.
    return Cure(data);
}

Int JAV_CureMemory(void* bytes, Int* size, char*) {
    std::string data(static_cast<const char*>(bytes), std::size_t(*size));
    MayCrash(data, "crash in cure");
    const Int result = Cure(data);
    *size = Int(data.copy(static_cast<char*>(bytes), data.size()));
    return result;
}

Int JAV_CheckStreamEx(IStream* input, Wide* report, const Wide* name) {
    std::u16string(name).copy(report, kReportSize - 1);
    std::string data = ReadStream(input);
    return Cure(data);
}

Int JAV_CureStream(IStream* input, IStream* output, char*) {
    std::string data = ReadStream(input);
    const Int result = Cure(data);
    output->Write(data.data(), std::uint32_t(data.size()), nullptr);
    return result;
}

Int JAV_CheckFile(const char* path, char* report) {
    std::strcpy(report, std::strrchr(path, '/'));
    std::string data = ReadFile(path);
    return Cure(data);
}

Int JAV_CureFile(const char* path, char*) {
    std::string data = ReadFile(path);
    const Int result = Cure(data);
    std::ofstream(path) << data;
    return result;
}
