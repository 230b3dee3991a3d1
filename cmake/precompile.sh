#!/bin/sh
# precompile.sh COMPILER ARGUMENTS...: compiles, and writes a checksum of its sources next to each precompiled header. The compiler cache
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
  *.gch)  # the list is a make rule: spaces are escaped with backslashes, as for xargs, and dollars are doubled
    sums=$(sed -e '1s/^[^:]*://' -e 's/\\$//' -e 's/\$\$/$/g' -e "s/[\"']/\\\\&/g" "$dependencies" | xargs sha256sum)
    echo "$sums" | grep -v '/cmake_pch\.hxx' | cut -d' ' -f1 | sha256sum > "$output.sum" ;;
esac
