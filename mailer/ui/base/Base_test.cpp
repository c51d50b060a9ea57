#include <gtest/gtest.h>

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QClipboard>
#include <QDateTimeEdit>
#include <QFile>
#include <QLineEdit>
#include <QLocale>
#include <QMimeData>
#include <QPalette>
#include <QTest>

#include "support/TestData.h"
#include "ui/base/Counts.h"
#include "ui/base/DateFields.h"
#include "ui/base/Glyphs.h"
#include "ui/base/ProgramIcon.h"
#include "ui/base/Skin.h"
#include "ui/base/TextMemo.h"
#include "ui/base/Themes.h"

namespace mailer {
namespace {

// Returns the colours of the opaque pixels.
QSet<QRgb> ColorsOf(const QIcon& icon, int size, qreal scale) {
    const QImage image = icon.pixmap(QSize(size, size), scale).toImage();
    EXPECT_EQ(image.width(), size * scale);
    QSet<QRgb> colors;
    for (int y = 0; y < image.height(); ++y)
        for (int x = 0; x < image.width(); ++x)
            if (image.pixelColor(x, y).alpha() == 255) colors << image.pixel(x, y);
    return colors;
}

TEST(TextFields, PasteOnlyWhatFits) {
    WatchTextFields();
    QApplication::clipboard()->setMimeData(new QMimeData); // As after the login.
    TextMemo memo;
    QLineEdit line;
    for (QWidget* field : std::initializer_list<QWidget*>{&memo, &line}) {
        field->show();
        QTest::keyClick(field, Qt::Key_V, Qt::ControlModifier);
    }
    memo.paste();
    EXPECT_EQ(memo.toPlainText(), "");

    QString reported;
    QObject::connect(&line, &QLineEdit::textChanged, [&](const QString& text) { reported = text; });
    QTest::keyClicks(&line, "[]");
    line.setCursorPosition(1);
    QApplication::clipboard()->setText("a\r\nb\n\rc");
    line.paste();
    EXPECT_EQ(line.text(), "[a b c]");
    EXPECT_EQ(reported, line.text());
    EXPECT_EQ(line.cursorPosition(), 6);
    line.selectAll();
    QApplication::clipboard()->setText("Letter\n");
    line.paste();
    EXPECT_EQ(line.text(), "Letter");
    memo.paste();
    EXPECT_EQ(memo.toPlainText(), "Letter\n");
}

// Otherwise Qt goes on scrolling, and each step begins the drag again.
TEST(TextFields, ADragOutOfAMemoEndsItsScrolling) {
    struct Memo : TextMemo {
        using TextMemo::TextMemo;
        QMimeData* createMimeDataFromSelection() const override {
            ++drags;
            return TextMemo::createMimeDataFromSelection();
        }
        mutable int drags = 0;
    };
    QWidget window;
    window.resize(300, 300);
    Memo memo("word", &window);
    memo.move(0, 100);
    window.show();
    memo.selectAll();
    const QPoint word = memo.viewport()->mapTo(&window, memo.cursorRect().center() - QPoint(5, 0));
    QTest::mousePress(window.windowHandle(), Qt::LeftButton, {}, word);
    QTest::mouseMove(window.windowHandle(), {word.x(), 10});
    EXPECT_TRUE(QTest::qWaitFor(
        [&] { return QAbstractEventDispatcher::instance()->registeredTimers(&memo).isEmpty(); }));
    EXPECT_EQ(memo.drags, 1);
    QTest::mouseRelease(window.windowHandle(), Qt::LeftButton);
}

TEST(DateFields, TakeWhatIsTypedOverAllParts) {
    WatchDateFields();
    const struct {
        const char *format, *typed, *shown;
    } cases[] = {
        {"HH:mm", "0730", "07:30"},
        {"HH:mm", "7:30", "07:30"},
        {"HH:mm:ss", "07:30:15", "07:30:15"},
        {"h:mm AP", "9:05 am", "9:05 AM"},
        {"dd.MM.yyyy", "13.05.2027", "13.05.2027"},
        {"M/d/yyyy", "5/13/2027", "5/13/2027"},
        {"M/d/yyyy", "2/5/27", "2/5/2027"},
        {"M/d/yyyy", "12\t24\t2027", "12/24/2027"},
        {"dd.MM.yyyy", "5.2.20", "05.02.2020"},
        {"dd.MM.yyyy", "5.2.85", "05.02.1985"},
        {"dd.MM.yyyy", "5/2/2027", "05.02.2027"},
        {"M/d/yyyy", "12\b0/24/2027", "10/24/2027"},
        {"yyyy-MM-dd", "27-2-5", "2027-02-05"},
        {"d. M. yyyy", "5. 3. 2027", "5. 3. 2027"},
        {"AP h:mm", "9:30", "PM 9:30"},
        // February 2026, which the field shows before, has neither day.
        {"dd.MM.yyyy", "31.03.2027", "31.03.2027"},
        {"M/d/yyyy", "2/29/2028", "2/29/2028"},
        {"d MMM yyyy", "31\t3\t2027", "31 Mar 2027"},
        {"d MMM yyyy", "12\t24\t2027", "24 Dec 2027"},
        {"dd.MM.yyyy", "3\t051985", "03.05.1985"},
    };
    for (const auto& c : cases) {
        QDateTimeEdit field(QDateTime(QDate(2026, 2, 2), QTime(18, 45)));
        field.setDisplayFormat(c.format);
        field.show();
        QTest::keyClick(&field, Qt::Key_A, Qt::ControlModifier);
        for (const char key : std::string_view(c.typed)) {
            if (key == ':') QTest::keyClick(&field, Qt::Key_Shift);
            QTest::keyClick(&field, key);
        }
        QTest::keyClick(&field, Qt::Key_Return);
        EXPECT_EQ(field.text(), c.shown) << c.typed;
    }
}

TEST(DateFields, TakeAWholeYearAgainAfterAClick) {
    WatchDateFields();
    QDateTimeEdit field(QDate(2026, 1, 2));
    field.setDisplayFormat("dd.MM.yyyy");
    field.show();
    auto* line = field.findChild<QLineEdit*>();
    for (const char* year : {"2027", "2028"}) {
        QTest::mouseClick(line, Qt::LeftButton, {}, {line->width() - 1, line->height() / 2}); // at the end
        QTest::keyClicks(&field, year);
    }
    EXPECT_EQ(field.text(), "02.01.2028");
}

TEST(DateFields, TakeAWholeDateWhereverTheUserHasClicked) {
    WatchDateFields();
    const struct {
        const char *format, *typed, *shown;
    } cases[] = {
        {"dd.MM.yyyy", "05.02.2027", "05.02.2027"},
        {"dd.MM.yyyy", "28.2.27", "28.02.2027"},
        {"d. M. yyyy", "5. 3. 2027", "5. 3. 2027"},
        {"M/d/yyyy", "2/5/2027", "2/5/2027"},
        {"yyyy-MM-dd", "2027-02-05", "2027-02-05"},
        {"HH:mm", "07:30", "07:30"},
        {"h:mm AP", "9:30 pm", "9:30 PM"},
        {"AP h:mm", "9:30:15", "PM 9:30"},
        {"yyyy. MM. dd.", "2027. 02. 05.", "2027. 02. 05."},
        {"d. M. yyyy.", "5. 2. 2027.", "5. 2. 2027."},
        {"d MMM yyyy", "05.02.2027", "5 Feb 2027"},
        {"d MMM yyyy", "31.12.27", "31 Dec 2027"},
        {"yyyy-MM-dd", "05.02.2027", "2027-02-05"},
        {"dd.MM.yyyy", "2027-02-15", "15.02.2027"},
        {"dd.MM.yyyy", "12/24/2027", "24.12.2027"},
        {"M/d/yyyy", "24.12.2027", "12/24/2027"},
        {"yyyy-MM-dd", "05.02.2028\b7", "2027-02-05"},
    };
    for (const auto& c : cases)
        for (int section = 0; section < (c.format[0] == 'H' ? 2 : 3); ++section) {
            QDateTimeEdit field(QDateTime(QDate(2026, 1, 2), QTime(18, 45)));
            field.setDisplayFormat(c.format);
            field.show();
            field.setSelectedSection(field.sectionAt(section));
            QTest::keyClicks(&field, c.typed);
            QTest::keyClick(&field, Qt::Key_Return);
            EXPECT_EQ(field.text(), c.shown) << c.typed << " from part " << section;
        }
}

TEST(DateFields, TakeASinglePartWithTheSeparatorThatEndsEachDate) {
    WatchDateFields();
    QDateTimeEdit field(QDate(2026, 1, 2));
    field.setDisplayFormat("yyyy. MM. dd.");
    field.show();
    field.setSelectedSection(QDateTimeEdit::DaySection);
    QTest::keyClicks(&field, "27.");
    EXPECT_EQ(field.text(), "2026. 01. 27.");
}

TEST(Glyphs, AreLineDrawingsInTheTextColourAtEveryScale) {
    QIcon::setThemeName("Adwaita"); // The desktop's choice must not matter.
    const QIcon glyphs[] = {Glyph("folder"), Glyph("user_trash"), Glyph("mail_send"), Glyph("user_identity")};
    for (const char* theme : {"Dark", "Light"}) {
        ApplyTheme(theme);
        const QSet<QRgb> text{QApplication::palette().color(QPalette::WindowText).rgb()};
        for (const QIcon& glyph : glyphs)
            for (const int size : {16, 22}) {
                EXPECT_EQ(ColorsOf(glyph, size, 2), text) << theme << size;
                EXPECT_TRUE(text.contains(ColorsOf(glyph, size, 1))) << theme << size;
            }
    }
    ApplyTheme("Default");
    EXPECT_TRUE(Glyph("no_such_glyph").isNull());
}

TEST(Glyphs, TellTheGendersApart) {
    const auto picture = [](const char* name) { return Glyph(name).pixmap(16).toImage(); };
    EXPECT_NE(picture("acMale"), picture("acUnspec"));
    EXPECT_NE(picture("acFemale"), picture("acUnspec"));
    EXPECT_NE(picture("acFemale"), picture("acMale"));
}

TEST(Skin, CutsGlyphsOutOfStripsAndReplacesBuiltInOnes) {
    const TestFolder folder;
    std::filesystem::create_directory(folder / "BMPS");
    // Four cells of 16 pixels in each of two rows, inside a border that is cropped. Cell n has the blue value
    // n.
    QImage strip(68, 36, QImage::Format_RGB32);
    for (int y = 0; y < strip.height(); ++y)
        for (int x = 0; x < strip.width(); ++x)
            strip.setPixel(x, y, qRgb(0, 0, (x - 4) / 16 + (y - 4) / 16 * 4));
    ASSERT_TRUE(strip.save(QString::fromStdString(folder / "BMPS/strip.png")));
    QFile skin(QString::fromStdString(folder / "joxskin.xml"));
    ASSERT_TRUE(skin.open(QIODevice::WriteOnly));
    const TestFolder elsewhere;
    ASSERT_TRUE(strip.save(QString::fromStdString(elsewhere / "private.png")));
    std::filesystem::create_symlink(elsewhere / "private.png", folder / "BMPS/link.png");
    // A black picture with a blue pixel.
    QImage bmp(16, 16, QImage::Format_RGB32);
    bmp.fill(Qt::black);
    bmp.setPixel(8, 8, qRgb(0, 0, 9));
    ASSERT_TRUE(bmp.save(QString::fromStdString(folder / "BMPS/old.bmp")));
    const QByteArray foreign = QByteArray::fromStdString(elsewhere / "private.png"),
                     above = "../../" + QByteArray::fromStdString(elsewhere.Path().filename().string()) +
                             "\\private.png";
    skin.write(
        QByteArray(
            R"(<joxskin><sizes><size id="ToolbarIcons" width="28" height="28"/></sizes><bitmaps><bitmap id="s" file="strip.png" cropx="4" cropy="4"/></bitmaps>
        <animations><animation id="spin" size="BigIcons"><frame glyph="a"/><frame glyph="b" time="70"/></animation></animations>
        <glyphs><source bitmap="s" size="MenuIcons"/><grid/>
          <glyph id="a"/><glyph id="b"/><glyph id="c"/><glyph id="d"/><glyph id="EDIT_CUT"/>
          <glyph id="a" col="2" row="1"/><glyph id="same" alias="b"/><glyph id="outside" col="4" row="0"/>
          <glyphex id="own" file="strip.png" xofs="52" yofs="20"/>
          <glyphex id="foreign" file="FOREIGN"/><glyphex id="above" file="ABOVE"/>
          <glyphex id="linked" file="link.png"/><glyphex id="old" file="old.bmp"/>
          <source bitmap="unknown"/><glyph id="lost" col="0" row="0"/></glyphs></joxskin>)")
            .replace("FOREIGN", foreign)
            .replace("ABOVE", above));
    skin.close();

    LoadUserSkin(folder.Path());
    const std::pair<const char*, int> cells[] = {
        {"d", 3}, {"edit_cut", 4}, {"a", 6}, {"same", 1}, {"own", 7}};
    for (const auto& [id, cell] : cells)
        EXPECT_EQ(ColorsOf(Glyph(id), 16, 2), QSet<QRgb>{qRgb(0, 0, cell)}) << id;
    const QImage old = Glyph("old").pixmap(16).toImage();
    EXPECT_EQ(old.pixelColor(0, 0).alpha(), 0);
    EXPECT_EQ(old.pixelColor(8, 8), QColor(0, 0, 9));
    EXPECT_EQ(GetSkinParser().DeclaredSize("ToolbarIcons"), QSize(28, 28));
    EXPECT_EQ(GetSkinParser().DeclaredSize("MenuIcons"), std::nullopt);
    EXPECT_TRUE(Glyph("outside").isNull() && Glyph("lost").isNull());
    for (const char* id : {"foreign", "above", "linked"}) EXPECT_TRUE(Glyph(id).isNull()) << id;
    const TAnimation spin = FindAnimation("spin");
    EXPECT_EQ(spin.frames.size(), 2u);
    EXPECT_EQ(spin.size, QSize(32, 32));
    EXPECT_EQ(spin.frameTime.count(), 70);
    EXPECT_FALSE(LoadSkin(folder / "BMPS/strip.png"));
}

TEST(Animations, BuiltInOnesMoveForwardsAndBack) {
    const TAnimation tray = FindAnimation("trayjox");
    ASSERT_EQ(tray.frames.size(), 10u);
    const auto frame = [&](int i) { return tray.frames[i].pixmap(32).toImage(); };
    EXPECT_NE(frame(0), frame(1));
    EXPECT_EQ(frame(1), frame(9));
}

TEST(Counts, FollowTheLocaleAndTheNumber) {
    const QLocale before;
    QLocale::setDefault(QLocale("de_DE"));
    EXPECT_EQ(MessageCountText(1), "1 message");
    EXPECT_EQ(MessageCountText(1200), "1.200 messages");
    QLocale::setDefault(before);
}

}
}
