// Messages made here are read back by other programs' readers with the same texts, names and bytes.

#include <gtest/gtest.h>

#include <fstream>

#include "core/platform/Process.h"
#include "message/maker/MessageMaker.h"
#include "message/maker/OriginalParts.h"
#include "message/maker/ReadingConfirmation.h"
#include "support/DescribeMessage.h"
#include "support/TestContext.h"

namespace mailer {

using namespace std::literals;

namespace {

// What went into a message, in the order of its parts.
struct Piece {
    std::string type, name, bytes;
    bool operator==(const Piece&) const = default;
};

void PrintTo(const Piece& piece, std::ostream* out) {
    *out << piece.type << " \"" << piece.name << "\" " << piece.bytes.size() << " bytes "
         << piece.bytes.substr(0, 80);
}

class MadeMessages : public testing::Test {
protected:
    MadeMessages()
        : account_(MakeRef<TUser>(context_.context, TUser::Role::Account, context_.folder / "Ann")) {
        account_->Set(AccountProperty::FromName, "Ann Müller");
        account_->Set(AccountProperty::FromAddress, "ann@example.org");
        MakeAll();
    }

    std::unique_ptr<TMessageMaker> NewMaker(std::string_view subject) {
        auto maker = std::make_unique<TMessageMaker>(account_, MakerHelp{context_.clock});
        maker->SetHeader("To",
                         "\"Löwe, Jürgen\" <j@example.org>, 山田太郎 <yamada@example.jp>, c@example.org");
        maker->SetHeader("Cc", "Иван Петров <ivan@example.ru>");
        maker->SetHeader("Subject", subject);
        return maker;
    }
    void AddText(TMessageMaker& maker, std::string_view text) {
        maker.Add(std::make_unique<TMsgMakerTextPart>(text));
        pieces_.push_back({"text/plain", "", ReplaceAll(std::string(text), "\n", "\r\n") + "\r\n"});
    }
    Ref<TAttach> File(const std::string& name, const std::string& type, const std::string& bytes) {
        const Ref<TAttach> file = MakeRef<TAttach>(BodyOfBytes(bytes), Origin::ChosenFile);
        file->fileName = name;
        file->contentType = type;
        pieces_.push_back({type, name, bytes});
        return file;
    }
    void AddFile(TMessageMaker& maker, const std::string& name, const std::string& type,
                 const std::string& bytes) {
        maker.Add(std::make_unique<TMsgMakerSinglePart>(File(name, type, bytes)));
    }
    // Writes the message and looks at it with this program's own reader.
    std::string Finish(TMessageMaker& maker) {
        std::string bytes;
        StringOutput output(bytes);
        EXPECT_TRUE(maker.Write(output));
        for (std::string_view line : SplitLines(bytes)) EXPECT_LE(line.size(), 998u);
        EXPECT_EQ(ReplaceAll(bytes, "\r\n", "").find_first_of("\r\n"), std::string::npos);

        const TRFCMessage message = ParseRFCMessage(bytes);
        std::vector<TRFCMessagePart> leaves;
        bench::CollectLeaves(message.Root(), leaves);
        std::vector<Piece> found;
        for (const TRFCMessagePart& leaf : leaves)
            found.push_back({leaf.MediaType(), leaf.FileName(), *ReadAll(*leaf.Body())});
        EXPECT_EQ(found, std::exchange(pieces_, {}));

        paths_ += (context_.folder / std::to_string(++count_)).string() + "\n";
        std::ofstream(context_.folder / std::to_string(count_), std::ios::binary) << bytes;
        return bytes;
    }

    void MakeAll() {
        const auto plain = NewMaker("Plain text");
        AddText(*plain, "Hello,\n\nFrom here on nothing is special.\n-- \nAnn");
        Finish(*plain);

        for (int encoding : {0, 1, 2}) {
            account_->Set(AccountProperty::BodyEncoding, encoding);
            const auto texts = NewMaker(
                "Grüße aus 日本, с приветом, שלום, مرحبا, 🙂 and a subject that "
                "takes "
                "several "
                "lines");
            AddText(*texts, "Grüße\n日本語\nПривет\n.\n" + std::string(5000, 'x') + "ß");
            AddFile(*texts, "Grüße.txt", "text/plain", "Übung\r\n");
            Finish(*texts);
        }

        const auto html = NewMaker("HTML with pictures");
        std::vector<Ref<TAttach>> pictures;
        const std::string text = "<p>Schön: <img src=\"cid:one@x\"><img src=\"cid:two@x\"></p>";
        pieces_ = {{"text/plain", "", "Schön\r\n"}, {"text/html", "", text + "\r\n"}};
        for (const char* id : {"one@x", "two@x"}) {
            pictures.push_back(File("a b.png", "image/png", std::string("\x89PNG\r\n\x1a\n\0\0", 10) + id));
            pictures.back()->contentId = id;
            pictures.back()->isInline = true;
        }
        html->Add(MakeHtmlPart(text, pictures, "Schön"));
        AddFile(*html, "more.pdf", "application/pdf", "%PDF");
        Finish(*html);

        const auto names = NewMaker("Names in every script");
        AddText(*names, "see below");
        std::string longName;
        for (int i = 0; i < 20; ++i) longName += "Ελληνικά κείμενο ";
        for (const std::string& name :
             {"plain.txt"s, "two words.txt"s, "semi;colon, \"quotes\" 100%25'.txt"s, "Grüße.txt"s,
              "Список.txt"s, "文件名.txt"s, "日本語のファイル.txt"s, "한국어.txt"s, "قائمة.txt"s,
              "רשימה.txt"s, "हिन्दी.txt"s, "ไทย.txt"s, "🙂👍🏽.txt"s, "é decomposed.txt"s, longName + ".txt"})
            AddFile(*names, name, "application/octet-stream", name);
        Finish(*names);

        const auto files = NewMaker("Files as Linux has them");
        AddText(*files, "files");
        AddFile(*files, "linux.txt", "text/plain", "one\ntwo\n");
        AddFile(*files, "open.txt", "text/plain", "one\r\ntwo");
        AddFile(*files, "long.csv", "text/csv", std::string(100'000, ';') + "\r\n");
        AddFile(*files, "mac.txt", "text/plain", "one\rtwo\r");
        AddFile(*files, "empty", "application/octet-stream", "");
        AddFile(*files, "dots.txt", "text/plain", ".\r\n..\r\nFrom me\r\n--\r\n");
        Finish(*files);

        const auto only = NewMaker("Nothing but a file");
        AddFile(*only, "open.txt", "text/plain", "no line end");
        const std::string original = Finish(*only);

        const auto forward = NewMaker("Fwd: Nothing but a file");
        const TRFCMessage message = ParseRFCMessage(original);
        AddText(*forward, "see below");
        forward->Add(MakeOriginalMessagePart(message));
        pieces_.push_back({"message/rfc822", "1.eml", original});
        for (auto& file : MakeOriginalFileParts(message)) forward->Add(std::move(file));
        pieces_.push_back({"text/plain", "open.txt", "no line end"});
        Finish(*forward);
    }

    TestContext context_;
    const Ref<TUser> account_;
    std::vector<Piece> pieces_;
    int count_ = 0;
    std::string paths_; // one on each line
};

TEST_F(MadeMessages, PythonReadsTheSame) {
    const Result<platform::ProcessResult> python = platform::RunProcess(
        "/usr/bin/env", {"python3", TestData("describe_messages.py").string()}, {.input = paths_});
    ASSERT_TRUE(python) << python.error().text;
    if (python->exitCode == 127) GTEST_SKIP() << "no Python here";
    ASSERT_EQ(python->exitCode, 0) << python->errors;
    const std::vector<std::string_view> theirs = SplitLines(python->output), paths = SplitLines(paths_);
    ASSERT_EQ(theirs.size(), paths.size());
    for (std::size_t i = 0; i < paths.size(); ++i)
        EXPECT_EQ(
            theirs[i],
            "{\"file\":" + bench::JsonText(paths[i]) + "," +
                bench::JsonMembers(bench::DescribeMessage(bench::ParseFile(std::string(paths[i]))->Root())) +
                "}");
}

TEST_F(MadeMessages, GMimeReadsTheSame) {
    const std::filesystem::path program = std::filesystem::path(MAILER_BENCH_FOLDER) / "compare_with_gmime";
    if (!exists(program)) GTEST_SKIP() << "no GMime here";
    const Result<platform::ProcessResult> gmime = platform::RunProcess(program, {}, {.input = paths_});
    ASSERT_TRUE(gmime) << gmime.error().text;
    const std::string all = std::to_string(count_);
    EXPECT_EQ(gmime->output, all + " of " + all + " the same\n") << gmime->errors;
}

}
}
