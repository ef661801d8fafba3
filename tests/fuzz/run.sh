#!/usr/bin/env bash
# Looks for files that do harm: scenes, IGES files, or pictures, scans and polygons, on one core, until it is stopped:
#
#     tests/fuzz/run.sh [seconds] [scene_file|iges_file|imported_file]
#
# What it finds is left in build-fuzz/finds/, and `build-fuzz/tests/fuzz/fuzz_PROGRAM FILE` shows it again: crashes, leaks,
# and files that take too long or too much memory. What was learnt stays in build-fuzz/PROGRAM/ for the next run. Needs the
# package libclang-rt-14-dev.
set -euo pipefail
cd "$(dirname "$0")/../.."
program=${2:-scene_file}

cmake -G Ninja -B build-fuzz -DVOREL_FUZZ=ON -DVOREL_EXAMPLES=OFF >/dev/null
cmake --build build-fuzz --target "fuzz_$program"

mkdir -p "build-fuzz/$program" build-fuzz/finds
TMPDIR=$(mktemp -d -p /dev/shm)
export TMPDIR
trap 'rm -rf "$TMPDIR"' EXIT
"build-fuzz/tests/fuzz/fuzz_$program" "build-fuzz/$program" -fork=1 -ignore_crashes=1 -ignore_timeouts=1 -ignore_ooms=1 \
    -max_total_time="${1:-0}" -artifact_prefix=build-fuzz/finds/ \
    -max_len=65536 -timeout=5 -rss_limit_mb=1024 -malloc_limit_mb=200
