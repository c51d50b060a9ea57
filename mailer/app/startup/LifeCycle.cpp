/*
 * Runs the table of steps forwards and backwards, with started_ as the boundary: the steps below
 * it have started and still need stopping.
 */
#include "app/startup/LifeCycle.h"

#include "core/Log.h"

namespace mailer {

Status LifeCycle::Start() {
    while (started_ < steps_.size()) {
        const Step& step = steps_[started_];
        Status done;
        try {
            if (step.start) done = step.start();
        } catch (const std::exception& e) {
            LogError("Start", step.name, &e);
            done = Error(e.what());
        }
        if (!done) {
            // The failed step is not counted yet, so its own stop does not run.
            Stop();
            return done;
        }
        ++started_;
        LogStartupTiming(step.name);
    }
    return {};
}

void LifeCycle::Stop() {
    while (started_ > 0) {
        // Counted down before the call, so a step that throws is not stopped twice.
        const Step& step = steps_[--started_];
        try {
            if (step.stop) step.stop();
        } catch (const std::exception& e) {
            LogError("Stop", step.name, &e);
        }
    }
}

}
