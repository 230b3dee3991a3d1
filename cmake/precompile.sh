#!/bin/sh
# precompile.sh COMPILER ARGUMENTS...: compiles, and leaves beside precompiled headers a checksum of what went into them. The compiler cache
# compares that instead of the compiled headers, which differ in every build folder.
set -eu
"$@"
output="" dependencies=""
while [ $# -gt 0 ]; do
  case "$1" in
    -o) output=$2; shift ;;
    -MF) dependencies=$2; shift ;;
  esac
  shift
done
case "$output" in
  *.gch) sed -e '1s/^[^:]*://' -e 's/\\$//' "$dependencies" | tr -s ' ' '\n' | grep -v '/cmake_pch\.hxx' | xargs sha256sum | cut -d' ' -f1 | sha256sum > "$output.sum" ;;
esac
