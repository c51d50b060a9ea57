#include "ui/dialogs/ProgressForm.h"
#include "support/WaitUntil.h"

#include <gtest/gtest.h>

#include <QLabel>
#include <QPointer>
#include <QProgressBar>
#include <QTest>
#include <thread>

#include "ui/dialogs/OneByOne.h"

namespace mailer {
namespace {

TEST(ProgressForm, ShowsAWorkersReportsAndStopsIt) {
    const QPointer form = CreateProgressForm(nullptr, "Copying", {}, 0, TProgressForm::Cancel::Allowed);
    form->show();
    std::thread worker([updater = form->Updater()] {
        updater->Notify(Progress::Maximum, 100'000);
        for (int i = 0; i < 50'000; ++i) updater->Notify(Progress::Advance, 1);
        updater->NotifyText(Progress::Text, "<b>half</b>");
        EXPECT_TRUE(WaitUntil([&] { return updater->CheckStop(); }));
    });
    EXPECT_TRUE(QTest::qWaitFor([&] { return form->findChild<QLabel*>()->text() == "<b>half</b>"; }, 60'000));
    EXPECT_EQ(form->findChild<QProgressBar*>()->maximum(), 12'500);
    EXPECT_EQ(form->findChild<QProgressBar*>()->value(), 6'250);

    form->close();
    worker.join();
    EXPECT_TRUE(form->isVisible()); // until the work has really ended
    form->Finish();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !form; }, 60'000));
}

TEST(ProgressForm, WorkStopsWhenTheOwnerIsDestroyed) {
    auto owner = std::make_unique<QWidget>();
    TProgressForm* form = CreateProgressForm(owner.get(), {}, {}, 10);
    const Ref<TTaskUpdater> updater = form->Updater();
    form->reject();
    EXPECT_FALSE(updater->CheckStop()); // Cancel is not offered.
    owner.reset();
    updater->Notify(Progress::Position, 1);
    EXPECT_TRUE(updater->CheckStop());
}

TEST(ProgressForm, WhatTheUserIsTypingDoesNotPressCancel) {
    TProgressForm* form = CreateProgressForm(nullptr, {}, {}, 0, TProgressForm::Cancel::Allowed);
    form->setAttribute(Qt::WA_ShowWithoutActivating);
    form->ShowLater(std::chrono::milliseconds(0));
    ASSERT_TRUE(QTest::qWaitFor([&] { return form->isVisible(); }, 60'000));
    ASSERT_TRUE(form->focusWidget());
    for (const Qt::Key key : {Qt::Key_Space, Qt::Key_Return}) QTest::keyClick(form->focusWidget(), key);
    EXPECT_FALSE(form->IsCancelled());
    form->Finish();
}

// The work may wait for the answer, for example at the exit.
TEST(ProgressForm, DoesNotBlockAnOpenQuestion) {
    QWidget owner;
    owner.show();
    QDialog question(&owner);
    question.setModal(true);
    question.show();
    TProgressForm* form = CreateProgressForm(&owner, {}, {}, 0);
    form->setWindowModality(Qt::ApplicationModal);
    form->ShowLater(std::chrono::milliseconds(0));
    QCoreApplication::processEvents();
    EXPECT_FALSE(form->isVisible());
    question.accept();
    EXPECT_TRUE(QTest::qWaitFor([&] { return form->isVisible(); }, 60'000));
    form->Finish();
}

// Its progress window stays on top, so it would cover the question.
TEST(OneByOne, HidesItsProgressWhileAQuestionIsOpen) {
    QWidget owner;
    owner.show();
    std::function<void(bool)> next;
    OpenOneByOne(&owner, "Opening", 2, [&](std::size_t, auto proceed) { next = std::move(proceed); });
    const QPointer form = owner.findChild<TProgressForm*>();
    const auto isShown = [&] { return form->isVisible(); };
    ASSERT_TRUE(QTest::qWaitFor(isShown, 60'000));

    QDialog question(&owner);
    question.setModal(true);
    question.show();
    EXPECT_TRUE(QTest::qWaitFor([&] { return !isShown(); }, 60'000));
    form->ShowLater(std::chrono::milliseconds(0));
    QCoreApplication::processEvents();
    EXPECT_FALSE(isShown());
    question.accept();
    EXPECT_TRUE(QTest::qWaitFor(isShown, 60'000));
    next(false);
    EXPECT_TRUE(QTest::qWaitFor([&] { return !form; }, 60'000));
}

}
}
