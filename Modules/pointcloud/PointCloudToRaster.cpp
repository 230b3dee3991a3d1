/*
 * Turns a LAS file into a raster of ground heights that covers a given extent. Run derives the
 * grid from the extent and the cell size, lets a GroundSurface collect the points and interpolate
 * between them, and has store copy the result into a raster dataset in memory. Saving to the
 * output path comes last, after reading and interpolation have succeeded.
 */
#include <cmath>
#include "Modules/pointcloud/GroundSurface.h"
#include "Modules/raster/gdal/Georeferencing.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class PointCloudToRaster final : public ComObject<PointCloudToRaster, IPointCloudToRaster> {
public:
    HRESULT Run(BSTR output, IUnknown*, IPropertySet* options, double cellWidth, double cellHeight, int32_t, int32_t, double,
                IEnvelope* extent, int32_t, VARIANT_BOOL, BSTR interpolation, int32_t, ITrackCancel* tracker, IUnknown** result) override {
        if (result) *result = nullptr;
        // The negated comparisons also reject NaN, which `cellWidth <= 0` would let through.
        if (!output || !*output || !options || !extent || !(cellWidth > 0) || !(cellHeight > 0)) return E_INVALIDARG;
        if (interpolation && CompareText(interpolation, L"NATURAL_NEIGHBOR") != 0) return E_NOTIMPL;
        return guarded([&]() -> HRESULT {
            WKSEnvelope box;
            Variant path;
            RETURN_IF_FAILED(extent->QueryWKSEnvelope(&box));
            // The counts stay doubles until their range is checked, since casting NaN or a value
            // beyond INT32_MAX is undefined. An inverted box gives negative counts and is rejected
            // below.
            const double columns = std::round((box.xmax - box.xmin) / cellWidth), rows = std::round((box.ymax - box.ymin) / cellHeight);
            if (options->GetProperty(L"path"_bstr, path.Out()) < 0 || !path.IsText()
                || !(columns >= 1 && columns <= INT32_MAX && rows >= 1 && rows <= INT32_MAX))
                return E_INVALIDARG;
            LasFile cloud;
            RETURN_IF_FAILED(cloud.Open(path.Text(), false));
            GroundSurface surface(box, int32_t(columns), int32_t(rows));
            RETURN_IF_FAILED(surface.Collect(cloud, tracker));
            RETURN_IF_FAILED(surface.Interpolate(tracker));

            ComPtr<IRasterDataset> dataset;
            ComPtr<IRaster> raster;
            ComPtr<IDataset> savedDataset;
            RETURN_IF_FAILED(store(surface, box, cloud, dataset));
            RETURN_IF_FAILED(query<IRasterDataset2>(dataset)->CreateFullRaster(&raster));
            RETURN_IF_FAILED(query<ISaveAs>(raster)->SaveAs(output, nullptr, L"MEM"_bstr, &savedDataset));  // format by file extension
            return result ? query<IUnknown>(savedDataset).copyTo(result) : S_OK;
        });
    }

private:
    static HRESULT store(const GroundSurface& surface, const WKSEnvelope& box, const LasFile& cloud, ComPtr<IRasterDataset>& dataset) {
        // Rows per pixel block, which limits the size of the buffer: 600 rows are written as 256,
        // 256 and 88.
        constexpr int32_t stripe = 256;
        const int32_t columns = surface.Columns(), rows = surface.Rows();
        const auto corner = makePoint(box.xmin, box.ymin);
        const auto reference = referenceOf(cloud.Reference().IsEmpty() ? nullptr : &cloud.Reference());
        ComPtr<IRasterDatasetInit> memory;
        ComPtr<IPixelBlockInit> block;
        ComPtr<IRasterBand> band;
        ComPtr<IPnt> topLeft;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_MemoryRasterDataset, memory));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_PixelBlock, block));
        RETURN_IF_FAILED(HxCreateInstance(CLSID_Pnt, topLeft));
        // The cell size is derived again from the rounded counts, so that the cells fill the box
        // exactly: a width of 100 with cells of 30 gives 3 columns of 33.3. The origin is the
        // lower left corner, although the blocks below are counted from the top row.
        RETURN_IF_FAILED(memory->Create(nullptr, L"ground"_bstr, L"MEM"_bstr, corner.get(), columns, rows, (box.xmax - box.xmin) / columns,
                                        (box.ymax - box.ymin) / rows, 1, rstPixelF32, reference.get(), VARIANT_TRUE, nullptr));
        dataset = query<IRasterDataset>(memory);
        RETURN_IF_FAILED(query<IRasterBandCollection>(memory)->Item(0, &band));
        for (int32_t top = 0; top < rows; top += stripe) {
            const int32_t height = std::min(stripe, rows - top);
            RETURN_IF_FAILED(block->Initialize(1, columns, height, rstPixelF32));
            const PixelPlane plane = planeOf(block.get(), 0);
            // Copies the whole stripe from the pointer to its first row, which relies on the rows
            // following each other without padding in both the surface and the plane.
            std::copy_n(surface.Row(top), plane.count(), plane.as<float>());
            // Set bits mark valid pixels, so every cell of the surface counts as data.
            if (plane.mask) std::fill_n(plane.mask, plane.maskBytes(), uint8_t(0xFF));
            RETURN_IF_FAILED(topLeft->PutCoords(0, top));
            RETURN_IF_FAILED(query<IRawPixels>(band)->Write(topLeft.get(), query<IPixelBlock>(block).get()));
        }
        return S_OK;
    }
};

const RegisterClass<PointCloudToRaster> registration{CLSID_PointCloudToRaster, L"PointCloudToRaster"};

}

}
