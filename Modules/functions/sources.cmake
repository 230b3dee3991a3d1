# Functions that read sources of their own: scientific files, web coverages, scripts.
tessarin_folder(module_source_functions
  SOURCES
    sources/LeafFunction.cpp
    sources/MultidimensionalFunction.cpp
    sources/PythonAdapterFunction.cpp
    sources/WCSFunction.cpp
  TESTS sources/sourceFunctions_test.cpp
  TEST_LIBRARIES GDAL::GDAL)
