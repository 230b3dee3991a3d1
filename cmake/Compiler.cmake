# One set of flags for every folder, so that the layers can share their precompiled headers.
set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/lib)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/bin)
if(NOT CMAKE_BUILD_TYPE)
  set(CMAKE_BUILD_TYPE Release)
endif()

set(TESSARIN_STRICT "$ENV{CI}" CACHE BOOL "Warnings end the build, as for CI")  # other compilers have others
add_library(tessarin_flags INTERFACE)
# Results must not depend on the processor's instruction set or on reordered sums.
target_compile_options(tessarin_flags INTERFACE -Wall -Wextra $<$<BOOL:${TESSARIN_STRICT}>:-Werror> -ffp-contract=off -fno-fast-math)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU)
  # -fpch-preprocess: what ccache needs to see through precompiled headers. -Wrestrict misreads std::string in GCC 12.
  target_compile_options(tessarin_flags INTERFACE -fpch-preprocess -Wno-restrict)
endif()

find_program(CCACHE ccache)
if(CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
  # ccache takes a dollar in the folder's own name for the start of a variable.
  set(CMAKE_CXX_COMPILER_LAUNCHER /usr/bin/env PROJECT=${PROJECT_SOURCE_DIR} CCACHE_BASEDIR=$PROJECT CCACHE_NOHASHDIR=1 CCACHE_PCH_EXTSUM=1
      CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
endif()

foreach(linker mold lld)
  find_program(LINKER_${linker} NAMES ${linker} ld.${linker})
  if(LINKER_${linker})
    add_link_options(-fuse-ld=${linker})
    break()
  endif()
endforeach()
