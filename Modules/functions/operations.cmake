# What block-wise operations work with: their blocks, and functions that turn tables and filtered rasters into inputs.
tessarin_folder(module_operations
  SOURCES
    operations/BellmanBlock.cpp
    operations/OperationHelper.cpp
    operations/QueryFilterFunction.cpp
    operations/TableToRasterFunction.cpp
  LIBRARIES GDAL::GDAL)
