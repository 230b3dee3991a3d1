#!/bin/sh
# build.sh BUILD PLACE: installs what stands in BUILD below PLACE, builds this project and the installed example against it and runs them.
set -eu
build=$1 place=$2
rm -rf "$place"
cmake --install "$build" --prefix "$place/installed" > /dev/null
build() {
    cmake -S "$1" -B "$2" -DCMAKE_PREFIX_PATH="$place/installed"
    cmake --build "$2"
}
build "$(dirname "$0")" "$place/build"
"$place/build/consumer"
build "$place/installed/share/tessarin/example" "$place/example"
"$place/example/firstLook" "" "$place/example"
