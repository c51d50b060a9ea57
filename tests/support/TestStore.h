#pragma once

#include <gtest/gtest.h>

#include "store/folders/MailStore.h"
#include "support/TestContext.h"

namespace mailer {

// A test fixture with a loaded mail store that has one account, "Ann".
struct TestStore : testing::Test {
    TestContext test;
    MailStore store{test.context};
    Ref<TUser> ann;

    void SetUp() override {
        ASSERT_TRUE(store.Load());
        ann = *store.AddAccount("Ann");
    }
    FolderTree& Folders() { return store.Folders(*ann); }
    // Returns Ann's folder with this path, creating it if necessary.
    TMailFolder& Folder(std::string_view path) { return **store.MakeFolder(path, *ann); }
};

}
