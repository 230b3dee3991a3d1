/*
 * Shrinks a raster's own width and height until its cells fit a budget, then reads the whole
 * extent as one pixel block. The member saved must be initialised before the constructor calls
 * resize, since it holds the size to be restored. The function validCentres turns such a plane of
 * pixels into points.
 */
#include "util/SampleGrid.h"
#include <cmath>

inline namespace tessarin {

SampleGrid::SampleGrid(IRaster* raster, double budget)
    : saved(raster, saveRasterGrid), raster(raster), properties(query<IRasterProps>(raster)) {
    if (!properties || FAILED(properties->get_Width(&columns)) || FAILED(properties->get_Height(&rows)) || columns < 1 || rows < 1) {
        columns = rows = 0;
        return;
    }
    // With 4000 x 1000 cells and a budget of 40000 the scale is 0.1, which gives 400 x 100. Very
    // narrow rasters can exceed the budget, because each side keeps at least one cell.
    const double scale = std::sqrt(budget / (double(columns) * rows));
    if (!(scale < 1)) return;
    isSmaller = true;
    columns = std::max(int32_t(columns * scale + 0.5), 1);
    rows = std::max(int32_t(rows * scale + 0.5), 1);
    resize();
}

void SampleGrid::resize() const {
    if (!isSmaller) return;
    properties->put_Height(rows);
    properties->put_Width(columns);
}

HRESULT SampleGrid::read(ComPtr<IPixelBlock>& block) const {
    if (columns < 1) return S_FALSE;
    const auto size = createObject<IPnt>(CLSID_Pnt), corner = createObject<IPnt>(CLSID_Pnt);
    if (!size || !corner) return E_FAIL;
    RETURN_IF_FAILED(size->PutCoords(columns, rows));
    RETURN_IF_FAILED(raster->CreatePixelBlock(size.get(), &block));
    return raster->Read(corner.get(), block.get());
}

bool validCentres(const PixelPlane& plane, IEnvelope* extent, std::vector<WKSPointZ>& points) {
    WKSEnvelope box;
    if (!plane || plane.type < rstPixelU8 || plane.type > rstPixelF64 || !extent || FAILED(extent->QueryWKSEnvelope(&box))) return false;
    const double width = (box.xmax - box.xmin) / plane.width, height = (box.ymax - box.ymin) / plane.height;
    return visitElementType(plane.type, [&]<class T>(T) {
        const T* value = plane.as<T>();
        size_t pixel = 0;
        // Row 0 lies at the top, so y decreases from ymax. Over x from 0 to 100, four columns have
        // their centres at 12.5, 37.5, 62.5 and 87.5.
        for (int32_t row = 0; row < plane.height; ++row)
            for (int32_t column = 0; column < plane.width; ++column, ++pixel)
                if (plane.isValid(pixel))
                    points.push_back({box.xmin + (column + 0.5) * width, box.ymax - (row + 0.5) * height, double(value[pixel])});
    });
}

}
