#include "pixelops/PolygonRasterizer.h"
#include <ctime>
#include <gdal_alg.h>
#include <gdal_priv.h>
#include <gtest/gtest.h>
#include <ogr_geometry.h>
#include <random>

inline namespace tessarin {

namespace {

TEST(PolygonRasterizer, coversCellsWhoseCentresLieInside) {
    const WKSPoint square[] = {{0, 0}, {10, 0}, {10, 10}, {0, 10}};
    PolygonRasterizer rasterizer;
    const auto extent = makeEnvelope(0, 0, 10, 10);
    EXPECT_EQ(rasterizer.Init(1, 1, extent.get(), 0, 1), E_PENDING);
    ASSERT_EQ(rasterizer.Add(4, square, 7), S_OK);
    ASSERT_EQ(rasterizer.Init(1, 1, extent.get(), 0, 1), S_OK);
    ::Run run;
    for (int32_t row = 0; row < 10; ++row) {
        ASSERT_EQ(rasterizer.Next(&run), S_OK);
        EXPECT_TRUE(run.row == row && run.col0 == 0 && run.col1 == 9 && run.x0 == 0 && run.x1 == 10 && run.id == 7 && run.y == 9.5 - row);
    }
    EXPECT_EQ(rasterizer.Next(&run), S_FALSE);
    ASSERT_EQ(rasterizer.Init(1, 1, extent.get(), 0, 0), S_OK);  // below the square
    EXPECT_EQ(rasterizer.Next(&run), S_FALSE);

    const WKSPoint triangle[] = {{0, 0}, {0, 10}, {10, 0}};  // closed by a flat edge
    PolygonRasterizer open;
    ASSERT_EQ(open.Add(3, triangle, 1), S_OK);
    ASSERT_EQ(open.Init(1, 1, extent.get(), 0, 1), S_OK);
    ASSERT_EQ(open.Next(&run), S_OK);
    EXPECT_EQ(run.row, 0);

    const double justBefore = std::nextafter(0.5, 0);
    const WKSPoint right[] = {{justBefore, 0}, {justBefore, 1}, {2, 1}, {2, 0}};
    PolygonRasterizer close;
    ASSERT_EQ(close.Add(4, right, 1), S_OK);
    ASSERT_EQ(close.Init(1, 1, makeEnvelope(0, 0, 2, 1).get(), 0, 1), S_OK);
    ASSERT_EQ(close.Next(&run), S_OK);
    EXPECT_EQ(run.col0, 0);
}

// The border runs through the cell centres of a row, apart from rounding.
TEST(PolygonRasterizer, sharesOutRowsBetweenNeighbours) {
    for (int32_t rows = 1; rows < 100; ++rows) {
        const double cell = 1.0 / rows;
        const auto extent = makeEnvelope(0, 10 - cell / 2, 1, 12 + cell / 2);
        std::vector<int32_t> counts(size_t(2 * rows + 1));
        for (const double bottom : {9.0, 11.0}) {
            const WKSPoint area[] = {{0, bottom}, {1, bottom}, {1, bottom + 2}, {0, bottom + 2}};
            PolygonRasterizer rasterizer;
            ASSERT_EQ(rasterizer.Add(4, area, 1), S_OK);
            ASSERT_EQ(rasterizer.Init(1, cell, extent.get(), 0, 1), S_OK);
            for (::Run run; rasterizer.Next(&run) == S_OK;) ++counts[size_t(run.row)];
        }
        EXPECT_EQ(counts, std::vector<int32_t>(counts.size(), 1)) << rows;
    }
    const WKSPoint tip[] = {{0, 0}, {4, 0}, {2, 2.5}};
    PolygonRasterizer rasterizer;
    ::Run run;
    ASSERT_EQ(rasterizer.Add(3, tip, 1), S_OK);
    ASSERT_EQ(rasterizer.Init(1, 1, makeEnvelope(0, 0, 4, 4).get(), 0, 1), S_OK);
    ASSERT_EQ(rasterizer.Next(&run), S_OK);
    EXPECT_TRUE(run.row == 1 && run.x0 == 2 && run.x1 == 2 && run.col1 == run.col0 - 1);
}

TEST(PolygonRasterizer, takesManyRings) {
    const int32_t size = 300;
    PolygonRasterizer rasterizer;
    for (int32_t i = 0; i < size * size; ++i) {
        const double x = i % size, y = i / size;
        const WKSPoint cell[] = {{x, y}, {x + 1, y}, {x + 1, y + 1}, {x, y + 1}};
        ASSERT_EQ(rasterizer.Add(4, cell, i), S_OK);
    }
    ASSERT_EQ(rasterizer.Init(1, 1, makeEnvelope(0, 0, size, size).get(), 0, 1), S_OK);
    int32_t cells = 0;
    for (::Run run; rasterizer.Next(&run) == S_OK;) cells += run.col1 - run.col0 + 1;
    EXPECT_EQ(cells, size * size);
}

TEST(PolygonRasterizer, takesPolygonsOfManyRingsInOneGo) {
    const int32_t size = 200;
    ComPtr<IGeometryCollection> polygon;
    ASSERT_EQ(HxCreateInstance(CLSID_Polygon, polygon), S_OK);
    for (int32_t i = 0; i < size * size; ++i) {
        const double x = 2 * (i % size), y = 2 * (i / size);
        ASSERT_EQ(polygon->AddGeometry(makeEnvelope(x, y, x + 1, y + 1).get()), S_OK);
    }
    PolygonRasterizer rasterizer;
    const std::clock_t start = std::clock();
    ASSERT_EQ(PolygonRasterizer::RasterizeDomain(query<IGeometry>(polygon).get(), &rasterizer), S_OK);
    EXPECT_LT(std::clock() - start, 2 * CLOCKS_PER_SEC);  // takes longer if each ring is searched from the first one on
    ASSERT_EQ(rasterizer.Init(1, 1, makeEnvelope(0, 0, 2 * size, 2 * size).get(), 0, 1), S_OK);
    int32_t cells = 0;
    for (::Run run; rasterizer.Next(&run) == S_OK;) cells += run.col1 - run.col0 + 1;
    EXPECT_EQ(cells, size * size);
}

TEST(PolygonRasterizer, burnsTheCellsThatGdalBurns) {
    GDALAllRegister();
    std::mt19937 random(5);
    std::uniform_real_distribution<double> coordinate(-20, 220);
    for (int round = 0; round < 30; ++round) {
        PolygonRasterizer rasterizer;
        OGRPolygon polygon;
        for (int rings = 0; rings < 3; ++rings) {  // overlapping, self-crossing, partly outside
            std::vector<WKSPoint> points(3 + random() % 60);
            OGRLinearRing ring;
            for (WKSPoint& point : points) point = {coordinate(random), coordinate(random)}, ring.addPoint(point.x, point.y);
            ring.closeRings();
            polygon.addRing(&ring);
            ASSERT_EQ(rasterizer.Add(int32_t(points.size()), points.data(), rings), S_OK);
        }
        const int size = 200;
        std::unique_ptr<GDALDataset> dataset(GetGDALDriverManager()->GetDriverByName("MEM")->Create("", size, size, 1, GDT_Byte, nullptr));
        double transform[] = {0, 1, 0, double(size), 0, -1}, value = 1;
        dataset->SetGeoTransform(transform);
        int band = 1;
        OGRGeometryH geometry = OGRGeometry::ToHandle(&polygon);
        ASSERT_EQ(GDALRasterizeGeometries(GDALDataset::ToHandle(dataset.get()), 1, &band, 1, &geometry, nullptr, nullptr, &value, nullptr,
                                          nullptr, nullptr),
                  CE_None);
        std::vector<uint8_t> expected(size * size), burned(size * size);
        ASSERT_EQ(dataset->RasterIO(GF_Read, 0, 0, size, size, expected.data(), size, size, GDT_Byte, 1, nullptr, 0, 0, 0, nullptr),
                  CE_None);

        ASSERT_EQ(rasterizer.Init(1, 1, makeEnvelope(0, 0, size, size).get(), 0, 1), S_OK);
        ::Run runs[16];
        for (int32_t count = 16; rasterizer.Next(&count, runs) == S_OK && count > 0;)
            for (int32_t i = 0; i < count; ++i)
                for (int32_t column = std::max(runs[i].col0, 0); column <= std::min(runs[i].col1, size - 1); ++column)
                    burned[runs[i].row * size + column] = 1;
        ASSERT_EQ(burned, expected) << "round " << round;
    }
}

}

}
