#!/usr/bin/env bash
# Installs what is missing of packages.txt and of the page's and the tests' npm packages. Quick when nothing is.
set -euo pipefail
cd "$(dirname "$0")/.."

as_root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi; }

mapfile -t wanted < packages.txt
# Any Node.js from 18 on will do; Debian's npm does not go together with one from elsewhere.
if command -v npm >/dev/null && node -e 'process.exit(parseInt(process.versions.node) < 18 ? 1 : 0)' 2>/dev/null; then
    mapfile -t wanted < <(grep -vxE 'nodejs|npm' packages.txt)
fi
there=$(dpkg-query -W -f='${Package} ${db:Status-Status}\n' | awk '$2 == "installed" { print $1 }' | sort -u)
missing=$(comm -23 <(printf '%s\n' "${wanted[@]}" | sort -u) <(printf '%s\n' "$there"))
if [ -n "$missing" ]; then
    echo "Installing:" $missing
    as_root apt-get update -q >/dev/null
    # shellcheck disable=SC2086 # one word a package
    as_root env DEBIAN_FRONTEND=noninteractive apt-get install -qy --no-install-recommends $missing >/dev/null
fi

for folder in web tests; do
    if [ ! "$folder/node_modules/.package-lock.json" -nt "$folder/package-lock.json" ]; then
        (cd "$folder" && npm ci --no-audit --no-fund --loglevel=error && touch node_modules/.package-lock.json)
    fi
done
