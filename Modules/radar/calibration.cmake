# Calibrated pixels of radar products, as a raster function.
tessarin_folder(module_radar_calibration
  SOURCES
    CalibratedRasterDataset.cpp
    RadarCalibrationFunction.cpp
  TESTS RadarCalibrationFunction_test.cpp
  BENCHMARKS RadarCalibrationFunction_bench.cpp)
