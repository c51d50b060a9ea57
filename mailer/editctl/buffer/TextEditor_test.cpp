#include "editctl/buffer/TextEditor.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <random>

#include "core/Ascii.h"
#include "core/Unicode.h"
#include "message/text/TextSettings.h"

namespace mailer::editctl {
namespace {

// An editor on a screen where every UTF-16 unit is 10 pixels wide. In its texts "|" is the caret and "[...]"
// a selection.
class Editor final : IEditTextDisplayProcessor, EditorHost {
public:
    explicit Editor(std::string_view marked = "") {
        std::u16string plain;
        TextPos caret;
        std::vector<TMETextSelection> selections;
        for (const char16_t c : Utf16Of(marked)) {
            const TextPos here = EndOfText({}, plain);
            if (c == u'|')
                caret = here;
            else if (c == u'[')
                selections.push_back({.start = here});
            else if (c == u']')
                selections.back().end = here;
            else
                plain += c;
        }
        editor.SetText(plain);
        editor.Caret().SetPosition(caret);
        editor.Caret().SetSelections(selections);
    }

    TextEditor* operator->() { return &editor; }
    std::string Text() const { return Utf8Of(text.GetTextRange({{}, text.End()})); }
    std::string TextWithCaret() const {
        const TextPos caret = editor.Caret().Position();
        return Utf8Of(text.GetTextRange({{}, caret})) + "|" + Utf8Of(text.GetTextRange({caret, text.End()}));
    }
    void Type(std::string_view keys) {
        while (!keys.empty()) {
            std::string key;
            AppendUtf8(key, TakeCharacter(keys));
            editor.Type(Utf16Of(key));
        }
    }
    void UndoAll() {
        while (editor.ToUndo()) editor.Undo();
    }
    void UseFreeCaret() {
        editor.Caret().SetVirtualSpace(true);
        editor.Caret().SetVirtualLines(true);
        editor.SetOption(EditOption::KeepTrailingSpaces, false);
    }

    Answer reply = Answer::Yes;
    std::string told;
    TStdTextProcessor text;
    TextEditor editor{text, *this, *this};

private:
    TextSpan RowAt(TextPos position) override { return {{position.line, 0}, text.LineEnd(position.line)}; }
    int ColumnToX(TextPos position) override { return position.column * 10; }
    int XToColumn(TextPos inRow, int x) override {
        return CharacterStart(text.GetLine(inRow.line), (x + 5) / 10);
    }
    int GetCharWidth(int) override { return 10; }
    void CaretMoved() override {}
    void SelectionChanged() override {}
    void SelectionTypeChanged() override {}
    void LinesChanged() override {}
    void HistoryChanged() override {}
    void RepaintLine(int) override {}
    void RepaintAll() override {}
    Answer Ask(const std::string& question) override {
        told = question;
        return reply;
    }
    void ShowNotice(const std::string& message, bool) override { told = message; }
};

class Editing : public testing::Test {
    void SetUp() override { SetTextSettings({.wrapColumn = 20}); }
    void TearDown() override { SetTextSettings({}); }
};

TEST_F(Editing, CommandsChangeTheTextAndUndoRestoresIt) {
    const struct {
        const char *before, *command, *after;
    } cases[] = {
        {"a|👨‍👩‍👧b", "Delete", "a|b"},
        {"ae\u0301|b", "DeleteBack", "a|b"},
        {"a😀|", "deleteback", "a|"},
        {"> one|\n> two", "Delete", "> one| two"},
        {"a > b|\na > c", "Delete", "a > b|a > c"},
        {"a[b\nc]|d", "Delete", "a|d"},
        {"[a]b[c]|d", "ClearSelection", "|bd"},
        {"|one,  two", "DeleteWordRight", "|,  two"},
        {"one|\n  two", "DeleteWordRight", "one|two"},
        {"one two  |x", "DeleteWordLeft", "one |x"},
        {"on|e\ntwo", "DeleteToEOLN", "on|\ntwo"},
        {"a\nb|b\nc", "DeleteLine", "a\n|c"},
        {"a\n|b", "DeleteBack", "a|b"},
        {"    a\n        |", "DeleteBack", "    a\n    |"},
        {"a\n    |", "DeleteBack", "a\n|"},
        {"  a\n      b\n      |c", "DeleteBack", "  a\n      b\n  |c"},
        {"abc|", "Tab", "abc     |"},
        {"name  value\nab|", "Tab", "name  value\nab    |"},
        {"  one|", "LineCR", "  one\n  |"},
        {"\tone|", "LineCR", "\tone\n\t|"},
        {"|  one", "LineCR", "\n|  one"},
        {"> one |two", "LineCR", "> one \n> |two"},
        {">one |two", "LineCR", ">one \n>|two"},
        {"> one|", "LineCR", "> one\n|"},
        {"> |one", "LineCR", "\n|> one"},
        {"  a\n|", "LineCR", "  a\n\n  |"},
        {"a\n\n> one two th|ree four five\n> six\n-- ", "FormatLeft",
         "a\n\n> one two th|ree four\n> five six\n-- "},
        {"a\tb\n|c", "FormatLeft", "a b |c"},
        {"o|ne\ntwo\n-- \nme", "FormatLeft", "o|ne two\n-- \nme"},
        {"|aa bb cc dd ee ffffffff", "FormatJustify", "|aa   bb   cc  dd  ee\nffffffff"},
        {"|right", "FormatRight", "               |right"},
        {"|mid!", "FormatCenter", "        |mid!"},
        {"|[a\n\nb\n]c", "Indent", " |a\n\n b\nc"},
        {"|[  a\nb\n c]", "Unindent", "| a\nb\nc"},
        {"one stra|ße", "Uppercase", "one STRA|ßE"},
        {"|[hELLO éCOLE]", "Capitalize", "|Hello École"},
        {"|[aB𐐀]", "InvertCase", "|Ab𐐨"},
        {"|[b\nA\nc\na\n]0", "Sort", "|A\na\nb\nc\n0"},
        {"[ab] c|", "MoveSelection", " cab|"},
        {"[a|b] c", "CopySelection", "a|b c"},
        {"x 2*-3=|", "Calculate", "x 2*-3=-6|"},
        {"[1 + 2]|!", "Calculate", "3|!"},
    };
    for (const auto& [before, command, after] : cases) {
        SCOPED_TRACE(std::string(before) + " " + command);
        Editor editor(before);
        const std::string text = editor.Text();
        const std::u16string selected = editor->Caret().GetSelectedText();
        EXPECT_TRUE(editor->ExecCommand(command));
        EXPECT_EQ(editor.TextWithCaret(), after);
        EXPECT_EQ(editor->GetModified(), editor.Text() != text);
        editor->Undo();
        EXPECT_EQ(editor.Text(), text);
        EXPECT_EQ(editor->Caret().GetSelectedText(), selected);
    }
}

TEST_F(Editing, ReplacingTakesWholeCharacters) {
    Editor editor("a|👨‍👩‍👧b");
    editor->ExecCommand("Replace", std::vector<std::u16string>{u"1", u"x"});
    EXPECT_EQ(editor.Text(), "axb");
}

TEST_F(Editing, AFailedCalculationLeavesTheTextAloneAndSaysWhy) {
    Editor editor("[1/0]|");
    editor->ExecCommand("Calculate");
    EXPECT_EQ(editor.Text(), "1/0");
    EXPECT_NE(editor.told.find("zero"), std::string::npos);
    Editor word("sqrt(16)|");
    word->ExecCommand("Calculate");
    EXPECT_EQ(word.Text(), "sqrt(16)");
}

TEST_F(Editing, TypingWrapsAndFormats) {
    const struct {
        EditOption option;
        bool justify;
        const char *before, *typed, *after;
    } cases[] = {
        {EditOption::AutoWrap, false, "> |", "one two three four five", "> one two three four\n> five|"},
        {EditOption::AutoWrap, false, "  |", "aaaaaaaaaaaaaaaaaaaaaa b", "  aaaaaaaaaaaaaaaaaaaaaa\n  b|"},
        {EditOption::AutoWrap, true, "|", "one two three eleventh", "one     two    three\neleventh|"},
        {EditOption::AutoWrap, false, "|six seven eight nine", "one two three four five ",
         "one two three four\nfive |six seven eight nine"},
        {EditOption::AutoWrap, false, "see aaaaaaaaaaaaaaaaaaaaaa|", " b", "see\naaaaaaaaaaaaaaaaaaaaaa\nb|"},
        {EditOption::AutoWrap, false, "one two three four five sx| seven eight nine", "!",
         "one two three four five sx!| seven eight nine"},
        {EditOption::AutoWrap, false, "one two three fourte|n five six seven eight nine ten eleven twelve",
         "e", "one two three fourtee|n five six seven eight nine ten eleven twelve"},
        {EditOption::AutoWrap, false, "one two three four five six seven eight nine|", ".",
         "one two three four five six seven eight nine.|"},
        {EditOption::AutoWrap, false, "one two three four fiv| six seven eight nine", "e",
         "one two three four five| six seven eight nine"},
        {EditOption::AutoWrap, false,
         "一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十一二三四五|七",
         "六",
         "一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十一二三四五六七八九十一二三四五六|七"},
        {EditOption::AutoFormat, false, "|", "one two three four five six", "one two three four\nfive six|"},
    };
    for (const auto& [option, justify, before, typed, after] : cases) {
        Editor editor(before);
        editor->SetOption(option, true);
        editor->SetOption(EditOption::Justify, justify);
        editor.Type(typed);
        EXPECT_EQ(editor.TextWithCaret(), after);
    }
}

TEST_F(Editing, AMatchOrAnUndoneStepDoesNotLeaveASelectionBehindToTypeOver) {
    Editor editor("[one]| two");
    ASSERT_TRUE(editor->Search().FindAll({.text = u"two"}).ValueOr(false));
    editor.Type("X");
    EXPECT_EQ(editor.Text(), "one Xtwo");
    editor->Caret().GoTo({}, MoveMode::Plain);
    editor->Caret().Select(TextSpan::OnLine(0, 0, 3));
    editor->Undo();
    editor.Type("Y");
    EXPECT_EQ(editor.Text(), "one XYtwo");
}

TEST_F(Editing, OverwritingTakesWholeCharacters) {
    Editor editor("|😀e\u0301z!");
    editor->SetOverwriteMode(true);
    editor.Type("ab\u0302");
    EXPECT_EQ(editor.TextWithCaret(), "ab\u0302|z!");
}

TEST_F(Editing, RunsOfKeysAreOneStepAndUndoFirstShowsThePlace) {
    Editor editor("|end");
    editor.Type("abc");
    for (int i = 0; i < 2; ++i) editor->ExecCommand("DeleteBack");
    EXPECT_EQ(editor->ToUndo()->GetUndoCaption(), "Undo backward deletion");
    editor->Caret().Move(CaretMove::TextEnd, MoveMode::Plain);
    for (const char* expected : {"a|end", "abc|end", "|end"}) {
        editor->Undo();
        EXPECT_EQ(editor.TextWithCaret(), expected);
    }
    EXPECT_TRUE(editor->GetModified());
    editor.Type("x");
    EXPECT_FALSE(editor->ToRedo());
}

TEST_F(Editing, TrimmingAndVirtualSpaceArePartOfTheHistory) {
    Editor editor("keep  \nab\ncd");
    editor.UseFreeCaret();
    editor->Caret().SetPosition({1, 5});
    editor->ExecCommand("Delete");
    EXPECT_EQ(editor.Text(), "keep  \nab   cd");
    editor->Caret().SetPosition({3, 1});
    editor.Type("x  ");
    editor->Caret().SetPosition({4, 0});
    editor.Type("--   ");
    editor->Caret().SetPosition({0, 0});
    EXPECT_EQ(editor.Text(), "keep  \nab   cd\n\n x\n-- ");
    editor.UndoAll();
    EXPECT_EQ(editor.Text(), "keep  \nab\ncd");
}

TEST_F(Editing, RectanglesAreCopiedDeletedAndInsertedRowByRow) {
    Editor editor("abcd\nx\nefgh");
    editor->Caret().Select({{0, 2}, {2, 4}}, SelectionKind::Column);
    const std::u16string block = editor->Caret().GetSelectedText();
    EXPECT_EQ(block, u"cd\r\n\r\ngh\r\n");
    editor->ExecCommand("ClearSelection");
    EXPECT_EQ(editor.Text(), "ab\nx\nef");
    editor->InsertBlock(u"1\r\n2\r\n3\r\n4\r\n", true);
    EXPECT_EQ(editor.Text(), "ab1\nx 2\nef3\n  4");
}

TEST_F(Editing, InsertedTextIsNormalisedQuotedOrWrapped) {
    Editor editor("[old]|");
    editor->InsertText(std::u16string_view(u"a\tb\r\nc\n\rd\0e", 11));
    editor->InsertQuoted(u"q\n\nr\n", u"JD");
    editor->InsertRewrapped(u"> one two three four five six");
    EXPECT_EQ(editor.Text(), "a\tb\nc\nd e\nJD> q\nJD>\nJD> r\n> one two three four\n> five six");
}

TEST_F(Editing, TheCaretMovesByVisibleCharactersAndKeepsItsX) {
    Editor editor("|🇩🇪 longer\nab\nanother line");
    TMETextCaret& caret = editor->Caret();
    const std::pair<CaretMove, TextPos> steps[] = {
        {CaretMove::Left, {0, 0}}, {CaretMove::Right, {0, 4}},    {CaretMove::WordRight, {0, 5}},
        {CaretMove::Down, {1, 2}}, {CaretMove::Down, {2, 5}},     {CaretMove::WordLeft, {2, 0}},
        {CaretMove::Left, {1, 2}}, {CaretMove::TextEnd, {2, 12}}, {CaretMove::Right, {2, 12}},
    };
    for (const auto& [move, expected] : steps) {
        caret.Move(move, MoveMode::Extend);
        EXPECT_EQ(caret.Position(), expected) << static_cast<int>(move);
    }
    EXPECT_EQ(caret.GetSelectedText(), u"🇩🇪 longer\r\nab\r\nanother line");
}

TEST_F(Editing, TheOldestStepsAreForgottenWhenTheBudgetIsUsedUp) {
    UndoHistory history(5000);
    for (const std::size_t length : {1000, 1000, 1000})
        history.File({.kind = EditKind::Insert, .edits = {{{}, {}, std::u16string(length, u'x')}}});
    int steps = 0;
    for (; history.ToUndo(); history.StepBack()) ++steps;
    EXPECT_EQ(steps, 2);
}

TEST_F(Editing, TenThousandRandomCommandsUndoAndRedoExactly) {
    constexpr const char* kLetter =
        "Dear Zoë,  \n\n> On Monday you wrote 2*3= and 1/0:\n>> 日本語のテキストはここにあります\n> see "
        "https://example.org/a \n\n"
        "    indented 👨‍👩‍👧 e\u0301\u0302 שלום עולם\n  less indented, and long enough "
        "to "
        "be "
        "wrapped\n\n-- \nAnn   ";
    constexpr const char* kNames[] = {
        "Delete",         "DeleteWordRight", "DeleteToEoln",  "DeleteChunk",     "DeleteBack",
        "DeleteWordLeft", "ClearSelection",  "Uppercase",     "Lowercase",       "Capitalize",
        "InvertCase",     "CopySelection",   "MoveSelection", "Calculate",       "Tab",
        "DeleteLine",     "LineCR",          "FormatLeft",    "FormatRight",     "FormatCentre",
        "FormatJustify",  "Indent",          "Unindent",      "PerformAutoWrap", "Sort"};
    constexpr const char* kKeys[] = {"a", " ", "😀", "\u0301", "word ", "-- ", "> ", "語"};
    for (unsigned seed = 0; seed < 4; ++seed) {
        std::mt19937 random(seed);
        const auto below = [&](std::size_t limit) { return static_cast<int>(random() % limit); };
        Editor editor(kLetter);
        if (seed % 2 == 1) editor.UseFreeCaret();
        TMETextCaret& caret = editor->Caret();
        const std::string start = editor.Text();
        for (int step = 0; step < 10'000; ++step) {
            const int lines = editor.text.GetLineCount();
            switch (below(8)) {
                case 0:
                    caret.MoveTo({below(lines + 2), below(40)}, static_cast<MoveMode>(below(4)));
                    break;
                case 1:
                    caret.Move(static_cast<CaretMove>(below(10)), static_cast<MoveMode>(below(3)));
                    break;
                case 2:
                    editor->SetOption(static_cast<EditOption>(below(13)), below(2));
                    break;
                case 3:
                    caret.SetSelectionKind(static_cast<SelectionKind>(below(3)));
                    break;
                case 4:
                    editor->SetOverwriteMode(below(4) == 0);
                    break;
            }
            switch (const int choice = below(20)) {
                case 0:
                    editor->InsertBlock(Utf16Of(kLetter), below(2));
                    break;
                case 1:
                    editor->InsertQuoted(u"quoted \ntext\n", u"AB");
                    break;
                case 2:
                    below(2) ? editor->Undo() : editor->Redo();
                    break;
                case 3:
                    editor->Search().SetQuery(
                        {.text = u"(e)\\s|x$", .regularExpression = true, .selectionOnly = below(2) == 0});
                    ASSERT_TRUE(editor->ReplaceAll(u"$1\n", 0));
                    break;
                default:
                    choice < 9 ? editor.Type(kKeys[below(std::size(kKeys))])
                               : (void)editor->ExecCommand(kNames[below(std::size(kNames))]);
            }
            if (editor.text.OffsetOfPosition(editor.text.End(), 1) > 4000)
                editor->ReplaceText({{3, 0}, editor.text.End()}, u"");
            ASSERT_EQ(editor.Text().find("\uFFFD"), std::string::npos)
                << "half a character after step " << step;
        }
        while (editor->ToRedo()) editor->Redo();
        const std::string end = editor.Text();
        editor.UndoAll();
        EXPECT_EQ(editor.Text(), start);
        while (editor->ToRedo()) editor->Redo();
        EXPECT_EQ(editor.Text(), end);
    }
}

TEST(Search, FindsMatchesAtTheirPositions) {
    const struct {
        const char* text;
        SearchQuery query;
        std::vector<int> columns;
    } cases[] = {
        {"aaaa", {.text = u"aa"}, {0, 1, 2}},
        {"İß ΟΔΟΣ οδος", {.text = u"οδοσ"}, {3, 8}},
        {"cats bobcat cat. Cat cat", {.text = u"cat", .caseSensitive = true, .wholeWords = true}, {12, 21}},
        {"😀é ÉÉ É", {.text = u"é", .regularExpression = true, .wholeWords = true}, {2, 7}},
        {"a b", {.text = u"\\b", .regularExpression = true}, {}},
        {"a [a a] a", {.text = u"a", .selectionOnly = true}, {2, 4}},
    };
    for (const auto& [text, query, columns] : cases) {
        Editor editor(text);
        ASSERT_TRUE(editor->Search().FindAll(query));
        std::vector<int> found;
        for (const TextSpan& match : editor->Search().Matches()) found.push_back(match.start.column);
        EXPECT_EQ(found, columns) << text;
    }
}

TEST(Search, StepsWrapAroundAndSeeLaterEdits) {
    Editor editor("x |x x");
    TextSearch& search = editor->Search();
    const auto step = [&](FindStep where) {
        return *search.FindMatch(where) ? editor->Caret().Position().column : -1;
    };
    EXPECT_TRUE(*search.FindAll({.text = u"x"}));
    EXPECT_EQ(step(FindStep::Next), 4);
    EXPECT_EQ(step(FindStep::Next), 0);
    EXPECT_EQ(step(FindStep::Previous), 4);
    editor->InsertText(u"x ");
    EXPECT_EQ(step(FindStep::Last), 6);
}

TEST(Search, AWrongOrRunawayPatternIsReportedAndReplacesNothing) {
    // The second pattern stays below the match limit at each starting point, but would take minutes in all.
    for (const char16_t* pattern : {u"(a", u"(a|b){1,2000}\\d", u"(a*)*\\d"}) {
        Editor editor;
        editor->SetText(u"1" + std::u16string(5'000'000, u'a'));
        EXPECT_FALSE(editor->Search().FindAll({.text = pattern, .regularExpression = true}));
        EXPECT_TRUE(editor->Search().Matches().empty());
    }
    Editor editor("1" + std::string(100, 'a'));
    editor->Search().SetQuery({.text = u"(a*)*\\d", .regularExpression = true});
    EXPECT_FALSE(editor->ReplaceAll(u"", 0));
    EXPECT_FALSE(editor->GetModified());
}

std::string ReplacedByPerl(const std::string& text, const std::string& pattern,
                           const std::string& replacement) {
    const std::string command = "perl -CSA -e '$_ = $ARGV[0]; eval \"s/$ARGV[1]/$ARGV[2]/gm\"; print' '" +
                                text + "' '" + pattern + "' '" + replacement + "'";
    const std::unique_ptr<FILE, int (*)(FILE*)> pipe(popen(command.c_str(), "r"), pclose);
    std::string output;
    for (int c; pipe && (c = std::fgetc(pipe.get())) != EOF;) output += static_cast<char>(c);
    return output;
}

TEST(Search, ReplaceAllAgreesWithPerl) {
    const std::string text = "aaa aaaaa\none two 😀 three\n\nbaab é";
    const std::pair<std::string, std::string> cases[] = {
        {"aa", "xyz"},        {"(\\w+) (\\w+)", "$2-$1$3"},
        {"(a)(a)", "$2$1$1"}, {"^", "> "},
        {"a*", "-"},          {"a*?", "-"},
        {"\\n+", " "},        {"(b)|(.)$", "<$2>"},
        {"(?<=a)a", "b"},
    };
    for (const auto& [pattern, replacement] : cases) {
        for (const bool inSelection : {false, true}) {
            Editor editor(inSelection ? "a [" + text + "] aa\naa" : text);
            const std::string before = editor.Text(), replaced = ReplacedByPerl(text, pattern, replacement);
            editor->Search().SetQuery({.text = Utf16Of(pattern),
                                       .caseSensitive = true,
                                       .regularExpression = pattern != "aa",
                                       .selectionOnly = inSelection});
            EXPECT_TRUE(*editor->ReplaceAll(Utf16Of(replacement), 0));
            EXPECT_EQ(editor.Text(), inSelection ? "a " + replaced + " aa\naa" : replaced) << pattern;
            editor->Undo();
            EXPECT_EQ(editor.Text(), before);
        }
    }
}

TEST(Search, ReplaceAllAsksAboutMatchesAgainstItsDirection) {
    const std::pair<Answer, const char*> cases[] = {
        {Answer::Yes, "b b b"}, {Answer::No, "a b b"}, {Answer::Cancel, "a a a"}};
    for (const auto& [reply, expected] : cases) {
        Editor editor("a |a a");
        editor.reply = reply;
        editor->Search().SetQuery({.text = u"a"});
        editor->ExecCommand("ReplaceAll", std::vector<std::u16string>{u"b", u"1"});
        EXPECT_EQ(editor.Text(), expected);
        if (reply == Answer::No) {
            EXPECT_EQ(editor.told, "2 replaces were made");
        }
    }
}

TEST(Styles, FollowQuoteLevelsTheHeaderAndTheSignatureThroughEdits) {
    Editor editor;
    auto strings = std::make_unique<TWEmailTextStrings>();
    strings->SetDetectHeaders(true);
    strings->SetDetectSignature(true);
    editor->SetStrings(std::move(strings));
    editor->SetText(u"Message-ID: <a@b.org>\n\n> x www.b.org\n> > y\n-- \ntext\n-- \nme@b.org");
    const auto styles = [&] {
        std::string all;
        for (int index = 0; index < editor.text.GetLineCount(); ++index, all += ';') {
            const std::u16string_view line = editor.text.GetLine(index);
            const LineStyle style = GetLineStyle(editor.text.Strings().GetLineKind(index), line);
            for (const StyleRun& run : BuildLineRuns(style, line, 0, Length(line)))
                all += "0123456789AB"[static_cast<int>(run.style)];
        }
        return all;
    };
    EXPECT_EQ(styles(), "7858;;42A;31;0;0;6;B;");
    EXPECT_EQ(GetLineStyle(LineKind::Body, u"Settings > General").prefixLength, 0);
    EXPECT_EQ(GetLineStyle(LineKind::Header, u"\tfor <a@b.org>; Fri, 01 Jan 2027 04:51:43").prefixLength, 0);
    EXPECT_EQ(editor.text.GetLinkAt({0, 15}), u"msgid:a@b.org");
    editor->ReplaceText({{6, 0}, {6, 1}}, u"x");
    editor->ReplaceText({{0, 0}, {0, 0}}, u"To: x\n");
    EXPECT_EQ(styles(), "78;7858;;42A;31;6;6;6;B;");
}

TEST(Spelling, AWordIsCheckedWhenCompleteAndItsMarkMovesWithIt) {
    struct Recorder final : SpellRequester {
        explicit Recorder(std::string& calls) : calls(calls) {}
        void CheckAll(const std::string&) override { calls += "all;"; }
        void LinesReplaced(int first, int, int inserted) override {
            calls += std::to_string(inserted) + " at " + std::to_string(first) + ";";
        }
        void QueueLines(int first, int count) override {
            calls += std::to_string(first) + "+" + std::to_string(count) + ";";
        }
        std::string& calls;
    };
    std::string calls;
    SetSpellRequesterFactory([&](OnlineSpelling&) { return std::make_unique<Recorder>(calls); });
    Editor editor("| tpyo");
    editor->Spelling().SetSpellCheck(true);
    SetSpellRequesterFactory({});
    editor->Spelling().SetLineSpellWords(0, {{1, 4}});
    editor.Type("ab");
    EXPECT_EQ(calls, "all;1 at 0;1 at 0;"); // late results are dropped
    calls.clear();
    EXPECT_EQ(editor->Spelling().MarkAt({0, 4}), (TWMESpellWord{3, 4}));
    editor->Caret().Move(CaretMove::LineEnd, MoveMode::Plain);
    editor->ExecCommand("LineCR");
    EXPECT_EQ(calls, "0+1;1 at 1;0+2;");

    editor->Spelling().SetLineSpellWords(0, {{0, 2}, {3, 4}});
    editor->Spelling().IgnoreWord(u"TPYO");
    EXPECT_FALSE(editor->Spelling().MarkAt({0, 4}));
    editor->Spelling().SetLineSpellWords(0, {{0, 2}, {3, 4}});
    EXPECT_FALSE(editor->Spelling().MarkAt({0, 4}));
    EXPECT_TRUE(editor->Spelling().MarkAt({0, 1}));
}

}
}
