/*
 * Tests the classification with a mosaic dataset made of a single object, which is its own item
 * selector and property store. Each case gives its image another transform, image type or camera
 * property, and so leads to a different branch of the classification. The second test passes names
 * of kinds directly and follows the flag and the message from call to call.
 */
#include <gtest/gtest.h>
#include "objects/property/fields.h"
#include "photogrammetry/cameras/camera/CameraTest.h"
#include "photogrammetry/cameras/cameras.h"

inline namespace tessarin {

using namespace testing_support;

namespace {

// A mosaic dataset with one image.
class Mosaic final : public ComObject<Mosaic, IDataset, IMosaicDataset, IMosaicItemSelector, IRasterKeyProperties> {
public:
    // Null stands for a mosaic dataset without images.
    ComPtr<IRasterDataset> image;
    // Empty stands for a dataset without this property.
    Variant imageType;

    HRESULT get_Name(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_FullName(IName**) override { return E_NOTIMPL; }
    HRESULT get_BrowseName(BSTR*) override { return E_NOTIMPL; }
    HRESULT put_BrowseName(BSTR) override { return E_NOTIMPL; }
    HRESULT get_Type(norvDatasetType*) override { return E_NOTIMPL; }
    HRESULT get_Category(BSTR*) override { return E_NOTIMPL; }
    HRESULT get_Subsets(IEnumDataset**) override { return E_NOTIMPL; }
    HRESULT get_Workspace(IWorkspace**) override { return E_NOTIMPL; }
    HRESULT get_PropertySet(IPropertySet**) override { return E_NOTIMPL; }
    HRESULT CanCopy(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Copy(BSTR, IWorkspace*, IDataset**) override { return E_NOTIMPL; }
    HRESULT CanDelete(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Delete() override { return E_NOTIMPL; }
    HRESULT CanRename(VARIANT_BOOL*) override { return E_NOTIMPL; }
    HRESULT Rename(BSTR) override { return E_NOTIMPL; }

    HRESULT get_Catalog(IUnknown**) override { return E_NOTIMPL; }
    // Returns the object itself, so the search for the first item arrives at `get_FirstItem`
    // below.
    HRESULT get_ItemSelector(IUnknown** selector) override { return answer(ComPtr(asUnknown()), selector); }
    // Accepts just the exact condition that the classification uses. With any other the image
    // would not be found, and the test would fail.
    HRESULT get_FirstItem(BSTR where, IUnknown** item) override {
        return String(where) == L"Category = 1" && image ? queryTo(image, item) : E_FAIL;
    }
    // Hands out a copy, which the caller then owns, and keeps the member for later calls.
    HRESULT GetProperty(BSTR name, VARIANT* value) override {
        if (String(name) != L"ImageType" || imageType.IsEmpty()) return S_FALSE;
        *value = Variant(imageType).Detach();
        return S_OK;
    }
    HRESULT SetProperty(BSTR, VARIANT) override { return E_NOTIMPL; }
    HRESULT RemoveProperty(BSTR) override { return E_NOTIMPL; }
    HRESULT GetAllProperties(IStringArray**, IVariantArray**) override { return E_NOTIMPL; }
    HRESULT GetBandProperty(BSTR, int32_t, VARIANT*) override { return E_NOTIMPL; }
    HRESULT SetBandProperty(BSTR, int32_t, VARIANT) override { return E_NOTIMPL; }
    HRESULT RemoveBandProperty(BSTR, int32_t) override { return E_NOTIMPL; }
    HRESULT GetAllBandProperties(int32_t, IStringArray**, IVariantArray**) override { return E_NOTIMPL; }
};

// Makes a frame camera whose interior orientation has the given six coefficients. Camera position
// and focal length are the same in all cases and have no influence on the kind.
ComPtr<IGeodataXform> frame(const std::vector<double>& film) {
    const auto xform = create<IFrameXform>(CLSID_FrameXform);
    const auto interior = create<IPolynomialXform>(CLSID_PolynomialXform);
    check(interior->DefineFromCoefficients(arrayValue(film), Variant(), 1));
    const auto position = makePoint(0, 0);
    check(position->put_Z(100));
    check(xform->putref_CameraPosition(position.get()));
    check(xform->put_FocalLength(10));
    check(xform->putref_InteriorOrientation(interior.get()));
    return need<IGeodataXform>(xform);
}

}

TEST(ImageryKinds, AreToldByTheFirstImage) {
    // In `turned`, the terms 1 and 0.5 of the first axis mix columns and rows. That one axis is
    // enough to count as rotated.
    const std::vector<double> straight{0, 1, 0, 0, 0, 1}, turned{0, 1, 0.5, 0, 0, 1};
    const auto plain = [&] { return frame(straight); };
    const auto satellite = create<IRPCXform>(CLSID_RPCXform);
    std::vector<double> terms(90, 0);
    for (const int one : {5, 6, 7, 8, 9, 12, 30, 51, 70}) terms[one] = 1;
    check(satellite->put_Coefficients(arrayValue(terms)));
    // Several cases hold competing hints, to fix which one wins: the RPC transform over the image
    // type, the thermal property over the multispectral one, and the rotation over the thermal
    // property. The last image has a transform but no sensor, so its kind is unknown although the
    // call returns S_OK.
    const struct { ComPtr<IGeodataXform> xform; Variant imageType; Items items; const char* kind; } cases[]{
        {need<IGeodataXform>(satellite), L"Frame Camera", {}, "SATELLITE"},
        {plain(), L"frame camera", {}, "AERIAL_DIGITAL"},
        {plain(), L"Scanned Aerial Imagery", {}, "AERIAL_SCANNED"},
        {plain(), {}, {}, "UAV_CONVENTIONAL"},
        {plain(), L"Drone", {{L"MultispectralCamera", true}}, "UAV_MULTISPECTRAL"},
        {plain(), {}, {{L"MultispectralCamera", true}, {L"ThermalCamera", true}}, "UAV_THERMAL"},
        {frame(turned), {}, {{L"ThermalCamera", true}}, "AERIAL_SCANNED"},
        {create<IGeodataXform>(CLSID_PolynomialXform), {}, {}, "UNKNOWN"}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.kind);
        const auto mosaic = makeObject<Mosaic>();
        mosaic->image = makePhoto(each.items);
        mosaic->imageType = each.imageType;
        // Attaches the transform to the image, where the classification starts looking for the
        // sensor.
        check(need<IGeoDatasetSchemaEdit2>(mosaic->image)->AlterGeodataXform(each.xform.get()));
        BString kind;
        EXPECT_EQ(SRUtil::GetDatasetType(query<IDataset>(mosaic).get(), &kind), S_OK);
        EXPECT_EQ(String(kind).ToUtf8(), each.kind);
    }
    // A mosaic dataset without an image, a dataset that is no mosaic dataset, and a null pointer
    // all count as having no image, and still return a string.
    for (const auto& empty : {query<IDataset>(makeObject<Mosaic>()), need<IDataset>(makeDataset()), ComPtr<IDataset>()}) {
        BString kind;
        EXPECT_EQ(SRUtil::GetDatasetType(empty.get(), &kind), S_FALSE);
        EXPECT_EQ(kind, BString(L"UNKNOWN"));
    }
}

TEST(ImageryKinds, AreNotAllSupported) {
    int16_t supported = 0;
    BString message;
    // Written in lower case, because the comparison ignores case.
    EXPECT_EQ(SRUtil::IsDatasetTypeSupported(L"uav_conventional", &supported, &message), S_OK);
    EXPECT_EQ(supported, VARIANT_TRUE);
    EXPECT_FALSE(message);
    // `supported` is still true from the call before, so this also shows that it is reset. The
    // null pointer shows that the message is optional.
    EXPECT_EQ(SRUtil::IsDatasetTypeSupported(L"SATELLITE", &supported, nullptr), S_FALSE);
    EXPECT_EQ(supported, VARIANT_FALSE);
    // An empty kind is not supported but gives no message. This must run before the next call,
    // which fills `message`.
    EXPECT_EQ(SRUtil::IsDatasetTypeSupported(L"", &supported, &message), S_FALSE);
    EXPECT_FALSE(message);
    EXPECT_EQ(SRUtil::IsDatasetTypeSupported(L"UAV_THERMAL", &supported, &message), S_FALSE);
    // Compares just the beginning, so the rest of the text is free to change.
    EXPECT_TRUE(String(message).BeginsWithNoCase(L"The dataset is not supported."));
}

}
