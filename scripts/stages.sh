#!/usr/bin/env bash
# Runs each argument as a command. One that fails does not hide the later ones; all that failed are named at the end.
cd "$(dirname "$0")/.." || exit

failed=()
for stage in "$@"; do
    printf '\n== %s\n' "$stage"
    bash -c "$stage" || failed+=("$stage")
done
[ ${#failed[@]} = 0 ] && exit
printf '\nFailed:\n'
printf '    %s\n' "${failed[@]}"
exit 1
