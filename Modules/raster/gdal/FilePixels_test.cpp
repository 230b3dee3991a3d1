#include <cmath>
#include <gdal_priv.h>
#include <gtest/gtest.h>
#include "Modules/testing/testing.h"

inline namespace tessarin {

using namespace testing_support;

// GDAL makes no mask in a TIFF with levels once whole tiles went past its cache. Integers of 64 bits are shown as floating-point numbers,
// but have no NaN.
TEST(FilePixels, GoMissingInFilesOfOtherPrograms) {
    GDALAllRegister();
    for (const GDALDataType type : {GDT_Byte, GDT_Int64}) {
        const TemporaryFolder folder;
        {
            const ScopedPlainLocale plain;
            CPLStringList options;
            for (const char* option : {"TILED=YES", "BLOCKXSIZE=16", "BLOCKYSIZE=16"}) options.AddString(option);
            const GDALDatasetUniquePtr file(GetGDALDriverManager()->GetDriverByName("GTiff")->Create((folder / "a.tif").c_str(), 64, 64, 1,
                                                                                                     type, options.List()));
            const int factor = 2;
            ASSERT_EQ(file->GetRasterBand(1)->Fill(7), CE_None);
            ASSERT_EQ(file->BuildOverviews("NEAREST", 1, &factor, 0, nullptr, nullptr, nullptr, nullptr), CE_None);
        }
        const auto dataset = openDataset(folder / "a.tif");
        const auto write = [&](int32_t column, int32_t size, double value) {
            const auto block = makeBlock(1, size, size, rstPixelU8, std::vector<double>(size_t(size * size), value));
            return query<IRasterEdit>(fullRaster(dataset.get()))->Write(makePnt(column, 0).get(), block.get());
        };
        EXPECT_EQ(write(16, 16, 9), S_OK);
        EXPECT_EQ(write(14, 1, NAN), S_OK) << type;
        EXPECT_EQ(query<IRasterDataset3>(dataset)->RefreshRasterBlocks(), S_OK);
        EXPECT_EQ(pixels(fullRaster(openDataset(folder / "a.tif").get()).get(), 13, 0, 4, 1), "7 . 7 9") << type;
    }
}

}
