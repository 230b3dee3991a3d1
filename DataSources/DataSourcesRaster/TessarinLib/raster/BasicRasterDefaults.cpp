// Size, pixel type and NoData value, and the defaults that a raster derives from its bands.
#include <algorithm>
#include "pixelops/pixelTypes.h"
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "util/CellSizeProjection.h"
#include "util/SpatialReferences.h"

inline namespace tessarin {

using namespace rasterobject;

// Size and pixel type

HRESULT BasicRaster::get_Width(int32_t* columns) {
    if (!columns) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    *columns = width;
    return S_OK;
}

HRESULT BasicRaster::put_Width(int32_t columns) {
    RETURN_IF_FAILED(EvaluateSelf());
    sizeSet = true;
    if (columns == width) return S_OK;
    width = columns;
    return Invalidate();
}

HRESULT BasicRaster::get_Height(int32_t* rows) {
    if (!rows) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    *rows = height;
    return S_OK;
}

HRESULT BasicRaster::put_Height(int32_t rows) {
    RETURN_IF_FAILED(EvaluateSelf());
    sizeSet = true;
    if (rows == height) return S_OK;
    height = rows;
    return Invalidate();
}

HRESULT BasicRaster::get_PixelType(rstPixelType* type) {
    if (!type) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    *type = pixelType;
    return S_OK;
}

HRESULT BasicRaster::put_PixelType(rstPixelType type) {
    RETURN_IF_FAILED(EvaluateSelf());
    if (type == pixelType) return S_OK;
    pixelType = type;
    return Invalidate();
}

HRESULT BasicRaster::get_IsInteger(VARIANT_BOOL* integer) {
    if (!integer) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    *integer = pixelType >= rstPixelU1 && pixelType <= rstPixelS32 ? VARIANT_TRUE : VARIANT_FALSE;
    return S_OK;
}

HRESULT BasicRaster::get_MapModel(IUnknown**) { return E_FAIL; }
HRESULT BasicRaster::put_MapModel(IUnknown*) { return E_FAIL; }

// NoData

const VARIANT& BasicRaster::GetNoData() {
    if (noData.vt == VT_NULL) GetNoDataValue(noData.Out());
    return noData;
}

HRESULT BasicRaster::get_NoDataValue(VARIANT* value) {
    if (!value) return E_POINTER;
    VariantInit(value);
    RETURN_IF_FAILED(EvaluateSelf());
    return VariantCopy(value, &GetNoData());
}

HRESULT BasicRaster::put_NoDataValue(VARIANT value) {
    RETURN_IF_FAILED(EvaluateSelf());
    if (value.vt == VT_EMPTY && GetNoData().vt == VT_EMPTY) return S_OK;
    Invalidate();
    ++noDataRevision;
    noDataValues.Clear();
    noData.Clear();
    if (value.vt != VT_EMPTY) noData.vt = VT_NULL;

    if (value.vt & VT_ARRAY) {
        SAFEARRAY* array = value.vt & VT_BYREF ? *value.pparray : value.parray;
        int32_t first = 0, last = -1;
        if (SafeArrayGetDim(array) != 1 || FAILED(SafeArrayGetLBound(array, 1, &first)) || FAILED(SafeArrayGetUBound(array, 1, &last))
            || last < first) {
            RasterBandCollection::ComputeNoDataValue();
            return E_INVALIDARG;
        }
    }
    return guarded([&]() -> HRESULT {
        for (int32_t i = 0; i < bands.Count(); ++i) {
            Variant bandNoData;
            if (value.vt != VT_EMPTY) RETURN_IF_FAILED(GetNoDataElement(value, i, bandNoData));
            noDataValues.Append(bandNoData);
        }
        return S_OK;
    });
}

HRESULT BasicRaster::ComputeNoDataValue(VARIANT* value) {
    if (!value) return E_POINTER;
    VariantInit(value);
    return guarded([&]() -> HRESULT {
        BaseArray<Variant> bandValues;
        rstPixelType widestType = rstPixelUnknown;
        for (const ComPtr<IRasterBand>& band : bands) {
            Variant suggestion;
            if (auto impl = query<IRasterBandImpl>(band)) impl->ComputeNoDataValue(suggestion.Out());
            const rstPixelType type = VTToPixelType(suggestion.vt);
            widestType = widestType < 0 ? type : type < 0 ? widestType : MaxPixelType(widestType, type);
            bandValues.Append(suggestion);
        }
        if (widestType < 0) return S_OK;
        BaseArray<VARIANT> values(bandValues.Data(), bandValues.Count(), bandValues.Count());
        VARTYPE type = VariantTypeOf(widestType);
        return MakeNoData(values, type, *value);
    });
}

// Recomputation of everything that the caller did not set

HRESULT BasicRaster::Update() {
    InitializeVATandColormap();
    DropPixelCache();
    return update ? UpdateDefaultProperties(VARIANT_FALSE, VARIANT_TRUE) : S_OK;
}

HRESULT BasicRaster::UpdateDefaultProperties(VARIANT_BOOL takeFirstBand, VARIANT_BOOL squareCells) {
    if (bands.Count() == 0) return S_FALSE;
    if (!geodataXform) geodataXform = makeIdentityXform();
    const int32_t oldWidth = width, oldHeight = height;
    const WKSEnvelope oldBox = cornersOf(extent.get());

    if (takeFirstBand) {
        const auto geoDataset = query<IGeoDataset2>(bands[0]);
        const auto properties = query<IRasterProps>(bands[0]);
        if (geoDataset && properties) {
            ComPtr<ISpatialReference> reference;
            ComPtr<IEnvelope> bandExtent;
            int32_t columns = 0, rows = 0;
            geoDataset->get_NativeSpatialReference(&reference);
            geoDataset->get_NativeExtent(&bandExtent);
            properties->get_Width(&columns);
            properties->get_Height(&rows);
            put_SpatialReference(reference.get());
            put_Width(columns);
            put_Height(rows);
            put_Extent(bandExtent.get());
        }
    }
    if (!xformSet) RETURN_IF_FAILED(TakeXformFromBands());
    UpdateNativeGrid();

    ComPtr<ISpatialReference> reference;
    get_SpatialReference(&reference);
    if (!extentSet) UniteBandExtents(reference.get());
    if ((!extentSet && !sizeSet) || width == 0 || height == 0) ChooseSize(reference.get());

    if (squareCells && !extentSet && extent && width > 0 && height > 0) {
        const WKSEnvelope box = cornersOf(extent.get());
        const double cell = std::min((box.xmax - box.xmin) / width, (box.ymax - box.ymin) / height);
        if (cell > 0) {
            if (!sizeSet) {
                width = cellsAcross(box.xmax - box.xmin, cell);
                height = cellsAcross(box.ymax - box.ymin, cell);
            }
            extent->PutCoords(box.xmin, box.ymax - height * cell, box.xmin + width * cell, box.ymax);
        }
    }
    const WKSEnvelope box = cornersOf(extent.get());
    if (width != oldWidth || height != oldHeight || box.xmin != oldBox.xmin || box.ymin != oldBox.ymin || box.xmax != oldBox.xmax
        || box.ymax != oldBox.ymax)
        Invalidate();

    externalIO.reset();
    RasterBandCollection::ComputeNoDataValue();
    BString format;
    if (auto dataset = query<IRasterDataset>(bands[0])) dataset->get_Format(&format);
    xformFinerCells = CompareNoCase(format, L"Image Service") == 0 ? VARIANT_TRUE : VARIANT_FALSE;
    return UpdateAnalysisProps();
}

// The first transform to map coordinates is used. Images that are not georeferenced only provide their coordinate system.
HRESULT BasicRaster::TakeXformFromBands() {
    ComPtr<IGeodataXform> chosenXform;
    ComPtr<ISpatialReference> imageReference;
    for (const ComPtr<IRasterBand>& band : bands) {
        ComPtr<IGeodataXform> xform;
        if (auto geoDataset = query<IGeoDataset2>(band)) geoDataset->get_GeodataXform(&xform);
        if (!xform) continue;
        ComPtr<ISpatialReference> reference;
        xform->get_SpatialReference(&reference);
        if (!isIdentity(xform.get()) || !isUnknown(reference.get())) {
            chosenXform = xform;
            break;
        }
        imageReference = reference;
    }
    if (!chosenXform) {
        ComPtr<ISpatialReference> currentReference;
        geodataXform->get_SpatialReference(&currentReference);
        if (isIdentity(geodataXform.get()) && (!imageReference || imageReference.get() == currentReference.get())) return S_OK;
        chosenXform = makeIdentityXform();
        if (chosenXform && imageReference) chosenXform->putref_SpatialReference(imageReference.get());
    }
    if (chosenXform.get() == geodataXform.get()) return S_OK;
    RETURN_IF_FAILED(put_GeodataXform(chosenXform.get()));
    xformSet = false;
    return S_OK;
}

void BasicRaster::UpdateNativeGrid() {
    if (nativeExtent) return;
    int32_t columns = 0, rows = 0;
    if (auto properties = query<IRasterProps>(bands[0])) {
        properties->get_Width(&columns);
        properties->get_Height(&rows);
    }
    if (columns < 1 || rows < 1) {
        resampling = VARIANT_FALSE;
        return;
    }
    ComPtr<IEnvelope> bandExtent;
    if (auto geoDataset = query<IGeoDataset2>(bands[0])) geoDataset->get_NativeExtent(&bandExtent);
    nativeExtent = copyOf(bandExtent.get());
    const WKSEnvelope box = cornersOf(nativeExtent.get());
    nativeXMin = box.xmin;
    nativeYMin = box.ymin;
    nativeXMax = box.xmax;
    nativeYMax = box.ymax;
    nativeCellWidth = (box.xmax - box.xmin) / columns;
    nativeCellHeight = (box.ymax - box.ymin) / rows;
}

void BasicRaster::UniteBandExtents(ISpatialReference* reference) {
    ComPtr<IEnvelope> unionExtent;
    for (const ComPtr<IRasterBand>& band : bands) {
        ComPtr<IEnvelope> bandExtent;
        if (auto geoDataset = query<IGeoDataset>(band)) geoDataset->get_Extent(&bandExtent);
        const ComPtr<IEnvelope> copy = copyOf(bandExtent.get());
        if (!copy || Project(copy.get(), reference) != S_OK || IsEmptyExtent(copy.get())) continue;  // cannot be projected
        if (unionExtent) unionExtent->Union(copy.get());
        else unionExtent = copy;
    }
    extent = unionExtent;
}

void BasicRaster::ChooseSize(ISpatialReference* reference) {
    double cellX = 0, cellY = 0;
    const int32_t count = bands.Count();
    int32_t sizeCount = 0;
    for (int32_t i = 0; i < count; ++i) {
        const ComPtr<IRasterBand>& band = bands[cellsizeType == norvCellsizeLast ? count - 1 - i : i];
        ComPtr<IPnt> size;
        double x = 0, y = 0;
        const auto properties = query<IRasterProps>(band);
        if (!properties || FAILED(properties->MeanCellSize(&size)) || !size || FAILED(size->QueryCoords(&x, &y))) continue;
        ComPtr<IEnvelope> area;
        ComPtr<ISpatialReference> areaReference;
        if (auto geoDataset = query<IGeoDataset>(band)) geoDataset->get_Extent(&area);
        if (area) area->get_SpatialReference(&areaReference);
        if (area && reference) ProjectCellSize(x, y, areaReference.get(), reference, area.get());

        const bool isFirst = sizeCount++ == 0;
        if (isFirst) {
            cellX = x;
            cellY = y;
        } else if (cellsizeType == norvCellsizeSmallest) {
            cellX = std::min(cellX, x);
            cellY = std::min(cellY, y);
        } else if (cellsizeType == norvCellsizeLargest) {
            cellX = std::max(cellX, x);
            cellY = std::max(cellY, y);
        } else if (cellsizeType == norvCellsizeMean) {
            cellX += x;
            cellY += y;
        }
        if (cellsizeType == norvCellsizeFirst || cellsizeType == norvCellsizeLast) break;
    }
    if (cellsizeType == norvCellsizeMean && sizeCount > 0) {
        cellX /= sizeCount;
        cellY /= sizeCount;
    }
    if (!extent || !(cellX > 0) || !(cellY > 0)) return;
    const WKSEnvelope box = cornersOf(extent.get());
    width = cellsAcross(box.xmax - box.xmin, cellX);
    height = cellsAcross(box.ymax - box.ymin, cellY);
}

// Defaults for callers

HRESULT BasicRaster::GetDefaultPixelSize(double* cellX, double* cellY) {
    if (cellX) *cellX = 0;
    if (cellY) *cellY = 0;
    if (bands.Count() == 0) return E_UNEXPECTED;
    const auto properties = query<IRasterProps>(bands[0]);
    if (!properties) return E_NOINTERFACE;
    ComPtr<IPnt> size;
    RETURN_IF_FAILED(properties->MeanCellSize(&size));
    if (!size) return E_UNEXPECTED;
    if (cellX) size->get_X(cellX);
    if (cellY) size->get_Y(cellY);
    return S_OK;
}

HRESULT BasicRaster::GetDefaultSpatialReference(ISpatialReference** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (bands.Count() == 0) return E_UNEXPECTED;
    for (const ComPtr<IRasterBand>& band : bands) {
        ComPtr<ISpatialReference> reference;
        if (auto geoDataset = query<IGeoDataset>(band)) geoDataset->get_SpatialReference(&reference);
        if (IsValidSpatialReference(reference.get())) return reference.copyTo(result);
    }
    ComPtr<ISpatialReference> unknownReference;
    RETURN_IF_FAILED(HxCreateInstance(CLSID_UnknownCoordinateSystem, unknownReference));
    return unknownReference.copyTo(result);
}

HRESULT BasicRaster::CombineBandExtents(HRESULT (IEnvelope::*combine)(IEnvelope*), IEnvelope** result) {
    RETURN_IF_FAILED(answer(nullptr, result));
    if (bands.Count() == 0) return E_UNEXPECTED;
    ComPtr<ISpatialReference> targetReference;
    RETURN_IF_FAILED(GetDefaultSpatialReference(&targetReference));
    ComPtr<IEnvelope> combinedExtent;
    RETURN_IF_FAILED(CopyFirstBandExtent(&combinedExtent));
    for (int32_t i = 1; i < bands.Count(); ++i) {
        ComPtr<IEnvelope> bandExtent;
        if (auto geoDataset = query<IGeoDataset>(bands[i])) geoDataset->get_Extent(&bandExtent);
        const ComPtr<IEnvelope> copy = copyOf(bandExtent.get());
        if (!copy) continue;
        ComPtr<ISpatialReference> reference;
        copy->get_SpatialReference(&reference);
        if (!IsEqualLeftLongitudeNoNames(reference.get(), targetReference.get()) && copy->Project(targetReference.get()) != S_OK) continue;
        RETURN_IF_FAILED((combinedExtent.get()->*combine)(copy.get()));
    }
    return combinedExtent.copyTo(result);
}

HRESULT BasicRaster::GetDefaultUnionExtent(IEnvelope** result) { return CombineBandExtents(&IEnvelope::Union, result); }
HRESULT BasicRaster::GetDefaultIntersectExtent(IEnvelope** result) { return CombineBandExtents(&IEnvelope::Intersect, result); }

HRESULT BasicRaster::get_DefaultPixelWidth(double* cellX) {
    if (!cellX) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    return GetDefaultPixelSize(cellX, nullptr);
}

HRESULT BasicRaster::get_DefaultPixelHeight(double* cellY) {
    if (!cellY) return E_POINTER;
    RETURN_IF_FAILED(EvaluateSelf());
    return GetDefaultPixelSize(nullptr, cellY);
}

HRESULT BasicRaster::get_DefaultUnionExtent(IEnvelope** result) {
    RETURN_IF_FAILED(EvaluateSelf());
    return GetDefaultUnionExtent(result);
}

HRESULT BasicRaster::get_DefaultIntersectExtent(IEnvelope** result) {
    RETURN_IF_FAILED(EvaluateSelf());
    return GetDefaultIntersectExtent(result);
}

HRESULT BasicRaster::get_DefaultSpatialReference(ISpatialReference** reference) {
    RETURN_IF_FAILED(EvaluateSelf());
    return GetDefaultSpatialReference(reference);
}

HRESULT BasicRaster::ResetToDefault() {
    xformSet = extentSet = sizeSet = analysisCellSizeSet = analysisExtentSet = false;
    update = VARIANT_TRUE;
    if (bands.Count() == 0) return S_OK;
    Update();
    AdjustExtent();
    return S_OK;
}

}
