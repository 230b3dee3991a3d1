#pragma once
#include <set>
#include "frame/CommandBases.h"
#include "frame/Conversions.h"
#include "frame/api.h"
#include "platform.h"
#include "util/RasterDB.h"

inline namespace tessarin {

// Base class of raster functions: derive from `ComObject<Mine, BasicFunction>`, implement GetClassID and override Bind, which prepares the
// arguments, opens the inputs, and describes the output in the raster information of m_helper (see Define). Override Read to compute
// pixels from those of the input, which m_helper reads; by default, Read returns the input's pixels. Copies share the arguments, m_helper
// and the key properties. Read computes pixels on the caller's grid: the result of a filter of 5 x 5 pixels therefore depends on the zoom
// level, unless the filter's output is saved first.
class TESSARIN_API BasicFunction
    : public Implements<BasicDocumentVersionSupport, IRasterFunction, IRasterFunction2, IRasterFunctionImpl, IRasterKeyProperties,
                        IPersistStream, IXMLSerialize, IXMLVersionSupport, IJSONRasterSerialize> {
public:
    explicit BasicFunction(norvVeltisVersion oldest);

    // IRasterFunction
    HRESULT get_Name(BSTR* name) override;
    HRESULT put_Name(BSTR name) override;
    HRESULT get_Description(BSTR* description) override;
    HRESULT put_Description(BSTR description) override;
    HRESULT get_PixelType(rstPixelType* type) override;
    HRESULT put_PixelType(rstPixelType type) override;
    HRESULT Bind(IUnknown* arguments) override;  // only stores the arguments
    HRESULT get_Valid(VARIANT_BOOL* valid) override;
    HRESULT Update() override;
    HRESULT get_RasterInfo(IRasterInfo** info) override;
    HRESULT Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) override;  // the input's pixels, in the block's pixel type

    // IRasterFunction2
    HRESULT ComputeFootprint(int32_t densification, IGeometry** footprint) override;
    HRESULT RefreshCache() override;
    HRESULT ClearCache(IUnknown* arguments) override;
    HRESULT GetFiles(IGeometry* area, IStringArray** files) override;
    HRESULT get_ProcessingCost(double* cost) override;
    HRESULT get_IsCacheStale(VARIANT_BOOL* stale) override;
    HRESULT get_IsActive(VARIANT_BOOL* active) override;
    HRESULT get_InvalidDatasetProperties(int32_t* properties) override;
    HRESULT put_InvalidDatasetProperties(int32_t properties) override;

    // IRasterFunctionImpl
    HRESULT get_Resampling(VARIANT_BOOL* resampling) override;
    HRESULT put_Resampling(VARIANT_BOOL resampling) override;
    HRESULT ComputeStatsHistogram() override;
    HRESULT get_WorkingBlockSize(IPnt** size) override;

    // IRasterKeyProperties. Searched in this order: properties that the function invalidates, that it defines, and those of its inputs
    HRESULT GetProperty(BSTR name, VARIANT* value) override;
    HRESULT SetProperty(BSTR name, VARIANT value) override;
    HRESULT RemoveProperty(BSTR name) override;
    HRESULT GetAllProperties(IStringArray** names, IVariantArray** values) override;
    HRESULT GetBandProperty(BSTR name, int32_t band, VARIANT* value) override;
    HRESULT SetBandProperty(BSTR name, int32_t band, VARIANT value) override;
    HRESULT RemoveBandProperty(BSTR name, int32_t band) override;
    HRESULT GetAllBandProperties(int32_t band, IStringArray** names, IVariantArray** values) override;

    // IPersistStream, IXMLSerialize, IXMLVersionSupport, IJSONRasterSerialize: name, description and pixel type
    HRESULT IsDirty() override;
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT GetSizeMax(ULARGE_INTEGER* size) override;
    HRESULT Serialize(IXMLSerializeData* data) override;  // E_NOTIMPL: derived classes call the overload with their type name
    HRESULT Deserialize(IXMLSerializeData* data) override;
    HRESULT get_MinNamespaceSupported(BSTR* text) override;
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT DeserializeJSONObject(IPropertySet* options, IJSONObjectEx* json) override;
    HRESULT get_TypeName(BSTR* name) override;

protected:
    // Describes the output in the raster information of m_helper, as in `source`. The extent is adjusted to whole cells, and keeps its
    // upper left corner. An extent or spatial reference missing in `source` is taken from `dataset` (may be null), a missing pixel type
    // from `fallback`. Fails without a cell size, an extent or a pixel type; other missing values get defaults.
    HRESULT Define(IRasterInfo* source, IGeoDataset* dataset, rstPixelType fallback);
    HRESULT DefineRasterKeyProperty(BSTR name, VARIANT value);
    HRESULT DefineProcessingHistory(const wchar_t* key, IPropertySet* entry);  // added to a copy of the input's history
    HRESULT CopyRasterBandInfos(IRaster* raster, IRasterInfo* info);
    HRESULT PutMinimumMaximum(IRasterInfo* info, double minimum, double maximum);  // of every band, after RemoveColormapStatsHistograms
    // Also replaces a NoData value by the default of the pixel type in `info`: set that type first.
    HRESULT RemoveColormapStatsHistograms(IRasterInfo* info);
    HRESULT RemoveTranspose(IRasterInfo* info);

    // Reads the input's pixels with a margin around them, for which the block must have room. The raster's grid is restored afterwards.
    HRESULT Read(IPnt* topLeft, int32_t marginColumns, int32_t marginRows, IRaster* grid, IPixelBlock* block);
    HRESULT PutResampling(int16_t flag);
    // The cell of `info` that corresponds to the pixel `topLeft` of the raster. E_UNEXPECTED: both origins and cell sizes differ.
    static HRESULT ComputePixelBlockOffset(IPnt* topLeft, IRaster* raster, IRasterInfo* info, int32_t* column, int32_t* row);
    static void IntersectMask(uint8_t* target, const uint8_t* source, int32_t byteCount);
    static void UnionMask(uint8_t* target, const uint8_t* source, int32_t byteCount);

    HRESULT InvalidateRasterKeyProperty(BSTR name, const std::set<String, StringLess>& invalid, VARIANT* value);
    HRESULT InvalidateRasterKeyProperties(const std::set<String, StringLess>& invalid, IStringArray* names, IVariantArray* values);
    HRESULT Serialize(IXMLSerializeData* data, BSTR typeName);

    // Inputs. Dereference returns the object that an argument stands for: the "Raster" of an argument set, the value of a variable, the
    // object of a reference. Open also opens names, and finds data that has moved.
    HRESULT Dereference(IUnknown* input, IUnknown** object);
    HRESULT GetValue(IRasterFunctionVariable* variable, IUnknown** object, const wchar_t* folder = nullptr);  // folder: for relative paths
    HRESULT Open(IUnknown* input, IRaster** raster);
    HRESULT Open(IUnknown* input, IRasterDataset** dataset);
    HRESULT Open(IUnknown* input, ITable** table);
    HRESULT Open(IName* name, IUnknown** object);
    // Creates a constant raster from `value`, on the grid of a raster or raster information.
    HRESULT Open(IUnknown* value, IUnknown* grid, IRaster** raster);
    HRESULT OpenNC(IName* name, IRaster** raster);  // only NetCDF and Zarr
    HRESULT OpenRaster(IUnknown* input, bool plain, IRaster** raster);  // plain = false: in image space if the dataset has one
    HRESULT OpenRasters(IUnknown* input, IArray** rasters);
    HRESULT OpenRasters(IUnknown* input, IEnumRaster** rasters);
    HRESULT ResetRaster(IRaster* raster, IRaster** reset);  // switches its dataset from image to map coordinates
    HRESULT MakeBaseArray(IArray* array, BaseArray<IRaster*>& rasters);  // appends the rasters; the caller releases each
    HRESULT CopyArguments(IRasterFunctionArguments* source, IRasterFunctionArguments* target);

    // Spatial reference, extent and cell size for several inputs.
    HRESULT ComputeSpatialReference(BaseArray<IRaster*>& inputs, ISpatialReference** reference);  // S_FALSE: no input has a valid one
    HRESULT ComputeExtent(BaseArray<IRaster*>& inputs, ISpatialReference* reference, norvExtentType rule, IEnvelope** extent);
    HRESULT ComputeCellsize(BaseArray<IRaster*>& inputs, ISpatialReference* reference, norvCellsizeType rule, double& x, double& y);
    HRESULT GetCellSize(IRasterProps* properties, double& x, double& y) const;
    HRESULT CopyXform(IGeodataXform* xform, IRaster* raster);
    HRESULT CopyXform(IRaster* source, IRaster* target);  // copies the sensor model to a raster of the same image that has none
    HRESULT CreateScalingXform(IRaster* source, IRaster* target, IGeodataXform** xform);  // S_FALSE: no first-order polynomial fits
    HRESULT SynchronizeConstantZ(IUnknown* root, double& z);  // z: the height for all models; NaN: receives and uses the first nonzero one

    // The variables and dimensions that the output inherits from its inputs, according to the arguments "MatchVariable" (default: true) and
    // "UnionDimension" (default: false). S_FALSE: no input has dimensions.
    HRESULT ComputeMultidimensionalInfo(BaseArray<IRaster*>& inputs, IUnknown* arguments, IMultidimensionalInfo** info);
    HRESULT ComputeMultidimensionalInfo(BaseArray<IRaster*>& inputs, int16_t matchVariable, int16_t unionDimension,
                                        IMultidimensionalInfo** info);
    // All variables and dimensions of the inputs, each dimension as one range over all of them.
    HRESULT UnionMultidimensionalInfo(BaseArray<IRaster*>& inputs, IMultidimensionalInfo** info);
    // Indexes of the slices in `info` that match the raster's selection, best match first. ofOneVariable: searches and numbers only the
    // slices of the selected variable. count: the number of slices searched. S_FALSE: none matches.
    HRESULT QuerySlices(IRasterInfo* info, IRaster* raster, bool ofOneVariable, std::vector<int32_t>& indexes, int32_t& count);

    // PrepareArguments returns the arguments without those listed by "_IgnoreFunctionArguments_" in the process-wide object cache. The
    // other functions report a failure of Bind and return an error code.
    HRESULT PrepareArguments(IUnknown* arguments, IRasterFunctionArguments** prepared);
    HRESULT InvalidRaster(IUnknown* input, const wchar_t* label);
    HRESULT ChainParamBindError(const wchar_t* parameter, HRESULT failure, const wchar_t* detail);
    HRESULT ChainParamBindError(const wchar_t* parameter, IUnknown* value, norvDatasetType type, HRESULT failure, const wchar_t* detail);
    HRESULT ChainBindError(HRESULT failure, const wchar_t* message, const wchar_t* detail, bool chainOwnText);

    String m_name, m_description;
    rstPixelType m_pixelType = rstPixelUnknown;  // of the output
    String m_errorContext;  // follows the function's name in the message if Bind fails
    ComPtr<IUnknown> m_arguments;
    ComPtr<IRasterFunctionHelper> m_helper;  // null if it could not be created
    // Source of the key properties that the function does not define: 2 the rasters in the arguments, 1 the input of m_helper, 0 none.
    int32_t m_keyPropertySource = 2;
    int32_t m_invalidDatasetProperties = 0;
    // Key properties that the output does not inherit, because they describe the input's values. Functions that return the values unchanged
    // clear this set.
    std::set<String, StringLess> m_invalidKeyProperties{RasterDB::c_name_Scale, RasterDB::c_name_Offset, RasterDB::c_name_Units,
                                                        L"ABPP"};
    int16_t m_resampling = -1;  // 0: off, -1: on, -2: on and locked
    ComPtr<IPropertySet> m_keyProperties;  // created on first use

    friend class SynchronizeConstantZOperator;
};
}
