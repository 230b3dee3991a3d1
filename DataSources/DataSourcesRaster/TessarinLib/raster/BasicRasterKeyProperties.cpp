// Key properties are stored by the raster's dataset, those of a band by the dataset that it belongs to. A raster only returns whether the
// call succeeded.
#include "raster/BasicRaster.h"
#include "raster/BasicRasterHelpers.h"
#include "util/RasterDB.h"

inline namespace tessarin {

using namespace rasterobject;

namespace {

// Runs the call only if the dataset exists and offers key properties. Anything but S_OK, error
// codes included, becomes S_FALSE.
template <class Call> HRESULT callDataset(BasicRaster& raster, Call&& call) {
    ComPtr<IRasterDataset> dataset;
    raster.get_RasterDataset(&dataset);
    const auto properties = query<IRasterKeyProperties>(dataset);
    return properties && call(*properties) == S_OK ? S_OK : S_FALSE;
}

// The properties of a band's dataset, and the band's index there. Any result except S_OK is returned to the caller.
HRESULT findBand(IRasterBand* band, ComPtr<IRasterKeyProperties>& properties, int32_t* index) {
    // A band without a dataset gives E_PENDING, while a band that its dataset does not list gives
    // S_FALSE.
    const ComPtr<IRasterDataset> dataset = datasetOf(band);
    if (!dataset) return E_PENDING;
    properties = query<IRasterKeyProperties>(dataset);
    const auto datasetBands = query<IRasterBandCollection>(dataset);
    int32_t count = 0;
    // If either interface is missing, count stays 0 and the search ends with S_FALSE. The
    // properties may then be null, so callers must compare with S_OK and not just test for
    // failure.
    if (properties && datasetBands) datasetBands->get_Count(&count);
    for (*index = 0; *index < count; ++*index) {  // names may repeat
        ComPtr<IRasterBand> datasetBand;
        // Compares the objects themselves. If a raster shows only the third band of a dataset, its
        // band 0 gets index 2.
        if (datasetBands->Item(*index, &datasetBand) == S_OK && datasetBand.get() == band) return S_OK;
    }
    return S_FALSE;
}

// Scale, offset and unit of multidimensional data are properties of the variable that the band shows.
HRESULT findInVariable(BasicRaster& raster, int32_t band, BSTR name, VARIANT* value) {
    ComPtr<IRaster> bandRaster;
    ComPtr<IMultidimensionalInfo> info;
    ComPtr<IStringArray> variables;
    ComPtr<IPropertySet> properties;
    BString variable;
    const bool isScaling = CompareNoCase(name, RasterDB::c_name_Scale) == 0 || CompareNoCase(name, RasterDB::c_name_Offset) == 0
                           || CompareNoCase(name, RasterDB::c_name_Units) == 0;
    if (isScaling) raster.GetRaster(band, &bandRaster);  // a raster over several datasets has no variables itself
    if (const auto cube = query<IMultidimensionalRaster2>(bandRaster)) cube->get_MultidimensionalInfo(&info);
    // Each step fills what the next one uses, so the order matters. Only the first variable is
    // consulted. For other names info is still null, and the result is S_FALSE.
    return info && info->GetVariableNames(&variables) == S_OK && variables && variables->get_Element(0, &variable) == S_OK
                   && info->GetVariableInfo(variable, &properties) == S_OK && properties
               ? properties->GetProperty(name, value)
               : S_FALSE;
}

}

HRESULT BasicRaster::GetProperty(BSTR name, VARIANT* value) {
    if (!value) return E_POINTER;
    // Initialises without clearing, so whatever the variant held before is not released. The
    // caller gets an empty variant if nothing is found.
    VariantInit(value);
    return callDataset(*this, [&](IRasterKeyProperties& properties) {
        // A property that is returned empty counts as not found.
        return properties.GetProperty(name, value) == S_OK && value->vt != VT_EMPTY ? S_OK : S_FALSE;
    });
}

HRESULT BasicRaster::SetProperty(BSTR name, VARIANT value) {
    return callDataset(*this, [&](IRasterKeyProperties& properties) { return properties.SetProperty(name, value); });
}

HRESULT BasicRaster::RemoveProperty(BSTR name) {
    return callDataset(*this, [&](IRasterKeyProperties& properties) { return properties.RemoveProperty(name); });
}

HRESULT BasicRaster::GetAllProperties(IStringArray** names, IVariantArray** values) {
    // Without a dataset the call is not made, and both output pointers stay as the caller left
    // them.
    return callDataset(*this, [&](IRasterKeyProperties& properties) { return properties.GetAllProperties(names, values); });
}

HRESULT BasicRaster::FindBandProperties(int32_t band, ComPtr<IRasterKeyProperties>& properties, int32_t* index) {
    RETURN_IF_FAILED(EvaluateSelf());
    // The band number counts this raster's bands, whereas the index returned is that of the
    // dataset.
    return band < 0 || band >= bands.Count() ? E_INVALIDARG : findBand(bands[band].get(), properties, index);
}

HRESULT BasicRaster::GetBandProperty(BSTR name, int32_t band, VARIANT* value) {
    if (!value) return E_POINTER;
    VariantInit(value);
    ComPtr<IRasterKeyProperties> properties;
    int32_t index = -1;
    // The variable is not consulted unless the band was found in its dataset.
    if (const HRESULT hr = FindBandProperties(band, properties, &index); hr != S_OK) return hr;
    if (properties->GetBandProperty(name, index, value) == S_OK && value->vt != VT_EMPTY) return S_OK;
    // Takes the raster's band number and not the dataset's index, because GetRaster is called on
    // this raster. A value stored with the dataset takes precedence.
    return findInVariable(*this, band, name, value) == S_OK && value->vt != VT_EMPTY ? S_OK : S_FALSE;
}

HRESULT BasicRaster::SetBandProperty(BSTR name, int32_t band, VARIANT value) {
    ComPtr<IRasterKeyProperties> properties;
    int32_t index = -1;
    if (const HRESULT hr = FindBandProperties(band, properties, &index); hr != S_OK) return hr;
    // A failure to store becomes S_FALSE, whereas errors from finding the band were returned
    // unchanged above.
    return properties->SetBandProperty(name, index, value) == S_OK ? S_OK : S_FALSE;
}

HRESULT BasicRaster::RemoveBandProperty(BSTR name, int32_t band) {
    ComPtr<IRasterKeyProperties> properties;
    int32_t index = -1;
    const HRESULT hr = FindBandProperties(band, properties, &index);
    // Here the dataset's own result is passed on, so error codes can reach the caller.
    return hr == S_OK ? properties->RemoveBandProperty(name, index) : hr;
}

HRESULT BasicRaster::GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) {
    ComPtr<IRasterKeyProperties> properties;
    int32_t index = -1;
    const HRESULT hr = FindBandProperties(band, properties, &index);
    // The lists are filled by the dataset and are not touched if the band was not found.
    return hr == S_OK ? properties->GetAllBandProperties(index, names, values) : hr;
}

}
