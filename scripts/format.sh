#!/usr/bin/env bash
# Lays out the sources: all of them, or the files that are named. With --check it only says which differ.
set -euo pipefail
cd "$(dirname "$0")/.."

native=(-i) page=(--write)
if [ "${1:-}" = --check ]; then
    native=(--dry-run --Werror) page=(--check)
    shift
fi
sources() { git ls-files --cached --others --exclude-standard -- "${wanted[@]}" | grep -E "\.($1)\$" | xargs -r ls -d 2>/dev/null || true; }
wanted=("${@:-.}")

sources 'cpp|h' | xargs -r -P 8 -n 40 clang-format "${native[@]}"
sources 'ts|vue|css|html|m?js' | xargs -r web/node_modules/.bin/prettier --log-level warn "${page[@]}"
