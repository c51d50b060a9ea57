// A biometric library with one reader. Each capture delivers 400 bytes of the next letter.
#include <cstdint>
#include <cstring>

extern "C" {

const char* BioEnumReaders(int index) { return index == 0 ? "Thumb" : nullptr; }
const void* BioInitReader(const char* name) { return std::strcmp(name, "Thumb") == 0 ? "handle" : nullptr; }
void BioCloseReader(void*) {}

int BioCaptureBIR(void*, char* buffer, std::uint32_t* size) {
    static char letter = 'a';
    if (buffer) std::memset(buffer, letter++, *size);
    *size = 400;
    return 1;
}
int BioCaptureBIR_GUI(void*, void*, char*, std::uint32_t*) { return 0; }

void BioVerifyBIR() {}
void BioGetBIR() {}
void BioGetBIR_GUI() {}
void BioVerifyBIR_GUI() {}
void BioCompareBIRS() {}
}
