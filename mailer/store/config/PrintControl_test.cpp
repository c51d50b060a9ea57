#include "store/config/PrintControl.h"

#include <gmock/gmock.h>

#include "core/StoredFiles.h"
#include "support/TestData.h"

namespace mailer {
namespace {

namespace P = PrintProperty;

TEST(PrintSettings, SurviveARestart) {
    const TestFolder data;
    PlainFiles files;
    TMsgPrintControl settings;
    settings.SetTemplate(" Von: %FromName \\ \"ü\" =\r\n%Text");
    settings.Set(P::MarginLeft, 0.3937);
    settings.Set(P::PgNumAlign, 200);
    settings.Set(P::Numbers, true);
    ASSERT_TRUE(GlobalPrintSettings(files, data.Path()).Set(settings));

    const TMsgPrintControl read = GlobalPrintSettings(files, data.Path()).Get();
    EXPECT_EQ(read.GetTemplate(), settings.GetTemplate());
    EXPECT_EQ(read.Get(P::MarginLeft), 0.3937);
    EXPECT_EQ(read.Get(P::PgNumAlign), 72);
    EXPECT_TRUE(read.Get(P::Numbers));
    EXPECT_EQ(read.Get(P::DefFont), "Courier New");
    EXPECT_EQ(read.Get(P::PgNumTemplate), "- %PAGENUMBER of %TOTALPAGES -");
}

TEST(PrintSettings, UnusableValuesKeepTheirDefaults) {
    const TestFolder data;
    PlainFiles files;
    ASSERT_TRUE(files.Replace(data / "PRINT.INI", "[Print]\nMarginTop=0,5\nMarginLeft=x\nTemplate=\\20\n"));
    const TMsgPrintControl read = GlobalPrintSettings(files, data.Path()).Get();
    EXPECT_EQ(read.Get(P::MarginTop), 0.5);
    EXPECT_EQ(read.Get(P::MarginLeft), 1);
    EXPECT_THAT(read.GetTemplate(), testing::HasSubstr("\n Subject: %Subj"));
}

}
}
