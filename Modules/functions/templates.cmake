# Templates, variables and lists of rasters.
tessarin_folder(module_function_templates
  SOURCES
    templates/BoundArguments.cpp
    templates/RasterArray.cpp
    templates/RasterFunctionTemplate.cpp
    templates/RasterFunctionVariable.cpp
  TESTS
    templates/chains_test.cpp
    templates/templates_test.cpp
  BENCHMARKS templates/chains_bench.cpp)
