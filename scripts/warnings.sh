#!/usr/bin/env bash
# Fails when the compiler warns of anything. Everything is compiled again, which is quick: the compiler cache repeats
# what was said the first time.
set -euo pipefail
cd "$(dirname "$0")/.."

find build/src build/CMakeFiles/pexlo.dir -name '*.cpp.o' -delete
said=$(ninja -C build all) || { echo "$said"; exit 1; }
! grep -A 3 'warning:' <<<"$said"
