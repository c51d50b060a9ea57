/*
 * Checks that damage to one settings file leaves the values of the other files readable and does
 * not block later saving. Program opens the whole set of stores on a folder, Change() puts a run
 * number into each file, and Contents() reads the values back by file name. The test harms one
 * file at a time in a fresh copy of a prepared folder, then compares, saves and reads again.
 */
#include <gtest/gtest.h>

#include "core/Log.h"
#include "store/config/QuickTemplates.h"
#include "store/config/Tags.h"
#include "store/config/Workplace.h"
#include "support/TestData.h"

namespace mailer {
namespace {

namespace fs = std::filesystem;

// Everything that this module stores, opened as at the start of the program.
struct Program {
    // Declared first because the stores below are constructed with it.
    PlainFiles files;
    Workplace workplace;
    TConfigDB config;
    TTagManager tags;
    TQTStorage templates;

    explicit Program(const fs::path& folder)
        : workplace(files, folder / "global.ini"),
          config(files, folder),
          tags(files, folder),
          templates(files, folder) {
        (void)workplace.LoadStartup();
        // A copied folder's global.ini comes from a run in the original folder, so the directory
        // is set between the two loading steps to keep this run in its own folder.
        workplace.GetSettings().Set<"Working Directory">(folder.string());
        (void)workplace.Load(files, {});
        (void)config.Open();
        (void)templates.Load();
    }

    // One thing in each file; the number tells the runs apart.
    void Change(int run) {
        workplace.GetSettings().Set<"Max tasks">(run);
        workplace.GetSettings().Set<"PGP/Minutes Dec">(run);
        workplace.GetSettings().Set<"S/MIME/Cache Minutes">(run);
        config.Single<TMiscOptions>().Set(TMiscOptions::kBackupInterval, run);
        const TagNumber tag = tags.GetTagNumber("tag");
        tags.NoteTagsUsed({&tag, 1});
        // The template exists from the second run on, unless its file was harmed.
        if (!templates.Find("sig")) {
            auto sig = std::make_unique<TQTemplate>();
            sig->Set(TQTemplate::kHandle, "sig");
            EXPECT_TRUE(templates.Add(std::move(sig)));
        }
        TQTemplate& sig = *templates.Find("sig");
        // The edit is made on a copy, so Change() gets both the present template and its new
        // state.
        TQTemplate edited = sig;
        edited.Set(TQTemplate::kText, std::to_string(run));
        EXPECT_TRUE(templates.Change(sig, edited));
        EXPECT_TRUE(workplace.Store(files, {}));
        EXPECT_TRUE(config.WriteChanged());
        EXPECT_TRUE(tags.Store());
    }

    // What each file held, by its name.
    std::map<std::string, std::string> Contents() {
        const Settings& settings = workplace.GetSettings();
        // The keys must be real file names, because the test uses them as paths to harm.
        return {{"global.ini", std::to_string(settings.Get<"Max tasks">())},
                {"PGP.INI", std::to_string(settings.Get<"PGP/Minutes Dec">())},
                {"SMIME.INI", std::to_string(settings.Get<"S/MIME/Cache Minutes">())},
                {"CONFIG.CDB", config.Single<TMiscOptions>().GetText(TMiscOptions::kBackupInterval.number)},
                {"TagStat.TXT", Join(tags.Names(), ",")},
                {"ACCOUNT.QTN", templates.FindText("sig", false).value_or("")}};
    }
};

TEST(Damage, OfOneFileCostsNothingThatAnotherHolds) {
    const TestFolder original;
    // Each Program ends before the next opens, so the second run changes what the first stored and
    // the expected number is 2.
    for (const int run : {1, 2}) Program(original.Path()).Change(run);
    const auto whole = Program(original.Path()).Contents();
    // Discards the notices of the preparation, which would otherwise count in the first case.
    TakeNotices();

    for (const auto& [name, content] : whole) {
        for (const std::string harm : {"missing", "empty", "noise"}) {
            SCOPED_TRACE(name + " " + harm);
            const TestFolder folder;
            fs::copy(original.Path(), folder.Path(), fs::copy_options::recursive);
            // The size has to be taken before the harm, as a removed file has none.
            const std::string noise(fs::file_size(folder / name), '\0');
            if (harm == "missing") fs::remove(folder / name);
            if (harm == "empty") fs::resize_file(folder / name, 0);
            if (harm == "noise") std::ofstream(folder / name, std::ios::binary) << noise;

            Program program(folder.Path());
            auto contents = program.Contents();
            // Silence is right in one case: the file is gone and no previous version lies beside
            // it. All other harm must be reported.
            EXPECT_EQ(TakeNotices().empty(), harm == "missing" && !fs::exists(folder / (name + ".previous")));
            // The harmed file may have lost its value, so its own entry is left out of the
            // comparison.
            contents[name] = content;
            EXPECT_EQ(contents, whole);
            program.Change(3);
            // A new Program reads the folder, so the numbers come from the files and not from the
            // memory of the one that saved them. The tag's name is the same in each run, hence
            // "tag" instead of 3.
            for (const auto& [file, now] : Program(folder.Path()).Contents())
                EXPECT_EQ(now, file == "TagStat.TXT" ? "tag" : "3") << file;
        }
    }
}

}
}
