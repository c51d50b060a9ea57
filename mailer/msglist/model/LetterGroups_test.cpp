#include <gtest/gtest.h>

#include "msglist/model/LetterGroups.h"
#include "support/TestStore.h"

namespace mailer {
namespace {

using Strings = std::vector<std::string>;
using LetterGroups = TestStore;

TEST_F(LetterGroups, CrowdedLettersAreDivided) {
    TMailFolder& names = Folder("Names");
    const auto picture = [&] {
        Strings lines;
        for (const FolderGroup& group : GroupByLetters(names.Subfolders())) {
            lines.push_back(group.name + " " + std::to_string(group.folders.size()));
            for (const FolderGroup& part : group.parts)
                lines.push_back(part.name + " " + std::to_string(part.folders.size()));
        }
        return lines;
    };
    for (int i = 100; i < 201; ++i) Folder("Names\\ann" + std::to_string(i) + " x");
    Folder("Names\\Zoe");
    Folder("Names\\7up");
    EXPECT_EQ(picture(), (Strings{"A 0", "ann100 - ann149 50", "ann150 - ann200 51", "Z 1", "Other 1"}));
    Folder("Names\\ann201");
    EXPECT_EQ(picture()[3], "ann200 - ann201 2");
}

}
}
