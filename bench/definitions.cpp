// The menus, toolbars and commands of all windows are compiled at every start, which leaves them 50 ms.

#include <benchmark/benchmark.h>

#include "resources/definitions/Definitions.h"

namespace {

void CompileAllDefinitions(benchmark::State& state) {
    for (auto _ : state) {
        mailer::TPropertyManager manager;
        if (!mailer::LoadBuiltInDefinitions(manager)) state.SkipWithError("the definitions do not compile");
    }
}
BENCHMARK(CompileAllDefinitions)->Unit(benchmark::kMillisecond);

}

BENCHMARK_MAIN();
