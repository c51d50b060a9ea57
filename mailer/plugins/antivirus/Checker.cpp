/*
 * Opens files for checkers that work on streams, and implements the sample checker, which searches
 * for fixed words. Checking and curing read the whole data into memory, and a read error becomes a
 * failed verdict instead of a clean one.
 */
#include "plugins/antivirus/Checker.h"

#include "core/Ascii.h"
#include "core/Texts.h"
#include "core/platform/File.h"
#include "plugins/antivirus/TextNames.h"

namespace mailer::plugins {

namespace {

constexpr std::string_view kCurable = "abracadabra", kIncurable = "abracracadabra",
                           kSuspect = "abraquakazyabra";

bool Has(std::string_view data, std::string_view word) { return data.find(word) != std::string_view::npos; }

}

Verdict TAVChecker::CheckFile(const std::filesystem::path& file, const std::string& name) const {
    auto opened = platform::File::Open(file, platform::OpenMode::Read);
    return opened ? CheckDataStream(std::move(*opened), name) : Verdict::Failed(opened.error().text);
}

std::string TSampleAVChecker::GetName() const { return GetLng(NamedText::SampleChecker); }

Verdict TSampleAVChecker::CheckDataStream(const DataRef& data, const std::string&) const {
    const Result<std::string> bytes = data->ReadWhole();
    if (!bytes) return Verdict::Failed(bytes.error().text);
    if (Has(*bytes, kCurable) || Has(*bytes, kIncurable)) return {kvx::kInfected};
    return {Has(*bytes, kSuspect) ? kvx::kSuspected : kvx::kClean};
}

Verdict TSampleAVChecker::CureDataStream(const DataRef& data, const std::string&, DataRef& cured) const {
    const Result<std::string> bytes = data->ReadWhole();
    if (!bytes) return Verdict::Failed(bytes.error().text);
    // This comes first, so data that holds a curable word next to one of these is left unchanged.
    if (Has(*bytes, kIncurable) || Has(*bytes, kSuspect)) return {kvx::kIncurable};
    if (!Has(*bytes, kCurable)) return {kvx::kClean};
    // Eleven characters are replaced by eleven '#', so the size of the data and the position of
    // everything else stay the same.
    cured = std::make_shared<MemoryFile>(ReplaceAll(*bytes, kCurable, std::string(kCurable.size(), '#')));
    return {kvx::kInfected, " "};
}

}
