#include "ui/pages/SettingsPage.h"

#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QSignalSpy>
#include <QTest>
#include <QTimeEdit>
#include <QVBoxLayout>

#include "support/Picture.h"
#include "ui/dialogs/NarrowPage.h"
#include "ui/tree/CheckListBox.h"
#include "ui/widgets/ChoiceButtons.h"
#include "ui/widgets/SpinEdit.h"

namespace mailer {
namespace {

using enum PageRow::Kind;
using Integer = Property<std::int32_t>;

constexpr Property<bool> kOn{1, "On"};
constexpr Integer kPeriod{2, "Period", 5}, kMode{3, "Mode", 10}, kColor{4, "Color", 0x20000000},
    kSize{5, "Size"}, kFlags{6, "Flags"}, kKey{7, "Key"}, kPacked{8, "Packed"};
constexpr Property<std::string> kFont{20, "Font"}, kFile{21, "File"}, kRange{22, "Range"};
constexpr TextId kChoices[] = {mailer::Text::Unread, mailer::Text::Toolbars};
constexpr std::int32_t kModes[] = {10, 20}, kBits[] = {1, 4};
constexpr PropertyInfo kFontParts[] = {PropertyInfo(kSize)};
constexpr TextId kCaption = mailer::Text::ToolbarName;

constexpr PageRow kRows[] = {
    {.kind = Check, .name = "on", .caption = kCaption, .property = PropertyInfo(kOn)},
    {.kind = Combo,
     .name = "mode",
     .caption = kCaption,
     .property = PropertyInfo(kMode),
     .choices = kChoices,
     .values = kModes,
     .dependsOn = "on"},
    {.kind = Number,
     .name = "period",
     .caption = kCaption,
     .property = PropertyInfo(kPeriod),
     .low = 1,
     .high = 99,
     .unit = kCaption,
     .dependsOn = "mode",
     .when = 20},
    {.kind = Color, .name = "color", .caption = kCaption, .property = PropertyInfo(kColor)},
    {.kind = Font, .name = "font", .caption = kCaption, .property = PropertyInfo(kFont), .more = kFontParts},
    {.kind = File, .name = "file", .caption = kCaption, .property = PropertyInfo(kFile)},
    {.kind = CheckList,
     .name = "flags",
     .caption = kCaption,
     .property = PropertyInfo(kFlags),
     .choices = kChoices,
     .values = kBits},
    {.kind = Shortcut, .name = "key", .caption = kCaption, .property = PropertyInfo(kKey)},
    {.kind = TimeRange, .name = "range", .caption = kCaption, .property = PropertyInfo(kRange)},
    {.kind = TimeRange, .name = "packed", .caption = kCaption, .property = PropertyInfo(kPacked)},
};

class Page : public testing::Test {
protected:
    crypto::SecretBox secrets_{*crypto::MasterKey::Random()};
    SettingsPage page_{"page", kRows, secrets_};
    TDataContainer settings_;
};

TEST_F(Page, KeepsUntouchedValuesThatItCannotShow) {
    settings_.Set(kPeriod, 500);
    settings_.Set(kMode, 77);
    settings_.Set(kColor, std::int32_t(0xFF000008));
    settings_.Set(kKey, 0x40FF);
    settings_.Set(kRange, "whenever");
    settings_.Set(kFile, " spaced ");
    const QSignalSpy changes(&page_, &SettingsPage::Changed);
    page_.Fill(settings_);
    EXPECT_EQ(changes.size(), 0);
    TDataContainer stored = settings_;
    page_.Store(stored);
    EXPECT_TRUE(stored.SameProperties(settings_));
}

TEST_F(Page, StoresEachKindInItsOwnForm) {
    settings_.Set(kFlags, 1 | 2);
    settings_.Set(kPacked, 8'30'17'00);
    settings_.Set(kRange, "8:5-17:00");
    settings_.Set(kFile, "%WDIR%\\a.wav");
    page_.SetPathMacros(PathMacros("/data"));
    page_.Fill(settings_);
    page_.show();
    SavePicture(page_, "page");
    EXPECT_EQ(page_.Get<QLineEdit>("file").text(), "/data/a.wav");

    page_.Get<QComboBox>("mode").setCurrentIndex(1);
    page_.Get<TXSpinEdit>("period").setValue(1000);
    page_.Get<ColorButton>("color").SetColor(QColor(1, 2, 3));
    page_.Get<FontButton>("font").SetChoice({"Serif", 14});
    page_.Get<QLineEdit>("file").setText("/data/b.wav");
    page_.Get<TXTVCheckListBox>("flags").SetChecked(0, false);
    page_.Get<TXTVCheckListBox>("flags").SetChecked(1, true);
    QTest::keyClick(&page_.Get<QWidget>("key"), Qt::Key_F5, Qt::ControlModifier);
    for (const char* name : {"rangeTo", "packedTo"}) page_.Get<QTimeEdit>(name).setTime({22, 15});
    page_.Store(settings_);

    EXPECT_EQ(settings_.Get(kMode), 20);
    EXPECT_EQ(settings_.Get(kPeriod), 99);
    EXPECT_EQ(settings_.Get(kColor), 0x030201);
    EXPECT_EQ(settings_.Get(kFont), "Serif");
    EXPECT_EQ(settings_.Get(kSize), 14);
    EXPECT_EQ(settings_.Get(kFile), "%WDIR%\\b.wav");
    EXPECT_EQ(settings_.Get(kFlags), 2 | 4);
    EXPECT_EQ(settings_.Get(kKey), 0x4074);
    EXPECT_EQ(settings_.Get(kRange), "08:05-22:15");
    EXPECT_EQ(settings_.Get(kPacked), 8'30'22'15);
    EXPECT_FALSE(settings_.HasProperty(kOn.number));
}

TEST_F(Page, DependentRowsFollowTheWholeChain) {
    const QWidget& period = page_.Get<QWidget>("period");
    settings_.Set(kMode, 20);
    page_.Fill(settings_);
    EXPECT_FALSE(period.isEnabled());
    page_.Get<QCheckBox>("on").click();
    EXPECT_TRUE(period.isEnabled());
    page_.SetEnabled("on", false);
    EXPECT_FALSE(period.isEnabled());
    page_.SetEnabled("on", true);
    page_.Get<QComboBox>("mode").setCurrentIndex(0);
    EXPECT_FALSE(period.isEnabled());
}

TEST(NarrowPage, BreaksOnlyTextsThatAreTooWide) {
    const QString text = QStringLiteral("word ").repeated(20).trimmed(),
                  shortText = QStringLiteral("two words");
    QWidget page;
    auto *column = new QVBoxLayout(&page), *part = new QVBoxLayout;
    auto* section = new QWidget;
    section->setLayout(part);
    column->addWidget(section);
    auto *wide = new QCheckBox(text), *narrow = new QCheckBox(shortText);
    part->addWidget(wide);
    part->addWidget(narrow);
    const int width = page.minimumSizeHint().width();
    NarrowPage(page, width);
    EXPECT_EQ(wide->text(), text);
    NarrowPage(page, width / 2);
    EXPECT_LE(page.minimumSizeHint().width(), width / 2);
    EXPECT_EQ(wide->text().simplified(), text);
    EXPECT_EQ(narrow->text(), shortText);
}

TEST_F(Page, OnANarrowScreenRowsContinueBelow) {
    constexpr PageRow kLongRow[] = {
        {.kind = Check, .name = "on", .caption = kCaption},
        {.kind = Number, .name = "first", .sameLine = true, .unit = kCaption, .dependsOn = "on"},
        {.kind = Number, .name = "second", .caption = kCaption, .sameLine = true, .unit = kCaption}};
    SettingsPage page("page", kLongRow, secrets_);
    const int width = page.minimumSizeHint().width() * 2 / 3;
    NarrowPage(page, width);
    page.resize(width, 400);
    page.show();
    EXPECT_LE(page.minimumSizeHint().width(), width);
    const QWidget &first = page.Get<QWidget>("first"), &second = page.Get<QWidget>("second");
    EXPECT_GT(second.y(), first.y());
    for (const QLabel* label : page.findChildren<QLabel*>()) {
        EXPECT_GE(label->width(), label->sizeHint().width());
        const QWidget& field = label->buddy() || label->y() >= second.y() ? second : first;
        EXPECT_LT(std::abs(label->geometry().center().y() - field.geometry().center().y()), 4);
    }
    page.SetShown("second", false);
    EXPECT_FALSE(first.isVisible());
}

}
}
