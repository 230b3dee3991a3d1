# Functions that compute pixels from pixels, and the arguments that serve them.
tessarin_folder(module_pixel_functions
  SOURCES
    pixels/ClipFunction.cpp
    pixels/ConstantFunction.cpp
    pixels/ExtractBandFunction.cpp
    pixels/FootprintDataset.cpp
    pixels/GeometricFunction.cpp
    pixels/GrayscaleFunction.cpp
    pixels/IdentityFunction.cpp
    pixels/MapArea.cpp
    pixels/MaskFunction.cpp
    pixels/PixelFunction.cpp
    pixels/RadiometricQuantityFunction.cpp
    pixels/RasterFunctionArguments.cpp
    pixels/ReprojectFunction.cpp
    pixels/StretchFunction.cpp
  TESTS
    pixels/callers_test.cpp
    pixels/geometricFunction_test.cpp
    pixels/pixelFunctions_test.cpp
  BENCHMARKS pixels/pixelFunctions_bench.cpp)
