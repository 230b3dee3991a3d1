/*
 * Holds a list of 32-bit colours with optional cell values and class names. The setters replace
 * one list at a time and independently of the others, so a reader must not take equal lengths for
 * granted. state() ties the fields in the order of stateNames, and the two must stay in step.
 */
#include "objects/pixels/colormap.h"
#include "objects/property/ValueObject.h"
#include "objects/property/arrays.h"

inline namespace tessarin {

namespace {

class RasterColormap final : public RecordObject<RasterColormap, IRasterColormap, IRasterColormapClasses> {
public:
    static constexpr GUID classId = CLSID_RasterColormap;
    static constexpr const wchar_t* stateNames[] = {L"Colors", L"Values", L"ClassNames"};
    auto state() { return std::tie(colors, values, classNames); }

    RasterColormap() = default;
    // The class names are a shared object and need a clone; otherwise a change to the names of the
    // copy would show in the original.
    RasterColormap(const RasterColormap& other)
        : RecordObject(), colors(other.colors), values(other.values), classNames(cloneOf(other.classNames)) {}
    RasterColormap& operator=(RasterColormap&&) = default;

    HRESULT get_Colors(VARIANT* list) override {
        if (!list) return E_POINTER;
        VariantInit(list);
        return colors.empty() ? S_OK : guarded([&] { *list = arrayValue(colors).Detach(); });
    }
    // Colours may be given as signed or unsigned numbers: only their bits matter.
    HRESULT put_Colors(VARIANT list) override {
        return guarded([&]() -> HRESULT {
            std::vector<double> numbers;
            // An empty VARIANT passes with no numbers and so clears the colours.
            if (list.vt != VT_EMPTY && (!(list.vt & VT_ARRAY) || !numbersOf(list, numbers))) return E_INVALIDARG;
            std::vector<int32_t> newColors;
            for (const double number : numbers) {
                // Negated so that NaN, which fails both comparisons, is rejected as well.
                if (!(number >= INT32_MIN && number <= UINT32_MAX)) return E_INVALIDARG;
                // -1 and 4294967295 both end as the bits 0xFFFFFFFF. The step through int64_t is
                // needed because converting a negative double straight to uint32_t is undefined.
                newColors.push_back(int32_t(uint32_t(int64_t(number))));
            }
            // Replaced only after the last number has passed, so a bad entry leaves the old
            // colours in place.
            colors = std::move(newColors);
            return S_OK;
        });
    }
    HRESULT get_Values(VARIANT* list) override {
        if (!list) return E_POINTER;
        VariantInit(list);
        // S_FALSE with an empty VARIANT tells the caller that no cell values were put.
        if (values.IsEmpty()) return S_FALSE;
        return VariantCopy(list, &values);
    }
    HRESULT put_Values(VARIANT list) override {
        return guarded([&]() -> HRESULT {
            if (list.vt != VT_EMPTY && !(list.vt & VT_ARRAY)) return E_INVALIDARG;
            values = ownedValue(list);
            return S_OK;
        });
    }
    HRESULT put_ClassNames(IStringArray* names) override { classNames = names; return S_OK; }
    HRESULT get_ClassNames(IStringArray** names) override {
        RETURN_IF_FAILED(classNames.copyTo(names));
        return classNames ? S_OK : S_FALSE;
    }

private:
    std::vector<int32_t> colors;
    Variant values;   // cell value of each colour, if these are not 0, 1, 2, …
    ComPtr<IStringArray> classNames;
};

const RegisterClass<RasterColormap> registration{CLSID_RasterColormap, L"RasterColormap"};

}

}
