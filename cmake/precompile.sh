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
  *.gch)  # the list is a rule of make, where blanks stand behind backslashes as for xargs, and dollars are doubled
    sums=$(sed -e '1s/^[^:]*://' -e 's/\\$//' -e 's/\$\$/$/g' -e "s/[\"']/\\\\&/g" "$dependencies" | xargs sha256sum)
    echo "$sums" | grep -v '/cmake_pch\.hxx' | cut -d' ' -f1 | sha256sum > "$output.sum" ;;
esac
