#!/usr/bin/env bash
# Installs what is missing of packages.txt and of the page's and the tests' npm packages. Quick when nothing is.
set -euo pipefail
cd "$(dirname "$0")/.."

# Where Debian's root was given a password at its installation, nobody else may use sudo, if it is there at all.
may_use_sudo() { sudo -n true || sudo -v; } 2>/dev/null
as_root() {
    if [ "$(id -u)" = 0 ]; then
        "$@"
    elif may_use_sudo; then
        sudo "$@"
    else
        echo "This needs the password of root." >&2
        su - -c "${*@Q}"
    fi
}

mapfile -t wanted < packages.txt
# Any Node.js from 18 on will do; Debian's npm does not go together with one from elsewhere.
if command -v npm >/dev/null && node -e 'process.exit(parseInt(process.versions.node) < 18 ? 1 : 0)' 2>/dev/null; then
    mapfile -t wanted < <(grep -vxE 'nodejs|npm' packages.txt)
fi
there=$(dpkg-query -W -f='${Package} ${db:Status-Status}\n' | awk '$2 == "installed" { print $1 }' | sort -u)
missing=$(comm -23 <(printf '%s\n' "${wanted[@]}" | sort -u) <(printf '%s\n' "$there"))
if [ -n "$missing" ]; then
    echo "Installing:" $missing
    # As one command, for which a password is asked only once.
    # shellcheck disable=SC2086,SC2016 # one word a package
    as_root env DEBIAN_FRONTEND=noninteractive \
        sh -c 'apt-get update -q && apt-get install -qy --no-install-recommends "$@"' install $missing >/dev/null
fi

for folder in web tests; do
    if [ ! "$folder/node_modules/.package-lock.json" -nt "$folder/package-lock.json" ]; then
        (cd "$folder" && npm ci --no-audit --no-fund --loglevel=error && touch node_modules/.package-lock.json)
    fi
done
