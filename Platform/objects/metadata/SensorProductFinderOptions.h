/*
 * Holds the input path and the switches of a product search until the finder reads them. The
 * switches are off and the input is empty until they are set.
 */
#pragma once
#include "objects/metadata/products.h"
#include "objects/property/ValueObject.h"

inline namespace tessarin {

// The finder reads the members directly, since the interface has no getters.
class SensorProductFinderOptions final : public ComObject<SensorProductFinderOptions, ISensorProductFinderOptions> {
public:
    String input;
    bool activeTemplatesOnly = false, metadataFilesOnly = false, recursive = false, skipUnreadable = false, openImages = false;

    HRESULT put_Input(VARIANT path) override {
        return guarded([&]() -> HRESULT {
            // The input is assigned only after the type check, so a value that is not a string
            // leaves the earlier path in place.
            const Variant text = ownedValue(path);
            if (text.vt != VT_BSTR) return E_INVALIDARG;
            input = text.Text();
            return S_OK;
        });
    }
    // Any nonzero value means on, so 1 works as well as VARIANT_TRUE, which is -1.
    HRESULT put_ActiveTemplatesOnly(VARIANT_BOOL on) override { activeTemplatesOnly = on != 0; return S_OK; }
    HRESULT put_MetadataFilesOnly(VARIANT_BOOL on) override { metadataFilesOnly = on != 0; return S_OK; }
    HRESULT put_Recursive(VARIANT_BOOL on) override { recursive = on != 0; return S_OK; }
    HRESULT put_SkipUnreadable(VARIANT_BOOL on) override { skipUnreadable = on != 0; return S_OK; }
    HRESULT put_OpenImages(VARIANT_BOOL on) override { openImages = on != 0; return S_OK; }
};

}
