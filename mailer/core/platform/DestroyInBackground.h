#pragma once

#include <memory>
#include <utility>

#include "core/platform/ThreadGroup.h"

namespace mailer::platform {

// Destroys the object on another thread. This is for objects that consist of very many allocations, which
// take noticeable time to free. The destructor must not use anything that other threads may use.
template <class T>
void DestroyInBackground(std::unique_ptr<T> object) {
    static ThreadGroup threads;
    T* const owned = object.release();
    if (!owned || threads.Start("Destroy", [owned](std::stop_token) { delete owned; })) return;
    delete owned;
}

}
