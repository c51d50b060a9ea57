#pragma once

// For tests alone.

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

#include "core/platform/File.h"

namespace mailer {

// A file of testdata/ beside the test.
inline std::filesystem::path TestData(std::string_view name) {
    const char* source = std::getenv("MAILER_SOURCE");
    std::filesystem::path root = source ? source : ".";
    if (!source) // started by hand, from anywhere below the repository
        for (root = std::filesystem::current_path();
             !exists(root / MAILER_TEST_FOLDER) && root.has_relative_path();)
            root = root.parent_path();
    return root / MAILER_TEST_FOLDER / "testdata" / name;
}

inline std::string ReadTestData(std::string_view name) {
    std::ifstream file(TestData(name), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// An empty folder for one test, gone with it.
class TestFolder {
public:
    TestFolder() : folder_(*platform::PrivateFolder::Make("velora-test")) {}
    std::filesystem::path operator/(std::string_view name) const { return folder_.Path() / name; }
    const std::filesystem::path& Path() const { return folder_.Path(); }

private:
    platform::PrivateFolder folder_;
};

}
