#!/usr/bin/env bash
# Runs each argument as a command. One that fails does not hide the later ones; all that failed are named at the end.
# With "--together N" in front, so many run side by side, and what each has printed is shown when it is over.
cd "$(dirname "$0")/.." || exit

together=1
[ "$1" = --together ] && together=$2 && shift 2
notes=$(mktemp -d)
trap 'rm -rf "$notes"' EXIT

run() {
    if [ "$together" = 1 ]; then
        printf '\n== %s\n' "$1"
        bash -c "$1" || echo "$1" >>"$notes/failed"
    else
        bash -c "$1" >"$notes/$$" 2>&1 || echo "$1" >>"$notes/failed"
        {
            flock 9
            printf '\n== %s (%d s)\n' "$1" "$SECONDS"
            cat "$notes/$$"
        } 9>"$notes/printing"
    fi
}
export -f run
export together notes
printf '%s\0' "$@" | xargs -0 -n 1 -P "$together" bash -c 'run "$1"' stage || exit

[ -e "$notes/failed" ] || exit 0
printf '\nFailed:\n'
sed 's/^/    /' "$notes/failed"
exit 1
