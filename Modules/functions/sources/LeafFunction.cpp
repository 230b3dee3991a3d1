/*
 * Brings a stored dataset into a function chain as its source. The arguments object holds the
 * dataset, or text that names it, and optionally a raster description. When the function is
 * defined, that description is laid over the one derived from the opened dataset, unless the
 * option to use it was switched off beforehand.
 */
#include "Modules/functions/pixels/PixelFunction.h"
#include "Modules/functions/pixels/TypedArguments.h"

inline namespace tessarin {

namespace {

class LeafFunctionArguments final : public TypedArguments<LeafFunctionArguments, ILeafFunctionArguments> {
public:
    static constexpr GUID classId = CLSID_LeafFunctionArguments, functionId = CLSID_LeafFunction;
    static constexpr ArgumentType types[] = {{L"Raster", ResolveAndUpdate_ValueTypeDataset},
                                             {L"RasterInfo", ResolveAndUpdate_ValueTypeRasterInfo}};

    // Hands out the stored object itself, or a name object created from the text. A missing,
    // unreadable or empty value gives S_FALSE instead of an error.
    HRESULT get_Input(IUnknown** datasetOrName) override {
        RETURN_IF_FAILED(answer(nullptr, datasetOrName));
        Variant value;
        if (GetDereferencedValue(L"Raster", value.Out()) != S_OK) return S_FALSE;
        if (!value.IsText()) return value.Object() ? value.Object().copyTo(datasetOrName) : S_FALSE;
        const auto opener = createObject<IDatasetOpener>(CLSID_DatasetOpener);
        return opener ? opener->CreateName(value.bstrVal, datasetOrName) : E_OUTOFMEMORY;
    }
    HRESULT get_RasterInfo(IRasterInfo** info) override { return GetValue(L"RasterInfo", info); }
};

// Returns a stored dataset. If the arguments contain its description, the dataset keeps the georeferencing that it had when the description
// was created.
class LeafFunction final : public StoredByClass<LeafFunction, PixelFunction, ILeafFunction, ILeafFunctionOptions> {
public:
    LeafFunction() { m_invalidKeyProperties.clear(); }
    static constexpr GUID classId = CLSID_LeafFunction;
    // Only sets the flag that define reads, so it has no effect on an output that is already
    // defined.
    HRESULT put_UseStoredRasterInfo(VARIANT_BOOL use) override { usesStoredInfo = use != VARIANT_FALSE; return S_OK; }

protected:
    HRESULT define(RasterFunctionArguments& values, IRasterInfo* info) override {
        const auto storedInfo = usesStoredInfo ? values.object<IRasterInfo>(L"RasterInfo") : nullptr;
        int32_t bands = 0, storedBands = 0;
        rstPixelType type = rstPixelUnknown;
        if (!storedInfo) return S_OK;
        info->get_BandCount(&bands);
        info->get_PixelType(&type);
        storedInfo->get_BandCount(&storedBands);
        // The description may cover fewer bands than the dataset but not more: 3 stored bands pass
        // for a dataset of 4, 5 are rejected. The pixel type comes from the dataset.
        if (storedBands > bands || FAILED(Define(storedInfo.get(), nullptr, type))) return invalid(L"RasterInfo");
        return S_OK;
    }

private:
    bool usesStoredInfo = true;
};

const RegisterClass<LeafFunctionArguments> argumentsRegistration{CLSID_LeafFunctionArguments, L"LeafFunctionArguments"};
const RegisterClass<LeafFunction> registration{CLSID_LeafFunction, L"LeafFunction"};

}

}
