#!/bin/sh
# Makes the manual in build/manual/html: README, ARCHITECTURE, LIMITS, the examples, and the headers below tessarin/, as they are installed.
set -eu

rm -rf build/manual
mkdir -p build/manual/tessarin
headers=$PWD/build/manual/tessarin
(cd Platform && cp --parents $(sed -n 's/#include "\(.*\)"/\1/p' platform.h) objects/geometry/wkb.h "$headers")
(cd DataSources/DataSourcesRaster/TessarinLib && cp --parents $(find . -name '*.h') "$headers")
for example in examples/*.cpp examples/*.h; do printf '/// \\example %s\n\n' "${example##*/}"; done > build/manual/examples.dox
doxygen tools/manual/Doxyfile

# Doxygen's search finds only beginnings of names, and keeps a list for each letter. Here all of a kind are in the first list, and any part
# is found. Interfaces, classes to create and the examples' helpers come first, then the shortest name.
cd build/manual/html/search
for list in *_0.js; do
  names=$(sed -nE 's/%T/T/; s/(ARCHITECTURE|LIMITS)_8md/md_\1/; s/README_8md/index/; s/^(  \[.*\]),?$/\1,/p' "${list%0.js}"*.js)
  cat > "$list" <<END
var searchData = [
$names
].sort((...pair) => {
  const [a, b] = pair.map(entry => entry[1][0].length + (/structI[A-Z]|,CLSID_|sample_8h/.test(entry) ? 0 : 99));
  return a - b;
});
END
done
sed -i 's/indexSectionsWithContent.*indexOf(idxChar)/0/; s/rowMatchName.substr(0, search.length)==search/rowMatchName.includes(search)/' \
  search.js
echo "Written: build/manual/html/index.html"
