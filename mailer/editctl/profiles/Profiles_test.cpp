/*
 * Tests how view profiles and editor preferences reach text controls. A profile passes through the
 * dialog and the configuration, is loaded again and must then style a control. Other tests change
 * preferences while a control is open, and check the names that the dialog proposes or refuses.
 * The fixture opens its configuration in a test folder, so calling SetUp again acts as a restart
 * on the same data.
 */
#include <QCheckBox>
#include <QLineEdit>

#include "editctl/profiles/ProfileEditor.h"
#include "editctl/profiles/ViewProfiles.h"
#include "editctl/view/PlainEd.h"
#include "message/text/TextSettings.h"
#include "store/config/ConfigDB.h"
#include "store/config/Settings.h"
#include "support/Modal.h"
#include "support/TestContext.h"

namespace mailer::editctl {
namespace {

struct ViewProfiles : testing::Test {
    TestContext test;
    Settings settings;
    std::optional<TConfigDB> config;
    std::optional<EditorSettingsSource> source;

    void SetUp() override {
        // The source was built on the old config, so it must go before emplace destroys that one.
        source.reset();
        config.emplace(test.files, test.folder.Path());
        ASSERT_TRUE(config->Open());
        source.emplace(settings, *config);
    }
    // The text settings are not part of the fixture and would carry over into other tests.
    void TearDown() override { SetTextSettings({}); }
};

QColor BackgroundOf(TPlainEdW& control) { return control.viewport()->grab().toImage().pixelColor(2, 2); }

TEST_F(ViewProfiles, AProfileMadeInTheDialogStylesAControlAfterARestart) {
    auto profile = std::make_unique<TMsgViewerProfile>();
    profile->Set(TMsgViewerProfile::kKeywords, "koi8-r, ibm852;nothing");
    profile->Set(TMsgViewerProfile::kName, " Slavic ");
    TMsgViewerSettings entries;
    // Colors are stored with red in the lowest byte: 0x0080FF is red FF, green 80, blue 00.
    entries[ViewerEntry::Background].color = 0x0080FF;
    entries[ViewerEntry::OddQuote] = {"DejaVu Serif", 14, 0x000011, FontStyleBits::Bold};
    entries[ViewerEntry::OddPrefix] = {"DejaVu Sans", 30, 0x000022, FontStyleBits::Italic};
    profile->SetSettings(entries);
    TVProfileEditor dialog(nullptr, settings, profile.get(), {profile.get()});
    // Showing all charsets and going back rebuilds the rows twice; the ticks must survive both.
    for (int i = 0; i < 2; ++i) dialog.findChild<QCheckBox*>("cbShowAllXlat")->toggle();
    dialog.accept();
    dialog.StoreProfile(*profile);
    config->Put(std::move(profile));

    SetUp();
    TMsgViewerProfile* stored = config->FindProfileByKeyword("ibm852");
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->Get(TMsgViewerProfile::kName), "Slavic");
    // The unknown name "nothing" is gone, and the order is now that of the dialog's list.
    EXPECT_EQ(stored->Get(TMsgViewerProfile::kKeywords), "ibm852;koi8-r");
    TPlainEdW control;
    control.SetStyleProvider(GetViewStyleProvider(stored->StorageId()));
    EXPECT_EQ(BackgroundOf(control), QColor(0xFF, 0x80, 0));
    const TextLook look = GetViewStyleProvider(stored->StorageId())->GetLook(control);
    // The prefix takes its size from the quote entry, 14 and not its own 30, but keeps its own
    // color.
    EXPECT_EQ(look[TextStyle::OddPrefix].font.pointSize(), 14);
    EXPECT_EQ(look[TextStyle::OddPrefix].color, QColor(0x22, 0, 0));
    EXPECT_TRUE(look[TextStyle::OddQuoteLink].font.bold() && look[TextStyle::OddQuoteLink].font.underline());
    EXPECT_NE(look[TextStyle::HeaderName].font.bold(), look[TextStyle::HeaderValue].font.bold());
    // An id without a profile gets the default provider.
    EXPECT_EQ(GetViewStyleProvider(stored->StorageId() + 1000), GetViewStyleProvider());

    entries[ViewerEntry::Background].color = 0x123456;
    stored->SetSettings(entries);
    RefreshEditorControls();
    EXPECT_EQ(BackgroundOf(control), QColor(0x56, 0x34, 0x12));
}

TEST_F(ViewProfiles, ChangedPreferencesReachOpenControls) {
    TPlainEdW editor;
    editor.SetStyleProvider(GetViewStyleProvider());
    ApplyEditorPreferences(editor);
    editor.resize(800, 200);
    // Clicks far to the right of the empty line. Without virtual space the typed text must still
    // start at the first column.
    QTest::mouseClick(editor.viewport(), Qt::LeftButton, {}, {600, 5});
    QTest::keyClicks(&editor, "Typed after a click beside the text");
    EXPECT_EQ(editor.GetText(), "Typed after a click beside the text");
    editor.SetText({});

    TMsgViewerSettings entries = GetDefaultViewerSettings(settings);
    entries[ViewerEntry::Background].color = 0x00FFFF;
    SetDefaultViewerSettings(settings, entries);
    // The length is given because the string would otherwise end at the first zero byte.
    settings.Set<"Editor/Options">(Binary{std::string("\x10\0\0\0", 4)});
    SetTextSettings({.wrapColumn = 12});
    RefreshEditorControls();
    EXPECT_EQ(BackgroundOf(editor), QColor(Qt::yellow));
    EXPECT_TRUE(editor.Caret().HasVirtualSpace());
    QTest::keyClicks(&editor, "one two three");
    // The 13 characters exceed the wrap column of 12, so the line breaks at the last space, which
    // the break replaces.
    EXPECT_EQ(editor.GetText(), "one two\r\nthree");
}

TEST_F(ViewProfiles, TheDialogProposesAFreeNameAndRefusesOthers) {
    TMsgViewerProfile first;
    first.Set(TMsgViewerProfile::kName, "Profile #1");
    TVProfileEditor dialog(nullptr, settings, nullptr, {&first});
    auto& name = *dialog.findChild<QLineEdit*>("eName");
    EXPECT_EQ(name.text(), "Profile #2");
    for (const char* refused : {"  ", "PROFILE #1"}) {
        name.setText(refused);
        // Must be set up before accept, which shows a modal message and returns only after it is
        // closed.
        WhenOpen([](QWidget& message) { message.close(); });
        dialog.accept();
        EXPECT_NE(dialog.result(), QDialog::Accepted);
    }
}

}
}
