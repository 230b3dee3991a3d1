# The datasets that run functions, and their names.
tessarin_folder(module_function_datasets
  SOURCES
    datasets/ComputingLock.cpp
    datasets/FunctionRasterBand.cpp
    datasets/FunctionRasterDataset.cpp
    datasets/FunctionRasterDatasetName.cpp
    datasets/FunctionRasterPixels.cpp
    datasets/FunctionRasterProperties.cpp
  TESTS datasets/FunctionRasterDataset_test.cpp)
