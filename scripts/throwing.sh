#!/usr/bin/env bash
# Fails where the program itself calls one of those functions of std::filesystem that throw: out of a thread, that ends it.
# Each has a twin that gives a std::error_code. The compiled files tell them apart, and which ones a loop calls unseen.
set -euo pipefail
cd "$(dirname "$0")/.."

calls=$(find build/src build/CMakeFiles/pexlo.dir -name '*.cpp.o' ! -path '*_test.dir/*' ! -path '*_bench.dir/*' \
    -exec nm --undefined-only --demangle --print-file-name {} +)
! grep -E ' std::filesystem::([a-z_]+[([]|.*::operator\+\+)' <<<"$calls" | grep -v error_code
