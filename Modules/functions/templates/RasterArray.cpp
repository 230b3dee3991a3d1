/*
 * Keeps an ordered list of COM objects, read and changed by index, in a vector of counted pointers
 * that state() hands to the base class under the name Rasters. An index outside the list gets
 * E_INVALIDARG, while a null element is accepted.
 */
#include "objects/property/ValueObject.h"

inline namespace tessarin {

namespace {

class RasterArray final : public RecordObject<RasterArray, IRasterArray, IArray, IArrayReplace> {
public:
    static constexpr GUID classId = CLSID_RasterArray;
    static constexpr const wchar_t* stateNames[] = {L"Rasters"};
    auto state() { return std::tie(rasters); }

    HRESULT get_Count(int32_t* count) override { return answer(int32_t(rasters.size()), count); }
    HRESULT get_Element(int32_t index, IUnknown** raster) override {
        // Clears the output first, so that a wrong index leaves null there.
        RETURN_IF_FAILED(answer(nullptr, raster));
        return has(index) ? rasters[index].copyTo(raster) : E_INVALIDARG;
    }
    HRESULT Add(IUnknown* raster) override { return guarded([&] { rasters.emplace_back(raster); }); }
    HRESULT Remove(int32_t index) override {
        if (!has(index)) return E_INVALIDARG;
        const ComPtr<IUnknown> oldRaster = std::move(rasters[index]);  // destroyed last: its destructor may use this list
        rasters.erase(rasters.begin() + index);
        return S_OK;
    }
    HRESULT RemoveAll() override {
        // As in Remove, the list is already empty when the old elements are released at the end.
        const auto oldRasters = std::exchange(rasters, {});
        return S_OK;
    }
    HRESULT Replace(int32_t index, IUnknown* raster) override { return has(index) ? rasters[index] = raster, S_OK : E_INVALIDARG; }

private:
    bool has(int32_t index) const { return index >= 0 && size_t(index) < rasters.size(); }
    std::vector<ComPtr<IUnknown>> rasters;
};

const RegisterClass<RasterArray> registration{CLSID_RasterArray, L"RasterArray"};

}

}
