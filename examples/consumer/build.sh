#!/bin/sh
# build.sh BUILD PLACE: installs BUILD in PLACE/installed, builds this project and three of the installed examples against it, and runs
# them. The other examples only have to find their headers there.
set -eu
build=$1 place=$2
# The loader warns in small programs when two libraries export a function that is compiled for several processors.
nm -D "$build"/lib/*.so | sed -n 's/.* i //p' | sort | uniq -d | { ! grep .; }
rm -rf "$place"
cmake --install "$build" --prefix "$place/installed" > /dev/null
build() {
    cmake -S "$1" -B "$2" -DCMAKE_PREFIX_PATH="$place/installed"
    shift
    cmake --build "$@"
}
build "$(dirname "$0")" "$place/build"
"$place/build/consumer"

examples=$place/installed/share/tessarin/example
build "$examples" "$place/example" --target firstLook vegetationIndex droneFlight
cd "$place/example"
./firstLook
./vegetationIndex
./droneFlight
for source in "$examples"/*.cpp; do
    "${CXX:-c++}" -std=c++20 -M -I"$place/installed/include" -I"$place/installed/include/tessarin" $(pkg-config --cflags opencv4) \
        "$source" > /dev/null
done
