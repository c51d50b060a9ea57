#include <gtest/gtest.h>

#include <QScrollArea>
#include <QScrollBar>
#include <QTreeWidget>

#include "store/accounts/AccountProperty.h"
#include "store/folders/MailStore.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/Preferences.h"
#include "ui/shell/Services.h"

namespace mailer {
namespace {

// Shows every page of a dialog that has a tree of pages, and closes it.
void ExpectNoPageScrollsSideways(QWidget& dialog) {
    for (QTreeWidget* tree : dialog.findChildren<QTreeWidget*>()) {
        if (tree->objectName() != u"tvTree" && tree->objectName() != u"lTabs") continue;
        for (QTreeWidgetItemIterator node(tree); *node; ++node) {
            tree->setCurrentItem(*node);
            QCoreApplication::sendPostedEvents(nullptr, QEvent::LayoutRequest);
            for (const QScrollArea* area : dialog.findChildren<QScrollArea*>()) {
                if (!area->isVisible()) continue;
                EXPECT_EQ(area->horizontalScrollBar()->maximum(), 0)
                    << dialog.windowTitle().toStdString() << ": " << (*node)->text(0).toStdString();
            }
        }
    }
    dialog.close();
}

TEST(SmallScreen, NoPageScrollsSideways) {
    // With larger letters, the tests' screen has as little space as one of 640 pixels.
    const QFont usual = QApplication::font();
    QFont large = usual;
    large.setPointSizeF(usual.pointSizeF() * QApplication::primaryScreen()->size().width() / 640);
    QApplication::setFont(large);
    {
        const TestFolder home;
        Program program{home};
        Services& services = program.Run().GetServices();
        WhenOpen(ExpectNoPageScrollsSideways);
        services.interfaces.Find<Preferences>()->ExecuteGlobalPrefs(PreferencePage::General, nullptr);
        for (const MailProtocol protocol : {MailProtocol::Pop3, MailProtocol::Imap}) {
            const Ref<TUser> account = *services.store.AddAccount("Ann" + std::to_string(int(protocol)));
            account->Set(AccountProperty::Protocol, std::int32_t(protocol));
            WhenOpen(ExpectNoPageScrollsSideways);
            services.interfaces.Find<AccountEditor>()->EditAccountProperties(
                *account, AccountEditor::Page::General, &program.Window());
        }
    }
    QApplication::setFont(usual);
}

}
}
