# Readers of radar products, and the finder that lists them.
tessarin_folder(module_radar_products
  SOURCES
    CapellaProduct.cpp
    ICEYEItems.cpp
    ICEYEProduct.cpp
    ProductFiles.cpp
    ProductTables.cpp
    RCMProduct.cpp
    RadarRecord.cpp
    ReadRadarProduct.cpp
    SensorProductFinder.cpp
    Sentinel1Product.cpp
  TESTS radarProduct_test.cpp
  LIBRARIES GDAL::GDAL pugixml::pugixml nlohmann_json::nlohmann_json
  TEST_LIBRARIES GDAL::GDAL)
