#!/usr/bin/env bash
# Builds the library and runs every test. With --sanitize: under AddressSanitizer and UndefinedBehaviorSanitizer.
set -euo pipefail
cd "$(dirname "$0")/.."

build=build
options=(-DVOREL_BENCH=ON)
if [ "${1:-}" = "--sanitize" ]; then
    build=build-sanitize
    options=(-DVOREL_SANITIZE=ON)
    shift
fi

scripts/setup.sh
cmake -S . -B "$build" -G Ninja "${options[@]}"
cmake --build "$build"
ctest --test-dir "$build" --output-on-failure -j"$(nproc)" "$@"
