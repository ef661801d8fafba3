#!/usr/bin/env bash
# Installs the library into a scratch folder and builds the first program that the README shows against it, as a user
# would: once with CMake, once with pkg-config.
set -euo pipefail
readme=$1 build=$2 compiler=$3 flags=$4

outside=$build/outside
rm -rf "$outside"
mkdir -p "$outside"
cmake --install "$build" --prefix "$outside/installed" >/dev/null
cd "$outside"

sed -n '/^```cpp$/,/^```$/{/^```cpp$/d; /^```$/q; p}' "$readme" > program.cpp
cat > CMakeLists.txt <<'END'
cmake_minimum_required(VERSION 3.25)
project(outside CXX)
find_package(vorel REQUIRED)
add_executable(program program.cpp)
target_link_libraries(program vorel::api)
END
cmake -S . -B with_cmake -G Ninja -DCMAKE_PREFIX_PATH="$outside/installed" -DCMAKE_CXX_COMPILER="$compiler" \
    -DCMAKE_CXX_FLAGS="$flags" >/dev/null
cmake --build with_cmake >/dev/null
with_cmake/program | tee cmake.txt

PKG_CONFIG_PATH=$(dirname "$(find "$outside/installed" -name vorel.pc)")
export PKG_CONFIG_PATH
# pkg-config escapes what is special in a path, for the shell to read.
eval "'$compiler' -std=c++17 $flags program.cpp $(pkg-config --cflags --libs vorel) -o with_pkg_config"
./with_pkg_config | tee pkg_config.txt

[ -s cmake.txt ] || { echo "The program printed nothing"; exit 1; }
cmp cmake.txt pkg_config.txt

# Programs may save their scene as they end: in the destructor of a global, and in a function that runs at the exit.
cat > leaving.cpp <<'END'
#include <cstdlib>

#include "vorel/VoUniverse.h"

struct Saver {
    ~Saver() {
        if (VoUniverse::store("destroyed.wire") != kSuccess || VoUniverse::retrieve("destroyed.wire") != kSuccess)
            std::_Exit(1);
    }
} saver;

int main() {
    VoUniverse::initialize();
    if (VoUniverse::store("before.wire") != kSuccess) return 1;
    std::atexit([] {
        if (VoUniverse::store("at_exit.wire") != kSuccess) std::_Exit(1);
    });
}
END
eval "'$compiler' -std=c++17 $flags leaving.cpp $(pkg-config --cflags --libs vorel) -o leaving"
timeout 60 ./leaving
[ -s destroyed.wire ] && [ -s at_exit.wire ]

# Others load it for a while. A thread that has used it may end later.
cat > loading.cpp <<'END'
#include <dlfcn.h>

#include <future>
#include <thread>

int main(int, char** arguments) {
    for (int i = 0; i < 2; ++i) {
        void* library = dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL);
        if (!library) return 1;
        const auto function = [&](const char* name) { return dlsym(library, name); };
        const auto initialize = reinterpret_cast<int (*)(int, bool)>(function("_ZN10VoUniverse10initializeEib"));
        const auto store = reinterpret_cast<int (*)(const char*, void*)>(function("_ZN10VoUniverse5storeEPKcP9VoDagNode"));
        if (!initialize || !store) return 2;
        initialize(0, false);  // the second time it is still there, as it was
        std::promise<int> stored;
        std::promise<void> closed;
        std::thread user([&] {
            stored.set_value(store("loaded.wire", nullptr));
            closed.get_future().wait();
        });
        const int status = stored.get_future().get();
        dlclose(library);
        closed.set_value();
        user.join();
        if (status != 0) return 3;
    }
}
END
eval "'$compiler' -std=c++17 $flags loading.cpp -ldl -pthread -o loading"
timeout 60 ./loading "$(find "$outside/installed" -name libvorel_api.so)"
[ -s loaded.wire ]

# Whoever wants servers for his triangles puts a link to them into the product's folder. None outlives a program that is killed.
mkdir "$outside/installed/bin"
ln -s ../libexec/vorel/qxtessd "$outside/installed/bin/"
cat > servers.cpp <<'END'
#include <unistd.h>

#include <cstdio>
#include <memory>

#include "vorel/VoSurface.h"
#include "vorel/VoSurfaceExt.h"
#include "vorel/VoSurfaceNode.h"
#include "vorel/VoSurfaceTessellator.h"
#include "vorel/VoTessellation.h"
#include "vorel/VoUniverse.h"

int main() {
    VoUniverse::initialize();
    const double centre[] = {0, 0, 0};
    const std::unique_ptr<VoSurface> ball(VoSurfaceExt::createSphere(centre, 10));
    VoSurfaceNode node;
    VoSurfaceTessellator tessellator;
    if (node.create(ball.get()) != kSuccess || tessellator.add(&node) != kSuccess) return 1;
    tessellator.tessellate();
    const VoTessellation* triangles = tessellator.getTessellation(&node);
    std::puts(triangles && triangles->getNumTriangles() > 100 ? "made" : "not made");
    std::fflush(stdout);
    pause();
}
END
eval "'$compiler' -std=c++17 $flags servers.cpp $(pkg-config --cflags --libs vorel) -o servers"
count_servers() {
    for process in /proc/[0-9]*/exe; do readlink "$process" || true; done 2>/dev/null | grep -c "^$outside/installed/libexec/vorel/qxtessd$" || true
}
exec 3< <(exec ./servers)
program=$!
read -r made <&3
started=$(count_servers)
kill -KILL "$program"
for _ in $(seq 50); do [ "$(count_servers)" -eq 0 ] && break; sleep 0.1; done
[ "$made" = made ] && [ "$started" -gt 0 ] && [ "$(count_servers)" -eq 0 ]
