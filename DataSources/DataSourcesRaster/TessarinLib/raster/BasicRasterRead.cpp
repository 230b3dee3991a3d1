// How the pixels of a block are read: by the dataset, through the transformer, or from several datasets.
#include <algorithm>
#include <cmath>
#include <cxxabi.h>
#include <cstdlib>
#include <memory>
#include <typeinfo>
#include "frame/RasterProfile.h"
#include "pixelops/masking.h"
#include "pixelops/pyramidLevels.h"
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"

inline namespace tessarin {

using namespace rasterobject;

namespace {

String classNameOf(IRasterDataset* dataset) {
    if (auto functionDataset = query<IFunctionRasterDataset>(dataset)) {
        ComPtr<IRasterFunction> function;
        BString name;
        if (SUCCEEDED(functionDataset->get_Function(&function)) && function && SUCCEEDED(function->get_Name(&name))) return String(name);
    }
    int status = 0;
    const char* mangled = typeid(*dataset).name();
    const std::unique_ptr<char, decltype(&std::free)> name(abi::__cxa_demangle(mangled, nullptr, nullptr, &status), &std::free);
    std::string_view className = status == 0 ? name.get() : mangled;
    constexpr std::string_view prefix = "tessarin::";
    if (className.starts_with(prefix)) className.remove_prefix(prefix.size());
    return String(std::string(className).c_str());
}

std::wstring describeRead(IRasterDataset* dataset, IPnt* topLeft, const BlockShape& shape) {
    double x = 0, y = 0;
    topLeft->QueryCoords(&x, &y);
    String title;
    title.Format(L"BasicRaster::ReadBasic::%s (X=%f, Y=%f, W=%d, H=%d, NBands=%d)", classNameOf(dataset), x, y, shape.width, shape.height,
                 shape.planes);
    return static_cast<const wchar_t*>(title);
}

double distanceToWhole(double value) { return std::fabs(value - std::round(value)); }

}

// For datasets that do not write every pixel, the block is first filled with NoData. Stored datasets write all of them, and filling the
// block would be half of the work of a small read.
HRESULT BasicRaster::ReadBasic(IPnt* topLeft, IPixelBlock* block) {
    const auto pixels = query<IPixelBlock3>(block);
    const BlockShape shape = shapeOf(pixels.get());
    if (!topLeft || !pixels) return E_INVALIDARG;
    if (shape.planes != bands.Count()) return refusePlanes(shape.planes, bands.Count());

    // Pixels that pack several values are gathered from the slices, unless the dataset stores them that way.
    int32_t layout = 0;
    if (valuesPerPixel(shape.type) >= 2) {
        if (resampleMethod == rstResampleNearest) get_Layout(&layout);
        if (!(layout & 2)) {
            ::Clear(GetNoData(), pixels.get());
            return Transpose(topLeft, block);
        }
    }

    const HRESULT datasetCount = FindRasterDatasets();
    if (datasetCount == 1) return ReadDataset(topLeft, layout, block, pixels.get());
    size_t bandsInDatasets = 0;
    for (const auto& indexes : bandsOfDataset) bandsInDatasets += indexes.size();
    if (bandsInDatasets < size_t(shape.planes)) ::Clear(GetNoData(), pixels.get());
    HRESULT hr = std::min(datasetCount, S_OK);
    for (int32_t i = 0; i < datasetCount && SUCCEEDED(hr); ++i) hr = Read(topLeft, i, block);
    if (FAILED(hr)) ::Clear(GetNoData(), pixels.get());
    return hr;
}

HRESULT BasicRaster::ReadDataset(IPnt* topLeft, int32_t layout, IPixelBlock* block, IPixelBlock3* pixels) {
    const auto dataset = query<IRasterDataset3>(datasets[0]);
    if (!dataset) {
        ::Clear(GetNoData(), pixels);
        return ReadExternal(topLeft, block);
    }
    std::wstring title;  // composed now, since the raster and the block may be destroyed before it is needed
    if (RasterProfileManager::isProfiling()) title = describeRead(datasets[0], topLeft, shapeOf(pixels));
    const RasterProfile profile(RasterProfile::Node, L"BasicRaster::ReadBasic", __LINE__, [title = std::move(title)] { return title; });
    const auto self = query<IRaster>(this);

    if (UseXF(topLeft) == S_OK) {
        ::Clear(GetNoData(), pixels);
        if (layout & 2) return Transpose(topLeft, block);
        RETURN_IF_FAILED(InitializeXformer());
        if (xformerDirty) {
            RETURN_IF_FAILED(rasterXformer->Reset(self.get()));
            xformerDirty = false;
        }
        return rasterXformer->Read(topLeft, block);
    }
    const bool isEditing = !datasetWritesAll && IsEditing();  // a stored dataset applies pending edits itself
    if (!datasetWritesAll) ::Clear(GetNoData(), pixels);
    if (isEditing && ReadEdit(topLeft, block) == S_OK) return S_OK;
    const HRESULT hr = dataset->ReadRasterBlock(topLeft, self.get(), block);
    if (FAILED(hr) && datasetWritesAll) ::Clear(GetNoData(), pixels);
    return hr;
}

HRESULT BasicRaster::UseXF(IPnt* topLeft) {
    double column = 0, row = 0;
    if (topLeft) topLeft->QueryCoords(&column, &row);
    bool finer = xformFinerCells != VARIANT_FALSE;
    VARIANT_BOOL identity = VARIANT_TRUE;
    if (geodataXform) {
        identity = VARIANT_FALSE;
        geodataXform->get_IsIdentity(&identity);
    }
    if (identity != VARIANT_TRUE) {
        if (resampling || IsProjection(geodataXform.get()) != S_OK) return S_OK;
        finer = false;
    }
    if (!extent || width < 1 || height < 1) return S_FALSE;
    const WKSEnvelope box = cornersOf(extent.get());
    const double cellX = (box.xmax - box.xmin) / width, cellY = (box.ymax - box.ymin) / height;
    const double ratioX = cellX / nativeCellWidth, ratioY = cellY / nativeCellHeight;
    if (!resampling) return finer && ratioX < 0.995 && ratioY < 0.995 ? S_OK : S_FALSE;

    // The dataset reads blocks on its own grid and on those of its pyramid levels. Differences of less than a cell over the whole raster,
    // or of up to a twentieth of a cell at the corner, are ignored.
    if (distanceToWhole((box.xmin - nativeXMin) / cellX + column) > 0.05 || distanceToWhole((nativeYMax - box.ymax) / cellY + row) > 0.05)
        return S_OK;
    const auto differ = [this](double x, double y) { return std::fabs(1 - x) * width >= 1 || std::fabs(1 - y) * height >= 1; };
    if (resamplingHint == norvResamplingHintExactCells && differ(ratioX, ratioY)) return S_OK;
    if (lodInfos) {
        int32_t level = -1;
        if (lodInfos->LevelFor(cellX, cellY, &level) == S_OK) {
            double levelX = 0, levelY = 0;
            lodInfos->CellSize(level, &levelX, &levelY);
            return differ(cellX / levelX, cellY / levelY) ? S_OK : S_FALSE;
        }
    }
    const int32_t levelX = Snap(ratioX, norvResamplingHintNearest), levelY = Snap(ratioY, norvResamplingHintNearest);
    if (levelX != levelY || levelX > maximumPyramidLevel || (levelX > 0 && levelX < firstPyramidLevel)) return S_OK;
    const bool onLevel = std::fabs(ratioX - std::ldexp(1.0, levelX)) <= 0.005 / (std::fabs(column) + 1)
                      && std::fabs(ratioY - std::ldexp(1.0, levelY)) <= 0.005 / (std::fabs(row) + 1);
    return onLevel ? S_FALSE : S_OK;
}

HRESULT BasicRaster::InitializeXformer() {
    if (!rasterXformer) RETURN_IF_FAILED(HxCreateInstance(CLSID_RasterXformer, rasterXformer));
    if (xformerBindPending) {
        RETURN_IF_FAILED(rasterXformer->putref_Raster(query<IRaster>(this).get()));
        xformerBindPending = false;
    }
    return S_OK;
}

// A dataset that cannot read blocks is read and written through a general raster over the same bands. This raster's grid is copied to it
// before every block, since it is not notified of changes.
HRESULT BasicRaster::MakeExternalIO() {
    if (!externalIO) {
        ComPtr<IRaster> generalRaster;
        RETURN_IF_FAILED(HxCreateInstance(CLSID_GeneralRaster, generalRaster));
        const auto rasterBands = query<IRasterBandCollection>(generalRaster);
        if (!rasterBands) return E_NOINTERFACE;
        RETURN_IF_FAILED(rasterBands->AppendBands(this));
        externalIO = generalRaster;
    }
    const auto properties = query<IRasterImpl>(externalIO);
    return properties ? properties->CopyProperties(query<IRaster>(this).get()) : E_NOINTERFACE;
}

HRESULT BasicRaster::ReadExternal(IPnt* topLeft, IPixelBlock* block) {
    RETURN_IF_FAILED(MakeExternalIO());
    return externalIO->Read(topLeft, block);
}

HRESULT BasicRaster::WriteExternal(IPnt* topLeft, IPixelBlock* block) {
    RETURN_IF_FAILED(MakeExternalIO());
    const auto edit = query<IRasterEdit>(externalIO);
    return edit ? edit->Write(topLeft, block) : E_NOINTERFACE;
}

}
