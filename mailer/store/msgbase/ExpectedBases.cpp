/*
 * Keeps one table of registered bases for the whole process, guarded by a mutex, and refuses a
 * base that has existed but cannot be found. Paths are made absolute and normalised before each
 * access, so that different spellings meet in one entry. Once an entry says that its base existed,
 * it keeps saying so until it is forgotten.
 */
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
    // A new entry starts as false, so this also registers bases that do not exist yet.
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
    const fs::path key = PlaceKey(dataFile);
    {
        const std::lock_guard lock(places.mutex);
        if (!places.existed.contains(key)) return {};
    }
    // Without the lock: a network disk that does not answer must not stop the threads that use others.
    std::error_code ignored;
    const bool exists = fs::exists(dataFile, ignored);
    const std::lock_guard lock(places.mutex);
    // Looked up again, because ForgetExpectedBase() may have erased the entry while the lock was
    // released.
    const auto known = places.existed.find(key);
    if (known == places.existed.end()) return {};
    known->second |= exists;
    // A registered base that was never seen may still be created.
    if (exists || !known->second) return {};
    return Error(ErrorKind::NoAccess,
                 FormatText(NamedText::BaseDirectoryMissing, dataFile.parent_path().string()));
}

}
