#!/bin/sh
# Lays the sample PC: tests/pc/make.sh FOLDER
#
# It has the shape of a Wine prefix, with about thirty games of all launchers in it. Each game is a small program that
# really runs. Start Pexlo with PEXLO_PC=FOLDER to play them.
set -e
here=$(dirname "$0")
mkdir -p "$1"
cc -O2 -o "$1/game" "$here/game.c" -lxcb
node "$here/make.mjs" "$1" "$1/game"
rm "$1/game"
