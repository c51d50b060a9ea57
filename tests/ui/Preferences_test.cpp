/*
 * Drives the preferences dialog through its widgets' names and checks what reaches the settings,
 * the configuration, the store and the files. A test hands Edit() a callback, which runs while the
 * modal dialog is open; Edit() then presses a button and returns the dialog's result. A callback
 * that leads to a further dialog registers a handler before the click that opens it, because that
 * click returns only once the dialog has closed. Tests that ask whether a change lasts call
 * Restart(), which starts a new program on the same folder, and read the values there.
 */
#include "ui/shell/Preferences.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <QAccessible>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QSlider>
#include <QSpinBox>
#include <QStackedWidget>
#include <QTabBar>
#include <QTableWidget>
#include <QTreeWidget>
#include <QWheelEvent>
#include <map>
#include <set>

#include "editctl/profiles/ViewProfiles.h"
#include "message/charsets/Charset.h"
#include "settings/preferences/GlobalPrefDlg.h"
#include "store/config/ColorGroups.h"
#include "store/config/ConfigDB.h"
#include "store/config/Confirmations.h"
#include "store/config/Workplace.h"
#include "store/folders/MailStore.h"
#include "support/Modal.h"
#include "support/Program.h"
#include "ui/base/Colors.h"
#include "ui/shell/GlobalHotKeys.h"
#include "ui/shell/UserRights.h"
#include "ui/widgets/ChoiceButtons.h"

namespace mailer::preferences {
namespace {

using ::testing::HasSubstr;
using P = PreferencePage;

// The pages of other features have tests of their own.
constexpr P kOwnPages[] = {P::General,   P::Applications, P::AddressHistory, P::MessageList, P::DateTime,
                           P::ViewModes, P::Ticker,       P::ViewerEditor,   P::Editor,      P::HtmlViewer,
                           P::Warnings,  P::Charsets,     P::Hints};

// Several widgets may share a name, for instance on pages that are hidden at the moment, so the
// first visible one counts. The page with the widget must therefore be shown first. A missing
// widget throws, which lets callers use the reference without a check.
template <class T>
T& Find(QWidget& window, const char* name) {
    for (T* each : window.findChildren<T*>(name))
        if (each->isVisible()) return *each;
    throw std::runtime_error(std::string("nothing visible is called ") + name);
}

void Click(QWidget& window, const char* name) { Find<QAbstractButton>(window, name).click(); }

// Presses OK, expects a message instead of the end of the dialog, and returns its text.
std::string Refusal(QWidget& dialog) {
    // The handler shares ownership of the text, so the string lives as long as the handler, even
    // if no message box opens before this function returns. The result is then empty, and the
    // caller's HasSubstr() fails.
    auto text = std::make_shared<QString>();
    WhenOpen([text](QWidget& box) {
        for (const QLabel* label : box.findChildren<QLabel*>()) *text += label->text();
        box.close();
    });
    Click(dialog, "bOK");
    EXPECT_TRUE(dialog.isVisible());
    return text->toStdString();
}

// Clicks a button and works the dialog that it opens.
void InDialogOf(QWidget& window, const char* button, const std::function<void(QWidget&)>& work) {
    // Capturing by reference holds only because the click below does not return before the opened
    // dialog has closed. An empty work accepts the dialog with its initial values; work itself
    // must leave the dialog open, as OK is pressed here.
    WhenOpen([&](QWidget& dialog) {
        work(dialog);
        Click(dialog, "bOK");
    });
    Click(window, button);
}

void SelectRow(QWidget& window, const char* list, const QString& text) {
    auto& view = Find<QTreeWidget>(window, list);
    // value(0) yields null when no row has exactly this text; the selection is then cleared, and
    // the expectation below names the text. Nested rows are searched too, but only in the first
    // column.
    view.setCurrentItem(view.findItems(text, Qt::MatchExactly | Qt::MatchRecursive).value(0));
    EXPECT_TRUE(view.currentItem()) << text.toStdString();
}

QWidget& ShownPage(QWidget& dialog) { return *dialog.findChild<QStackedWidget*>("Book")->currentWidget(); }

// The order of the members matters: home_ is declared first, so the folder exists before the
// program starts in it and is still there while the program shuts down.
class PreferencesTest : public ::testing::Test {
protected:
    Services& GetServices() { return program_->Run().GetServices(); }
    Settings& GetSettings() { return GetServices().settings; }

    // Ends the old program before another starts on the same folder, so the new one knows just
    // what was written there. References from GetServices() or GetSettings() die with the old
    // program and must be fetched again.
    void Restart() {
        program_.reset();
        program_.emplace(home_);
    }

    // Runs the whole modal dialog in one call. work is called inside ExecuteGlobalPrefs() and must
    // leave the dialog open, because the button is pressed right after it.
    bool Edit(P page, const std::function<void(TGlobalPrefDlg&)>& work, const char* button = "bOK") {
        WhenOpen([&](QWidget& dialog) {
            work(static_cast<TGlobalPrefDlg&>(dialog));
            Click(dialog, button);
        });
        const bool isAccepted =
            GetServices().interfaces.Find<Preferences>()->ExecuteGlobalPrefs(page, &program_->Window());
        QCoreApplication::processEvents();
        return isAccepted;
    }

    // Walks the tree from top to bottom, children directly after their parent, and makes each node
    // current as a click would. SCOPED_TRACE adds the node's caption to any failure in visit. The
    // captions come back in tree order, so they can be compared with a fixed list.
    static std::vector<std::string> VisitAll(
        TGlobalPrefDlg& dialog, const std::function<void()>& visit = [] {}) {
        std::vector<std::string> captions;
        auto& tree = Find<QTreeWidget>(dialog, "tvTree");
        for (QTreeWidgetItemIterator node(&tree); *node; ++node) {
            tree.setCurrentItem(*node);
            captions.push_back((*node)->text(0).toStdString());
            SCOPED_TRACE(captions.back());
            visit();
        }
        return captions;
    }

    // Comparing two of these maps reveals new and vanished files by their paths and rewritten ones
    // by their times, even when the content stayed the same.
    std::map<std::filesystem::path, std::filesystem::file_time_type> Files() const {
        std::map<std::filesystem::path, std::filesystem::file_time_type> times;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(home_.Path()))
            if (entry.is_regular_file()) times[entry.path()] = entry.last_write_time();
        return times;
    }

    const TestFolder home_;
    std::optional<Program> program_{std::in_place, home_};
};

TEST_F(PreferencesTest, OkWithoutAChangeWritesAndRedrawsNothing) {
    QCoreApplication::processEvents();
    GetServices().store.Save(); // what the start has changed, which is otherwise saved some seconds later
    int notices = 0;
    const EventWatcher watcher = GetServices().settingsChanged.Watch([&] { ++notices; });
    const TDataContainer settings = GetSettings().Copy();
    const auto files = Files();
    // All pages are opened before OK, so a page that takes the filling of its controls for a
    // change would show up below.
    EXPECT_TRUE(Edit(P::Last, [](TGlobalPrefDlg& dialog) { VisitAll(dialog); }));
    EXPECT_EQ(notices, 0);
    EXPECT_TRUE(GetSettings().Copy().SameProperties(settings));
    EXPECT_EQ(Files(), files);
}

TEST_F(PreferencesTest, ARefusedPageIsShownAndCanBeCorrected) {
    EXPECT_TRUE(Edit(P::System, [](TGlobalPrefDlg& dialog) {
        const WindowHand hand(dialog);
        hand.Click("scbAutoBackUp");
        // General is in front when OK is pressed, so the dialog has to return to the refused page
        // by itself: the two fields below are filled without another ShowPage(). Edit() then
        // presses OK a second time, which must succeed.
        dialog.ShowPage(P::General);
        WhenOpen([](QWidget& box) { QTest::keyClick(&box, Qt::Key_Return); });
        hand.Click("bOK");
        ASSERT_TRUE(dialog.isVisible());
        hand.Type("ePsw", "secret");
        hand.Type("ePswCfm", "secret");
    }));
}

TEST_F(PreferencesTest, EveryControlHasANameAndIsReachedByTab) {
    Edit(P::Last, [](TGlobalPrefDlg& dialog) {
        VisitAll(dialog, [&] {
            std::set<QWidget*> reached;
            // Qt links the widgets of a window in a ring. The walk starts behind the page tree and
            // ends at bOK, which must be in the ring for the loop to end.
            for (QWidget* each = Find<QTreeWidget>(dialog, "tvTree").nextInFocusChain();
                 each->objectName() != u"bOK"; each = each->nextInFocusChain())
                reached.insert(each);
            for (QWidget* control : ShownPage(dialog).findChildren<QWidget*>()) {
                // A control inside another one that takes the focus, such as the line edit of a
                // spin box, belongs to its parent and needs no Tab stop or name of its own.
                const bool isPart = control->parentWidget()->focusPolicy() != Qt::NoFocus;
                if (!(control->focusPolicy() & Qt::TabFocus) || !control->isVisible() || isPart ||
                    control->objectName().isEmpty())
                    continue;
                const std::string name = control->objectName().toStdString();
                // A control with a focus proxy hands its focus on, so finding the proxy is enough.
                // Without a proxy the second lookup asks for null, which the set never holds.
                EXPECT_TRUE(reached.contains(control) || reached.contains(control->focusProxy())) << name;
                EXPECT_FALSE(
                    control->accessibleName().isEmpty() &&
                    QAccessible::queryAccessibleInterface(control)->text(QAccessible::Name).isEmpty())
                    << name;
            }
        });
    });
}

TEST_F(PreferencesTest, EveryChangedControlIsShownAgainAfterARestartUnlessCancelled) {
    using State = std::map<std::string, int>;
    // Reads the pages in kOwnPages into a map from object name to number, after moving each
    // enabled control by one step if asked to. The steps depend only on the current state, so two
    // walks from the same start end alike; the comparison after the restart relies on that.
    const auto walk = [](TGlobalPrefDlg& dialog, bool changes) {
        State state;
        for (const P page : kOwnPages) {
            dialog.ShowPage(page);
            const QList<QWidget*> controls = ShownPage(dialog).findChildren<QWidget*>();
            for (QWidget* control : controls) {
                if (!changes || !control->isEnabled()) continue;
                if (auto* box = qobject_cast<QCheckBox*>(control)) box->click();
                // The modulo wraps from the last entry to the first: with three entries, index 2
                // becomes 0. The box needs at least one entry.
                if (auto* box = qobject_cast<QComboBox*>(control))
                    box->setCurrentIndex((box->currentIndex() + 1) % box->count());
                if (auto* box = qobject_cast<QSpinBox*>(control)) box->stepUp();
                if (auto* slider = qobject_cast<QSlider*>(control)) slider->setValue(slider->value() + 1);
            }
            // Reading waits until the page's changes are done, because one control can alter
            // another. property() gives an invalid QVariant where a control has no such property,
            // so each kind adds only what it has.
            for (const QWidget* control : controls)
                for (const char* property : {"checked", "currentIndex", "value"})
                    if (const QVariant value = control->property(property);
                        value.isValid() && !control->objectName().isEmpty())
                        state[control->objectName().toStdString()] = value.toInt();
        }
        return state;
    };
    State before, edited;
    Edit(
        P::Last,
        [&](TGlobalPrefDlg& dialog) {
            before = walk(dialog, false);
            edited = walk(dialog, true);
        },
        "bCancel");
    // Without a difference the comparisons below would pass even if nothing had been stored.
    ASSERT_NE(before, edited);
    Edit(P::Last, [&](TGlobalPrefDlg& dialog) {
        EXPECT_EQ(walk(dialog, false), before);
        walk(dialog, true);
    });
    Restart();
    Edit(P::Last, [&](TGlobalPrefDlg& dialog) { EXPECT_EQ(walk(dialog, false), edited); });
}

TEST_F(PreferencesTest, SpecialControlsStoreTheirEncodedValues) {
    Settings& settings = GetSettings();
    // These bytes show that the option changes a single bit: cbFreeCaret turns the second byte
    // from 0xC1 into 0xE1, which adds 0x20, and the other three stay as they are.
    settings.Set<"Editor/Options">(Binary{"\x37\xC1\x01\x80"});
    settings.Set<"Monitor show">(5);
    Edit(P::General, [](TGlobalPrefDlg& dialog) {
        WindowHand(dialog).Type("edVFolderTempl", "Found");
        dialog.ShowPage(P::MessageList);
        // The refused text lacks %Name. The next one has it in capitals and is accepted, so case
        // does not matter.
        EXPECT_THAT(Refusal(dialog), HasSubstr("must contain %Name"));
        WindowHand(dialog).Type("edVFolderTempl", "<%NAME>");
        dialog.ShowPage(P::MessageList);
        Find<QSpinBox>(dialog, "eMaxExpandLimit").setValue(5);
        dialog.ShowPage(P::DateTime);
        WindowHand(dialog).Type("eDateTimeSeparator", " at ");
        EXPECT_THAT(Find<QLabel>(dialog, "lPreviewDefaultTime").text().toStdString(), HasSubstr(" at "));
        dialog.ShowPage(P::Editor);
        Click(dialog, "cbFreeCaret");
        dialog.ShowPage(P::Organizer);
        Click(dialog, "cb_day7");
        dialog.ShowPage(P::Hints);
        for (const char* kind : {"Account", "Folder"}) {
            SelectRow(dialog, "xtvHints", kind);
            Find<QTreeWidget>(dialog, "xtvHints").currentItem()->setCheckState(0, Qt::Unchecked);
        }
    });
    EXPECT_EQ(GetServices().store.Root().Get(AccountProperty::VirtualFolderTemplate), "<%NAME>");
    EXPECT_EQ(settings.Get<"Monitor show">(), -1);
    EXPECT_EQ(settings.Get<"AutoColumnLimit">(), -5);
    EXPECT_EQ(settings.Get<"DTDateTimeSeparator">(), " at ");
    EXPECT_EQ(settings.Get<"Editor/Options">().bytes, "\x37\xE1\x01\x80");
    // 0xBE is binary 10111110: after the click on cb_day7, bits 1 to 5 and 7 are set, and bits 0
    // and 6 are clear.
    EXPECT_EQ(settings.Get<"Week work days">(), 0xBE);
    EXPECT_EQ(settings.Get<"Hints/HtmlHintNotSelectedHints">(), ";;ACCOUNTHINT;;;FOLDERHINT;;");
}

TEST_F(PreferencesTest, RightsRemovePagesWithTheirChildren) {
    UserRights rights;
    // The rights are added after Provide(), so the dialog has to consult the object itself and not
    // a copy made at this moment.
    const auto offer = GetServices().interfaces.Provide(rights);
    for (const auto each : {Restriction::User, Restriction::MessageList, Restriction::Editor,
                            Restriction::Charsets, Restriction::HotKeys})
        rights.Add(each);
    Edit(P::Tags, [](TGlobalPrefDlg& dialog) {
        EXPECT_EQ(VisitAll(dialog), (std::vector<std::string>{"General", "Address History", "Other options",
                                                              "Confirmations", "Hints"}));
    });
    rights.Add(Restriction::Preferences);
    // No handler waits for a window here, so a dialog that opened in spite of the restriction
    // would block the test.
    EXPECT_FALSE(GetServices().interfaces.Find<Preferences>()->ExecuteGlobalPrefs(P::General, nullptr));
}

TEST_F(PreferencesTest, AHeaderFieldNeedsAFreeAndValidName) {
    Edit(P::Headers, [](TGlobalPrefDlg& dialog) {
        InDialogOf(dialog, "bAddHeader", [](QWidget& editor) {
            WindowHand(editor).Type("eName", "Test");
            // The first entry spells out std::pair, from which the type of the braced ones
            // follows. SUBJECT in capitals shows that names already defined are compared without
            // regard to case.
            for (const auto& [name, why] : {std::pair("priority:", "internal processing"),
                                            {"X Test", "without spaces"},
                                            {"X:Test", "without spaces"},
                                            {"SUBJECT", "already defined"},
                                            {":", "must be linked"}}) {
                WindowHand(editor).Type("eHandle", name);
                EXPECT_THAT(Refusal(editor), HasSubstr(why));
            }
            WindowHand(editor).Type("eHandle", "X-Test ::");
            Click(editor, "cbScroll");
        });
        Click(dialog, "bMoveHeaderUp");
    });
    Restart();
    const auto fields = GetServices().config.HeaderFields();
    // The new field was added at the end, and one click moved it up by one place, so it is second
    // to last. Its handle was typed with a space and colons behind it, which are dropped.
    EXPECT_EQ(fields[fields.size() - 2]->Get(TRFCHeader::kName), "X-Test");
    Edit(P::Headers, [](TGlobalPrefDlg& dialog) {
        EXPECT_FALSE(Find<QAbstractButton>(dialog, "bDelHeader").isEnabled());
        SelectRow(dialog, "lvHeaders", "Test");
        Click(dialog, "bDelHeader");
    });
    EXPECT_FALSE(GetServices().config.FindHeaderItem("X-Test"));
}

TEST_F(PreferencesTest, AHeaderFieldMovesOnlyAmongThoseThatScrollLikeIt) {
    Edit(P::Headers, [](TGlobalPrefDlg& dialog) {
        for (const char* name : {"X-One", "X-Two"}) {
            InDialogOf(dialog, "bAddHeader", [&](QWidget& editor) {
                for (const char* field : {"eName", "eHandle"}) WindowHand(editor).Type(field, name);
            });
            // X-One finds no neighbour above that scrolls like it and cannot move up. X-Two comes
            // after X-One and can change places with it.
            EXPECT_EQ(Find<QAbstractButton>(dialog, "bMoveHeaderUp").isEnabled(),
                      name == std::string("X-Two"));
        }
        auto& list = Find<QTreeWidget>(dialog, "lvHeaders");
        dialog.activateWindow();
        list.setFocus();
        EXPECT_TRUE(Soon([&] { return list.hasFocus(); }));
        for (int times = 0; times < 3; ++times) QTest::keyClick(&list, Qt::Key_Up, Qt::ControlModifier);
        EXPECT_EQ(list.currentItem()->text(0), "X-Two");
        EXPECT_EQ(list.topLevelItem(list.topLevelItemCount() - 1)->text(0), "X-One");
    });
}

TEST_F(PreferencesTest, AColourGroupKeepsTheEditsOfEachState) {
    Edit(P::ColorGroups, [](TGlobalPrefDlg& dialog) {
        InDialogOf(dialog, "bNewCG", [](QWidget& editor) {
            WindowHand(editor).Type("eName", "Bills");
            WindowHand(editor).Type("eHandle", "<>");
            EXPECT_THAT(Refusal(editor), HasSubstr("unique identifier"));
            WindowHand(editor).Type("eHandle", "bill");
            // The italics belong to the state whose tab is shown first, the red background to the
            // Selected one, so changing tabs must not lose the earlier edit.
            Click(editor, "cbItalic");
            Find<QTabBar>(editor, "Tabs").setCurrentIndex(int(RowState::Selected));
            Find<ColorButton>(editor, "ccbBack").findChild<QAbstractButton*>("#ff0000")->click();
        });
    });
    Restart();
    TColorGroup expected;
    expected.name = "Bills";
    expected.handle = "bill";
    expected.readStyle = FontStyle::Italic;
    expected.colors[int(RowState::Selected)].background = StoredColorOf(Qt::red);
    EXPECT_TRUE(GetServices().store.ColorGroups().ColorGroupFor(expected.GetKey()) == expected);
}

TEST_F(PreferencesTest, ARenamedTranslationTableReplacesItsOldDefinition) {
    Edit(P::Charsets, [](TGlobalPrefDlg& dialog) {
        InDialogOf(dialog, "bAddXLAT", [](QWidget& editor) {
            WindowHand(editor).Type("eCharSet", "KOI8-R");
            EXPECT_THAT(Refusal(editor), HasSubstr("already defined"));
            WindowHand(editor).Type("eCharSet", "x-old");
            // The rows start at the space, so the one for a is 0x61 - 0x20 = 65. The cell takes
            // hexadecimal 62, the code of b, which is why cat decodes to cbt below.
            editor.findChild<QTableWidget*>("gXLT")->item('a' - ' ', 3)->setText("62");
        });
    });
    Edit(P::Charsets, [](TGlobalPrefDlg& dialog) {
        SelectRow(dialog, "lXTables", "x-old");
        InDialogOf(dialog, "bEditXLAT", [](QWidget& editor) {
            WindowHand(editor).Type("eName", "Renamed");
            WindowHand(editor).Type("eCharSet", "x-new");
        });
    });
    Restart();
    EXPECT_FALSE(FindCharset("x-old"));
    EXPECT_EQ(CharsetOf("x-new").Decode("cat"), "cbt");
    EXPECT_THAT(GetSettings().Get<"XLT/Displayed">(), HasSubstr("x-new"));
    // User charsets are reached through free functions and not through the program, so they are
    // cleared here lest later tests in this process find x-new.
    SetUserCharsets({});
}

TEST_F(PreferencesTest, ProfilesAreEditedOnTwoPages) {
    Edit(P::ProfileLayout, [](TGlobalPrefDlg& dialog) {
        Find<QComboBox>(dialog, "cbViewItem").setCurrentIndex(editctl::ViewerEntry::OddQuote);
        Click(dialog, "cbMVBold");
        for (int count = 0; count < 2; ++count) InDialogOf(dialog, "bViewProfiles", [](QWidget&) {});
        Click(dialog, "cbMVItalic");
        dialog.ShowPage(P::Profiles);
        WhenOpen([](QWidget& question) { Click(question, "b1"); });
        Click(dialog, "bDelProfile");
    });
    const auto quoteFont = [](const editctl::TMsgViewerSettings& fonts) {
        return editctl::MakeTextLook(fonts, {})[editctl::TextStyle::OddQuote].font;
    };
    // The edits made for a profile must not reach the general settings, and the remaining profile
    // must keep its italics although its page was left before OK.
    const QFont generic = quoteFont(editctl::GetDefaultViewerSettings(GetSettings()));
    EXPECT_FALSE(generic.bold() || generic.italic());
    const auto profiles = GetServices().config.All<TMsgViewerProfile>();
    ASSERT_EQ(profiles.size(), 1u);
    EXPECT_TRUE(quoteFont(profiles[0]->GetSettings()).italic());
}

TEST_F(PreferencesTest, AHotKeyNeedsNoOtherUseAndUsuallyAModifier) {
    // The low byte is the letter's code, 0x4D for M and 0x4E for N; the high byte 0xC0 stands for
    // Ctrl and Alt together.
    constexpr int kCtrlAltM = 0xC04D, kCtrlAltN = 0xC04E;
    GetSettings().Set<"Hotkeys/%d">(kCtrlAltM, 1001);
    Edit(P::HotKeys, [](TGlobalPrefDlg& dialog) { // The tests' platform has no global keys.
        EXPECT_FALSE(Find<QTreeWidget>(dialog, "lHotKeys").isEnabled());
        EXPECT_THAT(Find<QLabel>(dialog, "lProblems").text().toStdString(), HasSubstr("global keys"));
    });
    struct Keys final : GlobalHotKeys {
        void SetHandler(HotKeyCommand, std::function<void()>) override {}
        bool IsAvailable() const override { return true; }
        std::string GetProblem(HotKeyCommand) const override { return {}; }
    } keys;
    // The explicit type offers the object under the interface and not under its local type Keys.
    const auto offer = GetServices().interfaces.Provide<GlobalHotKeys>(keys);
    Edit(P::HotKeys, [](TGlobalPrefDlg& dialog) {
        InDialogOf(dialog, "mEditHK", [](QWidget& editor) {
            auto& field = Find<QLineEdit>(editor, "HotKey1");
            // A refused key shows as an unchanged text: Ctrl+Alt+M is already used by number 1001,
            // and N alone lacks a modifier. F12 is accepted alone, and Ctrl+Alt+N then replaces
            // it.
            const QString none = field.text();
            QTest::keyClick(&field, Qt::Key_M, Qt::ControlModifier | Qt::AltModifier);
            EXPECT_EQ(field.text(), none);
            QTest::keyClick(&field, Qt::Key_N);
            EXPECT_EQ(field.text(), none);
            QTest::keyClick(&field, Qt::Key_F12);
            EXPECT_EQ(field.text(), "F12");
            QTest::keyClick(&field, Qt::Key_N, Qt::ControlModifier | Qt::AltModifier);
        });
        SelectRow(dialog, "lHotKeys", "Check mail for all accounts");
        Click(dialog, "mClearHK");
    });
    Restart();
    EXPECT_EQ(GetSettings().Get<"Hotkeys/%d">(1000), kCtrlAltN);
    EXPECT_EQ(GetSettings().Get<"Hotkeys/%d">(1001), -1);
}

TEST_F(PreferencesTest, TheWheelChangesNoControl) {
    Edit(P::General, [](TGlobalPrefDlg& dialog) {
        auto& box = Find<QComboBox>(dialog, "cbConnCentre");
        // One notch down, -120 in eighths of a degree, would move a plain QComboBox to its next
        // entry. sendEvent() delivers it at once, so the index can be checked right away.
        QWheelEvent turn({4, 4}, box.mapToGlobal(QPoint(4, 4)), {}, {0, -120}, {}, {}, Qt::NoScrollPhase,
                         false);
        QCoreApplication::sendEvent(&box, &turn);
        EXPECT_EQ(box.currentIndex(), 0);
    });
}

TEST_F(PreferencesTest, AnUncheckedConfirmationIsNoLongerAsked) {
    Edit(P::Confirmations, [](TGlobalPrefDlg& dialog) {
        SelectRow(dialog, "clbConfirmations", "Delete parked messages");
        Find<QTreeWidget>(dialog, "clbConfirmations").currentItem()->setCheckState(0, Qt::Unchecked);
    });
    Restart();
    const Confirmations questions(GetServices().config, GetServices().prompts);
    for (const auto& [question, caption] : Confirmations::All())
        EXPECT_EQ(questions.IsAsked(question), question != Confirmation::DeleteParked);
}

TEST_F(PreferencesTest, CancelUndoesTabsButNotViewModes) {
    const TConfigDB& config = GetServices().config;
    const std::size_t tabs = config.Tabs().size(), modes = config.ViewModes().size();
    const auto addBoth = [](TGlobalPrefDlg& dialog) {
        InDialogOf(dialog, "btnAddVM", [](QWidget&) {});
        dialog.ShowPage(P::Tabs);
        InDialogOf(dialog, "btnNewTab", [](QWidget&) {});
    };
    Edit(P::ViewModes, addBoth, "bCancel");
    EXPECT_EQ(config.ViewModes().size(), modes + 1);
    EXPECT_EQ(config.Tabs().size(), tabs);
    Edit(P::ViewModes, addBoth);
    // The strip has one tab that Tabs() does not count, so with two stored tabs the new one stands
    // at index 3. The tab that was cancelled before has not used up the name Tab 1.
    EXPECT_EQ(program_->Find<QTabBar>("MLVTabs").tabText(int(tabs) + 1), "Tab 1");
}

}
}
