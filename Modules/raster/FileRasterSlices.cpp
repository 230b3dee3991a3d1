// Multidimensional data in files: which slice a raster shows, and the description of all slices.
#include "Modules/raster/FileRasterDataset.h"
#include <algorithm>
#include <cstring>
#include <hdf5.h>
#include "Modules/raster/Raster.h"
#include "pixelops/pixelops.h"

// Connects a raster with a slice of the arrays in its file. opensSlices decides whether a path is
// treated as multidimensional at all; describeSlices then builds the description, lays over it
// what the side car has stored, and sets up band and grid. The slices become the store of the
// dataset. Edits of the description are noted in the info object itself and written as one text by
// storeSlices, while methods that would change the slices answer E_NOTIMPL.
inline namespace tessarin {

// HDF5 files can contain anything, and searching all of it takes as long as opening one. False: no dimension is identified by latitudes.
static bool mayHoldMap(GdalFile& file) {
    // There are two ways to a yes. Where GDAL lists the attributes of arrays, a dimension scale
    // with a latitude unit is enough. Where it has opened a single array, the HDF5 library is
    // asked whether dimensions are attached to that one.
    std::string image;
    bool result = false;
    file.Inspect([&](GDALDataset& dataset) {
        const CSLConstList items = dataset.GetMetadata();
        result = std::any_of(items, items + CSLCount(items), [&](const std::string& item) {  // Grid_lat_units=degrees_north
            const size_t end = item.find("_units=");
            if (end == item.npos || !isLatitudeUnit(item.c_str() + end + std::strlen("_units="))) return false;
            return EQUAL(CSLFetchNameValueDef(items, (item.substr(0, end) + "_CLASS").c_str(), ""), "DIMENSION_SCALE");
        });
        image = dataset.GetDescription();
        return S_OK;
    });
    // The 3 that is added below skips the quote, the colon and one slash: of HDF5:"a.h5"://v there
    // remains /v.
    const size_t start = image.rfind("\"://");  // HDF5:"file"://image if there is only one: then GDAL reports nothing about other arrays
    if (start == image.npos) return result;
    // Keeps HDF5 from printing errors. If the file or the array cannot be opened, the calls that
    // follow fail as well and the result is false.
    H5E_BEGIN_TRY {
        const hid_t hdfFile = H5Fopen(file.Name().ToUtf8().c_str(), H5F_ACC_RDONLY, H5P_DEFAULT),
                    array = H5Dopen2(hdfFile, image.c_str() + start + 3, H5P_DEFAULT);
        result = H5Aexists(array, "DIMENSION_LIST") > 0;
        H5Dclose(array);
        H5Fclose(hdfFile);
    } H5E_END_TRY
    return result;
}

bool FileRasterDataset::opensSlices(const String& path) const {
    // The user's option comes first, then a name that already selects a part of the file. HDF5
    // files are searched only if nothing cheaper has decided.
    const char* option = CPLGetConfigOption("OPEN_AS_MDIM", nullptr);
    const auto isPart = [&](const wchar_t* start) { return path.Find(start) == 0; };
    if ((option && !CPLTestBool(option)) || isPart(L"NETCDF:") || isPart(L"ZARR:") || isPart(L"HDF5:")) return false;
    const GdalFormat* const gdalFormat = findGdalFormat(format);
    return gdalFormat ? gdalFormat->traits.hasVariables : format.Find(L"HDF5") == 0 && mayHoldMap(*file);
}

HRESULT FileRasterDataset::describeSlices() {
    slices->MakeInfo(info);
    if (!info) return E_FAIL;
    std::string infoText;
    // Starts with what the slices say; items of the side car then replace it one by one.
    BandDescription band{String(), slices->type, slices->noData, rstRepresentationContinuous};
    Georeferencing georeferencing = slices->fileGeoref;
    ComPtr<ISpatialReference> fileReference;
    georeferencing.xform->get_SpatialReference(&fileReference);
    RETURN_IF_FAILED(file->InspectSideCar(sliceShape(), [&](GDALDataset& dataset) -> HRESULT {
        const char* text = dataset.GetMetadataItem("Multidimensional", ownDomain);
        infoText = text ? text : "";
        GDALRasterBand* sideCarBand = dataset.GetRasterBand(1);
        if (const char* bandName = sideCarBand->GetMetadataItem("Name", ownDomain)) band.name = String(bandName);
        if (const char* noDataText = sideCarBand->GetMetadataItem("NoData", ownDomain)) {
            // The item may say that there is no NoData, and this has to win over the value in the
            // file.
            band.noData.Clear();
            if (!isNone(noDataText)) MakeNoData(CPLAtof(noDataText), band.type, band.noData);
        }
        if (const char* category = sideCarBand->GetMetadataItem("LAYER_TYPE"); category && EQUAL(category, "thematic"))
            band.representation = rstRepresentationThematic;
        const bool isReferenceAdded = dataset.GetSpatialRef() && query<IUnknownSpatialReference>(fileReference);  // by other programs
        if (!isReferenceAdded && !dataset.GetMetadataItem("SpatialReference", ownDomain)) return S_OK;
        RETURN_IF_FAILED(readGeoreferencing(dataset, georeferencing));
        slices->AdaptGeoreferencing(georeferencing);
        return S_OK;
    }));
    // A stored description with another number of slices is refused by
    // putref_MultidimensionalInfo, and the one made from the file stays.
    if (const auto storedInfo = query<IMultidimensionalInfo>(loadFromText(infoText.empty() ? nullptr : infoText.c_str())))
        putref_MultidimensionalInfo(storedInfo.get());
    ComPtr<IMultidimensionalInfoCache> cache;
    if (SUCCEEDED(HxCreateInstance(CLSID_MultidimensionalInfoCache, cache))) cache->Add(Variant(completeName), info.get());

    blockWidth = slices->blockColumns;
    blockHeight = slices->blockRows;
    store = slices;
    SetBands({band});
    lookForTable();
    return SetGrid(slices->columns, slices->rows, georeferencing.xform.get(), georeferencing.native);
}

// A raster without slices answers 0 for any request.
int32_t FileRasterDataset::FindSlice(const RasterRequest& request) const {
    return slices ? slices->FindSlice(request.Definition().get()) : 0;
}

// Statistics and colours of variables are part of the multidimensional info.
HRESULT FileRasterDataset::storeSlices() {
    VARIANT_BOOL changed = VARIANT_FALSE;
    const auto edit = query<IMultidimensionalInfoEdit>(info);
    if (!edit || edit->get_Changed(&changed) != S_OK || !changed) return S_OK;
    // Cleared before the text is made, so that an edit during the write can set it again and is
    // stored next time. A failure sets it back.
    edit->put_Changed(VARIANT_FALSE);
    const std::string text = saveToText(info.get());
    const HRESULT status = alter([&](GDALDataset& dataset) { return dataset.SetMetadataItem("Multidimensional", text.c_str(), ownDomain); },
                                 ItemStorage::Beside);
    if (FAILED(status)) edit->put_Changed(VARIANT_TRUE);
    return status;
}

HRESULT FileRasterDataset::get_MultidimensionalInfo(IMultidimensionalInfo** result) {
    std::lock_guard guard(lock);
    return answer(info, result);
}

// Another description of the same slices.
HRESULT FileRasterDataset::putref_MultidimensionalInfo(IMultidimensionalInfo* newInfo) {
    int32_t count = 0, oldCount = 0;
    const auto newInfo3 = query<IMultidimensionalInfo3>(newInfo), oldInfo3 = query<IMultidimensionalInfo3>(info);
    // Both descriptions must have the same number of slices; otherwise the present one stays.
    if (!newInfo3 || !oldInfo3 || FAILED(newInfo3->get_RasterCount(&count)) || FAILED(oldInfo3->get_RasterCount(&oldCount))
        || count != oldCount) return E_INVALIDARG;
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
