// Multidimensional data in files: which slice a raster shows, and the description of all slices.
#include "Modules/raster/FileRasterDataset.h"
#include <algorithm>
#include <cstring>
#include <hdf5.h>
#include "Modules/raster/Raster.h"
#include "pixelops/pixelops.h"

inline namespace tessarin {

// HDF5 files can contain anything, and searching all of it takes as long as opening one. False: no dimension is identified by latitudes.
static bool mayHoldMap(GdalFile& file) {
    std::string image;
    bool may = false;
    file.Inspect([&](GDALDataset& dataset) {
        const CSLConstList items = dataset.GetMetadata();
        may = std::any_of(items, items + CSLCount(items), [&](const std::string& item) {  // Grid_lat_units=degrees_north
            const size_t end = item.find("_units=");
            if (end == item.npos || !isLatitudeUnit(item.c_str() + end + std::strlen("_units="))) return false;
            return EQUAL(CSLFetchNameValueDef(items, (item.substr(0, end) + "_CLASS").c_str(), ""), "DIMENSION_SCALE");
        });
        image = dataset.GetDescription();
        return S_OK;
    });
    const size_t start = image.rfind("\"://");  // HDF5:"file"://image if there is only one: then GDAL reports nothing about other arrays
    if (start == image.npos) return may;
    H5E_BEGIN_TRY {
        const hid_t opened = H5Fopen(file.Name().ToUtf8().c_str(), H5F_ACC_RDONLY, H5P_DEFAULT),
                    array = H5Dopen2(opened, image.c_str() + start + 3, H5P_DEFAULT);
        may = H5Aexists(array, "DIMENSION_LIST") > 0;
        H5Dclose(array);
        H5Fclose(opened);
    } H5E_END_TRY
    return may;
}

bool FileRasterDataset::opensSlices(const String& path) const {
    const char* wanted = CPLGetConfigOption("OPEN_AS_MDIM", nullptr);
    const auto isPart = [&](const wchar_t* start) { return path.Find(start) == 0; };
    if ((wanted && !CPLTestBool(wanted)) || isPart(L"NETCDF:") || isPart(L"ZARR:") || isPart(L"HDF5:")) return false;
    const GdalFormat* const known = findGdalFormat(format);
    return known ? known->traits.hasVariables : format.Find(L"HDF5") == 0 && mayHoldMap(*file);
}

HRESULT FileRasterDataset::describeSlices() {
    slices->MakeInfo(info);
    if (!info) return E_FAIL;
    std::string stored;
    BandDescription band{String(), slices->type, slices->noData, rstRepresentationContinuous};
    Georeferencing place = slices->place;
    ComPtr<ISpatialReference> inFile;
    place.xform->get_SpatialReference(&inFile);
    RETURN_IF_FAILED(file->InspectSideCar(sliceShape(), [&](GDALDataset& dataset) -> HRESULT {
        const char* text = dataset.GetMetadataItem("Multidimensional", ownDomain);
        stored = text ? text : "";
        GDALRasterBand* beside = dataset.GetRasterBand(1);
        if (const char* own = beside->GetMetadataItem("Name", ownDomain)) band.name = String(own);
        if (const char* own = beside->GetMetadataItem("NoData", ownDomain)) {
            band.noData.Clear();
            if (!isNone(own)) MakeNoData(CPLAtof(own), band.type, band.noData);
        }
        if (const char* kind = beside->GetMetadataItem("LAYER_TYPE"); kind && EQUAL(kind, "thematic"))
            band.representation = rstRepresentationThematic;
        const bool isTold = dataset.GetSpatialRef() && query<IUnknownSpatialReference>(inFile);  // by other programs
        if (!isTold && !dataset.GetMetadataItem("SpatialReference", ownDomain)) return S_OK;
        RETURN_IF_FAILED(readGeoreferencing(dataset, place));
        slices->AdaptGeoreferencing(place);
        return S_OK;
    }));
    if (const auto own = query<IMultidimensionalInfo>(loadFromText(stored.empty() ? nullptr : stored.c_str())))
        putref_MultidimensionalInfo(own.get());
    ComPtr<IMultidimensionalInfoCache> cache;
    if (SUCCEEDED(HxCreateInstance(CLSID_MultidimensionalInfoCache, cache))) cache->Add(Variant(completeName), info.get());

    blockWidth = slices->blockColumns;
    blockHeight = slices->blockRows;
    store = slices;
    SetBands({band});
    lookForTable();
    return SetGrid(slices->columns, slices->rows, place.xform.get(), place.native);
}

int32_t FileRasterDataset::FindSlice(const RasterRequest& request) const {
    return slices ? slices->FindSlice(request.Definition().get()) : 0;
}

// Statistics and colours of variables are part of the multidimensional info.
HRESULT FileRasterDataset::storeSlices() {
    VARIANT_BOOL changed = VARIANT_FALSE;
    const auto edit = query<IMultidimensionalInfoEdit>(info);
    if (!edit || edit->get_Changed(&changed) != S_OK || !changed) return S_OK;
    edit->put_Changed(VARIANT_FALSE);
    const std::string text = saveToText(info.get());
    const HRESULT stored = alter([&](GDALDataset& dataset) { return dataset.SetMetadataItem("Multidimensional", text.c_str(), ownDomain); },
                                 ItemStorage::Beside);
    if (FAILED(stored)) edit->put_Changed(VARIANT_TRUE);
    return stored;
}

HRESULT FileRasterDataset::get_MultidimensionalInfo(IMultidimensionalInfo** result) {
    std::lock_guard guard(lock);
    return answer(info, result);
}

// Another description of the same slices.
HRESULT FileRasterDataset::putref_MultidimensionalInfo(IMultidimensionalInfo* newInfo) {
    int32_t count = 0, own = 0;
    const auto given = query<IMultidimensionalInfo3>(newInfo), old = query<IMultidimensionalInfo3>(info);
    if (!given || !old || FAILED(given->get_RasterCount(&count)) || FAILED(old->get_RasterCount(&own)) || count != own) return E_INVALIDARG;
    std::lock_guard guard(lock);
    info = newInfo;
    return S_OK;
}

HRESULT FileRasterDataset::get_IsMultidimensional(VARIANT_BOOL* is) { return answer(bool(slices), is); }

HRESULT FileRasterDataset::CreateRasters(IArray** rasters) { return StoredRasterDataset::CreateRasters(info.get(), rasters); }

// Slices in files are read-only.
HRESULT FileRasterDataset::ConstructQueryExpression(IMultidimensionalDefinition*, BSTR*) { return E_NOTIMPL; }
HRESULT FileRasterDataset::RenameVariable(BSTR, BSTR, IPropertySet*) { return E_NOTIMPL; }
HRESULT FileRasterDataset::RemoveVariable(BSTR) { return E_NOTIMPL; }
HRESULT FileRasterDataset::AddDimension(BSTR, BSTR, double, IPropertySet*) { return E_NOTIMPL; }
HRESULT FileRasterDataset::AddDimension(BSTR, BSTR, double, double, IPropertySet*) { return E_NOTIMPL; }
HRESULT FileRasterDataset::AppendSlices(IMultidimensionalDataset2*, IStringArray*) { return E_NOTIMPL; }
HRESULT FileRasterDataset::PutVariableAttributes(BSTR, IPropertySet*) { return E_NOTIMPL; }
HRESULT FileRasterDataset::ReplaceSlices(IMultidimensionalDataset2*, IStringArray*) { return E_NOTIMPL; }
HRESULT FileRasterDataset::AppendVariables(IMultidimensionalDataset2*) { return E_NOTIMPL; }
HRESULT FileRasterDataset::RemoveDimension() { return E_NOTIMPL; }

}
