#!/bin/sh
# Installs the Debian packages that the build needs, or those named, unless they are there; without the right to, says which ones and stops.
set -eu

wanted="
  g++ cmake ninja-build ccache mold pkg-config
  libgdal-dev gdal-bin libproj-dev proj-data libsqlite3-dev zlib1g-dev libdeflate-dev libjpeg-dev libopenjp2-7-dev nlohmann-json3-dev libpugixml-dev
  libopencv-dev libboost-dev libboost-regex-dev libboost-program-options-dev libsvm-dev
  libgtest-dev libgmock-dev libbenchmark-dev libceres-dev locales"

missing=""
for package in ${*:-$wanted}; do
  dpkg-query -W -f='${Status}' "$package" 2>/dev/null | grep -q 'ok installed' || missing="$missing $package"
done
[ -n "$missing" ] || exit 0

if [ "$(id -u)" = 0 ]; then as_root=""
elif command -v sudo >/dev/null && sudo -n true 2>/dev/null; then as_root="sudo"
elif command -v sudo >/dev/null && [ -t 0 ]; then as_root="sudo"
else
  echo "These Debian packages are missing; install them and try again:$missing" >&2
  exit 1
fi
echo "Installing:$missing"
export DEBIAN_FRONTEND=noninteractive
$as_root apt-get update -qq
$as_root apt-get install -y -qq --no-install-recommends $missing >/dev/null
