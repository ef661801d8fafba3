// Globals live until the process ends, also when the library is closed before: a program may save its scene in the destructor of
// a global of its own, or in an `atexit` function. The runtime would free what the library made in the meantime before that, latest
// first. So this takes the place of the runtime's two functions by which compiled code asks for the destruction of its globals.
#include <unistd.h>

#include <atomic>
#include <utility>

extern "C" int __cxa_thread_atexit_impl(void (*destroy)(void*), void* object, void* library);

namespace {

struct Global {
    void (*destroy)(void*);
    void* object;
    Global* before;
};
constinit std::atomic<Global*> latest = nullptr;

/// Behind all that the program has asked for. What a destructor makes goes next.
[[gnu::destructor]] void destroyGlobals() {
    while (Global* global = latest.load()) {
        if (!latest.compare_exchange_strong(global, global->before)) continue;
        global->destroy(global->object);
        delete global;
    }
}

}  // namespace

extern "C" {

[[gnu::visibility("hidden")]] int __cxa_atexit(void (*destroy)(void*), void* object, void*) {
    auto* global = new Global{destroy, object, latest.load()};
    while (!latest.compare_exchange_weak(global->before, global)) {
    }
    return 0;
}

/// Those of the main thread would go even before the program's globals.
[[gnu::visibility("hidden")]] int __cxa_thread_atexit(void (*destroy)(void*), void* object, void* library) {
    const bool isMain = gettid() == getpid();
    return isMain ? __cxa_atexit(destroy, object, library)
                  : __cxa_thread_atexit_impl(destroy, object, library);
}
}
