/*
 * Supplies the default behaviour of a raster function, which derived classes override where they
 * need more. Bind keeps the arguments, on which validity and the footprint depend, while m_helper
 * does the work of updating, describing the output and reading pixels. Methods that need either of
 * them return an error code as long as it is missing. RefreshCache passes an attribute table from
 * the input on to the output, and several other methods are plain stubs.
 */
#include "functions/base/BasicFunction.h"
#include "functions/inputs/Footprints.h"

inline namespace tessarin {

// A failure to create the helper is not reported here; it surfaces later as E_FAIL from Update,
// get_RasterInfo, Read and RefreshCache.
BasicFunction::BasicFunction(norvVeltisVersion oldest) : Implements(oldest) { HxCreateInstance(CLSID_RasterFunctionHelper, m_helper); }

// IRasterFunction

HRESULT BasicFunction::get_Name(BSTR* name) { return answer(m_name, name); }
HRESULT BasicFunction::put_Name(BSTR name) { m_name = name; return S_OK; }
HRESULT BasicFunction::get_Description(BSTR* description) { return answer(m_description, description); }
HRESULT BasicFunction::put_Description(BSTR description) { m_description = description; return S_OK; }
HRESULT BasicFunction::get_PixelType(rstPixelType* type) { return answer(m_pixelType, type); }
HRESULT BasicFunction::put_PixelType(rstPixelType type) { m_pixelType = type; return S_OK; }
HRESULT BasicFunction::Bind(IUnknown* arguments) { m_arguments = arguments; return S_OK; }
// Valid means only that arguments are present, so binding null makes the function invalid again.
HRESULT BasicFunction::get_Valid(VARIANT_BOOL* valid) { return answer(bool(m_arguments), valid); }
HRESULT BasicFunction::Update() { return m_helper ? m_helper->Update() : E_FAIL; }

HRESULT BasicFunction::get_RasterInfo(IRasterInfo** info) {
    // Comes before the check of the helper, so that the caller's pointer is set even if E_FAIL
    // follows.
    RETURN_IF_FAILED(answer(nullptr, info));
    return m_helper ? m_helper->get_RasterInfo(info) : E_FAIL;
}

HRESULT BasicFunction::Read(IPnt* topLeft, IRaster* grid, IPixelBlock* block) {
    if (!m_helper) return E_FAIL;
    VARIANT_BOOL isNeeded = VARIANT_FALSE;
    ComPtr<IUnknown> context;
    // If this call fails, isNeeded keeps its initial false and the pixels are read with a null
    // context.
    m_helper->IsReadContextRequired(&isNeeded, grid, block);
    if (isNeeded) m_helper->CreateReadContext(nullptr, grid, nullptr, &context);
    return m_helper->Read(topLeft, context.get(), grid, block);
}

// IRasterFunction2

HRESULT BasicFunction::ComputeFootprint(int32_t densification, IGeometry** footprint) {
    // The leading :: is needed to reach the free function; without it, the name would resolve to
    // this method.
    return m_arguments ? ::ComputeFootprint(m_arguments.get(), densification, footprint) : E_PENDING;
}

// A function dataset as input may have an attribute table already that was computed for its pixels.
HRESULT BasicFunction::RefreshCache() {
    ComPtr<IRasterInfo> info, inputInfo;
    if (!m_helper || FAILED(get_RasterInfo(&info))) return E_FAIL;
    const auto outputBands = query<IRasterInfoBands>(info);
    if (!outputBands) return E_FAIL;
    ComPtr<IUnknown> table, input;
    outputBands->get_AttributeTable(&table);
    // A table that the output already has takes precedence and is never replaced by that of the
    // input.
    if (table) return S_OK;

    ComPtr<IRasterDataset> dataset;
    m_helper->get_InputRaster(&input);
    // Each step down to the input's table depends on the one before. If one yields nothing, for
    // example because the dataset is not a function dataset, `table` stays null and the output
    // remains without a table, which is no error.
    if (const auto raster = query<IRaster2>(input)) raster->get_RasterDataset(&dataset);
    if (const auto functionDataset = query<IFunctionRasterDataset>(dataset)) functionDataset->get_RasterInfo(&inputInfo);
    if (const auto inputBands = query<IRasterInfoBands>(inputInfo)) inputBands->get_AttributeTable(&table);
    if (table) outputBands->put_AttributeTable(table.get());
    return S_OK;
}

HRESULT BasicFunction::ClearCache(IUnknown*) { return S_OK; }

HRESULT BasicFunction::GetFiles(IGeometry*, IStringArray** files) {
    // Clears the result despite the failure, so that a caller who ignores the code does not use a
    // stale pointer.
    if (files) *files = nullptr;
    return E_FAIL;
}

HRESULT BasicFunction::get_ProcessingCost(double* cost) { return answer(0.0, cost); }
// This and get_IsActive leave the output untouched, so callers must check the code before using
// it.
HRESULT BasicFunction::get_IsCacheStale(VARIANT_BOOL*) { return E_NOTIMPL; }
HRESULT BasicFunction::get_IsActive(VARIANT_BOOL*) { return E_NOTIMPL; }
HRESULT BasicFunction::get_InvalidDatasetProperties(int32_t* properties) { return answer(m_invalidDatasetProperties, properties); }
HRESULT BasicFunction::put_InvalidDatasetProperties(int32_t properties) { m_invalidDatasetProperties = properties; return S_OK; }

// IRasterFunctionImpl

HRESULT BasicFunction::get_Resampling(VARIANT_BOOL* resampling) { return answer(m_resampling != 0, resampling); }

HRESULT BasicFunction::put_Resampling(VARIANT_BOOL resampling) {
    // VARIANT_TRUE is -1 and VARIANT_FALSE is 0, so the flag can be stored directly. The value -2
    // still reads as on in get_Resampling, but makes this method refuse every change with S_FALSE.
    constexpr int16_t locked = -2;
    if (m_resampling == locked) return S_FALSE;
    m_resampling = resampling;
    return S_OK;
}

HRESULT BasicFunction::ComputeStatsHistogram() { return S_OK; }
HRESULT BasicFunction::get_WorkingBlockSize(IPnt**) { return E_NOTIMPL; }

}
