#include "store/msgbase/ExpectedBases.h"

#include <map>
#include <mutex>

#include "core/Texts.h"
#include "store/msgbase/TextNames.h"

namespace mailer {

namespace fs = std::filesystem;

namespace {

struct ExpectedPlace {
    bool existed = false;
    fs::path home; // Empty if the folder has a directory of its own.
};

struct ExpectedPlaces {
    std::mutex mutex;
    std::map<fs::path, ExpectedPlace> known; // by data file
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
    ExpectedPlace& place = places.known[PlaceKey(dataFile)];
    place.existed |= exists;
    place.home.clear();
}

void ExpectBaseInHome(const fs::path& dataFile, const fs::path& home) {
    ExpectedPlaces& places = TheExpectedPlaces();
    const std::lock_guard lock(places.mutex);
    places.known[PlaceKey(dataFile)] = {.home = home};
}

void ForgetExpectedBase(const fs::path& dataFile) {
    ExpectedPlaces& places = TheExpectedPlaces();
    const std::lock_guard lock(places.mutex);
    places.known.erase(PlaceKey(dataFile));
}

Status CheckExpectedBase(const fs::path& dataFile) {
    ExpectedPlaces& places = TheExpectedPlaces();
    const std::lock_guard lock(places.mutex);
    if (places.known.empty()) return {};
    const auto found = places.known.find(PlaceKey(dataFile));
    if (found == places.known.end()) return {};
    ExpectedPlace& place = found->second;
    std::error_code ignored;
    const bool exists = fs::exists(dataFile, ignored);
    place.existed |= exists;
    const bool mayBeNew = place.home.empty()
                              ? !place.existed
                              : fs::is_directory(place.home, ignored) && !fs::is_empty(place.home, ignored);
    if (exists || mayBeNew) return {};
    const fs::path missing = place.home.empty() ? dataFile.parent_path() : place.home;
    return Error(ErrorKind::NoAccess, FormatText(NamedText::BaseDirectoryMissing, missing.string()));
}

}
