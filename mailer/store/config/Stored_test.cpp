/*
 * Checks whose quick template wins when several storages know the same handle: the user's own,
 * then the common one, then shared ones of others. The storages are filled on disk, loaded again
 * as new objects and searched through one lambda, where "-" stands for no match.
 */
#include <gtest/gtest.h>

#include "store/config/QuickTemplates.h"
#include "support/TestData.h"

namespace mailer {
namespace {

// A failed ASSERT ends only this helper, not the test that called it.
void AddTemplate(TQTStorage& storage, const char* handle, const char* text, bool shared) {
    auto item = std::make_unique<TQTemplate>();
    item->Set(TQTemplate::kHandle, handle);
    item->Set(TQTemplate::kText, text);
    item->Set(TQTemplate::kShared, shared);
    ASSERT_TRUE(storage.Add(std::move(item)));
}

TEST(QuickTemplates, AreFoundInTheOrderOfTheirNearness) {
    const TestFolder folder;
    PlainFiles files;
    for (const char* name : {"ann", "bob"}) std::filesystem::create_directory(folder / name);
    {
        TQTStorage ann(files, folder / "ann"), bob(files, folder / "bob"), common(files, folder.Path());
        AddTemplate(ann, "sig", "Ann", false);
        AddTemplate(ann, "only", "Ann's", false);
        AddTemplate(ann, "Gruß", "Hallo", true);
        AddTemplate(bob, "bye", "Bob", false);
        AddTemplate(common, "sig", "all", false);
        AddTemplate(common, "bye", "all", false);
    }
    TQTStorage ann(files, folder / "ann"), bob(files, folder / "bob"), common(files, folder.Path());
    for (TQTStorage* storage : {&ann, &bob, &common}) ASSERT_TRUE(storage->Load());
    const TQTStorage* others[] = {&ann, &bob};
    const auto find = [&](const char* handle) {
        return FindQuickTemplateText(handle, &bob, &common, others).value_or("-");
    };
    // Blanks and case do not count. Ann's own "sig" is not shared, so Bob gets the common one.
    EXPECT_EQ(find(" SIG "), "all");
    EXPECT_EQ(find("bye"), "Bob");
    EXPECT_EQ(find("only"), "-");
    // Case folding turns "ß" into "ss", so this finds Ann's shared "Gruß".
    EXPECT_EQ(find("GRUSS"), "Hallo");
    EXPECT_EQ(find(""), "-");

    TQTemplate edited;
    edited.Set(TQTemplate::kHandle, "ciao");
    edited.Set(TQTemplate::kText, "Bob!");
    ASSERT_TRUE(bob.Change(*bob.Find("BYE"), edited));
    EXPECT_EQ(find("ciao"), "Bob!");
    // With Bob's handle changed, the common template is no longer hidden.
    EXPECT_EQ(find("bye"), "all");
}

}
}
