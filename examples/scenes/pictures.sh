#!/bin/sh
# pictures.sh PROGRAMS: checks the images that firstLook saves by opening them with firstLook again.
set -eu
programs=$1 scenes=$(cd "$(dirname "$0")" && pwd)
rm -rf pictures && mkdir pictures && cd pictures
look() { "$programs/firstLook" "$1"; }

# Black edges, land, and a cloud: the land is neither black nor white.
{ printf 'ncols 1000\nnrows 1\nxllcorner 0\nyllcorner 0\ncellsize 1\n10'; yes ' 0 1 2' | head -n 333; } > clouds.asc
look clouds.asc
look results/firstLook1/clouds.png | grep 'mean 37.88'

# Known classes get colours, and keep them with their values.
"$programs/landCover"
look results/landCover1/landCover.tif
look results/firstLook3/landCover.png | grep ' 10 to 80'

# Others get none: the picture is a grey one.
"$programs/landCover" "$scenes/classes.vrt" "$scenes/classes.vrt"
look results/landCover2/landCover.tif
look results/firstLook5/landCover.png | grep ' 255 to 255'
