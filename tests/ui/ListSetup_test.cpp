#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>

#include "msglist/model/ViewModes.h"
#include "msglist/setup/TabSetup.h"
#include "msglist/setup/ViewModeSetup.h"
#include "store/config/ConfigDB.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "ui/tree/CheckListBox.h"

namespace mailer::msglist {
namespace {

TEST(ListSetup, AViewModeKeepsTheEditsOfEachThreadingKind) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    TViewMode mode;
    for (const char* button : {"bCancel", "bOK"}) {
        WhenOpen([button](QWidget& dialog) {
            auto& columns = *static_cast<TXTVCheckListBox*>(dialog.findChild<TXTreeView*>("clbColumns"));
            columns.SetItemIndex(columns.Count() - 1);
            QTest::keyClick(&columns, Qt::Key_Space);
            WindowHand(dialog).Type("eWidth", "77");
            dialog.findChild<QComboBox*>("cobThreadBy")->setCurrentIndex(1);
            dialog.findChild<QCheckBox*>("cbUseFilter")->click();
            WindowHand(dialog).Click(button);
        });
        EXPECT_TRUE(mode.Entries().empty());
        EditViewMode(program.Run().GetServices(), nullptr, mode);
    }
    ViewLevel expected = DefaultLevel(Threading::Flat);
    expected.columns.push_back({ColumnKind::Tags, 77});
    EXPECT_EQ(GetLevel(mode, Threading::Flat), expected);
    EXPECT_EQ(GetThreading(mode), Threading::References);
    EXPECT_EQ(mode.Get(TViewMode::kFilter), "");
}

TEST(ListSetup, ATabCannotTakeTheNameOfAnother) {
    const TestFolder home;
    Program program(home);
    ASSERT_TRUE(program.Started());
    TMessageListTab tab, other;
    other.Set(TMessageListTab::kCaption, "Bills");
    tab.Set(TMessageListTab::kFolders, "7:7:gone");
    WhenOpen([](QWidget& dialog) {
        WindowHand(dialog).Type("eName", "BILLS");
        WhenOpen([](QWidget& error) { error.close(); });
        WindowHand(dialog).Click("bOK");
        WindowHand(dialog).Type("eName", "Paid");
        WindowHand(dialog).Click("bOK");
    });
    EXPECT_TRUE(EditMessageListTab(program.Run().GetServices(), nullptr, tab, {&other}));
    EXPECT_EQ(tab.GetCaption(), "Paid");
    EXPECT_EQ(tab.Get(TMessageListTab::kFolders), "7:7:gone");
}

}
}
