#!/usr/bin/env bash
# Builds the library and runs every test. With --sanitize: under AddressSanitizer, with its search for leaks, and
# UndefinedBehaviorSanitizer. Further arguments go to ctest (-L scene: one room).
set -euo pipefail
cd "$(dirname "$0")/.."

build=build
options=(-DVOREL_BENCH=ON)
if [ "${1:-}" = "--sanitize" ]; then
    build=build-sanitize
    options=(-DVOREL_SANITIZE=ON)
    export ASAN_OPTIONS=detect_leaks=1
    export UBSAN_OPTIONS=print_stacktrace=1
    shift
fi

scripts/setup.sh
cmake -S . -B "$build" -G Ninja "${options[@]}"
cmake --build "$build"
ctest --test-dir "$build" --output-on-failure -j"$(nproc)" "$@"
