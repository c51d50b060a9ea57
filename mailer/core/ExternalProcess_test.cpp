/*
 * Checks that an external program can change its temporary file and that destroying the process
 * object removes the file's folder.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "core/ExternalProcess.h"
#include "support/WaitUntil.h"

namespace mailer {
namespace {

TEST(ExternalProcess, LeavesNoFileBehind) {
    std::filesystem::path file;
    {
        auto folder = *platform::PrivateFolder::Make("external");
        file = folder.Path() / "message.txt";
        std::ofstream(file) << "text";
        // With "sh -c", the first argument after the command becomes $0, here the path that
        // TExternalProc appends.
        TExternalProc editor("/bin/sh", {"-c", "echo more >> \"$0\""}, std::move(folder), file);
        ASSERT_TRUE(WaitUntil([&] { return editor.HasEnded(); }));
        std::ifstream changed(file);
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(changed), {}), "textmore\n");
    }
    EXPECT_FALSE(std::filesystem::exists(file.parent_path()));
}

}
}
