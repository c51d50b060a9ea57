#include "store/msgbase/ExpectedBases.h"

#include <map>
#include <mutex>

#include "core/MissingDisks.h"
#include "core/Texts.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

struct ExpectedPlaces {
    std::mutex mutex;
    std::map<fs::path, bool> existed; // by data file
};

ExpectedPlaces& TheExpectedPlaces() {
    static ExpectedPlaces places;
    return places;
}

fs::path PlaceKey(const fs::path& dataFile) {
    std::error_code ignored;
    return fs::absolute(dataFile, ignored).lexically_normal();
}

}

void ExpectBase(const fs::path& dataFile, bool exists) {
    ExpectedPlaces& places = TheExpectedPlaces();
    const std::lock_guard lock(places.mutex);
    places.existed[PlaceKey(dataFile)] |= exists;
}

void ForgetExpectedBase(const fs::path& dataFile) {
    ExpectedPlaces& places = TheExpectedPlaces();
    const std::lock_guard lock(places.mutex);
    places.existed.erase(PlaceKey(dataFile));
}

Status CheckExpectedBase(const fs::path& dataFile) {
    if (const fs::path home = dataFile.parent_path().parent_path(); IsDiskMissing(home))
        return Error(ErrorKind::NoAccess, FormatText(NamedText::BaseDirectoryMissing, home.string()));
    ExpectedPlaces& places = TheExpectedPlaces();
    const std::lock_guard lock(places.mutex);
    if (places.existed.empty()) return {};
    const auto known = places.existed.find(PlaceKey(dataFile));
    if (known == places.existed.end()) return {};
    std::error_code ignored;
    known->second |= fs::exists(dataFile, ignored);
    if (!known->second || fs::exists(dataFile, ignored)) return {};
    return Error(ErrorKind::NoAccess,
                 FormatText(NamedText::BaseDirectoryMissing, dataFile.parent_path().string()));
}

}
