// How long the main window's menus and toolbars take, from the compiled definitions to the first picture.

#include <benchmark/benchmark.h>

#include <QApplication>
#include <QMainWindow>

#include "resources/definitions/Definitions.h"
#include "ui/base/Glyphs.h"
#include "ui/controls/GuiController.h"

using namespace mailer;

namespace {

void ShowMainWindowMenus(benchmark::State& state) {
    TPropertyManager manager;
    if (!manager.CompileBuiltIn("kvmain.def", ReadBuiltInSource)) state.SkipWithError("no definitions");
    TGUIController controller(manager);
    for (auto _ : state) {
        std::vector<std::unique_ptr<TPropertyCollection>> owned;
        std::vector<TPropertyCollection*> collections;
        for (const NameId id : {"MailerForm"_id, "MsgCtl"_id, "ViewFrame"_id}) {
            owned.push_back(manager.CreateInstance(id));
            collections.push_back(owned.back().get());
        }
        QMainWindow window;
        controller.ApplyLayoutCollection("MailerForm"_id, &window, collections);
        window.show();
        benchmark::DoNotOptimize(window.grab());
    }
}
BENCHMARK(ShowMainWindowMenus)->Unit(benchmark::kMillisecond);

}

int main(int argc, char** argv) {
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
    QApplication application(argc, argv);
    FollowApplicationColors();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
