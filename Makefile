# A thin front to the CMake presets. Each target does all the set-up that it needs.
.PHONY: run test bench sanitize manual install packages
PREFIX ?= /usr/local
# Configured once, and again after the presets have changed: options given to `cmake --preset` stay. A build folder that came along when the
# project was copied still builds the original's sources, so it is configured from the start.
origin = $$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' build/$(1)/CMakeCache.txt 2> /dev/null)
configure = @[ "$(origin)" -ef . ] || rm -rf build/$(1)/build.ninja build/$(1)/CMake*; \
    [ build/$(1)/build.ninja -nt CMakePresets.json ] || cmake --preset $(1) > /dev/null 2>&1 || cmake --preset $(1)

run: packages
	$(call configure,release)
	@cmake --build --preset release --target firstLook
	@case "$$RASTER" in \
	    [!/]*) RASTER=$$PWD/$$RASTER;; \
	    /vsi*/vsi*) ;; \
	    /vsizip/[!/{]* | /vsitar/[!/{]* | /vsigzip/[!/{]*) inside=$${RASTER#/*/}; RASTER=$${RASTER%"$$inside"}$$PWD/$$inside;; \
	esac; \
	mkdir -p build/firstLook && cd build/firstLook && ../release/bin/firstLook "$$RASTER"

test: packages
	$(call configure,release)
	@cmake --build --preset release
	@ctest --preset release

bench: packages
	$(call configure,bench)
	@cmake --build --preset bench --target benchmarks
	@for program in build/bench/bin/*_bench; do $$program || exit 1; done

sanitize: packages
	$(call configure,address)
	@cmake --build --preset address
	@ctest --preset address
	$(call configure,thread)
	@cmake --build --preset thread --target module_raster_test module_raster_gdal_test storage_test
	@ctest --preset thread -R '^(module_raster|module_raster_gdal|storage)$$'

manual:
	@tools/packages.sh doxygen
	@tools/manual/make.sh

install: packages
	$(call configure,release)
	@cmake --build --preset release
	@cmake --install build/release --prefix "$(PREFIX)"

packages:
	@tools/packages.sh
