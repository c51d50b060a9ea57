#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QBoxLayout>
#include <QCheckBox>
#include <QCompleter>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QScrollBar>
#include <QTest>
#include <QTimer>
#include <QVBoxLayout>
#include <future>
#include <thread>

#include "core/StoredFiles.h"
#include "support/TestData.h"
#include "support/WaitUntil.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/dialogs/SecretQuestion.h"
#include "ui/dialogs/SmallScreens.h"

namespace mailer {
namespace {

// Does something with the modal window that opens next.
template <class F>
void WhenOpen(F act) {
    QTimer::singleShot(0, [act] {
        QWidget* window = QApplication::activeModalWidget();
        window ? act(*window) : WhenOpen(act);
    });
}

TEST(OkCancelDialog, AcceptsOnceAfterADoubleClick) {
    OkCancelDialog dialog(nullptr, "dialog", "");
    int calls = 0;
    dialog.canAccept = [&] {
        if (++calls < 3) dialog.OkButton().click();
        return true;
    };
    WhenOpen([&](QWidget&) { dialog.OkButton().click(); });
    EXPECT_TRUE(dialog.Run());
    EXPECT_EQ(calls, 1);
}

TEST(OkCancelDialog, EscapeAndTheCloseButtonAskBeforeTheyDiscard) {
    for (const auto& [answer, result, staysOpen, usesKey] :
         {std::tuple("b1", int(QDialog::Accepted), false, true),
          {"b2", 0, false, true},
          {"b3", 0, true, true},
          {"b1", int(QDialog::Accepted), false, false},
          {"b2", 0, false, false},
          {"b3", 0, true, false}}) {
        OkCancelDialog dialog(nullptr, "dialog", "");
        dialog.unsavedQuestion = [] { return QStringLiteral("Save it?"); };
        dialog.show();
        WhenOpen([answer](QWidget& question) { question.findChild<QAbstractButton*>(answer)->click(); });
        usesKey ? QTest::keyClick(&dialog, Qt::Key_Escape) : void(dialog.close());
        EXPECT_EQ(dialog.isVisible(), staysOpen) << answer;
        EXPECT_EQ(dialog.result(), result) << answer;
        dialog.CancelButton().click();
        EXPECT_FALSE(dialog.isVisible()) << answer;
    }
}

// Such a dialog is a local variable, so its owner must not delete it.
TEST(OkCancelDialog, OwnerMayGoWhileItIsOpen) {
    auto* owner = new QWidget;
    WhenOpen([owner](QWidget&) { delete owner; });
    OkCancelDialog dialog(owner, "dialog", "");
    EXPECT_FALSE(dialog.Run());
}

TEST(MessageBoxes, AnswersAndCheckBox) {
    const struct {
        Buttons buttons;
        Answer preset;
        Qt::Key key;
        Answer result;
        bool checked;
    } cases[] = {
        {Buttons::YesNoCancel, Answer::No, Qt::Key_Return, Answer::No, false},
        {Buttons::YesNoCancel, Answer::Yes, Qt::Key_Escape, Answer::Cancel, true},
        {Buttons::YesNo, Answer::Yes, Qt::Key_Escape, Answer::Cancel, true},
        {Buttons::OverwriteAppendCancel, Answer::Yes, Qt::Key_Return, Answer::Yes, false},
        {Buttons::AbortSkipCancel, Answer::Cancel, Qt::Key_Return, Answer::Cancel, true},
        {Buttons::Ok, Answer::Ok, Qt::Key_Return, Answer::Ok, false},
    };
    int warnings = 0;
    SetMessageBoxSounds([&](PromptIcon icon) { warnings += icon == PromptIcon::Warning; });
    for (const auto& c : cases) {
        bool checked = true;
        WhenOpen([&](QWidget& box) {
            EXPECT_EQ(static_cast<QMessageBox&>(box).text(), "<b>Really?</b>");
            EXPECT_EQ(static_cast<QMessageBox&>(box).textFormat(), Qt::PlainText);
            box.findChild<QCheckBox*>("CBox")->setChecked(false);
            QTest::keyClick(&box, c.key);
        });
        EXPECT_EQ(ShowConfirmation(nullptr,
                                   {.text = "<b>Really?</b>",
                                    .buttons = c.buttons,
                                    .icon = PromptIcon::Warning,
                                    .preset = c.preset,
                                    .checkText = "Always confirm"},
                                   &checked),
                  c.result);
        EXPECT_EQ(checked, c.checked);
    }
    SetMessageBoxSounds({});
    EXPECT_EQ(warnings, std::ssize(cases));
}

// Whoever has written the details must not be able to push the question out of sight.
TEST(MessageBoxes, LongDetailsLeaveTheQuestionOnTheScreen) {
    const std::string question = "Are you sure?", long_ = std::string(3000, '\n') + std::string(900, 'x');
    const struct {
        std::string text, details, checkText;
    } cases[] = {{question, long_, "Always"},
                 {question, "short", ""},
                 {question, "one\n" + std::string(900, 'x'), ""},
                 {question, QString("Many words. ").repeated(40).toStdString(), ""},
                 {std::string(900, 'x') + "\n" + question, "", ""},
                 {QString("Many words. ").repeated(400).toStdString() + question, long_, "Always"},
                 {long_ + "\n\n" + question, "", ""}};
    for (const auto& [text, details, checkText] : cases) {
        WhenOpen([&](QWidget& box) {
            EXPECT_LT(box.height(), box.screen()->availableSize().height());
            auto* label = box.findChild<QLabel*>("qt_msgbox_label");
            const QRegion shown = label->visibleRegion();
            const auto* button = box.findChild<QAbstractButton*>("b2");
            // The last line is shown, above the buttons.
            EXPECT_TRUE(shown.contains(QPoint(5, label->height() - 3))) << text.size();
            EXPECT_LT(label->mapTo(&box, QPoint(0, label->height() - 1)).y(),
                      button->mapTo(&box, QPoint()).y());
            EXPECT_TRUE(box.rect().contains(
                button->geometry().translated(button->parentWidget()->mapTo(&box, QPoint()))));
            auto* above = box.findChild<QLabel*>("lDetails");
            EXPECT_TRUE(!above || above->visibleRegion().contains(QPoint(1, 1)));
            for (const QLabel* each : {label, above}) {
                if (!each) continue;
                EXPECT_EQ(each->visibleRegion().boundingRect().width(), each->width()) << text.size();
                EXPECT_LE(each->minimumSizeHint().width(), each->width()) << text.size();
            }
            for (const QScrollBar* bar : box.findChildren<QScrollBar*>())
                EXPECT_TRUE(!bar->isVisible() || bar->visibleRegion().contains(bar->rect().center()));
            QTest::keyClick(&box, Qt::Key_Escape);
        });
        ShowConfirmation(
            nullptr, {.text = text, .buttons = Buttons::YesNo, .checkText = checkText, .details = details});
    }
}

TEST(MessageBoxes, ALongListLeavesTheButtonsOnTheScreen) {
    std::string files;
    for (int i = 0; i < 200; ++i) files += "file" + std::to_string(i) + "\n";
    WhenOpen([](QWidget& box) {
        EXPECT_LT(box.height(), box.screen()->availableSize().height());
        QTest::keyClick(&box, Qt::Key_Return);
    });
    EXPECT_EQ(ShowConfirmation(nullptr, {.text = files}), Answer::Ok);
}

TEST(SmallScreens, ATallDialogScrollsAboveItsButtons) {
    SmallScreens::Install();
    for (const bool hasButtonBox : {true, false}) {
        QDialog dialog;
        auto* rows = new QVBoxLayout(&dialog);
        std::vector<QLineEdit*> fields;
        for (int i = 0; i < 100; ++i) rows->addWidget(fields.emplace_back(new QLineEdit));
        auto* button = new QPushButton;
        if (hasButtonBox) {
            auto* box = new QDialogButtonBox;
            box->addButton(button, QDialogButtonBox::AcceptRole);
            rows->addWidget(box);
        } else {
            auto* line = new QHBoxLayout;
            line->addWidget(button);
            rows->addLayout(line);
        }
        fields.front()->setFocus();
        dialog.setMinimumSize(dialog.sizeHint());
        dialog.show();
        ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
        EXPECT_LE(dialog.height(), dialog.screen()->availableSize().height());
        EXPECT_TRUE(dialog.rect().contains(QRect(button->mapTo(&dialog, QPoint()), button->size())));
        EXPECT_EQ(dialog.focusWidget(), fields.front());
        EXPECT_TRUE(fields.back()->visibleRegion().isEmpty());
        QTest::keyClick(fields.front(), Qt::Key_Backtab);
        for (int i = 0; i < 3 && dialog.focusWidget() != fields.back(); ++i)
            QTest::keyClick(dialog.focusWidget(), Qt::Key_Backtab);
        EXPECT_FALSE(fields.back()->visibleRegion().isEmpty());
    }
}

TEST(MessageBoxes, OwnerMayGoWhileItsQuestionIsOpen) {
    auto* owner = new QWidget;
    WhenOpen([owner](QWidget&) { delete owner; });
    EXPECT_EQ(ShowConfirmation(owner, {.text = "?"}), Answer::Cancel);
}

TEST(MessageBoxes, ThreadsAskThroughTheMainThread) {
    platform::RequestQueue mainThread;
    WindowPrompts prompts(mainThread);
    Answer answer = Answer::Cancel;
    bool checked = true;
    std::thread asking([&] {
        answer = prompts.Ask(
            {"Caption", "Question", Buttons::YesNo, PromptIcon::Question, Answer::Yes, "Box"}, checked);
    });
    WhenOpen([](QWidget& box) {
        box.findChild<QCheckBox*>("CBox")->click();
        box.findChild<QAbstractButton*>("b1")->click();
    });
    EXPECT_TRUE(WaitUntil([&] { return mainThread.Drain() != 0; }));
    asking.join();
    EXPECT_EQ(answer, Answer::Yes);
    EXPECT_FALSE(checked);

    mainThread.Close();
    std::thread late([&] { answer = prompts.Ask({"Caption", "Question"}); });
    late.join();
    EXPECT_EQ(answer, Answer::Cancel);
}

// Types a name into the dialog and confirms it.
void Type(QWidget& window, const QString& name) {
    window.findChild<QLineEdit*>("fileNameEdit")->setText(name);
    QMetaObject::invokeMethod(&window, "accept");
}

TEST(FileDialogs, SaveAddsTheExtensionAndAsksBeforeWritingOver) {
    TestFolder folder;
    std::ofstream(folder / "taken.eml") << "x";
    TSaveDialog dialog;
    dialog.filter = "Messages (*.eml)|*.eml|All files|*.*";
    dialog.defaultExtension = "msg";
    dialog.initialDir = QString::fromStdString(folder.Path().string());

    int questions = 0;
    WhenOpen([&](QWidget& window) {
        EXPECT_EQ(static_cast<QFileDialog&>(window).nameFilters(),
                  QStringList({"Messages (*.eml)", "All files (*)"}));
        WhenOpen([&](QWidget& question) { // over the dialog that is still there
            ++questions;
            WhenOpen([&](QWidget& again) { Type(again, "free"); });
            question.findChild<QAbstractButton*>("b2")->click();
        });
        Type(window, "taken");
    });
    ASSERT_TRUE(dialog.Execute(nullptr));
    EXPECT_EQ(questions, 1);
    EXPECT_EQ(dialog.fileName.toStdString(), (folder / "free.eml").string());

    WhenOpen([](QWidget& window) { static_cast<QFileDialog&>(window).reject(); });
    EXPECT_FALSE(dialog.Execute(nullptr));
    EXPECT_EQ(dialog.fileName.toStdString(), (folder / "free.eml").string());

    const std::pair<const char*, const char*> names[] = {
        {"plan v1.2", "plan v1.2.eml"}, {"plan.EML", "plan.EML"}, {"plan.msg", "plan.msg"}};
    for (const auto& [typed, name] : names) {
        WhenOpen([typed](QWidget& window) { Type(window, typed); });
        ASSERT_TRUE(dialog.Execute(nullptr));
        EXPECT_EQ(dialog.fileName.toStdString(), (folder / name).string());
    }
}

TEST(FileDialogs, ATypedNameKeepsTheProposedExtension) {
    TestFolder folder;
    std::filesystem::create_directory(folder / "Bills");
    std::ofstream(folder / "present") << "x";
    struct Case {
        const char *proposed, *typed, *saved;
        bool replacesAll = false;
    };
    for (const auto& [proposed, typed, saved, replacesAll] :
         {Case{"invoice.pdf", "Taxes 2026", "Taxes 2026.pdf"},
          {"invoice.pdf", "Taxes.pdf", "Taxes.pdf"},
          {"invoice.pdf", "Bills/", "Bills/invoice.pdf"},
          {"invoice.pdf", "Taxes v1.2", "Taxes v1.2.pdf", true},
          {"invoice.pdf", "table.csv", "table.csv", true},
          {"IMG_1.jpeg", "holiday.jpg", "holiday.jpg"},
          {"letter.docx.pdf", "", "letter.docx.pdf"},
          {"invoice.pdf", "settings.conf", "settings.conf", true},
          {"invoice.pdf", "present", "present", true},
          {"offer.msg", "Letter", "Letter.msg"},
          {"offer.msg", "deal.msg", "deal.msg", true},
          {"notes.ext", "shopping", "shopping"},
          {"ATT00001.bin", "photo.jpg", "photo.jpg"},
          {"ATT00001.bin", "photo.jpg.bin", "photo.jpg"}}) {
        TSaveDialog dialog;
        dialog.confirmsOverwrite = false;
        dialog.initialDir = QString::fromStdString(folder.Path().string());
        dialog.fileName = proposed;
        WhenOpen([&](QWidget& window) {
            auto* name = window.findChild<QLineEdit*>("fileNameEdit");
            if (replacesAll) name->selectAll();
            QTest::keyClicks(name, typed);
            QMetaObject::invokeMethod(&window, "accept");
        });
        ASSERT_TRUE(dialog.Execute(nullptr));
        EXPECT_EQ(dialog.fileName.toStdString(), (folder / saved).string());
    }

    TSaveDialog dialog;
    dialog.filter = "Texts|*.txt|Pages|*.html";
    dialog.filterIndex = 2;
    dialog.initialDir = QString::fromStdString(folder.Path().string());
    dialog.fileName = "plan.txt";
    WhenOpen([](QWidget& window) { Type(window, "summary"); });
    ASSERT_TRUE(dialog.Execute(nullptr));
    EXPECT_EQ(dialog.fileName.toStdString(), (folder / "summary").string()) << "A page is no text.";
}

// Under Wayland, keys are lost while the focus moves to another window or back.
TEST(FileDialogs, TheKeyboardStaysInTheFieldWhileFilesAreProposed) {
    TestFolder folder;
    for (const char* name : {"first.eml", "second.eml"}) std::ofstream(folder / name) << "x";
    const QString start = QString::fromStdString(folder.Path().string()) + "/";
    TOpenDialog dialog;
    WhenOpen([&](QWidget& window) {
        auto& name = *window.findChild<QLineEdit*>("fileNameEdit");
        const QWidget& list = *name.completer()->popup();
        const auto type = [&](const QString& text) {
            name.clear();
            for (const QChar letter : text) QTest::keyClick(&name, letter.toLatin1());
            EXPECT_TRUE(QTest::qWaitFor([&] { return list.isVisible(); }));
            EXPECT_FALSE(QApplication::activePopupWidget());
        };
        type(start);
        QTest::keyClick(&name, Qt::Key_Escape);
        EXPECT_FALSE(list.isVisible());
        EXPECT_TRUE(window.isVisible());
        type(start + "fi");
        QTest::mouseClick(list.windowHandle(), Qt::LeftButton, {}, QPoint(10, 10));
        EXPECT_EQ(name.text(), start + "first.eml");
        type(start + "se");
        QTest::keyClick(&name, Qt::Key_Down);
        QTest::keyClick(&name, Qt::Key_Return);
        if (window.isVisible()) static_cast<QDialog&>(window).reject();
    });
    ASSERT_TRUE(dialog.Execute(nullptr));
    EXPECT_EQ(dialog.fileName.toStdString(), (folder / "second.eml").string());
}

TEST(FileDialogs, ATypedFolderIsNotTakenForItsParent) {
    TestFolder folder;
    for (const char* name : {"old", "new"}) std::filesystem::create_directory(folder / name);
    const QString parent = QString::fromStdString(folder.Path().string());
    for (int attempt = 0; attempt < 10; ++attempt) { // Qt returns both in varying order.
        WhenOpen([](QWidget& window) {
            auto& name = *window.findChild<QLineEdit*>("fileNameEdit");
            EXPECT_TRUE(QTest::qWaitFor([&] { return name.hasFocus(); }));
            QTest::keyClicks(&name, "../new");
            QTest::keyClick(&name, Qt::Key_Return);
        });
        ASSERT_EQ(BrowseForFolder({}, parent + "/old", nullptr).toStdString(), (folder / "new").string());
    }
    WhenOpen([&](QWidget& window) {
        auto& dialog = dynamic_cast<QFileDialog&>(window);
        bool isRead = false;
        QObject::connect(dialog.findChild<QFileSystemModel*>(), &QFileSystemModel::directoryLoaded, &dialog,
                         [&](const QString& path) { isRead |= path == parent; });
        auto& name = *dialog.findChild<QLineEdit*>("fileNameEdit");
        EXPECT_TRUE(QTest::qWaitFor([&] { return name.hasFocus(); }));
        QTest::keyClicks(&name, "../missing");
        EXPECT_TRUE(QTest::qWaitFor([&] { return isRead; }));
        EXPECT_EQ(dialog.selectedFiles().value(0).toStdString(), (folder / "old/../missing").string());
        dialog.reject();
    });
    EXPECT_EQ(BrowseForFolder({}, parent + "/old", nullptr), QString());
}

TEST(FormPlacement, ComesBackWhereAMonitorShowsIt) {
    TestFolder folder;
    PlainFiles files;
    OpenFormSizes(files, folder.Path());
    const auto keepDetails = [](int& details, bool load) {
        return [&details, load](FormIntegers& more) {
            load ? void(details = more.Read("Details", 0)) : more.Write("Details", details);
        };
    };
    int details = 7;
    QWidget closed;
    closed.setGeometry(40, 30, 500, 300);
    SaveFormSizes(closed, "\\Window", keepDetails(details, false));

    OpenFormSizes(files, folder.Path()); // as after a restart
    details = 0;
    QWidget opened;
    LoadFormSizes(opened, "\\Window", keepDetails(details, true));
    EXPECT_EQ(opened.geometry(), closed.geometry());
    EXPECT_EQ(details, 7);

    const QRect screen = opened.screen()->geometry();
    EXPECT_FALSE(PlaceFormOnScreen(opened, {screen.right() + 500, 10, 320, 200})) << "the monitor is gone";
    EXPECT_EQ(opened.geometry(), QRect(closed.pos(), QSize(320, 200)));
    EXPECT_FALSE(PlaceFormOnScreen(opened, {-32000, -32000, 160, 20}));
    EXPECT_EQ(opened.size(), QSize(320, 200));
    EXPECT_TRUE(PlaceFormOnScreen(opened, {30, -44, 320, 200}));
    EXPECT_EQ(opened.pos(), QPoint(30, screen.top())) << "the title bar must be within reach";
    EXPECT_TRUE(PlaceFormOnScreen(opened, {10, 20, 5000, 4000}));
    EXPECT_EQ(opened.geometry().right(), screen.right()) << "it comes from a larger screen";
    EXPECT_LT(opened.geometry().bottom(), screen.bottom()) << "the title bar takes some of the height";
    EXPECT_TRUE(PlaceFormOnScreen(opened, {screen.right() - 100, screen.bottom() - 50, 320, 200}));
    EXPECT_TRUE(screen.contains(opened.geometry()));
    EXPECT_EQ(opened.size(), QSize(320, 200));
    CloseFormSizes();
}

TEST(SecretQuestion, OnlyOneIsOpen) {
    const auto begin = [](std::stop_token stop) {
        return std::async(std::launch::async, [stop] { return BeginSecretQuestion(stop); });
    };
    std::shared_ptr<void> open = begin({}).get();
    EXPECT_TRUE(open);
    std::stop_source stop;
    auto declined = begin(stop.get_token()), next = begin({});
    stop.request_stop();
    EXPECT_FALSE(declined.get());
    open.reset();
    EXPECT_TRUE(next.get());
}

TEST(FormPlacement, ADialogIsWideEnoughForItsTitle) {
    TestFolder folder;
    PlainFiles files;
    OpenFormSizes(files, folder.Path());
    const QString title = "Quite a long title above very little";
    QDialog free, fixed;
    for (QDialog* dialog : {&free, &fixed}) {
        (new QVBoxLayout(dialog))->addWidget(new QLineEdit);
        dialog->setWindowTitle(title);
    }
    fixed.layout()->setSizeConstraint(QLayout::SetFixedSize);
    QMessageBox box(QMessageBox::NoIcon, title, "No");
    const int least = QFontMetrics(QFont()).horizontalAdvance(title) + 80;
    for (QDialog* dialog : std::initializer_list<QDialog*>{&free, &fixed, &box}) {
        dialog->show();
        QApplication::processEvents();
        EXPECT_GE(dialog->width(), least) << dialog->metaObject()->className();
    }
    CloseFormSizes();
}

// As by a window manager that reports the new state last.
TEST(FormPlacement, AWindowThatIsMaximisedBySizeFirstKeepsItsNormalPlace) {
    TestFolder folder;
    PlainFiles files;
    OpenFormSizes(files, folder.Path());
    QWidget form;
    form.setGeometry(40, 30, 500, 300);
    form.show();
    form.resize(520, 320);
    const QRect normal = PlaceOfForm(form);
    form.setGeometry(form.screen()->availableGeometry());
    form.setWindowState(Qt::WindowMaximized);
    EXPECT_EQ(PlaceOfForm(form), normal);
    CloseFormSizes();
}

}
}
