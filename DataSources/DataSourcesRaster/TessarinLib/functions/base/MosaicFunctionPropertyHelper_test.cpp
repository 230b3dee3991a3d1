/*
 * Counts how often helpers close a mosaic that serves as its own catalog.
 */
#include <gmock/gmock.h>
#include "Modules/testing/testing.h"
#include "functions/functions.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

struct Mosaic : ComObject<Mosaic, IMosaicDataset, IMosaicCatalog> {
    HRESULT get_Catalog(IUnknown** catalog) override { return ComPtr<IUnknown>(asUnknown()).copyTo(catalog); }
    HRESULT get_ItemSelector(IUnknown**) override { return E_NOTIMPL; }
    // Fails on purpose: Restore has to return S_OK all the same.
    HRESULT Close() override { ++closed; return E_FAIL; }
    int32_t closed = 0;
};

}

TEST(MosaicFunctionPropertyHelper, ClosesOncePerCopy) {
    const auto mosaic = makeObject<Mosaic>(), other = makeObject<Mosaic>();
    {
        MosaicFunctionPropertyHelper first(mosaic.get(), 1);
        const MosaicFunctionPropertyHelper copy(first), silent(mosaic.get(), 0);
        EXPECT_EQ(first.Save(other.get(), 2), S_OK);
        EXPECT_EQ(mosaic->closed, 1);
        EXPECT_EQ(first.Restore(), S_OK);
        EXPECT_EQ(other->closed, 1);
    }
    // Save on `first` closed the mosaic once and the end of `copy` does so again; `silent` has the
    // value 0 and adds nothing.
    EXPECT_EQ(mosaic->closed, 2);
    EXPECT_EQ(other->closed, 1);
}

}
