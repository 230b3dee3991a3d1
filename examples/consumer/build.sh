#!/bin/sh
# build.sh BUILD PLACE: installs what stands in BUILD below PLACE, builds this project against it there and runs it.
set -eu
build=$1 place=$2
rm -rf "$place"
cmake --install "$build" --prefix "$place/installed" > /dev/null
cmake -S "$(dirname "$0")" -B "$place/build" -DCMAKE_PREFIX_PATH="$place/installed"
cmake --build "$place/build"
"$place/build/consumer"
