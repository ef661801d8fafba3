#!/usr/bin/env bash
# Builds the library on a fresh machine and runs the example program.
set -euo pipefail
cd "$(dirname "$0")/.."

scripts/setup.sh
cmake -S . -B build -G Ninja
cmake --build build --target body_side
build/examples/body_side build
